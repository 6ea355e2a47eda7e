// Fillets that run out to a point between two walls, where these turn by a large angle on a short way.
//
// The move draws such a point apart to an arc that is longer than the tip is wide: no surface at the distance closes
// there. The walls decide then. Each side of the tip lies on its wall alone, and the face is spanned between the sides.
#include <algorithm>
#include <cmath>

#include "Ground/GridSurface.h"
#include "Offset/Model/OffsetModel.h"

namespace offsets {

namespace {

gp_Pnt Along(const Edge& iEdge, bool iForward, double iShare) {
  return iEdge.curve->Value(std::lerp(iEdge.start, iEdge.end, iForward ? iShare : 1 - iShare));
}

}  // namespace

// The edge keeps its ends, and leaves the surface of the tip for that of the face across.
void Model::LayOnWall(int iEdge, int iWall) {
  constexpr int kSamples = 32;
  Edge& edge = edges[iEdge];
  const gp_Pnt start = vertices[End(iEdge, false)].to, end = vertices[End(iEdge, true)].to;
  const gp_Vec first(edge.guide->Value(edge.first), start), last(edge.guide->Value(edge.last), end);
  std::vector<gp_Pnt> points;
  for (int i = 0; i <= kSamples; i++) {
    const double share = double(i) / kSamples;
    gp_Pnt point = edge.guide->Value(std::lerp(edge.first, edge.last, share));
    point.Translate(first * (1 - share) + last * share);
    if (i % kSamples) MoveOnto({{iWall, 0}}, point);
    points.push_back(point);
  }
  FitCurve(points, edge);
  edge.placed = true;
}

// The place of the pole in the border of a tip with three sides, or -1.
int Model::FindPole(int iFace) const {
  const Face& face = faces[iFace];
  if (face.on.type <= GeomAbs_Torus || face.on.distance == 0 || face.loops.size() != 1) return -1;
  const Loop& loop = face.loops[0];
  const auto isPole = [this](const Use& use) { return edges[use.edge].pole; };
  if (loop.size() != 4 || std::ranges::count_if(loop, isPole) != 1) return -1;
  if (std::ranges::any_of(loop, [&](const Use& use) { return !isPole(use) && edges[use.edge].faces[1] < 0; }))
    return -1;
  return std::ranges::find_if(loop, isPole) - loop.begin();
}

// False when the face is no tip, or its new surface would lie elsewhere.
bool Model::SpanTip(int iFace) {
  const int pole = FindPole(iFace);
  if (pole < 0) return false;
  Face& face = faces[iFace];
  Loop loop = face.loops[0];
  std::rotate(loop.begin(), loop.begin() + pole, loop.end());
  for (const int k : {1, 3}) LayOnWall(loop[k].edge, Across(loop[k].edge, iFace));
  const Edge &away = edges[loop[1].edge], &far = edges[loop[2].edge], &back = edges[loop[3].edge];
  const gp_Pnt corners[] = {Along(far, loop[2].forward, 0), Along(far, loop[2].forward, 1)};
  const auto pointAt = [&](const gp_Pnt2d& place) {
    const double across = place.X(), along = place.Y();
    const gp_XYZ between =
        Along(away, loop[1].forward, along).XYZ() * (1 - across) + Along(back, !loop[3].forward, along).XYZ() * across;
    const gp_XYZ bulge =
        Along(far, loop[2].forward, across).XYZ() - corners[0].XYZ() * (1 - across) - corners[1].XYZ() * across;
    return gp_Pnt(between + bulge * (along * along));
  };
  std::array<std::vector<double>, 2> knots;
  for (int i = 0; i <= 12; i++)
    for (const int way : {0, 1}) knots[way].push_back(i / 12.);
  Carrier span(skins::SurfaceThrough(knots, pointAt), 1);
  const gp_Pnt middle = pointAt({0.5, 0.5});
  if (span.Normal({0.5, 0.5}) * face.on.NormalNear(middle) < 0) span.side = -1;
  for (const double along : {0.25, 0.5, 0.75, 1.}) {
    const gp_Pnt point = pointAt({0.5, along});
    gp_Pnt2d foot = face.on.Locate(point);
    gp_Vec normal;
    if (std::abs(face.on.Lack(point, foot, normal)) > kLoose * _most) return false;
  }
  face.spans = face.on.distance;
  face.on = span;
  return true;
}

}  // namespace offsets
