// Sharp edges whose faces no longer meet after the move: the thin wall that a bore leaves beside it, or a crevice.
//
// The faces pass each other there, however far they go on. A bevel at the distance from the old edge closes the gap.
#include <algorithm>
#include <cmath>

#include "Base/OcctGuard.h"
#include "Offset/Model/OffsetRuled.h"

namespace offsets {

namespace {

constexpr double kLeastSum = 0.02;   // of both normals: with less there is no way out between them
constexpr double kLeastTurn = 0.02;  // between them: with less there is nothing to close
constexpr double kNarrow = -0.5;     // cosine of the angle between them, from which on corners shoot far out
constexpr double kReach = 2;         // how far a bevel goes on beyond its edge, as a share of the distance

}  // namespace

// Where matter grows round an edge, or a hollow does, the edge belongs to the result even if its faces part.
bool Model::IsParted(int iEdge, bool iMisses) const {
  const Edge& edge = edges[iEdge];
  if (!edge.alive || edge.pole || edge.opens || edge.smooth || edge.faces[1] < 0 || AreGuides(edge.faces)) return false;
  const Carrier &first = faces[edge.faces[0]].on, &second = faces[edge.faces[1]].on;
  if (first.distance == 0 || std::abs(first.distance - second.distance) > 1e-7) return false;
  // Planes always meet somewhere, in a sharp corner; those of a thin wedge too far off to belong to the shape.
  if (first.type == GeomAbs_Plane && second.type == GeomAbs_Plane &&
      (first.Normal({0, 0}) + second.Normal({0, 0})).Magnitude() >= kLeastSum)
    return false;
  bool forward = true;
  for (const Loop& loop : faces[edge.faces[0]].loops)
    for (const Use& use : loop)
      if (use.edge == iEdge) forward = use.forward;
  bool parted = false;
  for (const double share : {0.02, 0.5, 0.98}) {
    gp_Pnt place;
    gp_Vec along;
    edge.guide->D1(std::lerp(edge.first, edge.last, share), place, along);
    const gp_Vec normal = first.NormalNear(place), other = second.NormalNear(place);
    if (const auto cusp = CuspAt(iEdge, place)) {
      if (!cusp->parts) return false;
      parted = true;
      continue;
    }
    if ((normal + other).Magnitude() < kLeastSum || (normal - other).Magnitude() < kLeastTurn) return false;
    const gp_Vec inward = normal.Crossed(forward ? along : -along);
    if ((other * inward) * first.distance > 0) return false;
    parted |= (iMisses && normal * other < kNarrow) || MovePlace(iEdge, place) > kTight * _most;
  }
  return parted;
}

// The mean of both normals, where there is one.
gp_Vec Model::WayOut(int iEdge, const gp_Pnt& iPlace) const {
  const auto cusp = CuspAt(iEdge, iPlace);
  return cusp ? cusp->out : NormalOn(edges[iEdge], iPlace);
}

Handle(Geom_Surface) Model::BevelAbove(int iEdge) const {
  const auto up = [&](const gp_Pnt& place) { return WayOut(iEdge, place); };
  return RuledAlong(edges[iEdge], {up, faces[edges[iEdge].faces[0]].on.distance, kReach * _most, kReach * _most});
}

// A face with two edges stands in place of the old one. Its ends open where the corners there are split. Returns the
// new edge, which bounds the second face of the old one.
int Model::InsertAt(int iEdge, Face ioFace) {
  const int rank = faces.size(), added = edges.size(), second = edges[iEdge].faces[1];
  ioFace.bevel = true;
  ioFace.guide = faces[edges[iEdge].faces[0]].guide || faces[second].guide;
  ioFace.border = edges[iEdge].origins[0];
  edges.push_back(edges[iEdge]);
  for (Loop& loop : faces[second].loops)
    for (Use& use : loop)
      if (use.edge == iEdge) {
        use.edge = added;
        ioFace.loops = {{{iEdge, use.forward}, {added, !use.forward}}};
      }
  edges[iEdge].faces[1] = rank;
  edges[added].faces = {rank, second};
  faces.push_back(ioFace);
  return added;
}

void Model::AddBevel(int iEdge) {
  const Handle(Geom_Surface) surface = BevelAbove(iEdge);
  const gp_Pnt middle = edges[iEdge].guide->Value(0.5 * (edges[iEdge].first + edges[iEdge].last));
  Face face(Carrier(surface, 1));
  if (face.on.NormalNear(middle) * WayOut(iEdge, middle) < 0) face.on.side = -1;
  InsertAt(iEdge, face);
}

// Whether a face bends so soon beyond the edge that less than the distance is left of its radius: then it turns back
// before it comes to a bevel.
bool Model::CurlsAt(int iEdge, int iFace) const {
  constexpr double kStep = 0.01;  // of the distance
  constexpr double kHalf = 0.5;   // the radius
  const Edge& edge = edges[iEdge];
  const Carrier& on = faces[iFace].on;
  if (on.type == GeomAbs_Plane || on.distance == 0) return false;
  gp_Pnt place;
  gp_Vec along;
  edge.guide->D1(0.5 * (edge.first + edge.last), place, along);
  const gp_Vec normal = on.NormalNear(place);
  gp_Vec beyond = along.Crossed(normal);
  for (const Loop& loop : faces[iFace].loops)
    for (const Use& use : loop)
      if (use.edge == iEdge && !use.forward) beyond.Reverse();
  if (beyond.Magnitude() < 1e-12) return false;
  beyond = beyond.Normalized() * (kStep * _most);
  const gp_Vec turn = on.NormalNear(place.Translated(beyond)) - normal;
  return -(turn * beyond) * on.distance > kHalf * (beyond * beyond);
}

// Such faces go on straight beyond the edge, as far as the bevel that closes the gap: a rounding beside a wall keeps
// its upright end. False where that does not help all of these vertices.
bool Model::ProlongRounds(const std::set<int>& iMissed) {
  std::set<int> left = iMissed;
  for (const int i : FindParted(iMissed)) {
    const std::array<int, 2> sides = edges[i].faces;
    const bool curls[] = {CurlsAt(i, sides[0]), CurlsAt(i, sides[1])};
    if (curls[1]) edges[InsertAt(i, Face(WallAbove(sides[1], edges[i])))].smooth = true;
    if (curls[0]) {
      InsertAt(i, Face(WallAbove(sides[0], edges[i])));
      edges[i].smooth = true;
    }
    if (curls[0] || curls[1]) left.erase(End(i, false)), left.erase(End(i, true));
  }
  if (!left.empty()) return false;
  FindCusps();
  return true;
}

// The edges that need one, when these vertices miss their faces without.
std::set<int> Model::FindParted(const std::set<int>& iMissed) const {
  std::set<int> parted;
  for (int i = 0; i < int(edges.size()) && _steps.empty(); i++)
    if (IsParted(i, iMissed.count(End(i, false)) || iMissed.count(End(i, true)))) parted.insert(i);
  return parted;
}

// Returns the edge below each new face.
std::map<int, int> Model::AddBevels(const std::set<int>& iParted) {
  std::map<int, int> below;
  std::set<int> ends;
  for (const int edge : iParted) {
    below[faces.size()] = edge;
    AddBevel(edge);
    for (const bool last : {false, true}) ends.insert(End(edge, last));
  }
  for (const int end : ends)
    for (std::vector<int> open{end}; !open.empty();) {
      const int vertex = open.back(), before = vertices.size();
      open.pop_back();
      if (WedgesAt(vertex).size() < 4 || !SplitVertex(vertex, kTight * _most, true)) continue;
      // An edge of four faces takes all of them along to the new vertex, again and again.
      if (int(vertices.size()) > before && !WedgesAt(vertex).empty()) open.insert(open.end(), {vertex, before});
    }
  return below;
}

// Those that came of vertices which now miss their faces.
std::set<int> Model::FindMissed(const Model& iStart) const {
  const std::vector<int> missing = GetMissing();
  std::set<int> missed;
  for (int i = 0; i < int(iStart.vertices.size()); i++)
    if (std::ranges::count(missing, Root(i))) missed.insert(i);
  return missed;
}

void Model::Settle(bool iCollapse) {
  if (!_cusps.empty()) try {
      if (Model opened = *this; opened.OpenCrevices(iCollapse)) {
        *this = std::move(opened);
        return;
      }
    } catch (const Standard_Failure& failure) {  // their rounds just go
      QORPassOnMishap(failure);
    }
  SettleAsItIs(iCollapse);
}

// Where a rounded edge leaves a crevice beside a wall, and the move uses up the round, the tops on both sides would
// meet over the crevice and come too near to its bottom. It stays, between straight walls. False where that does not
// do.
bool Model::OpenCrevices(bool iCollapse) {
  std::set<int> ends;
  for (const int cusp : _cusps)
    for (const bool last : {false, true})
      if (edges[cusp].alive) ends.insert(End(cusp, last));
  if (!StraightenRounds(ends)) return false;
  AddBevels(FindParted(ends));
  SettleSharp(iCollapse);
  return GetMissing().empty();
}

// Sharp corners are what is wanted: bevels come only where those miss their faces.
void Model::SettleAsItIs(bool iCollapse) {
  Model start = *this;
  SettleSharp(iCollapse);
  if (GetMissing().empty()) return;
  try {
    if (Model straight = start; straight.StraightenRounds(FindMissed(start))) {
      const Model sharp = straight;
      straight.SettleSharp(iCollapse);
      if (straight.GetMissing().size() < GetMissing().size()) start = sharp, *this = std::move(straight);
    }
  } catch (const Standard_Failure& failure) {  // the rounds just go
    QORPassOnMishap(failure);
  }
  if (GetMissing().empty()) return;
  const std::set<int> missed = FindMissed(start);
  try {
    if (Model prolonged = start; prolonged.ProlongRounds(missed)) {
      prolonged.AddBevels(prolonged.FindParted(missed));
      prolonged.SettleSharp(iCollapse);
      if (prolonged.GetMissing().empty()) {
        *this = std::move(prolonged);
        return;
      }
    }
  } catch (const Standard_Failure& failure) {  // bevels alone may do
    QORPassOnMishap(failure);
  }
  try {
    AddHelpfulBevels(start, missed, iCollapse);
  } catch (const Standard_Failure& failure) {  // without them crossings may still tell
    QORPassOnMishap(failure);
  }
  try {
    AddShims();
  } catch (const Standard_Failure& failure) {  // the same
    QORPassOnMishap(failure);
  }
}

// Those that don't help go again.
void Model::AddHelpfulBevels(const Model& iStart, const std::set<int>& iMissed, bool iCollapse) {
  constexpr int kRounds = 3;
  const size_t missing = GetMissing().size();
  std::set<int> parted = iStart.FindParted(iMissed);
  for (int round = 0; round < kRounds && !parted.empty(); round++) {
    Model beveled = iStart;
    const std::map<int, int> below = beveled.AddBevels(parted);
    beveled.SettleSharp(iCollapse);
    const std::vector<int> left = beveled.GetMissing();
    std::set<int> useless;  // vertices
    for (const auto& [bevel, edge] : below)
      for (const Loop& loop : beveled.faces[bevel].loops)
        for (const Use& use : loop)
          if (std::ranges::count(left, beveled.Start(use)))
            for (const bool last : {false, true}) useless.insert(iStart.End(edge, last));
    if (useless.empty()) {
      if (left.size() < missing) *this = std::move(beveled);
      return;
    }
    // Neighbours share their corners.
    for (bool more = true; more;)
      more = std::erase_if(parted, [&](int edge) {
               const int ends[] = {iStart.End(edge, false), iStart.End(edge, true)};
               if (!useless.count(ends[0]) && !useless.count(ends[1])) return false;
               useless.insert(std::begin(ends), std::end(ends));
               return true;
             }) > 0;
  }
}

}  // namespace offsets
