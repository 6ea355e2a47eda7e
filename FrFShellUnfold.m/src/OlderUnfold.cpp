#include "OlderUnfold.h"

#include "Geometry/Factory.h"
#include "Geometry/Measure.h"
#include "QORTopFrFShellUnfoldImpl.h"
#include "ShellQueries.h"

/// Ruled shells are unrolled exactly …
inline constexpr short QORVUXVersionLevel_SwitchFreeFormToRuledUnfold = 9008;
/// … but not by these hot fixes …
inline constexpr short QORVUXVersionLevel_VUXR27SP5HF4 = 13900;
inline constexpr short QORVUXVersionLevel_VUXR27SP5HF10 = 13901;
inline constexpr short QORVUXVersionLevel_VUXR422FD03HF3 = 16901;
inline constexpr short QORVUXVersionLevel_VUXR422FD05HF10 = 16907;
/// … and not any more from here on.
inline constexpr short QORVUXVersionLevel_FrFUnfold_StopRuledUnfoldCall = 17000;
/// Faces with a side that shrinks to a point are laid flat like all others.
inline constexpr short QORVUXVersionLevel_UnfoldFrF_BetterFitting1 = 13014;

bool PrefersRuledUnfold(const QORSoftwareConfiguration* iConfiguration) {
  auto isBetween = [&](short first, short last) {
    return IsLevelOn(first, iConfiguration) && !IsLevelOn(short(last + 1), iConfiguration);
  };
  return isBetween(QORVUXVersionLevel_SwitchFreeFormToRuledUnfold,
                   QORVUXVersionLevel_FrFUnfold_StopRuledUnfoldCall - 1) &&
         !isBetween(QORVUXVersionLevel_VUXR27SP5HF4, QORVUXVersionLevel_VUXR27SP5HF10) &&
         !isBetween(QORVUXVersionLevel_VUXR422FD03HF3, QORVUXVersionLevel_VUXR422FD05HF10);
}

QORListPtrQORCell GetRefusedPointedFaces(QORBody* iShell, const QORSoftwareConfiguration* iConfiguration) {
  QORListPtrQORCell pointed;
  if (IsLevelOn(QORVUXVersionLevel_UnfoldFrF_BetterFitting1, iConfiguration)) return pointed;
  for (QORCell* face : GetFaces(iShell)) {
    QORSurLimits limits;
    face->CastToFace()->GetLimits(limits);
    const QORSurface* const surface = face->CastToFace()->GetSurface();
    if (surface && QORIsPointedSurface(surface, limits, iShell->GetFactory()->GetResolution()).IsPointed())
      pointed.Append(face);
  }
  return pointed;
}

/// Only without wishes that it does not know. Where it cannot do the shell either, today's way goes on.
bool QORTopFrFShellUnfoldImpl::RunRuledUnfoldIfPossible() {
  if (!PrefersRuledUnfold(GetSoftwareConfiguration()) || _ComputeMappingFunction || _hull || _EdgesToTear.Size() ||
      _CellsToFix.Size() || _WireConstraints._Wires.Size() || _NewPositionPlane)
    return false;
  _ResultBody = RunRuledUnfold();
  if (_ResultBody) SetResult(_ResultBody);
  return _ResultBody;
}

QORBody* QORTopFrFShellUnfoldImpl::RunRuledUnfold() {
  QORVUXJournalList journal(GetSoftwareConfiguration());
  const std::unique_ptr<QORTopRuledUnfold> unfold(
      QORCreateTopShellUnfold(GetFactory(), {GetSoftwareConfiguration(), &journal}, _InputBody, _InputShell, {}));
  const auto [vertex, edge, face] = GetLocation();
  if (edge) unfold->SetInitialLocation(vertex, edge, face);
  TakeUnfoldLocation();
  unfold->SetTargetLocation(_TargetPlane.get());
  if (QORTry([&] { unfold->Run(); })) return nullptr;
  _MappingFunction = unfold->GetMappingFunction();
  unfold->GetFacesInAssembleOrder(_InputFaces, _ResultFaces);
  if (GetReportJournal()) journal.Duplicate(GetReportJournal());
  return unfold->GetResult();
}
