#include "Zones/SubSubSector.h"

#include <algorithm>
#include <cmath>

#include "Maths/Tolerance.h"

using Piece = QORAutoDraftHardZoneSubSubSector;

static constexpr double kSpare = 1.25;  // surfaces go on that much farther than they must, or they would only touch

void ConeEnvelope::Append(const ConeEnvelope& iOther) {
  const auto append = [](auto& all, const auto& more) { all.insert(all.end(), more.begin(), more.end()); };
  append(orders.ends, iOther.orders.ends), append(orders.cones, iOther.orders.cones);
  append(orders.skins, iOther.orders.skins), append(orders.fills, iOther.orders.fills);
  for (QORFace* wall : iOther.hanging) hanging.AppendUnique(wall);
}

void Piece::AppendRibbonFaces(QORListPtrQORFace& ioWalls) const {
  for (const QORAutoDraftPolyLineSupportEdge* stretch : _stretches) ioWalls.AppendUnique(stretch->wall);
}

bool Piece::HasOwnFaces() const {
  // A reflect surface is the same whether its wall turns or hangs.
  return std::ranges::any_of(_ends, [&](const End& end) {
    return end.keepsCone || end.kind == ReflectReflect || (end.kind == ReflectNeutral && !IsReflect());
  });
}

// ------------------------------------------------------------------ where one surface ends

double QORAutoDraftCutRibbon::WidthToMeet(const Place& iOther) const {
  constexpr double kMostTurn = 2.9;  // between walls at 14° the edge goes out eight widths
  const double turn = std::min(kMostTurn, _slope.Along(_end.normal).GetAngleTo(_slope.Along(iOther.normal)));
  const double apart = (_slope.up ^ (iOther.point - _end.point)).Norm();
  return kSpare * (std::max(1., std::tan(turn / 2)) + apart / (_length * std::sin(_slope.angle)));
}

/// Their lower ends are arcs round the centres of their lines. Between hollow walls these shrink, and may part.
bool QORAutoDraftCutRibbon::MeetsDownTo(const Place& iOther) const {
  const double width = _length * std::sin(_slope.angle);
  QORMathVector centres[2];
  double radii[2];
  for (const int i : {0, 1}) {
    const Place& place = i ? iOther : _end;
    const double least = 1e-5 / width, radius = 1 / (std::abs(place.curvature) < least ? least : place.curvature);
    centres[i] = (_slope.Along(place.normal) ^ _slope.pulling) * radius;
    radii[i] = std::abs(radius + width);
    if (radius < 0 && radius + width >= 0) return true;  // a hollow that closes by itself: no cone would help
  }
  const double apart = (centres[1] - centres[0]).Norm();
  return apart <= radii[0] + radii[1] && apart >= std::abs(radii[0] - radii[1]);
}

// ------------------------------------------------------------------ building blocks

void Piece::BuildFillFace(const Place& iOne, const Place& iOther, ConeEnvelope& ioEnvelope) const {
  const bool isHigher = (iOne.point - iOther.point) * _slope->up > 0;
  ioEnvelope.orders.fills.push_back({(isHigher ? iOne : iOther).point, (isHigher ? iOther : iOne).point});
}

void Piece::BuildSkinPiece(const Place& iNeutral, const Place& iReflect, ConeEnvelope& ioEnvelope) const {
  const bool isAhead = iNeutral.tangent * (iReflect.point - iNeutral.point) > 0;
  ioEnvelope.orders.skins.push_back({iNeutral.point, isAhead ? iNeutral.tangent : -iNeutral.tangent,
                                     CutsAt(GetEnd(1), ioEnvelope).FindFirstCrossing(iNeutral, iReflect)});
}

void Piece::ExtendReflectSurfaces(std::initializer_list<const Place*> iReflect, const Place& iOne, const Place& iOther,
                                  ConeEnvelope& ioEnvelope) const {
  QORAutoDraftHardZoneSubSectorUtilities cuts = CutsAt(GetEnd(1), ioEnvelope);
  for (const Place* place : iReflect) cuts.CutPathAtCrossing(*place, cuts.FindFirstCrossing(iOne, iOther), true);
}

// ------------------------------------------------------------------ junctions

/// A cone that a sharp edge can replace is not made at all. So also at a tip, where the edge of the round goes on
/// outside of the cone.
void Piece::ComputeRevolutionBody(End& ioOwn, const Place& iOther, ConeEnvelope& ioEnvelope) const {
  QORAutoDraftHardZoneSubSectorUtilities cuts = CutsAt(ioOwn, ioEnvelope);
  const bool isAlone = ioOwn.kind == Gap;
  ioOwn.keepsCone = !isAlone && !cuts.SelectWire(*ioOwn.place, iOther);
  if (ioOwn.keepsCone)
    return ioEnvelope.orders.cones.push_back({ioOwn.place->point, {ioOwn.place->normal, iOther.normal}});
  const double width = cuts.FindFirstCrossing(*ioOwn.place, iOther);
  cuts.CutPathAtCrossing(*ioOwn.place, width, isAlone);
  if (!isAlone) cuts.CutPathAtCrossing(iOther, width);
}

/// The neutral line has been given up at its critical point. Below that the round overhangs the wall as far as the
/// plane that goes on from there.
void Piece::BuildReflectNeutralJunction(const Piece& iNext, ConeEnvelope& ioEnvelope) const {
  const Place &own = *GetEnd(1).place, &other = *iNext.GetEnd(-1).place;
  const Place &reflect = IsReflect() ? own : other, &neutral = IsReflect() ? other : own;
  BuildSkinPiece(neutral, reflect, ioEnvelope);
  BuildFillFace(neutral, reflect, ioEnvelope);
  ExtendReflectSurfaces({&reflect}, neutral, reflect, ioEnvelope);
}

void Piece::BuildReflectReflectJunction(const Piece& iNext, ConeEnvelope& ioEnvelope) const {
  const Place &own = *GetEnd(1).place, &other = *iNext.GetEnd(-1).place;
  BuildFillFace(own, other, ioEnvelope);
  ExtendReflectSurfaces({&own, &other}, own, other, ioEnvelope);
}

// ------------------------------------------------------------------ passes

void Piece::CloseGaps(ConeEnvelope& ioEnvelope) {
  for (End& end : _ends)
    if (end.kind == Gap) ComputeRevolutionBody(end, *end.gap, ioEnvelope);
}

void Piece::JoinWithNext(Piece& ioNext, ConeEnvelope& ioEnvelope) {
  End &own = GetEnd(1), &other = ioNext.GetEnd(-1);
  switch (own.kind) {
    case Convex:
    case Tip:
      ComputeRevolutionBody(own, *other.place, ioEnvelope);
      other.keepsCone = own.keepsCone;
      break;
    case ReflectNeutral:
      BuildReflectNeutralJunction(ioNext, ioEnvelope);
      break;
    case ReflectReflect:
      BuildReflectReflectJunction(ioNext, ioEnvelope);
      break;
    case Flat:
      for (const End* end : {&own, &other}) CutsAt(*end, ioEnvelope).CutPathAtCrossing(*end->place, 0);
      break;
    default:
      break;
  }
}

/// They cross within their own lengths, however sharp the corner is.
void Piece::ConcaveMerge(const Piece& iNext, ConeEnvelope& ioEnvelope) const {
  if (GetEnd(1).kind != Concave) return;
  for (const End* end : {&GetEnd(1), &iNext.GetEnd(-1)})
    CutsAt(*end, ioEnvelope).CutPathAtCrossing(*end->place, kSpare);
}
