#pragma once
// A frontier as a chain of points, open or closed. Index 1 is its start; behind the last point of a closed one comes 1.
#include <memory>
#include <vector>

#include "AutoBase/AtomicOperation.h"
#include "AutoBase/Frontiers.h"
#include "QORAutoBaseScan.h"

class QORAutoBaseSubIntervalSet;

class QORExport QORAutoBasePolyLine : public QORAutoBaseShellObject {
  QORVUXDeclareMetaClass(QORAutoBasePolyLine);

 public:
  QORAutoBasePolyLine(QORTopOracle* iOracle, QORAutoBaseAtomicOperation* iOperation);
  ~QORAutoBasePolyLine() override;

  /// Points for all nodes that are far enough from each other.
  void InitFromFrontier(QORAutoBaseFrontier* ioFrontier);

  int GetNumberOfPoints() const { return _points.Size(); }
  QORAutoBasePolyPoint* GetPolyPoint(int iIndex) const { return QORVUXCheck(_points[iIndex]); }
  bool IsClosed() const { return _closed; }
  QORAutoBasePolyPoint* GetNeighbour(const QORAutoBasePolyPoint* iPoint, int iSide) const;  // null beyond an open end
  QORAutoBasePolyLineSupport* GetSupport() const { return QORVUXCheck(_support); }
  QORPersistentBody* GetWorkBody() const { return GetAtomicOperation()->GetWorkBody(); }
  double GetBound() const { return _bound; }  // its points lie no farther from its faces
  void SetBound(double iBound) { _bound = iBound; }

  QORAutoBasePolyLineExtractContainer* GetExtractContainer() const { return _extracts.get(); }
  QORAutoBasePolyLineExtractContainer* GetSecondExtractContainer() const { return _secondExtracts.get(); }
  /// The faces of the support, as this skin shows them; kept until another skin is asked for.
  QORBody* GetBody(QORAutoBaseThreadContext* iContext, QORPersistentBody* iSkin);

  // New objects, the caller's.
  QORAutoBaseSubInterval* CreateSubInterval(int iStart) const;  // a single point
  QORAutoBasePolyLineSegmentation* CreateSegmentation();        // of the whole

  /// Distributes the points over the scans of their types.
  void ComputeSubIntervalSets(const QORListPtrQORAutoBaseScan& ioScans,
                              const QORListPtrQORAutoBasePolyPoint* iExcluded = 0);
  /// From that end of a stretch inwards, the first point with a couple of this type between the two segmentations: the
  /// point that it faces. Null when there is none.
  QORAutoBasePolyPoint* FindFacingPointFromEnd(const QORAutoBaseSubInterval& iStretch, int iSide,
                                               const QORAutoBasePolyLineSegmentation* iOwn,
                                               const QORAutoBasePolyLineSegmentation* iOther, int iType) const;

 private:
  void FillScan(const QORAutoBaseSubIntervalSet& iSet, QORAutoBaseScan& ioScan) const;
  void AppendPoint(std::unique_ptr<QORAutoBasePolyPoint> iPoint);
  void RemoveBody();

  QORListPtrQORAutoBasePolyPoint _points;  // its own
  struct Passed {
    int after;  // the index of a point, or 0
    QORAutoBaseFrontierNode::Place place;
  };
  std::vector<Passed> _passed;  // without points of their own, as they are too near to others; a scan shows them
  bool _closed = false;
  QORAutoBasePolyLineSupport* _support = nullptr;
  double _bound = 0;
  std::unique_ptr<QORAutoBasePolyLineExtractContainer> _extracts, _secondExtracts;
  QORPersistentBody* _skinOfBody = nullptr;
  QORBody* _body = nullptr;
};
