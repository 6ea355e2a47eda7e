#include <algorithm>
#include <cmath>
#include <memory>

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
  QORListPtrQORDomain domains;
  QORVUXCheck(settings.body)->GetDomains(domains);
  bool isSolid = domains.Size() > 0;
  for (QORDomain* domain : domains) isSolid &= domain->GetDimension() == 3 && domain->GetNbCells() == 1;
  if (!isSolid) Fail(QORDraftInputNoSolid);
  if (!(settings.pulling.Norm() > 0) || !std::isfinite(settings.pulling.Norm())) Fail(QORDraftNoDirection);
  if (settings.parting) CheckParting(settings, GetFactory());
  const double tolerance = QORGetDefaultTolerance().GetSmallLength();
  if (!(settings.angle >= GetFactory()->GetResolution() - tolerance && settings.angle <= 15 + tolerance))
    Fail(QORDraftAngleNotSupported);
  if (domains.Size() > 1 && !settings.parting) Fail(QORDraftSeveralSolids);

  QORListPtrQORFace elsewhere, leaving;
  for (QORFace* face : settings.keepFaces)
    if (!settings.body->Contains(face)) elsewhere.Append(face);
  if (elsewhere.Size()) Fail(QORDraftKeepFaceElsewhere, elsewhere);
  if (settings.bothSides || !settings.keepFaces.Size()) return;
  const SolidFaces faces(settings.body, settings.pulling, settings.angle);
  for (QORFace* face : settings.keepFaces)
    if (faces.GetMoldability(face) & (QORPartlyMoldable | QORMoldable)) leaving.Append(face);
  if (leaving.Size()) Fail(QORDraftKeepFaceUnsupported, leaving);
}

void QORTopAutoDraftImpl::Preview() {
  for (QORAutoBaseScan* scan : previewScans) delete scan;
  previewScans.RemoveAll();
  ScanDraft(settings, previewScans);
  int points = 0;
  for (const QORAutoBaseScan* scan : previewScans) points += scan->GetNumberOfPoints();
  if (!points) Fail(QORDraftNothingToDo);
  SetResult(GetFactory()->CreateBody());
  if (attachesCheckData) AttachCheckData();
}

int QORTopAutoDraftImpl::RunOperator() {
  RemoveAllWarning();  // of a run before
  CheckInputs();
  if (settings.previewOnly) return Preview(), 0;
  if (settings.bothSides) Fail(QORDraftNothingCreated);  // the draft of both sides exists as a preview only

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
  if (!halves.upper) Fail(QORDraftNothingToDo);
  bodies.Keep(halves.upper), bodies.Keep(halves.lower);
  for (QORBody* body : halves.made) bodies.Keep(body);

  const SolidFaces faces(halves.upper, pulling, settings.angle);
  if (faces.GetVoids().Size()) Warn(QORDraftVoidsKept, faces.GetVoids());
  if (faces.GetDrafted().Size()) Warn(QORDraftExists, faces.GetDrafted());
  const QORListPtrQORFace kept = ImagesOf(settings.keepFaces, journal, halves.upper);
  const QORListPtrQORFace hanging = settings.parting ? QORListPtrQORFace() : faces.FindHanging();
  Reasons reasons;
  if (hanging.Size()) {
    reasons[kHangs] = hanging;
    for (QORFace* wall : hanging) {
      QORListPtrQORFace beside;
      wall->GetNeighbours(halves.upper, beside);
      for (QORFace* face : beside)
        if (faces.FacesDown(face)) reasons[kHangs].AppendUnique(face);
    }
  }
  if (!faces.GetWalls().Size() && !faces.GetPartlyMoldable().Size()) Fail(QORDraftNothingToDo);

  const DraftedHalf drafted = DraftHalf(settings, {halves.upper, faces, kept, hanging}, configuration, journal, bodies);
  QORBody* result = drafted.body;
  for (const auto& [why, left] : drafted.left) reasons[why].Append(left);
  if (!result && reasons.empty()) Fail(QORDraftNothingToDo);
  if (!result) {
    QORListPtrQORVUXDiagnosis messages;
    for (const auto& [why, walls] : reasons) {
      messages.Append(QORCreateDiagnosis(QORDraftFacesLeft, factory, walls));
      messages[messages.Size()]->SetRequestParameter(1, why.c_str());
    }
    QORFail(QORDraftNothingCreated, messages);
  }

  QORListPtrQORFace sides = SolidFaces(result, pulling, settings.angle).GetWalls();
  sides.Remove(ImagesOf(kept, journal, result));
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
