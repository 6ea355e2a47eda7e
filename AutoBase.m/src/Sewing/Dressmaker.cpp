/*
 * Sews the shells built by zones into a solid, starting from the reference body. Run asks the
 * strategist for passes of trials, and SewTrial sends a trial either to the joiner or through
 * CollectBatch, SewShells and TrimSew. A trial that succeeds replaces _current, which the next one
 * then works on, so the order of trials counts. One that fails leaves _current as it was and is
 * reported to the strategist.
 */
#include "AutoBase/Dressmaker.h"

#include <unordered_set>

#include "AutoBase/CheckData.h"
#include "AutoBase/Context.h"
#include "AutoBase/Debug.h"
#include "AutoBase/GeoTrack.h"
#include "AutoBase/Levels.h"
#include "AutoBase/Support.h"
#include "AutoBase/Utilities.h"
#include "AutoBase/Zone.h"
#include "Base/AtEnd.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Operators/Assemble.h"
#include "Persistence/PersistentBody.h"
#include "Topology/Journal.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

QORVUXImplementMetaClass(QORAutoBaseDressmaker, QOROracleObject);

using Dressmaker = QORAutoBaseDressmaker;

/// Where an error lies is read from all its bodies, not from the last one only.
static constexpr short QORVUXVersionLevel_AutoDraft_R19SP1 = 5003;

/// What a trial brings to the sewing.
struct Dressmaker::Batch {
  QORListPtrQORPersistentShell shells;
  QORRawCollint shellIndexes;
  QORListPtrQORAutoBaseGeoTrack geoTracks;
  // Runs parallel to geoTracks: TrimSew reads both with one index to ask a track for its side
  // faces.
  QORRawCollint orientations;
  QORListPtrQORPersistentVertex freeEnds;
  QORListPtrQORAutoBasePolyLineSupport supports;
  QORListPtrQORPersistentCell facesBeyond;  // of ribbons that end alone
};

Dressmaker::QORAutoBaseDressmaker(QORTopOracle* iOracle, QORPersistentBody* iConstruction,
                                  QORPersistentBody* iReference, const QORListPtrQORAutoBaseZone& iZones)
    : QOROracleObject(iOracle), _zones(iZones), _reference(iReference), _construction(iConstruction) {
  _current = _reference;
}
Dressmaker::~QORAutoBaseDressmaker() = default;

void Dressmaker::SetStrategist(QORAutoBaseDressmakerStrategist* iStrategist) { _strategist.reset(iStrategist); }

// ------------------------------------------------------------------ passes

void Dressmaker::Run() {
  if (QORAUTOOPDEBUG::IsNoSewingDebugEnabled()) QORVUXnull("sewing is switched off");
  QORAutoBaseProgressBar* const bar = GetOracle()->ReadProgressBar();
  bar->StartStep(-5, _zones.Size());
  GetOracle()->CheckForInterruption();
  _current = QORVUXCheck(_reference);
  if (!_strategist) _strategist = std::make_unique<QORAutoBaseDressmakerStrategist>(GetOracle());
  _strategist->SetZones(_zones);
  _strategist->SetConnectedZonesOnly(_operationFlag);

  std::vector<std::unique_ptr<QORAutoBaseSewingTrial>> trials;  // all passes; those that failed are asked for
  QORListPtrQORAutoBaseSewingTrial planned, failed;
  int sewn = 0;
  while (_strategist->PlanPass(planned)) {
    // The whole pass is owned before the first trial is sewn, so an exception leaks none. Trials
    // live until Run ends, since failed holds bare pointers to them.
    for (QORAutoBaseSewingTrial* trial : planned) trials.emplace_back(QORVUXCheck(trial));
    for (QORAutoBaseSewingTrial* trial : planned) {
      QORListPtrQORPersistentCell failureCells;
      if (SewTrial(*trial, failed, failureCells)) {
        sewn += trial->GetZones().Size();
      } else {
        // An empty trial, or one whose zones have failed together before, also ends here, with no
        // failure cells. The trial joins failed only after SewTrial has returned; otherwise it
        // would be found equal to itself and refused.
        _strategist->OnTrialFailed(trial, failureCells);
        failed.Append(trial);
      }
    }
  }
  if (auto* const data = QORQWTAutoBaseCheckData::Of(GetOracle())) {
    data->SetNumberOfSewings(_sewings, _successfulSewings);
    data->SetNumberOfSewedZones(sewn, _zones.Size());
  }
}

// A zone without a shell still gives its tracks and supports if it is to be sewn without one;
// otherwise it adds nothing.
void Dressmaker::CollectBatch(const QORAutoBaseSewingTrial& iTrial, Batch& oBatch) {
  for (QORAutoBaseZone* zone : iTrial.GetZones()) {
    if (QORPersistentShell* const shell = zone->GetBuiltShell()) {
      oBatch.shells.Append(shell);
      oBatch.shellIndexes.Append(zone->GetShellIndex());
    } else if (!zone->IsSewWithoutShell()) {
      continue;
    }
    zone->GetLaidDownGeoTracks(oBatch.geoTracks, oBatch.orientations, oBatch.supports);
    zone->GetFacesBeyond(oBatch.facesBeyond);
    if (!QORAUTOOPDEBUG::RelimitFreeFilletByInputBody()) zone->GetFreeEndVertices(oBatch.freeEnds);
  }
}

bool Dressmaker::SewTrial(QORAutoBaseSewingTrial& ioTrial, const QORListPtrQORAutoBaseSewingTrial& iFailed,
                          QORListPtrQORPersistentCell& oFailureCells) {
  const QORListPtrQORAutoBaseZone& zones = ioTrial.GetZones();
  GetOracle()->ReadProgressBar()->SetSubstep(_zonesSewn);
  GetOracle()->CheckForInterruption();
  if (!zones.Size()) return false;
  QORVUXOutput::GetOut() << "  > Number of QORAutoFilletZones to sew: " << zones.Size() << "\n";

  for (QORAutoBaseZone* zone : zones) QORVUXCheck(zone)->SetInSewingBatch(true);
  // Clears the mark on every way out, exceptions included, so no zone still counts as part of a
  // batch after the trial.
  const QORAtEnd end([&] {
    for (QORAutoBaseZone* zone : zones) zone->SetInSewingBatch(false);
  });
  Batch batch;
  if (!_joiner) CollectBatch(ioTrial, batch);
  for (QORPersistentVertex* vertex : batch.freeEnds)
    if (vertex) vertex->SetColor(QORAutoBaseColor(15, 0, 0));
  // The comparison ignores the order of the zones and the state of the solid: a set that failed
  // once in this run is not sewn again, even if other trials have changed _current since.
  const bool isNew = std::none_of(iFailed.begin(), iFailed.end(),
                                  [&](const QORAutoBaseSewingTrial* iOne) { return iOne->IsSameAs(ioTrial); });
  if (!isNew || !(_joiner ? JoinZones(ioTrial, oFailureCells) : SewShells(batch, oFailureCells))) return false;
  _zonesSewn += zones.Size();
  for (QORAutoBaseZone* zone : zones) zone->SetSewn(true);
  return true;
}

bool Dressmaker::JoinZones(const QORAutoBaseSewingTrial& iTrial, QORListPtrQORPersistentCell& oFailureCells) {
  _sewings++;
  QORPersistentBody* const next = _joiner->Join(iTrial, _current, _journal, oFailureCells);
  if (!next) return false;
  _successfulSewings++;
  // At the first success _current is still the reference, which must outlive the sewing because a
  // later Run starts from it. After that, the body replaced is one made by an earlier success.
  if (_current != _reference) _construction->GetPersistentCellFactory()->RemoveBody(_current);
  _current = next;
  return true;
}

// ------------------------------------------------------------------ one batch

bool Dressmaker::SewShells(const Batch& iBatch, QORListPtrQORPersistentCell& oFailureCells) {
  QORAutoBaseThreadContext* const context = GetOracle()->GetThreadContext();
  QORGeoFactory* const factory = QORVUXCheck(context->GetFactory());
  QORPersistentCellFactory* const names = _construction->GetPersistentCellFactory();
  oFailureCells.RemoveAll();
  QORBody* const all =
      QORVUXCheck(_construction)->CreateExtractBodyFromShells(context, iBatch.shells, iBatch.shellIndexes);
  if (!all) return false;
  // TrimSew hands only the first shell of its copy to the operator, so a batch that falls into
  // several domains is refused here, before a sewing is counted.
  if (all->GetNbDomains() != 1) {
    Trace("#t : BodyToSew->GetNbDomains() != 1 !!!");
    factory->Remove(all);
    return false;
  }

  QORListPtrQORPersistentCell cells;
  QORListPtrQORCell parts;
  all->GetCells(2, parts);
  // Faces are named in any case. From this level on edges are added, so that their names too are
  // carried to the new body and into _sewnCells.
  if (QORAutoBaseReaches(GetOracle(), QORVUXVersionLevel_AutoFillet_SkinJournal)) all->GetCells(1, parts);
  QORPersistentCell::GetPersistentCells(names, parts, cells);
  QORListPtrQORFace failureFaces;
  QORPersistentBody* const next = TrimSew(all, iBatch, cells, _current, failureFaces);
  // The failing faces belong to the extracted body, so their persistent names must be read before
  // that body is removed.
  QORListPtrQORPersistentFace failed;
  QORPersistentFace::GetPersistentFaces(names, failureFaces, failed);
  for (QORPersistentFace* face : failed) oFailureCells.AppendUnique(face);
  factory->Remove(all, 1);
  if (!next) return false;
  _sewnCells.Append(cells);
  if (_current != _reference) names->RemoveBody(_current);
  _current = next;
  return true;
}

/// The faces that a body shows of some names.
template <class Names>
static QORListPtrQORFace FacesOf(const Names& iNames, QORAutoBaseThreadContext* iContext, QORPersistentBody* iBody) {
  QORListPtrQORFace faces;
  // Names may be null or belong to edges, as in _sewnCells; both are skipped. A face name shows
  // nothing if the body has lost the face.
  for (QORPersistentCell* name : iNames)
    if (QORPersistentFace* const face = name ? name->GetAsPersistentFace() : nullptr)
      face->GetFaceRepresentationInContainer(iContext, iBody, faces);
  faces.RemoveDuplicates();
  return faces;
}

// Trims and sews the solid and the shells into one new body. The journal ties the steps together:
// it records the copy of the shells, is handed to the operator, and at the end carries the
// persistent names to the result.
QORPersistentBody* Dressmaker::TrimSew(QORBody* iToSew, const Batch& iBatch,
                                       const QORListPtrQORPersistentCell& iZoneCells, QORPersistentBody* iCurrent,
                                       QORListPtrQORFace& oFailureFaces) {
  const std::string number = "#t : Sewing number " + std::to_string(++_sewings);
  Trace(number.c_str(), nullptr, 1);
  GetOracle()->CheckForInterruption();
  QORAutoBaseThreadContext* const context = GetOracle()->GetThreadContext();
  QORGeoFactory* const factory = context->GetFactory();
  QORSoftwareConfiguration* const configuration = GetOracle()->GetSoftwareConfiguration();
  QORPersistentCellFactory* const names = QORVUXCheck(_reference->GetPersistentCellFactory());
  QORBody* const solid = QORVUXCheck(QORVUXCheck(iCurrent)->GetBody(context));

  // The operator works on a copy: the construction body stays as it is.
  const QORVar<QORVUXJournalList> journal(new QORVUXJournalList(configuration));
  QORBody* const copy = QORAutoBaseUtilities(GetOracle(), context).CloneWithLyingOn(iToSew, journal);
  copy->Finish();
  QORListPtrQORDomain shells;
  copy->GetDomains(shells, 2, 3);
  if (!shells.Size()) AutoFilletInternalError();
  // Looks up the last images in the journal, so the answer depends on when it is called: after the
  // operator has run, it gives what became of a copied face, not the copy itself.
  const auto inCopy = [&](const QORListPtrQORFace& iFaces) {
    QORListPtrQORFace images;
    for (QORFace* face : iFaces) {
      QORListPtrQORGeometry lasts;
      journal->FindLasts(face, lasts);
      for (QORGeometry* last : lasts)
        if (auto* const image = dynamic_cast<QORFace*>(last)) images.AppendUnique(image);
    }
    return images;
  };

  // What the zones may cut: the faces beside their tracks, or all.
  QORListPtrQORFace offered;
  QORShell* shell = nullptr;
  if (_trimAllFaces) {
    offered = solid->GetFaces();
  } else {
    for (int i = 1; i <= iBatch.geoTracks.Size(); i++) {
      QORListPtrQORPersistentCell beside;
      QORVUXCheck(iBatch.geoTracks[i])->GetSideFaces(iBatch.orientations[i], beside);
      if (beside.Locate(nullptr)) Trace("#t NULL support");
      offered.AppendUnique(FacesOf(beside, context, iCurrent));
    }
  }
  // The first offered face found in a shell of the solid decides which shell is trimmed. The faces
  // beyond are added only afterwards, so they have no say in this choice.
  for (int i = 1; i <= offered.Size() && !shell; i++) shell = QORTopTools::GetShell(solid, offered[i]);
  if (!_trimAllFaces) offered.AppendUnique(FacesOf(iBatch.facesBeyond, context, iCurrent));
  const QORListPtrQORFace kept = FacesOf(_facesToKeep, context, iCurrent);
  // With every face of the solid on offer, those to keep have to be taken out again; in both modes
  // they are also named to SetFacesToKeep.
  if (_trimAllFaces)
    for (QORFace* face : kept) offered.RemoveValue(face);
  QORListPtrQORVertex freeEnds;
  for (QORPersistentVertex* end : iBatch.freeEnds) {
    QORVertex* const vertex = end ? end->GetVertexRepresentation(context, _construction) : nullptr;
    QORListPtrQORCell images;
    if (vertex) QORTopJournalSpy(configuration).SpyCell(vertex, journal, images);
    // The vertex must have exactly one image in the copy. One that was lost, or has two images,
    // gives no clear end and is left out.
    if (images.Size() == 1 && images[1]->CastToVertex()) freeEnds.Append(images[1]->CastToVertex());
  }

  QORBody* result = nullptr;
  std::unique_ptr<QORTopOperator> sewing;
  const auto error = QORTry([&] {
    const QORAutoBaseCpuScope time("QORDynSolidTrimSew");
    const QORTopData data(configuration, journal);
    auto* const trim = QORVUXCheck(QORCreateDynTrimSew(factory, data, solid));
    sewing.reset(trim);
    trim->SetFacesToTrim(offered, solid, shell, copy, shells[1]->CastToShell(), 1);
    trim->SetFacesToKeep(kept);
    trim->SetSewnFaces(FacesOf(_sewnCells, context, iCurrent));
    if (freeEnds.Size()) trim->SetEndVertices(freeEnds);
    trim->SetEndsOnSolid(true);
    trim->SetExact(true);
    sewing->Run();
    result = sewing->GetResult();
  });
  if (error) {
    if (const char* const reason = error->GetShortMessage()) Trace((std::string("#t : ") + reason).c_str());
    if (result) factory->Remove(std::exchange(result, nullptr));
    if (auto* const told = dynamic_cast<QORTopOpInError*>(error.get())) {
      QORListPtrQORVUXDiagnosis diagnoses;
      QORListPtrQORBody places;
      told->GetDiagnosisList(diagnoses);
      for (QORVUXDiagnosis* diagnosis : diagnoses) {
        if (!QORAutoBaseReaches(GetOracle(), QORVUXVersionLevel_AutoDraft_R19SP1)) places.RemoveAll();
        diagnosis->GetLocation(places, places);
        diagnosis->Release();
      }
      // The places show faces of the copy, or what became of them, or edges of these.
      const auto isShown = [&](QORFace* iImage) {
        QORListPtrQORCell cells;
        iImage->GetCells(1, cells);
        cells.Append(iImage);
        return std::any_of(places.begin(), places.end(), [&](QORBody* iPlace) {
          return std::any_of(cells.begin(), cells.end(), [&](QORCell* iCell) { return iPlace->Contains(iCell); });
        });
      };
      // The caller names the failing faces from its own body, and the copy is about to be removed,
      // so images are traced back: a face of iToSew is reported if at least one of its images is
      // shown.
      QORListPtrQORCell own;
      iToSew->GetCells(2, own);
      for (QORCell* face : own) {
        QORListPtrQORFace one;
        one.Append(face->CastToFace());
        for (QORFace* image : inCopy(one))
          if (isShown(image)) oFailureFaces.AppendUnique(face->CastToFace());
      }
    }
  }

  QORPersistentBody* made = nullptr;
  if (result) {
    _successfulSewings++;
    made = QORVUXCheck(names->CreatePersistentBody(context, FreezeQORBody(result)));
    QORTopJournalSpy ofSolid(configuration), ofZones(configuration);
    // Names come from two sources, the solid's from iCurrent and the zones' from the construction
    // body. Both must be on the new body before it is frozen and checked, because the checks look
    // for faces by name.
    iCurrent->CreateCellsRepresentationFromJournal(context, made, journal, &ofSolid);
    ofZones.SetFollowOnlyUsingModifyOrders(1);
    _construction->CreateCellsListRepresentationFromJournal(context, iZoneCells, made, journal, &ofZones);
    made->Freeze();
    const char* refusal = nullptr;
    if (!CheckGroupsKept(made, iBatch.supports))
      refusal = "#t : TRIMSEW FORCED TO KO - IMPORTANT PART OF THE BODY REMOVED";
    else if (!made->DoAllQORFacesHaveAnAttachedPersistentFace(context))
      refusal = "#t : TRIMSEW FORCED TO KO - QORFACE WITHOUT PERSISTENTFACE";
    if (refusal) {
      Trace(refusal);
      names->RemoveBody(made);
    }
  }
  factory->Remove(copy, 1);
  Trace(made ? "#t : TrimSew is ok" : (number + " FAILED !").c_str(), nullptr, made ? 1 : 0);
  return made;
}

// Looks in the new body for each group of faces that must not vanish as a whole. False means that
// a group was lost without a zone's support lying on it.
bool Dressmaker::CheckGroupsKept(QORPersistentBody* iNew, const QORListPtrQORAutoBasePolyLineSupport& iSupports) {
  for (QORListPtrQORPersistentFace& group : _groups) {
    bool kept = false, underZones = false, any = false;
    for (QORPersistentFace* face : group) {
      if (!face) continue;
      any = true;
      underZones |= std::any_of(iSupports.begin(), iSupports.end(), [&](const QORAutoBasePolyLineSupport* iSupport) {
        return QORVUXCheck(iSupport)->GetFaces().Locate(face);
      });
      QORListPtrQORFace shown;
      face->GetFaceRepresentationInContainer(GetOracle()->GetThreadContext(), iNew, shown);
      // One shown face is enough: of three faces, two may be trimmed away as long as the third
      // remains.
      if ((kept = shown.Size() > 0)) break;
    }
    // A group with no names left has nothing to lose. This also lets through a group that an
    // earlier sewing emptied.
    if (!any || kept) continue;
    if (underZones) {
      group.RemoveAll();  // it was meant to go: later sewings do not miss it
      continue;
    }
    for (QORPersistentFace* face : group) face->SetColor(QORAutoBaseColor(0, 7, 15));
    return false;
  }
  return true;
}
