// The searches: faces that stand alone with each other, faces beside matched ones.
#include <climits>

#include "Geometry/SurfaceMaking.h"
#include "QORTopFacesMapInSimilarBodiesImpl.h"

// One body without a free face is enough to end the search, since every pair takes a face from
// each. With 6 faces against 8, six pairs stop it, and two faces of the second body stay without
// partner.
bool QORTopFacesMapInSimilarBodiesImpl::IsAnythingLeft() const {
  for (QORBodySide side : {QORBody1, QORBody2}) {
    int vertices, edges, faces, volumes;
    _Bodies[side]->GetNbCells(vertices, edges, faces, volumes);
    if (_UsedFaces[side].Size() >= faces) return false;
  }
  return true;
}

bool QORTopFacesMapInSimilarBodiesImpl::Record(QORFace* iSource, QORFace* iTarget, double iDistance) {
  // Both faces are tested before either is marked, so a refused pair leaves the sets as they were.
  if (IsUsed(Source(), iSource) || IsUsed(Target(), iTarget)) return false;
  _UsedFaces[Source()].Insert(iSource);
  _UsedFaces[Target()].Insert(iTarget);
  // The swap comes after the marking, which goes by source and target, while _PerfectSF wants the
  // face of body 1 first in either search order.
  if (_ReverseBodiesOrder) std::swap(iSource, iTarget);
  _PerfectSF.Append(iSource, iTarget, iDistance);
  return true;
}

bool QORTopFacesMapInSimilarBodiesImpl::RecordIfItFollows(QORFace* iSource, QORFace* iTarget, double iDistance) {
  return FollowsOBBsDirs(Source(), iSource, iTarget) && Record(iSource, iTarget, iDistance);
}

/// From the surest to the boldest.
void QORTopFacesMapInSimilarBodiesImpl::SearchSimilarFaces(SimilarFacesList& ioSimilar1, SimilarFacesList& ioSimilar2) {
  if (QORVUXProgressBar* progress = GetProgressBar(); progress && progress->MustInterruptExecution())
    QORError::Throw(QORVUXInterruptCreation());
  if (!IsAnythingLeft()) return;
  PropagateSimilarityToAdjacentFaces(ioSimilar1, false, false);
  PropagateSimilarityToAdjacentFaces(ioSimilar1, false, true);
  SearchSimilarFaceUsingAdjacentFace(ioSimilar1);
  PropagateSimilarityToAdjacentFaces(ioSimilar1, false, true);
  SearchSimilarFaceUsingNearestFace(ioSimilar1, false, false);
  PropagateSimilarityToAdjacentFaces(ioSimilar1, false, true);
  // Faces in use are no longer candidates, so after the passes above a wider limit, 1.35 for a
  // threshold of 0.9, meets fewer rivals.
  SearchAndUpdateSimilarFaces(ioSimilar1, ioSimilar2, 1.5 * _SignatureThreshold);
  // The search above records pairs without asking for their directions, so they are checked before
  // neighbours are matched from them.
  ValidateMatchesWithOBBsDir();
  PropagateSimilarityToAdjacentFaces(ioSimilar1, false, true);
  SearchSimilarFaceUsingNearestFace(ioSimilar1, true, true);
  PropagateSimilarityToAdjacentFaces(ioSimilar1, true, true);
}

/// Matches faces that are each other's only candidates. All candidates found are kept for the other searches.
void QORTopFacesMapInSimilarBodiesImpl::SearchAndUpdateSimilarFaces(SimilarFacesList& ioSimilar1,
                                                                    SimilarFacesList& ioSimilar2, double iThreshold) {
  if (!IsAnythingLeft()) return;
  for (QORFace* face : GetFaces(Source())) {
    if (IsUsed(Source(), face)) continue;
    QORListPtrQORFace candidates;
    QORRawColldouble distances;
    FindSimilarFaces(Source(), face, iThreshold, candidates, distances);
    ioSimilar1.Merge(face, candidates, distances);
    if (candidates.Size() != 1) continue;
    SimilarFacesList::Entry back{candidates[1], {}, {}};
    FindSimilarFaces(Target(), back.face, iThreshold, back.candidates, back.distances);
    ioSimilar2.Merge(back.face, back.candidates, back.distances);
    if (back.candidates.Size() != 1) continue;
    double distance = back.distances[1];
    // Likeness need not be mutual. If A finds only X but X finds only B, then B has to find only X
    // as well; B and X are then recorded, and A stays free.
    if (back.candidates[1] != face) {
      candidates.RemoveAll();
      distances.RemoveAll();
      FindSimilarFaces(Source(), back.candidates[1], iThreshold, candidates, distances);
      if (candidates.Size() != 1 || candidates[1] != back.face) continue;
      distance = distances[1];
    }
    Record(back.candidates[1], back.face, distance);
  }
  if (!_PerfectSF.Size() && !_ReverseBodiesOrder) SeedFirstMatch(ioSimilar1);
}

/// Something for the others to grow from, where no face stands alone.
void QORTopFacesMapInSimilarBodiesImpl::SeedFirstMatch(SimilarFacesList& ioSimilar1) {
  const SimilarFacesList::Entry* best = nullptr;
  int fewest = INT_MAX;
  for (const SimilarFacesList::Entry& entry : ioSimilar1) {
    const int count = entry.candidates.Size();
    // Only a smaller count replaces the best, so among entries with 3, 2 and 2 candidates the
    // second wins. The limit is the plain threshold, even after a search with a wider one.
    if (!count || count >= fewest || entry.distances[1] >= _SignatureThreshold) continue;
    best = &entry;
    fewest = count;
  }
  if (best) Record(best->face, best->candidates[1], best->distances[1]);
}

void QORTopFacesMapInSimilarBodiesImpl::SearchSimilarFaceUsingAdjacentFace(SimilarFacesList& ioSimilar1) {
  for (SimilarFacesList::Entry& entry : ioSimilar1)
    if (!IsUsed(Source(), entry.face) && entry.candidates.Size()) SearchSimilarFaceUsingAdjacentFace(entry);
}

/// The partner of a matched neighbour must lie beside the partner that is looked for.
bool QORTopFacesMapInSimilarBodiesImpl::SearchSimilarFaceUsingAdjacentFace(SimilarFacesList::Entry& ioEntry) {
  for (QORFace* neighbour : GetAdjacentFaces(Source(), ioEntry.face)) {
    QORFace* image = _PerfectSF.GetPartner(Source(), neighbour);
    // Partners with different numbers of neighbours have other surroundings, so they are no guide
    // to what lies beside them.
    if (!image || GetAdjacentFaces(Source(), neighbour).Size() != GetAdjacentFaces(Target(), image).Size()) continue;
    // The pruning changes the kept entry itself: later neighbours and later searches start from
    // the shorter list, even if no match follows here.
    ioEntry.Prune([&](QORFace* candidate) { return _Looks[Target()]->AreNeighbours(candidate, image); });
    QORListPtrQORFace allowed = ioEntry.candidates;
    // The image is added because the pair is looked for among the allowed faces alone, and it must
    // come out as the partner of the neighbour.
    allowed.Append(image);
    const auto pairs = FindSimilarPairs(ioEntry.face, neighbour, allowed);
    if (pairs.size() != 1 || pairs[0][1] != image || _PerfectSF.Contains(Target(), pairs[0][0])) continue;
    // The distance is -1 because the search for pairs returns none.
    if (IsCommonEdgeMatching(ioEntry.face, neighbour, pairs[0][0], image) &&
        RecordIfItFollows(ioEntry.face, pairs[0][0], -1))
      return true;
  }
  return false;
}

bool QORTopFacesMapInSimilarBodiesImpl::AreGeometriesIdentical(QORFace* iFace1, QORFace* iFace2) const {
  if (iFace1->GetSurface() == iFace2->GetSurface()) return true;
  const std::unique_ptr<QORIdenticalSurSur> identity(QORCreateIdentical(
      GetFactory(), GetTopData().GetSoftwareConfiguration(), iFace1->GetSurface(), iFace2->GetSurface()));
  // Where no operator could be made, the surfaces count as different.
  return identity && identity->IsIdentical();
}
