#include "AutoBase/VoxelGrid.h"

#include <cmath>

using Geometry = QORAutoBaseVoxelGeometry;

/// A part has far less than two million cells along an axis: what lies so far apart may share a key.
uint64_t Geometry::KeyOf(const Cell& iCell) {
  constexpr int kBits = 21;
  uint64_t key = 0;
  for (const int index : iCell) key = key << kBits | (uint64_t(index) & ((1u << kBits) - 1));
  return key;
}

Geometry::Cell Geometry::GetCellIndexes(const QORMathPoint& iPoint) const {
  Cell cell;
  for (int axis = 0; axis < 3; axis++) cell[size_t(axis)] = int(std::floor(iPoint[axis] / _step));
  return cell;
}
