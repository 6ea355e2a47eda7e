#include "Topology/RecordFields.h"

#include "Topology/Body.h"
#include "Topology/Recorder.h"

QORBody* QORRecordedInputs::At(const QORListPtrQORIVUXObject& iObjects, int iRank) {
  auto* body = iRank <= iObjects.Size() ? dynamic_cast<QORBody*>(iObjects[iRank]) : nullptr;
  if (!body) QORRefuseStream("an input body is missing");
  return body;
}

QORListPtrQORBody QORRecordedInputs::Bodies() const {
  QORListPtrQORBody bodies;
  for (QORIVUXObject* object : main)
    if (auto* body = dynamic_cast<QORBody*>(object)) bodies.Append(body);
  return bodies;
}

QORExtVUXReplay* QORRecordFrame::IsRecordable(short& oLevel, short& oVersion) {
  oLevel = 1;
  oVersion = 2;
  return new QORExtVUXReplay;
}

void QORRecordFrame::Write(QORVUXStream& ioStream, QORTopOperator& iOperator, Describe iDescribe) {
  iOperator.QORTopOperator::WriteInput(ioStream);
  long long position = 0;
  short mark = 0;
  ioStream.OpenWriteStreamHeader(1, "Own", position, mark);
  QORRecordFields fields(ioStream);
  iDescribe(iOperator, fields);
  ioStream.CloseWriteStreamHeader(position, mark);
}

QORVUXOperator* QORRecordFrame::Load(QORVUXStream& ioStream, Make iMake, Describe iDescribe) {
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
  std::unique_ptr<QORTopOperator> made(iMake(factory, data, inputs));
  made->SetFreezeMode(freeze);
  made->SetVUXQWTScaleManager(scale);
  long long position = 0;
  short version = 0;
  ioStream.OpenReadStreamHeader(1, "Own", position, version);
  QORRecordFields fields(ioStream);
  fields.SetScale(ratio);
  iDescribe(*made, fields);
  ioStream.CloseReadStreamHeader(position, version);
  return made.release();
}
