#include "Maths/PointSets.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <numeric>

#include "Maths/Boxes.h"

int* QORMathSetOfLongs::GetElements() const {
  int* copy = static_cast<int*>(std::malloc(std::max<size_t>(_values.size(), 1) * sizeof(int)));
  if (copy && !_values.empty()) std::memcpy(copy, _values.data(), _values.size() * sizeof(int));
  return copy;
}

QORMathSetOfPointsND::QORMathSetOfPointsND(int iDimension, int iCapacity) : _dimension(std::max(iDimension, 1)) {
  _coords.reserve(size_t(_dimension) * std::max(iCapacity, 0));
}

QORMathSetOfPointsND::~QORMathSetOfPointsND() = default;

void QORMathSetOfPointsND::GetPoint(int iPosition, double* oPoint) const {
  std::copy_n(&_coords[size_t(iPosition) * _dimension], _dimension, oPoint);
}

void QORMathSetOfPointsND::GetPoint(int iPosition, QORMathPoint& oPoint) const {
  double coords[3] = {0, 0, 0};
  std::copy_n(&_coords[size_t(iPosition) * _dimension], std::min(_dimension, 3), coords);
  oPoint.SetCoord(coords[0], coords[1], coords[2]);
}

/// The coordinates of a point in space, in a set of this dimension.
static std::vector<double> Fitted(const QORMathPoint& iPoint, int iDimension) {
  std::vector<double> coords(std::max(iDimension, 3), 0.0);
  std::copy_n(iPoint.GetCoords(), 3, coords.begin());
  return coords;
}

void QORMathSetOfPointsND::InsertPoint(const double* iPoint, int iBefore) {
  const std::vector<double> point(iPoint, iPoint + _dimension);  // it may lie in this very set
  _coords.insert(_coords.begin() + size_t(iBefore) * _dimension, point.begin(), point.end());
  Inserted(iBefore, 1);
}

void QORMathSetOfPointsND::InsertPoint(const QORMathPoint& iPoint, int iBefore) {
  InsertPoint(Fitted(iPoint, _dimension).data(), iBefore);
}

void QORMathSetOfPointsND::ReplacePoint(const double* iPoint, int iPosition) {
  const std::vector<double> point(iPoint, iPoint + _dimension);
  if (iPosition >= GetNumberOfPoints()) Resize(iPosition + 1);
  std::copy(point.begin(), point.end(), &_coords[size_t(iPosition) * _dimension]);
}

void QORMathSetOfPointsND::ReplacePoint(const QORMathPoint& iPoint, int iPosition) {
  ReplacePoint(Fitted(iPoint, _dimension).data(), iPosition);
}

void QORMathSetOfPointsND::ReplacePoints(const QORMathSetOfPointsND& iSet) {
  if (this == &iSet) return;
  Reset();
  AddSet(iSet);
}

void QORMathSetOfPointsND::RemovePoint(int iPosition) {
  QORMathSetOfLongs positions;
  positions.Add(iPosition);
  RemovePoints(positions);
}

void QORMathSetOfPointsND::RemovePoints(const QORMathSetOfLongs& iPositions) {
  std::vector<char> removed(GetNumberOfPoints(), 0);
  for (int i = 0; i < iPositions.GetNumber(); i++)
    if (iPositions[i] >= 0 && iPositions[i] < GetNumberOfPoints()) removed[iPositions[i]] = 1;
  std::vector<int> kept;
  for (int i = 0; i < GetNumberOfPoints(); i++)
    if (!removed[i]) kept.push_back(i);
  Keep(kept);
}

void QORMathSetOfPointsND::AddSet(const QORMathSetOfPointsND& iSet) {
  const int first = GetNumberOfPoints(), number = iSet.GetNumberOfPoints(),
            common = std::min(_dimension, iSet._dimension);
  _coords.resize(size_t(first + number) * _dimension);
  for (int i = 0; i < number; i++)
    std::copy_n(&iSet._coords[size_t(i) * iSet._dimension], common, &_coords[size_t(first + i) * _dimension]);
  Inserted(first, number);
}

void QORMathSetOfPointsND::Resize(int iNumber) {
  const int before = GetNumberOfPoints();
  if (iNumber < before) {
    std::vector<int> kept(std::max(iNumber, 0));
    std::iota(kept.begin(), kept.end(), 0);
    Keep(kept);
  } else {
    _coords.resize(size_t(iNumber) * _dimension, 0.0);
    Inserted(before, iNumber - before);
  }
}

void QORMathSetOfPointsND::AutoInvert() {
  std::vector<int> order(GetNumberOfPoints());
  std::iota(order.rbegin(), order.rend(), 0);
  Keep(order);
}

void QORMathSetOfPointsND::Sort(int iCoordinate) {
  std::vector<int> order(GetNumberOfPoints());
  std::iota(order.begin(), order.end(), 0);
  std::stable_sort(order.begin(), order.end(), [&](int a, int b) {
    return _coords[size_t(a) * _dimension + iCoordinate] < _coords[size_t(b) * _dimension + iCoordinate];
  });
  Keep(order);
}

void QORMathSetOfPointsND::Keep(const std::vector<int>& iPositions) {
  std::vector<double> coords;
  coords.reserve(std::max(iPositions.size() * _dimension, _coords.capacity()));
  for (int position : iPositions)
    coords.insert(coords.end(), &_coords[size_t(position) * _dimension],
                  &_coords[size_t(position) * _dimension] + _dimension);
  _coords.swap(coords);
  _cursor = 0;
  Kept(iPositions);
}

void QORMathSetOfPointsND::Inserted(int, int) {}
void QORMathSetOfPointsND::Kept(const std::vector<int>&) {}

static double Distance(const double* iFirst, const double* iSecond, int iDimension) {
  double square = 0;
  for (int i = 0; i < iDimension; i++) square += (iFirst[i] - iSecond[i]) * (iFirst[i] - iSecond[i]);
  return std::sqrt(square);
}

double QORMathSetOfPointsND::Length() const {
  double length = 0;
  for (int i = 1; i < GetNumberOfPoints(); i++)
    length += Distance(&_coords[size_t(i - 1) * _dimension], &_coords[size_t(i) * _dimension], _dimension);
  return length;
}

int QORMathSetOfPointsND::DistanceMin(const double* iPoint, const QORTolerance& iTolerance, double& oDistance) const {
  int nearest = -1;
  double least = QORMathInfinite;
  for (int i = 0; i < GetNumberOfPoints(); i++) {
    const double distance = Distance(&_coords[size_t(i) * _dimension], iPoint, _dimension);
    // Rounding must not make a later point of a tie the nearest one.
    if (distance < least - iTolerance.GetNullLength()) least = distance, nearest = i;
  }
  if (nearest >= 0) oDistance = least;
  return nearest;
}

void QORMathSetOfPointsND::BoundingBox(QORMathBox& oBox) const {
  oBox = QORMathBox();
  QORMathPoint point;
  for (int i = 0; i < GetNumberOfPoints(); i++) {
    GetPoint(i, point);
    oBox.AddPoint(point);
  }
}

void QORMathSetOfPointsND::RemoveMultiplePoints(double iTolerance, int) {
  const int number = GetNumberOfPoints();
  if (number < 2) return;
  auto close = [&](int a, int b) {
    return Distance(&_coords[size_t(a) * _dimension], &_coords[size_t(b) * _dimension], _dimension) <= iTolerance;
  };
  std::vector<int> kept = {0};
  for (int i = 1; i < number; i++)
    if (!close(kept.back(), i)) kept.push_back(i);
  if (kept.back() != number - 1) {
    // The last point stays: it takes the place of the run that it ends, unless that run holds the first point alone.
    if (kept.size() > 1) kept.pop_back();
    kept.push_back(number - 1);
    if (kept.size() == 2 && close(0, number - 1)) kept.pop_back();
  }
  if (int(kept.size()) < number) Keep(kept);
}

void QORMathSetOfPointsND::Simplify(double iTolerance, QORMathSetOfLongs* oKept) {
  const int number = GetNumberOfPoints();
  std::vector<char> stays(number, 0);
  if (number) stays.front() = stays.back() = 1;
  // Douglas-Peucker, with a stack of stretches instead of recursion.
  std::vector<std::pair<int, int>> stretches = {{0, number - 1}};
  std::vector<double> foot(_dimension);
  while (!stretches.empty()) {
    const auto [first, last] = stretches.back();
    stretches.pop_back();
    const double *a = &_coords[size_t(first) * _dimension], *b = &_coords[size_t(last) * _dimension];
    int farthest = -1;
    double most = iTolerance;
    for (int i = first + 1; i < last; i++) {
      const double* p = &_coords[size_t(i) * _dimension];
      double along = 0, square = 0;
      for (int c = 0; c < _dimension; c++)
        along += (p[c] - a[c]) * (b[c] - a[c]), square += (b[c] - a[c]) * (b[c] - a[c]);
      const double t = square > 0 ? std::clamp(along / square, 0.0, 1.0) : 0;
      for (int c = 0; c < _dimension; c++) foot[c] = a[c] + t * (b[c] - a[c]);
      const double distance = Distance(p, foot.data(), _dimension);
      if (distance > most) most = distance, farthest = i;
    }
    if (farthest < 0) continue;
    stays[farthest] = 1;
    stretches.push_back({first, farthest});
    stretches.push_back({farthest, last});
  }
  std::vector<int> kept;
  for (int i = 0; i < number; i++)
    if (stays[i]) kept.push_back(i);
  if (oKept) {
    *oKept = QORMathSetOfLongs();
    for (int position : kept) oKept->Add(position);
  }
  if (int(kept.size()) < number) Keep(kept);
}

bool QORMathSetOfPointsND::IsLinear(int iNumber, const int* iCoordinates, const QORTolerance& iTolerance) const {
  const int number = GetNumberOfPoints();
  auto at = [&](int i, int c) { return _coords[size_t(i) * _dimension + iCoordinates[c]]; };
  // The line through the first point and the one farthest from it.
  int farthest = 0;
  double most = 0;
  for (int i = 1; i < number; i++) {
    double square = 0;
    for (int c = 0; c < iNumber; c++) square += std::pow(at(i, c) - at(0, c), 2);
    if (square > most) most = square, farthest = i;
  }
  for (int i = 1; i < number && most > 0; i++) {
    double along = 0, square = 0;
    for (int c = 0; c < iNumber; c++) along += (at(i, c) - at(0, c)) * (at(farthest, c) - at(0, c));
    for (int c = 0; c < iNumber; c++)
      square += std::pow(at(i, c) - at(0, c) - along / most * (at(farthest, c) - at(0, c)), 2);
    if (square > iTolerance.GetSquareResolution()) return false;
  }
  return true;
}

bool QORMathSetOfPointsND::FindCircle(const int iCoordinates[3], double, double, const QORTolerance& iTolerance) const {
  const int number = GetNumberOfPoints();
  if (number < 3 || IsLinear(3, iCoordinates, iTolerance)) return false;
  auto at = [&](int i) {
    const double* p = &_coords[size_t(i) * _dimension];
    return QORMathPoint(p[iCoordinates[0]], p[iCoordinates[1]], p[iCoordinates[2]]);
  };
  // Three points that span the set: the first, the farthest from it, the farthest from the line through both.
  const QORMathPoint a = at(0);
  QORMathPoint b = a, c = a;
  for (int i = 1; i < number; i++)
    if (at(i).SquareDistanceTo(a) > b.SquareDistanceTo(a)) b = at(i);
  for (int i = 1; i < number; i++)
    if (((at(i) - a) ^ (b - a)).SquareNorm() > ((c - a) ^ (b - a)).SquareNorm()) c = at(i);
  const QORMathVector ab = b - a, ac = c - a, normal = ab ^ ac;
  const QORMathPoint centre =
      a + ((normal ^ ab) * ac.SquareNorm() + (ac ^ normal) * ab.SquareNorm()) / (2 * normal.SquareNorm());
  const double radius = centre.DistanceTo(a);
  const QORMathVector unit = normal / normal.Norm();
  for (int i = 0; i < number; i++) {
    const QORMathVector from = at(i) - centre;
    if (std::abs(from * unit) > iTolerance.GetResolution() ||
        std::abs(from.Norm() - radius) > iTolerance.GetResolution())
      return false;
  }
  return true;
}

// Sets with vectors.

void QORMathSetOfPointsNDWithVectors::GetVector(int iPosition, double* oVector) const {
  std::copy_n(&_vectors[size_t(iPosition) * GetDimension()], GetDimension(), oVector);
}

void QORMathSetOfPointsNDWithVectors::GetVector(int iPosition, QORMathVector& oVector) const {
  double coords[3] = {0, 0, 0};
  std::copy_n(&_vectors[size_t(iPosition) * GetDimension()], std::min(GetDimension(), 3), coords);
  oVector.SetCoord(coords[0], coords[1], coords[2]);
}

void QORMathSetOfPointsNDWithVectors::SetVector(int iPosition, const double* iVector) {
  std::copy_n(iVector, GetDimension(), &_vectors[size_t(iPosition) * GetDimension()]);
}

void QORMathSetOfPointsNDWithVectors::SetVector(int iPosition, const QORMathVector& iVector) {
  std::copy_n(iVector.GetCoords(), std::min(GetDimension(), 3), &_vectors[size_t(iPosition) * GetDimension()]);
}

void QORMathSetOfPointsNDWithVectors::Inserted(int iPosition, int iNumber) {
  _vectors.insert(_vectors.begin() + size_t(iPosition) * GetDimension(), size_t(iNumber) * GetDimension(), 0.0);
}

void QORMathSetOfPointsNDWithVectors::Kept(const std::vector<int>& iPositions) {
  std::vector<double> vectors;
  for (int position : iPositions)
    vectors.insert(vectors.end(), &_vectors[size_t(position) * GetDimension()],
                   &_vectors[size_t(position) * GetDimension()] + GetDimension());
  _vectors.swap(vectors);
}

std::multimap<double, int>::const_iterator QORMathSortedArray::At(int iPosition) const {
  return std::next(_pairs.begin(), iPosition);
}

void QORMathGridOfPoints::Resize(int iNumberU, int iNumberV) {
  _numberU = std::max(iNumberU, 0);
  _numberV = std::max(iNumberV, 0);
  _points.assign(size_t(_numberU) * _numberV, QORMathPoint());
}

void QORMathGridOfPoints::GetSize(int& oNumberU, int& oNumberV) const {
  oNumberU = _numberU;
  oNumberV = _numberV;
}
