// Faces that the ball leaves between two joints, and comes back to.
#include <algorithm>

#include "Base/OcctGuard.h"
#include "Fillet/FilletStripOver.h"
#include "Fillet/FilletWay.h"

namespace fillets {

void Way::FindDetours() {
  for (size_t i = 0; i < _stretches.size(); i++)
    while (TakeDetour(i, 0) || TakeDetour(i, 1)) {
    }
  for (size_t i = 0; i + (_chain.closed ? 0 : 1) < _stretches.size(); i++)
    if (TakeDetourOverJoint(i, 0) || TakeDetourOverJoint(i, 1)) i++;
}

// One that begins in a stretch and ends in the next: meanwhile the ball passes from face to face on its other side.
bool Way::TakeDetourOverJoint(size_t number, size_t side) {
  const size_t next = (number + 1) % _stretches.size(), other = 1 - side;
  const auto passagesOf = [&](const Stretch& stretch) {
    if (stretch.turns != kRolls || stretch.lean || !stretch.patch) return std::vector<Passage>();
    return FindPassages(_skin, _chain, {{stretch.patch.get(), stretch.faces[side], stretch.from, stretch.to}},
                        int(side));
  };
  const int face = _stretches[number].faces[side];
  if (next == number || _stretches[next].faces[side] != face || _crossings[next].cuts.size() != 1) return false;
  const std::vector<Passage> before = passagesOf(_stretches[number]), after = passagesOf(_stretches[next]);
  if (before.empty() || after.empty()) return false;
  const Passage &out = before.back(), &back = after.front();
  const double end = _stretches[number].to, round = end - _crossings[next].place;
  const Section middle = _stretches[number].patch->At(end);
  if (!out.edge.IsSame(back.edge) || _skin.IsSharp(out.edge) || !_skin.IsOutside(Face(face), middle.touch[side].uv))
    return false;
  const int beyond = Beyond(_skin, out.edge, face);
  const Border border(out.edge, Face(beyond));
  if (Blocks(beyond, border.At((out.at + back.at) / 2), middle, side)) return false;

  Crossing leaves{
      out.place, _stretches[number].faces, _stretches[number].patch->At(out.place), {}, kRolls, false, 0, {}, {}, {}};
  leaves.after[side] = beyond, leaves.start.touch[side].uv = border.At(out.at);
  Crossing returns{
      back.place, _stretches[next].faces, _stretches[next].patch->At(back.place), {}, kRolls, false, 0, {}, {}, {}};
  Crossing& joint = _crossings[next];
  Cut& gate = joint.cuts[0];
  const RollingBall ball = BallBetween(leaves.after);
  Section section = Follow(_guide, ball, leaves.start, out.place, end);
  double place = end;
  if (!Meet(ball, Border(gate.edge, Face(leaves.after[other])), other, section, place, gate.at)) return false;
  joint.place = gate.place = place - round;
  joint.after[side] = beyond;
  section.touch[other].uv = Border(gate.edge, Face(joint.after[other])).At(gate.at);
  joint.start = section;
  _stretches[number].to = out.place;
  Stretch& last = _stretches[next];
  Stretch ahead{leaves.after, out.place, place, leaves.start, out.place, kRolls, nullptr, nullptr};
  Stretch beside{returns.after, back.place, last.to, returns.start, back.place, kRolls, nullptr, nullptr};
  last.faces = joint.after, last.from = last.startPlace = joint.place, last.start = joint.start, last.to = back.place;
  _detours.push_back({side, face, {{out.edge, beyond, {out.at, back.at}}}, {out.place, back.place}});
  _crossings.insert(_crossings.begin() + long(next) + 1, returns);
  _stretches.insert(_stretches.begin() + long(next) + 1, std::move(beside));
  const size_t at = next == 0 ? number + 2 : number + 1;
  _crossings.insert(_crossings.begin() + long(at), leaves);
  _stretches.insert(_stretches.begin() + long(at), std::move(ahead));
  for (Stretch& stretch : _stretches)
    if (stretch.turns == kRolls) stretch.patch.reset(), Roll(stretch);
  return true;
}

// Whether a face comes towards the ball, which would have to cut through it.
bool Way::Blocks(int face, const gp_XY& near, const Section& section, size_t side) const {
  const Support& support = _around.Long(face);
  const gp_Pnt2d foot = skins::FootOf(section.touch[side].point, support.surface, gp_Pnt2d(near));
  return skins::PointAt(support.surface, foot).Distance(section.centre) < std::abs(_lift) + 1e-7;
}

// Where a ball touches a smooth edge at the border of a face that it rolls on.
bool Way::Meet(const RollingBall& ball, const Border& border, size_t side, Section& ioSection, double& ioPlace,
               double& ioAt) const {
  const auto gap = [&](double s, double t) {
    gp_Pnt point;
    gp_Dir along;
    _guide.At(s, point, along);
    if (!ball.Settle(point, along, ioSection)) throw Standard_Failure("a ball of this radius cannot roll on here");
    return ioSection.touch[side].uv - border.At(t);
  };
  if (!SolveTwo(gap, ioPlace, ioAt, 1e-4 * _radius, 1e-5 * (border.last - border.first))) return false;
  gap(ioPlace, ioAt);
  return true;
}

// The first one of a stretch on one side, if there is any: it is parted there.
bool Way::TakeDetour(size_t number, size_t side) {
  const Stretch& stretch = _stretches[number];
  if (stretch.turns != kRolls || stretch.lean || !stretch.patch) return false;
  const Patch& patch = *stretch.patch;
  const int face = stretch.faces[side];
  std::vector<Passage> passages = FindPassages(_skin, _chain, {{&patch, face, stretch.from, stretch.to}}, int(side));
  std::erase_if(passages, [&](const Passage& one) { return _skin.IsSharp(one.edge); });
  for (size_t i = 0; i + 1 < passages.size(); i++) {
    const Passage &out = passages[i], &back = passages[i + 1];
    const Section middle = patch.At((out.place + back.place) / 2);
    const Touch& touch = middle.touch[side];
    if (stretch.startPlace > out.place || !_skin.IsOutside(Face(face), touch.uv)) continue;
    // A round rim has a seam, which may lie under the strip, too.
    Detour detour{side, face, {}, {out.place}};
    TopoDS_Vertex joint;
    if (!out.edge.IsSame(back.edge)) {
      double least = 1e300;
      for (const TopoDS_Vertex& vertex : {StartOf(out.edge), EndOf(out.edge)}) {
        const double distance = BRep_Tool::Pnt(vertex).Distance(touch.point);
        if ((vertex.IsSame(StartOf(back.edge)) || vertex.IsSame(EndOf(back.edge))) && distance < least)
          least = distance, joint = vertex;
      }
      if (joint.IsNull()) continue;
    }
    const auto endOf = [&](const TopoDS_Edge& edge) {
      double first, last;
      BRep_Tool::Range(edge, first, last);
      return StartOf(edge).IsSame(joint) ? first : last;
    };
    const int beyond = Beyond(_skin, out.edge, face);
    const Border border(out.edge, Face(beyond));
    if (Blocks(beyond, border.At(joint.IsNull() ? (out.at + back.at) / 2 : endOf(out.edge)), middle, side)) continue;

    std::vector<Crossing> crossings;
    const auto pass = [&](double place, int next, const Section& section, const gp_XY& uv, std::vector<Cut> cuts) {
      Crossing crossing{place, stretch.faces, section, cuts, kRolls, false, 0, {}, {}, {}};
      crossing.after[side] = next;
      crossing.start.touch[side].uv = uv;
      crossings.push_back(crossing);
    };
    pass(out.place, beyond, patch.At(out.place), border.At(out.at), {});
    if (joint.IsNull()) {
      detour.pieces = {{out.edge, beyond, {out.at, back.at}}};
    } else {
      const int last = Beyond(_skin, back.edge, face);
      const Fan fan = FanAt(_skin, joint, beyond, out.edge, last);
      if (!fan.whole || fan.edges.size() != 1 || _skin.IsSharp(fan.edges[0])) continue;
      const TopoDS_Edge seam = fan.edges[0];
      const RollingBall ball = BallBetween(crossings[0].after);
      double place = (out.place + back.place) / 2, at = endOf(seam);
      Section section = Follow(_guide, ball, crossings[0].start, out.place, place);
      if (!Meet(ball, Border(seam, Face(beyond)), side, section, place, at)) continue;
      pass(place, last, section, Border(seam, Face(last)).At(at), {{seam, joint, at, place, double(side)}});
      detour.pieces = {{out.edge, beyond, {out.at, endOf(out.edge)}}, {back.edge, last, {endOf(back.edge), back.at}}};
      detour.places.push_back(place);
    }
    const Section end = patch.At(back.place);
    pass(back.place, face, end, end.touch[side].uv, {});
    detour.places.push_back(back.place);
    std::vector<Stretch> parts;
    for (size_t k = 0; k < crossings.size(); k++) {
      const Crossing& crossing = crossings[k];
      const double to = k + 1 < crossings.size() ? crossings[k + 1].place : stretch.to;
      parts.push_back({crossing.after, crossing.place, to, crossing.start, crossing.place, kRolls, nullptr, nullptr});
    }
    _stretches[number].to = out.place;
    _crossings.insert(_crossings.begin() + long(number) + 1, crossings.begin(), crossings.end());
    _stretches.insert(_stretches.begin() + long(number) + 1, std::make_move_iterator(parts.begin()),
                      std::make_move_iterator(parts.end()));
    for (size_t k = number; k <= number + crossings.size(); k++) {
      _stretches[k].patch.reset();
      Roll(_stretches[k]);
    }
    _detours.push_back(detour);
    return true;
  }
  return false;
}

}  // namespace fillets
