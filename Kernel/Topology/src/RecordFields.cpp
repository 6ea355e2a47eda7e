#include "Topology/RecordFields.h"

#include <algorithm>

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
  return new QORExtVUXReplay;
}

void QORRecordFrame::Write(QORVUXStream& ioStream, QORTopOperator& iOperator) const {
  iOperator.QORTopOperator::WriteInput(ioStream);
  long long position = 0;
  short mark = 0;
  ioStream.OpenWriteStreamHeader(1, _layout.header, position, mark);
  QORRecordFields fields(ioStream, _layout.version, nullptr, 1);
  _describe(iOperator, fields);
  ioStream.CloseWriteStreamHeader(position, mark);
}

QORVUXOperator* QORRecordFrame::Load(QORVUXStream& ioStream, short iVersion) const {
  if (iVersion < _layout.oldest || iVersion > _layout.version)
    ioStream.Refuse("this version of the operator's record is not known here");
  QORGeoFactory* factory = nullptr;
  QORTopData data;
  QORBodyFreezeMode freeze = QORBodyFreezeOn;
  QORRecordedInputs inputs;
  QORBody* result = nullptr;
  double ratio = 1;
  QORTopRecorder* recorder = QORTopRecorder::Get();
  QORVUXQWTScaleManager* scale = recorder ? recorder->CreateScale(ratio) : nullptr;
  QORTopOperator::LoadInOutput(ioStream, factory, data, freeze, inputs.main, inputs.others, result, &inputs.references,
                               scale);
  std::unique_ptr<QORTopOperator> made(_make(factory, data, inputs));
  if (!made) ioStream.Refuse("the operator cannot be made of what it holds");
  made->SetFreezeMode(freeze);
  made->SetVUXQWTScaleManager(scale);
  long long position = 0;
  short mark = 0;
  ioStream.OpenReadStreamHeader(1, _layout.header, position, mark);
  QORRecordFields fields(ioStream, iVersion, &inputs, ratio);
  _describe(*made, fields);
  ioStream.CloseReadStreamHeader(position, mark);
  return made.release();
}
