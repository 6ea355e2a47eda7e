#include "Offset/Cells/OffsetTips.h"

#include <algorithm>
#include <cmath>

#include "Ground/GridSurface.h"
#include "Offset/Model/OffsetBefore.h"
#include "Offset/Model/OffsetFit.h"
#include "Offset/Model/OffsetMeeting.h"

namespace offsets {

namespace {

gp_Pnt Along(const Edge& iEdge, bool iForward, double iShare) {
  return iEdge.curve->Value(std::lerp(iEdge.start, iEdge.end, iForward ? iShare : 1 - iShare));
}

// The edge keeps its ends, and leaves the surface of the tip for that of the face across.
void FollowWall(Model& ioModel, int iEdge, int iWall) {
  constexpr int kSamples = 32;
  Edge& edge = ioModel.edges[iEdge];
  const gp_Pnt start = ioModel.vertices[ioModel.End(iEdge, false)].to,
               end = ioModel.vertices[ioModel.End(iEdge, true)].to;
  const gp_Vec first(edge.guide->Value(edge.first), start), last(edge.guide->Value(edge.last), end);
  std::vector<gp_Pnt> points;
  for (int i = 0; i <= kSamples; i++) {
    const double share = double(i) / kSamples;
    gp_Pnt point = edge.guide->Value(std::lerp(edge.first, edge.last, share));
    point.Translate(first * (1 - share) + last * share);
    if (i % kSamples) MoveOnto(ioModel, {{iWall, 0}}, point);
    points.push_back(point);
  }
  FitCurve(points, edge);
  edge.placed = true;
}

}  // namespace

bool SpanTip(Model& ioModel, int iFace) {
  const int pole = FindPole(ioModel, iFace);
  if (pole < 0) return false;
  Face& face = ioModel.faces[iFace];
  Loop loop = face.loops[0];
  std::rotate(loop.begin(), loop.begin() + pole, loop.end());
  for (const int k : {1, 3}) FollowWall(ioModel, loop[k].edge, ioModel.Across(loop[k].edge, iFace));
  const Edge &away = ioModel.edges[loop[1].edge], &far = ioModel.edges[loop[2].edge],
             &back = ioModel.edges[loop[3].edge];
  const gp_Pnt corners[] = {Along(far, loop[2].forward, 0), Along(far, loop[2].forward, 1)};
  const auto spanAt = [&](double across, double along) {
    const gp_XYZ between =
        Along(away, loop[1].forward, along).XYZ() * (1 - across) + Along(back, !loop[3].forward, along).XYZ() * across;
    const gp_XYZ bulge =
        Along(far, loop[2].forward, across).XYZ() - corners[0].XYZ() * (1 - across) - corners[1].XYZ() * across;
    return gp_Pnt(between + bulge * (along * along));
  };
  // In the middle it lies where the moved face does. Beside the point that one may be an arc, and the far end is an
  // edge already.
  const auto pointAt = [&](const gp_Pnt2d& place) {
    constexpr double kBeside = 0.25;
    const double across = place.X(), along = place.Y();
    const gp_Pnt middle = spanAt(0.5, along);
    gp_Pnt2d foot = face.on.Locate(middle);
    gp_Vec normal;
    const double lack = face.on.Lack(middle, foot, normal) * std::min({1., along / kBeside, (1 - along) / kBeside});
    return spanAt(across, along).Translated(normal * (4 * across * (1 - across) * lack));
  };
  std::array<std::vector<double>, 2> knots;
  for (int i = 0; i <= 12; i++)
    for (const int way : {0, 1}) knots[way].push_back(i / 12.);
  Carrier span(skins::SurfaceThrough(knots, pointAt), 1);
  const gp_Pnt middle = pointAt({0.5, 0.5});
  if (span.Normal({0.5, 0.5}) * face.on.NormalNear(middle) < 0) span.side = -1;
  for (const double along : {0.25, 0.5, 0.75, 1.})
    for (const double across : {0.25, 0.5, 0.75}) {
      const gp_Pnt point = pointAt({across, along});
      gp_Pnt2d foot = face.on.Locate(point);
      gp_Vec normal;
      if (std::abs(face.on.Lack(point, foot, normal)) > kLoose * ioModel.distance) return false;
    }
  face.spans = face.on.distance;
  face.on = span;
  return true;
}

}  // namespace offsets
