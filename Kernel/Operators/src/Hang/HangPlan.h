#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Message_ProgressRange.hxx>
#include <functional>

#include "Draft/Read/DraftRefusals.h"
#include "Hang/HangWalls.h"

namespace hanging {

/// In milliseconds.
struct Budgets {
  double all, forWedges;  // the second one is for these alone; 0: none are wanted
};

/// A solid with as many of some walls inclined as can be. Walls that stay are told with the reason; when all of them do
/// there is no shape.
///
/// Walls that meet are tried together, so that their ribbons meet in sharp corners. Where that fails they are tried by
/// smooth chains, one after the other: each then ends at the walls beside it, which may be inclined already. What takes
/// longer than the budget stays.
QORShapeOutcome Inclined(const TopoDS_Shape& iSolid, const QORShapes& iWalls, const Pull& iPull, Budgets& ioBudgets,
                         drafts::Refusals& ioRefusals, const std::function<Message_ProgressRange()>& iProgress);

/// Walls that must hang from several heights. Those that turn about one line are none, even if it slopes, and those
/// under rounds only where they are asked for.
QORShapes UnevenWalls(const TopoDS_Shape& iSolid, const QORShapes& iWalls, const Pull& iPull, bool iAlsoUnderRounds);

}  // namespace hanging
