#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <functional>

#include "Fillet/Work/FilletWork.h"

namespace fillets {

/// Walls of pads, letters and pockets that are too low for the fillets of the ridge above and the notch below them: the
/// edges between the walls get their fillets first, then two balls run along the whole outline, one on either side, and
/// touch each other where the wall was. Where only one of them is asked for or has room, as in narrow strokes, it takes
/// walls lower than itself alone. An outline is rounded as a whole or left as it is.
///
/// So are the tops of thin walls, rims of sheets and floors of grooves, between two ridges or two notches, where
/// targets allow it. There both balls are one, as large as it fits: a full round.
/// Between the targets the caller may draw what has come, and hold others back. For such lines no ball rolls over the
/// strip of another one: that takes as long as a run, and the balls alone tell where it would lie.
void RoundLowWalls(Work& ioWork, const std::function<void()>& iPoll, const std::function<void()>& iBetween = {});

/// The ridges across both walls of a notch that is to come after them. None: it goes before its neighbours.
std::vector<TopoDS_Edge> FindRidgesBefore(const Work& iWork, const TopoDS_Edge& iNotch);

/// Those of them that have stayed sharp, where only a part of the outline has room for a ball: it takes that alone. The
/// faces beside it cut its strip off, or it ends in flat faces. False when there is none.
bool RoundLowRuns(Work& ioWork, const std::function<void()>& iPoll);

}  // namespace fillets
