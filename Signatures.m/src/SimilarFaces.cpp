/*
 * Keeps the results of the face comparison in three forms: candidates with distances for each
 * face, pairs of faces, and pairs of face sets. Pairs and sets are addressed by ranks that count
 * from 1, with 0 for a face that is not there, and a table per body leads from a face to its rank.
 * Removing a pair leaves a blank, so ranks hold until Compact; removing a set moves the later ones
 * up at once.
 */
#include "SimilarFaces.h"

#include <algorithm>
#include <unordered_set>

// Both lists must run parallel. A candidate that is already known keeps its first distance, and
// without candidates no entry is made.
void SimilarFacesList::Merge(QORFace* iFace, const QORListPtrQORFace& iCandidates, const QORRawColldouble& iDistances) {
  if (!iCandidates.Size()) return;
  Entry& entry = FindOrAdd(iFace);
  std::unordered_set<const QORFace*> known(entry.candidates.begin(), entry.candidates.end());
  for (int i = 1; i <= iCandidates.Size(); i++) {
    if (!known.insert(iCandidates[i]).second) continue;
    entry.candidates.Append(iCandidates[i]);
    entry.distances.Append(iDistances[i]);
  }
}

// Pairs.

int SimilarFacesMap::Locate(QORBodySide iSide, const QORFace* iFace) const {
  auto found = _ranks[iSide].find(iFace);
  return found == _ranks[iSide].end() ? 0 : found->second;
}

QORFace* SimilarFacesMap::GetPartner(QORBodySide iSide, const QORFace* iFace) const {
  const int rank = Locate(iSide, iFace);
  return rank ? GetFace(QOROtherSide(iSide), rank) : nullptr;
}

void SimilarFacesMap::Append(QORFace* iFace1, QORFace* iFace2, double iDistance) {
  _pairs.push_back({{iFace1, iFace2}, iDistance});
  // A face that is already in an earlier pair keeps that rank, because emplace does not overwrite.
  for (QORBodySide side : {QORBody1, QORBody2}) _ranks[side].emplace(_pairs.back().faces[side], Size());
}

void SimilarFacesMap::Remove(int iRank) {
  Pair& pair = _pairs[iRank - 1];
  // Only a rank that points to this pair is erased: a face found under pair 2 stays there when
  // pair 5 is removed.
  for (QORBodySide side : {QORBody1, QORBody2})
    if (Locate(side, pair.faces[side]) == iRank) _ranks[side].erase(pair.faces[side]);
  pair = {{nullptr, nullptr}, 0};
}

void SimilarFacesMap::Compact() {
  // A blank is known by its missing first face. If there is none, all ranks stay valid; otherwise
  // ranks held by callers are void.
  if (std::erase_if(_pairs, [](const Pair& pair) { return !pair.faces[QORBody1]; }) == 0) return;
  for (QORBodySide side : {QORBody1, QORBody2}) {
    _ranks[side].clear();
    for (int i = 1; i <= Size(); i++) _ranks[side].emplace(GetFace(side, i), i);
  }
}

// Sets.

int SimilarFaceSetsMap::Locate(QORBodySide iSide, const QORFace* iFace) const {
  auto found = _ranks[iSide].find(iFace);
  return found == _ranks[iSide].end() ? 0 : found->second;
}

void SimilarFaceSetsMap::Enter(int iRank, QORBodySide iSide, const QORFace* iFace) {
  auto [found, isNew] = _ranks[iSide].emplace(iFace, iRank);
  // The lowest rank wins, whatever the order of entry: a face of set 4 that is added to set 2 is
  // then found under 2.
  if (!isNew) found->second = std::min(found->second, iRank);
}

void SimilarFaceSetsMap::Append(const QORListPtrQORFace& iFaces1, const QORListPtrQORFace& iFaces2,
                                const QORRawColldouble& iDistances) {
  _entries.push_back({{iFaces1, iFaces2}, iDistances});
  for (QORBodySide side : {QORBody1, QORBody2})
    for (QORFace* face : _entries.back().faces[side]) Enter(Size(), side, face);
}

void SimilarFaceSetsMap::AddFace(int iRank, QORBodySide iSide, QORFace* iFace) {
  _entries[iRank - 1].faces[iSide].Append(iFace);
  Enter(iRank, iSide, iFace);
}

void SimilarFaceSetsMap::Remove(int iRank) {
  _entries.erase(_entries.begin() + (iRank - 1));
  for (QORBodySide side : {QORBody1, QORBody2}) {
    // Ranks behind the gap have changed, set 3 becoming 2 after the removal of 2, so the tables
    // are built anew.
    _ranks[side].clear();
    for (int i = 1; i <= Size(); i++)
      for (QORFace* face : _entries[i - 1].faces[side]) Enter(i, side, face);
  }
}
