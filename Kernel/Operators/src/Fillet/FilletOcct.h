#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/FilletStrip.h"

namespace fillets {

/// Edges that go into one call of OCCT's fillet, each with its radius.
struct Request {
  std::vector<TopoDS_Edge> edges;
  std::vector<double> radii;
};

/// OCCT's own fillet on the faces round the edges. It is fast on plain shapes and closes corners where some edges stay
/// sharp, but it builds all or nothing, may crash or run on for ever, and calls wrong results done: those are refused
/// here. Throws a Refusal, or Standard_Failure.
Change RoundByOcct(const Skin& iSkin, const Request& iRequest);

/// Whether it has never been seen to fail badly on such edges: planes and cylinders, three edges at each corner.
bool IsPlain(const Skin& iSkin, const Request& iRequest);

/// The same in workers, side by side; null where it failed.
std::vector<std::unique_ptr<Change>> RoundInWorkers(const Skin& iSkin, const std::vector<Request>& iRequests,
                                                    double iCpuSeconds, const std::function<void()>& iPoll = {});

}  // namespace fillets
