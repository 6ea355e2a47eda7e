/*
 * Books which faces of two bodies belong together and marks both sides as used in the same step.
 * Record refuses a face already taken, while RecordSets does not check, so its caller must bring
 * free faces.
 */
#include "FaceMatches.h"

bool FaceMatches::Record(QORFace* iFace1, QORFace* iFace2, double iDistance) {
  if (IsUsed(QORBody1, iFace1) || IsUsed(QORBody2, iFace2)) return false;
  used[QORBody1].Insert(iFace1);
  used[QORBody2].Insert(iFace2);
  perfect.Append(iFace1, iFace2, iDistance);
  return true;
}

void FaceMatches::RecordSets(SimilarFaceSetsMap& ioSets, const QORListPtrQORFace& iFaces1,
                             const QORListPtrQORFace& iFaces2, const QORRawColldouble& iDistances) {
  ioSets.Append(iFaces1, iFaces2, iDistances);
  used[QORBody1].Insert(iFaces1);
  used[QORBody2].Insert(iFaces2);
}

QORListPtrQORFace FaceMatches::GetSimilarFacesInternal(QORBodySide iSide, const QORFace* iFace) const {
  QORListPtrQORFace partners;
  // Pairs win over sets. A face in a set gets the whole set on the other side, a face found
  // nowhere an empty list.
  for (const SimilarFacesMap* pairs : {&perfect, &partial})
    if (QORFace* partner = pairs->GetPartner(iSide, iFace)) {
      partners.Append(partner);
      return partners;
    }
  for (const SimilarFaceSetsMap* sets : {&partialSets, &perfectSets})
    if (const int rank = sets->Locate(iSide, iFace)) return (*sets)[rank].faces[QOROtherSide(iSide)];
  return partners;
}
