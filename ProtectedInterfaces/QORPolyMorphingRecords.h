#pragma once
// Where the edges of a skin go: samples for those who deform it face by face.
//
//   QORPMInputEdge samples(edge);
//   samples.SetStart(limits.GetLow(), target), samples.SetEnd(limits.GetHigh(), other);
//   samples.AddPoint(param, between);
#include <optional>
#include <vector>

#include "Base/CellLists.h"
#include "Geometry/Parameters.h"
#include "Maths/PointVector.h"

class QORRecordFields;

/// A place on the curve of an edge, and where it is to go.
class QORExport QORPMInputPoint {
 public:
  QORPMInputPoint() = default;
  QORPMInputPoint(const QORCrvParam& iParam, const QORMathPoint& iTarget, bool iInterpolated = false)
      : _param(iParam), _target(iTarget), _isInterpolated(iInterpolated) {}
  void GetParam(QORCrvParam& oParam) const { oParam = _param; }
  void GetPoint(QORMathPoint& oTarget) const { oTarget = _target; }
  bool IsInterpolated() const { return _isInterpolated; }
  void SetInterpolated(bool iYes) { _isInterpolated = iYes; }
  QORMathVector GetDeformationVector(QORCurve* iCurve) const;
  static int CompareParams(const QORPMInputPoint* iOne, const QORPMInputPoint* iOther);  // -1, 0, 1
  void Describe(QORRecordFields& ioFields, QORCurve* iCurve);

 private:
  QORCrvParam _param;
  QORMathPoint _target;
  bool _isInterpolated = false;
};
using QORPMPoint = QORPMInputPoint;

/// The samples of one edge; those of its ends belong to its vertices.
class QORExport QORPMInputEdge {
 public:
  explicit QORPMInputEdge(QOREdge* iEdge = nullptr) : _edge(iEdge) {}
  void AddPoint(const QORCrvParam& iParam, const QORMathPoint& iTarget, bool iInterpolated = false) {
    _points.emplace_back(iParam, iTarget, iInterpolated);
  }
  void SetStart(const QORCrvParam& iParam, const QORMathPoint& iTarget) { _start.emplace(iParam, iTarget); }
  void SetEnd(const QORCrvParam& iParam, const QORMathPoint& iTarget) { _end.emplace(iParam, iTarget); }
  /// Samples of the same edge join these; ends that are known stay. E_FAIL without an edge.
  long Merge(const QORPMInputEdge& iOther);

  QOREdge* GetEdge() const { return _edge; }
  const QORPMInputPoint* GetStart() const { return _start ? &*_start : nullptr; }
  const QORPMInputPoint* GetEnd() const { return _end ? &*_end : nullptr; }
  std::vector<const QORPMInputPoint*> GetSortedPoints() const;  // with both ends, along the curve
  void GetPointCouples(QORListValQORMathPoint& ioSources, QORListValQORMathPoint& ioTargets) const;
  bool IsDeformed(double iTolerance) const;  // a sample goes farther than this
  /// Where places on the edge go, between the samples beside them. Others are left out.
  void FindOffsetPositionOnCurve(const QORListValQORMathPoint& iPlaces, QORListValQORMathPoint& ioMoved) const;
  bool CheckSegmentAngles(double iMost) const;  // whether no way from sample to sample turns by more
  void Describe(QORRecordFields& ioFields);

 private:
  QOREdge* _edge;
  std::vector<QORPMInputPoint> _points;
  std::optional<QORPMInputPoint> _start, _end;
};
using QORPMEdge = QORPMInputEdge;

/// A face that is to follow its edges.
class QORExport QORPMInputFace {
 public:
  explicit QORPMInputFace(QORFace* iFace = nullptr) : _face(iFace) {}
  QORFace* GetFace() const { return _face; }
  void Describe(QORRecordFields& ioFields);

 private:
  QORFace* _face;
};
using QORPMFace = QORPMInputFace;
