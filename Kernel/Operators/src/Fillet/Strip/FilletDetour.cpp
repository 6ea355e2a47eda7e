// Faces that the ball leaves between two joints, and comes back to.
#include <TopoDS.hxx>
#include <algorithm>

#include "Base/OcctGuard.h"
#include "Fillet/Strip/FilletStripOver.h"
#include "Fillet/Strip/FilletWay.h"
#include "Maths/Exactness.h"

namespace fillets {

// Replaces the parts of stretches whose touch has run off its face by stretches that roll on what
// lies behind its border. TakeDetour finds where the ball leaves and comes back, Leave works out
// the lines across between both places, and PartAt puts them into _crossings and _stretches. Both
// lists grow meanwhile, so the size is read anew each time. A stretch is tried again after each
// success, as it has become shorter and may still leave on the other side or farther ahead.
void Way::FindDetours() {
  if (_chain.closed) BeginInside();
  for (size_t i = 0; i < _stretches.size(); i++)
    while (TakeDetour(i, 0) || TakeDetour(i, 1)) {
    }
}

// The stretch needs a patch here; callers test for that first.
bool Way::IsInside(const Stretch& stretch, size_t side, double place) const {
  return !_skin.IsOutside(Face(stretch.faces[side]), stretch.patch->At(place).touch[side].uv);
}

// Tries three places of each rolled stretch, away from its ends, where a touch may lie right on a
// border. With a radius of 10 and a length of 8 the margin is min(5, 2) = 2, so the places are 2,
// 4 and 6 from its start. A surface that cannot be evaluated counts as leaving.
bool Way::StaysInside() const {
  try {
    for (const Stretch& stretch : _stretches) {
      if (!stretch.patch || stretch.lean) continue;
      const double margin = std::min(_radius / 2, (stretch.to - stretch.from) / 4);
      for (const double place : {stretch.from + margin, (stretch.from + stretch.to) / 2, stretch.to - margin})
        if (!IsInside(stretch, 0, place) || !IsInside(stretch, 1, place)) return false;
    }
    return true;
  } catch (const Standard_Failure& failure) {
    QORPassOnMishap(failure);
  }
  return false;
}

// No detour may run over the start of a ring.
void Way::BeginInside() {
  // A ring can begin where both touches lie on their faces, or at a stretch that has no rolled
  // surface to ask.
  const auto begins = [&](const Stretch& stretch) {
    return stretch.turns != kRolls || !stretch.patch ||
           (IsInside(stretch, 0, stretch.from) && IsInside(stretch, 1, stretch.from));
  };
  const auto first = std::ranges::find_if(_stretches, begins);
  // Either the ring begins well already, or no stretch would do better and it stays as it is.
  if (first == _stretches.begin() || first == _stretches.end()) return;
  const long count = first - _stretches.begin();
  const double length = _guide.GetLength();
  // What lies before the new start goes to the end of the ring, one lap later, so that places
  // still rise. With a length of 100, a first stretch from 0 to 10 becomes one from 100 to 110.
  for (size_t i = 0; i < size_t(count); i++) {
    Crossing& crossing = _crossings[i];
    crossing.place += length, crossing.joint += length;
    for (Cut& cut : crossing.cuts) cut.place += length;
    Stretch& stretch = _stretches[i];
    stretch.from += length, stretch.to += length, stretch.startPlace += length;
  }
  // Crossing i lies at the start of stretch i, so both lists must turn by the same count.
  std::ranges::rotate(_crossings, _crossings.begin() + count);
  std::ranges::rotate(_stretches, first);
  // The stretches that moved have new places, so their surfaces are rolled again.
  for (size_t i = _stretches.size() - size_t(count); i < _stretches.size(); i++)
    if (_stretches[i].turns == kRolls) _stretches[i].patch.reset(), Roll(_stretches[i]);
}

// Whether a face comes towards the ball, which would have to cut through it.
bool Way::Blocks(int face, const gp_XY& near, const Section& section, size_t side) const {
  // The surface is taken beyond the borders of the face, as the foot of the old touch may lie
  // outside them.
  const Support& support = _around.Long(face);
  const gp_Pnt2d foot = skins::FootOf(section.touch[side].point, support.surface, gp_Pnt2d(near));
  return skins::PointAt(support.surface, foot).Distance(section.centre) < std::abs(_lift) + QORSamePlace;
}

// Where a ball touches a smooth edge at the border of a face that it rolls on.
bool Way::Meet(const RollingBall& ball, const Border& border, size_t side, Section& ioSection, double& ioPlace,
               double& ioAt) const {
  // Two unknowns, the place on the guide and the parameter on the edge, against the two
  // coordinates in which touch and border differ. Each try settles the ball from the section of
  // the try before.
  const auto gap = [&](double s, double t) {
    gp_Pnt point;
    gp_Dir along;
    _guide.At(s, point, along);
    if (!ball.Settle(point, along, ioSection)) throw Failure("a ball of this radius cannot roll on here");
    return ioSection.touch[side].uv - border.At(t);
  };
  if (!SolveTwo(gap, ioPlace, ioAt, 1e-4 * _radius, 1e-5 * (border.last - border.first))) return false;
  // The solver need not have tried its result last; this brings ioSection to the place that is
  // returned.
  gap(ioPlace, ioAt);
  return true;
}

// The border of faces that the ball leaves, from there to where it comes back: what lies behind, and the smooth edges
// there that it passes. A face goes on in the next one beyond an edge that the strip covers. Empty = there is no way.
std::vector<Way::Detour> Way::WalkBehind(const Passage& out, const Passage& back, const Section& leaving, size_t side,
                                         int face, const std::vector<TopoDS_Edge>& covered,
                                         std::vector<Seam>& oSeams) const {
  gp_Pnt chain, on;
  gp_Dir along;
  gp_Vec way;
  _guide.At(out.place, chain, along);
  BRepAdaptor_Curve(out.edge).D1(out.at, on, way);
  // The walk sets out towards the edge of the chain, across the guide: only that part of the
  // border lies under the strip. The share along the guide is taken away, as it says nothing about
  // this.
  const gp_Vec inwards(leaving.touch[side].point, chain);
  std::vector<Detour> detours{{side, face, {}, {}}};
  TopoDS_Edge edge = out.edge;
  double at = out.at;
  bool ahead = way.Dot(inwards - gp_Vec(along) * inwards.Dot(along)) > 0;
  constexpr size_t kMost = 12;
  while (oSeams.size() < kMost) {
    const int beyond = Beyond(_skin, edge, face);
    // The walk ends only if the ball comes back farther on in the direction of the walk. Going
    // ahead from 3, a return at 7 ends it, while one at 1 lies behind and the walk goes on to the
    // end of the edge.
    if (edge.IsSame(back.edge) && (back.at > at) == ahead) {
      detours.back().pieces.push_back({edge, beyond, {at, back.at}});
      return detours;
    }
    double first, last;
    BRep_Tool::Range(edge, first, last);
    detours.back().pieces.push_back({edge, beyond, {at, ahead ? last : first}});
    const TopoDS_Vertex vertex = ahead ? EndOf(edge) : StartOf(edge);
    std::vector<TopoDS_Edge> edges = _skin.EdgesAt(vertex);
    const auto isCovered = [&](const TopoDS_Edge& one) {
      return std::ranges::any_of(covered, [&](const TopoDS_Edge& other) { return other.IsSame(one); });
    };
    const auto joint = std::ranges::find_if(edges, isCovered);
    TopoDS_Edge gone;
    // The covered edge is taken out before the others are counted, and the walk changes to the
    // face beyond it, where another detour begins.
    if (joint != edges.end()) {
      gone = *joint;
      edges.erase(joint);
      face = Beyond(_skin, gone, face);
      detours.push_back({side, face, {}, {}});
    }
    const auto isNext = [&](const TopoDS_Edge& other) {
      return !other.IsSame(edge) && std::ranges::count(_skin.FacesOf(other), face) > 0;
    };
    const auto next = std::ranges::find_if(edges, isNext);
    // Besides a covered edge, just three may meet here: the one walked along, the next one of the
    // border, and the seam between the faces behind. Otherwise it is not clear on which face the
    // ball goes on.
    if (edges.size() != 3 || next == edges.end()) return {};
    const auto seam = std::ranges::find_if(
        edges, [&](const TopoDS_Edge& other) { return !other.IsSame(edge) && !other.IsSame(*next); });
    if (_skin.IsSharp(*next) || _skin.IsSharp(*seam)) return {};
    edge = TopoDS::Edge(next->Oriented(TopAbs_FORWARD));
    oSeams.push_back({TopoDS::Edge(seam->Oriented(TopAbs_FORWARD)), vertex, Beyond(_skin, edge, face), gone});
    ahead = StartOf(edge).IsSame(vertex);
    BRep_Tool::Range(edge, first, last);
    at = ahead ? first : last;
  }
  return {};
}

// The first one of a stretch on one side, if there is any. Meanwhile the ball may pass from face to face on its other
// side, and behind the border.
bool Way::TakeDetour(size_t number, size_t side) {
  // Only smooth edges count as passages. Stretches that do not roll, lean on an edge or have no
  // surface give none.
  const auto passagesOf = [&](const Stretch& stretch) {
    std::vector<Passage> found;
    if (stretch.turns == kRolls && !stretch.lean && stretch.patch)
      found = FindPassages(_skin, _chain, {{stretch.patch.get(), stretch.faces[side], stretch.from, stretch.to}},
                           int(side));
    std::erase_if(found, [&](const Passage& one) { return _skin.IsSharp(one.edge); });
    return found;
  };
  const std::vector<Passage> passages = passagesOf(_stretches[number]);
  // Whether the ball stays beside the same face, or passes to the next one where that edge ends before it.
  const auto goesOn = [&](const Crossing& crossing) {
    const auto isBeside = [&](const Cut& cut) { return size_t(cut.across) != side || Covers(cut); };
    return !crossing.cuts.empty() && std::ranges::all_of(crossing.cuts, isBeside);
  };
  for (size_t i = 0; i < passages.size(); i++) {
    const Passage& out = passages[i];
    size_t last = number;
    std::optional<Passage> back;
    if (i + 1 < passages.size()) back = passages[i + 1];
    // Whether the way back is known is asked before the number goes up, so that last stays at the
    // stretch where it was found.
    while (!back && ++last < _stretches.size() && _stretches[last].turns == kRolls && goesOn(_crossings[last])) {
      const std::vector<Passage> after = passagesOf(_stretches[last]);
      if (!after.empty()) back = after[0];
    }
    if (!back || _stretches[number].startPlace > out.place) continue;
    const double middle = last == number ? (out.place + back->place) / 2 : _stretches[number].to;
    // If the touch is inside between both passages, the first one leads back onto the face rather
    // than off it. For passages at 3 and 7 in one stretch this is asked at 5.
    if (IsInside(_stretches[number], side, middle)) continue;
    if (Leave(number, last, side, out, *back)) return true;
  }
  return false;
}

// Parts the stretches from one to another where the ball leaves a face and where it comes back. False = it cannot roll
// on what lies behind.
bool Way::Leave(size_t number, size_t last, size_t side, const Passage& out, const Passage& back) {
  // Up to the change of _detours near the end all work is done on local lists, so that returning
  // false leaves the strip as it was.
  const size_t other = 1 - side;
  const int face = _stretches[number].faces[side];
  const Section leaving = _stretches[number].patch->At(out.place);
  std::vector<Seam> seams;
  std::vector<TopoDS_Edge> covered;
  struct Gate {
    Cut cut;
    double place;
    int after;
  };
  std::vector<Gate> gates;  // on the other side
  for (size_t i = number + 1; i <= last; i++)
    for (const Cut& cut : _crossings[i].cuts)
      if (size_t(cut.across) == side)
        covered.push_back(cut.edge);
      else
        gates.push_back({cut, _crossings[i].place, _crossings[i].after[other]});
  std::vector<Detour> detours = WalkBehind(out, back, leaving, side, face, covered, seams);
  // Each covered edge has to part the walk once: with one of them there must be two detours.
  // Otherwise the walk went another way than the strip.
  if (detours.size() != covered.size() + 1) return false;
  const Detour::Piece& first = detours[0].pieces[0];
  const Border border(out.edge, Face(first.beyond));
  const double between = last == number ? (out.place + back.place) / 2 : _stretches[number].to;
  if (Blocks(first.beyond, border.At((first.at[0] + first.at[1]) / 2), _stretches[number].patch->At(between), side))
    return false;

  std::vector<Crossing> crossings;
  std::vector<std::pair<double, double>> moved;  // gates, which a detour on the other side may have made
  // The reference that it returns holds only until the next line across is added.
  const auto pass = [&](double place, const std::array<int, 2>& after, const Section& section) -> Crossing& {
    gp_Pnt point;
    gp_Dir along;
    _guide.At(place, point, along);
    const bool isBent = std::abs(gp_Vec(point, section.centre).Dot(along)) > 1e-6 * _radius;
    return crossings.emplace_back(Crossing{place, after, section, {}, kRolls, isBent, 0, {}, {}, {}});
  };
  Crossing& leaves = pass(out.place, _stretches[number].faces, leaving);
  // The touch is the same point, but from here on it is given in the coordinates of the face
  // beyond.
  leaves.after[side] = first.beyond, leaves.start.touch[side].uv = border.At(out.at);
  detours[0].places = {out.place};
  size_t seam = 0, gate = 0, part = 0;
  // Merges the seams behind with the gates on the other side, in the order in which the ball meets
  // them. Which faces it rolls on next depends on the last line across, so both candidates are
  // sought anew in each round.
  while (seam < seams.size() || gate < gates.size()) {
    const Crossing from = crossings.back();
    const RollingBall ball = BallBetween(from.after, _lift);
    // None where it passes the other one before, and cannot roll as far as this.
    const auto meet = [&](const TopoDS_Edge& edge, size_t on, double place, double at) -> std::optional<Crossing> {
      try {
        Crossing next = from;
        next.place = place, next.bent = false, next.start = Follow(_guide, ball, from.start, from.place, place);
        if (!Meet(ball, Border(edge, Face(from.after[on])), on, next.start, next.place, at)) return {};
        next.cuts = {{edge, {}, at, next.place, double(on)}}, next.covered.clear();
        return next;
      } catch (const Standard_Failure& failure) {
        QORPassOnMishap(failure);
      }
      return {};
    };
    std::optional<Crossing> behind, beside;
    if (seam < seams.size()) {
      const Seam& one = seams[seam];
      double start, end;
      BRep_Tool::Range(one.edge, start, end);
      const gp_Pnt corner = BRep_Tool::Pnt(one.vertex);
      double place = (from.place + back.place) / 2;
      // Looks for the place on the guide beside the corner, as a first guess. If the corner lies 3
      // ahead of the point at 20, the next try is at 23; the clamp keeps it between the last line
      // across and the way back.
      for (int i = 0; i < 5; i++) {
        gp_Pnt point;
        gp_Dir along;
        _guide.At(place, point, along);
        place = std::clamp(place + gp_Vec(point, corner).Dot(along), from.place, back.place);
      }
      behind = meet(one.edge, side, place, StartOf(one.edge).IsSame(one.vertex) ? start : end);
      if (behind) behind->cuts[0].vertex = one.vertex, behind->after[side] = one.beyond;
    }
    if (gate < gates.size()) {
      const Cut& cut = gates[gate].cut;
      // The ball now rolls on another face, so the gate has shifted a little; its old place is
      // only where the search begins.
      beside = meet(cut.edge, other, std::max(gates[gate].place, from.place), cut.at);
      if (beside) beside->cuts[0].vertex = cut.vertex, beside->after[other] = gates[gate].after;
    }
    if (!behind && !beside) return false;
    // Two that nearly coincide become one line across with two cuts, as no stretch fits between
    // them. For a radius of 10, places 5 and 5.0005 are less than 0.001 apart and are joined.
    const bool isBoth = behind && beside && std::abs(behind->place - beside->place) < 1e-4 * _radius;
    const bool isBehind = behind && (!beside || isBoth || behind->place < beside->place);
    Crossing next = isBehind ? *behind : *beside;
    if (isBoth) next.cuts.push_back(beside->cuts[0]), next.after[other] = beside->after[other];
    // Every line across must lie truly behind the last one and before the way back, or a stretch
    // would be empty or run backwards.
    if (next.place < from.place + 1e-5 * _radius || next.place > back.place - 1e-5 * _radius) return false;
    // The faces have changed at these edges, so the touches are read again from the same edges in
    // the coordinates of the new faces.
    for (Cut& cut : next.cuts) {
      const size_t on = size_t(cut.across);
      cut.place = next.place;
      next.start.touch[on].uv = Border(cut.edge, Face(next.after[on])).At(cut.at);
    }
    if (isBehind) {
      detours[part].places.push_back(next.place);
      if (!seams[seam].covered.IsNull())
        detours[++part].places = {next.place}, next.covered.push_back(seams[seam].covered);
      seam++;
    }
    crossings.push_back(next);
    if (!isBehind || isBoth) moved.emplace_back(gates[gate++].place, next.place);
  }
  pass(back.place, _stretches[last].faces, _stretches[last].patch->At(back.place));
  detours[part].places.push_back(back.place);
  // Detours found before may begin, end or pass a seam at a gate that has just moved. Their places
  // are copies of those of the lines across, so comparing them exactly finds them.
  for (Detour& detour : _detours)
    for (double& place : detour.places)
      if (const auto now = std::ranges::find(moved, place, &std::pair<double, double>::first); now != moved.end())
        place = now->second;
  _detours.insert(_detours.end(), detours.begin(), detours.end());
  PartAt(crossings, number, last);
  return true;
}

// Lines across take the place of those between two stretches. What is left of these keeps its surface.
void Way::PartAt(std::vector<Crossing>& crossings, size_t number, size_t last) {
  std::vector<Stretch> parts;
  for (size_t i = 0; i < crossings.size(); i++) {
    const Crossing& crossing = crossings[i];
    const double to = i + 1 < crossings.size() ? crossings[i + 1].place : _stretches[last].to;
    parts.push_back(
        {crossing.after, crossing.place, to, crossing.start, crossing.place, _lift, kRolls, nullptr, nullptr});
  }
  // Within one stretch both its remains need the surface, hence the copy; otherwise that of the
  // last stretch is taken over before the stretch is erased.
  parts.back().patch =
      last == number ? std::make_unique<Patch>(_stretches[number].patch->Copied()) : std::move(_stretches[last].patch);
  _stretches[number].to = crossings.front().place;
  const auto replace = [&](auto& list, auto& by) {
    const auto at = list.erase(list.begin() + long(number) + 1, list.begin() + long(last) + 1);
    list.insert(at, std::make_move_iterator(by.begin()), std::make_move_iterator(by.end()));
  };
  const size_t count = crossings.size();
  replace(_crossings, crossings);
  replace(_stretches, parts);
  // The last new stretch has its surface already and is left out. With three lines across after
  // stretch 4, stretches 5 and 6 are rolled and 7 is not.
  for (size_t i = number + 1; i < number + count; i++) Roll(_stretches[i]);
}

}  // namespace fillets
