#include "QORConstraintManager.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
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

/// Which place of an image answers to a place of its wire: the same share of the same edge, or what a law says.
class QORWireMappingContext {
 public:
  QORWireMappingContext(QORGeoFactory* iFactory, QORBody* iWire, QORBody* iImage, QORLaw* iLaw)
      : _factory(iFactory), _wire(CreateCompositeCurve(iWire)), _image(CreateCompositeCurve(iImage)), _law(iLaw) {
    if (!_wire || !_image) QORFail(QORUnfoldConstraintsDiffer, iFactory);
    _onWire.reset(CreatePreciseCompositeCurveMapping(_wire.get()));
    _onImage.reset(CreatePreciseCompositeCurveMapping(_image.get()));
    _starts = GetJoints(*_onWire), _goals = GetJoints(*_onImage);
  }
  int GetNbEdges() const { return _wire->GetNumberOfCurves(); }
  QOREdge* GetEdge(int iRank) const { return (*_wire->GetEdges())[iRank + 1]; }  // from 0

  /// Of a point on this edge. False at a joint that another edge brings: the nearest place on the wire is the place
  /// itself, whichever edge says so.
  bool FindImage(const QORMathPoint& iPoint, int iRank, QORMathPoint& oImage) const {
    QORFrFDistanceMin* const nearest = CreateDistanceMin(_factory, iPoint, _wire.get());
    QORFrFCCvParam place;
    nearest->GetParam(place);
    nearest->Remove();
    if (place.GetRank() != iRank) return false;
    const size_t from = size_t(iRank), to = from + 1;
    const double share = _onWire->GetAbscissa(place), part = (share - _starts[from]) / (_starts[to] - _starts[from]);
    _onImage->EvalPoint(_law ? _law->Eval(share) : _goals[from] + part * (_goals[to] - _goals[from]), oImage);
    return true;
  }

 private:
  static std::vector<double> GetJoints(QORFrFCompositeCurveMapping& iMapping) {
    int count;
    double* shares;
    iMapping.GetJunctions(count, shares);
    const std::vector<double> joints(shares, shares + count);
    std::free(shares);
    return joints;
  }
  QORGeoFactory* _factory;
  std::unique_ptr<QORFrFCompositeCurve, CompositeRemover> _wire, _image;
  std::unique_ptr<QORFrFCompositeCurveMapping, CompositeRemover> _onWire, _onImage;
  QORLaw* _law;
  std::vector<double> _starts, _goals;  // of their edges
};

/// How places in a plane vary with others. Its determinant is positive for turned ones and negative for mirrored ones.
struct Covariance {
  double xx = 0, xy = 0, yx = 0, yy = 0;
  void Add(const double a[2], const double b[2]) {
    xx += a[0] * b[0], xy += a[0] * b[1], yx += a[1] * b[0], yy += a[1] * b[1];
  }
  double GetDeterminant() const { return xx * yy - xy * yx; }
  double GetSize() const { return xx + yy; }
};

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

void QORConstraintManager::AddEnd(const UnfoldMesh& iMesh, QORVertex* iVertex, double iAngle) {
  QORMathPoint place;
  iVertex->GetMathPoint(place);
  const auto& targets = _targets.GetAll();
  const auto nearest = std::min_element(targets.begin(), targets.end(), [&](const auto& a, const auto& b) {
    return iMesh.GetPoint(a.vertex).DistanceTo(place) < iMesh.GetPoint(b.vertex).DistanceTo(place);
  });
  if (nearest != targets.end()) _ends.push_back({nearest->vertex, iAngle});
}

/// The vertices of the mesh on the wire, and where on its image they have to go.
void QORConstraintManager::FindConstrainingParamsForOneWire(const UnfoldMesh& iMesh, QORBody* iSkin, QORBody* iWire,
                                                            QORBody* iImage, QORLaw* iLaw) {
  const QORWireMappingContext wire(_Factory, iWire, iImage, iLaw);
  for (int rank = 0; rank < wire.GetNbEdges(); rank++) {
    QOREdge* const own = FindEdgeOfShell(iSkin, wire.GetEdge(rank));
    if (!own) QORFail(QORUnfoldNotOnSkin, _Factory, wire.GetEdge(rank));
    _constrained.Append(own);
    for (int v = 0; v < iMesh.GetNbVertices(); v++) {
      bool isOn = false;
      iMesh.ForEachEdge(v, [&](QOREdge* at, double) { isOn = isOn || at == own; });
      for (QORCldAttribute* record = iMesh.GetRecords(v); record && !isOn; record = record->GetNext())
        isOn = record->GetCell() &&
               (record->GetCell() == own->GetStartVertex() || record->GetCell() == own->GetEndVertex());
      QORMathPoint image;
      if (isOn && wire.FindImage(iMesh.GetPoint(v), rank, image)) _targets.Add(v, image);
    }
  }
}

void QORConstraintManager::ComputeWireConstraints(const UnfoldMesh& iMesh, QORBody* iSkin,
                                                  const QORUnfoldWireConstraints& iWires) {
  for (int w = 1; w <= iWires._Wires.Size(); w++) {
    FindConstrainingParamsForOneWire(iMesh, iSkin, iWires._Wires[w], iWires._Images[w],
                                     iWires._Laws.empty() ? nullptr : iWires._Laws[size_t(w - 1)]);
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
    if (isFixed) _targets.Add(v, iMesh.GetPoint(v));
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

/// Whether the places given for the borders lie to each other, in a plane with this normal, as the borders would when
/// laid flat: 1 for each border that does, -1 when only its mirror image does, about 0 when either runs along a line.
double QORConstraintManager::CompareSides(const QORMathDirection& iNormal) const {
  constexpr double kStraight = 1e-10;           // a hundred thousand times as long as wide
  std::unordered_map<int, QORMathPoint> goals;  // only looked up
  for (const auto& target : _targets.GetAll()) goals.emplace(target.vertex, target.point);
  const QORMathPlane plane(QORMathPoint(), iNormal);
  double sum = 0;
  for (size_t loop = 0; loop < _borders.GetLoops().size(); loop++) {
    const std::vector<QORMathPoint> flat = _borders.LayOut(loop);
    struct Pair {
      double own[2], goal[2];
    };
    std::vector<Pair> pairs;
    Pair mean{};
    for (size_t i = 0; i < flat.size(); i++) {
      const auto goal = goals.find(_borders.GetLoops()[loop][i]);
      if (goal == goals.end()) continue;
      Pair& pair = pairs.emplace_back(Pair{{flat[i][0], flat[i][1]}, {}});
      plane.Project(goal->second, pair.goal[0], pair.goal[1]);
      for (int k = 0; k < 2; k++) mean.own[k] += pair.own[k], mean.goal[k] += pair.goal[k];
    }
    Covariance own, goal, both;
    for (Pair& pair : pairs) {
      for (int k = 0; k < 2; k++)
        pair.own[k] -= mean.own[k] / double(pairs.size()), pair.goal[k] -= mean.goal[k] / double(pairs.size());
      own.Add(pair.own, pair.own), goal.Add(pair.goal, pair.goal), both.Add(pair.own, pair.goal);
    }
    // Divided by what two equal shapes would have, however narrow they are.
    const double least = kStraight * own.GetSize() * goal.GetSize();
    if (least > 0) sum += 2 * both.GetDeterminant() / (own.GetDeterminant() + goal.GetDeterminant() + least);
  }
  return sum;
}

void QORConstraintManager::ComputeFixingPlane(const UnfoldMesh& iMesh) {
  const std::vector<QORConstrainedPointParams>& targets = _targets.GetAll();
  if (targets.empty()) QORFail(QORUnfoldNotOnSkin, _Factory, _constrained);
  constexpr double kClearly = 0.1;  // less where one is nearly straight beside the other
  if (_FixingPlane) {
    // Whatever the length of its directions. The border may only fit when it is seen from the other side.
    const QORMathDirection u = _FixingPlane->GetFirstDirection(), n = _FixingPlane->GetNormal();
    SetFixingPlane({_FixingPlane->GetOrigin(), u, CompareSides(n) < -kClearly ? u ^ n : n ^ u});
  } else {
    // Through the two points farthest apart, and the one farthest from their line.
    const QORMathPoint first = targets[0].point;
    auto farthest = [&](auto distance) {
      return std::max_element(targets.begin(), targets.end(),
                              [&](const auto& a, const auto& b) { return distance(a.point) < distance(b.point); })
          ->point;
    };
    const QORMathPoint last = farthest([&](const QORMathPoint& point) { return point.DistanceTo(first); });
    const QORMathVector d = last - first;
    const QORMathPoint aside = farthest([&](const QORMathPoint& point) { return ((point - first) ^ d).Norm(); });
    QORMathVector normal = (aside - first) ^ d;
    // All points on a line: the plane also holds the line turned about the diagonal of the axes.
    if (normal.Norm() <= 1e-4 * (d * d)) normal = QORMathVector(d[1], d[2], d[0]) ^ d;
    if (normal.Norm() <= 1e-6 * (d * d)) normal = std::abs(d[0]) < 0.5 * d.Norm() ? QORMathI ^ d : QORMathJ ^ d;
    if (normal.Norm() <= 0) normal = QORMathK;

    // Not mirrored. Where that says little, it looks where the shell does.
    double side = CompareSides(normal);
    if (std::abs(side) < kClearly) {
      side = 0;
      for (const auto& [a, b, c] : iMesh.triangles)
        if (_targets.Holds(a) || _targets.Holds(b) || _targets.Holds(c))
          side += ((iMesh.GetPoint(b) - iMesh.GetPoint(a)) ^ (iMesh.GetPoint(c) - iMesh.GetPoint(a))) * normal;
    }
    if (side < 0) normal = -normal;
    const QORMathDirection n(normal);
    SetFixingPlane(QORMathPlane(QORMathPoint() + n * ((first - QORMathPoint()) * n), n));
  }
  const double tolerance = 10 * _Factory->GetResolution();
  for (const auto& target : targets)
    if (_FixingPlane->DistanceTo(target.point) > tolerance) QORFail(QORUnfoldNotInPlane, _Factory, _constrained);
}

int QORConstraintManager::ApplyToFlattener(QORFlattener& ioFlattener) {
  QORRawCollint vertices;
  QORRawColldouble places, angles;
  for (const auto& target : _targets.GetAll()) {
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
  for (size_t i = (iEnd + iStep) % size; i != iEnd && !_targets.Holds(iLoop[i]); i = (i + iStep) % size) {
    beyond.push_back(iLoop[i]);
    if (isCorner(iLoop[i])) break;
  }
  return beyond;
}

/// Ever less along the way, up to its middle.
void QORConstraintManager::TurnBorder(QORFlattener& iFlattener, int iEnd, const std::vector<int>& iBeyond,
                                      double iAngle, std::vector<QORConstrainedPointParams>& ioTurned) const {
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

bool QORConstraintManager::TurnBorders(QORFlattener& ioFlattener, const UnfoldMesh& iMesh) {
  constexpr double kOff = QORSmoothAngle / 50;
  std::vector<QORConstrainedPointParams> turned;
  for (const End& end : _ends)
    for (const std::vector<int>& loop : _borders.GetLoops()) {
      const size_t size = loop.size(), at = size_t(std::find(loop.begin(), loop.end(), end.vertex) - loop.begin());
      if (at == size) continue;
      const bool isNext = !_targets.Holds(loop[(at + 1) % size]),
                 isBefore = !_targets.Holds(loop[(at + size - 1) % size]);
      if (isNext == isBefore) continue;  // no border goes on here
      const QORMathVector ahead = HeadingOf(ioFlattener, loop, at, 1),
                          back = HeadingOf(ioFlattener, loop, at, size - 1);
      const double angle = std::atan2((ahead ^ back)[2], ahead * back);  // the shape lies on the left
      const double missing = std::remainder(end.angle - angle, 2 * QORPI);
      if (std::abs(missing) < kOff) continue;
      TurnBorder(ioFlattener, end.vertex, GetBorderBeyond(iMesh, loop, at, isNext ? 1 : size - 1),
                 isNext ? -missing : missing, turned);
    }
  for (const auto& target : turned) _targets.Add(target.vertex, target.point);
  return !turned.empty() && ApplyToFlattener(ioFlattener) == 0;
}
