#include "Offset/Model/OffsetCusps.h"

#include <cmath>
#include <optional>

#include "Maths/Exactness.h"
#include "Offset/Model/OffsetBefore.h"

namespace offsets {

std::optional<Cusp> CuspAt(const Model& iModel, int iEdge, const gp_Pnt& iPlace) {
  constexpr double kLeastSum = 0.02;               // of both normals
  constexpr double kFirst = 0.1, kFarthest = 400;  // in distances: so far between the faces it is looked
  const Edge& edge = iModel.edges[iEdge];
  if (edge.pole || edge.opens || edge.smooth || edge.faces[1] < 0 || edge.guide.IsNull()) return {};
  const Carrier &first = iModel.faces[edge.faces[0]].on, &second = iModel.faces[edge.faces[1]].on;
  const gp_Vec normal = first.NormalNear(iPlace);
  if ((normal + second.NormalNear(iPlace)).Magnitude() >= kLeastSum) return {};
  gp_Pnt foot;
  gp_Vec along;
  edge.guide->D1(FootOnGuide(edge, iPlace, 0.5 * (edge.first + edge.last)), foot, along);
  for (const Loop& loop : iModel.faces[edge.faces[0]].loops)
    for (const Use& use : loop)
      if (use.edge == iEdge && !use.forward) along.Reverse();
  const gp_Vec into = normal.Crossed(along);  // both faces
  if (into.Magnitude() < QORNoDirection) return {};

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
  double way = kFirst * iModel.distance;
  const bool isCrevice = widthAt(way) > -1e-7;  // one between straight walls has no width
  Cusp cusp{isCrevice ? into.Normalized() : -into.Normalized(), {}};
  const double wanted = isCrevice ? first.distance + second.distance : -first.distance - second.distance;
  cusp.parts = wanted <= 0;
  if (cusp.parts) return cusp;
  auto isWide = [&](double far) { return std::abs(widthAt(far)) > wanted; };
  double near = 0;
  for (; !isWide(way); near = way, way *= 2)
    if (way > kFarthest * iModel.distance) return cusp;
  for (int i = 0; i < 10; i++) {
    const double half = 0.5 * (near + way);
    (isWide(half) ? way : near) = half;
  }
  widthAt(way);
  cusp.mouth = middle;
  return cusp;
}

void FindCusps(Model& ioModel) {
  ioModel.cusps.clear();
  for (size_t i = 0; i < ioModel.edges.size(); i++)
    if (ioModel.edges[i].alive && !ioModel.edges[i].guide.IsNull() && ioModel.Moves(ioModel.edges[i].faces) &&
        CuspAt(ioModel, i, ioModel.edges[i].guide->Value(0.5 * (ioModel.edges[i].first + ioModel.edges[i].last))))
      ioModel.cusps.push_back(i);
}

}  // namespace offsets
