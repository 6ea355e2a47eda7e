#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Message_ProgressRange.hxx>

#include "Draft/Read/DraftRefusals.h"
#include "Hang/HangWalls.h"
#include "Offset/Near/NearPairs.h"

namespace hanging {

using drafts::kEndless;
using drafts::kTooLong;

/// A solid with some of its walls inclined in one go. Where matter is added the room between each wall and its ribbon
/// is filled, where it is taken away the part is cut along the ribbon; whatever lies between goes. Walls that stay
/// while others move are the faults beside a shape. Each wall hangs from its own border, or those that go smoothly into
/// each other from one height.
QORShapeOutcome InclinedTogether(const TopoDS_Shape& iSolid, const QORShapes& iWalls, const Pull& iPull, bool iHangs,
                                 offsets::Budget& ioBudget,
                                 const Message_ProgressRange& iProgress = Message_ProgressRange());

/// Whether that is sure to take too long before any ribbon is built, which takes a while itself: there is one for each
/// wall at least, and it lies near the wall.
bool TakesTooLong(const TopoDS_Shape& iSolid, const QORShapes& iWalls, offsets::Budget& ioBudget);

/// Pieces of faces that were cut for nothing are one again, and what lies in one plane with them. Null when the solid
/// is invalid.
QORShapeOutcome WithoutCuts(const TopoDS_Shape& iSolid, const TopoDS_Shape& iBefore);

/// Whether a solid has faces, beside those that it had before, that nobody can mesh.
bool HasBadFaces(const TopoDS_Shape& iShape, const TopoDS_Shape& iBefore);

}  // namespace hanging
