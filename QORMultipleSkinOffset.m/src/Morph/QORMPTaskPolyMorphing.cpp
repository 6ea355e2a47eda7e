/*
 * Lets a worker process run the polymorphing and carries everything it needs and yields over
 * streams. The calling side uses WriteInput and later ReadOutput, the worker ReadInput and then
 * Run. Nothing in the streams describes their layout, so each reader must take the same fields in
 * the same order as its writer. Cells of the skin travel as persistent tags where possible, as
 * both sides have the skin; other objects travel whole. An error of the operator is sent as part
 * of the output and ends up in _error.
 */
#include "QORMPTaskPolyMorphing.h"

#include <dlfcn.h>

#include <set>

#include "Base/Stream.h"
#include "Geometry/Factory.h"
#include "MultiLayer/ProjectPilot.h"
#include "Topology/Places.h"
#include "Topology/Queries.h"

using Pilot = QORMLOProjectPilot;

// GetEntryName gives this name as text, so the two must change together; C linkage keeps the
// symbol free of C++ name mangling.
extern "C" QORExport QORIPGMMultiProcTaskAdapter* LoadQORMPTaskPolyMorphing() { return new QORMPTaskPolyMorphing; }

QORMPTaskPolyMorphing::~QORMPTaskPolyMorphing() {
  for (QORVUXDiagnosis* diagnosis : _diagnoses) diagnosis->Release();
}

// Where this library lies, whatever its name is there.
long QORMPTaskPolyMorphing::GetLibraryName(QORString& oName) {
  Dl_info library{};
  // The address of a function of this library leads to the file it was loaded from.
  if (!dladdr(reinterpret_cast<void*>(&LoadQORMPTaskPolyMorphing), &library) || !library.dli_fname) return E_FAIL;
  char* const path = realpath(library.dli_fname, nullptr);
  oName = path ? path : library.dli_fname;
  // realpath allocates its result, which is therefore freed here; if it fails, the loader's own
  // name is used and freeing null does nothing.
  free(path);
  return S_OK;
}

long QORMPTaskPolyMorphing::GetEntryName(QORString& oName) {
  oName = "LoadQORMPTaskPolyMorphing";
  return S_OK;
}

// ------------------------------------------------------------------ to the worker

namespace {

/// The switches of this process count there, too.
void StreamPilot(QORVUXStream& ioStream) {
  QORRecordFields fields(ioStream);
  // No count is streamed, so both processes must know the same projects in the same order. The
  // same lines serve both directions; only reading sets the levels.
  for (int i = 0; i < GetMLOProjectNumber(); i++) {
    int level = GetMLOProjectLevel(Pilot::ProjectName(i));
    fields("Level", level);
    if (ioStream.IsReading()) SetMLOProjectLevel(Pilot::ProjectName(i), level);
  }
  for (const Pilot::ProjectValueName name : {Pilot::POLYMORPH_G0TOL, Pilot::POLYMORPH_SMOOTHFACTOR}) {
    double value = GetMLOProjectValue(name);
    fields("Value", value);
    if (ioStream.IsReading()) SetMLOProjectValue(name, value);
  }
}

}  // namespace

long QORMPTaskPolyMorphing::WriteInput(QORVUXStream& ioStream) {
  if (!_operator || !_input) return E_FAIL;
  // The skin goes first, since the worker cannot create its operator without it.
  ioStream.WriteObject(_input, "Skin");
  StreamPilot(ioStream);
  _operator->WriteInput(ioStream);
  return S_OK;
}

long QORMPTaskPolyMorphing::ReadInput(QORVUXStream& ioStream) {
  QORIVUXObject* skin = nullptr;
  ioStream.ReadObject(skin, "Skin");
  _input = dynamic_cast<QORBody*>(skin);
  if (!_input) return E_FAIL;
  StreamPilot(ioStream);
  _journal = std::make_unique<QORVUXJournalList>();
  // The operator gets a bare pointer to the journal, so the journal is created before it and must
  // not be replaced while the operator is in use. _own holds the operator, and _operator is what
  // the other methods go through.
  _own.reset(QORCreateTopPolyMorphingOpe(_input->GetFactory(), QORTopData(nullptr, _journal.get()), _input));
  _operator = _own.get();
  _operator->ReadInput(ioStream);
  return S_OK;
}

// ------------------------------------------------------------------ and back

namespace {

/// Cells of the skin go by their tags, which both processes know; others as a whole.
class CellWriter {
 public:
  CellWriter(QORVUXStream& ioStream, QORBody* iSkin, QORBody* iResult) : _stream(ioStream) {
    QORListPtrQORCell cells;
    iSkin->GetCells(-1, cells);
    // Cells that the skin shares with the result are kept apart, so that Write sends them whole.
    // Without a result, all cells of the skin go by tag.
    for (QORCell* cell : cells) (iResult && cell->IsIn(iResult) ? _kept : _known).insert(cell);
  }
  template <class List>
  void Write(const List& iObjects) {
    _stream.WriteLong(iObjects.Size(), "Count");
    for (QORGeometry* object : iObjects) {
      const bool isKnown = _known.count(object) > 0;
      // Tag 0 tells the reader that a whole object follows.
      _stream.WriteULong(isKnown ? object->GetPersistentTag() : 0, "Tag");
      if (!isKnown) _stream.WriteObject(object, "Object");
    }
  }
  void WriteJournal(const QORVUXJournalList& iJournal) {
    const std::vector<QORVUXJournalItem*> items = iJournal.GetItems();
    _stream.WriteLong(int(items.size()), "Items");
    for (QORVUXJournalItem* item : items) {
      _stream.WriteShort(short(item->GetType()), "Type");
      Write(*item->GetFirstObjs()), Write(*item->GetLastObjs());
    }
    // What the result has in common with the skin comes back as a copy.
    _stream.WriteLong(int(_kept.size()), "Kept");
    // Each pair is the tag of the skin's cell and its copy; ReadJournal turns it into a
    // modification of the one into the other.
    for (QORGeometry* cell : _kept)
      _stream.WriteULong(cell->GetPersistentTag(), "Tag"), _stream.WriteObject(cell, "Object");
  }

 private:
  // Ordering by tag instead of address makes the order in the stream independent of where the
  // objects lie in memory.
  struct ByTag {
    bool operator()(const QORGeometry* one, const QORGeometry* other) const {
      return one->GetPersistentTag() < other->GetPersistentTag();
    }
  };
  QORVUXStream& _stream;
  std::set<QORGeometry*, ByTag> _known, _kept;
};

QORGeometry* ReadCell(QORVUXStream& ioStream) {
  unsigned tag = 0;
  ioStream.ReadULong(tag, "Tag");
  // The tag is looked up in the stream's factory, which must therefore be the one that holds the
  // skin.
  if (tag) return ioStream.GetFactory()->FindObjectFromTag(tag);
  QORIVUXObject* object = nullptr;
  ioStream.ReadObject(object, "Object");
  return dynamic_cast<QORGeometry*>(object);
}

template <class Object, int Slots>
void ReadCells(QORVUXStream& ioStream, QORGMList<Object, Slots>& oCells) {
  int count = 0;
  ioStream.ReadCount(count, "Count");
  // An object that is missing or of another type is read but not appended, so the list may be
  // shorter than the count while the stream stays in step.
  for (; count > 0; count--)
    if (auto* const cell = dynamic_cast<Object*>(ReadCell(ioStream))) oCells.Append(cell);
}

std::unique_ptr<QORVUXJournalList> ReadJournal(QORVUXStream& ioStream) {
  auto journal = std::make_unique<QORVUXJournalList>();
  int items = 0, kept = 0;
  ioStream.ReadCount(items, "Items");
  for (; items > 0; items--) {
    short type = 0;
    QORListPtrQORGeometry first, last;
    ioStream.ReadShort(type, "Type");
    ReadCells(ioStream, first), ReadCells(ioStream, last);
    journal->Report(QORVUXJournal::Type(type), first, last);
  }
  ioStream.ReadCount(kept, "Kept");
  for (; kept > 0; kept--) {
    QORListPtrQORGeometry first, last;
    first.Append(ReadCell(ioStream));
    QORIVUXObject* copy = nullptr;
    ioStream.ReadObject(copy, "Object");
    last.Append(dynamic_cast<QORGeometry*>(copy));
    journal->Report(QORVUXJournal::Modification, first, last);
  }
  return journal;
}

}  // namespace

void QORMPTaskPolyMorphing::WriteMessages(QORVUXStream& ioStream, const QORTopOpInError* iMessages) const {
  QORListPtrQORVUXDiagnosis messages;
  if (iMessages) iMessages->GetDiagnosisList(messages);
  CellWriter writer(ioStream, _input, _operator->GetResult());
  ioStream.WriteLong(messages.Size(), "Messages");
  for (QORVUXDiagnosis* message : messages) {
    QORListPtrQORBody places, around;
    QORListPtrQORCell cells;
    message->GetLocation(places, around);
    // Only the cells of the places themselves are sent; what lies around them is not.
    for (QORBody* place : places) place->GetCells(-1, cells);
    ioStream.WriteString(message->GetKey(), "Key");
    writer.Write(cells);
    message->Release();
  }
}

QORListPtrQORVUXDiagnosis QORMPTaskPolyMorphing::ReadMessages(QORVUXStream& ioStream) const {
  QORListPtrQORVUXDiagnosis messages;
  int count = 0;
  ioStream.ReadCount(count, "Messages");
  for (; count > 0; count--) {
    QORString key;
    QORListPtrQORCell cells;
    ioStream.ReadString(key, "Key");
    ReadCells(ioStream, cells);
    // The diagnosis is built anew from its key and cells, the only parts that were sent.
    messages.Append(QORCreateDiagnosis(key.CastToCharPtr(), ioStream.GetFactory(), cells));
  }
  return messages;
}

long QORMPTaskPolyMorphing::Run(QORVUXStream& ioOutput) {
  if (!_operator) return E_FAIL;
  const std::unique_ptr<QORError> error = QORTry([&] { _operator->Run(); });
  // This flag comes first because it decides which of two layouts follows: key, catalogue and
  // messages, or result, journal and messages.
  ioOutput.WriteBoolean(error != nullptr, "Failed");
  if (error) {
    ioOutput.WriteString(error->GetKey(), "Key");
    ioOutput.WriteString(error->GetCatalogue(), "Catalogue");
    // For an error of another type the cast gives null, and WriteMessages then writes a count of
    // 0, which the reader still expects.
    WriteMessages(ioOutput, dynamic_cast<const QORTopOpInError*>(error.get()));
    // The run counts as done even though the operator failed, since the error has been passed on
    // in the output.
    return S_OK;
  }
  QORBody* const result = _operator->GetResult();
  ioOutput.WriteObject(result, "Result");
  CellWriter(ioOutput, _input, result).WriteJournal(*_journal);
  // The warning is owned here and goes away at the end; its messages have been written by then.
  const std::unique_ptr<QORTopOpInError> warnings(_operator->GetWarning());
  WriteMessages(ioOutput, warnings.get());
  return S_OK;
}

long QORMPTaskPolyMorphing::ReadOutput(QORVUXStream& ioStream) {
  bool hasFailed = false;
  ioStream.ReadBoolean(hasFailed, "Failed");
  if (hasFailed) {
    QORString key, catalogue;
    ioStream.ReadString(key, "Key"), ioStream.ReadString(catalogue, "Catalogue");
    auto error = std::make_unique<QORTopOpInError>(key.CastToCharPtr(), catalogue.CastToCharPtr());
    error->SetDiagnosisList(ReadMessages(ioStream));
    _error = std::move(error);
    // A failed operator also returns S_OK, so _error has to be looked at before the result is
    // used.
    return S_OK;
  }
  QORIVUXObject* result = nullptr;
  ioStream.ReadObject(result, "Result");
  _result = dynamic_cast<QORBody*>(result);
  _journal = ReadJournal(ioStream);
  // These messages are held until the destructor releases them.
  _diagnoses = ReadMessages(ioStream);
  return S_OK;
}
