/*
 * Keeps the places on an edge whose morphed positions are given, and works out from them how other
 * places of the edge move. An input point pairs a curve parameter with a target; an input edge
 * gathers such points with an optional start and end. Interpolation and checks both begin with the
 * points sorted by parameter, so the order in which they were added does not matter. The Describe
 * methods pass the fields in a fixed order that serves both reading and writing.
 */
#include "QORPolyMorphingRecords.h"

#include <algorithm>
#include <cmath>
#include <memory>

#include "Geometry/Curves.h"
#include "Geometry/Factory.h"
#include "Geometry/PointOnGeometry.h"
#include "Maths/Tolerance.h"
#include "Topology/Objects.h"
#include "Topology/RecordFields.h"

// Without a curve, or where it cannot be evaluated, the caller gets a default vector and no error.
QORMathVector QORPMInputPoint::GetDeformationVector(QORCurve* iCurve) const {
  QORMathPoint place;
  if (!iCurve || !iCurve->EvalPoint(_param, place)) return {};
  return _target - place;
}

// A null compares equal to everything, which is no consistent order, so lists to be sorted must
// not hold any.
int QORPMInputPoint::CompareParams(const QORPMInputPoint* iOne, const QORPMInputPoint* iOther) {
  if (!iOne || !iOther || iOne->_param == iOther->_param) return 0;
  return iOne->_param < iOther->_param ? -1 : 1;
}

void QORPMInputPoint::Describe(QORRecordFields& ioFields, QORCurve* iCurve) {
  double param = _param.GetParam();
  int arc = _param.GetArc();
  ioFields.Length("CrvParam", param);
  ioFields("", arc);
  ioFields("MathPoint", _target);
  ioFields("IsInterpolated", _isInterpolated);
  // The parameter is put together again because the fields above may have replaced its number and
  // arc; it is then bound to the given curve.
  _param = QORCrvParam(param, iCurve, arc);
}

// Points are appended without a search for duplicates, and an own start or end wins over the other
// one. Whether both records mean the same edge is not compared, so the caller has to see to it.
long QORPMInputEdge::Merge(const QORPMInputEdge& iOther) {
  if (!_edge) return E_FAIL;
  _points.insert(_points.end(), iOther._points.begin(), iOther._points.end());
  if (!_start) _start = iOther._start;
  if (!_end) _end = iOther._end;
  return S_OK;
}

// The pointers lead into this record and last only until its points, start or end change. The sort
// is stable: at equal parameters the start stays first and the end last.
std::vector<const QORPMInputPoint*> QORPMInputEdge::GetSortedPoints() const {
  std::vector<const QORPMInputPoint*> points;
  if (_start) points.push_back(&*_start);
  for (const QORPMInputPoint& point : _points) points.push_back(&point);
  if (_end) points.push_back(&*_end);
  std::stable_sort(points.begin(), points.end(), [](const QORPMInputPoint* one, const QORPMInputPoint* other) {
    return QORPMInputPoint::CompareParams(one, other) < 0;
  });
  return points;
}

void QORPMInputEdge::GetPointCouples(QORListValQORMathPoint& ioSources, QORListValQORMathPoint& ioTargets) const {
  QORCurve* const curve = _edge ? _edge->GetCurve() : nullptr;
  for (const QORPMInputPoint* point : GetSortedPoints()) {
    QORCrvParam param;
    QORMathPoint source, target;
    point->GetParam(param), point->GetPoint(target);
    // Both lists grow together or not at all, so equal indices always belong to the same point.
    if (curve && curve->EvalPoint(param, source)) ioSources.Append(source), ioTargets.Append(target);
  }
}

bool QORPMInputEdge::IsDeformed(double iTolerance) const {
  QORListValQORMathPoint sources, targets;
  GetPointCouples(sources, targets);
  for (int i = 1; i <= sources.Size(); i++)
    if (sources[i].DistanceTo(targets[i]) > iTolerance) return true;
  return false;
}

void QORPMInputEdge::FindOffsetPositionOnCurve(const QORListValQORMathPoint& iPlaces,
                                               QORListValQORMathPoint& ioMoved) const {
  const std::vector<const QORPMInputPoint*> points = GetSortedPoints();
  if (!_edge || !_edge->GetCurve() || points.size() < 2) return;
  const auto paramOf = [](const QORPMInputPoint* point) {
    QORCrvParam param;
    point->GetParam(param);
    return param.GetParam();
  };
  QORCrvLimits limits;
  _edge->GetLimits(limits);
  for (int i = 1; i <= iPlaces.Size(); i++) {
    // The nearest place on the edge: one of its ends, or a foot between them.
    double at = 0, least = HUGE_VAL;
    const auto look = [&](const QORCrvParam& param) {
      QORMathPoint place;
      _edge->GetCurve()->EvalPoint(param, place);
      if (const double distance = place.DistanceTo(iPlaces[i]); distance < least)
        least = distance, at = param.GetParam();
    };
    // The ends are looked at separately, since the nearest place may be an end where no
    // perpendicular foot lies.
    look(limits.GetLow()), look(limits.GetHigh());
    const std::unique_ptr<QORProjectionPtCrv> feet(
        QORCreateProjection(_edge->GetFactory(), nullptr, iPlaces[i], _edge->GetCurve(), limits));
    for (int foot = 1; feet && foot <= feet->GetNumberOfSolutions(); foot++) {
      QORCrvParam param;
      feet->GetParam(foot, param), look(param);
    }
    // Places off the edge are left out, so the moved list can be shorter than the given one.
    if (least > QORResolution) continue;
    size_t after = 1;
    while (after + 1 < points.size() && paramOf(points[after]) < at) after++;
    // With points at 0, 10 and 20 and a place at 15, the loop stops at the last pair and the share
    // is 0.5: moves of 2 and 4 mm give 3 mm. Places beyond the outer points are clamped to the
    // nearest one's move, and points at equal parameters give a share of 0.
    const double from = paramOf(points[after - 1]), to = paramOf(points[after]),
                 share = to > from ? std::clamp((at - from) / (to - from), 0., 1.) : 0;
    ioMoved.Append(iPlaces[i] + points[after - 1]->GetDeformationVector(_edge->GetCurve()) * (1 - share) +
                   points[after]->GetDeformationVector(_edge->GetCurve()) * share);
  }
}

bool QORPMInputEdge::CheckSegmentAngles(double iMost) const {
  QORListValQORMathPoint sources, targets;
  GetPointCouples(sources, targets);
  for (int i = 1; i < sources.Size(); i++) {
    const QORMathVector before = sources[i + 1] - sources[i], after = targets[i + 1] - targets[i];
    // A segment of no length has no direction to compare, so it is passed over.
    if (before.Norm() > 0 && after.Norm() > 0 && before.GetAngleTo(after) > iMost) return false;
  }
  return true;
}

void QORPMInputEdge::Describe(QORRecordFields& ioFields) {
  ioFields.Version("StreamVersion", 1);
  // The edge comes first because the points need its curve; without an edge nothing more is
  // streamed.
  ioFields("EdgeTag", _edge);
  if (!_edge) return;
  QORCurve* const curve = _edge->GetCurve();
  auto describe = [curve](QORRecordFields& ioPoint, QORPMInputPoint& ioOne) { ioOne.Describe(ioPoint, curve); };
  ioFields.Each("nbPoints", _points, describe);
  for (std::optional<QORPMInputPoint>* end : {&_start, &_end}) {
    bool isThere = end->has_value();
    ioFields(end == &_start ? "hasStart" : "hasEnd", isThere);
    if (!isThere) continue;
    // On reading, the flag may announce an end that this record does not have yet, so it is
    // created before its fields are filled.
    if (!*end) end->emplace();
    describe(ioFields, **end);
  }
}

void QORPMInputFace::Describe(QORRecordFields& ioFields) { ioFields("FaceTag", _face); }
