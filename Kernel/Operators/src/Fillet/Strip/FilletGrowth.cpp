// Strips whose edges have radii of their own: where the ball grows and shrinks on its way.
#include <algorithm>
#include <cmath>

#include "Fillet/Strip/FilletWay.h"
#include "Maths/Exactness.h"

namespace fillets {
namespace {

constexpr double kLength = 4;       // of a change, in differences of both radii: its borders turn by half a right angle
constexpr double kLeastLength = 1;  // where there is less room, it would look like a step
constexpr double kMostShare = 0.25;  // of an edge, at either end: most of it keeps its own radius
constexpr double kPoint = 1e-6;      // mm: a ball that is as good as none, and still tells the arc between its faces

}  // namespace

void Way::ReadRadii(const StripPlan& plan) {
  if (!_chain.closed) _fades = plan.fades;
  if (Fades(false) || Fades(true)) {
    _lifts.assign(_chain.edges.size(), _lift);
    for (const bool atEnd : {false, true}) _endLifts[atEnd] = Fades(atEnd) ? std::copysign(kPoint, _lift) : _lift;
    return;
  }
  const auto isSame = [&](double radius) { return std::abs(radius - plan.radii.front()) < QORNoLength; };
  const bool hasEnds = !_chain.closed && plan.ends != std::array<double, 2>{};
  if (plan.radii.empty() || (std::ranges::all_of(plan.radii, isSame) && !hasEnds && plan.profiles.empty())) return;
  // The chain of a ring may begin elsewhere here.
  for (const TopoDS_Edge& edge : _chain.edges)
    for (size_t i = 0; i < plan.radii.size(); i++)
      if (plan.chain.edges[i].IsSame(edge)) {
        _lifts.push_back(std::copysign(plan.radii[i], _lift));
        if (!plan.profiles.empty()) _profiles.push_back(plan.profiles[i]);
      }
  _changesInLarger = plan.changesInLarger;
  for (const bool atEnd : {false, true})
    _endLifts[atEnd] = plan.ends[atEnd] > 0 ? std::copysign(plan.ends[atEnd], _lift)
                       : atEnd              ? _lifts.back()
                                            : _lifts.front();
}

// On both sides of a joint the ball is of one size, so that it finds the smooth edges there as always.
double Way::LiftAtJoint(size_t joint) const {
  if (!Changes()) return _lift;
  const size_t count = _lifts.size();
  if (!_profiles.empty())
    return std::copysign((joint < count ? _profiles[joint].front() : _profiles.back().back()).radius, _lift);
  if (!_chain.closed && (joint == 0 || joint == count)) return _endLifts[joint == count];
  const std::array<size_t, 2> edges{(joint + count - 1) % count, joint % count};
  const auto hasRoom = [&](int side) {
    const double length = _guide.GetJoint(edges[side] + 1) - _guide.GetJoint(edges[side]);
    return kMostShare * length >= kLeastLength * std::abs(_lifts[edges[0]] - _lifts[edges[1]]);
  };
  const int larger = std::abs(_lifts[edges[1]]) > std::abs(_lifts[edges[0]]), smaller = 1 - larger;
  const bool isInLarger = _changesInLarger || (!hasRoom(smaller) && hasRoom(larger));
  return _lifts[edges[isInLarger ? smaller : larger]];  // the other one has the change
}

// Each lies in one edge, between the line across at its joint and the part that has the edge's own radius.
void Way::FindChanges() {
  _changes.clear();
  for (size_t edge = 0; edge < _lifts.size(); edge++) {
    const double start = _guide.GetJoint(edge), end = _guide.GetJoint(edge + 1), middle = (start + end) / 2;
    double from = start, to = end;
    for (const Crossing& crossing : _crossings)
      for (const double lap : {-1., 0., 1.}) {  // a ring that begins behind a turn has its line across at its end
        const double place = crossing.place + lap * _guide.GetLength();
        if (place > from && place < middle) from = place;
        if (place < to && place > middle) to = place;
      }
    if (!_profiles.empty()) {
      FollowProfile(edge, from, to);
      continue;
    }
    for (const bool atEnd : {false, true}) {
      const double own = _lifts[edge], other = LiftAtJoint(edge + atEnd), step = std::abs(own - other);
      if (step < QORNoLength) continue;
      // At an open end the ball first passes the corner.
      const bool isOpen = !_chain.closed && edge + atEnd == (atEnd ? _lifts.size() : 0);
      if (isOpen && Fades(atEnd)) {
        const double length = _fades[atEnd].length;
        if (atEnd ? end - length < from || to < end : start + length > to || from > start)
          throw Refusal("the radius cannot change where the ball passes from face to face", {_chain.edges[edge]});
        const double bluntness = _fades[atEnd].bluntness;
        _changes.push_back(atEnd ? RadiusChange{end - length, end, {own, other}, bluntness}
                                 : RadiusChange{start, start + length, {other, own}, bluntness});
        continue;
      }
      const double corner = isOpen ? std::abs(other) : 0;
      // Where faces change far inside the edge, both changes share what is left between them.
      const double length = std::min({kLength * step, kMostShare * (end - start) - corner, (to - from) / 2 - corner});
      if (length < kLeastLength * step)
        throw Refusal("this edge is too short to pass from its radius to that of the next one", {_chain.edges[edge]});
      _changes.push_back(atEnd ? RadiusChange{to - corner - length, to - corner, {own, other}}
                               : RadiusChange{from + corner, from + corner + length, {other, own}});
    }
  }
}

// The lines across at the joints of an edge may lie a little inside it.
void Way::FollowProfile(size_t edge, double from, double to) {
  const std::vector<StripPlan::Knot>& knots = _profiles[edge];
  const auto placeOf = [&](size_t i) { return std::lerp(from, to, knots[i].at / knots.back().at); };
  const double length = knots.back().at;
  for (size_t i = 0; i + 1 < knots.size(); i++) {
    if (knots[i].radius == knots[i + 1].radius) continue;
    if (2 * (to - from) < length)
      throw Refusal("this edge is too short to pass from its radius to that of the next one", {_chain.edges[edge]});
    _changes.push_back({placeOf(i),
                        placeOf(i + 1),
                        {std::copysign(knots[i].radius, _lift), std::copysign(knots[i + 1].radius, _lift)}});
  }
}

// Lines across the strip where changes begin and end.
void Way::InsertChanges() {
  const double near = 1e-4 * _radius, length = _guide.GetLength();
  FindChanges();
  for (const RadiusChange& change : _changes)
    for (const double place : {change.from, change.to}) {
      const auto isHere = [&](const Crossing& one) {
        const double away = one.place - place;
        return std::abs(_chain.closed ? std::remainder(away, length) : away) < near;
      };
      if (std::ranges::any_of(_crossings, isHere) || (Fades(true) && place > length - near)) continue;
      const auto next = std::ranges::find_if(_crossings, [&](const Crossing& one) { return one.place > place; });
      const double inside = std::clamp((change.from + change.to) / 2, 0., length);
      size_t edge = _lifts.size() - 1;
      while (_guide.GetJoint(edge) > inside) edge--;
      const std::array<int, 2>& faces = _sides[edge];
      if ((next == _crossings.begin() ? _crossings.back() : *(next - 1)).after != faces)
        throw Refusal("the radius cannot change where the ball passes from face to face", {_chain.edges[edge]});
      const Section section = SectionOver(edge, place, BallBetween(faces, change.LiftAt(place)));
      _crossings.insert(next, Crossing{place, faces, section, {}, kRolls, false, 0, {}, {}, {}});
    }
}

void Way::ReadLift(Stretch& ioStretch) const {
  double middle = (ioStretch.from + ioStretch.to) / 2;
  const double lap = _chain.closed && middle > _guide.GetLength() ? _guide.GetLength() : 0;
  middle -= lap;
  const auto changeBy = [&](const RadiusChange& change) {
    ioStretch.change = change;
    ioStretch.change->from += lap, ioStretch.change->to += lap;
  };
  if (!_profiles.empty()) {
    ioStretch.lift = LiftAtJoint(0);
    for (const RadiusChange& change : _changes) {
      if (middle > change.from) ioStretch.lift = change.lift[middle > change.to];
      if (middle > change.from && middle < change.to) changeBy(change);
    }
    return;
  }
  size_t edge = _lifts.size() - 1;
  while (edge > 0 && _guide.GetJoint(edge) > middle) edge--;
  ioStretch.lift = _lifts[edge];
  for (const RadiusChange& change : _changes) {
    if (change.from < _guide.GetJoint(edge) - QORNoLength || change.to > _guide.GetJoint(edge + 1) + QORNoLength)
      continue;
    const bool isAtStart = change.lift[1] == _lifts[edge];
    if (middle > change.from && middle < change.to)
      changeBy(change), ioStretch.lift = change.lift[0];
    else if (isAtStart ? middle < change.from : middle > change.to)
      ioStretch.lift = change.lift[isAtStart ? 0 : 1];
  }
}

}  // namespace fillets
