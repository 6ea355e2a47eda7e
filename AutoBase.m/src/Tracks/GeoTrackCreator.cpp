#include "AutoBase/GeoTrackCreator.h"

#include <algorithm>

#include "AutoBase/Levels.h"
#include "AutoBase/Utilities.h"
#include "Persistence/PersistentBody.h"
#include "Topology/JournalTools.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

QORVUXImplementMetaClass(QORAutoBaseGeoTrackDeclaration, QOROracleObject);
QORVUXImplementMetaClass(QORAutoBaseGeoTrackKnowledge, QOROracleObject);
QORVUXImplementMetaClass(QORAutoBaseGeoTrackFollowThroughJournalKnowledge, QORAutoBaseGeoTrackKnowledge);
QORVUXImplementMetaClass(QORAutoBaseGeoTrackContextualKnowledge, QORAutoBaseGeoTrackKnowledge);
QORVUXImplementMetaClass(QORAutoBaseGeoTrackMonoEdgeKnowledge, QORAutoBaseGeoTrackContextualKnowledge);
QORVUXImplementMetaClass(QORAutoBaseGeoTrackSurroundedKnowledge, QORAutoBaseGeoTrackContextualKnowledge);
QORVUXImplementMetaClass(QORAutoBaseGeoTrackCreator, QOROracleObject);

using Declaration = QORAutoBaseGeoTrackDeclaration;
using Knowledge = QORAutoBaseGeoTrackKnowledge;
using FollowKnowledge = QORAutoBaseGeoTrackFollowThroughJournalKnowledge;
using ContextualKnowledge = QORAutoBaseGeoTrackContextualKnowledge;
using MonoEdgeKnowledge = QORAutoBaseGeoTrackMonoEdgeKnowledge;
using SurroundedKnowledge = QORAutoBaseGeoTrackSurroundedKnowledge;
using Creator = QORAutoBaseGeoTrackCreator;
using GeoTrack = QORAutoBaseGeoTrack;
using Piece = QORAutoBaseTrackPiece;

/// Two borders may not claim the same edge.
static constexpr short QORVUXVersionLevel_Fillet_R17SP5 = 3001;
/// Faces that left nothing are followed by their edges.
static constexpr short QORVUXVersionLevel_AutoBase_FixForGeoTrackFollower = 10011;

// ------------------------------------------------------------------ what is wanted

Declaration::QORAutoBaseGeoTrackDeclaration(Creator* iOwner, int iOrientation, int iPriority)
    : QOROracleObject(QORVUXCheck(iOwner)->GetOracle()),
      _owner(iOwner),
      _orientation(iOrientation),
      _priority(iPriority) {}
Declaration::~QORAutoBaseGeoTrackDeclaration() { SetGeoTrack(nullptr); }

void Declaration::LinkTo(Declaration* iNext) {
  _next = QORVUXCheck(iNext);
  iNext->_previous = this;
}
Declaration* Declaration::GetNeighbour(int iSide) const {
  if (!iSide) AutoFilletInternalError();
  return iSide > 0 ? _next : _previous;
}
void Declaration::SetSupport(const QORListPtrQORPersistentCell& iEdges, QORPersistentBody* iContainer, bool iRestricted,
                             bool iInclusion) {
  QORListPtrQORPersistentBody containers;
  if (iContainer) containers.Append(iContainer);
  SetSupportAndCells(iEdges, containers, iRestricted, iInclusion);
}
void Declaration::SetSupportAndCells(const QORListPtrQORPersistentCell& iEdges,
                                     const QORListPtrQORPersistentBody& iContainers, bool iRestricted,
                                     bool iInclusion) {
  _support = iEdges, _containers = iContainers;
  _restricted = iRestricted, _inclusion = iInclusion;
}
const QORListPtrQORPersistentCell& Declaration::GetSupport(bool& oRestricted, bool& oInclusion) const {
  oRestricted = _restricted, oInclusion = _inclusion;
  return _support;
}
void Declaration::SetGeoTrack(GeoTrack* iGeoTrack) {
  if (iGeoTrack) iGeoTrack->AddRef();
  if (_geoTrack) _geoTrack->Release();
  _geoTrack = iGeoTrack;
}

bool Declaration::SharesEdges(const Declaration& iOther) const {
  if (!_geoTrack || !iOther._geoTrack) return false;
  QORListPtrQORPersistentCell own, others;
  _geoTrack->GetCells(own), iOther._geoTrack->GetCells(others);
  return std::any_of(own.begin(), own.end(), [&](const QORPersistentCell* iCell) { return others.Locate(iCell); });
}
bool Declaration::ResolveSharedEdges(Declaration& ioOther) {
  if (_priority == ioOther._priority || !_geoTrack || !ioOther._geoTrack) return false;
  if (_priority < ioOther._priority)
    _geoTrack->RemovePiecesOf(*ioOther._geoTrack);
  else
    ioOther._geoTrack->RemovePiecesOf(*_geoTrack);
  return true;
}

// ------------------------------------------------------------------ what all ways to find it share

QORPersistentEdge* Knowledge::FindPersistentEdge(QOREdge* iEdge, QORPersistentBody* iBody, int& oOrientation) const {
  QORAutoBaseThreadContext* const context = GetDeclaration()->GetOwner()->GetThreadContext();
  oOrientation = 0;
  bool restricted = false, inclusion = false;
  const QORListPtrQORPersistentCell& support = GetDeclaration()->GetSupport(restricted, inclusion);
  QORListPtrQORPersistentBody containers = GetDeclaration()->GetContainers();
  containers.RemoveNulls();
  if (support.Size() && !containers.Size()) containers.Append(QORVUXCheck(support[1])->GetDefaultContainer());

  const QORAutoBaseUtilities utilities(GetOracle(), context);
  const auto match = [&](QOREdge* iKnown) {
    if (utilities.TestWetherTwoEdgesHaveSameVertices(iEdge, iKnown, oOrientation)) return true;
    return inclusion &&
           utilities.TestWetherTwoEdgesHaveACommonVertexAndOneIsIncludedInTheOtherOne(iEdge, iKnown, oOrientation) &&
           oOrientation;
  };
  for (QORPersistentBody* container : containers)
    for (QORPersistentCell* cell : support) {
      QORPersistentEdge* const name = QORVUXCheck(QORVUXCheck(cell)->GetAsPersistentEdge());
      QOREdge* const known = container ? name->GetEdgeRepresentation(context, container) : nullptr;
      if (!known || !match(known)) continue;
      name->SetRepresentationInContainer(context, iBody, iEdge, oOrientation);
      return name;
    }
  if (!support.Size()) {
    QORListPtrQORPersistentCell names;
    QORPersistentCell::GetPersistentCellListFromQORCell(GetOracle()->GetPersistentCellFactory(), iEdge, names);
    for (QORPersistentCell* name : names) {
      QORListPtrQORCell shown;
      QORRawCollint directions;
      name->GetRepresentationInContainer(context, iBody, shown, &directions);
      const int at = shown.Locate(iEdge);
      if (!at || !name->GetAsPersistentEdge()) continue;
      oOrientation = directions[at];
      return name->GetAsPersistentEdge();
    }
  }
  oOrientation = 0;
  if (restricted) return nullptr;
  oOrientation = 1;
  return QORVUXCheck(iBody->AddQOREdge(context, iEdge, 1));
}

namespace {

/// The one face of the edge's shell there, by name; null when it has none or several.
QORPersistentCell* NameOfOnlyFace(QOREdge* iEdge, Creator& ioCreator) {
  QORBody* const body = QORVUXCheck(ioCreator.GetPersistentBody()->GetBody(ioCreator.GetThreadContext()));
  QORFace* faces[2] = {};
  if (QORTopTools::GetBnddFacesOnShell(iEdge, QORTopTools::GetShell(body, iEdge), body, faces, 2) != 1) return nullptr;
  return QORPersistentCell::GetUniquePersistentCellFromQORCell(ioCreator.GetOracle()->GetPersistentCellFactory(),
                                                               faces[0]);
}

GeoTrack* MakeGeoTrack(QORTopOracle* iOracle, std::vector<std::unique_ptr<Piece>> iPieces) {
  if (iPieces.empty()) return nullptr;
  QORListPtrQORAutoBaseTrackPiece pieces;
  for (auto& piece : iPieces) pieces.Append(piece.release());
  auto* const track = new GeoTrack(iOracle);
  track->SetTrackPieces(pieces);
  return track;
}

}  // namespace

// ------------------------------------------------------------------ through the journal

FollowKnowledge::QORAutoBaseGeoTrackFollowThroughJournalKnowledge(QORTopOracle* iOracle, Declaration* iDeclaration,
                                                                  QORTopJournalSpy* iSpy, QORVUXJournalList* iJournal,
                                                                  const QORListPtrQORCell& iCells, bool iAsSideFaces)
    : Knowledge(iOracle, iDeclaration),
      _spy(QORVUXCheck(iSpy)),
      _journal(iJournal),
      _cells(iCells),
      _asSideFaces(iAsSideFaces) {}
FollowKnowledge::QORAutoBaseGeoTrackFollowThroughJournalKnowledge(QORTopOracle* iOracle, Declaration* iDeclaration,
                                                                  QORTopJournalSpy* iSpy, QORVUXJournalList* iJournal,
                                                                  const QORListPtrQORPersistentCell& iNames,
                                                                  QORPersistentBody* iSource, bool iAsSideFaces)
    : Knowledge(iOracle, iDeclaration),
      _spy(QORVUXCheck(iSpy)),
      _journal(iJournal),
      _names(iNames),
      _source(QORVUXCheck(iSource)),
      _asSideFaces(iAsSideFaces) {}
FollowKnowledge::QORAutoBaseGeoTrackFollowThroughJournalKnowledge(QORTopOracle* iOracle, Declaration* iDeclaration,
                                                                  QORTopJournalSpy* iSpy, QORVUXJournalList* iJournal,
                                                                  QORPersistentBody* iSource, GeoTrack* iFormer)
    : Knowledge(iOracle, iDeclaration),
      _spy(QORVUXCheck(iSpy)),
      _journal(iJournal),
      _source(QORVUXCheck(iSource)),
      _former(QORVUXCheck(iFormer)) {}

GeoTrack* FollowKnowledge::CreateGeoTrack(Creator& iCreator) {
  QORAutoBaseThreadContext* const context = iCreator.GetThreadContext();
  QORPersistentBody* const target = iCreator.GetPersistentBody();
  const int orientation = GetDeclaration()->GetOrientation();

  // What to follow, each with the face that lies beside it.
  std::vector<std::pair<QORCell*, QORPersistentCell*>> followed;
  const auto follow = [&](QORPersistentCell* iName, QORPersistentCell* iBeside) {
    QORListPtrQORCell cells;
    QORVUXCheck(iName)->GetRepresentationInContainer(context, _source, cells);
    for (QORCell* cell : cells) followed.emplace_back(cell, iBeside);
  };
  if (_former)
    for (const Piece* piece : _former->GetTrackPieces()) follow(piece->GetCell(), piece->GetSideFace(orientation));
  else if (_source)
    for (QORPersistentCell* name : _names) follow(name, _asSideFaces ? name : nullptr);
  else
    for (QORCell* cell : _cells)
      followed.emplace_back(QORVUXCheck(cell), _asSideFaces ? QORPersistentCell::GetUniquePersistentCellFromQORCell(
                                                                  GetOracle()->GetPersistentCellFactory(), cell)
                                                            : nullptr);

  std::vector<std::unique_ptr<Piece>> pieces;
  QORListPtrQOREdge found;
  for (const auto& [cell, beside] : followed) {
    QORListPtrQORCell images;
    _spy->SpyCell(cell, _journal, images, target->GetBody(context));
    if (!images.Size() && cell->CastToFace() &&
        QORAutoBaseReaches(GetOracle(), QORVUXVersionLevel_AutoBase_FixForGeoTrackFollower)) {
      QORListPtrQORCell edges;
      cell->GetCells(1, edges);
      for (QORCell* edge : edges) _spy->SpyCell(edge, _journal, images, target->GetBody(context));
    }
    for (QORCell* image : images) {
      QOREdge* const edge = image->CastToEdge();
      if (!edge || !edge->GetUsableGeometry(0, 8) || !found.AppendUnique(edge)) continue;
      int sense = 0;
      QORPersistentEdge* const name = FindPersistentEdge(edge, target, sense);
      sense *= iCreator.GetBorderEdgeOrientation(edge) * orientation;
      if (!name || !sense) return nullptr;
      auto& piece = pieces.emplace_back(std::make_unique<Piece>(GetOracle()));
      piece->SetCell(name, sense);
      if (beside) piece->SetSideFace(orientation, beside);
      if (QORPersistentCell* const face = NameOfOnlyFace(edge, iCreator)) piece->SetSideFace(-orientation, face);
    }
  }
  if (pieces.size() < 2) return MakeGeoTrack(GetOracle(), std::move(pieces));

  // The journal knows no order: that of the border is the order of the track.
  QORListPtrQOREdge loop;
  QORRawCollint senses;
  iCreator.GetBorderLoop(QORTopTools::GetShell(target->GetBody(context), found[1]), found[1], loop, senses);
  const int length = loop.Size();
  int start = 1;
  while (start <= length && !(found.Locate(loop[start]) && !found.Locate(loop[(start + length - 2) % length + 1])))
    start++;
  std::vector<std::unique_ptr<Piece>> sorted;
  for (int i = 0; i < length; i++)
    if (const int at = found.Locate(loop[(start - 1 + i) % length + 1])) sorted.push_back(std::move(pieces[at - 1]));
  if (orientation < 0) std::reverse(sorted.begin(), sorted.end());
  for (auto& piece : pieces)
    if (piece) sorted.push_back(std::move(piece));  // on another loop
  return MakeGeoTrack(GetOracle(), std::move(sorted));
}

// ------------------------------------------------------------------ by the neighbours

GeoTrack* ContextualKnowledge::CreateFromEdges(const QORListPtrQOREdge& iEdges, const QORRawCollint& iOrientations,
                                               Creator& iCreator) const {
  const int orientation = GetDeclaration()->GetOrientation(), count = iEdges.Size();
  QORListPtrQORPersistentCell names;
  QORRawCollint senses;
  for (int i = 1; i <= count; i++) {  // along the track
    const int at = orientation < 0 ? count + 1 - i : i;
    int sense = 0;
    QORPersistentEdge* const name = FindPersistentEdge(iEdges[at], iCreator.GetPersistentBody(), sense);
    if (!name) return nullptr;
    names.Append(name), senses.Append(sense * iOrientations[at] * orientation);
  }
  QORListPtrQORAutoBaseTrackPiece pieces;
  if (!names.Size() || !Piece::CreateTrackPieces(GetOracle(), names, senses, {}, {}, pieces)) return nullptr;
  for (int i = 1; i <= count; i++)
    if (QORPersistentCell* const face = NameOfOnlyFace(iEdges[orientation < 0 ? count + 1 - i : i], iCreator))
      pieces[i]->SetSideFace(-orientation, face);
  auto* const track = new GeoTrack(GetOracle());
  track->SetTrackPieces(pieces);
  return track;
}

namespace {

QORListPtrQOREdge EdgesOf(const Declaration* iDeclaration, Creator& ioCreator) {
  QORListPtrQORCell cells;
  QORVUXCheck(QORVUXCheck(iDeclaration)->GetGeoTrack())
      ->GetRepresentationInContainer(ioCreator.GetThreadContext(), ioCreator.GetPersistentBody(), cells);
  QORListPtrQOREdge edges;
  for (QORCell* cell : cells)
    if (cell->CastToEdge()) edges.Append(cell->CastToEdge());
  return edges;
}

/// The border that holds an edge, to be walked from there.
struct Walk {
  Walk(const QORListPtrQOREdge& iEdges, Creator& ioCreator) {
    QOREdge* const edge = iEdges.Size() ? iEdges[1] : nullptr;
    if (!edge || !ioCreator.IsBorderEdge(edge)) return;
    QORBody* const body = ioCreator.GetPersistentBody()->GetBody(ioCreator.GetThreadContext());
    ioCreator.GetBorderLoop(QORTopTools::GetShell(body, edge), edge, loop, orientations);
    at = loop.Locate(edge);
  }
  /// To the first edge that is none of these; false when there is no such edge.
  bool Leave(const QORListPtrQOREdge& iEdges, int iDirection) {
    for (int i = 0; i < loop.Size(); i++, Go(iDirection))
      if (!iEdges.Locate(loop[at])) return true;
    return false;
  }
  void Go(int iDirection) { at = (at - 1 + iDirection + loop.Size()) % loop.Size() + 1; }

  QORListPtrQOREdge loop;  // empty: the edge is on no border
  QORRawCollint orientations;
  int at = 0;
};

}  // namespace

bool MonoEdgeKnowledge::CanCreateGeoTrack(const QORListPtrQORAutoBaseGeoTrackKnowledge&) {
  const Declaration *const next = GetDeclaration()->GetNeighbour(1), *const previous =
                                                                         GetDeclaration()->GetNeighbour(-1);
  return (next && next->GetGeoTrack()) || (previous && previous->GetGeoTrack());
}
GeoTrack* MonoEdgeKnowledge::CreateGeoTrack(Creator& iCreator) {
  const Declaration* const next = GetDeclaration()->GetNeighbour(1);
  const bool beforeNext = next && next->GetGeoTrack();
  const QORListPtrQOREdge known = EdgesOf(beforeNext ? next : GetDeclaration()->GetNeighbour(-1), iCreator);
  Walk walk(known, iCreator);
  if (!walk.Leave(known, beforeNext ? -1 : 1)) return nullptr;
  QORListPtrQOREdge edge;
  QORRawCollint orientation;
  edge.Append(walk.loop[walk.at]), orientation.Append(walk.orientations[walk.at]);
  return CreateFromEdges(edge, orientation, iCreator);
}

bool SurroundedKnowledge::CanCreateGeoTrack(const QORListPtrQORAutoBaseGeoTrackKnowledge&) {
  const Declaration *const next = GetDeclaration()->GetNeighbour(1), *const previous =
                                                                         GetDeclaration()->GetNeighbour(-1);
  return next && next->GetGeoTrack() && previous && previous->GetGeoTrack();
}
GeoTrack* SurroundedKnowledge::CreateGeoTrack(Creator& iCreator) {
  const QORListPtrQOREdge before = EdgesOf(GetDeclaration()->GetNeighbour(-1), iCreator),
                          after = EdgesOf(GetDeclaration()->GetNeighbour(1), iCreator);
  Walk walk(before, iCreator);
  if (!walk.Leave(before, 1)) return nullptr;
  QORListPtrQOREdge edges;
  QORRawCollint orientations;
  for (int i = 0; i < walk.loop.Size(); i++, walk.Go(1)) {
    if (after.Locate(walk.loop[walk.at])) return CreateFromEdges(edges, orientations, iCreator);
    edges.Append(walk.loop[walk.at]), orientations.Append(walk.orientations[walk.at]);
  }
  return nullptr;  // the next one lies on another border
}

// ------------------------------------------------------------------ the creator

Creator::~QORAutoBaseGeoTrackCreator() = default;

const std::vector<Creator::Loop>& Creator::GetLoops() {
  if (std::exchange(_loopsKnown, true)) return _loops;
  QORBody* const body = QORVUXCheck(GetPersistentBody()->GetBody(_context));
  QORListPtrQORDomain shells;
  body->GetDomains(shells, 2, 3);
  for (QORDomain* domain : shells) {
    QORShell* const shell = QORVUXCheck(domain->CastToShell());
    QORRawCollint sizes, orientations;
    QORListPtrQOREdge edges;
    QORAutoBaseUtilities(GetOracle(), _context).ComputeShellBorderEdges(body, shell, sizes, edges, orientations);
    int next = 1;
    for (const int size : sizes) {
      Loop& loop = _loops.emplace_back();
      loop.shell = shell;
      for (int i = 0; i < size; i++, next++)
        loop.edges.Append(edges[next]), loop.orientations.Append(orientations[next]);
    }
  }
  return _loops;
}
int Creator::GetNbBorderLoops() { return int(GetLoops().size()); }
void Creator::GetBorderLoop(QORShell* iShell, QOREdge* iEdge, QORListPtrQOREdge& oEdges, QORRawCollint& oOrientations) {
  for (const Loop& loop : GetLoops())
    if (loop.shell == iShell && loop.edges.Locate(iEdge)) {
      oEdges = loop.edges, oOrientations = loop.orientations;
      return;
    }
  AutoFilletInternalError();
}
bool Creator::IsBorderEdge(QOREdge* iEdge) {
  return std::any_of(GetLoops().begin(), GetLoops().end(),
                     [=](const Loop& iLoop) { return iLoop.edges.Locate(iEdge) > 0; });
}
int Creator::GetBorderEdgeOrientation(QOREdge* iEdge) {
  for (const Loop& loop : GetLoops())
    if (const int at = loop.edges.Locate(iEdge)) return loop.orientations[at];
  Trace("#t : GetBorderEdgeOrientation FAILURE");
  return 0;
}

void Creator::AddDefaultKnowledges() {
  for (Declaration* declaration : _declarations) {
    const bool served = std::any_of(_knowledges.begin(), _knowledges.end(), [=](const Knowledge* iKnowledge) {
      return iKnowledge->GetDeclaration() == declaration;
    });
    if (served || !declaration->GetNeighbour(1) || !declaration->GetNeighbour(-1)) continue;
    _defaults.push_back(std::make_unique<SurroundedKnowledge>(GetOracle(), declaration));
    _knowledges.Append(_defaults.back().get());
  }
}

bool Creator::CreateGeoTracks() {
  AddDefaultKnowledges();
  for (bool progress = _declarations.Size() > 0; progress;) {
    progress = false;
    for (Knowledge* knowledge : _knowledges) {
      if (knowledge->_done || knowledge->_discarded) continue;
      Declaration* const declaration = knowledge->GetDeclaration();
      if (declaration->GetGeoTrack()) {
        knowledge->_discarded = true;
      } else if (knowledge->CanCreateGeoTrack(_knowledges)) {
        declaration->SetGeoTrack(knowledge->CreateGeoTrack(*this));
        knowledge->_done = progress = true;
      }
    }
  }
  if (!std::all_of(_declarations.begin(), _declarations.end(),
                   [](const Declaration* iOne) { return iOne->GetGeoTrack() != nullptr; }))
    return false;
  return !QORAutoBaseReaches(GetOracle(), QORVUXVersionLevel_Fillet_R17SP5) || SettleSharedEdges();
}

bool Creator::SettleSharedEdges() {
  bool settled = true;
  for (int i = 1; i <= _declarations.Size(); i++)
    for (int j = i + 1; j <= _declarations.Size(); j++) {
      if (!_declarations[i]->SharesEdges(*_declarations[j])) continue;
      const bool resolved = _declarations[i]->ResolveSharedEdges(*_declarations[j]);
      Trace(resolved ? "#t: two geotracks are sharing persistent edges - OK"
                     : "#t: two geotracks are sharing persistent edges - KO");
      settled = settled && resolved;
    }
  return settled;
}
