#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Edge.hxx>
#include <array>

#include "Fillet/Ball/RollingBall.h"
#include "Fillet/Between/FilletBetween.h"

namespace fillets {

/// A step too low for the fillets of its ridge and its notch. Oriented normals point into the matter.
struct StepRequest {
  TopoDS_Face above, step, below;
  TopoDS_Edge ridge;            // between the step and the face above
  std::array<double, 2> radii;  // of ridge and notch
  std::vector<Limit> limits;    // planes square to the ridge; without any, as far as the ridge goes
  std::array<bool, 2> fades{};  // at the start, at the end of the edge: the step has no height left there
};

/// Where both arcs meet: between ridge and notch, at this part of the way down. Edges between faces of one step lean
/// with its draft, and only there do the arcs pass from one face to the next at once. Both edges run the same way.
TopoDS_Edge MiddleBetween(const TopoDS_Edge& iRidge, const TopoDS_Edge& iNotch, double iPart);

/// The balls that leave both arcs.
class StepBalls {
 public:
  /// The faces above, below and between, with normals as above.
  StepBalls(const std::array<TopoDS_Face, 3>& iFaces, const std::array<double, 2>& iRadii);
  /// Both of them at a place on the step, each with its own face first. Throws a Refusal.
  std::array<Section, 2> SettleAt(const gp_Pnt& iMiddle, const gp_Dir& iAlong) const;
  const std::shared_ptr<StepBall>& Get(int iBall) const { return _balls[size_t(iBall)]; }
  const Support& GetSupport(int iFace) const { return _supports[size_t(iFace)]; }

 private:
  std::array<TopoDS_Face, 3> _faces;
  std::array<double, 2> _radii;
  std::array<Support, 3> _supports;
  std::array<std::shared_ptr<StepBall>, 2> _balls;
};

/// Two arcs that meet on the step, tangent to each other and to the faces above and below. The normal points out of the
/// matter.
BetweenOutcome BuildStep(const StepRequest& iRequest);

}  // namespace fillets
