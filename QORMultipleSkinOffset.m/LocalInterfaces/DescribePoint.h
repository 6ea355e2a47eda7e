#pragma once
#include "Maths/PointVector.h"
#include "Topology/RecordFields.h"

/// A place in a record, which grows with its model.
inline void DescribePoint(QORRecordFields& ioFields, QORMathPoint& ioPoint) {
  double at[] = {ioPoint.GetX(), ioPoint.GetY(), ioPoint.GetZ()};
  ioFields.Length("X", at[0]), ioFields.Length("Y", at[1]), ioFields.Length("Z", at[2]);
  ioPoint.SetCoord(at[0], at[1], at[2]);
}
