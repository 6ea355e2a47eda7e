#include "Topology/RecordFields.h"

#include <algorithm>
#include <unordered_map>

#include "Base/Configuration.h"
#include "Base/StreamFactory.h"
#include "Topology/Body.h"
#include "Topology/Recorder.h"

QORBody* QORRecordedInputs::At(const QORListPtrQORIVUXObject& iObjects, int iRank) {
  auto* body = iRank <= iObjects.Size() ? dynamic_cast<QORBody*>(iObjects[iRank]) : nullptr;
  if (!body) QORRefuseStream("an input body is missing");
  return body;
}

QORBody* QORRecordedInputs::Other(int iRank) const {
  _taken = std::max(_taken, iRank);
  return At(others, iRank);
}

QORListPtrQORBody QORRecordedInputs::Bodies() const {
  QORListPtrQORBody bodies;
  for (QORIVUXObject* object : main)
    if (auto* body = dynamic_cast<QORBody*>(object)) bodies.Append(body);
  return bodies;
}

QORExtVUXReplay* QORRecordFrame::IsRecordable(short& oLevel, short& oVersion) const {
  oLevel = 1;
  oVersion = _layout.version;
  return new QORHalvoOpStreamFactory;
}

void QORRecordFrame::Write(QORVUXStream& ioStream, QORTopOperator& iOperator) const {
  iOperator.QORTopOperator::WriteInput(ioStream);
  QORRecordFields fields(ioStream, _layout.version, false);
  long long position = 0;
  short mark = 0;
  ioStream.OpenWriteStreamHeader(1, _layout.header, position, mark);
  _describe(iOperator, fields);
  ioStream.CloseWriteStreamHeader(position, mark);
}

// ------------------------------------------------------------------ reading

namespace {

/// The common part of a record.
struct RecordedRun {
  explicit RecordedRun(QORVUXStream& ioStream) {
    if (QORTopRecorder* recorder = QORTopRecorder::Get()) scale = recorder->CreateScale(ratio);
    QORTopOperator::LoadInOutput(ioStream, factory, data, freeze, inputs.main, inputs.others, result,
                                 &inputs.references, scale);
  }
  ~RecordedRun() {
    if (scale) QORTopRecorder::Get()->Delete(scale);
  }
  RecordedRun(const RecordedRun&) = delete;

  QORGeoFactory* factory = nullptr;
  QORTopData data;
  QORBodyFreezeMode freeze = QORBodyFreezeOn;
  QORRecordedInputs inputs;
  QORBody* result = nullptr;
  double ratio = 1;  // of the size in which it is replayed
  QORVUXQWTScaleManager* scale = nullptr;
};

/// The model of a further run is a copy: what the operator works on has the same cells in the same order.
void PutOwnCells(QORListPtrQORIVUXObject& ioRecorded, const QORListPtrQORIVUXObject& iOwn) {
  std::unordered_map<const QORIVUXObject*, QORIVUXObject*> own;
  for (int i = 1; i <= std::min(ioRecorded.Size(), iOwn.Size()); i++) {
    auto *const copy = dynamic_cast<QORBody*>(ioRecorded[i]), *const body = dynamic_cast<QORBody*>(iOwn[i]);
    if (!copy || !body) break;
    own[copy] = body;
    QORListPtrQORCell copies, cells;
    copy->GetCells(-1, copies);
    body->GetCells(-1, cells);
    for (int k = 1; k <= std::min(copies.Size(), cells.Size()); k++) own[copies[k]] = cells[k];
  }
  for (int i = 1; i <= ioRecorded.Size(); i++) {
    const auto found = own.find(ioRecorded[i]);
    ioRecorded[i] = found == own.end() ? nullptr : found->second;
  }
}

}  // namespace

void QORRecordFrame::CheckVersion(const QORVUXStream& iStream, short iVersion) const {
  if (iVersion < _layout.oldest || iVersion > _layout.version)
    iStream.Refuse("this version of the operator's record is not known here");
}

QORVUXOperator* QORRecordFrame::Load(QORVUXStream& ioStream, short iVersion) const {
  CheckVersion(ioStream, iVersion);
  RecordedRun run(ioStream);
  if (!run.factory) ioStream.Refuse("it holds no model");
  std::unique_ptr<QORTopOperator> made(_make(run.factory, run.data, run.inputs));
  if (!made) ioStream.Refuse("the operator cannot be made of what it holds");
  made->SetFreezeMode(run.freeze);
  made->DefineInputAndOutputObjects(run.inputs.main, run.inputs.others, run.result, &run.inputs.references);
  made->SetVUXQWTScaleManager(std::exchange(run.scale, nullptr));
  long long position = 0;
  short mark = 0;
  if (!ioStream.OpenReadStreamHeader(1, _layout.header, position, mark))
    ioStream.Refuse("the operator's block is missing");
  QORRecordFields fields(ioStream, iVersion, false, &run.inputs, run.ratio);
  _describe(*made, fields);
  ioStream.CloseReadStreamHeader(position, mark);
  return made.release();
}

QORVUXOperator* QORRecordFrame::Update(QORVUXStream& ioStream, short iVersion, QORTopOperator& ioOperator) const {
  CheckVersion(ioStream, iVersion);
  RecordedRun run(ioStream);
  if (run.data.GetSoftwareConfiguration()) run.data.GetSoftwareConfiguration()->Release();
  delete run.data.GetJournal();  // those of the first run go on
  int bodies = 0;
  while (bodies < run.inputs.others.Size() && dynamic_cast<QORBody*>(run.inputs.others[bodies + 1])) bodies++;
  run.inputs.Skip(bodies);
  for (const auto& [type, recorded] :
       {std::pair{QORTopMainInput, &run.inputs.main}, {QORTopOtherInput, &run.inputs.others}}) {
    QORListPtrQORIVUXObject own;
    static_cast<QORExtTopOperator*>(ioOperator.RequireExtensible())->GetInputObjects(type, own);
    PutOwnCells(*recorded, own);
  }
  long long position = 0;
  short mark = 0;
  const bool isWhole = ioStream.OpenReadStreamHeader(1, _layout.header, position, mark);
  if (!isWhole) ioStream.CloseReadStreamHeader(position, mark);
  QORRecordFields fields(ioStream, iVersion, !isWhole, &run.inputs, run.ratio);
  _describe(ioOperator, fields);
  if (isWhole) ioStream.CloseReadStreamHeader(position, mark);
  return &ioOperator;
}
