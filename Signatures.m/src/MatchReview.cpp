/*
 * Reviews the matches between two bodies: drops pairs that their neighbours contradict, lets free
 * faces join matches on the same surface, and looks for further pairs and sets. ReviewMatches runs
 * these steps in a fixed order, some of them repeatedly, because each works on what the former
 * left in ioWork.matches. MatchPartsInPlace joins parts by moving a point of a free face onto the
 * other body. ConvertFromPerfectToPartialMatch then sorts pairs by how completely their
 * surroundings correspond. The shared state is the MapWork, whose used faces must stay in step
 * with the pairs and sets.
 */
#include "MatchReview.h"

#include <algorithm>

#include "Geometry/Factory.h"
#include "Maths/Boxes.h"
#include "Operators/Utilities.h"
#include "Topology/Objects.h"

namespace {

bool AreAllFacesConnected(QORBody* iBody, const QORListPtrQORFace& iFaces) {
  QORListPtrQORCell cells, sorted;
  QORRawCollint sizes;
  cells.Append(iFaces);
  // GetConnexSets gives one size for each connected group, so a single size means that the faces
  // hang together.
  iBody->GetConnexSets(cells, sorted, sizes);
  return sizes.Size() == 1;
}

/// Joins the match of another face on the same surface: one of the bodies has the face in two parts. Parts that lie
/// apart make it a partial one.
bool JoinMatchOf(MapWork& ioWork, QORBodySide iSide, QORFace* iFace, const QORFace* iOther) {
  FaceMatches& matches = ioWork.matches;
  // A set that is already partial stays partial, even if the new face closes the gap between its
  // parts.
  if (const int partial = matches.partialSets.Locate(iSide, iOther)) {
    matches.partialSets.AddFace(partial, iSide, iFace);
  } else {
    QORListPtrQORFace sets[2];
    QORRawColldouble distances;
    if (const int pair = matches.perfect.Locate(iSide, iOther)) {
      // Faces and distance are copied out before the pair is removed, since the new set is built
      // from them.
      for (const QORBodySide side : {QORBody1, QORBody2}) sets[side].Append(matches.perfect.GetFace(side, pair));
      distances.Append(matches.perfect.GetDistance(pair));
      matches.perfect.Remove(pair);
      matches.perfect.Compact();
    } else if (const int perfect = matches.perfectSets.Locate(iSide, iOther)) {
      for (const QORBodySide side : {QORBody1, QORBody2}) sets[side] = matches.perfectSets[perfect].faces[side];
      distances = matches.perfectSets[perfect].distances;
      matches.perfectSets.Remove(perfect);
    } else {
      // The other face is in none of the three lists looked at; nothing has been changed.
      return false;
    }
    sets[iSide].Append(iFace);
    // Just the side that grew is tested. If A matches B and A2 joins A, the sets are {A, A2} and
    // {B}: a perfect set when A and A2 touch, a partial one when they do not.
    const bool whole = AreAllFacesConnected(ioWork.bodies[iSide], sets[iSide]);
    (whole ? matches.perfectSets : matches.partialSets).Append(sets[QORBody1], sets[QORBody2], distances);
  }
  // Appending a set directly does not go through Record, so the joined face is marked here; the
  // others were marked with their former match.
  matches.used[iSide].Insert(iFace);
  return true;
}

void ConvertNoMatchToMatch(MapWork& ioWork) {
  for (QORBodySide side : {QORBody1, QORBody2})
    for (QORFace* face : ioWork.bodies[side]->GetFaces()) {
      if (ioWork.matches.IsUsed(side, face)) continue;
      // The first neighbour that takes the face ends the search. A face that has joined can in
      // turn take in a later one, so a row of parts may be gathered in one pass.
      for (QORFace* neighbour : ioWork.bodies.GetAdjacentFaces(side, face))
        if (ioWork.bodies.AreGeometriesIdentical(face, neighbour) && JoinMatchOf(ioWork, side, face, neighbour)) break;
    }
}

bool DoNeighboursAgree(MapWork& ioWork, QORFace* iFace1, QORFace* iFace2) {
  const SimilarFacesMap& pairs = ioWork.matches.perfect;
  int matched1 = 0, matched2 = 0, agreeing = 0;
  // Counts what is matched around the second face; the loop below does it for the first one and
  // also counts the partners that meet the second face at a matching edge.
  for (QORFace* neighbour : ioWork.bodies.GetAdjacentFaces(QORBody2, iFace2))
    matched2 += pairs.Contains(QORBody2, neighbour);
  for (QORFace* neighbour : ioWork.bodies.GetAdjacentFaces(QORBody1, iFace1))
    if (QORFace* partner = pairs.GetPartner(QORBody1, neighbour)) {
      matched1++;
      agreeing += ioWork.bodies.IsCommonEdgeMatching(QORBody1, iFace1, neighbour, iFace2, partner);
    }
  // Without matched neighbours nothing speaks against the pair.
  if (!matched1 && !matched2) return true;
  if (matched1 && matched2) {
    // Seen from either side: a hole that went and a notch that was rounded may have one neighbour in common.
    const int others = matched1 + matched2 - 2 * agreeing;
    if (others <= agreeing) return true;
    if (others > 2 * agreeing) return false;
  }
  // Reached when the neighbours are undecided or matched around one face alone; then the places in
  // the boxes decide.
  return ioWork.boxes.FollowsOBBsDirs(iFace1, iFace2, {PlaceTest::Places});
}

/// Gives up pairs whose neighbours are matched with something else.
void ConvertToNoMatch(MapWork& ioWork) {
  ioWork.matches.KeepPairs([&](QORFace* face1, QORFace* face2) {
    // Pairs known beforehand are kept whatever their neighbours say.
    return ioWork.IsKnown(face1, face2) || DoNeighboursAgree(ioWork, face1, face2);
  });
}

bool HasAdjacentNoMatchFace(MapWork& ioWork, QORBodySide iSide, QORFace* iFace) {
  return std::ranges::any_of(ioWork.bodies.GetAdjacentFaces(iSide, iFace),
                             [&](QORFace* neighbour) { return !ioWork.matches.IsUsed(iSide, neighbour); });
}

/// Faces all of whose neighbours are matched, when just one face lies between the partners of these.
void CheckLandlockedFacesBtwMatched(MapWork& ioWork) {
  if (!ioWork.IsAnythingLeft()) return;
  BodyPair& bodies = ioWork.bodies;
  // Free itself, but with no free neighbour.
  const auto isEnclosed = [&](QORBodySide side, QORFace* face) {
    return !ioWork.matches.IsUsed(side, face) && !HasAdjacentNoMatchFace(ioWork, side, face);
  };
  for (QORFace* face : bodies[QORBody1]->GetFaces()) {
    if (!isEnclosed(QORBody1, face)) continue;
    QORFaceHashTable partners, fitting;
    // Partners from sets may be several for one neighbour, so the whole list is inserted.
    for (QORFace* neighbour : bodies.GetAdjacentFaces(QORBody1, face))
      partners.Insert(ioWork.matches.GetSimilarFacesInternal(QORBody1, neighbour));
    for (int i = 1; i <= partners.Size(); i++)
      for (QORFace* candidate : bodies.GetAdjacentFaces(QORBody2, partners[i])) {
        // One candidate may border several partners and would be met again for each of them.
        if (!isEnclosed(QORBody2, candidate) || fitting.Contains(candidate)) continue;
        if (!bodies.Look(QORBody1, face).carrier->IsSameTypeAs(bodies.Look(QORBody2, candidate).carrier)) continue;
        const QORListPtrQORFace& around = bodies.GetAdjacentFaces(QORBody2, candidate);
        const int common =
            int(std::ranges::count_if(around, [&](QORFace* neighbour) { return partners.Contains(neighbour); }));
        // Either all neighbours of the candidate are partners, or all partners lie around it. With
        // 4 partners, a candidate with 5 neighbours passes when 4 of them are partners and fails
        // when 3 are.
        if (common != around.Size() && common != partners.Size()) continue;
        if (ioWork.boxes.FollowsOBBsDirs(face, candidate, {PlaceTest::Directions})) fitting.Insert(candidate);
      }
    // Two fitting faces leave the case open. The -1 is passed where no distance was measured for
    // the pair.
    if (fitting.Size() == 1) ioWork.matches.Record(face, fitting[1], -1);
  }
}

/// Takes the candidates that are left alone when the places are compared.
void MatchSingleCandidates(MapWork& ioWork, SimilarFacesList& ioCandidates) {
  for (SimilarFacesList::Entry& entry : ioCandidates) {
    if (ioWork.matches.IsUsed(QORBody1, entry.face)) continue;
    // The pruning stays in ioCandidates, so CheckMultiFaceSameSurfaceScenario later starts from
    // the shortened lists.
    entry.Prune(
        [&](QORFace* candidate) { return ioWork.boxes.FollowsOBBsDirs(entry.face, candidate, {PlaceTest::Places}); });
    if (entry.candidates.Size() == 1) ioWork.matches.Record(entry.face, entry.candidates[1], -1);
  }
}

/// What body 1 could not find from its side body 2 may find from the other.
void CheckMappingWithReverseBodiesOrder(MapWork& ioWork, PlaceTest iTest) {
  if (!ioWork.IsAnythingLeft()) return;
  // Body 2 is the source here, so the entries in search.back belong to faces of body 1 and hold
  // candidates of body 2. That is why they can be tested and recorded below without swapping the
  // faces.
  MatchSearch search(ioWork, QORBody2, iTest);
  search.SearchAndUpdateSimilarFaces(ioWork.threshold);
  for (SimilarFacesList::Entry& entry : search.back) {
    if (ioWork.matches.IsUsed(QORBody1, entry.face)) continue;
    entry.Prune([&](QORFace* candidate) {
      return ioWork.boxes.FollowsOBBsDirs(entry.face, candidate, {PlaceTest::Places, iTest.isLenient});
    });
    if (entry.candidates.Size() == 1) ioWork.matches.Record(entry.face, entry.candidates[1], -1);
  }
  // Angles get a full pass over the entries before distances are allowed to decide.
  search.SearchSimilarFaceUsingNearestFace(true, false);
  search.SearchSimilarFaceUsingNearestFace(true, true);
}

// ------------------------------------------------------------------ several faces on one surface

/// Faces without partner, those on one surface together.
std::vector<QORListPtrQORFace> GroupBySurface(MapWork& ioWork, QORBodySide iSide) {
  BodyPair& bodies = ioWork.bodies;
  std::vector<QORListPtrQORFace> groups;
  for (QORFace* face : bodies[iSide]->GetFaces()) {
    if (ioWork.matches.IsUsed(iSide, face)) continue;
    // A face is compared with the first of each group, which stands for the surface of all. The
    // types are compared before the geometries.
    auto group = std::ranges::find_if(groups, [&](const QORListPtrQORFace& one) {
      return bodies.Look(iSide, face).carrier->IsSameTypeAs(bodies.Look(iSide, one[1]).carrier) &&
             bodies.AreGeometriesIdentical(face, one[1]);
    });
    // Growing the vector invalidates iterators, so the one returned by emplace is used to fill the
    // new group.
    if (group == groups.end()) group = groups.emplace(groups.end());
    group->Append(face);
  }
  return groups;
}

/// Whether most matched faces of one neighbourhood have their partners in the other.
bool DoMostAgree(const FaceMatches& iMatches, QORBodySide iSide, const QORFaceHashTable& iNeighbours,
                 const QORFaceHashTable& iOthers) {
  int agreeing = 0, others = 0;
  // Neighbours without a partner in a perfect pair are not counted. A tie is no majority: 2
  // against 1 agrees, 1 against 1 does not, and neither does a neighbourhood without matches.
  for (int i = 1; i <= iNeighbours.Size(); i++)
    if (QORFace* partner = iMatches.perfect.GetPartner(iSide, iNeighbours[i]))
      (iOthers.Contains(partner) ? agreeing : others)++;
  return agreeing > others;
}

/// Faces on one surface may be cut in other places in the two bodies. They match as sets when more of their matched
/// neighbours agree than disagree, seen from either side: a hole that went and a fillet that came have one neighbour in
/// common.
void CheckMultiFaceSameSurfaceScenario(MapWork& ioWork, SimilarFacesList& ioCandidates) {
  if (!ioWork.IsAnythingLeft()) return;
  constexpr double kWidest = 10;
  BodyPair& bodies = ioWork.bodies;
  FaceMatches& matches = ioWork.matches;
  // Grouped once, before anything is recorded here; the loop must therefore check again whether an
  // image is still free.
  const std::vector<QORListPtrQORFace> images = GroupBySurface(ioWork, QORBody2);
  const auto neighboursOf = [&](QORBodySide side, const QORListPtrQORFace& group) {
    QORFaceHashTable neighbours;
    for (QORFace* face : group) neighbours.Insert(bodies.GetAdjacentFaces(side, face));
    return neighbours;
  };
  for (const QORListPtrQORFace& group : GroupBySurface(ioWork, QORBody1)) {
    QORFaceHashTable candidates;
    QORRawColldouble distances;
    for (QORFace* face : group) {
      SimilarFacesList::Entry& entry = ioCandidates.FindOrAdd(face);
      const auto isFree = [&](QORFace* candidate) { return !matches.IsUsed(QORBody2, candidate); };
      // Stored candidates are used as long as there are some and all are free. Otherwise the face
      // is searched anew with the widest threshold, and the result replaces the entry in
      // ioCandidates.
      if (!entry.candidates.Size() || !std::ranges::all_of(entry.candidates, isFree))
        entry = ioWork.similarity.FindCandidates(QORBody1, face, kWidest, matches, true);
      candidates.Insert(entry.candidates);
      distances.Append(entry.distances);
    }
    if (!candidates.Size()) continue;
    const QORFaceHashTable around = neighboursOf(QORBody1, group);
    for (const QORListPtrQORFace& image : images) {
      // One face against one is a pair, not a case for sets.
      if (group.Size() == 1 && image.Size() == 1) continue;
      if (matches.IsUsed(QORBody2, image[1])) continue;
      if (!bodies.Look(QORBody1, group[1]).carrier->IsSameTypeAs(bodies.Look(QORBody2, image[1]).carrier)) continue;
      QORFaceHashTable members;
      members.Insert(image);
      // The image must hold the candidates of the group; lying on a surface of the same type is
      // not enough.
      if (!members.Contains(candidates)) continue;
      const QORFaceHashTable there = neighboursOf(QORBody2, image);
      if (!DoMostAgree(matches, QORBody1, around, there) || !DoMostAgree(matches, QORBody2, there, around)) continue;
      // Both sides must hang together for a perfect set; one side in separate parts makes it
      // partial.
      const bool whole = AreAllFacesConnected(bodies[QORBody1], group) && AreAllFacesConnected(bodies[QORBody2], image);
      matches.RecordSets(whole ? matches.perfectSets : matches.partialSets, group, image, distances);
      // A group gets one image at most.
      break;
    }
  }
}

/// Two faces that match two others become pairs where the boxes tell which is which.
void BreakMultiMapsToShorterOnes(const BoxRelation& iBoxes, SimilarFaceSetsMap& ioSets, SimilarFacesMap& ioPairs) {
  if (!iBoxes.IsKnown()) return;
  const auto allows = [&](QORFace* face1, QORFace* face2) {
    return iBoxes.FollowsOBBsDirs(face1, face2, {PlaceTest::Directions});
  };
  // From the end, so that removing a set does not change the numbers of those still to come.
  for (int i = ioSets.Size(); i >= 1; i--) {
    // Copies, because the set is removed before its faces are paired.
    const QORListPtrQORFace ones = ioSets[i].faces[QORBody1], others = ioSets[i].faces[QORBody2];
    if (ones.Size() != 2 || others.Size() != 2) continue;
    const int straight = allows(ones[1], others[1]) + allows(ones[2], others[2]);
    const int crossed = allows(ones[2], others[1]) + allows(ones[1], others[2]);
    // One way of pairing must fit for both faces and the other for neither. Straight 2 and crossed
    // 0 pairs first with first; 0 and 2 pairs first with second; 2 and 1 leaves the set as it is.
    if (std::max(straight, crossed) != 2 || std::min(straight, crossed) != 0) continue;
    ioSets.Remove(i);
    ioPairs.Append(ones[1], others[straight ? 1 : 2], -1);
    ioPairs.Append(ones[2], others[straight ? 2 : 1], -1);
  }
}

/// The face of the other body on which a face lies once it is moved there, when both have the same side of their
/// surface. Null: there is none, or it has no partner yet.
QORFace* FindFaceBelow(MapWork& ioWork, QORBodySide iSide, QORFace* iFace, const QORMathTransformation& iMotion) {
  QORListValQORMathPoint inside, moved;
  QORkyvXTrimUtil::ComputeSamples(iFace, 1, inside);
  if (!inside.Size()) return nullptr;
  // The middle one of the samples: the third of five, or the only one.
  moved.Append(iMotion * inside[(inside.Size() + 1) / 2]);
  const QORBodySide there = QOROtherSide(iSide);
  for (QORFace* face : ioWork.bodies[there]->GetFaces()) {
    QORMathBox box;
    // A free face has no match that could be joined, so it is passed over.
    if (!ioWork.matches.IsUsed(there, face) || face->GetBox(box) < 0) continue;
    // The box rules out most faces cheaply before the exact position on the face is computed.
    if (!box.IsContaining(moved[1], iFace->GetFactory()->GetResolution())) continue;
    QORRawCollint on;
    QORkyvXTrimUtil::ComputePositionPtFace(nullptr, face, moved, on);
    if (on.Size()) return face;
  }
  return nullptr;
}

}  // namespace

void MatchPartsInPlace(MapWork& ioWork, const QORMathTransformation& iMotion) {
  QORMathTransformation back;
  // Without an inverse the faces of body 2 could not be moved, so nothing is done for either body.
  if (iMotion.Invert(back) != 0) return;
  BodyPair& bodies = ioWork.bodies;
  for (const QORBodySide side : {QORBody1, QORBody2})
    for (QORFace* face : bodies[side]->GetFaces()) {
      if (ioWork.matches.IsUsed(side, face)) continue;
      // The motion leads from body 1 to body 2, hence its inverse for faces of body 2.
      QORFace* const whole = FindFaceBelow(ioWork, side, face, side == QORBody1 ? iMotion : back);
      if (!whole) continue;
      // The first partner of that face, in the same body as the free one. It exists because
      // FindFaceBelow returns matched faces only.
      QORFace* const part = ioWork.matches.GetSimilarFacesInternal(QOROtherSide(side), whole)[1];
      const FaceLook &look = bodies.Look(side, face), &other = bodies.Look(side, part);
      // FindFaceBelow does not compare sides, so it is done here. The sign of the product tells
      // two planar faces turned against each other; on curved ones a single normal does not
      // decide.
      const bool showSameSide = look.isCurved || look.normal * other.normal > 0;
      if (showSameSide && bodies.AreGeometriesIdentical(face, part)) JoinMatchOf(ioWork, side, face, part);
    }
}

void ReviewMatches(MapWork& ioWork, SimilarFacesList& ioCandidates) {
  ConvertToNoMatch(ioWork);  // first: others would join wrong matches
  ConvertNoMatchToMatch(ioWork);
  CheckLandlockedFacesBtwMatched(ioWork);
  CheckMappingWithReverseBodiesOrder(ioWork, {PlaceTest::Places});
  CheckMappingWithReverseBodiesOrder(ioWork, {PlaceTest::Directions});
  MatchSingleCandidates(ioWork, ioCandidates);
  CheckMultiFaceSameSurfaceScenario(ioWork, ioCandidates);
  // The steps above have added pairs, so these too are held against their neighbours before free
  // faces may join them.
  ConvertToNoMatch(ioWork);
  ConvertNoMatchToMatch(ioWork);
  CheckMappingWithReverseBodiesOrder(ioWork, {PlaceTest::DirectionsOfPlaces, true});
  ConvertToNoMatch(ioWork);
  ConvertNoMatchToMatch(ioWork);
  CheckLandlockedFacesBtwMatched(ioWork);
  // Last, because the joining before it may still change the sets. Those that can be told apart
  // become pairs of the same kind, perfect or partial.
  BreakMultiMapsToShorterOnes(ioWork.boxes, ioWork.matches.perfectSets, ioWork.matches.perfect);
  BreakMultiMapsToShorterOnes(ioWork.boxes, ioWork.matches.partialSets, ioWork.matches.partial);
}

// ------------------------------------------------------------------ perfect or partial

void ConvertFromPerfectToPartialMatch(MapWork& ioWork) {
  BodyPair& bodies = ioWork.bodies;
  FaceMatches& matches = ioWork.matches;
  const auto demote = [&](auto iIsPerfect) {
    // Remove leaves the numbers of the other pairs as they are, so the loop can go on counting up;
    // Compact closes the gaps afterwards.
    for (int i = 1; i <= matches.perfect.Size(); i++) {
      QORFace *face1 = matches.perfect.GetFace(QORBody1, i), *face2 = matches.perfect.GetFace(QORBody2, i);
      if (iIsPerfect(face1, face2)) continue;
      matches.partial.Append(face1, face2, matches.perfect.GetDistance(i));
      matches.perfect.Remove(i);
    }
    matches.perfect.Compact();
  };
  // The first pass takes out pairs with a free neighbour on either side, so the second one looks
  // only at pairs whose neighbours are all matched.
  demote([&](QORFace* face1, QORFace* face2) {
    return !HasAdjacentNoMatchFace(ioWork, QORBody1, face1) && !HasAdjacentNoMatchFace(ioWork, QORBody2, face2);
  });
  // Each neighbour of the first face must have a partner beside the second, and nothing else may lie there.
  demote([&](QORFace* face1, QORFace* face2) {
    QORFaceHashTable partners;
    for (QORFace* neighbour : bodies.GetAdjacentFaces(QORBody1, face1)) {
      bool isBeside = false;
      for (QORFace* partner : matches.GetSimilarFacesInternal(QORBody1, neighbour)) {
        // A partner that lies elsewhere does not count; a neighbour matched with a set needs just
        // one partner beside the second face.
        if (!bodies.AreNeighbours(QORBody2, partner, face2)) continue;
        partners.Insert(partner);
        isBeside = true;
      }
      if (!isBeside) return false;
    }
    // All partners gathered lie beside the second face, so fewer of them than it has neighbours
    // means that something else lies there. With 4 partners and 5 neighbours the pair becomes
    // partial.
    return partners.Size() >= bodies.GetAdjacentFaces(QORBody2, face2).Size();
  });
}
