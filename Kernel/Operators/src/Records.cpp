// What the records of kernel operators hold besides the common part.
#include "Operators/Assemble.h"
#include "Operators/Offset.h"
#include "Operators/Simplify.h"
#include "Operators/Trim.h"

void QORHybAssemble::Describe(QORRecordFields& ioFields) {
  ioFields.Length("Tolerance", _tolerance);
  ioFields("TwinsOnce", _twinsOnce);
  ioFields("Simplify", _simplify);
}

void QOROffsetOperator::DescribeShared(QORRecordFields& ioFields) {
  ioFields.Each("OwnDistances", _own, [](QORRecordFields& ioRecord, Own& ioOwn) {
    ioRecord("Face", ioOwn.face);
    ioRecord.Length("First", ioOwn.first);
    ioRecord.Length("Second", ioOwn.second);
  });
  ioFields("DropVanished", _dropVanished);
  ioFields("Deviates", _deviates);
  ioFields("Partial", _partial);
  ioFields("Tries", _tries);
  ioFields("MostLost", _mostLost);
  ioFields.Length("Deviation", _deviation);
}

void QORThickPlus::Describe(QORRecordFields& ioFields) {
  DescribeShared(ioFields);
  ioFields.Length("Offset", _offset);
  ioFields("OnlyOwn", _onlyOwn);
}

void QORThickSurfacePlus::Describe(QORRecordFields& ioFields) {
  DescribeShared(ioFields);
  ioFields.Length("Offset1", _offset1);
  ioFields.Length("Offset2", _offset2);
}

void QORHybBoolean::DescribeShared(QORRecordFields& ioFields) {
  ioFields("Selection", _selection);
  ioFields("Extrapolation", _extrapolation);
  ioFields("ToRemove", _toRemove);
  ioFields("ToKeep", _toKeep);
  ioFields.Length("Tolerance", _tolerance);
  ioFields("Exact", _exact);
}

void QORHybSplit::Describe(QORRecordFields& ioFields) {
  DescribeShared(ioFields);
  ioFields("Links", _links);
}

void QORHybTrim::Describe(QORRecordFields& ioFields) { DescribeShared(ioFields); }

void QORTopSimplify::Describe(QORRecordFields& ioFields) {
  ioFields("Only", _only);
  ioFields("Protected", _protected);
  if (ioFields.GetVersion() >= 3) ioFields("RemoteEdges", _withRemoteEdges);
}

QORImplementRecord(QORHybAssemble, TopAssemble) { return QORCreateTopAssemble(iFactory, iData, iInputs.Bodies()); }
QORImplementRecord(QORThickPlus, ThickPlus) { return new QORThickPlus(iData, iInputs.Body(1)); }
QORImplementRecord(QORThickSurfacePlus, ThickSurfacePlus) {
  return new QORThickSurfacePlus(iData, iInputs.Body(1), 0, 0);
}
QORImplementRecord(QORHybSplit, TopSplit) {
  return new QORHybSplit(iFactory, iData, iInputs.Body(1), iInputs.Other(1), 0, 0);
}
QORImplementRecord(QORHybTrim, TopTrim) {
  return new QORHybTrim(iFactory, iData, iInputs.Body(1), iInputs.Body(2), 0, 0);
}
QORImplementRecord(QORTopSimplify, TopSimplify, .version = 3) {
  return new QORTopSimplify(iFactory, iData, iInputs.Body(1));
}
