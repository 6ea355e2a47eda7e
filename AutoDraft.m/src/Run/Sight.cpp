#include "Run/Sight.h"

#include <algorithm>
#include <cmath>

#include "Geometry/Factory.h"
#include "Geometry/Surfaces.h"
#include "Maths/Boxes.h"
#include "Maths/Constants.h"
#include "Maths/LinePlaneFrame.h"
#include "Meshes/Tessellation.h"
#include "Topology/Objects.h"

Sight::Sight(QORBody* iSolid, const QORMathDirection& iPulling) : _pulling(iPulling) {
  QORGeoFactory* const factory = iSolid->GetFactory();
  QORMathBox box;
  iSolid->GetBox(box);
  _sag = std::max(factory->GetResolution(), 1e-3 * (box.GetHigh() - box.GetLow()).Norm());
  QORCldPolygon* const mesh = QORGeoFactoryProtected(factory).CreateCldPolygon();
  TesselateInCl(iSolid, QORTessSettings(_sag, 0, 0.5, 0, 0, 0, ""), mesh, 1, 0, 0, nullptr, "");
  std::vector<QORTriangleTree::Triangle> triangles;
  for (int t = 1, corners[3]; t <= mesh->GetMaxTriangle(); t++) {
    QORTriangleTree::Triangle one{{}, {}, {}, t};
    mesh->GetTriangle(t, corners);
    mesh->GetPosition(corners[0], one.a), mesh->GetPosition(corners[1], one.b), mesh->GetPosition(corners[2], one.c);
    triangles.push_back(one);
    double u, v;
    const std::unique_ptr<QORCldAttribute> record(mesh->GetTriangleAttribute(t));
    _triangles[record->GetFace(u, v)].push_back(t);
  }
  factory->Remove(mesh, 1);
  if (!triangles.empty()) _tree = std::make_unique<QORTriangleTree>(std::move(triangles));
}

std::vector<Sight::Sample> Sight::SamplesOf(QORFace* iFace) const {
  constexpr double kWall = .3;  // of the slope of one that hangs over: up to 17 degrees
  std::vector<Sample> samples;
  const auto found = _triangles.find(iFace);
  if (found == _triangles.end()) return samples;
  for (const int number : found->second) {
    const QORTriangleTree::Triangle& triangle = _tree->GetTriangle(number);
    const QORMathVector first = triangle.b - triangle.a, second = triangle.c - triangle.a;
    const QORMathVector normal = first ^ second;  // out of the matter
    const double area = normal.Norm();
    if (!(area > 0)) continue;
    const double slope = normal * _pulling / area;
    const QORMathVector along = _pulling - normal * (slope / area);
    samples.push_back({area, triangle.a + (first + second) * (1. / 3) + normal * (2 * _sag / area), slope,
                       slope < 0 && slope > -kWall ? QORMathDirection(along) : _pulling});
  }
  return samples;
}

bool Sight::IsFromBelow(QORFace* iFace) const {
  double all = 0, below = 0;
  QORTriangleTree::Hit hit;
  for (const Sample& sample : SamplesOf(iFace)) {
    all += sample.area;
    if (_tree->CastRay(sample.before, sample.up, hit) && !_tree->CastRay(sample.before, -sample.up, hit))
      below += sample.area;
  }
  return below > all / 2;
}

bool Sight::IsCovered(QORFace* iRound) const {
  constexpr double kSteep = .3;  // below, a round face lies under itself
  double all = 0, covered = 0;
  QORTriangleTree::Hit hit;
  for (const Sample& sample : SamplesOf(iRound)) {
    if (sample.slope < 0 || sample.slope > kSteep) continue;
    all += sample.area;
    if (_tree->CastRay(sample.before, _pulling, hit)) covered += sample.area;
  }
  return covered > all / 2;
}

bool Sight::IsHollow(QORFace* iCeiling, double iDepth) const {
  if (!IsFromBelow(iCeiling)) return false;
  constexpr int kRays = 16, kLeast = 12;
  QORSurParam inside;
  QORMathPoint place;
  if (iCeiling->GetInnerParam(inside) < 0) return false;
  iCeiling->GetSurface()->EvalPoint(inside, place);
  const QORMathAxis axes(place - _pulling * (.99 * iDepth), _pulling);
  int hits = 0;
  for (int i = 0; i < kRays; i++) {
    const double angle = 2 * QORPI * (i + .3) / kRays;  // not along the sides of boxes
    QORTriangleTree::Hit hit;
    hits += _tree->CastRay(axes.GetOrigin(), axes.GetI() * std::cos(angle) + axes.GetJ() * std::sin(angle), hit);
  }
  return hits >= kLeast;
}
