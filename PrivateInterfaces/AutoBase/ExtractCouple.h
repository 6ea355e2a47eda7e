#pragma once
// Two stretches of polylines that face each other: between them a linear zone is built.
#include "AutoBase/Objects.h"

class QORAutoDraftPolyLineExtractCouple;

/// Its sides are +1 and -1. The extracts run in opposite directions: end e of one lies across end -e of the other.
class QORExport QORAutoBasePolyLineExtractCouple : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBasePolyLineExtractCouple);

 public:
  QORAutoBasePolyLineExtractCouple(QORTopOracle* iOracle, int iType) : QOROracleObject(iOracle), _type(iType) {}

  virtual void SetExtract(int iRank, QORAutoBasePolyLineExtract* iExtract);  // rank 1 is side +1, rank 2 side -1
  /// The zone to be built there; it takes the couple over.
  virtual QORAutoBaseLinearZone* CreateLinearZone();
  virtual bool IsSpecialCouple() { return false; }
  virtual bool IsUsable() { return true; }
  virtual QORAutoDraftPolyLineExtractCouple* GetAsAutoDraftExtractCouple() { return nullptr; }
  /// Further supports that the surface between the extracts must touch; one of them makes it tritangent.
  virtual void GetAuxiliaryObject(QORListPtrQORAutoBasePolyLineSupport&) {}
  virtual void OnExtractsSet() {}
  virtual bool GetExtremityObject(int /*iSide*/, double& oRadius) { return oRadius = 0, true; }
  virtual bool IsStandardCouple() { return true; }

  int GetType() const { return _type; }
  int GetOrientation() const { return _orientation == 1 || _orientation == -1 ? _orientation : 0; }
  void SetOrientation(int iOrientation) { _orientation = iOrientation; }
  QORAutoBasePolyLineExtract* GetExtract(int iSide) const;
  QORAutoBasePolyPoint* GetExtremity(int iSide, int iEnd) const;
  bool IsClosed() const;  // one of the extracts covers a whole loop
  bool IsOnSingleSupport() const;

  // For the skeleton. End e of a couple is end e of its extract +1 and end -e of its extract -1.
  QORAutoBaseSkeletonBone* GetBone() const { return _bone; }
  void SetBone(QORAutoBaseSkeletonBone* iBone) { _bone = iBone; }
  bool IsSideMarked(int iEnd) const { return _marks[iEnd < 0]; }
  void MarkSide(int iEnd) { _marks[iEnd < 0] = true; }
  /// Round the joint at an end: from there along the polylines in a direction, the next couple and its end that is met.
  /// Null at the end of an open polyline.
  QORAutoBasePolyLineExtractCouple* GetNeighbourCouple(int iEnd, int iDirection, int& oEnd) const;

  // At an end.
  bool GetExtremityDistance(int iSide, double& oDistance) const;

 private:
  QORAutoBasePolyLineExtract* _extracts[2] = {};
  QORAutoBaseSkeletonBone* _bone = nullptr;
  bool _marks[2] = {};
  int _orientation = 0, _type;
};

/// From couples of points to couples of extracts.
class QORExport QORAutoBaseExtractCoupleBuilder : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseExtractCoupleBuilder);

 public:
  QORAutoBaseExtractCoupleBuilder(QORTopOracle* iOracle, const QORListPtrQORAutoBasePolyPointCouple& iCouples,
                                  const QORListPtrQORAutoBasePolyLineSegmentation& iSegmentations)
      : QOROracleObject(iOracle), _couples(iCouples), _segmentations(iSegmentations) {}
  void SetCoupleFactory(QORAutoTool* iTool) { _tool = iTool; }
  void SetSameOrientationRequired(bool iOn) { _sameOrientation = iOn; }
  void SetSameFacingRequired(bool iOn) { _sameFacing = iOn; }             // their points face the same segmentations
  void Run(QORListPtrQORAutoBasePolyLineExtractCouple& oExtractCouples);  // the caller's

 private:
  QORListPtrQORAutoBasePolyPointCouple _couples;
  QORListPtrQORAutoBasePolyLineSegmentation _segmentations;
  QORAutoTool* _tool = nullptr;
  bool _sameOrientation = true, _sameFacing = false;
};
