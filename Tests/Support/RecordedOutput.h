#pragma once
#include "Base/Replay.h"
#include "Base/Stream.h"
#include "Geometry/Factory.h"
#include "Topology/Operator.h"

/// What a record holds of the output of an operator that has run, read again:
///
///   RecordedOutput recorded(*operation);
///   operation->DumpOutput(recorded.stream, output, recorded.version);
class RecordedOutput {
 public:
  explicit RecordedOutput(QORTopOperator& iOperator) : _bytes(Write(iOperator)) {
    short level = 0;
    if (QORExtVUXReplay* const replay = iOperator.IsRecordable(level, version)) replay->Release();
    stream.SetFactory(&_model);
    _body.reset(iOperator.ReadTopOutput(stream));
  }

 private:
  static QORMathStreamBuffer Write(QORTopOperator& iOperator) {
    QORVUXStream written(1);
    iOperator.WriteTopOutput(written), iOperator.WriteOutput(written);
    return written.GetBuffer();
  }
  const QORMathStreamBuffer _bytes;
  QORGeoFactory _model;
  std::unique_ptr<QORTopCheckJournal> _body;

 public:
  QORVUXStream stream{66, &_bytes};
  short version = 0;
};
