#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Edge.hxx>
#include <array>
#include <memory>

#include "Fillet/Ball/RollingBall.h"

namespace fillets {

/// Where both arcs meet: between ridge and notch, at this part of the way down. Edges between faces of one step lean
/// with its draft, and only there do the arcs pass from one face to the next at once. Both edges run the same way.
TopoDS_Edge MiddleBetween(const TopoDS_Edge& iRidge, const TopoDS_Edge& iNotch, double iPart);

/// The balls that leave both arcs.
class StepBalls {
 public:
  /// One of them keeps a distance from the step: see StepBall.
  struct Lead {
    int ball;
    double distance;
  };
  /// The faces above, below and between, with oriented normals that point into the matter.
  StepBalls(const std::array<TopoDS_Face, 3>& iFaces, const std::array<double, 2>& iRadii,
            const std::optional<Lead>& iLead = {});
  /// Between two ridges or two notches both are one ball, of about this lift.
  StepBalls(const std::array<TopoDS_Face, 3>& iFaces, double iLift);
  /// Both of them at a place on the step, each with its own face first. Throws a Refusal.
  std::array<Section, 2> SettleAt(const gp_Pnt& iMiddle, const gp_Dir& iAlong) const;
  /// Where the step has no height left, all meet in one point.
  Section TipAt(const gp_Pnt& iPoint, int iBall) const;
  const std::shared_ptr<Roller>& Get(int iBall) const { return _balls[size_t(iBall)]; }
  const Support& GetSupport(int iFace) const { return _supports[size_t(iFace)]; }

 private:
  std::array<Section, 2> SettleOne(const gp_Pnt& iMiddle, const gp_Dir& iAlong) const;

  std::array<TopoDS_Face, 3> _faces;
  std::array<double, 2> _radii;
  std::array<Support, 3> _supports;
  std::array<std::shared_ptr<Roller>, 2> _balls;
  bool _areOne = false;
};

}  // namespace fillets
