#pragma once
#include "SimilarFaces.h"
#include "Topology/CellTables.h"

/// Which faces belong together, as far as a run knows.
struct FaceMatches {
  SimilarFacesMap perfect, partial;
  SimilarFaceSetsMap perfectSets, partialSets;
  QORFaceHashTable used[2];  // those that belong to some match

  bool IsUsed(QORBodySide iSide, const QORFace* iFace) const { return used[iSide].Contains(iFace); }
  bool Record(QORFace* iFace1, QORFace* iFace2, double iDistance);  // false when one of them has a partner
  void RecordSets(SimilarFaceSetsMap& ioSets, const QORListPtrQORFace& iFaces1, const QORListPtrQORFace& iFaces2,
                  const QORRawColldouble& iDistances);
  QORListPtrQORFace GetSimilarFacesInternal(QORBodySide iSide, const QORFace* iFace) const;

  /// Gives up the perfect pairs that a question about both faces does not confirm.
  template <class Keeps>
  void KeepPairs(Keeps iKeeps) {
    for (int i = 1; i <= perfect.Size(); i++) {
      QORFace *const face1 = perfect.GetFace(QORBody1, i), *const face2 = perfect.GetFace(QORBody2, i);
      if (iKeeps(face1, face2)) continue;
      perfect.Remove(i);
      used[QORBody1].Remove(face1);
      used[QORBody2].Remove(face2);
    }
    perfect.Compact();
  }
};
