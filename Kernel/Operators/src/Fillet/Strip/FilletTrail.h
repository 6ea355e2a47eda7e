#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/Skin/FilletLines.h"
#include "Fillet/Strip/FilletStrip.h"

namespace fillets {

/// The way that a ball finds by itself. It moves on in small steps, square to both its touches, and the chain only
/// tells where to begin and to stop. Where a touch comes to a smooth edge, it passes to the face behind, whether that
/// lies beside the chain or not. In a strip of its own size the ball turns on the spot; on a sharp edge that stands in
/// its way it may lean. So it also gets along where earlier strips have taken the faces beside the chain.
struct Trail {
  /// Where a border of the strip crosses an edge.
  struct Pass {
    TopoDS_Edge edge;
    double at;
    size_t side;
    bool coversAbove;  // the strip lies over the larger parameters of the edge
  };
  /// Between two legs.
  struct Joint {
    std::vector<Pass> passes = {};
    TopoDS_Vertex vertex = {};  // where the ball goes on from one rim to the next
  };
  /// A part between the same faces, right and left.
  struct Leg {
    std::array<int, 2> faces;
    std::vector<Section> sections = {};
    TopoDS_Edge rim = {};  // that the ball leans on, at the far side of one of the faces
    size_t rimSide = 0;
    int turns = -1;  // the side on which it turns on the spot
  };
  std::vector<Leg> legs;
  std::vector<Joint> joints;      // before each leg
  std::array<bool, 2> tips = {};  // it has stopped shortly before an end of the chain in which the strip runs out
  bool leavesFaces = false;       // over sharp edges, beyond which it has rolled on as if they were larger
};

/// The trail along the chain of a plan. At pointed ends the faces beside the chain become tangent. Throws a Refusal.
Trail FindTrail(const Skin& iSkin, const Surroundings& iAround, const StripPlan& iPlan, double iLift,
                const std::array<bool, 2>& iPointed);

/// The ball of a leg.
std::shared_ptr<const Roller> BallOf(const Trail::Leg& iLeg, const Surroundings& iAround, double iLift);

/// From an open end of a chain to the face that the ball lies against there, past faces that are too narrow for it.
struct Shelf {
  TopoDS_Edge edge;
  TopoDS_Vertex vertex;  // at which the way goes on
  bool isCrossed;        // a smooth edge beside the chain; else it leads away from the chain, up to the vertex
};
/// None where that is the face beside the chain. Throws a Refusal.
std::vector<Shelf> FindShelves(const Skin& iSkin, const Chain& iChain, bool iAtEnd, size_t iSide, int iFace);

/// A part of an edge that lies under a strip: from a pass or one of its ends to the next one.
struct Covered {
  TopoDS_Edge edge;
  std::array<double, 2> at;
  std::array<int, 2> joints;  // of the passes; −1 = an end of the edge
  std::array<size_t, 2> sides;
};
/// All that lies between both borders of the strip, but for the chain. Throws a Refusal where that is not a band.
std::vector<Covered> FindCovered(const Skin& iSkin, const Chain& iChain, const Trail& iTrail);

}  // namespace fillets
