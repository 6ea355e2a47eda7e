#pragma once
// Drafts: the place to begin reading.
//
// A wall gets its angle from one of two makers. It turns in its place, and all faces keep their neighbours
// (QORWallDraft, in the kernel's room Draft); or a new surface hangs from its border and is cut into the part
// (QORHangingWalls, room Hang), which takes far longer but may change how faces meet. WallPlan and WallReading tell
// which walls go to which maker, for the draft and its preview alike; DraftFrom tries the ways in their order.
//
// Why a wall stayed upright: the warning tells the first reason, and its words lead to the place that has refused. It
// adds where the budget has ended the search. With the variables QORVUXDebug=1 and QORAutoDraftLedger=1 each run prints
// all that was tried, and which lines of the kernel's draft have refused (Walls/WallLedger.h).
//
// Terms:
//   pull          the direction in which the part leaves its mold; heights run along it, and level is square to it
//   parting       the surface in which the two halves of the mold meet
//   wall          a face that is nowhere inclined enough, and overhangs nowhere by more than the angle
//   leaning wall  one that overhangs by more, as those of a dovetail
//   from below    a wall of a hollow that is open below: the lower half of the mold shapes it, so it leans the
//                 other way
//   uneven wall   one that ends at several heights on its neutral side
//   round body    a face that is too steep in part only, such as a lying bar
//   chain         walls that go smoothly into each other: they turn about one level line
//   neutral line  the sharp border that stays while its wall is inclined
//   reflect line  the same on a round face: where that leans by the angle
//   landing line  where an inclined wall ends
//   ribbon        the inclined surface that hangs from a neutral or reflect line; a cap closes the room behind it
//   zone          walls that hang together, with their ribbons; a hard zone is a corner between such
//   junction      how two ribbons meet in a hard zone; Zones/SubSubSector.h has the kinds, and what closes each
//   step          an upright face between an inclined wall and a neighbour that it no longer meets
//   level         a lower height from which a chain turns, except round what rises higher: that saves matter
//   column        a piece of the part, cut out along the pull, that stays upright so that all round it can turn
//   way           which walls turn, hang or wait, for a whole half of the mold
//   budget        the work that a search may take, in seconds of a usual core; counted, never timed. A run has one
//                 for all its ways: what the first ones leave of it decides which others are tried
#include "Walls/DraftContext.h"

constexpr char kSteepInPart[] = "parts of the surface are steeper than the angle";  // of round faces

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
/// Those of some round bodies that new faces hang from: nothing lies above them, something catches them below, and
/// cutting the part for them does not take longer than they are worth.
QORListPtrQORFace FindWorthHanging(QORListPtrQORFace iRound, QORBody* iSolid, const QORMathDirection& iPulling,
                                   double iWallArea);
/// The walls that stay while some turn.
QORListPtrQORFace FindOthers(const QORAutoDraftShell& iFaces, const QORListPtrQORFace& iTurning);

/// All that lies on one side of the parting.
struct DraftedSide {
  std::vector<QORBody*> solids;         // as they were where nothing could be inclined
  QORListPtrQORFace inclined, corners;  // corners: cones or steps between inclined walls that do not meet
  QORListPtrQORFace fromBelow;          // inclined the other way, as the lower half of the mold shapes them
  Reasons left, inTheWay;
  bool needsDraft = false, isDrafted = false;  // some of it
};
