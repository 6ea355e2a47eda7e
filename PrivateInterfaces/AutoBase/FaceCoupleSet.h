/*
 * Keeps faces beside their signed numbers, so that other lists of faces, or of persistent names,
 * can later be tested against the set.
 */
#pragma once
#include "AutoBase/Objects.h"

/// Faces with numbers: n and -n are a couple.
class QORExport QORAutoBaseFaceCoupleSet : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseFaceCoupleSet);

 public:
  explicit QORAutoBaseFaceCoupleSet(QORTopOracle* iOracle) : QOROracleObject(iOracle) {}
  ~QORAutoBaseFaceCoupleSet() override { Clear(); }
  void Clear();
  void SetFaces(const QORListPtrQORFace& iFaces, const QORRawCollint& iNumbers);  // keeps references
  bool ContainsAnyFace(const QORListPtrQORFace& iFaces) const;
  bool ContainsAnyPersistentCell(const QORListPtrQORPersistentFace& iNames) const;
  bool AreCoupled(const QORListPtrQORFace& iOnes, const QORListPtrQORFace& iOthers) const;

 private:
  QORListPtrQORFace _faces;
  // Goes with _faces: a face numbered 3 and one numbered -3 make a couple.
  QORRawCollint _numbers;
};
