// Edges at which two faces turn back on each other: the crevice round the foot of a rounded post on its plate, or the
// knife edge between two rounds that touch. The normals are opposite there, so that heights tell no way to where the
// moved faces meet, and no sum of them the way to a bevel.
#include <cmath>

#include "Offset/Model/OffsetModel.h"

namespace offsets {

std::optional<Model::Cusp> Model::CuspAt(int iEdge, const gp_Pnt& iPlace) const {
  constexpr double kLeastSum = 0.02;               // of both normals
  constexpr double kFirst = 0.1, kFarthest = 400;  // in distances: so far between the faces it is looked
  const Edge& edge = edges[iEdge];
  if (edge.pole || edge.opens || edge.smooth || edge.faces[1] < 0 || edge.guide.IsNull()) return {};
  const Carrier &first = faces[edge.faces[0]].on, &second = faces[edge.faces[1]].on;
  const gp_Vec normal = first.NormalNear(iPlace);
  if ((normal + second.NormalNear(iPlace)).Magnitude() >= kLeastSum) return {};
  gp_Pnt foot;
  gp_Vec along;
  edge.guide->D1(FootOnGuide(edge, iPlace, 0.5 * (edge.first + edge.last)), foot, along);
  for (const Loop& loop : faces[edge.faces[0]].loops)
    for (const Use& use : loop)
      if (use.edge == iEdge && !use.forward) along.Reverse();
  const gp_Vec into = normal.Crossed(along);  // both faces
  if (into.Magnitude() < 1e-12) return {};

  gp_Pnt middle;
  auto widthAt = [&](double way) {  // negative where matter lies between the faces
    middle = iPlace.Translated(into.Normalized() * way);
    gp_Vec up, down;
    gp_Pnt2d feet[] = {first.Locate(middle), second.Locate(middle)};
    const double below = first.distance - first.Lack(middle, feet[0], up),
                 above = second.distance - second.Lack(middle, feet[1], down);
    middle.Translate(up * (0.5 * (above - below)));
    return below + above;
  };
  double way = kFirst * _most;
  const bool isCrevice = widthAt(way) > -1e-7;  // one between straight walls has no width
  Cusp cusp{isCrevice ? into.Normalized() : -into.Normalized(), {}};
  const double wanted = isCrevice ? first.distance + second.distance : -first.distance - second.distance;
  cusp.parts = wanted <= 0;
  if (cusp.parts) return cusp;
  auto isWide = [&](double far) { return std::abs(widthAt(far)) > wanted; };
  double near = 0;
  for (; !isWide(way); near = way, way *= 2)
    if (way > kFarthest * _most) return cusp;
  for (int i = 0; i < 10; i++) {
    const double half = 0.5 * (near + way);
    (isWide(half) ? way : near) = half;
  }
  widthAt(way);
  cusp.mouth = middle;
  return cusp;
}

void Model::FindCusps() {
  _cusps.clear();
  for (size_t i = 0; i < edges.size(); i++)
    if (edges[i].alive && !edges[i].guide.IsNull() && Moves(edges[i].faces) &&
        CuspAt(i, edges[i].guide->Value(0.5 * (edges[i].first + edges[i].last))))
      _cusps.push_back(i);
}

// Where to look for the corner of moved faces: beside such an edge they meet farther on.
gp_Pnt Model::StartFor(const Corner& iCorner, int iVertex, const gp_Pnt& iPoint) const {
  for (const int edge : _cusps) {
    if (!edges[edge].alive || (End(edge, false) != iVertex && End(edge, true) != iVertex)) continue;
    if (!iCorner.faces.count(edges[edge].faces[0]) || !iCorner.faces.count(edges[edge].faces[1])) continue;
    if (const auto cusp = CuspAt(edge, iPoint); cusp && cusp->mouth) return *cusp->mouth;
  }
  return iPoint;
}

}  // namespace offsets
