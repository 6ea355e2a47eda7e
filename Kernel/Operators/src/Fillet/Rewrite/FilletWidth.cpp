#include "Fillet/Rewrite/FilletWidth.h"

#include <algorithm>
#include <cmath>

#include "Fillet/Skin/FilletLines.h"

namespace fillets {

constexpr double kMostTurn = QORFaceRoom::kMostTurn;

double ReachOf(const Skin& iSkin, const TopoDS_Edge& iEdge, double iRadius) {
  const std::vector<int>& faces = iSkin.FacesOf(iEdge);
  return QORFaceRoom::ReachOf(iRadius, TurnAt(iEdge, iSkin.GetFace(faces[0]), iSkin.GetFace(faces[1])));
}

Width::Width(const Skin& iSkin, int iFace, const TopoDS_Edge& iEdge, double iShare, const TopoDS_Edge& iAcross) {
  const BRepAdaptor_Curve curve(iEdge);
  const gp_Pnt place = curve.Value(curve.FirstParameter() + iShare * (curve.LastParameter() - curve.FirstParameter()));
  double across;
  room = {DistanceTo(BRepAdaptor_Curve(iAcross), place, across)};
  const auto turnAt = [&](const TopoDS_Edge& edge, double share) {
    return std::abs(TurnAt(edge, iSkin.GetFace(iFace), iSkin.GetFace(Beyond(iSkin, edge, iFace)), share));
  };
  turns = {turnAt(iEdge, iShare), turnAt(iAcross, across)};
}

double Width::GetLack(const std::array<double, 2>& iRadii) const {
  return room.GetLack(QORFaceRoom::ReachOf(iRadii[0], turns[0]), QORFaceRoom::ReachOf(iRadii[1], turns[1]));
}

double Width::GetTouching() const {
  return room.GetWidth() / std::max(QORFaceRoom::ReachOf(1, turns[0]) + QORFaceRoom::ReachOf(1, turns[1]), 1e-9);
}

double Width::GetCovering() const {
  const auto [slight, strong] = std::ranges::minmax(turns);
  if (strong > kMostTurn) return 1e300;
  return room.GetWidth() * std::sin(strong) / std::max(1 - std::cos(strong - slight), 1e-12);
}

bool Width::LetsPass(double iRadius) const {
  constexpr double kDeepest = 2;  // in radii, behind the face
  if (turns[0] + turns[1] > kMostTurn) return false;
  const double sinking = std::cos((turns[0] - turns[1]) / 2) / std::cos((turns[0] + turns[1]) / 2) - 1;
  return (iRadius - GetTouching()) * sinking <= kDeepest * iRadius;
}

}  // namespace fillets
