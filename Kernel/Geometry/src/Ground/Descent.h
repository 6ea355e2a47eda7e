#pragma once
#include <functional>

#include "Maths/PointVector.h"

/// A vector that depends on two parameters, with its derivatives.
struct QORWay {
  QORMathVector way, x, y, xx, xy, yy;
};
using QORWayFunction = std::function<bool(double, double, QORWay&)>;  // false where undefined

struct QORRectangle {
  double low[2], high[2];
  double Clamped(int iWhich, double iValue) const;
};

struct QORShortest {
  double x, y, length;
};

/// Steps down from a start to where the vector is shortest round there. Never leaves the rectangle.
QORShortest QORDescend(const QORWayFunction& iWay, const QORRectangle& iWithin, double iX, double iY);
