#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/Skin/FilletSkin.h"
#include "Geometry/FaceRoom.h"

namespace fillets {

/// A face at one place between two of its edges: whether it has room for the fillets of both, and what can be done
/// where it has not.
///
///   between a ridge and a notch            two balls touch each other where the face was     FilletLow
///   the same, round corners of the grounds the edges across it are rounded first             FilletLowBends
///   the same, and one ball passes both     it gives way to the faces beyond                  FilletNarrow
///   two of a kind, and the ball passes it  it gives way to the faces beyond                  FilletNarrow
///   two of a kind, and it does not         a smaller ball touches all three: a full round    FilletLow
///   too narrow in some places only         the strip gets narrower there                     FilletProfile in Search/
///   anything else, before a strip is laid  each gets its share of the room                   FilletRoom in Search/
struct Width {
  /// Across from a share of the first edge.
  Width(const Skin& iSkin, int iFace, const TopoDS_Edge& iEdge, double iShare, const TopoDS_Edge& iAcross);
  /// By how much it is too narrow for these two radii; below 0 where they leave some of it.
  double GetLack(const std::array<double, 2>& iRadii) const;
  /// The radius of the ball that touches the face and both of those beyond it.
  double GetTouching() const;
  /// Whether a ball that lies against the faces beyond stays near: between nearly parallel ones it would cut a tooth
  /// short instead of rounding it.
  bool LetsPass(double iRadius) const;
  /// Between a ridge and a notch of which one turns less: the radius from which on the ball of the other one has passed
  /// both the face and that edge, and lies against the face beyond.
  double GetCovering() const;

  QORFaceRoom room;
  std::array<double, 2> turns;  // by which the faces beyond turn away from it, without sign
};

/// How far from its edge a fillet ends on the faces beside it.
double ReachOf(const Skin& iSkin, const TopoDS_Edge& iEdge, double iRadius);

}  // namespace fillets
