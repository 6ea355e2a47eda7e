#include "AutoBase/Context.h"
#include "AutoBase/Debug.h"
#include "AutoBase/Levels.h"
#include "AutoBase/LinearZone.h"
#include "AutoBase/LinkTrack.h"
#include "Geometry/Factory.h"
#include "Persistence/PersistentBody.h"
#include "Topology/Journal.h"
#include "Topology/Objects.h"

QORVUXImplementMetaClass(QORAutoBaseLinearZoneConstructor, QORAutoBaseHardZoneConstructor);
QORVUXImplementMetaClass(QORAutoBaseLinearZoneConstructor2, QORAutoBaseLinearZoneConstructor);

using Constructor = QORAutoBaseLinearZoneConstructor;

void Constructor::DeclareExpectations() {
  QORAutoBaseLinearZone* const zone = GetLinearZone();
  for (int end : {1, -1})
    if (QORAutoBaseLinearZoneInit* const init = zone->GetInit(end)) SetExpecting(init);
  for (int end : {-1, 1}) QORVUXCheck(zone->GetEndLinkTrack(end))->CreateConstructor();
}

// ------------------------------------------------------------------ ends

/// The track across the end gets the edges of the ribbon there, with the faces that they bound.
void Constructor::BuildEnd(int iEnd, const Ribbon& iRibbon, QORAutoBaseThreadContext* iContext) {
  QORAutoBaseLinkTrack* const track = QORVUXCheck(GetLinearZone()->GetEndLinkTrack(iEnd));
  QORPersistentCellFactory* const names = GetOracle()->GetPersistentCellFactory();
  const int side = -track->GetOrientationInZone(GetLinearZone());
  QORListPtrQORCell faces;
  iRibbon.body->GetBody(iContext)->GetCells(2, faces);
  QORListPtrQORAutoBaseTrackPiece pieces;
  for (QORPersistentEdge* name : iRibbon.endEdges[iEnd < 0]) {
    QOREdge* const edge = QORVUXCheck(name->GetEdgeRepresentation(iContext, iRibbon.body));
    QORCell* beside = nullptr;
    for (QORCell* face : faces)
      if (edge->Bounds(face)) beside = face;
    auto* const piece = new QORAutoBaseTrackPiece(GetOracle());
    piece->SetCell(name, iRibbon.endOrientations[iEnd < 0]);
    piece->SetSideFace(side, QORPersistentCell::GetUniquePersistentCellFromQORCell(names, QORVUXCheck(beside)));
    pieces.Append(piece);
  }
  auto* const geometry = new QORAutoBaseGeoTrack(GetOracle());
  geometry->SetTrackPieces(pieces);
  geometry->SetPersistentBody(iRibbon.body);
  geometry->SetSidePersistentBody(iRibbon.body, side);
  track->SetGeoTrack(geometry);
}

/// Edges at ends where nobody goes on come from the faces beside them.
void Constructor::ReportFreeEnds(QORPersistentCellsJournal* ioJournal) {
  if (!ioJournal || !QORAutoBaseReaches(GetOracle(), QORVUXVersionLevel_AutoFillet_SkinJournal)) return;
  for (int end : {1, -1}) {
    QORAutoBaseLinkTrack* const track = GetLinearZone()->GetEndLinkTrack(end);
    if (!track || track->GetOtherZone(GetLinearZone()) || !track->GetGeoTrack()) continue;
    QORListPtrQORPersistentCell cells, sides;
    track->GetGeoTrack()->GetCells(cells);
    track->GetGeoTrack()->GetSideFaces(-track->GetOrientationInZone(GetLinearZone()), sides);
    for (int i = 1; cells.Size() == sides.Size() && i <= cells.Size(); i++) {
      QORListPtrQORPersistentCell origin;
      origin.Append(sides[i]);
      if (cells[i]) ioJournal->ReportCreation(cells[i], origin);
    }
  }
}

// ------------------------------------------------------------------ the ribbon

void Constructor::ConstructBuildableObject(QORAutoBaseConstructionContext* iContext,
                                           QORPersistentCellsJournal* ioJournal) {
  QORAutoBaseLinearZone* const zone = GetLinearZone();
  QORAutoBaseThreadContext* const context = QORVUXCheck(iContext)->GetThreadContext();
  QORPersistentCellFactory* const names = QORVUXCheck(GetOracle()->GetPersistentCellFactory());
  for (int end : {1, -1})
    if (QORAutoBaseLinkTrack* const track = zone->GetEndLinkTrack(end); track && track->GetGeoTrack())
      return SetFailure();

  Ribbon ribbon;
  CreateRibbonBody(iContext, ioJournal, ribbon);
  if (ribbon.body && (ribbon.endEdges[0].Locate(nullptr) || ribbon.endEdges[1].Locate(nullptr)))
    names->RemoveBody(ribbon.body);
  for (int end : {1, -1})
    if (ribbon.body && ribbon.endEdges[end < 0].Size() && !zone->GetNeighbourZone(end) &&
        !EndOnFacesBeyond(end, context, ribbon))
      names->RemoveBody(ribbon.body);
  if (!ribbon.body) return SetFailure();
  QORVUXCheck(ribbon.body->GetBody(context));

  for (int end : {1, -1})
    if (ribbon.endEdges[end < 0].Size()) BuildEnd(end, ribbon, context);

  QORPersistentShell* const shell = ribbon.body->CreatePersistentShell(context);
  if (shell) {
    QORAutoBaseColor colour;
    GetShellColour(colour);
    shell->SetColor(colour);
  }
  zone->SetShell(shell, GetShellDisplayIndex());
  zone->SetShellIndex(ribbon.shellIndex);

  QORAutoOpConstructionContext* const own = iContext->GetAsAutoOpConstructionContext();
  QORPersistentBody* const construction = own ? own->ReadConstructionBody() : nullptr;
  if (construction && !ribbon.body->MergeBodyInto(context, construction)) {
    QORListPtrQORTopRibObject traced;
    traced.Append(zone);
    Trace("#t : Merge failed (#o)", &traced);
    SetFailure();
  } else {
    zone->SetResultBody(ribbon.body);
    SetBuilt();
    QORListPtrQORPersistentFace faces;
    if (shell && KeepShellFaces()) shell->GetPersistentFaces(faces), zone->SetFaces(faces);
    OnBuilt();
  }
  ReportFreeEnds(ioJournal);
}

void QORAutoBaseLinearZoneConstructor2::ConstructBuildableObject(QORAutoBaseConstructionContext* iContext,
                                                                 QORPersistentCellsJournal* ioJournal) {
  PrepareRibbon(QORVUXCheck(iContext)->GetThreadContext(), ioJournal) ? SetBuilt() : SetFailure();
}
