#pragma once
// For the kernel's own sources: this header knows OCCT.
//
// Offsets and thickening: the place to begin reading.
//
// The topology moves, not only the faces. Offset faces are not intersected to find out which belong together, for the
// shape already says so: each face keeps its neighbours, and corners and edges are found anew on the moved surfaces.
// What then crosses is trimmed, and only what still does not close is cut by everything else.
//
// All steps work on one record of the topology, a Model (Model/OffsetModel.h). They are functions that take it, in this
// order:
//
//   ReadModel          Read/OffsetRead.h       the shape as records; steps open where faces move differently far, and
//                                              what turns inside out in parts is cut there
//   Settle             Settle/OffsetSettle.h   what the move makes vanish goes, corners get their new places, and those
//                                              that meet no more are split; sharp edges whose faces part get bevels
//   LeaveGuides        Cells/OffsetGuides.h    faces that only told where others end go
//   BuildWithoutUnfit  Cells/OffsetUnfit.h     edges and faces at their new places; what cannot be built goes
//   CloseWith          Cells/OffsetThick.h     of a thickened skin: the other side, and the faces between both
//   Trim               Trim/OffsetTrim.h       where moved faces cross, they end at each other
//   CloseTouches       Cells/OffsetTouch.h     faces that left a neighbour are bent back to it
//   PartCrossed        Cells/OffsetLobes.h     faces whose own borders cross become several
//   Assemble, Arrange  Result/OffsetArrange.h  the cells as a shape, as they are or cut by each other
//   Check              Result/OffsetCheck.h    what every result has to pass
//
// Before all that an edge takes the place of each narrow blend that is pointed at both ends, and afterwards the blend
// is laid anew (Roads/OffsetLenses.h).
//
// Roads/OffsetRoads.cpp calls them. A road is a choice of these steps (StepsOf); they are tried from the quickest to
// the slowest, and the first result that passes the check is taken. Drafts hold a Model, too, give its faces inclined
// surfaces, and call single steps (Draft/DraftModel.h).
//
// The folders from the bottom up; each sees only those before it:
//   Surface   the moved surface of one face, and what is asked of it: places, lines, how much work a cut takes
//   Near      what comes near to what: faces and edges that may meet, places within the distance of the part
//   Model     the records, questions about them, where moved faces meet, and single changes of the topology
//   Read, Settle, Cells, Trim, Result, Roads
//   Variable  skins whose distance differs from place to place
//
// What is told where no road leads to a result, and what can be done of the rest, is found on a copy that stands the
// same however the shape lies (Roads/OffsetUpright.h).
//
// What the terms mean stands in TERMS.md, under Offsets. Why a part was refused: the ledger of CONTRIBUTING.md tells
// each way that was tried, and what was wrong with it.
#include <Message_ProgressRange.hxx>
#include <TopoDS_Face.hxx>
#include <optional>

#include "Offset/Roads/OffsetRoads.h"

/// Offsets and thickening. Shapes have no seams; positive distances run along the oriented normals of the faces.
///
/// A result is checked to be valid, tight, free of crossings, of the right volume and nowhere nearer to its source than
/// the distance. Each journal item comes from the construction itself.
namespace offsets {

/// How far a face moves along its normal. It is asked for faces as they stand in the shape, or turned round.
using DistanceOf = std::function<double(const TopoDS_Face&)>;

/// What is asked of a call.
struct Terms {
  double deviation = 0;  // gap that edges of the result may have, when more than the usual
  // A new one for each algorithm of OCCT; they end early when it is interrupted.
  std::function<Message_ProgressRange()> progress = [] { return Message_ProgressRange(); };
  std::function<void()> poll = {};  // throws when the caller interrupts
  bool cuts = true;                 // faces that cross after the move by each other; else they fail
  bool here = false;                // all in this process, which may be a worker itself; nothing is cut then
  bool onlyMoves = false;           // the moved topology alone: for tries that only tell which faces to leave out
  QORShapes guides = {};            // faces of a skin that only tell where their neighbours end; where nothing is cut
  bool trims = false;               // in this process, too, faces that cross after the move end at each other
  bool onlyTrims = false;           // they are known to cross
};

/// A call on its way: each try with a shape, or with what is left of it, takes from the same work, and knows what came
/// of those before.
struct Call : Terms {
  // Left for all that fails in a call, of all parts and in all tries: with what it takes to name the faces at fault, a
  // refusal comes within ten seconds, also where a part takes a quarter longer than is counted, and within fifteen with
  // the search on the copy that stands the same. It is counted, not timed, in seconds of a usual core, of the longest
  // of those that run side by side. So a busy machine changes no result.
  double work = 7.5;
  // The same for faces that move without being cut, one at a time. Most shapes come through so; once one has failed,
  // less is left.
  double moves = 7.5;
  bool hasFailed = false;   // a part of an earlier try
  bool hasCrashed = false;  // the worker that followed several roads: they need one each
  // Sound parts of earlier tries, each with its faces: what is left out elsewhere does not change them.
  std::vector<std::pair<QORShapes, Tried>> sound = {};
  // Parts that have been moved, each with its faces, until they are asked for.
  std::vector<std::pair<QORShapes, Tried>> moved = {};
};

/// Solids grown or shrunk, skins moved: each face on its offset surface, neighbours as before, corners sharp. Faces
/// that vanish have no item.
QORShapeOutcome Offset(const TopoDS_Shape& iShape, const DistanceOf& iDistance, Call& ioCall);

/// The solids between two offsets of a skin, in either order. Face => face at the first distance (23, info 1) and at
/// the second (21, info 2), border edge => side (21).
QORShapeOutcome Thicken(const TopoDS_Shape& iSkin, const DistanceOf& iFirst, const DistanceOf& iSecond, Call& ioCall);

constexpr char kVanishes[] = "The face vanishes at this distance";

/// The outcome, or a failure that names the faces that vanished, if there are any.
QORShapeOutcome WithAllFaces(const QORShapeOutcome& iOutcome, const TopoDS_Shape& iShape);

/// The faces of a solid at which something would be left of a slot, a hole or a wall, but so little that the result
/// goes without it.
std::optional<QORShapeFault> FindLeftOut(const TopoDS_Shape& iSolid, const DistanceOf& iDistance,
                                         const QORShapeOutcome& iOutcome);

/// As much of a shape as can be treated: tries again without the faces that a failure names, so often, and while no
/// more than this share of all faces is lost. What had to be left out stands in the faults, also when nothing remains.
/// The rest of a solid is a skin with the normals turned into the matter.
QORShapeOutcome Partly(const TopoDS_Shape& iShape, int iTries, double iMostLost,
                       const std::function<QORShapeOutcome(const TopoDS_Shape&)>& iTreat);

}  // namespace offsets
