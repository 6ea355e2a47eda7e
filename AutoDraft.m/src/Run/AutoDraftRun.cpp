#include <algorithm>
#include <cmath>
#include <memory>

#include "DraftLevels.h"
#include "Geometry/Factory.h"
#include "Geometry/Surfaces.h"
#include "Maths/Tolerance.h"
#include "Operators/Assemble.h"
#include "Operators/Simplify.h"
#include "QORAutoDraftMessages.h"
#include "QORTopAutoDraftImpl.h"
#include "Run/DraftPreview.h"
#include "Run/HalfDraft.h"
#include "Topology/Journal.h"
#include "Topology/Objects.h"
#include "Topology/Places.h"
#include "Walls/PartingCut.h"
#include "Walls/SolidFaces.h"

namespace {

constexpr char kSide[] = "they are the sides of steps beside inclined walls";
constexpr char kHangs[] =
    "they hang from faces on which others stand, and land on nothing; a parting surface would catch them";

constexpr char kUndercut[] = "they are undercut, so that the mold cannot leave them";

/// Faces below which the mold would have to come out upwards: those over the parting, or over other parts of the solid.
QORListPtrQORFace FindUndercuts(QORBody* iSolid, const MoldHalves& iHalves, const QORMathDirection& iPulling,
                                double iDegrees) {
  const double resolution = iSolid->GetFactory()->GetResolution();
  QORBody* const below = iHalves.made.empty() ? iSolid : iHalves.made.back();
  std::vector<std::pair<QORFace*, double>> over;  // the parting or the next face below
  for (QORFace* face : SolidFaces(iSolid, iPulling, iDegrees).GetFacingDown()) {
    QORSurParam inside;
    QORMathPoint place;
    if (face->GetInnerParam(inside) < 0) continue;
    face->GetSurface()->EvalPoint(inside, place);
    std::vector<double> heights = HeightsOver(below, place, iPulling);
    const double itself = below == iSolid ? 10 * resolution : -10 * resolution;
    std::erase_if(heights, [&](double height) { return height < itself; });
    if (!heights.empty()) over.push_back({face, *std::min_element(heights.begin(), heights.end())});
  }
  // A part that hovers over its parting ends where it ends.
  double least = 0;
  if (below != iSolid && !iHalves.lower && !over.empty())
    least = std::min_element(over.begin(), over.end(), [](const auto& a, const auto& b) {
              return a.second < b.second;
            })->second;
  QORListPtrQORFace undercuts;
  for (const auto& [face, height] : over)
    if (height > least + 10 * resolution) undercuts.Append(face);
  return undercuts;
}

}  // namespace

QORTopAutoDraftImpl::~QORTopAutoDraftImpl() {
  for (QORAutoBaseScan* scan : previewScans) delete scan;
}

void QORTopAutoDraftImpl::CheckInputs() const {
  const QORSoftwareConfiguration* const configuration = GetTopData().GetSoftwareConfiguration();
  QORListPtrQORDomain domains;
  QORVUXCheck(settings.body)->GetDomains(domains);
  bool isSolid = domains.Size() > 0, hasVoids = false;
  for (QORDomain* domain : domains) {
    isSolid &= domain->GetDimension() == 3 && domain->GetNbCells() == 1;
    hasVoids |= isSolid && domain->GetCell(1)->GetNbDomains() > 1;
  }
  if (!isSolid) Fail(QORDraftInputNoSolid);
  if (!(settings.pulling.Norm() > 0) || !std::isfinite(settings.pulling.Norm())) Fail(QORDraftNoDirection);
  if (settings.parting) CheckParting(settings, GetFactory(), configuration);
  const double tolerance = QORGetDefaultTolerance().GetSmallLength();
  if (!(settings.angle >= GetFactory()->GetResolution() - tolerance && settings.angle <= 15 + tolerance))
    Fail(QORDraftAngleNotSupported);
  const bool countsVoids = !DraftReaches(QORVUXVersionLevel_AutoDraft_R19SP1, configuration);
  if (!settings.parting && (domains.Size() > 1 || (hasVoids && countsVoids))) Fail(QORDraftSeveralSolids);
}

void QORTopAutoDraftImpl::CheckKeepFaces(const QORListPtrQORFace& iKept, const SolidFaces& iFaces) const {
  QORListPtrQORFace elsewhere, leaving;
  for (QORFace* face : settings.keepFaces)
    if (!settings.body->Contains(face)) elsewhere.Append(face);
  if (elsewhere.Size()) Fail(QORDraftKeepFaceElsewhere, elsewhere);
  for (QORFace* face : iKept)
    if (iFaces.GetMoldability(face) & (QORPartlyMoldable | QORMoldable)) leaving.Append(face);
  if (leaving.Size()) Fail(QORDraftKeepFaceUnsupported, leaving);
}

void QORTopAutoDraftImpl::WarnOfWhatStays(const SolidFaces& iFaces) {
  if (iFaces.GetVoids().Size()) Warn(QORDraftVoidsKept, iFaces.GetVoids());
  if (iFaces.GetDrafted().Size()) Warn(QORDraftExists, iFaces.GetDrafted());
}

namespace {

/// Half of a part and what of it is to be drafted, seen from where it leaves its mold.
struct Looked {
  SolidFaces faces;
  QORListPtrQORFace kept, hanging;
  Reasons reasons;
};

Looked LookAt(QORBody* iHalf, const DraftSettings& iSettings, QORVUXJournalList& iJournal) {
  Looked half{{iHalf, iSettings.pulling, iSettings.angle}, ImagesOf(iSettings.keepFaces, iJournal, iHalf), {}, {}};
  if (iSettings.parting) return half;
  half.hanging = half.faces.FindHanging();
  if (half.hanging.Size()) half.reasons[kHangs] = half.hanging;
  for (QORFace* wall : half.hanging) {
    QORListPtrQORFace beside;
    wall->GetNeighbours(iHalf, beside);
    for (QORFace* face : beside)
      if (half.faces.FacesDown(face)) half.reasons[kHangs].AppendUnique(face);
  }
  return half;
}

[[noreturn]] void FailWithReasons(const Reasons& iReasons, QORGeoFactory* iFactory) {
  if (iReasons.empty()) QORFail(QORDraftNothingToDo, iFactory);
  QORListPtrQORVUXDiagnosis messages;
  for (const auto& [why, walls] : iReasons) {
    messages.Append(QORCreateDiagnosis(QORDraftFacesLeft, iFactory, walls));
    messages[messages.Size()]->SetRequestParameter(1, why.c_str());
  }
  QORFail(QORDraftNothingCreated, messages);
}

}  // namespace

/// What the draft would do, on both sides of the parting if the caller wants that, as lines.
void QORTopAutoDraftImpl::Preview(const MoldHalves& iHalves, QORVUXJournalList& iJournal, Bodies& ioBodies) {
  for (QORAutoBaseScan* scan : previewScans) delete scan;
  previewScans.RemoveAll();
  for (const int kind : {NeutralLine, ReflectLine, LandingLine})
    previewScans.Append(new QORAutoBaseScan(QORAutoBaseScan::ScanType(kind)));
  QORSoftwareConfiguration* const configuration = GetTopData().GetSoftwareConfiguration();
  bool hasWork = false, isDrafted = false;
  Reasons reasons;
  for (QORBody* half : {iHalves.upper, ShowsBothSides() ? iHalves.lower : nullptr}) {
    if (!half) continue;
    DraftSettings side = settings;
    if (half == iHalves.lower) side.pulling = -side.pulling;
    const Looked looked = LookAt(half, side, iJournal);
    if (!settings.bothSides) CheckKeepFaces(looked.kept, looked.faces);
    WarnOfWhatStays(looked.faces);
    hasWork |= looked.faces.GetWalls().Size() || looked.faces.GetPartlyMoldable().Size();
    QORVUXJournalList journal(configuration);
    const DraftedHalf drafted =
        DraftHalf(side, {half, looked.faces, looked.kept, looked.hanging}, configuration, journal, ioBodies);
    reasons.insert(looked.reasons.begin(), looked.reasons.end());
    reasons.insert(drafted.left.begin(), drafted.left.end());
    if (!drafted.body) continue;
    isDrafted = true;
    QORListPtrQORFace inclined = SolidFaces(drafted.body, side.pulling, side.angle).GetDrafted();
    inclined.Remove(ImagesOf(looked.faces.GetDrafted(), journal, drafted.body));
    ScanDraft(drafted.body, inclined, side.adds ? side.pulling : -side.pulling, previewScans);
  }
  if (!hasWork) Fail(QORDraftNothingToDo);
  if (!isDrafted && DraftReaches(QORVUXVersionLevel_AutoDraft_PreviewError, configuration))
    FailWithReasons(reasons, GetFactory());
  SetResult(GetFactory()->CreateBody());
  if (attachesCheckData) AttachCheckData();
}

int QORTopAutoDraftImpl::RunOperator() {
  RemoveAllWarning();  // of a run before
  CheckInputs();
  QORGeoFactory* const factory = GetFactory();
  QORSoftwareConfiguration* const configuration = GetTopData().GetSoftwareConfiguration();
  const QORMathDirection pulling(settings.pulling);
  Bodies bodies;
  QORVUXJournalList journal(configuration);
  const QORTopData data(configuration, &journal);

  // Faces on one surface are one face: else four of them would have to meet in a corner.
  QORTopSimplify simplify(factory, data, settings.body);
  simplify.Run();
  QORBody* const solid = bodies.Keep(simplify.GetResult());
  MoldHalves halves{solid, nullptr, {}};
  if (settings.parting) halves = CutAtParting(settings, solid, data);
  bodies.Keep(halves.upper), bodies.Keep(halves.lower);
  for (QORBody* body : halves.made) bodies.Keep(body);
  if (ShowsBothSides() && !(halves.upper && halves.lower)) Fail(QORDraftPartingBeside, settings.parting->GetFaces());
  if (!halves.upper) Fail(QORDraftNothingToDo);
  if (settings.previewOnly) return Preview(halves, journal, bodies), 0;

  const Looked half = LookAt(halves.upper, settings, journal);
  const SolidFaces& faces = half.faces;
  if (!settings.bothSides) CheckKeepFaces(half.kept, faces);
  if (!faces.GetWalls().Size() && !faces.GetPartlyMoldable().Size()) Fail(QORDraftNothingToDo);
  if (settings.bothSides) Fail(QORDraftNothingCreated);  // the draft of both sides exists as a preview only
  WarnOfWhatStays(faces);

  const DraftedHalf drafted =
      DraftHalf(settings, {halves.upper, faces, half.kept, half.hanging}, configuration, journal, bodies);
  QORBody* result = drafted.body;
  Reasons reasons = half.reasons;
  for (const auto& [why, left] : drafted.left) reasons[why].Append(left);
  if (!result) FailWithReasons(reasons, factory);

  QORListPtrQORFace sides = SolidFaces(result, pulling, settings.angle).GetWalls();
  sides.Remove(ImagesOf(half.kept, journal, result));
  for (const auto& [why, left] : reasons) sides.Remove(ImagesOf(left, journal, result));
  if (sides.Size()) reasons[kSide] = sides;

  if (halves.lower) {
    const std::unique_ptr<QORTopOperator> unite(QORPGMCreateDynBoolean(factory, data, 1, result, halves.lower));
    QORTry([&] { unite->Run(); });
    if (!bodies.Keep(unite->GetResult())) Fail(QORDraftNotClosed);
    QORTopSimplify merge(factory, data, unite->GetResult());
    merge.Run();
    result = bodies.Keep(merge.GetResult());
  }
  QORListPtrQORFace undercuts = FindUndercuts(result, halves, pulling, settings.angle);
  for (const auto& [why, left] : reasons) undercuts.Remove(ImagesOf(left, journal, result));
  if (undercuts.Size()) reasons[kUndercut] = undercuts;
  for (const auto& [why, left] : reasons) {
    const QORListPtrQORFace images = ImagesOf(left, journal, result);
    QORVUXDiagnosis* const message = QORCreateDiagnosis(QORDraftFacesLeft, factory, images);
    message->SetRequestParameter(1, why.c_str());
    AppendWarning(message);
    message->Release();
  }
  for (QORBody* body : halves.made) {  // nobody knows these cells, unless they are those of the parting
    QORListPtrQORCell cells;
    body->GetCells(-1, cells);
    QORListPtrQORGeometry unknown;
    for (QORCell* cell : cells)
      if (!settings.parting->Contains(cell)) unknown.Append(cell);
    journal.ForgetObjects(unknown);
  }
  journal.Tass();
  if (GetJournal()) journal.Duplicate(GetJournal());
  SetResult(bodies.Release(result));
  if (attachesCheckData) AttachCheckData();
  return 0;
}
