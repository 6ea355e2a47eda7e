#include "AutoBase/PolyLine.h"

#include <map>

#include "AutoBase/Extract.h"
#include "AutoBase/Frontiers.h"
#include "AutoBase/PolyPoint.h"
#include "AutoBase/Segmentation.h"
#include "AutoBase/Support.h"
#include "Geometry/Factory.h"
#include "Topology/Objects.h"

QORVUXImplementMetaClass(QORAutoBasePolyLine, QORAutoBaseShellObject);

using PolyLine = QORAutoBasePolyLine;
using Point = QORAutoBasePolyPoint;
using Node = QORAutoBaseFrontierNode;

PolyLine::QORAutoBasePolyLine(QORTopOracle* iOracle, QORAutoBaseAtomicOperation* iOperation)
    : QORAutoBaseShellObject(iOracle, iOperation) {}

PolyLine::~QORAutoBasePolyLine() {
  if (_support) _support->RemovePolyLine(this);
  for (Point* point : _points) delete point;
  RemoveBody();
}

// ------------------------------------------------------------------ from a frontier

void PolyLine::AppendPoint(std::unique_ptr<Point> iPoint) {
  _points.Append(iPoint.get());
  iPoint.release()->SetIndex(_points.Size());
}

void PolyLine::InitFromFrontier(QORAutoBaseFrontier* ioFrontier) {
  const QORListPtrQORAutoBaseFrontierNode& nodes = QORVUXCheck(ioFrontier)->GetNodes();
  _support = ioFrontier->GetSupport();
  if (_support) _support->AddPolyLine(this);

  // Points closer than ten resolutions are one; from twenty on a point may be put between them.
  const double resolution = QORVUXCheck(GetOracle()->GetThreadContext()->GetFactory())->GetResolution();
  const double near = 100 * resolution * resolution, farOff = 4 * near;
  _closed = ioFrontier->IsClosed();
  const auto passBehind = [&](const Node& node) {
    for (const Node::Place& place : node.GetPlacesBehind()) _passed.push_back({_points.Size(), place});
  };
  for (Node* node : nodes) {
    const auto distanceTo = [&](const QORMathPoint& iPoint) { return node->GetPosition().SquareDistanceTo(iPoint); };
    const Point* const last = _points.Size() ? _points[_points.Size()] : nullptr;
    if (last && (distanceTo(last->GetMathPoint()) <= near || distanceTo(_points[1]->GetMathPoint()) <= near)) {
      _passed.push_back({_points.Size(), {node->GetPosition(), node->GetDirection()}});
      passBehind(*node);
      continue;
    }
    const bool far = last && distanceTo(last->GetMathPoint()) > farOff;
    auto point = std::make_unique<Point>();
    point->CreateData(node, this);
    if (far)
      if (Point* const between = point->CreateMiddlePoint(_points[_points.Size()], GetOracle()))
        AppendPoint(std::unique_ptr<Point>(between));
    AppendPoint(std::move(point));
    passBehind(*node);
  }

  _extracts = std::make_unique<QORAutoBasePolyLineExtractContainer>(GetOracle());
  _extracts->SetPolyLine(this);
  if (_points.Size()) _extracts->InitFull();
}

// ------------------------------------------------------------------ questions

Point* PolyLine::GetNeighbour(const Point* iPoint, int iSide) const {
  if (iSide != 1 && iSide != -1) QORVUXnull("a side is +1 or -1");
  if (QORVUXCheck(iPoint)->GetPolyLine() != this) QORVUXnull("the point lies on another polyline");
  const int count = GetNumberOfPoints(), index = iPoint->GetIndex() + iSide;
  if (index >= 1 && index <= count) return GetPolyPoint(index);
  return _closed ? GetPolyPoint(index < 1 ? count : 1) : nullptr;
}

void PolyLine::RemoveBody() {
  QORAutoBaseThreadContext* const context = GetOracle()->GetThreadContext();
  if (_body && context && context->GetFactory()) context->GetFactory()->Remove(_body);
  _body = nullptr, _skinOfBody = nullptr;
}

QORBody* PolyLine::GetBody(QORAutoBaseThreadContext* iContext, QORPersistentBody* iSkin) {
  if (_skinOfBody != QORVUXCheck(iSkin)) RemoveBody();
  if (!_body) {
    _skinOfBody = iSkin;
    _body = GetSupport()->CreateFacesBody(iContext, iSkin);
  }
  return _body;
}

QORAutoBaseSubInterval* PolyLine::CreateSubInterval(int iStart) const {
  return new QORAutoBaseSubInterval(GetOracle(), iStart, GetNumberOfPoints(), _closed);
}
QORAutoBasePolyLineSegmentation* PolyLine::CreateSegmentation() {
  auto segmentation = std::make_unique<QORAutoBasePolyLineSegmentation>(GetOracle());
  segmentation->SetPolyLine(this);
  segmentation->InitFull();
  return segmentation.release();
}

Point* PolyLine::FindFacingPointFromEnd(const QORAutoBaseSubInterval& iStretch, int iSide,
                                        const QORAutoBasePolyLineSegmentation* iOwn,
                                        const QORAutoBasePolyLineSegmentation* iOther, int iType) const {
  if (iSide != 1 && iSide != -1) AutoFilletInternalError();
  for (int i = 0; i < iStretch.GetNbPoints(); i++) {
    const int index = iStretch.GetPointFromEnd(iSide, -iSide * i);
    if (!index) return nullptr;
    const Point* const point = GetPolyPoint(index);
    Point* facing = nullptr;
    for (const QORAutoBasePolyPointCouple* couple : point->GetAllCouples()) {
      const int side = couple->GetSide(point);
      if (couple->IsOfType(iType) && couple->GetSegmentationOnSide(side) == iOwn &&
          couple->GetSegmentationOnSide(3 - side) == iOther)
        facing = couple->GetPolyPoint(3 - side);
    }
    if (facing) return facing;
  }
  return nullptr;
}

// ------------------------------------------------------------------ previews

void PolyLine::ComputeSubIntervalSets(const QORListPtrQORAutoBaseScan& ioScans,
                                      const QORListPtrQORAutoBasePolyPoint* iExcluded) {
  const auto shows = [](const Point* iPoint) { return !iPoint->IsDraftPoint() || iPoint->GetNumberOfCouples(); };
  if (!ioScans.Size() || std::none_of(_points.begin(), _points.end(), shows)) return;
  const auto isExcluded = [&](Point* iPoint) { return iExcluded && iExcluded->Locate(iPoint); };
  const int count = GetNumberOfPoints();

  std::vector<QORAutoBaseSubIntervalSet> sets;
  std::map<int, size_t> setOf;  // by type; the first scan of a type gets its points
  for (const QORAutoBaseScan* scan : ioScans) {
    setOf.emplace(int(QORVUXCheck(scan)->GetType()), sets.size());
    sets.emplace_back(GetOracle(), count, _closed);
  }
  // A loop is followed from a place where the type changes, so that no run is broken at its first point.
  int start = 1, previous = 0, previousType = 0;
  if (_closed) {
    const auto typeOf = [&](int index) { return _points[index]->GetScanType(); };
    while (start < count && typeOf(start) == typeOf(start > 1 ? start - 1 : count)) start++;
    previous = start > 1 ? start - 1 : count;
    previousType = typeOf(previous);
    if (isExcluded(_points[previous])) previous = 0;
  }
  for (int k = 0; k < count; k++) {
    const int i = (start - 1 + k) % count + 1;
    if (isExcluded(_points[i])) {
      previous = 0;
      continue;
    }
    const int type = _points[i]->GetScanType();
    if (const auto set = setOf.find(type); set != setOf.end()) {
      // A run begins where the one before it ended.
      if (previous && type != previousType) sets[set->second].AddPoint(previous, 1);
      sets[set->second].AddPoint(i, 1);
    }
    previous = i, previousType = type;
  }
  for (int i = 1; i <= ioScans.Size(); i++) FillScan(sets[size_t(i) - 1], *ioScans[i]);
}

void PolyLine::FillScan(const QORAutoBaseSubIntervalSet& iSet, QORAutoBaseScan& ioScan) const {
  for (int i = 1; i <= iSet.GetNumberOfSubIntervals(); i++) {
    QORRawCollint indexes;
    iSet.GetPointIndexes(i, indexes);
    if (iSet.GetNumberOfSubIntervals() == 1 && _closed && indexes.Size() == GetNumberOfPoints())
      indexes.Append(indexes[1]);
    const auto add = [&](const QORMathPoint& point, QORMathVector direction) {
      direction.Normalize();
      ioScan.AddPoint(point, direction);
    };
    for (int k = 1; k <= indexes.Size(); k++) {
      const Point* const point = GetPolyPoint(indexes[k]);
      add(point->GetMathPoint(), point->GetDirection());
      for (auto one = std::ranges::lower_bound(_passed, indexes[k], {}, &Passed::after);
           k < indexes.Size() && one != _passed.end() && one->after == indexes[k]; ++one)
        add(one->place.position, one->place.direction);
    }
    ioScan.EndOfScan();
  }
}
