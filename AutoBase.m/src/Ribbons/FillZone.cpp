#include <algorithm>
#include <string>
#include <unordered_set>

#include "AutoBase/Blend.h"
#include "AutoBase/Context.h"
#include "AutoBase/Debug.h"
#include "AutoBase/ExtractTrack.h"
#include "AutoBase/HardZone.h"
#include "AutoBase/Levels.h"
#include "AutoBase/Utilities.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Operators/Fill.h"
#include "Persistence/PersistentBody.h"
#include "Topology/Journal.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

QORVUXImplementMetaClass(QORAutoBaseFillZoneConstructor, QORAutoBaseHardZoneConstructor);

using Constructor = QORAutoBaseFillZoneConstructor;

/// Fills that come out upside down are refused.
static constexpr short QORVUXVersionLevel_Fillet_R17SP4 = 3000;
/// Fills that bulge more than half a ball over their border are refused.
static constexpr short QORVUXVersionLevel_Fillet_R18SP5 = 4002;

void Constructor::VisitPolyLineExtractTrack(QORAutoBasePolyLineExtractTrack* iTrack) {
  QORVUXCheck(iTrack)->CreateBasicConstructor();
}

// ------------------------------------------------------------------ the borders

bool Constructor::PrepareFillInputs(QORAutoBaseThreadContext* iContext, QORVUXJournalList* ioJournal,
                                    const QORListPtrQORAutoBaseTrack& iTracks, Inputs& oInputs, bool iRequirePieces) {
  QORGeoFactory* const factory = QORVUXCheck(iContext->GetFactory());
  QORAutoBaseUtilities utilities(GetOracle(), iContext);
  for (QORAutoBaseTrack* track : iTracks) {
    QORAutoBaseGeoTrack* const geometry = QORVUXCheck(track)->GetGeoTrack();
    if (geometry && geometry->IsDegenerated()) continue;
    if (iRequirePieces && !track->HasTrackPieces()) return false;
    oInputs.tracks.Append(track);
    oInputs.geoTracks.Append(QORVUXCheck(geometry));
  }

  for (int i = 1; i <= oInputs.geoTracks.Size(); i++) {
    QORAutoBaseTrack* const track = oInputs.tracks[i];
    QORAutoBaseGeoTrack* const geometry = oInputs.geoTracks[i];
    const int side = track->GetOrientationInZone(GetHardZone());
    QORPersistentBody *const beside = geometry->GetSidePersistentBody(side), *const body =
                                                                                 geometry->GetPersistentBody();
    QORListPtrQORPersistentCell cells, faces;
    geometry->GetCells(cells);
    geometry->GetSideFaces(side, faces);
    if (!body || cells.Locate(nullptr)) return false;
    for (int j = 1; j <= cells.Size(); j++) {
      QORListPtrQORPersistentCell cell, face;
      cell.Append(cells[j]);
      if (faces[j]) face.Append(faces[j]);
      QORBody* const support = beside ? beside->CreateExtractBody(iContext, face) : nullptr;
      QORBody* const wire = body->CreateExtractBody(iContext, cell);
      if (!wire) return false;
      if (!oInputs.firstEdge) {
        short inWire = 0;
        oInputs.firstEdge = QORVUXCheck(wire->GetDomain(1)->GetCell(1, &inWire))->CastToEdge();
        QORListPtrQORCell shown;
        QORRawCollint directions;
        cells[j]->GetRepresentationInContainer(iContext, body, shown, &directions);
        oInputs.sign = inWire * side * track->GetFirstPieceOrientation() * (directions.Size() ? directions[1] : 1);
      }
      QORBody *wireCopy = nullptr, *supportCopy = nullptr;
      utilities.DualCloneWithLyingOn(wire, wireCopy, support, supportCopy, ioJournal);
      factory->Remove(wire);
      if (support) factory->Remove(support);
      QORVUXCheck(wireCopy)->Finish();
      if (supportCopy) supportCopy->Finish();
      oInputs.wires.Append(wireCopy);
      oInputs.supports.Append(supportCopy);
      oInputs.continuities.Append(track->GetFillContinuity());
    }
  }
  return oInputs.firstEdge != nullptr;
}

// ------------------------------------------------------------------ the surface

/// Borders can be given in two turning orders, of which the operator may accept one only.
QORBody* QORAutoBaseCreateFill(QORTopOracle* iOracle, QORVUXJournalList* ioJournal, const QORListPtrQORBody& iWires,
                               const QORListPtrQORBody& iSkins, const QORRawCollint& iContinuities,
                               double& oDeviation) {
  const QORAutoBaseCpuScope time("QORTopologicalAutomaticFill");
  const QORTopData data(iOracle->GetSoftwareConfiguration(), ioJournal);
  std::string refusals;
  for (const bool reversed : {false, true}) {
    const int count = iWires.Size();
    QORListPtrQORBody wires, supports;
    QORBody* fill = nullptr;
    const auto rankOf = [&](int i) { return reversed && i > 1 ? count + 2 - i : i; };
    for (int i = 1; i <= count; i++) wires.Append(iWires[rankOf(i)]), supports.Append(iSkins[rankOf(i)]);
    const auto error = QORTry([&] {
      const std::unique_ptr<QORTopologicalAutomaticFill> operation(QORVUXCheck(QORCreateTopologicalAutomaticFill(
          QORVUXCheck(iWires[1])->GetFactory(), data, wires, supports, QORTopologicalFill::QORAutomaticFill)));
      for (int i = 1; i <= count; i++) operation->SetContinuity(i, iContinuities[rankOf(i)]);
      operation->SetFreezeMode(0);
      operation->SetMustFit(true);
      operation->Run();
      fill = operation->GetResult();
      oDeviation = operation->GetDeviation();
    });
    if (!error && fill) return fill;
    if (error)
      refusals += std::string("QORTopologicalAutomaticFill: ") + error->GetMessageText().CastToCharPtr() + "\n";
  }
  QORVUXOutput::GetOut() << refusals.c_str();
  return nullptr;
}

bool Constructor::CheckNormalOfCreatedSurface(QORBody* iFill, QORVUXJournalList* iJournal, QOREdge* iFirstEdge,
                                              QORBody* iFirstSupport, int iSign,
                                              QORAutoBaseThreadContext* iContext) const {
  QORListPtrQORCell images;
  QORTopJournalSpy spy(GetOracle()->GetSoftwareConfiguration());
  spy.SetDimension(1);
  spy.SpyCell(iFirstEdge, iJournal, images, iFill);
  if (images.Size() != 1 || !iFirstSupport) return true;
  const QORAutoBaseUtilities utilities(GetOracle(), iContext);
  QORMathVector there, here;
  if (!utilities.GetVertexNormalOnBody(iFirstEdge->GetStartVertex(), iFirstSupport, there) ||
      !utilities.GetVertexNormalOnBody(images[1]->CastToEdge()->GetStartVertex(), iFill, here))
    return true;
  return there * here * iSign >= 0;
}

QORPersistentBody* Constructor::CreateResultBody(QORAutoBaseConstructionContext* iContext,
                                                 QORPersistentCellFactory* iNames, QORBody* iFill,
                                                 const Inputs& iInputs, QORVUXJournalList* ioJournal) {
  QORAutoBaseThreadContext* const context = iContext->GetThreadContext();
  QORPersistentBody* body = QORVUXCheck(iNames->CreatePersistentBody(context, FreezeQORBody(iFill)));
  body->CreateCellsFromQORBody(context, true, false, false);
  if (!QORVUXCheck(iContext->GetAsAutoOpConstructionContext())->ValidateBody(body, "POWERFILL")) {
    Trace("#t : ValidateBody KO");
    iNames->RemoveBody(body);
    return nullptr;
  }
  if (iInputs.sign < 0) {
    QORPersistentBody* const inverse = QORVUXCheck(body->Invert(context, ioJournal));
    if (inverse != body) iNames->RemoveBody(body);
    body = inverse;
    body->Freeze();
  }
  bool complete = true;
  for (int i = 1; i <= iInputs.geoTracks.Size(); i++) {
    QORAutoBaseGeoTrack* const geometry = iInputs.geoTracks[i];
    QORListPtrQORPersistentCell cells;
    geometry->GetCells(cells);
    QORTopJournalSpy spy(GetOracle()->GetSoftwareConfiguration());
    QORVUXCheck(geometry->GetPersistentBody())
        ->CreateCellsListRepresentationFromJournal(context, cells, body, ioJournal, &spy);
    const int side = iInputs.tracks[i]->GetOrientationInZone(GetHardZone());
    if (geometry->GetSidePersistentBody(side) && !geometry->ComputeSideFaces(context, -side, body, body)) {
      AutoFilletTrace("Couldn't find geotrack support");
      complete = false;
    }
  }
  if (!complete) iNames->RemoveBody(body);
  return complete ? body : nullptr;
}

// ------------------------------------------------------------------ the zone

void Constructor::ConstructBuildableObject(QORAutoBaseConstructionContext* iContext,
                                           QORPersistentCellsJournal* ioJournal) {
  QORAutoBaseHardZone* const zone = GetHardZone();
  if (QORAUTOOPDEBUG::ArePowerFillZoneDisabled()) return SetFailure();
  QORAutoBaseThreadContext* const context = QORVUXCheck(iContext)->GetThreadContext();
  QORGeoFactory* const factory = QORVUXCheck(context->GetFactory());
  QORPersistentCellFactory* const names = QORVUXCheck(GetOracle()->GetPersistentCellFactory());
  QORSoftwareConfiguration* const configuration = GetOracle()->GetSoftwareConfiguration();
  const QORVar<QORVUXJournalList> journal(new QORVUXJournalList(configuration));
  const QORTopData data(configuration, journal);

  Inputs inputs;
  if (!PrepareFillInputs(context, journal, zone->GetTracks(), inputs, true)) {
    for (const QORListPtrQORBody* bodies : {&inputs.wires, &inputs.supports})
      for (QORBody* body : *bodies)
        if (body) factory->Remove(body);
    AutoFilletTrace("Powerfill creation failure");
    return SetFailure();
  }
  inputs.sign *= -1;

  double deviation = 0;
  QORBody* fill =
      QORAutoBaseCreateFill(GetOracle(), journal, inputs.wires, inputs.supports, inputs.continuities, deviation);
  const auto bulges = [&] {
    double length = 0;
    const auto measure = [&](QORBody* iBody) {
      return std::unique_ptr<QORDynMassProperties3D>(QORDynCreateMassProperties3D(data, iBody));
    };
    for (QORBody* wire : inputs.wires) length += measure(wire)->GetLength();
    return measure(fill)->GetArea() > length * length / QOR2PI;
  };
  const auto isTwisted = [&] {
    QORListPtrQORCell faces;
    fill->GetCells(2, faces);
    return std::any_of(faces.begin(), faces.end(), [&](QORCell* iFace) {
      return IsTwistedFace(iFace->CastToFace(), true, configuration, false) != 0;
    });
  };
  const auto isUpsideDown = [&] {
    if (!QORAutoBaseReaches(GetOracle(), QORVUXVersionLevel_Fillet_R17SP4) ||
        CheckNormalOfCreatedSurface(fill, journal, inputs.firstEdge, inputs.supports[1], inputs.sign, context))
      return false;
    Trace("#t : CheckNormalOfCreatedSurface has detected a irregularity");
    return true;
  };
  QORPersistentBody* body = nullptr;
  if (!fill || deviation > factory->GetResolution() ||
      (QORAutoBaseReaches(GetOracle(), QORVUXVersionLevel_Fillet_R18SP5) && bulges()) || isTwisted() ||
      isUpsideDown()) {
    if (fill) factory->Remove(fill);
    AutoFilletTrace("Fillzone construction failure");
  } else if ((body = CreateResultBody(iContext, names, fill, inputs, journal))) {
    QORAutoOpConstructionContext* const own = iContext->GetAsAutoOpConstructionContext();
    QORPersistentBody* const construction = own ? own->ReadConstructionBody() : nullptr;
    if (construction && !body->MergeBodyInto(context, construction, journal)) names->RemoveBody(body);
  }
  if (body && ioJournal) zone->ReportCreationInJournal(context, ioJournal, journal, body, true);
  for (const QORListPtrQORBody* bodies : {&inputs.wires, &inputs.supports})
    for (QORBody* input : *bodies)
      if (input) factory->Remove(input);
  if (!body) {
    AutoFilletTrace("Powerfill creation failure");
    return SetFailure();
  }
  QORPersistentShell* const shell = body->CreatePersistentShell(context);
  if (shell) shell->SetColor(QORAutoBaseColor(15, 7, 7));
  zone->SetResultBody(body);
  zone->SetShell(shell, 4);
  zone->SetShellIndex(1);
  SetBuilt();
}
