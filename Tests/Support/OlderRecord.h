#pragma once
#include <memory>

#include "Base/Stream.h"
#include "Base/StreamFactory.h"
#include "Geometry/Factory.h"
#include "Topology/Operator.h"

/// An operator made anew from a record as older versions wrote it:
///
///   const OlderRecord again(*offset, "", 1, [](QORVUXStream& ioStream) { ioStream.WriteDouble(0.5); });
///   EXPECT_NEAR(Measures::Area(again.Run()), 100, 1e-6);
///
/// The operator gives identifier and inputs, the function writes the fields of the operator's own block.
class OlderRecord {
 public:
  template <class Write>
  OlderRecord(QORTopOperator& ioOperator, const char* iHeader, short iVersion, Write iWrite) {
    QORVUXStream written(1);
    long long position = 0;
    short mark = 0;
    ioOperator.QORTopOperator::WriteInput(written);
    written.OpenWriteStreamHeader(1, iHeader, position, mark);
    iWrite(written);
    written.CloseWriteStreamHeader(position, mark);
    const QORMathStreamBuffer bytes = written.GetBuffer();
    QORVUXStream stream(66, &bytes);
    QORHalvoOpStreamFactory loaders;
    _operation.reset(loaders.MakeOperator(stream, ioOperator.GetOperatorId()->CastToCharPtr(), 1, iVersion));
    _model.reset(_operation->GetFactory());
  }
  QORVUXOperator& GetOperation() const { return *_operation; }
  QORBody* Run() const {
    _operation->Run();
    return _operation->IsTopological()->GetResult();
  }

 private:
  std::unique_ptr<QORGeoFactory> _model;
  std::unique_ptr<QORVUXOperator> _operation;
};
