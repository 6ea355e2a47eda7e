/*
 * Connects model objects to a stream. At static initialisation it registers a function that makes
 * one adapter for a stream; the adapter passes entering and writing to its writer and answers
 * lookups from its reader. The writer exists from the start, while the reader is filled from the
 * stream's file at the first lookup.
 */
#include "Streams/ModelStream.h"

#include "Geometry/Factory.h"

namespace {

class StreamedModel : public QORStreamedModel {
 public:
  explicit StreamedModel(QORVUXStream& ioStream) : _stream(ioStream) {}

  unsigned Enter(QORIVUXObject* iObject) override { return _writer.Enter(iObject); }
  void EnterAll(QORGeoFactory* iFactory) override { _writer.EnterAll(iFactory); }
  void Write(QORStreamFile& ioFile) override { _writer.Write(ioFile); }

  QORIVUXObject* Find(unsigned iTag) override {
    // Tag 0 is the null reference, so it is answered even when the file has no model section.
    if (!iTag) return nullptr;
    if (!_stream.GetFile().Find("MODL")) QORRefuseStream("its objects are missing");
    return Reader().Find(iTag);
  }
  void GetAll(QORListPtrQORGeometry& ioObjects) override {
    for (auto& [tag, object] : Reader().GetObjects()) ioObjects.Append(object);
  }
  void Replace(const std::function<QORGeometry*(QORGeometry*)>& iImage) override {
    for (auto& [tag, object] : Reader().GetObjects()) object = iImage(object);
  }

 private:
  // Restored at first use.
  QORModelReader& Reader() {
    if (!_reader) {
      if (!_stream.GetFactory()) QORRefuseStream("there is no container for its objects");
      // Held locally until Read returns: if it throws, the next call starts afresh.
      auto reader = std::make_unique<QORModelReader>(_stream.GetFile(), _stream.GetFactory());
      reader->Read();
      _reader = std::move(reader);
    }
    return *_reader;
  }

  QORVUXStream& _stream;
  QORModelWriter _writer;
  std::unique_ptr<QORModelReader> _reader;
};

[[maybe_unused]] const bool registered = [] {
  QORVUXStreamObjects::Register([](QORVUXStream& ioStream) -> std::unique_ptr<QORVUXStreamObjects> {
    return std::make_unique<StreamedModel>(ioStream);
  });
  return true;
}();

}  // namespace
