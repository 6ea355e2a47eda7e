// From matched faces to their neighbours; and faces that share a surface, which only match as a whole.
#include <algorithm>

#include "Geometry/Curves.h"
#include "Geometry/Factory.h"
#include "QORTopFacesMapInSimilarBodiesImpl.h"
#include "Signatures/Settings.h"

/// Matches found on the way are walked over as well: they spread over the body.
void QORTopFacesMapInSimilarBodiesImpl::PropagateSimilarityToAdjacentFaces(SimilarFacesList& ioSimilar1,
                                                                           bool iWithOrientationTest,
                                                                           bool iWithGroupMatch, int iFrom) {
  if (!IsAnythingLeft()) return;
  // The size is read anew each round, so pairs appended meanwhile get their turn. iFrom counts
  // from 1 and lets a caller begin with its newest pair.
  for (int i = iFrom; i <= _PerfectSF.Size(); i++) {
    QORFace *face = _PerfectSF.GetFace(Source(), i), *image = _PerfectSF.GetFace(Target(), i);
    for (QORFace* neighbour : GetAdjacentFaces(Source(), face)) {
      if (IsUsed(Source(), neighbour)) continue;
      // Find, not FindOrAdd: SearchSimilarFaceUsingNearestFace calls this while looping over the
      // same list, which must not grow meanwhile.
      if (SimilarFacesList::Entry* entry = ioSimilar1.Find(neighbour))
        MatchNeighbour(face, image, *entry, iWithOrientationTest, iWithGroupMatch);
    }
  }
}

// Narrows the candidates of a neighbour to free faces beside the partner of its matched face. One
// left must pass the edge test and choose the face in return; several are told apart by searching
// for both faces as a pair.
void QORTopFacesMapInSimilarBodiesImpl::MatchNeighbour(QORFace* iMatched, QORFace* iImage,
                                                       SimilarFacesList::Entry& ioNeighbour, bool iWithOrientationTest,
                                                       bool iWithGroupMatch) {
  QORFace* face = ioNeighbour.face;
  const auto isBeside = [&](QORFace* candidate) { return _Looks[Target()]->AreNeighbours(candidate, iImage); };
  SimilarFacesList::Entry kept{face, {}, {}};
  for (int i = 1; i <= ioNeighbour.candidates.Size(); i++) {
    QORFace* candidate = ioNeighbour.candidates[i];
    if (_PerfectSF.Contains(Target(), candidate) || !isBeside(candidate)) continue;
    kept.candidates.Append(candidate);
    kept.distances.Append(ioNeighbour.distances[i]);
  }
  // Leaves before the pruning, so an image with no free candidate beside it does not cost the
  // entry its candidates; another matched neighbour may still use them.
  if (!kept.candidates.Size()) return;
  ioNeighbour.Prune(isBeside);

  if (kept.candidates.Size() == 1) {
    QORFace* candidate = kept.candidates[1];
    if (!IsCommonEdgeMatching(iMatched, face, iImage, candidate)) return;
    if (IsFirstChoiceOf(Target(), candidate, face, _SignatureThreshold))
      RecordIfItFollows(face, candidate, kept.distances[1]);
    return;
  }
  if (!iWithGroupMatch) return;
  QORListPtrQORFace allowed = kept.candidates, found;
  // The image must be allowed too, or no pair could contain it.
  allowed.Append(iImage);
  for (const auto& pair : FindSimilarPairs(iMatched, face, allowed))
    if (pair[0] == iImage && !_PerfectSF.Contains(Target(), pair[1])) found.Append(pair[1]);
  // The pairs bring no distance, so -1 is recorded. The way back may reach half as far again as
  // for a single candidate.
  if (found.Size() == 1) {
    if (IsCommonEdgeMatching(iMatched, face, iImage, found[1]) &&
        IsFirstChoiceOf(Target(), found[1], face, 1.5 * _SignatureThreshold))
      RecordIfItFollows(face, found[1], -1);
  } else if (iWithOrientationTest && found.Size() == 2) {
    if (QORFace* choice = ChooseByOrientation(face, found)) RecordIfItFollows(face, choice, -1);
  }
}

/// The first choice that turns the same way to the partners of two matched neighbours as the face does to these.
QORFace* QORTopFacesMapInSimilarBodiesImpl::ChooseByOrientation(QORFace* iFace, const QORListPtrQORFace& iChoices) {
  // The sign of a triple product tells the sense of turning. With neighbours facing x and y and
  // the face facing z it is 1; if the images face x and y too, a choice facing z gives 1 and fits,
  // one facing -z gives -1 and does not.
  QORFace *neighbour = nullptr, *image = nullptr;
  for (QORFace* other : GetAdjacentFaces(Source(), iFace)) {
    QORFace* otherImage = _PerfectSF.GetPartner(Source(), other);
    if (!otherImage) continue;
    if (!neighbour) {
      neighbour = other;
      image = otherImage;
      continue;
    }
    const QORMathVector across = Look(Source(), neighbour).normal ^ Look(Source(), other).normal;
    if (across.Norm() <= GetFactory()->GetResolution()) continue;  // parallel ones have no sense of turning
    const double turn = across * Look(Source(), iFace).normal;
    const QORMathVector acrossImages = Look(Target(), image).normal ^ Look(Target(), otherImage).normal;
    for (QORFace* choice : iChoices)
      if (turn * (acrossImages * Look(Target(), choice).normal) > 0) return choice;
    // The first matched neighbour stays the reference, and the first one not parallel to it
    // decides, even when no choice fits.
    return nullptr;
  }
  return nullptr;
}

/// Whether two source faces meet as two target faces do: along as many edges, and where it is one, as sharply and on a
/// curve of the same kind.
bool QORTopFacesMapInSimilarBodiesImpl::IsCommonEdgeMatching(QORFace* iFace1, QORFace* iFace2, QORFace* iFace3,
                                                             QORFace* iFace4) {
  // iFace1 belongs with iFace3 and iFace2 with iFace4; the sharpness is asked in that order on
  // both sides.
  const QORListPtrQOREdge edges = _Looks[Source()]->GetCommonEdges(iFace1, iFace2);
  const QORListPtrQOREdge others = _Looks[Target()]->GetCommonEdges(iFace3, iFace4);
  if (!edges.Size() || edges.Size() != others.Size()) return false;
  // The lists do not say which of several edges belongs to which, so equal numbers must do.
  if (edges.Size() > 1) return true;
  QOREdge *edge = edges[1], *other = others[1];
  QORTopSharpness sharpness, otherSharpness;
  edge->GetSharpness(GetTopData(), iFace1, iFace2, sharpness);
  other->GetSharpness(GetTopData(), iFace3, iFace4, otherSharpness);
  if (sharpness.kind != otherSharpness.kind || sharpness.convexity != otherSharpness.convexity) return false;
  return edge->GetCurve()->GetReferenceCurve()->IsSameTypeAs(other->GetCurve()->GetReferenceCurve());
}

// ------------------------------------------------------------------ several faces on one surface

/// Such faces may be cut in other places in the two bodies. They match as sets when more of their matched neighbours
/// agree than disagree, seen from either side: a hole that went and a fillet that came have one neighbour in common.
void QORTopFacesMapInSimilarBodiesImpl::CheckMultiFaceSameSurfaceScenario(SimilarFacesList& ioSimilar1) {
  if (!IsAnythingLeft()) return;
  constexpr double widest = 10;
  const SettingFor<bool> anyLoops(LoopCountCheck, false);
  const SettingFor<double> noLoops(LoopSignatureWeight, 0);
  const std::vector<QORListPtrQORFace> images = GroupBySurface(QORBody2);
  const auto neighboursOf = [&](QORBodySide side, const QORListPtrQORFace& group) {
    QORFaceHashTable neighbours;
    for (QORFace* face : group) neighbours.Insert(GetAdjacentFaces(side, face));
    return neighbours;
  };
  for (const QORListPtrQORFace& group : GroupBySurface(QORBody1)) {
    QORFaceHashTable candidates;
    QORRawColldouble distances;
    for (QORFace* face : group) {
      SimilarFacesList::Entry& entry = ioSimilar1.FindOrAdd(face);
      const auto isFree = [&](QORFace* candidate) { return !IsUsed(QORBody2, candidate); };
      // Stored candidates serve only if there are some and all are still free; one used face is
      // enough to search anew with the wide limit. The result stays in the caller's list.
      if (!entry.candidates.Size() || !std::all_of(entry.candidates.begin(), entry.candidates.end(), isFree)) {
        entry.candidates.RemoveAll();
        entry.distances.RemoveAll();
        FindSimilarFaces(QORBody1, face, widest, entry.candidates, entry.distances);
      }
      candidates.Insert(entry.candidates);
      distances.Append(entry.distances);
    }
    // An empty set would pass as contained in whatever group comes first below.
    if (!candidates.Size()) continue;
    const QORFaceHashTable around = neighboursOf(QORBody1, group);
    for (const QORListPtrQORFace& image : images) {
      // One face against one is no case of a surface cut differently.
      if (group.Size() == 1 && image.Size() == 1) continue;
      // A group is marked as a whole below, so its first face speaks for all.
      if (IsUsed(QORBody2, image[1])) continue;
      if (!Look(QORBody1, group[1]).carrier->IsSameTypeAs(Look(QORBody2, image[1]).carrier)) continue;
      QORFaceHashTable members;
      members.Insert(image);
      // Every candidate must lie in this group: a and b fit a group of a, b and c, but not one of
      // a and c.
      if (!members.Contains(candidates)) continue;
      if (!DoMostAgree(QORBody1, around, neighboursOf(QORBody2, image)) ||
          !DoMostAgree(QORBody2, neighboursOf(QORBody2, image), around))
        continue;
      // Unless the faces hang together in both bodies, the sets count as partial.
      const bool whole = AreAllFacesConnected(QORBody1, group) && AreAllFacesConnected(QORBody2, image);
      (whole ? _PerfectSFSF : _PartialSFSF).Append(group, image, distances);
      _UsedFaces[QORBody1].Insert(group);
      _UsedFaces[QORBody2].Insert(image);
      break;
    }
  }
}

/// Whether most matched faces of one neighbourhood have their partners in the other.
bool QORTopFacesMapInSimilarBodiesImpl::DoMostAgree(QORBodySide iSide, const QORFaceHashTable& iNeighbours,
                                                    const QORFaceHashTable& iOthers) const {
  // Neighbours without a perfect partner have no vote, among them faces of the group itself that
  // touch each other. Two against one agree; a tie, even of none against none, does not.
  int agreeing = 0, others = 0;
  for (int i = 1; i <= iNeighbours.Size(); i++)
    if (QORFace* partner = _PerfectSF.GetPartner(iSide, iNeighbours[i]))
      (iOthers.Contains(partner) ? agreeing : others)++;
  return agreeing > others;
}

/// Faces without partner, those on one surface together.
std::vector<QORListPtrQORFace> QORTopFacesMapInSimilarBodiesImpl::GroupBySurface(QORBodySide iSide) {
  std::vector<QORListPtrQORFace> groups;
  for (QORFace* face : GetFaces(iSide)) {
    if (IsUsed(iSide, face)) continue;
    // No group is empty, so one[1] exists, and it stands for the surface of its whole group. The
    // type is tested first to spare the full comparison.
    auto group = std::find_if(groups.begin(), groups.end(), [&](const QORListPtrQORFace& one) {
      return Look(iSide, face).carrier->IsSameTypeAs(Look(iSide, one[1]).carrier) &&
             AreGeometriesIdentical(face, one[1]);
    });
    if (group == groups.end()) group = groups.emplace(groups.end());
    group->Append(face);
  }
  return groups;
}

bool QORTopFacesMapInSimilarBodiesImpl::AreAllFacesConnected(QORBodySide iSide, const QORListPtrQORFace& iFaces) const {
  QORListPtrQORCell cells, sorted;
  QORRawCollint sizes;
  cells.Append(iFaces);
  // Splits the faces into connected sets with one size for each, so a single size means that they
  // all hang together.
  _Bodies[iSide]->GetConnexSets(cells, sorted, sizes);
  return sizes.Size() == 1;
}
