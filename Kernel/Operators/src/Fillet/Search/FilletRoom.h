#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/Search/FilletAttempt.h"

namespace fillets {

/// Edges: with more, to begin anew takes long, and must be worth it.
constexpr size_t kFewEdges = 100;

/// Where two of the edges lie opposite each other on a narrow face, neither may take the room of the other: their
/// largest radii come down to what is fair.
void ShareRoom(Work& ioWork);

/// Which of some targets lack room beside another one across a face, wherever along it.
std::vector<bool> FindCrowded(const Work& iWork, const std::vector<bool>& iAmong);

/// Whether two edges have an end in common: their fillets meet in a corner, not across a face.
bool Meet(const TopoDS_Edge& iOne, const TopoDS_Edge& iOther);

/// Before any strip is laid: where two fillets would just touch, a trifle less leaves a border between them. Those that
/// hang together get the same. False, and nothing done, where none touch, or may not have less.
bool LeaveGaps(Work& ioWork);

/// Before any strip is laid: ridges side by side on a face that is too narrow for both, or notches, get their shares of
/// it, as far as the caller lets them have less. Told what has come of the edges without that. Evenly: only where there
/// is no room along most of an edge, for else it gets narrower in places, and where something is wrong; and what has
/// had its radius gets all of its share, or none. Callers may know what each edge can have beside all others: who
/// shares gets that. False where nobody shares, or, on more than a few edges, where others are to blame for most of
/// what is wrong.
bool ShareFromStart(Work& ioWork, const Attempt& iMade, bool iEvenly, const std::vector<QORFilletTarget>& iAsked);

/// Whether most edges that lack their radius have no room for it, or hardly an edge has: to be asked before many begin
/// anew.
bool IsRoomToBlame(const Work& iStart, const Attempt& iMade);

}  // namespace fillets
