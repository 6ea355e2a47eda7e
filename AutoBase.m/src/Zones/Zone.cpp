/*
 * Holds the ring of tracks that bounds a zone and what is built inside it. Tracks enter together
 * with their orientations, in ring order, and most other work here is a walk over that ring: to
 * update the tracks from their neighbours, to reach the zones behind link tracks, or to gather
 * what is to be sewn. The shell and the result body are handed in from outside, and the body is
 * removed from its factory when the zone forgets it. Flags for visited, sewn and ignored zones
 * steer the walks and the sewing.
 */
#include "AutoBase/Zone.h"

#include <deque>
#include <string>

#include "AutoBase/ExtractTrack.h"
#include "AutoBase/LinkTrack.h"
#include "AutoBase/PolyPoint.h"
#include "Base/Trace.h"
#include "Persistence/PersistentBody.h"
#include "QORAutoBaseMessages.h"
#include "Topology/Objects.h"
#include "Topology/Places.h"

QORVUXImplementMetaClass(QORAutoBaseZone, QORAutoBaseBuildableObject);

using Zone = QORAutoBaseZone;
using Track = QORAutoBaseTrack;
using LinkTrack = QORAutoBaseLinkTrack;

// Without this the result body would stay in its factory after the zone is gone.
Zone::~QORAutoBaseZone() { ForgetResultBody(); }

void Zone::FreeUselessDataAfterConstruction() {
  for (Track* track : _tracks)
    if (auto* const along = track->GetAsPolyLineExtractTrack()) along->DeleteInnerPointData();
}

// ------------------------------------------------------------------ its ring of tracks

void Zone::AddTrack(Track* iTrack, int iOrientation) {
  // Both lists grow together: the orientation at an index belongs to the track at that index, and
  // the journal report relies on it.
  QORVUXCheck(iTrack)->SetZone(iOrientation, this);
  _tracks.Append(iTrack), _orientations.Append(iOrientation);
}
// Indices start at 1, and there must be at least as many orientations as tracks.
void Zone::AddTracks(const QORListPtrQORAutoBaseTrack& iTracks, const QORRawCollint& iOrientations) {
  for (int i = 1; i <= iTracks.Size(); i++) AddTrack(iTracks[i], iOrientations[i]);
}

// Raises an internal error for a track outside the ring, since Locate then gives 0, and for a side
// other than 1 or -1.
Track* Zone::GetNeighbourTrack(const Track* iTrack, int iSide) const {
  const int position = _tracks.Locate(iTrack), count = _tracks.Size();
  if ((iSide != 1 && iSide != -1) || !position) AutoFilletInternalError();
  // Adding count keeps the remainder from going negative. In a ring of 4, side -1 of position 1
  // gives (0 - 1 + 4) % 4 + 1 = 4, and side 1 of position 4 gives 1. A lone track is its own
  // neighbour.
  return _tracks[(position - 1 + iSide + count) % count + 1];
}

void Zone::CreateGeoVerticesOfTracks() {
  for (Track* track : _tracks) track->CreateGeoVertices();
}
void Zone::UpdateTracks(QORListPtrQORAutoBaseBuildableObject& ioObjects) {
  // The loop runs over a copy, so it stays valid if an update changes the ring. Neighbours are
  // still looked up in the live ring, so a track that has left it by its turn raises the internal
  // error.
  const QORListPtrQORAutoBaseTrack tracks = _tracks;
  for (Track* track : tracks) UpdateTrack(track, GetNeighbourTrack(track, -1), GetNeighbourTrack(track, 1), ioObjects);
}
void Zone::UpdateTrack(Track* ioTrack, Track* iPrevious, Track* iNext,
                       QORListPtrQORAutoBaseBuildableObject& ioObjects) {
  // The overload follows the static type, so from here the track gets the one for any zone, even
  // if this object is a hard or linear zone.
  ioTrack->UpdateFromZone(this, iPrevious, iNext, ioObjects);
}
void Zone::GetFreeEndVertices(QORListPtrQORPersistentVertex& oVertices) {
  oVertices.RemoveAll();
  for (Track* track : _tracks) {
    QORListPtrQORPersistentVertex vertices;  // of this track: it may empty the list
    track->GetFreeEndVertices(vertices);
    oVertices.Append(vertices);
  }
}

// ------------------------------------------------------------------ its neighbours

void Zone::GetNeighbourZones(QORListPtrQORAutoBaseZone& ioZones, bool iSkipVisited, bool iMarkVisited) {
  // Appends without clearing. Two links to the same zone give it twice, unless both flags are set:
  // then the first link marks it and the second skips it.
  for (Track* track : _tracks) {
    LinkTrack* const link = track->GetAsLinkTrack();
    Zone* const zone = link ? link->GetOtherZone(this) : nullptr;
    if (!zone || (iSkipVisited && zone->_visited)) continue;
    ioZones.Append(zone);
    if (iMarkVisited) zone->_visited = true;
  }
}
void Zone::CollectConnectedZones(QORListPtrQORAutoBaseZone& oZones) {
  oZones.RemoveAll();
  // A zone that was reached before yields an empty list, so a caller looping over many zones gets
  // each connected group once. The marks are not cleared here.
  if (_visited) return;
  _visited = true;
  oZones.Append(this);
  // The list is also the queue: it grows while the loop reads it, so its size must be asked anew
  // at each step. With A linked to B and B to C, A appends B, B appends C, and C adds nothing.
  for (int i = 1; i <= oZones.Size(); i++) oZones[i]->GetNeighbourZones(oZones, true, true);
}

// ------------------------------------------------------------------ what was built

void Zone::SetShell(QORPersistentShell* iShell, int /*iDisplayIndex*/) { _shell = iShell; }
void Zone::SetResultBody(QORPersistentBody* iBody, const QORListPtrQORPersistentCell* iCells) {
  _resultBody = iBody;
  // Without a list the cells of an earlier body are dropped, not kept.
  _resultCells = iCells ? *iCells : QORListPtrQORPersistentCell();
}
void Zone::ForgetResultBody() {
  // The body is asked for its factory, so this has to come before the pointer is cleared. The
  // cleared pointer makes a second call do nothing here.
  if (_resultBody) QORVUXCheck(_resultBody->GetPersistentCellFactory())->RemoveBody(_resultBody);
  _resultBody = nullptr;
  _resultCells.RemoveAll(QORCollec::ReleaseMemory);
}

void Zone::ReportCreationInJournal(QORAutoBaseThreadContext* iContext, QORPersistentCellsJournal* ioJournal,
                                   QORVUXJournalList* iConstruction, QORPersistentBody* iBody, bool iWithSides) {
  QORVUXCheck(ioJournal), QORVUXCheck(iConstruction);
  QORListPtrQORCell faces;
  QORVUXCheck(iBody)->GetAllQORCells(iContext, faces, 2);
  // Without sides the construction's own journal is enough to explain the faces.
  if (!iWithSides) return ioJournal->ReportCreationFromVUXJournal(faces, iConstruction);

  // The construction knows the edges of the tracks only. Behind them stand the faces that these run on.
  QORVUXJournalList journal(GetOracle()->GetSoftwareConfiguration());
  // Goes by index because each track needs the orientation stored at the same position. Tracks
  // without geometry add no side.
  for (int i = 1; i <= _tracks.Size(); i++)
    if (const QORAutoBaseGeoTrack* const geometry = _tracks[i]->GetGeoTrack())
      geometry->ReportSideInJournal(iContext, &journal, _orientations[i]);
  iConstruction->Duplicate(&journal);
  QORPersistentCellFactory* const names = GetOracle()->GetPersistentCellFactory();
  for (QORCell* face : faces) {
    QORListPtrQORGeometry origins;
    // The search runs in the local journal, where the sides and the construction's entries are
    // joined, so it can lead from a new face back to the faces its tracks run on.
    journal.FindFirsts(face, origins, QORVUXJournalEnds | QORVUXJournalCellsOnly);
    QORListPtrQORPersistentCell parents;
    for (QORGeometry* origin : origins)
      if (origin != face)
        parents.Append(QORPersistentCell::GetUniquePersistentCellFromQORCell(names, static_cast<QORCell*>(origin)));
    parents.RemoveNulls();
    // A face for which no parent was found is not reported.
    if (parents.Size())
      ioJournal->ReportCreation(QORPersistentCell::GetUniquePersistentCellFromQORCell(names, face), parents);
  }
}

// ------------------------------------------------------------------ sewing

bool Zone::IsSewable() const {
  // Here neither the ignored flag nor a missing shell keeps the zone from being sewn; only being
  // sewn already does.
  if (_sewWithoutShell) return !_sewn;
  return !_ignored && !_sewn && GetBuiltShell();
}

void Zone::CollectTracksToSew(QORListPtrQORAutoBaseTrack& oTracks,
                              QORListPtrQORAutoBasePolyLineSupport& ioSupports) const {
  // Only the tracks start afresh. Supports are added to what the caller has, once each, even if
  // several tracks share one.
  oTracks.RemoveAll();
  for (Track* track : _tracks) {
    QORAutoBasePolyLineSupport* support = nullptr;
    if (!track->IsToSew(support)) continue;
    oTracks.Append(track);
    if (support) ioSupports.AppendUnique(support);
  }
}
void Zone::GetLaidDownGeoTracks(QORListPtrQORAutoBaseGeoTrack& ioGeoTracks, QORRawCollint& ioOrientations,
                                QORListPtrQORAutoBasePolyLineSupport& ioSupports) {
  QORListPtrQORAutoBaseTrack tracks;
  CollectTracksToSew(tracks, ioSupports);
  for (Track* track : tracks) {
    // Geometry and orientation are appended together or not at all, so both lists stay aligned
    // when a track is left out.
    if (QORAutoBaseGeoTrack* const geometry = track->GetGeoTrack()) {
      ioGeoTracks.Append(geometry);
      ioOrientations.Append(track->GetOrientationInZone(this));
    } else {
      Trace("#t : GetLaidDownGeoTracks() -> Track without a geotrack");
    }
  }
}
void Zone::GetFacesBeyond(QORListPtrQORPersistentCell& ioFaces) const {
  for (Track* track : _tracks)
    if (const LinkTrack* const link = track->GetAsLinkTrack()) ioFaces.AppendUnique(link->GetFacesBeyond());
}
// Pairs are stored as given: neither repeats nor the reversed pair are filtered out.
void Zone::AddIncompatibility(Zone* iFirst, Zone* iSecond) { _pairs.emplace_back(iFirst, iSecond); }

void Zone::Dump(QORPersistentBody* iBody, QORVUXOutput& ioOut) {
  ioOut << GetZoneTypeName() << GetTag() << " (Ctor = ";
  DumpConstructor(ioOut);
  ioOut << ") -> ";
  // An ignored zone is shown as deactivated only, whether it is sewn or not.
  if (_ignored)
    ioOut << "Deactivated, ";
  else if (!_sewn)
    ioOut << "Not sewn, ";
  // The body is needed only if there is a shell to dump.
  if (_shell)
    _shell->Dump(GetOracle()->GetThreadContext(), QORVUXCheck(iBody), ioOut);
  else
    ioOut << "No PersistentShell";
}
