#include "Run/BallGround.h"

#include "Zones/FaceFaceFillet.h"

std::vector<SharpEdge> FindGround(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                  QORSoftwareConfiguration* iConfiguration, Rounding& oGround) {
  std::vector<QORDynAdvancedFillet::GroundEdge> found;
  QORAutoFilletFaceFaceFillet fillet(iBody, iConfiguration, nullptr, oGround);
  fillet.SetInputs(iEdges);
  fillet.SetGroundOnly(found);
  if (!fillet.Run()) return iEdges;
  std::vector<SharpEdge> edges;
  for (const auto& [edge, radius] : found)
    if (SharpEdge one{edge, radius, radius, true, {}}; IsSharp(oGround.body, one)) edges.push_back(one);
  return edges;
}
