#include "Run/BallGround.h"

#include <unordered_map>

#include "Zones/FaceFaceFillet.h"

std::vector<SharpEdge> FindGround(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                  QORSoftwareConfiguration* iConfiguration, Rounding& oGround, StripLines& oLow,
                                  std::vector<LaidBall>& oLaid) {
  QORDynAdvancedFillet::Ground found;
  QORAutoFilletFaceFaceFillet fillet(iBody, iConfiguration, oGround);
  fillet.SetInputs(iEdges);
  fillet.SetGroundOnly(found);
  QORBody* const body = fillet.Run() ? oGround.body : iBody;
  if (found.edges.empty() && found.lines.empty()) return iEdges;
  oLow = found.lines;
  for (size_t i = 0; i < oLow.size(); i++) {
    if (found.balls[i] == 0) continue;
    LaidBall& ball = oLaid.emplace_back();
    ball.radius = std::abs(found.balls[i]), ball.convexity = found.balls[i] > 0 ? 1 : -1;
    for (const auto& [point, normal] : oLow[i]) ball.centres.push_back(point + normal * found.balls[i]);
  }
  std::unordered_map<QOREdge*, SharpEdge> known;  // where nothing has given way
  if (body == iBody)
    for (const SharpEdge& one : iEdges) known.emplace(one.edge, one);
  std::vector<SharpEdge> edges;
  for (const auto& [edge, radius] : found.edges) {
    const auto before = known.find(edge);
    SharpEdge one = before == known.end() ? SharpEdge{edge, radius, radius, true, {}} : before->second;
    one.radius = one.smallest = radius;
    if (before != known.end() || IsSharp(body, one)) edges.push_back(one);
  }
  return edges;
}
