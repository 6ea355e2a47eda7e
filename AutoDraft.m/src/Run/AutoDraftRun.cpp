#include <cmath>
#include <map>
#include <memory>

#include "Base/System.h"
#include "DraftByZones.h"
#include "Geometry/Factory.h"
#include "Maths/Tolerance.h"
#include "Operators/Assemble.h"
#include "Operators/Measure.h"
#include "Operators/Simplify.h"
#include "QORAutoDraftMessages.h"
#include "QORTopAutoDraftImpl.h"
#include "Run/DraftPreview.h"
#include "Topology/Journal.h"
#include "Topology/Objects.h"
#include "Topology/Places.h"
#include "Walls/PartingCut.h"
#include "Walls/SolidFaces.h"

namespace {

/// The bodies on the way live until the end, as the journal speaks of their cells. After an error nothing stays.
class Bodies {
 public:
  ~Bodies() {
    for (auto body = _bodies.rbegin(); body != _bodies.rend(); ++body) (*body)->GetFactory()->Remove(*body, 1);
  }
  QORBody* Keep(QORBody* iBody) {
    if (iBody && std::find(_bodies.begin(), _bodies.end(), iBody) == _bodies.end()) _bodies.push_back(iBody);
    return iBody;
  }
  QORBody* Release(QORBody* iBody) {  // the caller's from now on
    std::erase(_bodies, iBody);
    return iBody;
  }

 private:
  std::vector<QORBody*> _bodies;
};

/// Why faces still need a draft.
using Reasons = std::map<std::string, QORListPtrQORFace>;

constexpr char kHangs[] =
    "they hang from faces on which others stand, and land on nothing; a parting surface would catch them";
constexpr char kSteep[] = "its zone is steeper than the angle";
constexpr char kRound[] = "a part of each is steeper than the angle";

/// What became of faces, in a later body.
QORListPtrQORFace ImagesOf(const QORListPtrQORFace& iFaces, QORVUXJournalList& iJournal, QORBody* iLater) {
  QORListPtrQORFace images;
  QORTopJournalSpy spy(nullptr);
  spy.SetDimension(2);
  for (QORFace* face : iFaces) {
    QORListPtrQORCell found;
    if (iLater->Contains(face))
      found.Append(face);
    else
      spy.SpyCell(face, &iJournal, found, iLater);
    for (QORCell* cell : found) images.AppendUnique(cell->CastToFace());
  }
  return images;
}

double AreaOf(const QORListPtrQORFace& iFaces) {
  double area = 0;
  for (QORFace* face : iFaces) area += QORMassProperties3DAPP(face).GetArea();
  return area;
}

/// Zones of round bodies are cut by the whole part, and add little. On a large one that takes longer than it is worth.
bool AreWorthZones(const QORListPtrQORFace& iFaces, QORBody* iSolid, double iAllArea) {
  constexpr double kMostCuts = 5e4;  // of two faces for a zone, for all walls of the part
  QORListPtrQORCell cutting;
  iSolid->GetCells(2, cutting);
  return std::pow(cutting.Size(), 2) * iFaces.Size() * iAllArea <= kMostCuts * AreaOf(iFaces);
}

/// Faces too steep in part only that do not round off a wall that stays.
QORListPtrQORFace FindRoundBodies(QORBody* iSolid, const QORMathDirection& iPulling, double iDegrees,
                                  const QORListPtrQORFace& iSpared) {
  const SolidFaces faces(iSolid, iPulling, iDegrees);
  QORListPtrQORFace round;
  for (QORFace* face : faces.GetPartlyMoldable()) {
    QORListPtrQORFace beside;
    face->GetNeighbours(iSolid, beside);
    const bool roundsOff = std::any_of(beside.begin(), beside.end(), [&](QORFace* iOther) {
      return faces.IsWall(iOther) || iSpared.Locate(iOther) > 0;
    });
    if (!roundsOff && !iSpared.Locate(face)) round.Append(face);
  }
  return round;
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

  QORBody* result = nullptr;
  Reasons open;  // walls that still can be drafted as zones
  const bool onlyZones = QORMathDebug::integerGetEnv("QORAutoDraftOnlyZones");
  QORListPtrQORFace wanted = faces.GetWalls();
  wanted.Remove(kept), wanted.Remove(hanging);
  if (onlyZones) {
    open[""] = wanted;
  } else {
    QORWallDraft draft(factory, data, halves.upper, pulling, settings.angle,
                       settings.adds ? QORWallDraft::Add : QORWallDraft::Remove);
    draft.KeepFaces(kept), draft.KeepFaces(hanging), draft.KeepFaces(faces.GetVoids());
    const auto error = QORTry([&] { draft.Run(); });
    for (const QORWallDraft::Left& left : draft.GetLeft()) open[left.why].Append(left.wall);
    if (error && open.empty() && wanted.Size()) open["they cannot be inclined in their places"] = wanted;
    result = bodies.Keep(draft.GetResult());
  }
  const auto adopt = [&](const DraftedZones& iZones, QORListPtrQORFace iWalls) {
    if (!iZones.body) return;
    result = bodies.Keep(iZones.body);
    QORListPtrQORFace stay;
    for (const DraftedZones::Left& left : iZones.left) stay.Append(left.wall);
    iWalls.Remove(stay);
    const SolidFaces now(result, pulling, settings.angle);
    for (QORFace* face : ImagesOf(iWalls, journal, result))
      if (now.GetMoldability(face) != QORMoldable) reasons[kSteep].AppendUnique(face);
  };
  const double wallArea = AreaOf(faces.GetWalls());
  if (!open.empty()) {
    QORBody* const start = result ? result : halves.upper;
    QORListPtrQORFace walls;
    for (const auto& [why, left] : open) walls.Append(ImagesOf(left, journal, start));
    const DraftedZones zones = DraftByZones(factory, data, start, pulling, settings.angle, settings.adds ? 1 : -1,
                                            walls, AreaOf(walls) / wallArea);
    adopt(zones, walls);
    for (const DraftedZones::Left& left : zones.left) reasons[left.why].Append(left.wall);
  }
  // Round bodies: below the lines where they are inclined enough matter goes on at the angle. None can be taken away.
  QORBody* const drafted = result ? result : halves.upper;
  QORListPtrQORFace spared = ImagesOf(kept, journal, drafted);
  spared.Append(ImagesOf(hanging, journal, drafted));
  const QORListPtrQORFace round = FindRoundBodies(drafted, pulling, settings.angle, spared);
  if (round.Size() && (!settings.adds || !AreWorthZones(round, drafted, wallArea + AreaOf(round)))) {
    reasons[kRound].Append(round);
  } else if (round.Size()) {
    const double area = AreaOf(round);
    const DraftedZones zones =
        DraftByZones(factory, data, drafted, pulling, settings.angle, 1, round, area / (wallArea + area));
    adopt(zones, round);
    for (const DraftedZones::Left& left : zones.left) reasons[kRound].Append(left.wall);
  }
  if (!result && reasons.empty()) Fail(QORDraftNothingToDo);
  if (!result) {
    QORListPtrQORVUXDiagnosis messages;
    for (const auto& [why, walls] : reasons) {
      messages.Append(QORCreateDiagnosis(QORDraftFacesLeft, factory, walls));
      messages[messages.Size()]->SetRequestParameter(1, why.c_str());
    }
    QORFail(QORDraftNothingCreated, messages);
  }

  if (halves.lower) {
    const std::unique_ptr<QORTopOperator> unite(QORPGMCreateDynBoolean(factory, data, 1, result, halves.lower));
    QORTry([&] { unite->Run(); });
    if (!bodies.Keep(unite->GetResult())) Fail(QORDraftNotClosed);
    QORTopSimplify merge(factory, data, unite->GetResult());
    merge.Run();
    result = bodies.Keep(merge.GetResult());
  }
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
