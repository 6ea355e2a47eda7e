#include "Run/RoundingReview.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <numeric>
#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "Base/ParallelFor.h"
#include "Base/Run.h"
#include "Geometry/Factory.h"
#include "Geometry/Measure.h"
#include "Geometry/Surfaces.h"
#include "Ground/NearestPlaces.h"
#include "Maths/Boxes.h"
#include "Maths/Exactness.h"
#include "Operators/Domains.h"
#include "Operators/FilletResolution.h"
#include "Operators/Intersect.h"
#include "Operators/Measure.h"
#include "QORAutoFilletPolyhedron.h"
#include "Run/KernelRounding.h"
#include "Run/NarrowerStrips.h"
#include "Topology/Queries.h"
#include "Topology/RoughBox.h"

namespace {

constexpr const char* kInPart = "only a part of them got a fillet";
constexpr double kStub = 0.1;  // in radii: what stays sharp of an edge whose fillet stops before its end

/// A face that a ball has left, with what it leaned on.
struct Strip {
  QORFace* face;
  QORMathBox box;
  double radius;  // 0 = a piece in a corner
  QORListPtrQORGeometry supports;
};

std::vector<Strip> FindStrips(const Rounding& iRounding) {
  std::vector<Strip> strips;
  QORListPtrQORCell faces;
  iRounding.body->GetCells(2, faces);
  for (QORCell* cell : faces) {
    const auto* surface = dynamic_cast<QORFilletSurface*>(cell->CastToFace()->GetSurface());
    Strip strip{cell->CastToFace(), {}, surface && surface->HasRadius() ? surface->GetRadius() : 0, {}};
    iRounding.journal.FindFirsts(cell, strip.supports);
    const auto isCutFrom = [&](QORGeometry* support) {  // or an edge
      auto* const face = dynamic_cast<QORFace*>(support);
      return face && face->GetSurface() == strip.face->GetSurface();
    };
    if (strip.radius == 0 && std::ranges::all_of(strip.supports, isCutFrom)) continue;  // a face of the part
    strips.push_back(std::move(strip));
  }
  QORParallelFor(0, strips.size(), [&](size_t i) { strips[i].face->GetBox(strips[i].box); });
  return strips;
}

/// What is left of an edge, as far as it is sharp.
double GetSharpLength(const SharpEdge& iEdge, const Rounding& iRounding) {
  QORListPtrQORGeometry images;
  iRounding.journal.FindLasts(iEdge.edge, images);
  images.AppendUnique(iEdge.edge);
  double length = 0;
  for (QORGeometry* image : images) {
    SharpEdge piece = iEdge;
    piece.edge = dynamic_cast<QOREdge*>(image);
    if (piece.edge && piece.edge->IsIn(iRounding.body) && IsSharp(iRounding.body, piece))
      length += piece.edge->GetLength();
  }
  return length;
}

/// Whether more of an edge is sharp than the ends before which its fillet stops.
bool IsMoreThanStubs(double iLength, const SharpEdge& iEdge) {
  return iLength - QORFilletResolution() > 2 * kStub * std::min(iEdge.radius, iEdge.edge->GetLength());
}

/// Whether a strip bends as its ball there. Short pieces between patches may have its radius in name only.
bool BendsAt(QORFace* iStrip, const QORSurParam& iPlace, double iRadius) {
  double least = 0, most = 0;
  const auto error = QORTry([&] { QORLocalAnalysis2D(iStrip->GetSurface(), iPlace).GetMinMaxCurvature(least, most); });
  constexpr double kStray = 0.03;  // splines near the tip of a strip bend a little otherwise
  const auto isSame = [&](double bend) { return std::abs(std::abs(bend) * iRadius - 1) < kStray; };
  return error || isSame(least) || isSame(most);  // no normal at a tip: the name has to do
}

bool LeansOnBoth(const Strip& iStrip, const SharpEdge& iEdge) {
  return iStrip.radius > 0 && iStrip.supports.Locate(iEdge.sides[0]) && iStrip.supports.Locate(iEdge.sides[1]);
}

/// Where the surface of a strip may come as near as a length, if it does. The box of one that runs round a part holds
/// all the others.
std::optional<QORSurParam> FindWithin(double iLength, QORFace* iStrip, const QORMathPoint& iPoint) {
  constexpr int kAlong = 32, kAcross = 2;
  constexpr double kClose = 0.01;  // of the length: nearer than that, only a search can tell
  constexpr double kBulge = 1.2;   // of ways between two places, over straight ones; a quarter of a circle has 1.11
  const double close = std::max(kClose * std::abs(iLength), QORFilletResolution());
  QORSurLimits limits;
  iStrip->GetLimits(limits);
  const auto pointAt = [&](double inU, double inV) {
    QORSurParam place;
    QORMathPoint point;
    place.SetParam(inU, inV, limits);
    iStrip->GetSurface()->EvalPoint(place, point);
    return point;
  };
  const auto lengthOf = [&](bool inU) {
    double length = 0;
    for (int i = 0; i < 4; i++)
      length += (inU ? pointAt(i / 4., .5) : pointAt(.5, i / 4.))
                    .DistanceTo(inU ? pointAt((i + 1) / 4., .5) : pointAt(.5, (i + 1) / 4.));
    return length;
  };
  const bool isAlongU = lengthOf(true) > lengthOf(false);
  struct Place {
    double far, aside;
    QORMathPoint point;
  };
  std::optional<QORSurParam> found;
  const auto isFound = [&](const Place& iPlace) {
    found.emplace();
    isAlongU ? found->SetParam(iPlace.far, iPlace.aside, limits) : found->SetParam(iPlace.aside, iPlace.far, limits);
    return true;
  };
  const auto placeAt = [&](double iFar, double iAside) {
    return Place{iFar, iAside, isAlongU ? pointAt(iFar, iAside) : pointAt(iAside, iFar)};
  };
  // Between four places that lie along and across it. What may be near is halved until that is certain.
  const std::function<bool(const Place&, const Place&, const Place&, const Place&)> mayBetween =
      [&](const Place& iStart, const Place& iEnd, const Place& iBesideStart, const Place& iBesideEnd) {
        const auto wayOf = [](const Place& one, const Place& other) { return one.point.DistanceTo(other.point); };
        const double along = std::max(wayOf(iStart, iEnd), wayOf(iBesideStart, iBesideEnd));
        const double across = std::max(wayOf(iStart, iBesideStart), wayOf(iEnd, iBesideEnd));
        const auto offOf = [&](const Place* one) { return one->point.DistanceTo(iPoint); };
        const Place* const nearest = std::ranges::min({&iStart, &iEnd, &iBesideStart, &iBesideEnd}, {}, offOf);
        const double least = offOf(nearest);
        const double reach = kBulge * (along + across) / 2;
        if (least - reach > iLength) return false;
        if (least <= iLength || !(reach > close)) return isFound(*nearest);  // also where it has no place
        if (along > across) {
          const double middle = (iStart.far + iEnd.far) / 2;
          const Place one = placeAt(middle, iStart.aside), other = placeAt(middle, iBesideStart.aside);
          return mayBetween(iStart, one, iBesideStart, other) || mayBetween(one, iEnd, other, iBesideEnd);
        }
        const double middle = (iStart.aside + iBesideStart.aside) / 2;
        const Place one = placeAt(iStart.far, middle), other = placeAt(iEnd.far, middle);
        return mayBetween(iStart, iEnd, one, other) || mayBetween(one, other, iBesideStart, iBesideEnd);
      };
  std::array<Place, kAcross + 1> before, row;
  for (int i = 0; i <= kAlong; i++) {
    for (int k = 0; k <= kAcross; k++) row[size_t(k)] = placeAt(double(i) / kAlong, double(k) / kAcross);
    for (size_t k = 0; i > 0 && k < kAcross; k++)
      if (mayBetween(before[k], row[k], before[k + 1], row[k + 1])) return found;
    before = row;
  }
  return {};
}

bool HasBorderWithin(double iLength, QORFace* iFace, const QORMathPoint& iPoint) {
  QORListPtrQORCell edges;
  iFace->GetCells(1, edges);
  return std::ranges::any_of(edges, [&](QORCell* edge) {
    QORMathBox box;
    edge->GetBox(box);
    return box.SquareDistanceTo(iPoint) <= iLength * iLength &&
           NearestOn(edge->CastToEdge(), iPoint).DistanceTo(iPoint) <= iLength;
  });
}

}  // namespace

double GetDepth(const SharpEdge& iEdge, double iRadius) { return iRadius * (1 / std::cos(GetTurn(iEdge) / 2) - 1); }

std::optional<QORMathPoint> FindFoot(QORFace* iStrip, double iDepth, const QORMathPoint& iPoint, double iFarthest,
                                     QORSurParam& oPlace) {
  QORGeoFactory* const factory = iStrip->GetFactory();
  QORMathPoint foot;
  const auto isOnStrip = [&] {
    return QORTopologicalOperator(factory, QORTopData()).CalculatePosition(iStrip, oPlace) != QORLocationOuter;
  };
  if (iDepth > 0) {
    oPlace = NearestOn(iStrip, iPoint);
    iStrip->GetSurface()->EvalPoint(oPlace, foot);
    constexpr double kCurved = 1.2;  // between round faces it does not lie quite as deep as between their tangents
    if (foot.DistanceTo(iPoint) < kCurved * iDepth && isOnStrip()) return foot;
  }
  const std::optional<QORSurParam> near = FindWithin(iFarthest, iStrip, iPoint);
  if (!near) return {};
  // Far from its border all of the surface there belongs to the strip, or nothing: on one that has dozens of edges, the
  // search for its nearest place takes a thousand times as long as that. Steps that lead away have found no foot.
  if (!HasBorderWithin(iFarthest, iStrip, iPoint)) {
    QORMathPoint start;
    iStrip->GetSurface()->EvalPoint(*near, start);
    oPlace = NearestOn(iStrip->GetSurface(), iPoint, *near);
    iStrip->GetSurface()->EvalPoint(oPlace, foot);
    const double off = foot.DistanceTo(iPoint);
    if (off <= start.DistanceTo(iPoint)) return off <= iFarthest && isOnStrip() ? std::optional(foot) : std::nullopt;
  }
  QORListPtrQORGeometry face;
  face.Append(iStrip);
  QORDistancePointBody distance(factory, QORTopData(), face);
  distance.SetPoint(iPoint);
  distance.Run();
  distance.GetClosestPoint(foot);
  iStrip->GetSurface()->GetParamOf(foot, oPlace);
  return foot;
}

namespace {

/// Whether the radius of a strip changes along it.
bool IsChanging(const Strip& iStrip) {
  const auto* const surface = dynamic_cast<const QORFilletSurface*>(iStrip.face->GetSurface());
  return surface && !surface->IsConstant();
}

/// Whether a ball of its radius lay at a place near the edge, be it in a corner: the strip nearest to it tells.
bool HasStripAt(const QORMathPoint& iPlace, double iReach, const SharpEdge& iEdge, const std::vector<Strip>& iStrips) {
  const double same = 1e-2 * iEdge.radius;  // where strips meet, either may tell
  struct Near {
    bool isOther;  // it lies along another edge
    double gap;    // how far off it is at least
    const Strip* strip;
  };
  std::vector<Near> near;
  for (const Strip& strip : iStrips)
    if (const double gap = std::sqrt(strip.box.SquareDistanceTo(iPlace)); gap <= iReach + same)
      near.push_back({!LeansOnBoth(strip, iEdge), gap, &strip});
  std::ranges::stable_sort(near, {}, [](const Near& one) { return std::pair(one.isOther, one.gap); });
  double nearest = iReach, right = QORMathInfinite;  // of all, and of those that have the radius
  for (const Near& one : near) {
    const double farthest = std::min(nearest + same, right - same);  // what lies beyond changes nothing
    if (one.gap > farthest) continue;
    QORSurParam place;
    const double depth = one.isOther ? 0 : GetDepth(iEdge, one.strip->radius);
    const std::optional<QORMathPoint> foot = FindFoot(one.strip->face, depth, iPlace, farthest, place);
    const double length = foot ? foot->DistanceTo(iPlace) : QORMathInfinite;
    if (length > nearest + same) continue;
    nearest = std::min(nearest, length);
    const auto* const surface = dynamic_cast<const QORFilletSurface*>(one.strip->face->GetSurface());
    const double radius = IsChanging(*one.strip) ? surface->GetRadius(place) : one.strip->radius;
    if (std::abs(radius - iEdge.radius) <= same && BendsAt(one.strip->face, place, iEdge.radius))
      right = std::min(right, length);
  }
  return right <= nearest + same;
}

/// The radius of a smaller ball that has passed the middle of a long edge instead, as the full round of a thin plate
/// does; 0 = none.
double FindSmallerRadius(const SharpEdge& iEdge, const std::vector<Strip>& iStrips) {
  constexpr double kLong = 2;  // in radii: the strips of their neighbours close over shorter ones
  if (iEdge.edge->GetLength() < kLong * iEdge.radius) return 0;
  const auto [middle, reach] = FindMiddle(iEdge);
  SharpEdge smaller = iEdge;
  const auto isThere = [&](const Strip& strip) {
    smaller.radius = strip.radius;
    return strip.radius > 0 && strip.radius < iEdge.radius && !IsChanging(strip) &&
           strip.box.SquareDistanceTo(middle) < reach * reach && HasStripAt(middle, reach, smaller, iStrips);
  };
  const auto found = std::ranges::find_if(iStrips, isThere);
  return found == iStrips.end() ? 0 : found->radius;
}

/// Whether a ball of its radius lay at the middle of the edge, or else along most of it: above a window in the wall
/// below the edge a strip gets narrower.
bool HasStrip(const SharpEdge& iEdge, const std::vector<Strip>& iStrips) {
  const auto [middle, reach] = FindMiddle(iEdge);
  if (HasStripAt(middle, reach, iEdge, iStrips)) return true;
  const auto getsNarrower = [&](const Strip& strip) { return IsChanging(strip) && LeansOnBoth(strip, iEdge); };
  if (std::ranges::none_of(iStrips, getsNarrower)) return false;
  constexpr int kPlaces = 9;
  int having = 0;
  for (int i = 0; i < kPlaces && 2 * (having + kPlaces - i) > kPlaces; i++)
    having += HasStripAt(PointAt(iEdge.edge, (i + .5) / kPlaces), reach, iEdge, iStrips);
  return 2 * having > kPlaces;
}

}  // namespace

double GetSharpLength(QORBody* iBody) {
  const QORListPtrQOREdge edges = iBody->GetEdges();
  std::vector<double> lengths(size_t(edges.Size()));
  QORParallelFor(0, lengths.size(), [&](size_t i) {
    SharpEdge one{edges[int(i) + 1], 0, 0, true, {}};
    if (IsSharp(iBody, one)) lengths[i] = one.edge->GetLength();
  });
  return std::accumulate(lengths.begin(), lengths.end(), 0.);
}

double GetTurn(const SharpEdge& iEdge) {
  QORCrvLimits limits;
  QORCrvParam place;
  iEdge.edge->GetLimits(limits);
  place.SetParam(.5, limits.GetLow(), limits.GetHigh());
  return std::abs(iEdge.edge->GetAngle(place, QORTopData(), iEdge.sides[0], iEdge.sides[1]));
}

void ReviewRounding(const std::vector<SharpEdge>& iEdges, Rounding& ioRounding) {
  if (!ioRounding.body) return;
  std::unordered_set<const QOREdge*> named;
  for (const Rounding::Failure& one : ioRounding.sharp) named.insert(one.edge);
  for (const Rounding::Reduced& one : ioRounding.reduced) named.insert(one.edge);
  for (const auto* edges : {&ioRounding.stopped, &ioRounding.swallowed}) named.insert(edges->begin(), edges->end());
  const std::vector<Strip> strips = FindStrips(ioRounding);
  std::vector<SharpEdge> edges = iEdges;
  std::erase_if(edges, [&](const SharpEdge& one) { return named.count(one.edge) > 0; });
  struct Verdict {
    double left;
    bool isRound;
  };
  std::vector<Verdict> verdicts(edges.size());
  QORParallelFor(0, edges.size(), [&](size_t i) {
    verdicts[i].left = GetSharpLength(edges[i], ioRounding);
    verdicts[i].isRound = verdicts[i].left > 0 || HasStrip(edges[i], strips);
  });
  constexpr double kMost = 0.9;  // of an edge: what others cut off its ends is no fillet of its own
  for (size_t i = 0; i < edges.size(); i++) {
    const SharpEdge& one = edges[i];
    if (IsMoreThanStubs(verdicts[i].left, one))
      ioRounding.sharp.push_back(
          {one.edge, verdicts[i].left < kMost * one.edge->GetLength() ? kInPart : "no ball has come as far as here"});
    else if (verdicts[i].left > 0)
      ioRounding.stopped.push_back(one.edge);
    else if (const double radius = verdicts[i].isRound ? 0 : FindSmallerRadius(one, strips); radius > 0)
      ioRounding.reduced.push_back({one.edge, radius});
    else if (!verdicts[i].isRound)
      ioRounding.swallowed.push_back(one.edge);
  }
}

bool KeepsBend(QORBody* iBefore, const SharpEdge& iEdge, QORBody* iRounded) {
  QORCrvLimits limits;
  QORCrvParam middle;
  iEdge.edge->GetLimits(limits);
  middle.SetParam(.5, limits.GetLow(), limits.GetHigh());
  const QORMathPoint point = PointAt(iEdge.edge, .5);
  QORMathVector toBall;
  for (QORFace* side : iEdge.sides) {
    QORMathVector normal;
    QORTopMathEvalToolKit(iBefore->GetFactory(), QORTopData()).EvalNormalOnEdge(side, iEdge.edge, middle, normal);
    toBall = toBall + normal * double(QORkyvOrientationUtil::ComputeOrientationFaceVsShell(side, iBefore));
  }
  if (toBall.Norm() < QORNoLength) return false;
  const double way = iEdge.radius * (1 / std::cos(GetTurn(iEdge) / 2) - 1);
  const QORMathPoint onBall = point + toBall * ((iEdge.isConvex ? way : -way) / toBall.Norm());
  const double same = 1e-2 * iEdge.radius;
  return std::ranges::any_of(iRounded->GetFaces(), [&](QORFace* face) {
    QORMathBox box;
    face->GetBox(box);
    if (box.SquareDistanceTo(onBall) > same * same) return false;
    QORListPtrQORGeometry one;
    one.Append(face);
    QORDistancePointBody distance(face->GetFactory(), QORTopData(), one);
    distance.SetPoint(onBall);
    distance.Run();
    QORMathPoint foot;
    distance.GetClosestPoint(foot);
    QORSurParam place;
    face->GetSurface()->GetParamOf(foot, place);
    return foot.DistanceTo(onBall) < same && BendsAt(face, place, iEdge.radius);
  });
}

void SettleReduced(const std::vector<SharpEdge>& iEdges, Rounding& ioRounding) {
  if (!ioRounding.body) return;
  std::vector<Rounding::Reduced>& all = ioRounding.reduced;
  std::ranges::stable_sort(all, {}, &Rounding::Reduced::radius);
  const double resolution = QORFilletResolution();
  std::unordered_set<const QOREdge*> known, sharp;  // each is told once, with the first reason
  std::erase_if(ioRounding.sharp, [&](const Rounding::Failure& one) { return !sharp.insert(one.edge).second; });
  std::erase_if(all, [&](const Rounding::Reduced& reduced) {
    if (!known.insert(reduced.edge).second) return true;
    const SharpEdge& one = *std::ranges::find(iEdges, reduced.edge, &SharpEdge::edge);
    if (!IsMoreThanStubs(GetSharpLength(one, ioRounding), one)) {
      if (sharp.count(one.edge))
        std::erase_if(ioRounding.sharp, [&](const auto& other) { return other.edge == one.edge; });
      return false;
    }
    const std::string size = reduced.radius < resolution ? "" : ", of " + InMm(reduced.radius);  // else it runs out
    if (sharp.insert(one.edge).second) ioRounding.sharp.push_back({one.edge, kInPart + size});
    return true;
  });
  if (all.empty()) return;
  // A border with a hole near it has been rounded in pieces. Where a short one got less, the border gets narrower
  // there.
  std::vector<SharpEdge> edges = iEdges;
  std::erase_if(edges, [&](const SharpEdge& one) { return !known.count(one.edge); });
  std::unordered_set<QOREdge*> whole = FindMostlyWhole(edges, ioRounding);
  for (const Rounding::Reduced& one : all)  // where a strip runs out, that is no radius
    if (one.radius < resolution) whole.insert(one.edge);
  if (whole.empty()) return;
  const std::vector<Rounding::Reduced> before = all;
  std::erase_if(all, [&](const Rounding::Reduced& one) { return whole.count(one.edge) > 0; });
  std::unordered_set<const QOREdge*> told;
  for (const Rounding::Reduced& one : FindNarrower(iEdges, ioRounding)) told.insert(one.edge);
  for (const Rounding::Reduced& one : before)
    if (whole.count(one.edge) && !told.count(one.edge)) all.push_back(one);
}

std::unordered_set<QOREdge*> FindExact(const std::vector<SharpEdge>& iEdges, Rounding& ioMade) {
  std::unordered_set<QOREdge*> exact;
  if (!ioMade.body) return exact;
  ReviewRounding(iEdges, ioMade);
  for (const SharpEdge& one : iEdges) exact.insert(one.edge);
  for (const Rounding::Failure& one : ioMade.sharp) exact.erase(one.edge);
  for (const Rounding::Reduced& one : ioMade.reduced) exact.erase(one.edge);
  for (QOREdge* one : ioMade.swallowed) exact.erase(one);
  return exact;
}
