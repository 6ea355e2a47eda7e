#pragma once
#include <vector>

#include "Topology/Operator.h"

/// A place of a face and where it has gone.
struct QORPMDeformationSample {
  QORMathPoint from, to;
  double height = 0;  // how far along the normal; negative against it
  bool isThere = false;
  // Highest or lowest of its line; and whether the way to it from the border goes down, or up, all along.
  bool isMax = false, isMin = false, maxReached = false, minReached = false;
};

/// A face and the same one deformed, seen every 5 mm.
struct QORPMDeformationGrid {
  int rows = 0, columns = 0;
  std::vector<QORPMDeformationSample> samples;  // row by row
  QORPMDeformationSample& At(int iRow, int iColumn) { return samples[size_t(iRow) * columns + iColumn]; }
};

/// Looks for faces with a bump or dent that their border does not have. It compares the faces of two bodies in their
/// order.
class QORExport QORTopPolyMorphingDeformationCheckerImpl : public QORExtTopOperator {
  QORVUXDeclarePool(QORTopPolyMorphingDeformationCheckerImpl);

 public:
  QORTopPolyMorphingDeformationCheckerImpl(QORBody* iInput, QORBody* iDeformed, QORGeoFactory* iFactory,
                                           const QORTopData& iData)
      : QORExtTopOperator(iFactory, iData), _input(iInput), _deformed(iDeformed) {}
  int RunOperator() override;
  int GetNbBadFaces() const { return _badFaces.Size(); }
  const QORListPtrQORFace& GetBadFaces() const { return _badFaces; }
  /// The ways of all places as lines: green where all is well, red at bumps and dents. Null when nothing moved.
  QORBody* GetVectorsBody();

 private:
  void BuildVectorsBody(const QORPMDeformationGrid& iGrid, QORListPtrQORBody& ioWays);
  bool Sample(QORFace* iFace, QORFace* iDeformed, QORPMDeformationGrid& oGrid) const;
  QORBody *_input, *_deformed;
  std::vector<QORPMDeformationGrid> _grids;
  QORListPtrQORFace _badFaces;
};
