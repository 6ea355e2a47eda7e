/*
 * Boxes parallel to the axes, kept as a lower and an upper limit per axis. They grow by taking in
 * points or other boxes, and the queries compare limits axis by axis. An empty box is a valid
 * state: growing, scaling and the yes-or-no tests accept it, whereas asking for its limits or for
 * a distance raises an error through Check.
 */
#include "Maths/Boxes.h"

#include <algorithm>

#include "Base/Error.h"

// The corners may come in either order: x values 5 and 1 give limits 1 and 5.
QORMathBox::QORMathBox(const QORMathPoint& iLow, const QORMathPoint& iHigh) {
  AddPoint(iLow);
  AddPoint(iHigh);
}

void QORMathBox::AddPoint(const QORMathPoint& iPoint) {
  for (int i = 0; i < 3; i++) {
    // The old limit stands first on purpose: a NaN coordinate compares false, so the limit stays
    // as it was.
    _low[i] = std::min(_low[i], iPoint[i]);
    _high[i] = std::max(_high[i], iPoint[i]);
  }
}

void QORMathBox::AddBox(const QORMathBox& iBox) {
  // Without this the getters below would throw for an empty box.
  if (iBox.IsEmpty()) return;
  AddPoint(iBox.GetLow());
  AddPoint(iBox.GetHigh());
}

void QORMathBox::Check() const {
  if (IsEmpty()) QORError::Throw(new QORVUXInternalError(0, "An empty box has no limits", "QORMathematics"));
}

// The comma operator runs Check first, so no point is made from the limits of an empty box.
QORMathPoint QORMathBox::GetLow() const { return Check(), QORMathPoint(_low[0], _low[1], _low[2]); }
QORMathPoint QORMathBox::GetHigh() const { return Check(), QORMathPoint(_high[0], _high[1], _high[2]); }

void QORMathBox::GetExtremities(double& oXMin, double& oXMax, double& oYMin, double& oYMax, double& oZMin,
                                double& oZMax) const {
  Check();
  oXMin = _low[0], oXMax = _high[0];
  oYMin = _low[1], oYMax = _high[1];
  oZMin = _low[2], oZMax = _high[2];
}

QORMathPoint QORMathBox::GetBoxCenter() const { return GetLow() + (GetHigh() - GetLow()) / 2; }

void QORMathBox::GetSides(double& oX, double& oY, double& oZ) const {
  const QORMathVector sides = GetHigh() - GetLow();
  oX = sides[0], oY = sides[1], oZ = sides[2];
}

double QORMathBox::GetDiagonal() const { return GetLow().DistanceTo(GetHigh()); }

double QORMathBox::Volume() const {
  return IsEmpty() ? 0 : (_high[0] - _low[0]) * (_high[1] - _low[1]) * (_high[2] - _low[2]);
}

void QORMathBox::LocalScale(double iFactor) {
  if (IsEmpty()) return;
  const QORMathPoint center = GetBoxCenter();
  // The sign of the factor does not matter. Limits 0 and 4 with factor 2 have center 2 and half
  // side 4, which gives -2 and 6; factor 0 leaves the center as a box of one point.
  const QORMathVector half = (GetHigh() - GetLow()) * (std::abs(iFactor) / 2);
  *this = QORMathBox(center - half, center + half);
}

void QORMathBox::Inflate(double iDistance) {
  if (IsEmpty()) return;
  bool gone = false;
  for (int i = 0; i < 3; i++) {
    _low[i] -= iDistance;
    _high[i] += iDistance;
    gone |= _low[i] > _high[i];
  }
  // A negative distance shrinks. Once one axis is used up the whole box becomes empty: limits 0
  // and 2 shrunk by 1.5 would cross at 1.5 and 0.5.
  if (gone) *this = QORMathBox();
}

bool QORMathBox::IsContaining(const QORMathPoint& iPoint, double iTolerance) const {
  for (int i = 0; i < 3; i++)
    if (!(iPoint[i] >= _low[i] - iTolerance && iPoint[i] <= _high[i] + iTolerance)) return false;
  // Keeps an empty box from containing anything, however large the tolerance.
  return !IsEmpty();
}

bool QORMathBox::IsContaining(const QORMathBox& iBox) const {
  // Both extreme corners inside means everything between them is inside as well.
  return !iBox.IsEmpty() && IsContaining(iBox.GetLow()) && IsContaining(iBox.GetHigh());
}

bool QORMathBox::IsIntersecting(const QORMathBox& iBox, double iTolerance) const {
  if (IsEmpty() || iBox.IsEmpty()) return false;
  for (int i = 0; i < 3; i++)
    if (iBox._low[i] > _high[i] + iTolerance || _low[i] > iBox._high[i] + iTolerance) return false;
  return true;
}

// Asked for millions of times, as most things lie far from each other: no box is made of the point.
double QORMathBox::SquareDistanceTo(const QORMathPoint& iPoint) const {
  Check();
  double square = 0;
  for (int i = 0; i < 3; i++) {
    // At most one difference is positive, and none for a coordinate within the limits. Limits 2
    // and 5 with a point at 7 give a gap of 2.
    const double gap = std::max({0.0, iPoint[i] - _high[i], _low[i] - iPoint[i]});
    square += gap * gap;
  }
  return square;
}

double QORMathBox::SquareDistanceTo(const QORMathBox& iBox) const {
  Check();
  iBox.Check();
  double square = 0;
  for (int i = 0; i < 3; i++) {
    // Overlapping or touching ranges give 0; 0 to 2 against 5 to 8 gives 3.
    const double gap = std::max({0.0, iBox._low[i] - _high[i], _low[i] - iBox._high[i]});
    square += gap * gap;
  }
  return square;
}
