#include "Ground/LargestRadius.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "Geometry/Factory.h"
#include "Ground/NarrowFaces.h"
#include "Ground/NearestPlaces.h"
#include "Maths/Boxes.h"
#include "Operators/Rules/FaceRoom.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

namespace {

constexpr double kParallel = 0.99;  // cosine: others run into each other, and have the same radius there

/// Into a face, straight away from a place on its edge.
QORMathVector FindWayInto(QORBody* iBody, const SharpEdge& iEdge, int iSide, double iShare) {
  QORCrvLimits limits;
  QORCrvParam place;
  iEdge.edge->GetLimits(limits);
  place.SetParam(iShare, limits.GetLow(), limits.GetHigh());
  const auto matterOf = [&](QORFace* face) {
    QORMathVector normal;
    QORTopMathEvalToolKit(iBody->GetFactory(), QORTopData()).EvalNormalOnEdge(face, iEdge.edge, place, normal);
    return normal * double(QORkyvOrientationUtil::ComputeOrientationFaceVsShell(face, iBody));
  };
  const QORMathVector own = matterOf(iEdge.sides[iSide]), other = matterOf(iEdge.sides[1 - iSide]);
  const QORMathVector into = (other - own * (own * other)) * (iEdge.isConvex ? 1. : -1.);
  return into * (1 / into.Norm());
}

/// Where an edge crosses the plane that stands square on another one in a place.
std::vector<std::pair<QORMathPoint, QORMathVector>> FindCrossings(QOREdge* iEdge, const QORMathPoint& iFrom,
                                                                  const QORMathVector& iAlong) {
  constexpr int kPieces = 8, kHalvings = 40;
  const auto asideAt = [&](double share) { return (PointAt(iEdge, share) - iFrom) * iAlong; };
  std::vector<std::pair<QORMathPoint, QORMathVector>> found;
  for (int i = 0; i < kPieces; i++) {
    double low = double(i) / kPieces, high = double(i + 1) / kPieces;
    const double before = asideAt(low);
    if (before * asideAt(high) > 0) continue;
    for (int k = 0; k < kHalvings; k++) {
      const double middle = (low + high) / 2;
      (before * asideAt(middle) > 0 ? low : high) = middle;
    }
    QORMathVector along;
    const QORMathPoint point = PointAt(iEdge, high, &along);
    found.emplace_back(point, along * (1 / along.Norm()));
  }
  return found;
}

}  // namespace

LargestRadius::LargestRadius(QORBody* iBody, const std::vector<SharpEdge>& iEdges, bool iEvenly)
    : _body(iBody), _edges(iEdges), _evenly(iEvenly) {
  for (const SharpEdge& one : iEdges) _known[one.edge] = &one;
}

/// Long edges first: letters may have hundreds that are too fine.
bool LargestRadius::IsExceeded() const {
  std::vector<std::pair<double, const SharpEdge*>> edges;
  for (const SharpEdge& one : _edges) {
    QORMathBox box;
    one.edge->GetBox(box);
    edges.emplace_back(-box.GetDiagonal(), &one);
  }
  std::ranges::stable_sort(edges, {}, [](const auto& one) { return one.first; });
  return std::ranges::all_of(edges, [&](const auto& one) { return one.second->radius > Of(*one.second); });
}

double LargestRadius::Get() const {
  double largest = 0;
  for (const SharpEdge& one : _edges) largest = std::max(largest, Of(one));
  return largest;
}

/// In its widest place, but for those where the fillets of edges that run into it at the ends lie, too.
double LargestRadius::Of(const SharpEdge& iEdge) const {
  std::vector<double> radii;
  double widest = 0;
  for (const double place : {.01, .1, .3, .5, .7, .9, .99}) {
    bool isEven = true;
    radii.push_back(At(iEdge, place, isEven));
    if (isEven) widest = std::max(widest, radii.back());
  }
  std::ranges::sort(radii);
  return std::max(widest, radii[radii.size() / 2]);
}

LargestRadius::Across LargestRadius::LookOver(const SharpEdge& iEdge, int iSide, double iShare, int iOthers) const {
  QORMathVector along;
  const QORMathPoint from = PointAt(iEdge.edge, iShare, &along);
  along = along * (1 / along.Norm());
  const QORMathVector into = FindWayInto(_body, iEdge, iSide, iShare);
  Across nearest{QORMathInfinite, nullptr, 0, QORMathInfinite, true};
  QORListPtrQORCell border;
  iEdge.sides[iSide]->GetCells(1, border);
  for (QORCell* cell : border)
    for (const auto& [point, there] : FindCrossings(cell->CastToEdge(), from, along)) {
      const QORMathVector way = point - from;
      const double width = way.Norm();
      // Round a bend the way leaves the plane of the face beside the edge, but it does not go back.
      if (width < _body->GetFactory()->GetResolution() || width >= nearest.width || way * into < -width / 2) continue;
      const auto known = _known.find(cell->CastToEdge());
      const bool isAlike = known != _known.end() && known->second->isConvex == iEdge.isConvex;
      const double slant = std::max(std::abs(there * along), 1e-9);
      nearest = {width, isAlike ? known->second : nullptr,
                 isAlike ? QORFaceRoom::ReachOf(1, TurnOf(*known->second)) / slant : 0, QORMathInfinite,
                 slant > kParallel};
    }
  if (!nearest.edge || nearest.edge == &iEdge || iOthers == 0 || _evenly) return nearest;
  const double reach = QORFaceRoom::ReachOf(1, TurnOf(*nearest.edge));
  const int beyond = nearest.edge->sides[0] == iEdge.sides[iSide] ? 1 : 0;
  if (nearest.isParallel) nearest.most = LookOver(*nearest.edge, beyond, .5, iOthers - 1).GetRadius(reach);
  return nearest;
}

/// Both fillets end on the face between them, with the same radius. Where it gives way to the ball, as a chamfer does,
/// that lies against the face beyond, as if both edges were one in the corner between these two.
double LargestRadius::At(const SharpEdge& iEdge, double iShare, bool& oIsEven) const {
  const double turn = TurnOf(iEdge), reach = QORFaceRoom::ReachOf(1, turn);
  const std::array sides{LookOver(iEdge, 0, iShare), LookOver(iEdge, 1, iShare)};
  const int narrow = sides[0].GetRadius(reach) <= sides[1].GetRadius(reach) ? 0 : 1;
  const Across &near = sides[size_t(narrow)], &other = sides[size_t(1 - narrow)];
  const double least = near.GetRadius(reach);
  oIsEven = near.isParallel && other.isParallel;
  if (!near.edge || near.edge == &iEdge) return least;
  const double next = TurnOf(*near.edge), both = std::abs(turn + next);
  const QORFaceRoom room{near.width, 0, {turn, next}};
  if (room.GetFate({2 * least, 2 * least}, 0) != QORFaceRoom::GivesWay) return least;
  const double corner = near.width / std::sin(both), whole = QORFaceRoom::ReachOf(1, both);
  const int beyond = near.edge->sides[0] == iEdge.sides[narrow] ? 1 : 0;
  Across there = LookOver(*near.edge, beyond, .5), here = other;
  here.width += corner * std::sin(std::abs(next)), there.width += corner * std::sin(std::abs(turn));
  return std::max(least, std::min(here.GetRadius(whole), there.GetRadius(whole)));
}
