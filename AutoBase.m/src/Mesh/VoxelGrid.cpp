#include "AutoBase/VoxelGrid.h"

#include <algorithm>
#include <cmath>

QORVUXImplementMetaClass(QORAutoBaseVoxelGridBuilder, QOROracleObject);

namespace {

constexpr double kMostCells = 1e8;

double CountAlong(const QORMathBox& iBox, int iAxis, double iStep) {
  return std::max(1., std::ceil((iBox.GetHigh()[iAxis] - iBox.GetLow()[iAxis]) / iStep));
}

/// Whether the axis parts a triangle from a box about the origin.
bool IsApart(const QORMathVector& iAxis, const QORMathVector iCorners[3], const double iHalf[3]) {
  const double a = iAxis * iCorners[0], b = iAxis * iCorners[1], c = iAxis * iCorners[2];
  const double reach = iHalf[0] * std::abs(iAxis[0]) + iHalf[1] * std::abs(iAxis[1]) + iHalf[2] * std::abs(iAxis[2]);
  return std::min({a, b, c}) > reach || std::max({a, b, c}) < -reach;
}

}  // namespace

QORAutoBaseVoxelGrid::QORAutoBaseVoxelGrid(const QORMathBox& iBox, const double iSteps[3]) {
  double origin[3];
  for (int axis = 0; axis < 3; axis++) {
    const double low = iBox.GetLow()[axis], size = iBox.GetHigh()[axis] - low;
    _steps[axis] = iSteps[axis];
    _counts[axis] = int(CountAlong(iBox, axis, iSteps[axis]));
    origin[axis] = low - (_counts[axis] * _steps[axis] - size) / 2;
  }
  _origin = {origin[0], origin[1], origin[2]};
  _cells.resize(size_t(_counts[0]) * size_t(_counts[1]) * size_t(_counts[2]));
}

void QORAutoBaseVoxelGrid::GetCellIndexes(const QORMathPoint& iPoint, int& oI, int& oJ, int& oK, bool iClamp) const {
  int* const indexes[3] = {&oI, &oJ, &oK};
  for (int axis = 0; axis < 3; axis++) {
    double index = std::floor((iPoint[axis] - _origin[axis]) / _steps[axis]);
    const double low = _origin[axis] + index * _steps[axis];
    if (low > iPoint[axis])  // the division was rounded across the border
      index--;
    else if (iPoint[axis] > low + _steps[axis])
      index++;
    if (iClamp) index = std::clamp(index, 0., _counts[axis] - 1.);
    *indexes[axis] = int(index);
  }
}

double QORAutoBaseVoxelGrid::SquaredDistanceToCell(const QORMathPoint& iPoint, int i, int j, int k) const {
  const int indexes[3] = {i, j, k};
  double square = 0;
  for (int axis = 0; axis < 3; axis++) {
    const double low = _origin[axis] + indexes[axis] * _steps[axis];
    const double away = std::max({low - iPoint[axis], iPoint[axis] - low - _steps[axis], 0.});
    square += away * away;
  }
  return square;
}

bool QORAutoBaseVoxelGrid::TriangleOverlapsCell(const QORMathPoint iCorners[3], int i, int j, int k) const {
  const double half[3] = {_steps[0] / 2, _steps[1] / 2, _steps[2] / 2};
  const QORMathPoint centre(_origin[0] + (i + .5) * _steps[0], _origin[1] + (j + .5) * _steps[1],
                            _origin[2] + (k + .5) * _steps[2]);
  const QORMathVector corners[3] = {iCorners[0] - centre, iCorners[1] - centre, iCorners[2] - centre};
  for (const QORMathVector& axis : {QORMathI, QORMathJ, QORMathK}) {
    if (IsApart(axis, corners, half)) return false;
    for (int side = 0; side < 3; side++)
      if (IsApart(axis ^ (corners[(side + 1) % 3] - corners[side]), corners, half)) return false;
  }
  return true;
}

// ------------------------------------------------------------------ building

QORAutoBaseVoxelGridBuilder* QORAutoBaseVoxelGridBuilder::New(QORTopOracle* iOracle, const QORMathBox& iBox,
                                                              double iStepX, double iStepY, double iStepZ) {
  const double steps[3] = {iStepX, iStepY, iStepZ};
  double cells = 1;
  for (int axis = 0; axis < 3; axis++) {
    if (!(steps[axis] > 0)) return nullptr;
    cells *= CountAlong(iBox, axis, steps[axis]);
  }
  if (!(cells <= kMostCells)) return nullptr;
  auto* const builder = new QORAutoBaseVoxelGridBuilder(iOracle);
  builder->_grid = std::make_unique<QORAutoBaseVoxelGrid>(iBox, steps);
  return builder;
}

void QORAutoBaseVoxelGridBuilder::AddTriangle(const QORMathPoint& iA, const QORMathPoint& iB, const QORMathPoint& iC,
                                              int iNumber) {
  const QORMathPoint corners[3] = {iA, iB, iC};
  int low[3], high[3];
  _grid->GetCellIndexes(iA, low[0], low[1], low[2], true);
  std::copy_n(low, 3, high);
  for (const QORMathPoint& corner : {iB, iC}) {
    int cell[3];
    _grid->GetCellIndexes(corner, cell[0], cell[1], cell[2], true);
    for (int axis = 0; axis < 3; axis++)
      low[axis] = std::min(low[axis], cell[axis]), high[axis] = std::max(high[axis], cell[axis]);
  }
  // A triangle outside the grid overlaps no cell, and yet it must be found from the nearest ones.
  bool found = false;
  for (const bool all : {false, true}) {
    if (found) break;
    for (int i = low[0]; i <= high[0]; i++)
      for (int j = low[1]; j <= high[1]; j++)
        for (int k = low[2]; k <= high[2]; k++)
          if (all || _grid->TriangleOverlapsCell(corners, i, j, k))
            _grid->_cells[_grid->Rank(i, j, k)].push_back(iNumber), found = true;
  }
}

std::unique_ptr<QORAutoBaseVoxelGrid> QORAutoBaseVoxelGridBuilder::ReleaseGrid() {
  for (std::vector<int>& cell : _grid->_cells) cell.shrink_to_fit();
  return std::move(_grid);
}
