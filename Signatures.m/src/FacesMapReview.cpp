// Matches are found one by one. Here they are looked at together: what their neighbours say completes them, gives them
// up, or calls them partial.
#include <algorithm>

#include "QORTopFacesMapInSimilarBodiesImpl.h"

/// A face without partner joins the match of a neighbour on the same surface: one of the bodies has it in two parts.
void QORTopFacesMapInSimilarBodiesImpl::ConvertNoMatchToMatch() {
  for (QORBodySide side : {QORBody1, QORBody2})
    for (QORFace* face : GetFaces(side)) {
      if (IsUsed(side, face)) continue;
      for (QORFace* neighbour : GetAdjacentFaces(side, face))
        if (AreGeometriesIdentical(face, neighbour) && JoinMatchOfNeighbour(side, face, neighbour)) break;
    }
}

bool QORTopFacesMapInSimilarBodiesImpl::JoinMatchOfNeighbour(QORBodySide iSide, QORFace* iFace, QORFace* iNeighbour) {
  const int pair = _PerfectSF.Locate(iSide, iNeighbour);
  if (pair) {
    QORListPtrQORFace sets[2];
    sets[iSide].Append(iNeighbour);
    sets[iSide].Append(iFace);
    sets[QOROtherSide(iSide)].Append(_PerfectSF.GetFace(QOROtherSide(iSide), pair));
    QORRawColldouble distances;
    distances.Append(_PerfectSF.GetDistance(pair));
    _PerfectSF.Remove(pair);
    _PerfectSF.Compact();
    _PerfectSFSF.Append(sets[QORBody1], sets[QORBody2], distances);
  } else if (const int partial = _PartialSFSF.Locate(iSide, iNeighbour)) {
    _PartialSFSF.AddFace(partial, iSide, iFace);
  } else if (const int perfect = _PerfectSFSF.Locate(iSide, iNeighbour)) {
    _PerfectSFSF.AddFace(perfect, iSide, iFace);
  } else {
    return false;
  }
  _UsedFaces[iSide].Insert(iFace);
  return true;
}

/// Gives up pairs whose neighbours are matched with something else.
void QORTopFacesMapInSimilarBodiesImpl::ConvertToNoMatch() {
  const SettingFor<int> places(_OBBsDirsCheckLevel, 0);
  for (int i = 1; i <= _PerfectSF.Size(); i++) {
    QORFace *face1 = _PerfectSF.GetFace(QORBody1, i), *face2 = _PerfectSF.GetFace(QORBody2, i);
    if (IsKnownMatch(face1, face2) || DoNeighboursAgree(face1, face2)) continue;
    _PerfectSF.Remove(i);
    _UsedFaces[QORBody1].Remove(face1);
    _UsedFaces[QORBody2].Remove(face2);
  }
  _PerfectSF.Compact();
}

bool QORTopFacesMapInSimilarBodiesImpl::DoNeighboursAgree(QORFace* iFace1, QORFace* iFace2) {
  const QORListPtrQORFace &around1 = GetAdjacentFaces(QORBody1, iFace1), &around2 = GetAdjacentFaces(QORBody2, iFace2);
  int matched1 = 0, matched2 = 0, agreeing = 0;
  for (QORFace* neighbour : around2) matched2 += _PerfectSF.Contains(QORBody2, neighbour);
  for (QORFace* neighbour : around1)
    if (QORFace* partner = _PerfectSF.GetPartner(QORBody1, neighbour)) {
      matched1++;
      agreeing += IsCommonEdgeMatching(iFace1, neighbour, iFace2, partner);
    }
  if (!matched1 && !matched2) return true;
  if (matched1 && matched2) {
    // Seen from either side: a hole that went and a notch that was rounded may have one neighbour in common.
    const int others = matched1 + matched2 - 2 * agreeing;
    if (others <= agreeing) return true;
    if (others > 2 * agreeing) return false;
  }
  return FollowsOBBsDirs(iFace1, iFace2);
}

/// Faces all of whose neighbours are matched, when just one face lies between the partners of these.
void QORTopFacesMapInSimilarBodiesImpl::CheckLandlockedFacesBtwMatched() {
  if (!IsAnythingLeft()) return;
  const SettingFor<int> directions(_OBBsDirsCheckLevel, -1);
  const auto isEnclosed = [&](QORBodySide side, QORFace* face) {
    const QORListPtrQORFace& around = GetAdjacentFaces(side, face);
    return !IsUsed(side, face) &&
           std::all_of(around.begin(), around.end(), [&](QORFace* neighbour) { return IsUsed(side, neighbour); });
  };
  for (QORFace* face : GetFaces(QORBody1)) {
    if (!isEnclosed(QORBody1, face)) continue;
    QORFaceHashTable partners;
    for (QORFace* neighbour : GetAdjacentFaces(QORBody1, face))
      partners.Insert(GetSimilarFacesInternal(QORBody1, neighbour));
    QORFaceHashTable fitting;
    for (int i = 1; i <= partners.Size(); i++)
      for (QORFace* candidate : GetAdjacentFaces(QORBody2, partners[i])) {
        if (!isEnclosed(QORBody2, candidate) || fitting.Contains(candidate)) continue;
        if (!Look(QORBody1, face).carrier->IsSameTypeAs(Look(QORBody2, candidate).carrier)) continue;
        const QORListPtrQORFace& around = GetAdjacentFaces(QORBody2, candidate);
        const int common = int(std::count_if(around.begin(), around.end(),
                                             [&](QORFace* neighbour) { return partners.Contains(neighbour); }));
        if (common != around.Size() && common != partners.Size()) continue;
        if (FollowsOBBsDirs(face, candidate)) fitting.Insert(candidate);
      }
    if (fitting.Size() == 1) Record(face, fitting[1], -1);
  }
}

/// What body 1 could not find from its side body 2 may find from the other.
void QORTopFacesMapInSimilarBodiesImpl::CheckMappingWithReverseBodiesOrder() {
  if (!IsAnythingLeft()) return;
  const SettingFor<bool> reverse(_ReverseBodiesOrder, true);
  SimilarFacesList similar2, similar1;
  SearchAndUpdateSimilarFaces(similar2, similar1, _SignatureThreshold);
  {
    const SettingFor<int> places(_OBBsDirsCheckLevel, 0);
    for (SimilarFacesList::Entry& entry : similar1) {
      if (IsUsed(QORBody1, entry.face)) continue;
      entry.Prune([&](QORFace* candidate) { return FollowsOBBsDirs(entry.face, candidate); });
      if (entry.candidates.Size() == 1) Record(entry.candidates[1], entry.face, -1);
    }
  }
  SearchSimilarFaceUsingNearestFace(similar2, true, false);
  SearchSimilarFaceUsingNearestFace(similar2, true, true);
}

/// Two faces that match two others become pairs where the boxes tell which is which.
void QORTopFacesMapInSimilarBodiesImpl::BreakMultiMapsToShorterOnes() {
  if (!_OBBsRelationFound) return;
  const SettingFor<int> directions(_OBBsDirsCheckLevel, -1);
  const SettingFor<bool> strict(_OBBsDirsLenientAnswer, false);
  const auto split = [&](SimilarFaceSetsMap& ioSets, SimilarFacesMap& ioPairs) {
    for (int i = ioSets.Size(); i >= 1; i--) {
      const QORListPtrQORFace ones = ioSets[i].faces[QORBody1], others = ioSets[i].faces[QORBody2];
      if (ones.Size() != 2 || others.Size() != 2) continue;
      const int straight = FollowsOBBsDirs(ones[1], others[1]) + FollowsOBBsDirs(ones[2], others[2]);
      const int crossed = FollowsOBBsDirs(ones[2], others[1]) + FollowsOBBsDirs(ones[1], others[2]);
      if (std::max(straight, crossed) != 2 || std::min(straight, crossed) != 0) continue;
      ioSets.Remove(i);
      ioPairs.Append(ones[1], others[straight ? 1 : 2], -1);
      ioPairs.Append(ones[2], others[straight ? 2 : 1], -1);
    }
  };
  split(_PerfectSFSF, _PerfectSF);
  split(_PartialSFSF, _PartialSF);
}

/// Perfect is a match in surroundings that match, too.
void QORTopFacesMapInSimilarBodiesImpl::ConvertFromPerfectToPartialMatch() {
  const auto demote = [&](auto iIsPerfect) {
    for (int i = 1; i <= _PerfectSF.Size(); i++) {
      QORFace *face1 = _PerfectSF.GetFace(QORBody1, i), *face2 = _PerfectSF.GetFace(QORBody2, i);
      if (iIsPerfect(face1, face2)) continue;
      _PartialSF.Append(face1, face2, _PerfectSF.GetDistance(i));
      _PerfectSF.Remove(i);
    }
    _PerfectSF.Compact();
  };
  demote([&](QORFace* face1, QORFace* face2) {
    return !HasAdjacentNoMatchFace(QORBody1, face1) && !HasAdjacentNoMatchFace(QORBody2, face2);
  });
  demote([&](QORFace* face1, QORFace* face2) { return AreSurroundingsMatched(face1, face2); });
}

bool QORTopFacesMapInSimilarBodiesImpl::HasAdjacentNoMatchFace(QORBodySide iSide, QORFace* iFace) {
  const QORListPtrQORFace& around = GetAdjacentFaces(iSide, iFace);
  return !std::all_of(around.begin(), around.end(), [&](QORFace* neighbour) { return IsUsed(iSide, neighbour); });
}

/// Whether each neighbour of the first face has a partner beside the second, and nothing else lies there.
bool QORTopFacesMapInSimilarBodiesImpl::AreSurroundingsMatched(QORFace* iFace1, QORFace* iFace2) {
  QORFaceHashTable partners;
  for (QORFace* neighbour : GetAdjacentFaces(QORBody1, iFace1)) {
    bool beside = false;
    for (QORFace* partner : GetSimilarFacesInternal(QORBody1, neighbour)) {
      if (!_Looks[QORBody2]->AreNeighbours(partner, iFace2)) continue;
      partners.Insert(partner);
      beside = true;
    }
    if (!beside) return false;
  }
  return partners.Size() >= GetAdjacentFaces(QORBody2, iFace2).Size();
}
