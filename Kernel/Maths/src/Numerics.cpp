/*
 * Holds independent numeric tools: a plane fit, distances from a point to a segment and to a
 * triangle, a grid for finding points in a box, and a repeatable random generator. The plane fit
 * sums the products of the offsets from the centre and takes its directions from the eigenvectors.
 * The grid keeps its entries in order of insertion, and its cells hold indices into that list, so
 * entries must not be moved or removed on their own.
 */
#include "Maths/Numerics.h"

#include <algorithm>

bool QORPolyFitPlaneToPointsOper::Fit(const QORListValQORMathPoint& iPoints, QORMathPlane& oPlane) {
  if (iPoints.Size() < 3) return false;
  QORMathVector centre;
  // Averages offsets from one of the points instead of raw coordinates, which keeps precision for
  // points far from the origin.
  for (const QORMathPoint& point : iPoints) centre += (point - iPoints[1]) / iPoints.Size();
  QORMathVector columns[3];
  for (const QORMathPoint& point : iPoints) {
    const QORMathVector offset = point - iPoints[1] - centre;
    // Adds up the symmetric matrix of products whose eigenvalues are the sums of squared offsets
    // along its eigenvectors.
    for (int c = 0; c < 3; c++) columns[c] += offset * offset[c];
  }
  int count, valid[3], done;
  double values[3];
  QORMathVector vectors[3];
  QORMath3x3Matrix(columns[0], columns[1], columns[2]).EigenVectors(count, values, valid, vectors, done);
  // The middle value is the spread across the longest direction: nothing there means a line or a point.
  const double small = QORGetDefaultTolerance().GetSquareSmallLength();
  // Values of 0, 0 and 50 belong to points on a line and are refused.
  if (!done || !(values[1] > std::max(small, 1e-12 * values[2]))) return false;
  // The two directions of largest spread span the plane, which leaves the direction of least
  // spread as its normal.
  return oPlane.Set(iPoints[1] + centre, vectors[2], vectors[1]) == 0;
}

bool QORProjectPointOnSegmentND(const double* iPoint, const double* iFrom, const double* iTo, int iDimension,
                                const QORTolerance& iTolerance, double* oFoot) {
  double along = 0, square = 0, distance = 0;
  for (int i = 0; i < iDimension; i++) {
    along += (iPoint[i] - iFrom[i]) * (iTo[i] - iFrom[i]);
    square += (iTo[i] - iFrom[i]) * (iTo[i] - iFrom[i]);
  }
  // Clamped to the segment: from 0 to 4 with the point at 5, the ratio 20/16 becomes 1. Coincident
  // ends give the start.
  const double ratio = square > 0 ? std::clamp(along / square, 0.0, 1.0) : 0;
  for (int i = 0; i < iDimension; i++) {
    const double foot = iFrom[i] + ratio * (iTo[i] - iFrom[i]);
    distance += (iPoint[i] - foot) * (iPoint[i] - foot);
    oFoot[i] = foot;
  }
  // oFoot is filled in either case; the result tells only whether the point lies within the
  // resolution.
  return distance <= iTolerance.GetSquareResolution();
}

// Location is 0 for the inside, 1 to 3 for the sides AB, BC and CA, and 4 to 6 for the corners A,
// B and C. A degenerate triangle returns false with oDistance untouched.
bool QORPolyPointTriangleDistance::Run(const QORMathPoint& iPoint, const QORMathPoint& iA, const QORMathPoint& iB,
                                       const QORMathPoint& iC, QORPolyPointDistance& oDistance) const {
  const QORMathPoint* corners[3] = {&iA, &iB, &iC};
  const QORMathVector normal = (iB - iA) ^ (iC - iA);
  const double size = std::max({(iB - iA).SquareNorm(), (iC - iA).SquareNorm(), (iC - iB).SquareNorm()});
  if (!(normal.Norm() > 1e-12 * size)) return false;

  double weights[3];
  for (int i = 0; i < 3; i++) {  // of the foot in the plane
    const QORMathPoint &b = *corners[(i + 1) % 3], &c = *corners[(i + 2) % 3];
    // Signed area of the triangle opposite corner i as a share of the whole. The weights add up to
    // 1, and a negative one puts the foot beyond that side.
    weights[i] = ((b - iPoint) ^ (c - iPoint)) * normal / normal.SquareNorm();
  }
  if (weights[0] < 0 || weights[1] < 0 || weights[2] < 0) {
    // Outside: the nearest place lies on one of the sides.
    double least = QORMathInfinite;
    double best[3] = {};
    for (int i = 0; i < 3; i++) {
      const QORMathPoint &from = *corners[i], &to = *corners[(i + 1) % 3];
      const double ratio = std::clamp((iPoint - from) * (to - from) / (to - from).SquareNorm(), 0.0, 1.0);
      const double square = iPoint.SquareDistanceTo(from + (to - from) * ratio);
      if (square >= least) continue;
      least = square;
      // The weights run linearly along the side, and the corner opposite gets 0.
      best[i] = 1 - ratio, best[(i + 1) % 3] = ratio, best[(i + 2) % 3] = 0;
    }
    std::copy_n(best, 3, weights);
  }
  const QORMathPoint foot = iA + (iB - iA) * weights[1] + (iC - iA) * weights[2];
  std::copy_n(weights, 3, oDistance.Weights);
  oDistance.SquareDistance = iPoint.SquareDistanceTo(foot);
  oDistance.Location = 0;
  for (int i = 0; i < 3; i++) {
    const QORMathPoint &from = *corners[i], &to = *corners[(i + 1) % 3];
    // The cross product is the distance times the side's length, so no division is needed. The
    // first matching side wins.
    if (((foot - from) ^ (to - from)).Norm() <= _side * (to - from).Norm() && !oDistance.Location)
      oDistance.Location = 1 + i;
  }
  // Runs after the sides, because a corner also lies on two of them and must take precedence.
  for (int i = 0; i < 3; i++)
    if (foot.DistanceTo(*corners[i]) <= _corner) oDistance.Location = 4 + i;
  // Without tolerances rounding must not turn a side or a corner into the inside.
  const int zeros = (weights[0] == 0) + (weights[1] == 0) + (weights[2] == 0);
  for (int i = 0; i < 3; i++) {
    if (zeros == 2 && weights[i] != 0) oDistance.Location = 4 + i;
    // A zero weight means the side opposite that corner: weights[0] == 0 gives 2, the side BC.
    if (zeros == 1 && weights[i] == 0 && oDistance.Location < 4) oDistance.Location = 1 + (i + 1) % 3;
  }
  return true;
}

// Voxels.

size_t QORPolyVoxelTree::CellHash::operator()(const Cell& iCell) const {
  unsigned long long hash = 0;
  for (long long i : iCell.i) hash = (hash ^ (unsigned long long)i) * 0x9E3779B97F4A7C15ull + (hash >> 29);
  return hash;
}

QORPolyVoxelTree::Cell QORPolyVoxelTree::CellOf(const QORMathPoint& iPoint) const {
  Cell cell;
  // floor keeps points below _low apart from cell 0: an offset of -1 with size 2 gives cell -1.
  // The clamp comes before the cast, which is undefined for values beyond long long.
  for (int i = 0; i < 3; i++)
    cell.i[i] = (long long)std::clamp(std::floor((iPoint[i] - _low[i]) / _size[i]), -9e18, 9e18);
  return cell;
}

void QORPolyVoxelTree::Insert(void* iObject, const QORMathPoint& iPoint) {
  // The index is taken before the entry is appended, so it is the position the entry is about to
  // get.
  _cells[CellOf(iPoint)].push_back(int(_entries.size()));
  _entries.push_back({iObject, iPoint});
}

double QORPolyVoxelTree::GetCellSize(const QORMathPoint&) const { return *std::max_element(_size, _size + 3); }

void QORPolyVoxelTree::GetObjects(const QORMathBox& iBox, QORListPtrVUXVoidP& ioObjects) const {
  if (iBox.IsEmpty()) return;
  const Cell low = CellOf(iBox.GetLow()), high = CellOf(iBox.GetHigh());
  std::vector<int> found;
  auto collect = [&](const std::vector<int>& iEntries) {
    for (int entry : iEntries)
      if (iBox.IsContaining(_entries[entry].point)) found.push_back(entry);
  };
  // Counted in double because the cell range may exceed any integer type.
  double cells = 1;
  for (int i = 0; i < 3; i++) cells *= double(high.i[i]) - double(low.i[i]) + 1;
  if (cells > _cells.size()) {
    // A large box: it is quicker to look at the cells that exist.
    for (const auto& [cell, entries] : _cells) collect(entries);
  } else {
    for (long long x = low.i[0]; x <= high.i[0]; x++)
      for (long long y = low.i[1]; y <= high.i[1]; y++)
        for (long long z = low.i[2]; z <= high.i[2]; z++)
          if (auto cell = _cells.find({{x, y, z}}); cell != _cells.end()) collect(cell->second);
  }
  // The hash map has no fixed order; sorting the indices returns objects in order of insertion.
  std::sort(found.begin(), found.end());
  // An object inserted at several points is appended once per call.
  std::unordered_map<void*, bool> seen;
  for (int entry : found)
    if (seen.emplace(_entries[entry].object, true).second) ioObjects.Append(_entries[entry].object);
}

// The caller releases the tree with RemovePolyVoxelTree. An empty box gives null.
QORPolyVoxelTree* CreatePolyVoxelTree(const QORMathBox& iBox, int, int iNumberX, int iNumberY, int iNumberZ, int, int) {
  if (iBox.IsEmpty()) return nullptr;
  auto* tree = new QORPolyVoxelTree;
  tree->_low = iBox.GetLow();
  const int numbers[3] = {iNumberX, iNumberY, iNumberZ};
  const QORMathVector sides = iBox.GetHigh() - iBox.GetLow();
  for (int i = 0; i < 3; i++) {
    // A side of 10 in 5 cells gives size 2; counts below 1 are taken as 1.
    tree->_size[i] = sides[i] / std::max(numbers[i], 1);
    // A flat box has one layer of cells.
    if (!(tree->_size[i] > 0)) tree->_size[i] = std::max(iBox.GetDiagonal(), 1.0);
  }
  return tree;
}

void RemovePolyVoxelTree(QORPolyVoxelTree* iTree) { delete iTree; }

double QORPolyUniformRandomGenerator::DoubleRand() {
  // SplitMix64: whole numbers only, so that every platform agrees.
  _state += 0x9E3779B97F4A7C15ull;
  // The scrambling works on a copy, so the state advances by a constant and equal starting states
  // give equal sequences.
  unsigned long long bits = _state;
  bits = (bits ^ (bits >> 30)) * 0xBF58476D1CE4E5B9ull;
  bits = (bits ^ (bits >> 27)) * 0x94D049BB133111EBull;
  bits ^= bits >> 31;
  // Keeps the upper 53 bits, which a double holds exactly. Both 0 and 1 can occur.
  return double(bits >> 11) / double((1ull << 53) - 1);
}
