#include "AutoBase/GeoTrack.h"

#include <algorithm>

#include "Persistence/PersistentBody.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

QORVUXImplementMetaClass(QORAutoBaseTrackPiece, QOROracleObject);
QORVUXImplementMetaClass(QORAutoBaseGeoTrack, QOROracleObject);
QORVUXImplementMetaClass(QORAutoBaseGeoTrackBag, QOROracleObject);
QORVUXImplementMetaClass(QORAutoBaseGeoVertex, QOROracleObject);

using Piece = QORAutoBaseTrackPiece;
using GeoTrack = QORAutoBaseGeoTrack;
using Bag = QORAutoBaseGeoTrackBag;

namespace {

int RankOfSide(int iSide) {
  if (!iSide) QORVUXnull("a side is +1 or -1");
  return iSide < 0;
}

unsigned CountDown(std::atomic<unsigned>& ioReferences) { return ioReferences ? --ioReferences : 0; }

Piece* FindPieceOf(const QORListPtrQORAutoBaseTrackPiece& iPieces, const QORPersistentCell* iCell) {
  for (Piece* piece : iPieces)
    if (piece->GetCell() == iCell) return piece;
  return nullptr;
}

void RemovePersistentBody(QORPersistentBody* iBody) {
  QORVUXCheck(iBody->GetPersistentCellFactory())->RemoveBody(iBody);
}

}  // namespace

// ------------------------------------------------------------------ a piece

QORPersistentCell* Piece::GetSideFace(int iSide) const {
  if (iSide != 1 && iSide != -1) AutoFilletInternalError();
  return _faces[iSide < 0];
}
void Piece::SetSideFace(int iSide, QORPersistentCell* iFace) {
  if (iSide != 1 && iSide != -1) AutoFilletInternalError();
  _faces[iSide < 0] = iFace;
}
void Piece::MergeSides(const Piece& iOther) {
  if (_cell != iOther._cell || _orientation != iOther._orientation) AutoFilletInternalError();
  for (int i = 0; i < 2; i++)
    if (!_faces[i]) _faces[i] = iOther._faces[i];
}

void Piece::ReportSideInJournal(QORAutoBaseThreadContext* iContext, QORVUXJournalList* ioJournal,
                                QORPersistentBody* iTrackBody, QORPersistentBody* iSideBody, int iSide) const {
  QORPersistentCell* const face = GetSideFace(iSide);
  if (!_cell || !face) return;
  const auto shown = [&](QORPersistentCell* iName, QORPersistentBody* iBody) {
    QORListPtrQORCell cells;
    iName->GetRepresentationInContainer(iContext, QORVUXCheck(iBody), cells);
    QORListPtrQORGeometry objects;
    for (QORCell* cell : cells) objects.Append(cell);
    return objects;
  };
  QORVUXCheck(ioJournal)->ReportUnspecModify(shown(face, iSideBody), shown(_cell, iTrackBody));
}

bool Piece::CreateTrackPieces(QORTopOracle* iOracle, const QORListPtrQORPersistentCell& iCells,
                              const QORRawCollint& iOrientations, const QORListPtrQORPersistentCell& iSideFaces,
                              const QORRawCollint& iSides, QORListPtrQORAutoBaseTrackPiece& ioPieces) {
  const int count = iCells.Size(), faces = iSideFaces.Size();
  if (iOrientations.Size() != count || (faces && (faces != count || iSides.Size() != count))) return false;
  std::vector<std::unique_ptr<Piece>> pieces;
  for (int i = 1; i <= count; i++) {
    pieces.push_back(std::make_unique<Piece>(iOracle));
    pieces.back()->SetCell(QORVUXCheck(iCells[i]), iOrientations[i]);
    if (faces) pieces.back()->SetSideFace(iSides[i], QORVUXCheck(iSideFaces[i]));
  }
  for (auto& piece : pieces) ioPieces.Append(piece.release());
  return true;
}

// ------------------------------------------------------------------ a track

GeoTrack* GeoTrack::CreateDegenerated(QORTopOracle* iOracle) {
  auto* const track = new GeoTrack(iOracle);
  track->_degenerated = true;
  return track;
}
unsigned GeoTrack::Release() {
  const unsigned left = CountDown(_references);
  if (!left) delete this;
  return left;
}
GeoTrack::~QORAutoBaseGeoTrack() {
  for (Piece* piece : _pieces) delete piece;
  for (QORPersistentBody* body : _owned) RemovePersistentBody(body);
}

void GeoTrack::SetTrackPieces(const QORListPtrQORAutoBaseTrackPiece& iPieces) {
  for (Piece* piece : iPieces) QORVUXCheck(piece);
  for (Piece* piece : _pieces)
    if (!iPieces.Locate(piece)) delete piece;
  _pieces = iPieces;
}
void GeoTrack::GetCells(QORListPtrQORPersistentCell& ioCells, QORRawCollint* ioOrientations) const {
  for (const Piece* piece : _pieces) {
    ioCells.Append(piece->GetCell());
    if (ioOrientations) ioOrientations->Append(piece->GetOrientation());
  }
}
void GeoTrack::GetSideFaces(int iSide, QORListPtrQORPersistentCell& ioFaces) const {
  for (const Piece* piece : _pieces) ioFaces.Append(piece->GetSideFace(iSide));
}
void GeoTrack::RemovePiecesOf(const GeoTrack& iOther) {
  QORListPtrQORAutoBaseTrackPiece kept;
  for (Piece* piece : _pieces)
    if (!FindPieceOf(iOther._pieces, piece->GetCell())) kept.Append(piece);
  SetTrackPieces(kept);
}
bool GeoTrack::MergeIfSamePieces(const GeoTrack& iOther) {
  if (_pieces.Size() != iOther._pieces.Size()) return false;
  std::vector<const Piece*> others;
  for (const Piece* piece : _pieces) {
    const Piece* const other = FindPieceOf(iOther._pieces, piece->GetCell());
    if (!other || other->GetOrientation() != piece->GetOrientation()) return false;
    others.push_back(other);
  }
  for (int i = 1; i <= _pieces.Size(); i++) _pieces[i]->MergeSides(*others[i - 1]);
  return true;
}

QORPersistentBody* GeoTrack::GetSidePersistentBody(int iSide) const { return _sideBodies[RankOfSide(iSide)]; }
void GeoTrack::SetSidePersistentBody(QORPersistentBody* iBody, int iSide) { _sideBodies[RankOfSide(iSide)] = iBody; }
void GeoTrack::AddOwnedBody(QORPersistentBody* iBody) {
  if (std::find(_owned.begin(), _owned.end(), QORVUXCheck(iBody)) == _owned.end()) _owned.push_back(iBody);
}

// ------------------------------------------------------------------ its cells in a body

bool GeoTrack::ComputeSideFaces(QORAutoBaseThreadContext* iContext, int iSide, QORPersistentBody* iContainer,
                                QORPersistentBody* iFaces) {
  QORBody* const body = QORVUXCheck(QORVUXCheck(iFaces)->GetBody(iContext));
  bool complete = true;
  for (Piece* piece : _pieces) {
    QORListPtrQORCell edges;
    piece->GetCell()->GetRepresentationInContainer(iContext, QORVUXCheck(iContainer), edges);
    QORListPtrQORCell faces;
    for (QORCell* edge : edges) TopologicalBasic::GetBnddCells(edge, body, faces);
    if (faces.Size())
      piece->SetSideFace(iSide, QORPersistentCell::GetUniquePersistentCellFromQORCell(
                                    GetOracle()->GetPersistentCellFactory(), faces[faces.Size()]));
    else
      complete = false;
  }
  return complete;
}

void GeoTrack::GetRepresentationInContainer(QORAutoBaseThreadContext* iContext, QORPersistentBody* iContainer,
                                            QORListPtrQORCell& oEdges, QORRawCollint* oOrientations,
                                            QORRawCollint* oPieces) const {
  oEdges.RemoveAll();
  if (oOrientations) oOrientations->RemoveAll();
  if (oPieces) oPieces->RemoveAll();
  for (int i = 1; i <= _pieces.Size(); i++) {
    QORListPtrQORCell edges;
    QORRawCollint directions;
    _pieces[i]->GetCell()->GetRepresentationInContainer(iContext, iContainer, edges, &directions);
    for (int j = 1; j <= edges.Size(); j++) {
      oEdges.Append(edges[j]);
      if (oOrientations) oOrientations->Append(directions[j] * _pieces[i]->GetOrientation());
      if (oPieces) oPieces->Append(i);
    }
  }
}

bool GeoTrack::GetExtremityVertices(QORAutoBaseThreadContext* iContext, QORPersistentBody* iContainer,
                                    QORVertex*& oStart, QORVertex*& oEnd, QORListPtrQOREdge* oEndEdges) const {
  QORListPtrQORCell cells;
  QORRawCollint orientations;
  GetRepresentationInContainer(iContext, iContainer, cells, &orientations);
  QORListPtrQOREdge edges;
  QORRawCollint directions;
  for (int i = 1; i <= cells.Size(); i++) {
    QOREdge* const edge = cells[i]->CastToEdge();
    if (edge && edges.AppendUnique(edge)) directions.Append(orientations[i]);
  }
  return QORPersistentUtilities::FindPseudoWireExtremities(edges, directions, oStart, oEnd, oEndEdges);
}

QORBody* GeoTrack::CreateExtractBody(QORAutoBaseThreadContext* iContext, QORPersistentBody* iBody,
                                     QORListPtrQORPersistentCell* oCells) const {
  QORListPtrQORPersistentCell cells;
  QORRawCollint orientations;
  GetCells(cells, &orientations);
  if (oCells) *oCells = cells;
  return QORVUXCheck(iBody)->CreateExtractBody(iContext, cells, &orientations);
}
void GeoTrack::ReportSideInJournal(QORAutoBaseThreadContext* iContext, QORVUXJournalList* ioJournal, int iSide) const {
  QORPersistentBody* const side = GetSidePersistentBody(iSide);
  if (!side) return;
  for (const Piece* piece : _pieces) piece->ReportSideInJournal(iContext, ioJournal, _body, side, iSide);
}

// ------------------------------------------------------------------ a bag

void Bag::AddGeoTrack(GeoTrack* iTrack, int iKey) {
  for (const auto& [key, track] : _tracks)
    if (key == iKey) AutoFilletInternalError();
  if (iTrack) iTrack->AddRef();
  _tracks.emplace_back(iKey, iTrack);
}
void Bag::AppendTo(Bag& ioOther) const {
  for (const auto& [key, track] : std::vector(_tracks)) ioOther.AddGeoTrack(track, key);
}
void Bag::Clear() {
  for (const auto& [key, track] : _tracks)
    if (track) track->Release();
  _tracks.clear();
}
GeoTrack* Bag::GetGeoTrack(int iKey) const {
  for (const auto& [key, track] : _tracks)
    if (key == iKey) return track;
  return nullptr;
}
GeoTrack* Bag::GetBorderGeoTrack(int iSide) const {
  if (iSide != 1 && iSide != -1) QORVUXnull("a side is +1 or -1");
  return GetGeoTrack(iSide > 0 ? BorderPlus : BorderMinus);
}
GeoTrack* Bag::GetEndGeoTrack(int iSide) const {
  if (iSide != 1 && iSide != -1) QORVUXnull("a side is +1 or -1");
  return GetGeoTrack(iSide > 0 ? EndPlus : EndMinus);
}

// ------------------------------------------------------------------ a vertex

unsigned QORAutoBaseGeoVertex::Release() {
  const unsigned left = CountDown(_references);
  if (!left) delete this;
  return left;
}
QORPersistentVertex* QORAutoBaseGeoVertex::ProvidePersistentVertex(QORPersistentCellFactory& iNames) {
  const std::lock_guard lock(_naming);
  if (!_vertex) _vertex = iNames.CreatePersistentVertex();
  return _vertex;
}
long QORAutoBaseGeoVertex::GetMathPoint(QORAutoBaseThreadContext* iContext, QORMathPoint& oPoint) const {
  QORPersistentVertex* const name = _vertex;
  QORPersistentBody* const container = _container;
  QORVertex* const vertex = name && container ? name->GetVertexRepresentation(iContext, container) : nullptr;
  return vertex ? vertex->GetMathPoint(oPoint) : E_FAIL;
}
