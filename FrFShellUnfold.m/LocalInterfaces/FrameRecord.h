#pragma once
#include "Maths/PointVector.h"

class QORRecordFields;

/// An origin and two directions, as nine fields of a record under their three labels.
void DescribeFrame(QORRecordFields& ioFields, const char* const iLabels[3], QORMathPoint& ioOrigin,
                   QORMathVector& ioFirst, QORMathVector& ioSecond);
