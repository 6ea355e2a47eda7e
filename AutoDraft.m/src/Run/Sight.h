#pragma once
#include <memory>

#include "Base/CellLists.h"
#include "Walls/Collidable.h"

class QORBody;

/// What of a solid can be seen along the way it leaves its mold, and what its walls would run into.
class Sight {
 public:
  Sight(QORBody* iSolid, const QORMathDirection& iPulling);

  /// Whether the lower half of the mold must shape a face: something lies above most of it, and nothing below.
  bool IsFromBelow(QORFace* iFace) const;
  /// Whether no half of the mold can leave a face: something lies above most of it, and something below.
  bool IsClosedIn(QORFace* iFace) const;
  /// Whether a face is the ceiling of a hollow with walls nearly all round, down to so far below it.
  bool IsHollow(QORFace* iCeiling, double iDepth) const;
  /// Whether something lies above a round face, where it gets too steep.
  bool IsCovered(QORFace* iRound) const;
  /// Whether some round faces go all the way under a body, as those of a lying rod do, with nothing below them: sides
  /// that hang from it would land nowhere. A flat underside catches them, as it can go on.
  bool Hovers(const QORListPtrQORFace& iRound) const;
  /// Whether something lies farther below a place on a face that faces down.
  bool IsOverOthers(const QORMathPoint& iPlace, double iLeast) const;
  /// Whether nothing lies above what is just in front of a place on a wall.
  bool IsOpenAbove(const QORMathPoint& iPlace, const QORMathDirection& iOutwards) const;

  /// The face that a wall would run into, if it leaned by an angle; null when it has room.
  QORFace* FindInTheWay(QORFace* iWall, double iDegrees) const;
  /// The face below one that faces down.
  QORFace* FindBelow(QORFace* iFace) const;

 private:
  using Sample = QORAutoDraftPolyhedronVertexAttribute;
  std::vector<Sample> SamplesOf(QORFace* iFace) const;
  bool IsMostlyUnder(QORFace* iFace, bool iIsOverOthers) const;
  QORFace* Meet(const Sample& iSample, int iSide) const;  // along the way out of one half of the mold

  QORBody* _body;
  QORMathDirection _way;                                              // of the pull in the model
  std::shared_ptr<const QORAutoDraftPolyhedronInRegularGrid> _solid;  // all below is in its frame
  QORMathDirection _pulling;
  std::unique_ptr<QORAutoDraftCollidablePolyhedron> _mold;
};
