// Rods that are bent by their own radius: they touch themselves in the bend.
//
// When such a rod grows, its straight ends pass through each other there: they meet at a new edge, and the bend comes
// to a point at either end of it. When it shrinks, the bend opens and goes all round.
//
// And solids that touch themselves along an edge, as two lugs do that meet in a line.
#include "Offset/Read/OffsetPinches.h"

#include <Geom_Circle.hxx>
#include <Geom_Line.hxx>
#include <algorithm>
#include <cmath>
#include <ranges>

#include "Maths/Tolerance.h"
#include "Offset/Model/OffsetBefore.h"
#include "Offset/Model/OffsetTopology.h"

namespace offsets {

namespace {

// Round an axis, from one direction by way of another one.
Edge ArcRound(const gp_Pnt& iCentre, const gp_Vec& iFrom, const gp_Vec& iMiddle, double iRadius) {
  Edge arc;
  arc.guide = new Geom_Circle(gp_Ax2(iCentre, iFrom ^ iMiddle, iFrom), iRadius);
  arc.first = 0, arc.last = 2 * iFrom.Angle(iMiddle);
  return arc;
}

// The bend gets a tip on either side, with an edge between these where the straight ends cross. `iUp`: to one of them.
void CrossAtPinch(Model& ioModel, const std::vector<Wedge>& iRing, int iSecond, const gp_Vec& iUp) {
  const int pinch = ioModel.Start(ioModel.UseAt(iRing[0], 0)), last = iRing.size() - 1;
  std::array<int, 2> tips;
  std::array<Use, 2> poles;
  for (const int k : {0, 1}) {
    const Wedge& wedge = iRing[k ? iSecond : 0];
    const Use in = ioModel.UseAt(wedge, -1), out = ioModel.UseAt(wedge, 0);
    gp_Pnt place;
    gp_Vec along;
    ioModel.edges[out.edge].guide->D1(out.forward ? ioModel.edges[out.edge].first : ioModel.edges[out.edge].last, place,
                                      along);
    tips[k] = TwinOf(ioModel, pinch);
    ioModel.vertices[tips[k]].from.Translate((along * iUp > 0) == out.forward ? iUp : -iUp);
    ioModel.edges[in.edge].vertices[in.forward] = ioModel.edges[out.edge].vertices[!out.forward] = tips[k];
    Edge pole;
    pole.vertices = {tips[k], tips[k]}, pole.faces = {wedge.face, -1};
    pole.pole = true;
    pole.origins = {ioModel.vertices[pinch].old};
    poles[k] = {int(ioModel.edges.size()), true};
    ioModel.edges.push_back(pole);
  }
  const bool isLater = iRing[iSecond].leaves > iRing[0].leaves;
  InsertUse(ioModel, iRing[isLater ? iSecond : 0], poles[isLater]),
      InsertUse(ioModel, iRing[isLater ? 0 : iSecond], poles[!isLater]);

  auto addBetween = [&](int from, int to, const Wedge& first, const Wedge& second) {
    Edge edge;
    edge.vertices = {from, to}, edge.faces = {first.face, second.face};
    edge.guide =
        new Geom_Line(ioModel.vertices[from].from, gp_Vec(ioModel.vertices[from].from, ioModel.vertices[to].from));
    edge.last = ioModel.vertices[from].from.Distance(ioModel.vertices[to].from);
    edge.origins = {ioModel.vertices[pinch].old};
    ioModel.edges.push_back(edge);
    return int(ioModel.edges.size()) - 1;
  };
  if (last == 3) {
    const int cross = addBetween(tips[0], tips[1], iRing[1], iRing[3]);
    InsertUse(ioModel, iRing[1], {cross, true}), InsertUse(ioModel, iRing[3], {cross, false});
    return;
  }
  // Lines between parts of the straight ends come to the middle of it.
  const int before = addBetween(tips[0], pinch, iRing[1], iRing[last]);
  const int after = addBetween(pinch, tips[1], iRing[iSecond - 1], iRing[iSecond + 1]);
  InsertUse(ioModel, iRing[iSecond - 1], {after, true}), InsertUse(ioModel, iRing[1], {before, true});
  InsertUse(ioModel, iRing[last], {before, false}), InsertUse(ioModel, iRing[iSecond + 1], {after, false});
}

// The vertex at a place on one side of a face; the edge there is cut if it has none.
int VertexNear(Model& ioModel, const Loop& iSide, const gp_Pnt& iPlace) {
  const auto [edge, place] = NearestOn(ioModel, iSide, iPlace);
  for (const bool last : {false, true})
    if (ioModel.vertices[ioModel.End(edge, last)].from.Distance(iPlace) < QORResolution) return ioModel.End(edge, last);
  CutEdge(ioModel, edge, place);
  return int(ioModel.vertices.size()) - 1;
}

// `iInner`: the edge that stands twice in its border, as it goes to the second half.
void HalveBend(Model& ioModel, int iFace, const Edge& iCut, const Use& iInner) {
  const int cut = ioModel.edges.size(), other = ioModel.faces.size();
  ioModel.edges.push_back(iCut);
  ioModel.edges[cut].faces = ioModel.edges[iInner.edge].faces = {iFace, other};
  Loop& loop = ioModel.faces[iFace].loops[0];
  auto startAt = [&](int vertex) {
    return std::ranges::find_if(loop, [&](const Use& use) { return ioModel.Start(use) == vertex; });
  };
  std::rotate(loop.begin(), startAt(iCut.vertices[0]), loop.end());
  const auto middle = startAt(iCut.vertices[1]);
  Face half = ioModel.faces[iFace];
  half.loops[0].assign(middle, loop.end());
  loop.erase(middle, loop.end());
  for (const Use& use : half.loops[0])
    if (use.edge != iInner.edge) std::ranges::replace(ioModel.edges[use.edge].faces, iFace, other);
  loop.push_back({cut, false}), half.loops[0].push_back({cut, true});
  for (Face* const part : {&ioModel.faces[iFace], &half}) {
    const Edge& edge = ioModel.edges[part->loops[0][0].edge];
    const double place = part->on.Locate(edge.guide->Value(0.5 * (edge.first + edge.last))).Y();
    part->on.KeepHalf(place > part->on.Middle().Y());
  }
  ioModel.faces.push_back(half);
}

// The bend gets an edge along its inner side. `iMiddle`: from the pinch to the outer one.
void PartAtPinch(Model& ioModel, const std::vector<Wedge>& iRing, int iSecond, const gp_Vec& iMiddle) {
  const int pinch = ioModel.Start(ioModel.UseAt(iRing[0], 0)), bend = iRing[0].face;
  const gp_Pnt centre = ioModel.vertices[pinch].from;
  const double distance = ioModel.faces[bend].on.distance;
  const std::array<int, 2> ends{DetachEdges(ioModel, pinch, iRing, 0, iSecond), pinch};
  std::array<gp_Vec, 2> ways;
  std::array<Loop, 2> sides;
  for (const int k : {0, 1}) {
    ways[k] = ioModel.faces[iRing[k ? iSecond + 1 : 1].face].on.NormalNear(centre) * distance;
    ioModel.vertices[ends[k]].from = centre.Translated(ways[k]);
    const Wedge &from = iRing[k ? iSecond : 0], &to = iRing[k ? 0 : iSecond];
    if (from.face == to.face)
      for (int i = 0; ioModel.UseAt(from, i).edge != ioModel.UseAt(to, 0).edge; i++)
        sides[k].push_back(ioModel.UseAt(from, i));
  }
  Edge inner = ArcRound(centre, ways[0], iMiddle, std::abs(distance));
  inner.vertices = ends, inner.faces = {bend, iRing[iSecond].face};
  inner.origins = {ioModel.vertices[pinch].old};
  const Use along{int(ioModel.edges.size()), false}, back{along.edge, true};
  ioModel.edges.push_back(inner);
  const bool isLater = iRing[iSecond].leaves > iRing[0].leaves;
  InsertUse(ioModel, iRing[isLater ? iSecond : 0], isLater ? back : along);
  InsertUse(ioModel, iRing[isLater ? 0 : iSecond], isLater ? along : back);
  if (!sides[0].empty()) {  // faces have no seams: it needs one along its outer side, too
    Edge outer = ArcRound(centre, ways[0], iMiddle, iMiddle.Magnitude());
    for (const int k : {0, 1})
      outer.vertices[k] = VertexNear(ioModel, sides[k], centre.Translated(ways[k].Normalized() * iMiddle.Magnitude()));
    outer.origins = {ioModel.faces[bend].old};
    outer.smooth = true;
    HalveBend(ioModel, bend, outer, along);
  }
  // All faces touch each other at the ends of the inner edge: heights alone would let these slip along.
  for (const int end : ends) {
    const std::vector<Wedge> ring = ioModel.WedgesAt(end);
    ioModel.placed[end] = {CornerOf(ioModel, ring, 0, ring.size()), ioModel.vertices[end].from,
                           ioModel.vertices[end].from, 0};
  }
}

// False where the bend does not go all round, or others do not move with it.
bool OpenPinch(Model& ioModel, int iVertex) {
  std::set<int> bends, around;  // a bend may be cut lengthwise there
  int poles = 0;
  for (const Wedge& wedge : ioModel.WedgesAt(iVertex)) {
    const Use use = ioModel.UseAt(wedge, 0);
    if (!ioModel.edges[use.edge].pole) continue;
    if (!ioModel.faces[wedge.face].on.Pinched()) return false;
    ioModel.edges[use.edge].alive = false;
    bends.insert(wedge.face), poles++;
  }
  for (const int bend : bends)
    std::erase_if(ioModel.faces[bend].loops[0], [&](const Use& use) { return !ioModel.edges[use.edge].alive; });

  std::vector<Wedge> ring = ioModel.WedgesAt(iVertex);
  if (poles != 2 || !SortRound(ioModel, iVertex, ring)) return false;
  const auto isBend = [&](const Wedge& wedge) { return bends.count(wedge.face) > 0; };
  std::rotate(ring.begin(), std::ranges::find_if(ring, isBend), ring.end());
  const Carrier on = ioModel.faces[ring[0].face].on;
  for (const Wedge& wedge : ring) {
    if (wedge.face < 0 || ioModel.faces[wedge.face].on.distance != on.distance) return false;
    around.insert(wedge.face);
  }
  const int second = std::find_if(ring.begin() + 1, ring.end(), isBend) - ring.begin();
  if (around.size() + 2 != ring.size() + bends.size() || second < 2 || second + 2 > int(ring.size())) return false;

  const gp_Torus torus = *on.Pinched();
  const gp_Vec middle(torus.Location(), on.surface->Value(on.Middle().X(), 0));  // to the outermost line of the bend
  const double growth = on.Normal({on.Middle().X(), 0}) * middle > 0 ? on.distance : -on.distance;
  if (growth > 0) {
    const double height = std::sqrt(growth * (growth + 2 * torus.MinorRadius()));
    CrossAtPinch(ioModel, ring, second, gp_Vec(torus.Axis().Direction()) * height);
  } else {
    PartAtPinch(ioModel, ring, second, middle);
  }
  return true;
}

}  // namespace

// Four faces meet at such an edge. What grows becomes one there: those on both sides of each opening stay neighbours.
// What shrinks comes apart, and those on both sides of the matter do.
void PartBranches(Model& ioModel) {
  struct Side {
    double angle;  // round the edge, from the first one
    int face;
    Use* use;
  };
  std::vector<std::vector<Side>> sides(ioModel.edges.size());
  for (size_t f = 0; f < ioModel.faces.size(); f++)
    for (Loop& loop : ioModel.faces[f].loops)
      for (Use& use : loop) sides[use.edge].push_back({0, int(f), &use});
  for (size_t i = 0; i < sides.size(); i++) {
    std::vector<Side>& around = sides[i];
    const size_t count = around.size();
    if (count <= 2 || count % 2 || ioModel.edges[i].pole) continue;
    gp_Pnt place;
    gp_Vec along, first;
    ioModel.edges[i].guide->D1(0.5 * (ioModel.edges[i].first + ioModel.edges[i].last), place, along);
    for (Side& side : around) {
      const gp_Vec inward = ioModel.faces[side.face].on.NormalNear(place).Crossed(side.use->forward ? along : -along);
      if (&side == &around[0]) first = inward;
      side.angle = std::atan2(first.Crossed(inward) * along / along.Magnitude(), first * inward);
    }
    std::ranges::sort(around, {}, &Side::angle);
    const auto isAgainstNext = [&](size_t k) { return around[k].use->forward != around[(k + 1) % count].use->forward; };
    if (!std::ranges::all_of(std::views::iota(size_t(0), count), isAgainstNext))
      throw Standard_Failure("faces at an edge are turned against each other: nobody knows which belong together");
    int edge = int(i);  // the first pair keeps it
    for (size_t k = 0; k < count; k++) {
      if (!around[k].use->forward) continue;
      const bool grows = ioModel.faces[around[k].face].on.distance > 0;
      const Side& other = around[(k + (grows ? 1 : count - 1)) % count];
      if (edge < 0) edge = int(ioModel.edges.size()), ioModel.edges.push_back(ioModel.edges[i]);
      ioModel.edges[edge].faces = {around[k].face, other.face};
      around[k].use->edge = other.use->edge = edge;
      edge = -1;
    }
  }
}

void OpenPinches(Model& ioModel) {
  std::set<int> pinches;
  for (const Face& face : ioModel.faces)
    if (face.on.distance != 0 && face.on.Pinched())
      for (const Use& use : face.loops[0])
        if (ioModel.edges[use.edge].pole) pinches.insert(ioModel.End(use.edge, false));
  for (const int pinch : pinches) {
    Model opened = ioModel;
    if (OpenPinch(opened, pinch)) ioModel = std::move(opened);
  }
}

}  // namespace offsets
