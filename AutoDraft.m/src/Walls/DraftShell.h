#pragma once
#include <map>
#include <set>

#include "AutoDraft/Moldability.h"
#include "Base/CellLists.h"
#include "Operators/Draft.h"

class QORBody;

/// How the faces of a solid leave a mold that is opened along a direction.
class QORAutoDraftShell {
 public:
  QORAutoDraftShell(QORBody* iSolid, const QORMathDirection& iPulling, double iDegrees);

  QORAutoDraftMoldability ComputeFaceMoldability(QORFace* iFace) const;
  bool IsExistingDraft(QORFace* iFace) const { return _drafted.Locate(iFace) > 0; }  // by this very angle
  /// Nowhere inclined enough, and not overhanging by more than that.
  bool IsWall(QORFace* iFace) const { return _walls.Locate(iFace) > 0; }
  bool FacesDown(QORFace* iFace) const;
  QORListPtrQORFace GetPartlyMoldable() const;
  bool NeedDraft() const { return _walls.Size() || _leaning.Size() || GetPartlyMoldable().Size(); }  // any of them
  QORListPtrQORFace GetFacingDown() const;

  const QORListPtrQORFace& GetWalls() const { return _walls; }
  /// Some walls with all that go on smoothly from them: where one of these stays the others cannot turn, or a step would
  /// open between them.
  QORListPtrQORFace PropagateFaces(QORListPtrQORFace iWalls) const;
  /// Those of some walls over which other faces may lie, as far as their boxes tell. Only these need a closer look,
  /// which takes far longer.
  QORListPtrQORFace FindMaybeCovered(const QORListPtrQORFace& iWalls) const;
  /// Walls that hang over by more than the angle, as those of a dovetail. They face down, but are no ceilings: they are
  /// nearer to upright than to level.
  const QORListPtrQORFace& GetLeaning() const { return _leaning; }
  const QORListPtrQORFace& GetDrafted() const { return _drafted; }
  const QORListPtrQORFace& GetVoids() const { return _voids; }
  static QORListPtrQORFace FindVoids(QORBody* iSolid);  // their walls, which no mold reaches

  /// Without a parting the mold ends where the part does, unless most walls stand above that. Then the ground below
  /// them is taken for the parting: walls that hang from it and land on nothing belong to the other half, with the
  /// faces below them.
  QORListPtrQORFace FindHanging() const;

 private:
  std::set<QOREdge*> FindTopEdges(const QORListPtrQOREdge& iEdges) const;  // of a wall
  double FootOf(QORFace* iWall) const;                                     // the height of its lowest corner
  void ComputeMoldabilities(const QORListPtrQORFace& iFaces);
  void JoinHalves();

  QORBody* _solid;
  QORMathDirection _pulling;
  double _sine;
  std::map<QORFace*, QORFaceSlopes, QORCellLess> _slopes;
  QORListPtrQORFace _walls, _leaning, _drafted, _voids;
};
