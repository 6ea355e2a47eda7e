// The part that all records of topological operators have in common: factory, configuration, journal, declared objects.
#include "Base/Configuration.h"
#include "Base/Stream.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Harness/Comparisons.h"
#include "Harness/Loaders.h"
#include "Harness/Queries.h"
#include "Maths/Tolerance.h"
#include "Topology/BodyBuilding.h"
#include "Topology/Model.h"
#include "Topology/Recorder.h"

namespace {

constexpr QORTopCheckJournalType kTypes[] = {QORTopMainInput, QORTopOtherInput, QORTopReference};

/// A named block that closes itself.
class Block {
 public:
  Block(QORMathStream& ioStream, const char* iName) : _stream(ioStream) {
    if (ioStream.IsReading()) {
      if (!ioStream.OpenReadStreamHeader(1, iName, _position, _mark))
        ioStream.Refuse(std::string("it has no readable block ") + iName);
    } else {
      ioStream.OpenWriteStreamHeader(1, iName, _position, _mark);
    }
  }
  void Close() {
    if (_stream.IsReading())
      _stream.CloseReadStreamHeader(_position, _mark);
    else
      _stream.CloseWriteStreamHeader(_position, _mark);
  }

 private:
  QORMathStream& _stream;
  long long _position = 0;
  short _mark = 0;
};

void WriteObjects(QORVUXStream& ioStream, const QORListPtrQORGeometry& iObjects) {
  ioStream.WriteLong(iObjects.Size(), "Count");
  for (QORGeometry* object : iObjects) ioStream.WriteObject(object, "Object");
}

void ReadObjects(QORVUXStream& ioStream, QORListPtrQORGeometry& ioObjects) {
  int count = 0;
  ioStream.ReadCount(count, "Count");
  for (; count > 0; count--) {
    QORIVUXObject* object = nullptr;
    ioStream.ReadObject(object, "Object");
    ioObjects.Append(object);
  }
}

void WriteJournal(QORVUXStream& ioStream, const QORVUXJournalList* iJournal) {
  ioStream.WriteBoolean(iJournal != nullptr, "HasJournal");
  if (!iJournal) return;
  const std::vector<QORVUXJournalItem*> items = iJournal->GetItems();
  ioStream.WriteLong(int(items.size()), "Items");
  for (QORVUXJournalItem* item : items) {
    ioStream.WriteShort(short(item->GetType()), "Type");
    ioStream.WriteLong(item->GetAssociatedInfo() ? item->GetAssociatedInfo()->GetValue() : 0, "Info");
    WriteObjects(ioStream, *item->GetFirstObjs());
    WriteObjects(ioStream, *item->GetLastObjs());
  }
}

std::unique_ptr<QORVUXJournalList> ReadJournal(QORVUXStream& ioStream) {
  bool hasJournal = false;
  ioStream.ReadBoolean(hasJournal, "HasJournal");
  if (!hasJournal) return nullptr;
  auto journal = std::make_unique<QORVUXJournalList>();
  int items = 0;
  ioStream.ReadCount(items, "Items");
  for (; items > 0; items--) {
    short type = 0;
    int value = 0;
    QORListPtrQORGeometry first, last;
    ioStream.ReadShort(type, "Type");
    ioStream.ReadLong(value, "Info");
    ReadObjects(ioStream, first);
    ReadObjects(ioStream, last);
    if (type < QORVUXJournal::Creation || type > QORVUXJournal::Keep)
      ioStream.Refuse("a journal item has no known type");
    QORVUXJournalInfo* info = value ? new QORVUXJournalInfo(value) : nullptr;
    journal->Report(QORVUXJournal::Type(type), first, last, info);
    if (info) info->Release();
  }
  return journal;
}

/// From here on the stream gives the bodies in the size of the scenario.
void DescribeScale(QORVUXStream& ioStream, QORVUXQWTScaleManager* iScale) {
  QORTransfoManager* transfo = iScale ? iScale->GetTransfoManager() : nullptr;
  if (!transfo) return;
  QORStreamedModel& model = QORStreamedModel::Of(ioStream);
  QORListPtrQORGeometry objects;
  model.GetAll(objects);
  for (QORGeometry* object : objects)
    if (dynamic_cast<QORBody*>(object)) transfo->Add(object);
  transfo->Run();
  model.Replace([&](QORGeometry* iObject) { return transfo->ReadImage(iObject); });
  for (QORGeometry* object : objects)
    if (auto* image = dynamic_cast<QORBody*>(transfo->ReadImage(object)); image && image != object)
      if (static_cast<QORBody*>(object)->IsFrozen()) image->Freeze();
}

class CommonRecord : public QORTopRecorder {
 public:
  // Blocks of the operator may name any object by its tag, so the whole factory goes along. A worker process gets its
  // objects another way.
  void WriteInput(QORVUXStream& ioStream, QORExtTopOperator& iOperator) override {
    if (ioStream.GetKind() == 11) return;
    QORTopOperator* front = iOperator.GetTopOperator();
    if (front && !iOperator.IsFullyDefinedForInputAndOutputObjects()) front->RequireDefinitionOfInputAndOutputObjects();
    QORGeoFactory* factory = iOperator.GetFactory();
    QORTopData data;
    iOperator.GetTopData(data);
    Block block(ioStream, "Operator");
    ioStream.WriteDouble(factory ? factory->GetTolerance()->GetScale() : 1.0, "Scale");
    ioStream.WriteBoolean(data.GetSoftwareConfiguration() != nullptr, "HasConfiguration");
    ioStream.WriteShort(GetVUXLevel(data.GetSoftwareConfiguration(), "Record"), "Level");
    ioStream.WriteBoolean(data.GetJournal() != nullptr, "HasJournal");
    ioStream.WriteShort(short(iOperator.GetFreezeMode()), "Freeze");
    for (QORTopCheckJournalType type : kTypes) {
      QORListPtrQORGeometry objects;
      iOperator.GetInputObjects(type, objects);
      WriteObjects(ioStream, objects);
    }
    ioStream.WriteObject(iOperator.GetResult(), "Result");
    block.Close();
    if (factory) QORStreamedModel::Of(ioStream).EnterAll(factory);
  }

  void ReadInput(QORVUXStream& ioStream, QORVUXQWTScaleManager* iScale, Input& oInput) override {
    std::unique_ptr<QORGeoFactory> made;
    Block block(ioStream, "Operator");
    double size = 1;
    bool hasConfiguration = false, hasJournal = false;
    short level = 0, freeze = QORBodyFreezeOn;
    ioStream.ReadDouble(size, "Scale");
    if (!(size > 0 && size < 1e9)) ioStream.Refuse("the scale of its factory makes no sense");
    if (!ioStream.GetFactory()) {
      made = std::make_unique<QORGeoFactory>(size);
      ioStream.SetFactory(made.get());
    }
    try {
      if (iScale) iScale->Start(ioStream.GetFactory());
      DescribeScale(ioStream, iScale);
      ioStream.ReadBoolean(hasConfiguration, "HasConfiguration");
      ioStream.ReadShort(level, "Level");
      ioStream.ReadBoolean(hasJournal, "HasJournal");
      ioStream.ReadShort(freeze, "Freeze");
      for (QORListPtrQORIVUXObject* objects : {&oInput.main, &oInput.others, &oInput.references})
        ReadObjects(ioStream, *objects);
      QORIVUXObject* result = nullptr;
      ioStream.ReadObject(result, "Result");
      oInput.result = dynamic_cast<QORBody*>(result);
    } catch (...) {
      if (made) ioStream.SetFactory(nullptr);
      throw;
    }
    block.Close();
    oInput.factory = made ? made.release() : ioStream.GetFactory();
    oInput.freeze = freeze == QORBodyFreezeOff ? QORBodyFreezeOff : QORBodyFreezeOn;
    oInput.data = QORTopData(hasConfiguration ? GetVUXSoftwareConfiguration(level) : nullptr,
                             hasJournal ? new QORVUXJournalList : nullptr);
  }

  void WriteResult(QORVUXStream& ioStream, QORExtTopOperator& iOperator) override {
    Block block(ioStream, "Result");
    QORBody* body = iOperator.GetResult();
    ioStream.WriteObject(body, "Body");
    WriteJournal(ioStream, body ? iOperator.GetJournal() : nullptr);
    block.Close();
  }

  QORTopCheckJournal* ReadResult(QORVUXStream& ioStream, QORExtTopOperator& iOperator) override {
    QORTopOperator* front = iOperator.GetTopOperator();
    QORVUXQWTScaleManager* size = front ? front->GetVUXQWTScaleManager() : nullptr;
    QORVUXQWTScaleManager own;  // the reference lies in a container of its own
    if (size) own.Start(ioStream.GetFactory());
    DescribeScale(ioStream, size ? &own : nullptr);
    Block block(ioStream, "Result");
    QORIVUXObject* body = nullptr;
    ioStream.ReadObject(body, "Body");
    std::unique_ptr<QORVUXJournalList> journal = ReadJournal(ioStream);
    block.Close();
    return new QORTopCheckJournal(ioStream.GetFactory(), dynamic_cast<QORBody*>(body), journal.release());
  }

  bool IsSame(QORExtTopOperator& iOperator, QORTopCheckJournal* iReference, QORVUXOutput& ioOut) override {
    QORGeoFactory* factory = iOperator.GetFactory();
    QORTopOperator* front = iOperator.GetTopOperator();
    QORVUXQWTScaleManager* size = front ? front->GetVUXQWTScaleManager() : nullptr;
    const double tolerance = (factory ? factory->GetResolution() : QORResolution) * (size ? size->GetScaleRatio() : 1);
    // A result without its history is not the one that was recorded.
    const bool hasHistory = !iOperator.GetResult() || !iOperator.GetJournal() ||
                            (iReference && iReference->GetJournal() && iReference->GetJournal()->GetNbItems());
    if (!hasHistory) ioOut << "The recorded history is missing\n";
    const bool same =
        iReference && hasHistory &&
        NewTopoProtectedUtilities::BodyMapping(iOperator.GetResult(), iReference->GetOutputBody(), tolerance, ioOut);
    QORVUXOutput::GetStatus() << (same ? "   BodyMapping : OK\n" : "   BodyMapping : KO\n");
    return same;
  }

  QORVUXQWTScaleManager* CreateScale(double& oRatio) override {
    auto* scale = new QORVUXQWTScaleManager;
    oRatio = scale->GetScaleRatio();
    return scale;
  }
  void Delete(QORVUXQWTScaleManager* iScale) override { delete iScale; }
};

[[maybe_unused]] const bool installed = [] {
  QORTopRecorder::Install(new CommonRecord);
  return true;
}();

}  // namespace
