#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <functional>

#include "Fillet/Work/FilletWork.h"

namespace fillets {

/// Where the uprights of a chamfered or drafted prism come to the corner of its ring, four edges meet, and two of them
/// lie in the plane that mirrors the other two. With those two rounded, the ring runs smoothly round the corner. None:
/// the corner is of another kind, or not all its edges are open.
std::vector<TopoDS_Edge> MirrorEdges(const Work& iWork, const TopoDS_Vertex& iVertex);

/// Chooses the chains that go before their neighbours. A corner of three edges is round when one of them goes first:
/// the other two then run into each other smoothly and become one chain. So one chain is chosen at each corner to lead
/// there, at both its ends if possible. Where ridges and notches meet it must be the odd one. Elsewhere parallel edges
/// are chosen together, as the uprights of a prism: what they leave are rings round its ends.
///
/// A notch finds no end on strips of ridges that were laid before it: where it leads, urgent ridges can be made to
/// wait. A notch without an end, as round the floor of a pocket, goes before the rim above it.
///
/// Both rims of a plate can be made to lead at its end. Answers which edges lie between two of which only one does.
std::vector<int> ChooseLeaders(Work& ioWork, bool iNotchesFirst, bool iRimsTogether);

/// Why a chain has to wait: it does so at least as long as these edges of corners are open and no face is new there.
struct WaitReason {
  struct Corner {
    TopoDS_Vertex vertex;
    size_t faces;
    std::vector<TopoDS_Edge> open;
  };
  std::vector<Corner> corners = {};  // none: that depends on more
  bool Holds(const Work& iWork) const;
};

/// Whether an odd edge at one of the ends, a notch among ridges or a ridge among notches, still has to go first.
bool MustWait(const Work& iWork, const Chain& iChain, WaitReason& oReason);

/// The target that is next in turn, −1 = none. Those that have to wait come last: the question marks them.
int NextTarget(const Work& iWork, const std::function<bool(int)>& iWaits);

}  // namespace fillets
