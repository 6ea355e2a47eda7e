#include "Middle/Tally.h"

#include <TopExp.hxx>
#include <algorithm>

#include "Ground/CutSoundness.h"
#include "Ground/ShapeGroups.h"
#include "Middle/Mend/Overshoot.h"
#include "Middle/Mend/Slits.h"
#include "Middle/Pieces/SheetCuts.h"

namespace middles {

const Flaws& Found::GetFlaws(const walls::Pairing& iPairing) const {
  if (!_flaws || _flawsOf != census.skin)
    _flaws = std::make_shared<const Flaws>(iPairing, shape, census), _flawsOf = census.skin;
  return *_flaws;
}

bool Accepts(const walls::Pairing& iPairing, const Found& iNext, const Found& iBefore, const Terms& iTerms) {
  const Census &next = iNext.census, &before = iBefore.census;
  const double won = next.GetWorth() - before.GetWorth(), lost = before.covered - next.covered;
  if (won <= iTerms.won || lost > std::max(iTerms.lost, won * iTerms.forWon) ||
      next.pieces - before.pieces > iTerms.more)
    return false;
  if (iTerms.fault && iTerms.fault(iPairing, iNext) >= iTerms.stays * iTerms.fault(iPairing, iBefore) - iTerms.goes)
    return false;
  if (iTerms.flaws == Terms::Ignored || iBefore.shape.IsNull()) return true;
  return iNext.GetFlaws(iPairing).AreWorth(iBefore.GetFlaws(iPairing), iTerms.flaws == Terms::ForWon ? -lost : 0,
                                           iTerms.flaws == Terms::NotMoreButSteps);
}

void Tally::NoteMoved(const BuiltSide& iBuilt) {
  for (const auto& [face, image] : iBuilt.moved.faces) _moved.Add(image);
}

bool Tally::IsMovedWhole(const Found& iFound) const {
  for (int i = 1; i <= iFound.census.faces.Extent(); i++)
    if (!_moved.Contains(iFound.census.faces(i))) return false;
  return true;
}

Found Tally::Cut(const QORShapes& iSheets) const {
  return Counted(cutting::Together(CutByEachOther(_pairing, iSheets, _options.progress())));
}

Found Tally::WithoutSlits(const Found& iFound) const {
  for (const auto& [before, closed] : _closed)
    if (before.IsEqual(iFound.shape)) return closed.shape.IsEqual(before) ? iFound : closed;
  Found best = iFound;
  for (bool isAny = true; isAny;) {  // beside the corners of a block others may find place
    isAny = false;
    for (const auto close : {WithSlitsClosed, WithPartsOfSlitsClosed}) {
      if (best.census.inside <= 0) break;
      const TopoDS_Shape closed = close(_pairing, best.shape, UsualThicknessOf(_pairing), *_meshed);
      if (closed.IsNull()) continue;
      Found next = Counted(closed);
      if (Accepts(_pairing, next, best, {.won = 0}) && cutting::FindUnsound(next.shape, {}).empty())
        best = std::move(next), isAny = _pairing.explained < kWallsCount;
    }
  }
  _closed.emplace_back(iFound.shape, best);
  return best;
}

Found Tally::Counted(const TopoDS_Shape& iShape) const {
  if (iShape.IsNull()) return {{}, {_pairing, {}}, {}};
  QORShapes faces = DividedAlongInner(cutting::CellsOf(iShape, TopAbs_FACE), FuzzOf(_pairing));
  cutting::Orient(faces);
  const TopoDS_Shape shells = cutting::Assembled(faces);
  Census census(_pairing, shells, _meshed, _isFlat);
  _countedFaces += census.faces.Extent();
  return {shells, std::move(census), {}};
}

std::optional<Found> Tally::AsIs(const TopoDS_Shape& iShape) const {
  if (iShape.IsNull() || !cutting::FindUnsound(iShape, {}).empty()) return {};
  return Found{iShape, {_pairing, iShape, _meshed}, {}};
}

Found Tally::Sound(Found iFound) const {
  if (iFound.shape.IsNull() || IsMovedWhole(iFound)) return iFound;
  const QORShapes unsound = cutting::FindUnsound(iFound.shape, {});
  if (unsound.empty()) return iFound;
  QORShapes faces = cutting::CellsOf(iFound.shape, TopAbs_FACE);
  std::erase_if(faces, [&](const TopoDS_Shape& face) {
    return std::ranges::any_of(unsound, [&](const TopoDS_Shape& other) { return other.IsSame(face); });
  });
  return Counted(cutting::Together(faces));
}

Found Tally::Trimmed(Found iFound) const {
  constexpr double kCore = 0.2, kAtBends = 0.3;
  Found trimmed = TrimmedBy(iFound, kCore);
  if (iFound.census.IsWhole() && !trimmed.census.IsWhole())
    return iFound;  // half a tube beside its arm sees no other side
  Found next = TrimmedBy(trimmed, kAtBends);
  return Accepts(_pairing, next, trimmed, {.won = -kSameShare, .lost = kSameShare}) ? next : trimmed;
}

Found Tally::TrimmedBy(Found iFound, double iCore) const {
  const TopoDS_Shape trimmed = WithoutOvershoot(_pairing, iFound.census, iCore);
  const int count = int(cutting::CellsOf(trimmed, TopAbs_FACE).size());
  return count == iFound.census.faces.Extent() ? iFound : Counted(trimmed);
}

}  // namespace middles
