/*
 * Draws random points with tangents and normals from points, bars, triangles and sets of them, and
 * computes their measures and centres. ShapeBase stores mass and centre on first request. A
 * measured set keeps running totals of its members' measures, so a random number times the total
 * leads through Locate to a member, which then draws the point itself. ShapeSetWithoutOne works on
 * the same totals and skips one member instead of building a new set. All randomness comes from
 * one generator per thread, so the order of draws decides the results.
 */
#include "Signatures/Shapes.h"
#include "Maths/Exactness.h"

#include <algorithm>
#include <cmath>

thread_local QORPolyUniformRandomGenerator RandomNumberGen::_RandGen(0, 2);

// Both ends can occur. Code that makes an index from the result has to allow for exactly 1.
double RandomNumberGen::rand0to1() { return std::clamp(_RandGen.DoubleRand(), 0.0, 1.0); }

// Begins the same sequence again, so that work done after it does not depend on what was drawn
// before in this thread.
void RandomNumberGen::Restart() { _RandGen = QORPolyUniformRandomGenerator(0, 2); }

namespace {

// An empty list has a zero sum as well and gives the default direction.
QORMathDirection Mean(const QORListPtrQORMathDirection& iDirections) {
  QORMathVector sum;
  for (const QORMathDirection* direction : iDirections) sum += *direction;
  // Of opposite directions only rounding is left over.
  return sum.Norm() > QORNoLength ? QORMathDirection(sum) : QORMathDirection();
}

// Ratio 0 gives the first point and ratio 1 the second.
QORMathPoint Between(const QORMathPoint& iFirst, const QORMathPoint& iSecond, double iRatio) {
  return iFirst + (iSecond - iFirst) * iRatio;
}

// Exact on purpose: it serves to recognise copies of one direction, which then need no
// calculation.
bool AreSame(const QORMathDirection& iFirst, const QORMathDirection& iSecond) {
  return std::equal(iFirst.GetCoords(), iFirst.GetCoords() + 3, iSecond.GetCoords());
}

QORMathDirection Between(const QORMathDirection& iFirst, const QORMathDirection& iSecond, double iRatio) {
  if (AreSame(iFirst, iSecond)) return iFirst;  // along straight lines: most of all edges
  // Goes along the chord and scales back to unit length, so equal steps of the ratio are not quite
  // equal angles.
  return QORMathDirection(iFirst + (iSecond - iFirst) * iRatio);
}

QORMathVector FromOrigin(const QORMathPoint& iPoint) { return iPoint - QORMathPoint(); }

}  // namespace

PointOnEdge::PointOnEdge(const QORMathPoint& iPoint, const QORMathDirection& iTangent, const QORMathDirection* iLeft,
                         const QORMathDirection* iRight)
    : _point(iPoint), _tangent(iTangent), _hasLeft(iLeft), _hasRight(iRight) {
  if (iLeft) _left = *iLeft;
  if (iRight) _right = *iRight;
}

PointOnVertex::PointOnVertex(const QORMathPoint& iPoint, const QORListPtrQORMathDirection& iTangents,
                             const QORListPtrQORMathDirection& iNormals)
    : _point(iPoint), _tangents(iTangents), _normals(iNormals), _normal(Mean(iNormals)), _tangent(Mean(iTangents)) {}

long ShapeBase::ComputeMass() {
  // Both have to succeed before anything counts as known; after a failure the next request tries
  // again.
  _computed = GetMass(_mass) == S_OK && GetCentreOfMass(_centre) == S_OK;
  return _computed ? S_OK : E_FAIL;
}

// The first call fills the stored values behind a const interface, and later calls only read them.
// On failure oMass is not changed.
long ShapeBase::Mass(double& oMass) const {
  if (!_computed)
    if (const long code = const_cast<ShapeBase*>(this)->ComputeMass(); code != S_OK) return code;
  return oMass = _mass, S_OK;
}

long ShapeBase::CentreOfMass(QORMathPoint& oCentre) const {
  if (!_computed)
    if (const long code = const_cast<ShapeBase*>(this)->ComputeMass(); code != S_OK) return code;
  return oCentre = _centre, S_OK;
}

long Shape0D::GetCentreOfMass(QORMathPoint& oCentre) const {
  PointOnVertex point;
  const long code = GetPoint(point);
  if (code == S_OK) oCentre = point.GetPoint();
  return code;
}

long ShapePoint::GetPoint(PointOnVertex& oPoint) const {
  oPoint = PointOnVertex(_point.GetPoint(), QORListPtrQORMathDirection(), QORListPtrQORMathDirection());
  return S_OK;
}

// Bars.

long ShapeBar::GetCentreOfMass(QORMathPoint& oCentre) const {
  return oCentre = Between(_first.GetPoint(), _second.GetPoint(), 0.5), S_OK;
}

long ShapeBar::GetLength(double& oLength) const {
  return oLength = _first.GetPoint().DistanceTo(_second.GetPoint()), S_OK;
}

long ShapeBar::GetRandomPoint(PointOnEdge& oPoint) const {
  // One number places the point, the tangent and both normals, so they belong to the same spot. It
  // counts from the second end: with ends at x = 0 and x = 4, a draw of 0.25 gives 4 - 4 · 0.25 =
  // 3.
  const double t = RandomNumberGen::rand0to1();
  // A side has a normal only if both ends do, since there is nothing to blend otherwise.
  const bool left = _first.HasLeftFaceNormal() && _second.HasLeftFaceNormal();
  const bool right = _first.HasRightFaceNormal() && _second.HasRightFaceNormal();
  const QORMathDirection leftNormal = Between(_second.GetLeftFaceNormal(), _first.GetLeftFaceNormal(), t);
  const QORMathDirection rightNormal = Between(_second.GetRightFaceNormal(), _first.GetRightFaceNormal(), t);
  oPoint = PointOnEdge(Between(_second.GetPoint(), _first.GetPoint(), t),
                       Between(_second.GetTangent(), _first.GetTangent(), t), left ? &leftNormal : nullptr,
                       right ? &rightNormal : nullptr);
  return S_OK;
}

long ShapeReversed::GetRandomPoint(PointOnEdge& oPoint) const {
  PointOnEdge point;
  const long code = _shape->GetRandomPoint(point);
  if (code != S_OK) return code;
  // Turning the direction round exchanges left and right, so the normals change places while the
  // tangent changes sign.
  oPoint = PointOnEdge(point.GetPoint(), -point.GetTangent(),
                       point.HasRightFaceNormal() ? &point.GetRightFaceNormal() : nullptr,
                       point.HasLeftFaceNormal() ? &point.GetLeftFaceNormal() : nullptr);
  return S_OK;
}

// Triangles.

void ShapeTriangle::GetSides(double oSides[3]) const {
  for (int i = 0; i < 3; i++) oSides[i] = _vertices[i].GetPoint().DistanceTo(_vertices[(i + 1) % 3].GetPoint());
}

long ShapeTriangle::GetArea(double& oArea) const {
  // By its sides; rounding takes a flat triangle below zero.
  double sides[3];
  GetSides(sides);
  const double half = (sides[0] + sides[1] + sides[2]) / 2;
  // Heron's formula: sides 3, 4 and 5 have half = 6, and the root of 3 · 6 · 2 · 1 = 36 is 6.
  oArea = std::sqrt(std::max((half - sides[0]) * half * (half - sides[1]) * (half - sides[2]), 0.0));
  return S_OK;
}

long ShapeTriangle::GetPerimeter(double& oPerimeter) const {
  double sides[3];
  GetSides(sides);
  return oPerimeter = sides[0] + sides[1] + sides[2], S_OK;
}

long ShapeTriangle::GetCentreOfMass(QORMathPoint& oCentre) const {
  // The centre of an evenly filled triangle is the mean of its corners.
  QORMathVector sum;
  for (const PointOnFace& vertex : _vertices) sum += FromOrigin(vertex.GetPoint());
  return oCentre = QORMathPoint() + sum / 3, S_OK;
}

long ShapeTriangle::GetRandomPoint(PointOnFace& oPoint) const {
  // The root spreads points evenly over the area; without it they would crowd at the first corner,
  // where the triangle is narrow. Draws of 0.25 and 0.5 give the weights 0.5, 0.25 and 0.25, which
  // add up to 1.
  const double root = std::sqrt(RandomNumberGen::rand0to1());
  const double v = RandomNumberGen::rand0to1();
  const double weights[3] = {1 - root, root * (1 - v), root * v};
  QORMathVector position, normal;
  for (int i = 0; i < 3; i++) {
    position += FromOrigin(_vertices[i].GetPoint()) * weights[i];
    normal += _vertices[i].GetNormal() * weights[i];
  }
  const QORMathDirection& first = _vertices[0].GetNormal();
  // With equal normals the first is returned untouched, so no rounding creeps in between points of
  // one plane.
  const bool flat = AreSame(first, _vertices[1].GetNormal()) && AreSame(first, _vertices[2].GetNormal());
  return oPoint = PointOnFace(QORMathPoint() + position, flat ? first : QORMathDirection(normal)), S_OK;
}

// Sets.

ShapeSetOf0DShapes::ShapeSetOf0DShapes(const QORRawCollPV& iShapes) {
  // Each entry must have been stored as a ShapeBase pointer, because the way back from void* leads
  // through that type. Null entries are dropped.
  for (void* shape : iShapes)
    if (shape) _shapes.emplace_back(static_cast<Shape0D*>(static_cast<ShapeBase*>(shape)));
}

long ShapeSetOf0DShapes::GetCentreOfMass(QORMathPoint& oCentre) const {
  if (_shapes.empty()) return E_FAIL;
  // Each shape weighs the same here, as points have no measure to weigh them by.
  QORMathVector sum;
  for (const QORVar<Shape0D>& shape : _shapes) {
    QORMathPoint centre;
    shape->CentreOfMass(centre);
    sum += FromOrigin(centre);
  }
  return oCentre = QORMathPoint() + sum / double(_shapes.size()), S_OK;
}

long ShapeSetOf0DShapes::GetRandomPoint(PointOnVertex& oPoint) const {
  if (_shapes.empty()) return E_FAIL;
  const size_t rank = size_t(double(_shapes.size()) * RandomNumberGen::rand0to1());
  // A draw of exactly 1 would point behind the last shape. With four shapes 0.6 gives index 2, and
  // 1 is brought back from 4 to 3.
  return _shapes[std::min(rank, _shapes.size() - 1)]->GetPoint(oPoint);
}

template <class Shape>
MeasuredShapeSet<Shape>::MeasuredShapeSet(const QORRawCollPV& iShapes) {
  double total = 0;
  for (void* entry : iShapes) {
    if (!entry) continue;
    Shape* const shape = static_cast<Shape*>(static_cast<ShapeBase*>(entry));
    double measure = 0;
    if (shape->GetMass(measure) == S_OK) total += measure;
    // A shape without a measure is kept too and repeats the total before it, so both lists have
    // the same ranks: measures 2, 0 and 3 give the totals 2, 2 and 5.
    _shapes.emplace_back(shape), _cumulated.push_back(total);
  }
}

template <class Shape>
long MeasuredShapeSet<Shape>::GetCentreOfMass(QORMathPoint& oCentre) const {
  // Written this way round, the test also turns away a total that is not a number.
  if (!(GetTotal() > 0)) return E_FAIL;
  QORMathVector sum;
  for (int i = 1; i <= GetNbShapes(); i++) {
    // A member's own measure is the step between neighbouring totals; it serves as the weight of
    // its centre.
    const double measure = GetTotal(i) - GetTotal(i - 1);
    QORMathPoint centre;
    if (measure > 0 && GetShape(i).CentreOfMass(centre) == S_OK) sum += FromOrigin(centre) * measure;
  }
  return oCentre = QORMathPoint() + sum / GetTotal(), S_OK;
}

template <class Shape>
int MeasuredShapeSet<Shape>::Locate(double iMeasure) const {
  if (!(iMeasure >= 0)) return 0;
  // Finds the first total that is not below the measure and returns its rank from 1, or 0 for
  // none. With totals 2, 2 and 5, the measure 2 gives rank 1, 2.1 gives rank 3 and 6 gives 0.
  const auto found = std::lower_bound(_cumulated.begin(), _cumulated.end(), iMeasure);
  return found == _cumulated.end() ? 0 : int(found - _cumulated.begin()) + 1;
}

template <class Shape>
long MeasuredShapeSet<Shape>::Draw(typename Shape::Point& oPoint, int& oRank) const {
  if (_shapes.empty()) return E_FAIL;
  oRank = Locate(RandomNumberGen::rand0to1() * GetTotal());
  return oRank ? GetShape(oRank).GetRandomPoint(oPoint) : -1;
}

template <class Shape>
long MeasuredShapeSet<Shape>::GetRandomPoint(typename Shape::Point& oPoint) const {
  int rank;
  return Draw(oPoint, rank);
}

// The bodies of the template stand in this source, so other sources can only link to the kinds
// instantiated here.
template class MeasuredShapeSet<Shape1D>;
template class MeasuredShapeSet<Shape2D>;

long ShapeSetOf2DShapes::DrawPoints(int iCount) {
  _drawn.resize(iCount);
  for (int i = 0; i < iCount; i++) {
    // One in each of equal parts of the area, then in no order: far less is left to chance.
    DrawnPoint& drawn = _drawn[i];
    // With four points and a total of 8 each part is 2 wide: for i = 1 a draw of 0.5 gives 1.5 / 4
    // · 8 = 3, inside the second part from 2 to 4.
    drawn.shape = Locate((i + RandomNumberGen::rand0to1()) / iCount * GetTotal());
    // A failure empties the list, so GetRandomPoint does not meet half-filled points.
    if (!drawn.shape || GetShape(drawn.shape).GetRandomPoint(drawn.point) != S_OK) return _drawn.clear(), E_FAIL;
    // The index is at most i, so the exchange touches only points that are drawn already.
    std::swap(drawn, _drawn[int(i * RandomNumberGen::rand0to1())]);
  }
  return S_OK;
}

long ShapeSetWithoutOne::GetArea(double& oArea) const {
  // What lies before the left-out shape plus what lies behind it: with totals 2, 5 and 9 and shape
  // 2 left out, 2 + (9 - 5) = 6.
  oArea = _all->GetTotal(_leftOut - 1) + (_all->GetTotal() - _all->GetTotal(_leftOut));
  return S_OK;
}

long ShapeSetWithoutOne::GetCentreOfMass(QORMathPoint& oCentre) const {
  QORMathPoint all, one;
  double area, rest;
  if (_all->CentreOfMass(all) != S_OK || GetArea(rest) != S_OK) return E_FAIL;
  // What is left of a set by rounding alone has no centre.
  if (!(rest > 1e-12 * _all->GetTotal())) return E_FAIL;
  oCentre = all;
  if (!_leftOut) return S_OK;
  const Shape2D& leftOut = _all->GetShape(_leftOut);
  if (leftOut.GetArea(area) == S_OK && area > 0 && leftOut.CentreOfMass(one) == S_OK)
    oCentre = all + (all - one) * (area / rest);
  return S_OK;
}

long ShapeSetWithoutOne::GetRandomPoint(PointOnFace& oPoint) const {
  double area;
  GetArea(area);
  if (!(area > 0)) return E_FAIL;
  const auto& drawn = _all->GetDrawnPoints();
  // Beside a shape that is most of the set too few of them would be left.
  if (!drawn.empty() && area > 0.5 * _all->GetTotal()) {
    // The position is kept between calls and wraps at the end, so successive calls walk through
    // the list and pass over points on the left-out shape.
    do _next = (_next + 1) % drawn.size();
    while (drawn[_next].shape == _leftOut);
    return oPoint = drawn[_next].point, S_OK;
  }
  double place = RandomNumberGen::rand0to1() * area;
  // Closes the gap of the missing shape. With totals 2, 5 and 9 and shape 2 left out, places run
  // from 0 to 6: 1 stays in shape 1, while 3 becomes 6 and falls into shape 3.
  if (place > _all->GetTotal(_leftOut - 1)) place += _all->GetTotal(_leftOut) - _all->GetTotal(_leftOut - 1);
  // Rounding may carry the place past the total, where Locate would find nothing.
  int rank = _all->Locate(std::min(place, _all->GetTotal()));
  // A place on the very border may fall on the shape itself.
  if (rank == _leftOut) rank += rank < _all->GetNbShapes() ? 1 : -1;
  return rank ? _all->GetShape(rank).GetRandomPoint(oPoint) : E_FAIL;
}
