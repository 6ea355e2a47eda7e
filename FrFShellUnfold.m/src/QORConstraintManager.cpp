#include "QORConstraintManager.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>

#include "Geometry/Factory.h"
#include "QORFrFShellUnfoldMessages.h"
#include "ShellQueries.h"
#include "Topology/CompositeCurve.h"
#include "Topology/Places.h"

namespace {

struct CompositeRemover {
  template <class Composite>
  void operator()(Composite* iComposite) const {
    iComposite->Remove();
  }
};
using Composite = std::unique_ptr<QORFrFCompositeCurve, CompositeRemover>;
using Mapping = std::unique_ptr<QORFrFCompositeCurveMapping, CompositeRemover>;

}  // namespace

void QORUnfoldWireConstraints::Set(QORGeoFactory* iFactory, const QORListPtrQORBody& iWires,
                                   const QORListPtrQORBody& iImages, const QORRawColldouble& iAngles,
                                   QORLaw* const* iLaws) {
  if (iWires.Size() != iImages.Size() || iAngles.Size() != 2 * iWires.Size())
    QORFail(QORUnfoldConstraintsDiffer, iFactory);
  for (int i = 1; i <= iWires.Size(); i++) {
    QORListPtrQORCell edges, images;
    if (iWires[i]) iWires[i]->GetCells(1, edges);
    if (iImages[i]) iImages[i]->GetCells(1, images);
    if (edges.Size() == 0 || edges.Size() != images.Size()) QORFail(QORUnfoldConstraintsDiffer, iFactory, edges);
  }
  _Wires = iWires, _Images = iImages, _Angles = iAngles;
  _Laws.assign(iLaws ? iLaws : nullptr, iLaws ? iLaws + iWires.Size() : nullptr);
}

void QORConstraintManager::Add(int iVertex, const QORMathPoint& iPoint) {
  for (const Target& target : _targets)
    if (target.vertex == iVertex) return;
  _targets.push_back({iVertex, iPoint});
}

bool QORConstraintManager::IsConstrained(int iVertex) const {
  return std::any_of(_targets.begin(), _targets.end(), [&](const Target& target) { return target.vertex == iVertex; });
}

void QORConstraintManager::AddEnd(const UnfoldMesh& iMesh, QORVertex* iVertex, double iAngle) {
  QORMathPoint place;
  iVertex->GetMathPoint(place);
  const auto nearest = std::min_element(_targets.begin(), _targets.end(), [&](const Target& a, const Target& b) {
    return iMesh.GetPoint(a.vertex).DistanceTo(place) < iMesh.GetPoint(b.vertex).DistanceTo(place);
  });
  if (nearest != _targets.end()) _ends.push_back({nearest->vertex, iAngle});
}

void QORConstraintManager::ComputeWireConstraints(const UnfoldMesh& iMesh, QORBody* iSkin,
                                                  const QORUnfoldWireConstraints& iWires) {
  for (int w = 1; w <= iWires._Wires.Size(); w++) {
    const Composite wire(CreateCompositeCurve(iWires._Wires[w])), image(CreateCompositeCurve(iWires._Images[w]));
    if (!wire || !image) QORFail(QORUnfoldConstraintsDiffer, _Factory);
    const Mapping from(CreatePreciseCompositeCurveMapping(wire.get())),
        to(CreatePreciseCompositeCurveMapping(image.get()));
    int count;
    double *starts, *goals;
    from->GetJunctions(count, starts), to->GetJunctions(count, goals);
    const std::unique_ptr<double, decltype(&std::free)> keepStarts(starts, std::free), keepGoals(goals, std::free);
    QORLaw* const law = iWires._Laws.empty() ? nullptr : iWires._Laws[size_t(w - 1)];
    for (int rank = 0; rank < wire->GetNumberOfCurves(); rank++) {
      QOREdge* const edge = (*wire->GetEdges())[rank + 1];
      QOREdge* const own = FindEdgeOfShell(iSkin, edge);
      if (!own) QORFail(QORUnfoldNotOnSkin, _Factory, edge);
      _constrained.Append(own);
      auto add = [&](int vertex) {
        // The nearest place on the wire is the place itself, whichever edge says so.
        QORFrFDistanceMin* const nearest = CreateDistanceMin(_Factory, iMesh.GetPoint(vertex), wire.get());
        QORFrFCCvParam place;
        nearest->GetParam(place);
        nearest->Remove();
        if (place.GetRank() != rank) return;  // a joint, which the other edge brings
        const double share = from->GetAbscissa(place), length = starts[rank + 1] - starts[rank];
        const double goal =
            law ? law->Eval(share) : goals[rank] + (share - starts[rank]) / length * (goals[rank + 1] - goals[rank]);
        QORMathPoint point;
        to->EvalPoint(goal, point);
        Add(vertex, point);
      };
      for (int v = 0; v < iMesh.GetNbVertices(); v++) {
        bool isOn = false;
        iMesh.ForEachEdge(v, [&](QOREdge* at, double) { isOn = isOn || at == own; });
        for (QORCldAttribute* record = iMesh.GetRecords(v); record && !isOn; record = record->GetNext())
          isOn = record->GetCell() &&
                 (record->GetCell() == own->GetStartVertex() || record->GetCell() == own->GetEndVertex());
        if (isOn) add(v);
      }
    }
    QORWire* const own = iWires._Wires[w]->GetDomain(1)->CastToWire();
    if (!own || own->IsClosed()) continue;
    QORVertex *first, *last;
    if (own->GetExtremities(first, last) < 0) continue;
    AddEnd(iMesh, first, iWires._Angles[2 * w - 1]), AddEnd(iMesh, last, iWires._Angles[2 * w]);
  }
  ComputeFixingPlane(iMesh);
}

void QORConstraintManager::ConstrainCells(const UnfoldMesh& iMesh, const QORListPtrQORCell& iEdges,
                                          const QORRawColldouble& iAngles) {
  for (int v = 0; v < iMesh.GetNbVertices(); v++) {
    bool isFixed = false;
    iMesh.ForEachEdge(v, [&](QOREdge* edge, double) { isFixed = isFixed || iEdges.Locate(edge); });
    for (QORCldAttribute* record = iMesh.GetRecords(v); record && !isFixed; record = record->GetNext())
      for (QORCell* cell : iEdges)
        isFixed = isFixed || (record->GetCell() && (record->GetCell() == cell || record->GetCell()->Bounds(cell)));
    if (isFixed) Add(v, iMesh.GetPoint(v));
  }
  for (QORCell* cell : iEdges)
    if (QOREdge* const edge = cell->CastToEdge()) _constrained.Append(edge);
  for (int i = 1; 2 * i <= iAngles.Size(); i++)
    if (QOREdge* const edge = iEdges[i]->CastToEdge()) {
      AddEnd(iMesh, edge->GetStartVertex(), iAngles[2 * i - 1]);
      AddEnd(iMesh, edge->GetEndVertex(), iAngles[2 * i]);
    }
  ComputeFixingPlane(iMesh);
}

void QORConstraintManager::ComputeFixingPlane(const UnfoldMesh& iMesh) {
  if (_targets.empty()) QORFail(QORUnfoldNotOnSkin, _Factory, _constrained);
  if (!_FixingPlane) {
    // Through the two points farthest apart, and the one farthest from their line.
    const QORMathPoint first = _targets[0].point;
    auto farthest = [&](auto distance) {
      return std::max_element(_targets.begin(), _targets.end(),
                              [&](const Target& a, const Target& b) { return distance(a.point) < distance(b.point); })
          ->point;
    };
    const QORMathPoint last = farthest([&](const QORMathPoint& point) { return point.DistanceTo(first); });
    const QORMathVector d = last - first;
    const QORMathPoint side = farthest([&](const QORMathPoint& point) { return ((point - first) ^ d).Norm(); });
    QORMathVector normal = (side - first) ^ d;
    const bool isStraight = normal.Norm() <= 1e-4 * (d * d);
    // All points on a line: the plane also holds the line turned about the diagonal of the axes.
    if (isStraight) normal = QORMathVector(d[1], d[2], d[0]) ^ d;
    if (normal.Norm() <= 1e-6 * (d * d)) normal = std::abs(d[0]) < 0.5 * d.Norm() ? QORMathI ^ d : QORMathJ ^ d;
    if (normal.Norm() <= 0) normal = QORMathK;

    // It looks where the shell does at these places.
    std::unordered_map<int, size_t> rankOf;
    for (size_t i = 0; i < _targets.size(); i++) rankOf[_targets[i].vertex] = i;
    QORMathVector outward;
    double along = 0;  // how the triangles with a side on the constraints lie to the plane, when it is closed or bent
    for (const auto& corners : iMesh.triangles) {
      const QORMathPoint a = iMesh.GetPoint(corners[0]), b = iMesh.GetPoint(corners[1]), c = iMesh.GetPoint(corners[2]);
      for (const int corner : corners)
        if (rankOf.count(corner)) outward += (b - a) ^ (c - a);
      if (isStraight) continue;
      for (int k = 0; k < 3; k++) {
        const auto p = rankOf.find(corners[k]), q = rankOf.find(corners[(k + 1) % 3]);
        if (p == rankOf.end() || q == rankOf.end()) continue;
        along += ((_targets[p->second].point - first) ^ (_targets[q->second].point - first)) * normal / normal.Norm();
      }
    }
    // A closed border encloses its area the right way round; where that says little the normals do.
    double x = 0;
    for (const Target& target : _targets) x = std::max(x, target.point.DistanceTo(first));
    const bool isClosed = std::abs(along) > 0.5 * x * x;
    const double side2 = isClosed ? along : outward * normal;
    if (side2 < 0) normal = -normal;
    const QORMathDirection n(normal);
    SetFixingPlane(QORMathPlane(QORMathPoint() + n * ((first - QORMathPoint()) * n), n));
  }
  const double tolerance = 10 * _Factory->GetResolution();
  for (const Target& target : _targets)
    if (_FixingPlane->DistanceTo(target.point) > tolerance) QORFail(QORUnfoldNotInPlane, _Factory, _constrained);
}

int QORConstraintManager::ApplyToFlattener(QORFlattener& ioFlattener) {
  QORRawCollint vertices;
  QORRawColldouble places, angles;
  for (const Target& target : _targets) {
    double u, v;
    _FixingPlane->Project(target.point, u, v);
    vertices.Append(target.vertex), places.Append(u), places.Append(v), angles.Append(0);
  }
  return ioFlattener.SetConstrainedUV(&vertices, &places, &angles);
}

static QORMathPoint PlaceOf(QORFlattener& iFlattener, int iVertex) {
  double u, v;
  iFlattener.GetUVforVertex(iVertex, u, v);
  return {u, v, 0};
}

/// Of a flat border at one of its vertices: of the circle through three places, as the chord alone lags behind.
static QORMathVector HeadingOf(QORFlattener& iFlattener, const std::vector<int>& iLoop, size_t iAt, size_t iStep) {
  const QORMathPoint start = PlaceOf(iFlattener, iLoop[iAt]);
  const QORMathVector a = PlaceOf(iFlattener, iLoop[(iAt + iStep) % iLoop.size()]) - start,
                      b = PlaceOf(iFlattener, iLoop[(iAt + 2 * iStep) % iLoop.size()]) - start,
                      tangent = a * (b * b) - b * (a * a);
  return tangent * a > 0 ? tangent : a;
}

/// From the end of a constraint on, up to the next corner or constraint.
std::vector<int> QORConstraintManager::GetBorderBeyond(const UnfoldMesh& iMesh, const std::vector<int>& iLoop,
                                                       size_t iEnd, size_t iStep) const {
  auto isCorner = [&](int vertex) {
    for (QORCldAttribute* record = iMesh.GetRecords(vertex); record; record = record->GetNext())
      if (record->GetCell() && record->GetCell()->GetDimension() == 0) return true;
    return false;
  };
  const size_t size = iLoop.size();
  std::vector<int> beyond;
  for (size_t i = (iEnd + iStep) % size; i != iEnd && !IsConstrained(iLoop[i]); i = (i + iStep) % size) {
    beyond.push_back(iLoop[i]);
    if (isCorner(iLoop[i])) break;
  }
  return beyond;
}

/// Ever less along the way, up to its middle.
void QORConstraintManager::TurnBorder(QORFlattener& iFlattener, int iEnd, const std::vector<int>& iBeyond,
                                      double iAngle, std::vector<Target>& ioTurned) const {
  const QORMathPoint start = PlaceOf(iFlattener, iEnd);
  std::vector<double> ways{0};
  QORMathPoint last = start;
  for (const int vertex : iBeyond) {
    const QORMathPoint place = PlaceOf(iFlattener, vertex);
    ways.push_back(ways.back() + place.DistanceTo(last)), last = place;
  }
  for (size_t i = 0; i < iBeyond.size(); i++) {
    const double share = 2 * ways[i + 1] / ways.back();
    if (share >= 1) break;
    const double turn = iAngle * (1 - share) * (1 - share) * (1 + 2 * share);
    const QORMathVector from = PlaceOf(iFlattener, iBeyond[i]) - start;
    const double u = start[0] + from[0] * std::cos(turn) - from[1] * std::sin(turn),
                 v = start[1] + from[0] * std::sin(turn) + from[1] * std::cos(turn);
    ioTurned.push_back({iBeyond[i], _FixingPlane->EvalPoint(u, v)});
  }
}

bool QORConstraintManager::TurnBorders(QORFlattener& ioFlattener, const UnfoldMesh& iMesh,
                                       const std::vector<std::vector<int>>& iLoops) {
  constexpr double kOff = QORSmoothAngle / 50;
  std::vector<Target> turned;
  for (const End& end : _ends)
    for (const std::vector<int>& loop : iLoops) {
      const size_t size = loop.size(), at = size_t(std::find(loop.begin(), loop.end(), end.vertex) - loop.begin());
      if (at == size) continue;
      const bool isNext = !IsConstrained(loop[(at + 1) % size]),
                 isBefore = !IsConstrained(loop[(at + size - 1) % size]);
      if (isNext == isBefore) continue;  // no border goes on here
      const QORMathVector ahead = HeadingOf(ioFlattener, loop, at, 1),
                          back = HeadingOf(ioFlattener, loop, at, size - 1);
      const double angle = std::atan2((ahead ^ back)[2], ahead * back);  // the shape lies on the left
      const double missing = std::remainder(end.angle - angle, 2 * QORPI);
      if (std::abs(missing) < kOff) continue;
      TurnBorder(ioFlattener, end.vertex, GetBorderBeyond(iMesh, loop, at, isNext ? 1 : size - 1),
                 isNext ? -missing : missing, turned);
    }
  for (const Target& target : turned) Add(target.vertex, target.point);
  return !turned.empty() && ApplyToFlattener(ioFlattener) == 0;
}
