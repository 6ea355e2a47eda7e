// The topology from which a try starts.
#include <Geom_Line.hxx>
#include <algorithm>
#include <cmath>
#include <utility>

#include "Draft/DraftSurfaces.h"
#include "Maths/Tolerance.h"
#include "Offset/Model/OffsetTopology.h"
#include "Offset/Read/OffsetSteps.h"

namespace drafts {

void Surfaces::StartRolling() {
  for (Chain& chain : chains)
    if (chain.creases && StandsOnNeutral(chain.walls[0]) == (chain.level < chain.crease)) chain.level = chain.crease;
  for (size_t f = 0, count = solid.faces.size(); f < count; f++)
    if (IsTurned(int(f)) && ChainAt(int(f)).creases) CutAtCrease(int(f));
  for (size_t f = 0; f < solid.faces.size(); f++) {
    if (!_rolling[f]) continue;
    const Chain& chain = chains[_rolling[f]->chain >= 0 ? _rolling[f]->chain : _roles[_rolling[f]->wall].chain];
    if (!(_rolling[f]->isBevel ? chain.bevels : chain.rolls) || !chain.drafted) continue;
    const bool stays = _roles[f].stays;  // what was left since the reading is left for good
    _roles[f] = *_rolling[f], _roles[f].stays = stays;
  }
}

/// What of a plane wall goes on beyond its crease, between the rounds there, stays as it is: a face of its own.
void Surfaces::CutAtCrease(int iWall) {
  constexpr double kAside = 1e-5;
  if (_old[iWall]->type != GeomAbs_Plane) return;
  const double side = StandsOnNeutral(iWall) ? -1 : 1, level = ChainAt(iWall).level;
  const auto above = [&](const gp_Pnt& place) { return (HeightOf(place) - level) * side; };
  for (bool isDone = false; !isDone;) {
    isDone = true;
    offsets::Loop& loop = solid.faces[iWall].loops[0];
    const auto isAt = [&](const offsets::Use& use) {
      return std::abs(above(solid.vertices[Start(use)].from)) < kAside;
    };
    for (size_t k = 0; k < loop.size() && isDone; k++) {
      if (!isAt(loop[k]) || above(MiddleOf(loop[k].edge)) < kAside) continue;
      std::rotate(loop.begin(), loop.begin() + std::ptrdiff_t(k), loop.end());
      const auto end = std::find_if(loop.begin() + 1, loop.end(), isAt);
      if (end == loop.end()) return;
      offsets::Edge cut;
      cut.vertices = {Start(loop[0]), Start(*end)};
      const gp_Pnt from = solid.vertices[cut.vertices[0]].from, to = solid.vertices[cut.vertices[1]].from;
      if (from.Distance(to) < kAside) return;
      cut.guide = new Geom_Line(from, gp_Dir(gp_Vec(from, to)));
      cut.last = from.Distance(to);
      cut.origins = {solid.faces[iWall].old};
      const int added = int(solid.edges.size()), beyond = int(solid.faces.size());
      cut.faces = {iWall, beyond};
      offsets::Face ear = solid.faces[iWall];
      ear.loops = {offsets::Loop(loop.begin(), end)};
      for (const offsets::Use& use : ear.loops[0]) std::ranges::replace(solid.edges[use.edge].faces, iWall, beyond);
      ear.loops[0].push_back({added, false});
      ear.shrunk = true;
      loop.erase(loop.begin(), end);
      loop.insert(loop.begin(), {added, true});
      solid.edges.push_back(cut), solid.faces.push_back(ear);
      _old.push_back(_old[iWall]), _roles.emplace_back(), _rolling.emplace_back();
      isDone = false;
    }
  }
  FindStars();
}

/// What goes round a tab becomes a part of the outer border of its riser again.
void Surfaces::JoinRim(const Division& iDivision, int iRiser) {
  std::vector<offsets::Loop>& loops = solid.faces[iRiser].loops;
  const auto findIn = [](offsets::Loop& loop, int edge) {
    return std::ranges::find_if(loop, [&](const offsets::Use& use) { return use.edge == edge; });
  };
  const auto rim =
      std::ranges::find_if(loops, [&](offsets::Loop& loop) { return findIn(loop, iDivision.side) != loop.end(); });
  const auto border =
      std::ranges::find_if(loops, [&](offsets::Loop& loop) { return findIn(loop, iDivision.rising) != loop.end(); });
  if (rim == loops.end() || border == loops.end() || rim == border) return;
  std::ranges::rotate(*rim, findIn(*rim, iDivision.side) + 1);
  const auto rising = findIn(*border, iDivision.rising);
  const bool comesDown = End(rising->edge, rising->forward) == iDivision.corner;
  border->insert(comesDown ? rising + 1 : rising, rim->begin(), rim->end());
  loops.erase(rim);
}

/// Undoes a division: the wall is one face again, with a corner more where its border was cut.
void Surfaces::Rejoin(const Division& iDivision) {
  offsets::Edge &rising = solid.edges[iDivision.rising], &side = solid.edges[iDivision.side];
  const int riser = RiserOf(iDivision), upper = Across(iDivision.rising, riser);
  const bool endsThere = End(iDivision.rising, true) == Root(iDivision.high);
  const double length = side.last - side.first;
  rising.vertices[endsThere] = iDivision.corner;
  (endsThere ? rising.last : rising.first) += endsThere ? -length : length;
  if (iDivision.step < 0) JoinRim(iDivision, riser);
  for (const int face : {riser, iDivision.step < 0 ? riser : Across(iDivision.step, riser)})
    for (offsets::Loop& loop : solid.faces[face].loops)
      std::erase_if(loop, [&](const offsets::Use& use) {
        return use.edge == iDivision.step || (face == riser && use.edge == iDivision.side);
      });
  for (offsets::Loop& loop : solid.faces[upper].loops)
    for (size_t k = 0; k < loop.size(); k++) {
      if (loop[k].edge != iDivision.rising) continue;
      const bool comesDown = loop[k].forward == endsThere;
      loop.insert(loop.begin() + std::ptrdiff_t(k) + comesDown, {iDivision.side, comesDown});
      break;
    }
  std::ranges::replace(side.faces, riser, upper);
  side.smooth = true;
  if (iDivision.step >= 0) solid.edges[iDivision.step].alive = false;
  solid.vertices[iDivision.low].same = iDivision.high;
  if (Merge(iDivision.side))
    solid.vertices[iDivision.high].from = solid.vertices[iDivision.high].to = iDivision.landing;
}

/// Where the higher one of both walls stays the lower one has nothing to end on. Nor has one of two that cross below a
/// bend.
void Surfaces::RejoinAtRest() {
  std::vector<char> isAtRest(_divided.size());
  for (bool again = true; std::exchange(again, false);) {
    const auto leave = [&](int wall) {
      if (IsTurned(wall)) Leave(wall), again = true;
    };
    for (size_t i = 0; i < _divided.size(); i++) {
      const int riser = RiserOf(_divided[i]);
      if (IsTurned(Across(_divided[i].rising, riser))) continue;
      isAtRest[i] = true;
      leave(Across(_divided[i].side, riser));
    }
    for (const int edge : _parts) {
      const auto [one, other] = solid.edges[edge].faces;
      if (IsTurned(one) != IsTurned(other)) leave(IsTurned(one) ? one : other);
    }
  }
  bool isDone = true;
  for (size_t i = _divided.size(); i-- > 0;)  // the last one first, as it was made in what others had left
    if (isAtRest[i]) Rejoin(_divided[i]), isDone = false;
  const auto isOfPart = [&](int edge) { return solid.edges[edge].origins[0].ShapeType() == TopAbs_EDGE; };
  for (const int edge : _parts)
    if (!IsTurned(solid.edges[edge].faces[0]) && !isOfPart(edge)) Merge(edge), isDone = false;
  if (!isDone) stacks = true, FindStars();
}

void Surfaces::Drop(const std::set<int>& iEdges) {
  for (const int edge : iEdges)
    if (solid.edges[edge].alive) offsets::Contract(solid, edge);
  FindStars();
}

/// Both sides get a border of their own, and a side between them is added at the end. On the neutral line they still
/// meet.
void Surfaces::Open(const std::set<int>& iEdges) {
  std::set<int> ends;
  ShiftPastRounds();
  for (const int edge : iEdges) {
    if (!solid.edges[edge].alive || solid.edges[edge].faces[1] < 0) continue;
    offsets::OpenStep(solid, edge);
    for (const bool last : {false, true}) ends.insert(End(edge, last));
  }
  for (const int vertex : ends) {
    double least = 1e100;
    const double height = HeightOf(solid.vertices[vertex].from);
    for (const int face : _stars[vertex].faces) {
      solid.faces[face].on.distance = ShiftOf(face, height);  // tells which side of the step is the higher one
      if (IsTurned(face) && ChainAt(face).shift == 0) least = std::min(least, std::abs(ShiftAt(face, height)));
    }
    if (least > QORResolution) offsets::SplitAtSteps(solid, vertex);
  }
  for (offsets::Face& face : solid.faces) face.on.distance = 0;
  solid.distance = std::max(solid.distance, 1e-3 * _size);
  if (!ends.empty()) FindStars();
}

}  // namespace drafts
