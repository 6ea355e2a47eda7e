#include "Run/BallGround.h"

#include "Zones/FaceFaceFillet.h"

std::vector<SharpEdge> FindGround(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                  QORSoftwareConfiguration* iConfiguration, Rounding& oGround, StripLines& oLow) {
  QORDynAdvancedFillet::Ground found;
  QORAutoFilletFaceFaceFillet fillet(iBody, iConfiguration, nullptr, oGround);
  fillet.SetInputs(iEdges);
  fillet.SetGroundOnly(found);
  QORBody* const body = fillet.Run() ? oGround.body : iBody;
  if (found.edges.empty() && found.lines.empty()) return iEdges;
  oLow = found.lines;
  std::vector<SharpEdge> edges;
  for (const auto& [edge, radius] : found.edges)
    if (SharpEdge one{edge, radius, radius, true, {}}; IsSharp(body, one)) edges.push_back(one);
  return edges;
}
