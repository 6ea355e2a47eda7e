#pragma once
// For the kernel's own sources: this header knows OCCT.
//
// Offsets and thickening: the place to begin reading.
//
// The topology moves, not only the faces: each face keeps its neighbours, and corners and edges are solved anew on the
// moved surfaces (Model/OffsetModel.h lists the steps). What then crosses is trimmed, and only what still does not
// close is cut by everything else. Roads/OffsetRoads.h names the ways to a result, from the quickest to the most
// patient; the first one whose result passes the check is taken.
//
// Rooms, from the bottom up; each sees only those before it:
//   Surface   the moved surface of one face, and what is asked of it: places, lines, how much work a cut takes
//   Near      what comes near to what: faces and edges that may meet, places within the distance of the part
//   Model     faces, loops and edges as records, and all that happens to them on their way
//   Trim      moved faces that cross end at each other
//   Result    moved faces cut by each other, the journal, and the check that every result has to pass
//   Roads     one way after the other, in workers, within a limit of work
//   Variable  skins whose distance differs from place to place
//
// Why a part was refused: the ledger of CONTRIBUTING.md tells each way that was tried, and what was wrong with it.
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

struct Terms {
  double deviation = 0;  // gap that edges of the result may have, when more than the usual
  // A new one for each algorithm of OCCT; they end early when it is interrupted.
  std::function<Message_ProgressRange()> progress = [] { return Message_ProgressRange(); };
  std::function<void()> poll = {};  // throws when the caller interrupts
  // Left for all that fails in a call, of all parts and in all tries: a solid should be refused within ten seconds, a
  // skin of several parts within twenty. It is counted, not timed, in seconds of a usual core, of the longest of those
  // that run side by side, which slows them to nearly half their speed. So a busy machine changes no result.
  mutable double work = 13.5;
  // The same for faces that move without being cut, one at a time. Most shapes come through so; once one has failed,
  // less is left.
  mutable double moves = 9;
  bool cuts = true;                 // faces that cross after the move by each other; else they fail
  bool here = false;                // all in this process, which may be a worker itself; nothing is cut then
  mutable bool onlyMoves = false;   // the moved topology alone: for tries that only tell which faces to leave out
  mutable bool hasFailed = false;   // a part of an earlier try
  mutable bool hasCrashed = false;  // the worker that followed several roads: they need one each
  QORShapes guides = {};            // faces of a skin that only tell where their neighbours end; where nothing is cut
  bool trims = false;               // in this process, too, faces that cross after the move end at each other
  bool onlyTrims = false;           // they are known to cross
  // Sound parts of earlier tries, each with its faces: what is left out elsewhere does not change them.
  mutable std::vector<std::pair<QORShapes, Tried>> sound = {};
  // Parts that have been moved, each with its faces, until they are asked for.
  mutable std::vector<std::pair<QORShapes, Tried>> moved = {};
};

/// Solids grown or shrunk, skins moved: each face on its offset surface, neighbours as before, corners sharp. Faces
/// that vanish have no item.
QORShapeOutcome Offset(const TopoDS_Shape& iShape, const DistanceOf& iDistance, const Terms& iTerms = {});

/// The solids between two offsets of a skin, in either order. Face => face at the first distance (23, info 1) and at
/// the second (21, info 2), border edge => side (21).
QORShapeOutcome Thicken(const TopoDS_Shape& iSkin, const DistanceOf& iFirst, const DistanceOf& iSecond,
                        const Terms& iTerms = {});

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
