// New edges: where the surfaces on both sides cross, from one new vertex to the other.
#include <GeomAdaptor_Curve.hxx>
#include <algorithm>

#include "Draft/DraftMemory.h"
#include "Draft/DraftPlacing.h"
#include "Maths/Tolerance.h"
#include "Offset/Model/OffsetFit.h"

namespace drafts {

namespace {

constexpr int kOnLine = 8, kOnCurve = 32;  // samples
// Where a wall leaves a round their border bends sharply at its ends. With half as many places that of a rod of 100 mm
// missed its faces by more than 2 µm.
constexpr int kOnRound = 256;
constexpr int kSteps = 40;
constexpr double kDone = 1e-9, kOn = 1e-7;  // steps, and how far off a surface a place may lie
constexpr double kLeast = 1e-6;             // length of an edge

/// Where a curve, prolonged, comes nearest to a point.
double FootOn(const Geom_Curve& iCurve, const gp_Pnt& iPoint, double iGuess) {
  for (int i = 0; i < kSteps; i++) {
    gp_Pnt foot;
    gp_Vec along;
    GoAlong(iCurve, iGuess, foot, along);
    if (along.SquareMagnitude() < 1e-24) break;
    const double step = gp_Vec(foot, iPoint) * along / along.SquareMagnitude();
    iGuess += step;
    if (std::abs(step) * along.Magnitude() < 1e-10) break;
  }
  return iGuess;
}

/// Between the places through which the curve was laid.
bool LiesOn(const offsets::Edge& iEdge, const Carrier& iSurface) {
  Probe over(iSurface);
  gp_Vec normal;
  return std::ranges::all_of(std::array{1, 7, 13}, [&](int place) {
    return std::abs(over(iEdge.curve->Value(std::lerp(iEdge.start, iEdge.end, place / (2. * kOnLine))), normal)) < kOn;
  });
}

/// Whether planes cross in the line between two places: such a border is known from its ends alone.
bool CrossAlong(const Carrier& iOne, const Carrier& iOther, const gp_Pnt& iFrom, const gp_Pnt& iTo) {
  constexpr double kFlat = 1e-6;  // sine: below it the line is uncertain
  if (iOne.type != GeomAbs_Plane || iOther.type != GeomAbs_Plane || iFrom.Distance(iTo) < kLeast ||
      iOne.Normal({}).Crossed(iOther.Normal({})).Magnitude() < kFlat)
    return false;
  return std::ranges::all_of(std::array{&iOne, &iOther}, [&](const Carrier* on) {
    Probe over(*on);
    gp_Vec normal;
    return std::abs(over(iFrom, normal)) < kOn && std::abs(over(iTo, normal)) < kOn;
  });
}

}  // namespace

/// An edge between two faces that stay: another part of the same curve. Beyond the end of a spline both faces go on.
std::optional<Placing::Miss> Placing::Shorten(int iEdge) {
  offsets::Edge& edge = solid.edges[iEdge];
  const gp_Pnt start = solid.vertices[End(iEdge, false)].to, end = solid.vertices[End(iEdge, true)].to;
  const double first = FootOn(*edge.guide, start, edge.first), last = FootOn(*edge.guide, end, edge.last);
  const double speed = edge.guide->DN(edge.first, 1).Magnitude();
  if (last - first < 1e-7 && !(folds && (first - last) * speed > kLeast)) {
    vanishing.insert(iEdge);
    return Miss{{_stars[End(iEdge, false)].faces, _stars[End(iEdge, true)].faces},
                "an edge beside an inclined wall would vanish"};
  }
  edge.curve = edge.guide, edge.start = first, edge.end = last;
  const double least = edge.guide->FirstParameter(), most = edge.guide->LastParameter();
  if (first < last && (edge.guide->IsPeriodic() || (first >= least && last <= most))) return {};
  std::vector<gp_Pnt> points{start};
  Probe one(solid.faces[edge.faces[0]].on), other(solid.faces[edge.faces[1]].on);
  for (int i = 1; i < kOnCurve; i++) {
    gp_Pnt place;
    gp_Vec along, normals[2];
    GoAlong(*edge.guide, std::lerp(first, last, double(i) / kOnCurve), place, along);
    along.Normalize();
    const gp_Pnt base = place;
    for (int round = 0; round < kSteps && !edge.smooth; round++) {
      const double heights[] = {one(place, normals[0]), other(place, normals[1]), gp_Vec(base, place) * along};
      const double space = normals[0] * normals[1].Crossed(along);
      if (std::abs(space) < 1e-9) break;
      const gp_Vec step = (normals[1].Crossed(along) * heights[0] + along.Crossed(normals[0]) * heights[1] +
                           normals[0].Crossed(normals[1]) * heights[2]) /
                          space;
      place.Translate(-step);
      if (step.Magnitude() < kDone) break;
    }
    points.push_back(place);
  }
  points.push_back(end);
  edge.curve.Nullify();
  FitCurve(points, edge);
  return {};
}

/// Points where both surfaces of a border cross, in planes across the old one.
Traced Placing::Follow(int iEdge, int iSteps, std::vector<gp_Pnt>& oPoints) const {
  const offsets::Edge& edge = solid.edges[iEdge];
  const MovedBorder& border = _borders[iEdge];
  const gp_Pnt start = solid.vertices[End(iEdge, false)].to, end = solid.vertices[End(iEdge, true)].to;
  const gp_Vec startShift(edge.guide->Value(edge.first), start), endShift(edge.guide->Value(edge.last), end);
  const int wall = IsTurned(edge.faces[0]) ? edge.faces[0] : edge.faces[1];
  const int other = edge.faces[edge.faces[0] == wall];
  Probe first(*border.first), second(*border.second), beside(solid.faces[std::max(other, 0)].on);
  oPoints = {start};
  for (int i = 1; i < iSteps; i++) {
    const double share = double(i) / iSteps, place = std::lerp(edge.first, edge.last, share);
    gp_Pnt from;
    gp_Vec along, normals[2];
    edge.guide->D1(place, from, along);
    along.Normalize();
    const gp_Vec shift = startShift * (1 - share) + endShift * share;
    const gp_Pnt base = from.Translated(along * (shift * along));
    gp_Pnt point = from.Translated(shift);
    if (border.kind == MovedBorder::OutOfRound) {
      const gp_Vec into = Across(iEdge, other, place);
      const double depth = DepthIn(wall, other, from, into);
      if (depth < 0) return Traced::Leaves;
      if (depth > 0.1 * QORResolution) {  // else the border rests, or has moved with its corners
        point = base.Translated(into * depth);
        const double height = beside(point, normals[0]);
        point.Translate(normals[0] * -height);
      }
    }
    bool isFound = false;
    const gp_Vec aside = border.kind == MovedBorder::AtStep ? AsideAt(iEdge, place) : gp_Vec();
    const gp_Pnt start = point;
    for (int round = 0; round < kSteps && !isFound; round++) {
      const double one = first(point, normals[0]);
      const double two = border.kind == MovedBorder::AtStep ? gp_Vec(start, point) * aside : second(point, normals[1]);
      if (border.kind == MovedBorder::AtStep) normals[1] = aside;
      const double three = gp_Vec(base, point) * along;
      const double space = normals[0] * normals[1].Crossed(along);
      if (std::abs(space) < 1e-9) break;
      const gp_Vec step =
          (normals[1].Crossed(along) * one + along.Crossed(normals[0]) * two + normals[0].Crossed(normals[1]) * three) /
          space;
      point.Translate(-step);
      isFound = step.Magnitude() < kDone;
    }
    if (!isFound || point.Distance(from) > kFar * _size) return Traced::Lost;
    oPoints.push_back(point);
  }
  oPoints.push_back(end);
  bool turns = oPoints.front().Distance(oPoints.back()) < kLeast;
  for (size_t i = 2; i < oPoints.size() && !turns; i++)
    turns = gp_Vec(oPoints[i - 2], oPoints[i - 1]) * gp_Vec(oPoints[i - 1], oPoints[i]) < 0;
  return turns && !(folds && oPoints.front().Distance(oPoints.back()) > kLeast) ? Traced::Turns : Traced::Found;
}

/// Gives the edge its curve, if it has one.
Traced Placing::FollowAndFit(int iEdge) {
  offsets::Edge& edge = solid.edges[iEdge];
  const MovedBorder& border = _borders[iEdge];
  const GeomAbs_CurveType former = GeomAdaptor_Curve(edge.guide).GetType();
  const bool isSimple = border.first->type <= GeomAbs_Torus && border.second->type <= GeomAbs_Torus;
  std::vector<gp_Pnt> points;
  // Most arcs remain arcs, which a few places tell.
  if (former == GeomAbs_Circle && isSimple && border.kind != MovedBorder::OutOfRound &&
      border.kind != MovedBorder::AtStep && Follow(iEdge, kOnLine, points) == Traced::Found) {
    FitCurve(points, edge);
    if (GeomAdaptor_Curve(edge.curve).GetType() == GeomAbs_Circle && LiesOn(edge, *border.first) &&
        LiesOn(edge, *border.second))
      return Traced::Found;
  }
  // Free-form faces take long for each place.
  // So do those of walls that hang from a curve, where that gets steep.
  const bool hangs =
      std::ranges::any_of(edge.faces, [&](int face) { return IsTurned(face) && _roles[face].line >= 0; });
  const bool bendsSharply = hangs || (border.kind == MovedBorder::OutOfRound && isSimple);
  const int steps = bendsSharply ? kOnRound : former == GeomAbs_Line ? kOnLine : kOnCurve;
  const Traced outcome = Follow(iEdge, steps, points);
  if (outcome == Traced::Found) FitCurve(points, edge);
  return outcome;
}

/// All that decides on the course of a border.
Mark Placing::MarkOf(int iEdge) const {
  const offsets::Edge& edge = solid.edges[iEdge];
  const MovedBorder& border = _borders[iEdge];
  Mark mark;
  mark << *border.first << *border.second << solid.vertices[End(iEdge, false)].to.XYZ()
       << solid.vertices[End(iEdge, true)].to.XYZ() << double(folds);
  mark.Add(*edge.guide, edge.first, edge.last);
  // Beside rounds that are left, and at steps, more than both surfaces counts.
  if (border.kind == MovedBorder::AtStep)
    mark << WayOf(edge.faces[0], edge.guide->Value(edge.first)).XYZ() << *_old[edge.faces[0]];
  if (border.kind == MovedBorder::OutOfRound) {
    const bool isFirst = IsTurned(edge.faces[0]);
    const int wall = edge.faces[!isFirst];
    mark << *_old[edge.faces[isFirst]] << _up.XYZ() << _tan * SenseOf(wall) << _roles[wall].tilt << ShiftAt(wall, 0)
         << double(_along[iEdge][isFirst]);
  }
  return mark;
}

std::optional<Placing::Miss> Placing::Trace(int iEdge) {
  offsets::Edge& edge = solid.edges[iEdge];
  const int start = End(iEdge, false), end = End(iEdge, true);
  if (edge.opens) {
    FitCurve({solid.vertices[start].to, solid.vertices[end].to}, edge);
    return {};
  }
  const MovedBorder& border = _borders[iEdge];
  if (border.kind == MovedBorder::Stays && !_isMoved[start] && !_isMoved[end]) return {};
  if (border.kind == MovedBorder::Stays) return Shorten(iEdge);
  if (border.kind == MovedBorder::Hinge) return Shorten(iEdge);
  if (border.kind != MovedBorder::OutOfRound && border.kind != MovedBorder::AtStep &&
      GeomAdaptor_Curve(edge.guide).GetType() == GeomAbs_Line) {
    const gp_Pnt &from = solid.vertices[start].to, &to = solid.vertices[end].to;
    const bool isNear = from.Distance(solid.vertices[start].from) < kFar * _size &&
                        to.Distance(solid.vertices[end].from) < kFar * _size;
    if (isNear && CrossAlong(*border.first, *border.second, from, to)) return FitCurve({from, to}, edge), std::nullopt;
  }
  const Mark mark = MarkOf(iEdge);
  KnownBorder found;
  if (const KnownBorder* const known = Recall<KnownBorder>(mark)) {
    found = *known;
  } else {
    found.outcome = FollowAndFit(iEdge);
    if (found.outcome == Traced::Found) found.curve = edge.curve, found.start = edge.start, found.end = edge.end;
    Keep(mark, found);
  }
  const int wall = edge.faces[!IsTurned(edge.faces[0])];
  const std::vector<int> both(edge.faces.begin(), edge.faces.end());
  switch (found.outcome) {
    case Traced::Found:
      edge.curve = found.curve, edge.start = found.start, edge.end = found.end;
      return {};
    case Traced::Leaves:
      Part(iEdge);
      return Miss{
          {{wall}}, "an inclined wall would no longer meet the round beside it", edge.faces[edge.faces[0] == wall]};
    case Traced::Lost:
      return Miss{{both}, kNoBorder};
    case Traced::Turns:
      vanishing.insert(iEdge);
  }
  return Miss{{both}, "an inclined wall would lose one of its borders"};
}

/// Beyond a region faces may move whose places are not known: no edge that ends there is traced.
bool Placing::TraceIn(const Region& iRegion) {
  const auto isKnown = [&](int vertex) {
    return vertex >= int(iRegion.vertices.size()) || iRegion.vertices[vertex] ||
           std::ranges::none_of(_stars[vertex].faces, [&](int face) { return Changes(face); });
  };
  for (size_t e = 0; e < solid.edges.size(); e++) {
    if (!solid.edges[e].alive || solid.edges[e].pole || (e < iRegion.edges.size() && !iRegion.edges[e])) continue;
    if (!isKnown(End(e, false)) || !isKnown(End(e, true))) continue;
    std::optional<Miss> miss;
    try {
      miss = Trace(e);
    } catch (const Standard_Failure& failure) {
      QORPassOnMishap(failure);
      miss = Miss{{{solid.edges[e].faces[0], solid.edges[e].faces[1]}}, kNoBorder};
    }
    if (!miss) continue;
    Blame(*miss);
    spots.push_back(MiddleOf(int(e)));
    StepAlong(e);
    for (const bool last : {false, true}) StepAt(End(e, last));
  }
  return blamed.empty();
}

}  // namespace drafts
