#pragma once
#include "Walls/DraftContext.h"

struct DraftedHalf {
  QORBody* body = nullptr;  // null when nothing could be inclined
  Reasons left;
  Reasons inTheWay = {};  // of these, as far as that is known: faces of the solid, by the same reasons
};

/// Decides, try after try, which walls turn in their places and which are drafted as zones, which may change how faces
/// meet. Walls that end at several heights are zones from the start on small parts, where each border stays where it
/// is, and on others when that leaves less of the walls upright.
DraftedHalf DraftHalf(const QORAutoDraftTool& iTool, const MoldHalf& iHalf, const QORTopData& iData, Bodies& ioBodies);

/// Faces too steep in part only that do not round off a wall. Those that may end at walls come with what goes on
/// smoothly below them.
QORListPtrQORFace FindRoundBodies(const QORAutoDraftShell& iFaces, QORBody* iSolid, const QORListPtrQORFace& iSpared,
                                  bool iMayEndAtWalls);
/// Those of some walls that hang over whose upper borders lie open: matter that fills the room below them must not lie
/// under other parts of the solid.
QORListPtrQORFace FindOpen(const QORListPtrQORFace& iLeaning, QORBody* iSolid, const QORMathDirection& iPulling);
/// Those of some round bodies that new faces hang from: nothing lies above them, and cutting the part for them does not
/// take longer than they are worth.
QORListPtrQORFace FindWorthHanging(QORListPtrQORFace iRound, QORBody* iSolid, const QORMathDirection& iPulling,
                                   double iWallArea);
/// The walls that stay while some turn.
QORListPtrQORFace FindOthers(const QORAutoDraftShell& iFaces, const QORListPtrQORFace& iTurning);

/// All that lies on one side of the parting.
struct DraftedSide {
  std::vector<QORBody*> solids;         // as they were where nothing could be inclined
  QORListPtrQORFace inclined, corners;  // corners: steps between inclined walls that do not meet
  QORListPtrQORFace fromBelow;          // inclined the other way, as the lower half of the mold shapes them
  Reasons left, inTheWay;
  bool needsDraft = false, isDrafted = false;  // some of it
};
