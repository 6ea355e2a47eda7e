#pragma once
#include <unordered_map>
#include <vector>

#include "Maths/Boxes.h"
#include "Maths/LinePlaneFrame.h"
#include "Maths/Tolerance.h"

class QORExport QORPolyFitPlaneToPointsOper {
 public:
  /// The plane nearest to all points; false without three points that span one.
  static bool Fit(const QORListValQORMathPoint& iPoints, QORMathPlane& oPlane);
};

/// Foot of the point on the segment, clamped to its ends. True only when the point lies on the segment.
QORExport bool QORProjectPointOnSegmentND(const double* iPoint, const double* iFrom, const double* iTo, int iDimension,
                                          const QORTolerance& iTolerance, double* oFoot);

/// Where a triangle comes closest to a point.
struct QORPolyPointDistance {
  int Triangle = 0;
  double SquareDistance = -1;
  int Location = 7;               // 0 inside; 1 AB, 2 BC, 3 CA; 4 A, 5 B, 6 C; 7 none
  double Weights[3] = {2, 2, 2};  // of A, B and C
};

class QORExport QORPolyPointTriangleDistance {
 public:
  /// Both are lengths: up to the first a foot counts as lying on a corner, up to the second on a side.
  QORPolyPointTriangleDistance(double iCornerTolerance, double iSideTolerance)
      : _corner(iCornerTolerance), _side(iSideTolerance) {}
  /// False when the triangle is none: its corners lie on a line.
  bool Run(const QORMathPoint& iPoint, const QORMathPoint& iA, const QORMathPoint& iB, const QORMathPoint& iC,
           QORPolyPointDistance& oDistance) const;

 private:
  double _corner, _side;
};

/// Objects at points, found again by boxes. Only cells that hold something take memory, so their number may be huge.
class QORExport QORPolyVoxelTree {
 public:
  void Insert(void* iObject, const QORMathPoint& iPoint);
  double GetCellSize(const QORMathPoint& iPoint) const;  // longest side of the cell round the point
  /// Objects whose point lies in the box, each once, in order of insertion.
  void GetObjects(const QORMathBox& iBox, QORListPtrVUXVoidP& ioObjects) const;

 private:
  friend QORExport QORPolyVoxelTree* CreatePolyVoxelTree(const QORMathBox&, int, int, int, int, int, int);
  struct Entry {
    void* object;
    QORMathPoint point;
  };
  struct Cell {
    long long i[3];
    bool operator==(const Cell&) const = default;
  };
  struct CellHash {
    size_t operator()(const Cell& iCell) const;
  };
  Cell CellOf(const QORMathPoint& iPoint) const;

  QORMathPoint _low;
  double _size[3];
  std::vector<Entry> _entries;
  std::unordered_map<Cell, std::vector<int>, CellHash> _cells;
};

/// The box is cut into so many cells in x, y and z; points outside it are welcome too.
QORExport QORPolyVoxelTree* CreatePolyVoxelTree(const QORMathBox& iBox, int, int iNumberX, int iNumberY, int iNumberZ,
                                                int = 2, int = 1);
QORExport void RemovePolyVoxelTree(QORPolyVoxelTree* iTree);

/// Numbers in [0, 1] without any order; the same seed gives the same ones everywhere.
class QORExport QORPolyUniformRandomGenerator {
 public:
  explicit QORPolyUniformRandomGenerator(unsigned iSeed = 0, int = 2) : _state(iSeed) {}
  double DoubleRand();

 private:
  unsigned long long _state;
};
