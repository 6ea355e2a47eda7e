/*
 * Keeps the geometry, the end vertices and the zone of a track. Partnered links share one record:
 * geometry and vertices are stored on the main track, so a call on either partner reaches the same
 * data. Both are held as counted references, while the zone is set once and a second one is
 * refused. CreateGeoVertices needs the zones and link partners in place, as it walks through them
 * to give the tracks that meet in a point one common vertex.
 */
#include "AutoBase/Track.h"

#include <algorithm>

#include "AutoBase/LinkTrack.h"
#include "AutoBase/Utilities.h"
#include "Geometry/Factory.h"
#include "Maths/Tolerance.h"
#include "Persistence/PersistentBody.h"

QORVUXImplementMetaClass(QORAutoBaseTrack, QORAutoBaseBuildableObject);
QORVUXImplementMetaClass(QORAutoBaseFromBuiltZoneTrackConstructor, QORAutoBaseConstructor);
QORVUXImplementMetaClass(QORAutoBaseVertexBuilder, QORAutoBaseBuildableObject);

using Track = QORAutoBaseTrack;
using GeoVertex = QORAutoBaseGeoVertex;

namespace {

// Side +1 has rank 0 and side -1 rank 1, the same order as in _vertices.
int RankOfSide(int iSide) {
  if (!iSide) QORVUXnull("a side is +1 or -1");
  return iSide < 0;
}

/// The vertex with a reference, in place of the former one.
void Replace(GeoVertex*& ioHeld, GeoVertex* iVertex) {
  // Taking the new reference first keeps a vertex alive that replaces itself.
  if (iVertex) iVertex->AddRef();
  if (ioHeld) ioHeld->Release();
  ioHeld = iVertex;
}

}  // namespace

Track::~QORAutoBaseTrack() {
  if (_geoTrack) _geoTrack->Release();
  for (GeoVertex*& vertex : _vertices) Replace(vertex, nullptr);
}

// ------------------------------------------------------------------ its geometry

void Track::SetGeoTrack(QORAutoBaseGeoTrack* iGeoTrack) {
  // This refers to the main track's member, so a partner sets the shared geometry and not one of
  // its own.
  QORAutoBaseGeoTrack*& held = QORVUXCheck(GetMainTrack())->_geoTrack;
  if (held == iGeoTrack) return;
  if (iGeoTrack) iGeoTrack->AddRef();
  if (held && iGeoTrack) {
    // Whoever holds the first one must see what was found out later.
    if (held->MergeIfSamePieces(*iGeoTrack)) {
      // The held one stays and has taken over what was new, so the reference taken above goes
      // back.
      iGeoTrack->Release();
      return;
    }
    Trace("#t : replacing existing geotrack");
  }
  if (held) held->Release();
  held = iGeoTrack;
}
bool Track::HasTrackPieces() { return GetGeoTrack() && GetGeoTrack()->GetTrackPieces().Size(); }
// Pieces count from 1 and there must be at least one, which HasTrackPieces tells.
int Track::GetFirstPieceOrientation() { return QORVUXCheck(GetGeoTrack())->GetTrackPieces()[1]->GetOrientation(); }
QORPersistentBody* Track::GetGeoTrackPersistentBody() {
  return GetGeoTrack() ? GetGeoTrack()->GetPersistentBody() : nullptr;
}

// ------------------------------------------------------------------ its place in the zone

void Track::SetZone(int iOrientation, QORAutoBaseZone* iZone) {
  if (iOrientation != 1 && iOrientation != -1) QORVUXnull("an orientation is +1 or -1");
  if (_zone) QORVUXnull("a track belongs to one zone");
  _orientation = iOrientation, _zone = QORVUXCheck(iZone);
}
int Track::GetOrientationInZone(const QORAutoBaseZone* iZone) const {
  if (iZone != _zone) AutoFilletInternalError();
  return _orientation;
}
// ------------------------------------------------------------------ its ends

GeoVertex* Track::GetGeoVertex(int iSide) {
  if (iSide != 1 && iSide != -1) AutoFilletInternalError();
  return QORVUXCheck(GetMainTrack())->_vertices[iSide < 0];
}
// The start is side -1 and lies at index 1, the end is side +1 at index 0, as GetGeoVertex reads
// them.
void Track::SetGeoVertices(GeoVertex* iStart, GeoVertex* iEnd) {
  Track* const main = QORVUXCheck(GetMainTrack());
  Replace(main->_vertices[1], iStart);
  Replace(main->_vertices[0], iEnd);
}

// Makes a vertex for an end that has none and hands it, in the same walk, to the other track ends
// at that point. A later call on one of those tracks finds it there and skips that end.
void Track::CreateGeoVertices() {
  for (const int side : {-1, 1}) {
    if (GetGeoVertex(side)) continue;
    auto* const vertex = new GeoVertex(GetOracle());
    // Round the point, from track end to track end: to the neighbour in the zone, and across links into the next one.
    std::vector<std::pair<Track*, int>> ends{{this, side}};
    // An end is taken once, which stops the walk when it comes round to where it began.
    const auto add = [&](Track* iTrack, int iSide) {
      const std::pair end(iTrack, iSide);
      if (std::find(ends.begin(), ends.end(), end) == ends.end()) ends.push_back(end);
    };
    for (size_t i = 0; i < ends.size(); i++) {
      // A copy and not a reference, since add may grow the vector and move its entries.
      const auto [track, end] = ends[i];
      if (track->GetMainTrack() == track) {
        if (track->_vertices[end < 0]) QORVUXnull("tracks that meet share their vertex");
        Replace(track->_vertices[end < 0], vertex);
      }
      int relative = 0;
      Track* const neighbour = track->GetNeighbourTrack(end, &relative);
      // Leaving at side 1, a neighbour with relative 1 is met at its side -1, and one with
      // relative -1 at its side 1.
      add(neighbour, -relative * end);
      QORAutoBaseLinkTrack* const link = track->GetAsLinkTrack();
      QORAutoBaseLinkTrack* const partner = link ? link->GetPartnerLinkTrack() : nullptr;
      // A pair has one geometry. Only where a ribbon closes on itself each has its own: these run against each other.
      if (partner) add(partner, partner->GetMainTrack() == track->GetMainTrack() ? end : -end);
    }
  }
}

QORAutoBaseVertexBuilder* Track::GetEndObject(int iSide) const { return _endObjects[RankOfSide(iSide)]; }
void Track::SetEndObject(int iSide, QORAutoBaseVertexBuilder* iObject) { _endObjects[RankOfSide(iSide)] = iObject; }

// ------------------------------------------------------------------ how it is built

void Track::CreateConstructor() {
  auto* const constructor = new QORAutoBaseFromBuiltZoneTrackConstructor(GetOracle());
  constructor->SetTrack(this);
  SetConstructor(constructor);
}
// Makes no geometry: it marks the track as built, and whatever SetGeoTrack was given stands.
void QORAutoBaseFromBuiltZoneTrackConstructor::ConstructBuildableObject(QORAutoBaseConstructionContext*,
                                                                        QORPersistentCellsJournal*) {
  QORVUXCheck(_track);
  SetBuilt();
}

// ------------------------------------------------------------------ named points

QORPersistentVertex* QORAutoBaseVertexBuilder::GetPersistentVertex(const GeoVertex* iVertex) const {
  for (const auto& [vertex, name] : _vertices)
    if (vertex == iVertex) return name;
  return nullptr;
}
