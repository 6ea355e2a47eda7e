// All kinds of faces that take part in a draft. Who adds one adds a line to kKinds, and writes what it names: a field
// of Role (Read/DraftRoles.h), what sets it (Read/DraftRead.h), the surface (DraftSurfaces.h) and, if need be, where
// that ends (DraftBorders.h). Only faces that change are asked: walls of a chain that turns, and what goes along with
// them (Roles::Changes). So what finds a kind sets `chain` or `wall` of its Role.
#include <functional>
#include <ranges>

#include "Draft/DraftModel.h"
#include "Draft/Read/DraftRead.h"

namespace drafts {

/// What goes on in another kind as well counts as the later one. So each kind is found after those that it builds on,
/// in this order.
struct Borders::FaceKind {
  const char* name;
  bool (*isOne)(const Roles& iIn, const Role& iRole);  // of faces that change
  std::function<void(Reader&)> find;                   // none: with the line before
  std::function<Sheet(Borders&, int iFace)> lay;       // its surface in a try
  /// Where it ends at a face that it touches; none: as BorderOfTouching says.
  std::function<std::optional<MovedBorder>(const Borders&, int iEdge, int iFace, int iOther)> end = {};
  bool needsChains = false;  // to be found, it must be known which walls turn together
};

const Borders::FaceKind Borders::kKinds[] = {
    {"wall", [](auto&, auto& role) { return role.chain >= 0; }, &Reader::FindWalls, &Borders::InclinedFree},
    {"ring", [](auto&, auto& role) { return role.chain >= 0 && role.form == Role::Ring; }, {}, &Borders::InclinedRing},
    {"plane wall",
     [](auto&, auto& role) { return role.chain >= 0 && role.form == Role::Plane; },
     {},
     &Borders::InclinedPlane},
    {"round above or below a wall", [](auto&, auto& role) { return role.wall >= 0; }, &Reader::FindRounds,
     &Borders::MovedRound, &Borders::EndOfRound},
    {"the same as a spline", [](auto&, auto& role) { return role.border >= 0; }, &Reader::FindFreeRounds,
     &Borders::MovedFree, &Borders::EndOfRound},
    {"chamfer above or below a wall", [](auto&, auto& role) { return role.wall >= 0 && role.radius == 0; },
     &Reader::FindChamfers, &Borders::MovedChamfer},
    {"round between plane walls that lean", [](auto&, auto& role) { return role.between[0] >= 0; },
     &Reader::FindLeaningRounds, &Borders::LeaningRound, &Borders::EndOfLeaningRound},
    {"ball in a corner", [](auto&, auto& role) { return role.isBall; }, &Reader::FindBalls, &Borders::MovedBall,
     &Borders::EndOfBall},
    {"wall that hangs from a curve", [](auto&, auto& role) { return role.line >= 0; }, &Reader::FindOwnLines,
     &Borders::InclinedAlong, &Borders::EndOfLeaningRound, true},
    {"wall that goes on behind another one", [](auto& in, auto& role) { return in.IsTurned(role.above); },
     &Reader::FindLeans, &Borders::SurfaceAbove, &Borders::EndOfLeaningRound, true},
    {"round that is rolled anew", [](auto&, auto& role) { return role.isRolled; }, &Reader::FindRolling,
     &Borders::Rolled, &Borders::EndOfRolled, true},
    {"ball that three faces hold", [](auto&, auto& role) { return role.holders[0] >= 0; }, &Reader::FindHeldBalls,
     &Borders::MovedBall, &Borders::EndOfRolled, true},
    {"chamfer that is laid anew",
     [](auto&, auto& role) { return role.isBevel; },
     &Reader::FindBevels,
     &Borders::Bevelled,
     {},
     true},
};

Roles Borders::Read(const TopoDS_Shape& iSolid, const Terms& iTerms) {
  Reader reader(iSolid, iTerms);
  for (const bool areChained : {false, true}) {
    if (areChained) reader.FindChains();
    for (const FaceKind& kind : kKinds)
      if (kind.find && kind.needsChains == areChained) kind.find(reader);
  }
  reader.FindManners();
  return reader;
}

Model::Model(const TopoDS_Shape& iSolid, const Terms& iTerms) : Placing(Read(iSolid, iTerms)) {}

/// Null for what stays.
const Borders::FaceKind* Borders::KindOf(int iFace) const {
  if (!Changes(iFace)) return nullptr;
  for (const FaceKind& kind : std::views::reverse(kKinds))
    if (kind.isOne(*this, _roles[iFace])) return &kind;
  return nullptr;
}

Sheet Borders::SurfaceOf(int iFace) { return KindOf(iFace)->lay(*this, iFace); }

/// The later kind of both faces tells first.
std::optional<MovedBorder> Borders::EndOfKind(int iEdge) const {
  auto [one, other] = FacesAt(iEdge);
  if (KindOf(other) > KindOf(one)) std::swap(one, other);
  for (int side = 0; side < 2; side++, std::swap(one, other))
    if (const FaceKind* const kind = KindOf(one); kind && kind->end)
      if (const std::optional<MovedBorder> border = kind->end(*this, iEdge, one, other)) return border;
  return {};
}

}  // namespace drafts
