#pragma once
// Finds for each point of some polylines the points of others that it faces, and makes couples of them. Fillet and
// draft derive their engines: they know what facing means.
#include "AutoBase/Objects.h"
#include "AutoBase/PolyPoint.h"

/// What the engine knows of a point while it runs.
class QORExport QORAutoBaseCouplingDynamicData : public QORAutoBaseDynamicData {
 public:
  explicit QORAutoBaseCouplingDynamicData(QORAutoBasePolyLineSegmentation* iSegmentation)
      : _segmentation(iSegmentation) {}
  QORAutoBaseCouplingDynamicData* GetCouplingData() override { return this; }

  QORAutoBasePolyLineSegmentation* GetSegmentation() const { return QORVUXCheck(_segmentation); }
  void AddCandidate(QORAutoBasePolyPoint* iPoint) { _candidates.AppendUnique(iPoint); }
  void RemoveCandidate(QORAutoBasePolyPoint* iPoint) { _candidates.RemoveValue(iPoint); }
  int GetNbCandidates() const { return _candidates.Size(); }
  QORAutoBasePolyPoint* GetCandidate(int iRank) const;  // null out of range

 private:
  QORAutoBasePolyLineSegmentation* _segmentation;
  QORListPtrQORAutoBasePolyPoint _candidates;
};

class QORExport QORAutoBaseCouplingEngine : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseCouplingEngine);

 public:
  QORAutoBaseCouplingEngine(QORTopOracle* iOracle, int iMode) : QOROracleObject(iOracle), _mode(iMode) {}

  virtual void GetFacingPoints(QORAutoBasePolyPoint* iPoint, QORListPtrQORAutoBasePolyPoint& oPoints) = 0;
  /// A new couple, which both points know.
  virtual QORAutoBasePolyPointCouple* CreateCouple(QORAutoBasePolyPoint* iFirst, QORAutoBasePolyPoint* iSecond) = 0;

  void SetSegmentations(const QORListPtrQORAutoBasePolyLineSegmentation& iSegmentations) {
    _segmentations = iSegmentations;
  }
  void SetFaceCoupleSet(const QORAutoBaseFaceCoupleSet* iSet) { _faces = iSet; }  // only these take part
  void Run(QORListPtrQORAutoBasePolyPointCouple& ioCouples);                      // appends new couples

 protected:
  int GetMode() const { return _mode; }
  const QORAutoBaseFaceCoupleSet* GetFaceCoupleSet() const { return _faces; }

 private:
  void SearchCandidates();
  void SearchCandidatesOf(QORAutoBasePolyPoint* iPoint);
  void CreateCouples(QORListPtrQORAutoBasePolyPointCouple& ioCouples);

  int _mode;
  const QORAutoBaseFaceCoupleSet* _faces = nullptr;
  QORListPtrQORAutoBasePolyLineSegmentation _segmentations;
};
