/*
 * Holds faces with a parallel list of signed numbers and answers whether given faces are among
 * them or coupled with each other. Faces with opposite numbers, such as 3 and -3, form a couple.
 * The set holds a reference on each face from the moment it is given until it is cleared.
 */
#include "AutoBase/FaceCoupleSet.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>

#include "Persistence/PersistentBody.h"
#include "Topology/Objects.h"

QORVUXImplementMetaClass(QORAutoBaseFaceCoupleSet, QOROracleObject);

// ------------------------------------------------------------------ faces by number

void QORAutoBaseFaceCoupleSet::Clear() {
  for (QORFace* face : _faces) face->Release();
  _faces.RemoveAll(QORCollec::ReleaseMemory);
  _numbers.RemoveAll(QORCollec::ReleaseMemory);
}
void QORAutoBaseFaceCoupleSet::SetFaces(const QORListPtrQORFace& iFaces, const QORRawCollint& iNumbers) {
  // The new references are taken before the old ones are released, so that a face in both lists is
  // not destroyed in between.
  for (QORFace* face : iFaces) QORVUXCheck(face)->AddRef();
  Clear();
  _faces = iFaces, _numbers = iNumbers;
}
bool QORAutoBaseFaceCoupleSet::ContainsAnyFace(const QORListPtrQORFace& iFaces) const {
  return std::any_of(iFaces.begin(), iFaces.end(), [&](const QORFace* iFace) { return _faces.Locate(iFace) > 0; });
}
bool QORAutoBaseFaceCoupleSet::ContainsAnyPersistentCell(const QORListPtrQORPersistentFace& iNames) const {
  return std::any_of(_faces.begin(), _faces.end(), [&](QORFace* iFace) {
    QORListPtrQORPersistentFace names;
    QORPersistentFace::GetPersistentFaceListFromQORFace(GetOracle()->GetPersistentCellFactory(), iFace, names);
    return std::any_of(names.begin(), names.end(), [&](QORPersistentFace* iName) { return iNames.Locate(iName) > 0; });
  });
}
bool QORAutoBaseFaceCoupleSet::AreCoupled(const QORListPtrQORFace& iOnes, const QORListPtrQORFace& iOthers) const {
  std::unordered_set<int> opposite;  // a face may belong to several couples
  for (int i = 1; i <= _faces.Size(); i++)
    if (iOnes.Locate(_faces[i])) opposite.insert(-_numbers[i]);
  for (int i = 1; i <= _faces.Size() && !opposite.empty(); i++)
    if (opposite.contains(_numbers[i]) && iOthers.Locate(_faces[i])) return true;
  return false;
}
