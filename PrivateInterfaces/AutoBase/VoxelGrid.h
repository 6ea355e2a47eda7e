#pragma once
#include <memory>
#include <vector>

#include "Maths/Boxes.h"
#include "Persistence/Oracle.h"

/// A box cut into equal cells along its axes; each knows the triangles that may touch it, by number. Cells count from
/// 0.
class QORExport QORAutoBaseVoxelGrid {
 public:
  /// Steps are the sides of a cell. The cells reach beyond the box equally on both sides.
  QORAutoBaseVoxelGrid(const QORMathBox& iBox, const double iSteps[3]);

  const QORMathPoint& GetOrigin() const { return _origin; }  // lowest corner
  double GetStep(int iAxis) const { return _steps[iAxis]; }
  int GetNbCells(int iAxis) const { return _counts[iAxis]; }
  /// Numbers in a cell, in the order in which they were added.
  const std::vector<int>& GetCell(int i, int j, int k) const { return _cells[Rank(i, j, k)]; }

  /// The cell round a point; clamped: the nearest one for points outside.
  void GetCellIndexes(const QORMathPoint& iPoint, int& oI, int& oJ, int& oK, bool iClamp) const;
  double SquaredDistanceToCell(const QORMathPoint& iPoint, int i, int j, int k) const;  // 0 inside
  /// False only when they are surely apart: the plane of the triangle is not looked at.
  bool TriangleOverlapsCell(const QORMathPoint iCorners[3], int i, int j, int k) const;

 private:
  friend class QORAutoBaseVoxelGridBuilder;
  size_t Rank(int i, int j, int k) const {
    return (size_t(i) * size_t(_counts[1]) + size_t(j)) * size_t(_counts[2]) + size_t(k);
  }

  QORMathPoint _origin;
  double _steps[3];
  int _counts[3];
  std::vector<std::vector<int>> _cells;
};

class QORExport QORAutoBaseVoxelGridBuilder : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseVoxelGridBuilder);

 public:
  /// The caller deletes it. Null when a step is not positive, or so small that the cells would fill the memory.
  static QORAutoBaseVoxelGridBuilder* New(QORTopOracle* iOracle, const QORMathBox& iBox, double iStepX, double iStepY,
                                          double iStepZ);
  /// Registers a triangle in all cells that it overlaps.
  void AddTriangle(const QORMathPoint& iA, const QORMathPoint& iB, const QORMathPoint& iC, int iNumber);
  /// The grid with all that was added. The builder is empty then.
  std::unique_ptr<QORAutoBaseVoxelGrid> ReleaseGrid();

 private:
  explicit QORAutoBaseVoxelGridBuilder(QORTopOracle* iOracle) : QOROracleObject(iOracle) {}
  std::unique_ptr<QORAutoBaseVoxelGrid> _grid;
};
