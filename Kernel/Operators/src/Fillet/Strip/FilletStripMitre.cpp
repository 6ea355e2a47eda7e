// Two strips that go on in each other across a kink, as at the waist of a part with a draft on both sides. Where the
// kink is slight, neither can be laid first: it would run on for many radii before the faces beyond cut it off. So both
// end at once, in the line where they meet.
#include "Fillet/Strip/FilletStripBuilder.h"

#include <algorithm>
#include <cmath>

namespace fillets {

constexpr const char* kApart = "the strips on both sides of the kink do not meet";

std::vector<std::pair<PlanEnd, PlanEnd>> FindMitres(const std::vector<StripPlan>& iPlans) {
  const auto vertexOf = [&](const PlanEnd& end) {
    const Chain& chain = iPlans[end.rank].chain;
    return end.atEnd ? EndOf(chain.edges.back()) : StartOf(chain.edges.front());
  };
  std::vector<PlanEnd> ends;
  std::vector<std::pair<PlanEnd, PlanEnd>> mitres;
  for (size_t rank = 0; rank < iPlans.size(); rank++)
    for (const bool atEnd : {false, true}) {
      if (!iPlans[rank].crosses[atEnd] || iPlans[rank].setbacks[atEnd] || iPlans[rank].chain.closed) continue;
      const PlanEnd end{rank, atEnd};
      for (const PlanEnd& other : ends)
        if (vertexOf(other).IsSame(vertexOf(end))) mitres.emplace_back(other, end);
      ends.push_back(end);
    }
  return mitres;
}

/// One of the two strips, with its sides counted as the first one does.
struct StripBuilder::MitreEnd {
  StripBuilder& strip;
  bool atEnd, isTurned;
  int SideOf(int side) const { return isTurned ? 1 - side : side; }
  const Patch& GetPatch() const { return strip.EndPatch(atEnd); }
  int FaceOn(int side) const {
    return (atEnd ? strip._stretches.back() : strip._stretches.front()).faces[SideOf(side)];
  }
  const TopoDS_Edge& GetEdge() const { return atEnd ? strip._chain.edges.back() : strip._chain.edges.front(); }
  TopoDS_Vertex GetVertex() const { return strip.Joint(atEnd ? strip._chain.edges.size() : 0); }
  double GetPlace() const { return atEnd ? strip._guide.GetLength() : 0; }
  void EndRail(int side, double place, const TopoDS_Vertex& corner) const {
    strip.CheckReach({{}, GetVertex(), 0, place}, atEnd);
    Crossing& crossing = atEnd ? strip._crossings.back() : strip._crossings.front();
    crossing.rails[SideOf(side)] = place, crossing.corners[SideOf(side)] = corner;
  }
  /// An edge of its end that runs towards one of its sides.
  bool Use(const TopoDS_Edge& edge, int towards) const {
    const bool forward = atEnd == (SideOf(towards) == 1);
    strip._stripUses.push_back({atEnd ? int(strip._stretches.size()) - 1 : 0, edge, forward});
    return forward;
  }
};

/// Where the common line ends on one side, and where that is on each strip.
struct StripBuilder::MitreFoot {
  TopoDS_Vertex vertex;
  std::array<gp_XY, 2> on;
};

// Where the two rails cross, on one face or on two that go on in each other smoothly.
StripBuilder::MitreFoot StripBuilder::MeetRails(const std::array<MitreEnd, 2>& ends, int side) const {
  const auto touch = [&](size_t i, double place) { return ends[i].GetPatch().At(place).touch[ends[i].SideOf(side)]; };
  const Handle(Geom_Surface) surface = _around.Long(ends[1].FaceOn(side)).surface;
  std::array<double, 2> places{ends[0].GetPlace(), ends[1].GetPlace()};
  const auto gap = [&](double one, double other) {
    const gp_XY uv = touch(1, other).uv;
    return skins::FootOf(touch(0, one).point, surface, gp_Pnt2d(uv)).XY() - uv;
  };
  if (!SolveTwo(gap, places[0], places[1], 1e-4 * _radius, 1e-4 * _radius))
    throw Refusal(kApart, {ends[0].GetVertex()});
  return {skins::VertexAt(touch(0, places[0]).point),
          {gp_XY(places[0], ends[0].SideOf(side)), gp_XY(places[1], ends[1].SideOf(side))}};
}

// Where the rail of one strip runs into the other, from where both have cut an edge.
StripBuilder::MitreFoot StripBuilder::MeetStrip(const std::array<MitreEnd, 2>& ends, MitreFoot foot,
                                                size_t narrow) const {
  gp_XY& on = foot.on[narrow];
  const Patch& patch = ends[narrow].GetPatch();
  if (!MeetAlong(patch, ends[1 - narrow].GetPatch().GetWorkSurface(), on.Y(), on.ChangeCoord(1), foot.on[1 - narrow]))
    throw Refusal(kApart, {ends[0].GetVertex()});
  foot.vertex = skins::VertexAt(patch.At(on.X()).touch[size_t(on.Y())].point);
  return foot;
}

// An edge lies between their faces. One strip cuts it off and runs over the face beyond, up to the other's rail: the
// wider one or, at a smooth edge, the one whose rail has not met the other's by then.
StripBuilder::MitreFoot StripBuilder::MeetOverEdge(const std::array<MitreEnd, 2>& ends, int side) {
  const TopoDS_Vertex vertex = ends[0].GetVertex();
  const Fan fan = FanAt(_skin, vertex, ends[0].FaceOn(side), ends[0].GetEdge(), ends[1].FaceOn(side));
  if (!fan.whole || fan.edges.size() != 1) throw Refusal("the faces beside the edges part here", {vertex});
  const TopoDS_Edge& edge = fan.edges[0];
  std::array<Cut, 2> cuts{Cut{edge, vertex}, Cut{edge, vertex}};
  for (size_t i : {0, 1})
    if (ends[i].strip.CutRail(cuts[i], ends[i].SideOf(side), ends[i].atEnd) <= 0 || IsWhole(cuts[i]))
      throw Refusal(kTooLargeForEnd, {edge});
  const bool isSmooth = !_skin.IsSharp(edge);
  MitreFoot foot = isSmooth ? MeetRails(ends, side) : MitreFoot{};
  const size_t over =
      isSmooth ? (foot.on[1].X() > cuts[1].place) == ends[1].atEnd : ShareOf(cuts[1]) > ShareOf(cuts[0]);
  const size_t other = 1 - over;
  const LongEdge waist = _around.Long(edge);
  const MitreFoot atEdge{skins::VertexAt(waist.At(cuts[over].at)),
                         {gp_XY(cuts[0].place, cuts[0].across), gp_XY(cuts[1].place, cuts[1].across)}};
  _surgery.Trim(edge, vertex, cuts[over].at, atEdge.vertex);
  ends[over].EndRail(side, cuts[over].place, atEdge.vertex);
  if (!isSmooth) foot = MeetStrip(ends, atEdge, other);
  if (BRep_Tool::Pnt(foot.vertex).Distance(BRep_Tool::Pnt(atEdge.vertex)) < skins::kResolution)
    foot.vertex = atEdge.vertex;
  ends[other].EndRail(side, foot.on[other].X(), foot.vertex);
  if (foot.vertex.IsSame(atEdge.vertex)) return foot;

  const int face = ends[other].FaceOn(side);
  _around.Grow(face);
  const Patch& patch = ends[over].GetPatch();
  const Handle(Geom_Surface) surface = _around.SurfaceOf(face);
  const gp_XY near = waist.PlaceOn(face, cuts[over].at).XY();
  const auto meet = [&](double share) {
    FaceMeeting at{atEdge.on[over] * (1 - share) + foot.on[over] * share, near};
    if (isSmooth)
      at.uv = skins::FootOf(patch.At(at.onStrip.X()).touch[ends[over].SideOf(side)].point, surface, near).XY();
    else if (!MeetAlong(patch, surface, at.onStrip.Y(), at.onStrip.ChangeCoord(1), at.uv))
      throw Refusal("the strip cannot be cut off by this face", {Face(face)});
    return at;
  };
  const auto onFace = [&](double share) { return gp_Pnt2d(meet(share).uv); };
  const auto onStrip = [&](double share) {
    const gp_XY on = meet(share).onStrip;
    return patch.PlaceOn(on.X(), on.Y());
  };
  const TopoDS_Edge line = (isSmooth ? FittedSmooth : Fitted)({{surface, onFace}, {patch.GetSurface(), onStrip}}, 0, 1,
                                                              atEdge.vertex, foot.vertex);
  _surgery.Add({face, line, !ends[over].Use(line, 1 - side)});
  return foot;
}

void StripBuilder::DrawMitre(bool atEnd, StripBuilder& other, bool otherAtEnd) {
  const std::array<MitreEnd, 2> ends{{{*this, atEnd, false}, {other, otherAtEnd, atEnd == otherAtEnd}}};
  if (_lift * other._lift < 0 || IsPointed(atEnd) || other.IsPointed(otherAtEnd))
    throw Refusal(kApart, {ends[0].GetVertex()});
  std::array<MitreFoot, 2> feet;
  for (int side : {0, 1}) {
    const bool goesOn = ends[0].FaceOn(side) == ends[1].FaceOn(side);
    feet[side] = goesOn ? MeetRails(ends, side) : MeetOverEdge(ends, side);
    if (goesOn)
      for (size_t i : {0, 1}) ends[i].EndRail(side, feet[side].on[i].X(), feet[side].vertex);
  }
  const auto placeOn = [&](size_t i, double share) {
    std::array<gp_XY, 2> on;
    for (size_t k : {0, 1}) on[k] = feet[0].on[k] * (1 - share) + feet[1].on[k] * share;
    // The ends are known; on a face that goes on, the strips touch each other there.
    if (share > 0 && share < 1 &&
        !MeetAlong(ends[0].GetPatch(), ends[1].GetPatch().GetWorkSurface(), on[0].Y(), on[0].ChangeCoord(1), on[1]))
      throw Refusal(kApart, {ends[0].GetVertex()});
    return ends[i].GetPatch().PlaceOn(on[i].X(), on[i].Y());
  };
  std::vector<skins::OnSurface> ways;
  for (size_t i : {0, 1})
    ways.push_back({ends[i].GetPatch().GetSurface(), [&placeOn, i](double share) { return placeOn(i, share); }});
  const TopoDS_Edge line = Fitted(ways, 0, 1, feet[0].vertex, feet[1].vertex);
  for (const MitreEnd& end : ends) end.Use(line, 1), end.strip._isMitred[end.atEnd] = true;
}

}  // namespace fillets
