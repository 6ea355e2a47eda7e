#pragma once
#include <memory>
#include <unordered_map>

#include "Base/CellLists.h"
#include "Meshes/TriangleTree.h"

class QORBody;

/// What of a solid can be seen along the way it leaves its mold.
class Sight {
 public:
  Sight(QORBody* iSolid, const QORMathDirection& iPulling);

  /// Whether the lower half of the mold must shape a face: something lies above most of it, and nothing below.
  bool IsFromBelow(QORFace* iFace) const;
  /// Whether a face is the ceiling of a hollow with walls nearly all round, down to so far below it.
  bool IsHollow(QORFace* iCeiling, double iDepth) const;

  /// Whether something lies above a round face, where it gets too steep.
  bool IsCovered(QORFace* iRound) const;

 private:
  struct Sample {
    double area;
    QORMathPoint before;  // a little out of the matter
    double slope;         // 1 where it looks along the pulling direction
    QORMathDirection up;  // along a wall, so that one that hangs over a little does not cover itself
  };
  std::vector<Sample> SamplesOf(QORFace* iFace) const;

  QORMathDirection _pulling;
  std::unique_ptr<QORTriangleTree> _tree;
  std::unordered_map<QORFace*, std::vector<int>> _triangles;
  double _sag;
};
