// Chamfers between a wall and any other face: they keep their widths and lie between the inclined wall and that face.
#include "Draft/DraftMemory.h"
#include "Draft/DraftSurfaces.h"
#include "Maths/Exactness.h"

namespace drafts {

Sheet Surfaces::Bevelled(int iFace) const {
  constexpr int kAlong = 40;
  const Role& role = _roles[iFace];
  const Carrier& one = solid.faces[role.sides[0]].on;
  const Carrier& other = solid.faces[role.sides[1]].on;
  const offsets::Edge& rim = solid.edges[role.rim];
  const double width = std::abs(role.widths[0]) + std::abs(role.widths[1]);
  gp_Pnt middle;
  gp_Vec way;
  rim.guide->D1(0.5 * (rim.first + rim.last), middle, way);
  const gp_Pnt corner = CornerBehind(*_old[role.sides[0]], *_old[role.sides[1]], middle, way);
  const double shift = ShiftAt(role.wall, HeightOf(corner));
  if (_terms.isCut ? shift > 0 : shift < 0) return _old[iFace];  // beyond the neutral line nothing moves
  // A level border stays at its height. With its very width it would sink a little, as its wall leans, and leave a step
  // of less than a micrometre beside what ended at the same height.
  constexpr double kSameWidth = 0.01;
  const bool isLevel = std::abs(HeightOf(rim.guide->Value(rim.first)) - role.level) < QORSamePlace &&
                       std::abs(HeightOf(rim.guide->Value(rim.last)) - role.level) < QORSamePlace;
  const auto stayLevel = [&](gp_Pnt& ioFoot, const gp_Vec& iAcross) {
    const double by = (role.level - HeightOf(ioFoot)) / (iAcross * _up);
    if (std::abs(by) < kSameWidth * std::abs(role.widths[0])) ioFoot.Translate(iAcross * by);
  };
  const auto feetAt = [&](double place) {
    gp_Pnt start;
    gp_Vec along;
    GoAlong(*rim.guide, place, start, along);
    start.Translate(GuessShift(std::array{iFace}, start));
    const gp_Pnt corner = CornerBehind(one, other, start, along);
    std::array<gp_Pnt, 2> feet;
    for (const int side : {0, 1}) {
      const Carrier& on = side ? other : one;
      const gp_Vec across = along.Crossed(on.NormalNear(corner)).Normalized();
      feet[side] = corner.Translated(across * role.widths[side]);
      if (!side && isLevel) stayLevel(feet[side], across);
      gp_Vec normal;
      const double height = Probe(on)(feet[side], normal);
      feet[side].Translate(normal * -height);
    }
    return feet;
  };
  const gp_Vec outward = Outward(iFace, MiddleOf(solid.faces[iFace].old));
  if (one.type == GeomAbs_Plane && other.type == GeomAbs_Plane) {
    const auto [low, high] = feetAt(0.5 * (rim.first + rim.last));
    const gp_Vec normal = gp_Vec(low, high).Crossed(one.Normal({0, 0}).Crossed(other.Normal({0, 0})));
    return PlaneAt(low, normal * outward > 0 ? normal : -normal);
  }
  Mark mark;
  mark << one << other << *_old[iFace] << shift << GuessShift(std::array{iFace}, middle).XYZ();
  mark << role.widths[0] << role.widths[1] << solid.distance;
  const auto [least, most] = RangeAlong(iFace, role.rim);
  mark.Add(*rim.guide, least, most);
  if (const KnownRound* const known = Recall<KnownRound>(mark)) return known->sheet;
  // Beyond its ends and sides it goes on: corners may lie there.
  const double speed = std::max(rim.guide->DN(0.5 * (rim.first + rim.last), 1).Magnitude(), QORNoLength);
  const double more = std::min(0.1 * (rim.last - rim.first), (width + solid.distance) / speed);
  const double half = 0.5 * (rim.first + rim.last), turn = rim.guide->IsPeriodic() ? 0.49 * rim.guide->Period() : 1e100;
  const double start = std::max(least - more, half - turn), end = std::min(most + more, half + turn);
  std::vector<gp_Pnt> low, high;
  std::vector<double> places;
  for (int i = 0; i <= kAlong; i++) {
    const auto [first, last] = feetAt(std::lerp(start, end, double(i) / kAlong));
    const gp_Vec across(first, last);
    low.push_back(first.Translated(across * -0.5)), high.push_back(last.Translated(across * 0.5));
    places.push_back(i ? places.back() + low[i - 1].Distance(low[i]) + high[i - 1].Distance(high[i]) : 0);
  }
  const auto sheet = std::make_shared<Carrier>(Ruled(low, high, places, 2 * width), 1);
  if (sheet->NormalNear(low[kAlong / 2]) * outward <= 0) sheet->side = -1;
  Keep(mark, KnownRound{sheet, {}, {}});
  return sheet;
}

}  // namespace drafts
