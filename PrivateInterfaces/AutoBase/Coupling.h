#pragma once
// Finds for each point of some polylines the points of others that it faces, and makes couples of them. Fillet and
// draft derive their engines: they know what facing means.
#include <memory>
#include <vector>

#include "AutoBase/Objects.h"
#include "AutoBase/PolyPoint.h"
#include "Maths/Boxes.h"

class QORMathTransformation;

/// What a point finds across, kept by the engine of its kind.
struct QORExport QORAutoBaseCouplingTarget {
  virtual ~QORAutoBaseCouplingTarget() = default;
  QORAutoBasePolyPoint* facing = nullptr;
  double value = 0;  // signed: the frontier passes where it changes its sign
};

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
  QORAutoBaseCouplingTarget* GetAttachedObject() const { return _target.get(); }
  void SetAttachedObject(QORAutoBaseCouplingTarget* iTarget);  // taken over

  int counter = 0;        // for the operators
  bool done = false;      // it gets no couples
  bool excluded = false;  // at an end: it is never coupled

 private:
  QORAutoBasePolyLineSegmentation* _segmentation;
  QORListPtrQORAutoBasePolyPoint _candidates;
  std::unique_ptr<QORAutoBaseCouplingTarget> _target;
};

/// Points by the cells of a grid.
class QORExport QORPolyVoxelTree {
 public:
  QORPolyVoxelTree(const QORMathBox& iBox, const int iCounts[3]);
  void Insert(const QORMathPoint& iPosition, QORAutoBasePolyPoint* iPoint);
  const double* GetSteps() const { return _steps; }
  /// Appends all points in the cells that the box meets, in order of insertion for each cell.
  void GetPoints(const QORMathBox& iBox, QORListPtrQORAutoBasePolyPoint& ioPoints) const;

 private:
  int CellOf(double iValue, int iAxis) const;
  QORMathPoint _origin;
  double _steps[3];
  int _counts[3];
  std::vector<std::vector<QORAutoBasePolyPoint*>> _cells;
};

class QORExport QORAutoBaseCouplingEngine : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseCouplingEngine);

 public:
  QORAutoBaseCouplingEngine(QORTopOracle* iOracle, int iMode);
  ~QORAutoBaseCouplingEngine() override;

  /// An engine that knows which points face each other names them. It needs no other answers, but creates the couples.
  virtual bool KnowsFacingPoints() const { return false; }
  virtual void GetFacingPoints(QORAutoBasePolyPoint* /*iPoint*/, QORListPtrQORAutoBasePolyPoint& /*oPoints*/) {}

  // What facing means, for an engine that has to search. Each raises an internal error unless it is overridden.
  virtual void ComputeVoxelSteps(double oSteps[3]);  // about the distance within which a point looks around
  virtual void CollectNearbySegmentations(QORAutoBasePolyPoint* iPoint,
                                          QORListPtrQORAutoBasePolyLineSegmentation& oSegmentations);
  /// Of a segmentation, the segments (A[i], B[i]) that pass the point; the end that faces it, or null.
  virtual QORAutoBasePolyPoint* SelectCandidate(QORAutoBasePolyPoint* iPoint, const QORListPtrQORAutoBasePolyPoint& iA,
                                                const QORListPtrQORAutoBasePolyPoint& iB);

  /// A new couple, which both points know.
  virtual QORAutoBasePolyPointCouple* CreateCouple(QORAutoBasePolyPoint* iFirst, QORAutoBasePolyPoint* iSecond) = 0;

  void SetSegmentations(const QORListPtrQORAutoBasePolyLineSegmentation& iSegmentations) {
    _segmentations = iSegmentations;
  }
  void SetFaceCoupleSet(const QORAutoBaseFaceCoupleSet* iSet) { _faces = iSet; }  // only these take part
  void SetProgressBar(QORAutoBaseProgressBar* iBar, int iStep) { _bar = iBar, _step = iStep; }
  /// That many points at each end of open segmentations are not coupled.
  void SetExtremityCount(int iCount) { _extremityCount = iCount; }
  void SetTransformation(const QORMathTransformation* iTransformation) { _transformation = iTransformation; }
  void Run(QORListPtrQORAutoBasePolyPointCouple& ioCouples);  // appends new couples

 protected:
  int GetMode() const { return _mode; }
  const QORMathBox& GetBox() const { return _box; }  // of all points
  const QORPolyVoxelTree& GetVoxelTree() const { return *QORVUXCheck(_tree.get()); }
  const QORAutoBaseFaceCoupleSet* GetFaceCoupleSet() const { return _faces; }

 private:
  void PreparePoints();
  void BuildVoxelTree();
  void SearchCandidates();
  void SearchCandidatesOf(QORAutoBasePolyPoint* iPoint);
  void CreateCouples(QORListPtrQORAutoBasePolyPointCouple& ioCouples);
  QORMathPoint PositionOf(const QORAutoBasePolyPoint* iPoint) const;

  int _mode, _step = 0, _extremityCount = 0;
  QORMathBox _box;
  const QORAutoBaseFaceCoupleSet* _faces = nullptr;
  QORListPtrQORAutoBasePolyLineSegmentation _segmentations;
  const QORMathTransformation* _transformation = nullptr;
  std::unique_ptr<QORPolyVoxelTree> _tree;
  QORAutoBaseProgressBar* _bar = nullptr;
};
