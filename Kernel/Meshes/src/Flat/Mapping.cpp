#include "Meshes/Mapping.h"

#include <algorithm>
#include <cmath>
#include <new>

#include "Base/Stream.h"
#include "Geometry/Attributes.h"
#include "Geometry/Curves.h"
#include "Maths/PointSets.h"
#include "Meshes/TriangleTree.h"
#include "Topology/Body.h"
#include "Topology/Cells.h"

static void Write(QORVUXStream& ioStream, const QORIPolyMesh& iMesh) {
  ioStream.WriteLong(iMesh.GetMaxVertex(), "Vertices");
  for (int v = 1; v <= iMesh.GetMaxVertex(); v++) {
    QORMathPoint point;
    ioStream.WriteBoolean(iMesh.GetPosition(v, point) == S_OK, "Alive");
    ioStream.WritePoint(point, "Point");
  }
  ioStream.WriteLong(iMesh.GetMaxTriangle(), "Triangles");
  for (int t = 1; t <= iMesh.GetMaxTriangle(); t++) {
    int corners[3] = {0, 0, 0};
    iMesh.GetTriangle(t, corners);
    ioStream.WriteLong(corners, 3, "Corners");
  }
}

/// Numbers stay as they were: what had gone is made and taken away again.
static QORVar<QORIPolyMesh> Read(QORVUXStream& ioStream) {
  const QORVar<QORIPolyMesh> mesh = QORPolyMeshImpl::New();
  mesh->Release();  // the handle keeps it
  int count = 0, number;
  ioStream.ReadCount(count, "Vertices");
  std::vector<unsigned char> alive(count);
  for (unsigned char& one : alive) {
    QORMathPoint point;
    ioStream.ReadBoolean(one, "Alive");
    ioStream.ReadPoint(point, "Point");
    mesh->AddVertex(point, number);
  }
  ioStream.ReadCount(count, "Triangles");
  for (int t = 0; t < count; t++) {
    int corners[3] = {0, 0, 0};
    ioStream.ReadLong(corners, 3, "Corners");
    const bool gone = corners[0] == 0;
    if (gone) corners[0] = 1, corners[1] = 2, corners[2] = 3;
    if (mesh->AddTriangle(corners[0], corners[1], corners[2], number) != S_OK)
      ioStream.Refuse("A triangle has no three vertices");
    if (gone) mesh->RemoveTriangle(number);
  }
  for (size_t v = 0; v < alive.size(); v++)
    if (!alive[v]) mesh->RemoveVertex(int(v) + 1);
  return mesh;
}

QORPolyMeshMappingFunction::QORPolyMeshMappingFunction(QORIPolyMesh* iFolded, QORIPolyMesh* iFlat,
                                                       QORSoftwareConfiguration*)
    : _folded(QORVUXCheck(iFolded)), _flat(QORVUXCheck(iFlat)) {}

QORPolyMeshMappingFunction::QORPolyMeshMappingFunction(QORVUXStream& ioStream, QORSoftwareConfiguration*) {
  _folded = Read(ioStream);
  _flat = Read(ioStream);
}

QORPolyMeshMappingFunction::~QORPolyMeshMappingFunction() = default;

void QORPolyMeshMappingFunction::Stream(QORVUXStream& ioStream) const {
  Write(ioStream, *_folded), Write(ioStream, *_flat);
}

void QORPolyMeshMappingFunction::Lock() {
  GetTree();
  _locked = true;
}
void QORPolyMeshMappingFunction::UnLock() { _locked = false; }

const QORTriangleTree* QORPolyMeshMappingFunction::GetTree() const {
  if (!_locked && (!_tree || _treeEdits != _folded->GetNbEdits())) {
    _tree = std::make_unique<QORTriangleTree>(*_folded);
    _treeEdits = _folded->GetNbEdits();
  }
  return _folded->GetNbTriangles() ? _tree.get() : nullptr;
}

QORPolyMeshMappingFunction::Foot QORPolyMeshMappingFunction::FootIn(int iTriangle, const QORMathPoint& iPoint) const {
  const QORTriangleTree::Triangle& triangle = _tree->GetTriangle(iTriangle);
  const QORMathPoint foot = QORTriangleTree::GetClosest(triangle, iPoint);
  const QORMathVector normal = (triangle.b - triangle.a) ^ (triangle.c - triangle.a);
  const double whole = normal.SquareNorm();
  if (whole == 0) return {iTriangle, {1, 0, 0}};
  const double b = ((foot - triangle.a) ^ (triangle.c - triangle.a)) * normal / whole;
  const double c = ((triangle.b - triangle.a) ^ (foot - triangle.a)) * normal / whole;
  return {iTriangle, {1 - b - c, b, c}};
}

QORMathPoint QORPolyMeshMappingFunction::ImageOf(const Foot& iFoot) const {
  int corners[3];
  QORMathPoint points[3];
  _flat->GetTriangle(iFoot.triangle, corners);
  for (int k = 0; k < 3; k++) _flat->GetPosition(corners[k], points[k]);
  return points[0] + (points[1] - points[0]) * iFoot.shares[1] + (points[2] - points[0]) * iFoot.shares[2];
}

long QORPolyMeshMappingFunction::Eval(const QORMathPoint& iPoint, int& oNumber, QORMathPoint*& oImages) const {
  constexpr double Same = 1e-6;  // images that close are one
  oNumber = 0, oImages = nullptr;
  const QORTriangleTree* const tree = GetTree();
  QORTriangleTree::Hit hit;
  if (!tree || !tree->GetNearest(iPoint, hit)) return E_FAIL;
  const QORMathVector reach(Same, Same, Same);
  std::vector<int> there;
  tree->ForEachInBox(hit.point - reach, hit.point + reach, [&](const QORTriangleTree::Triangle& triangle) {
    if (QORTriangleTree::GetClosest(triangle, hit.point).DistanceTo(hit.point) <= Same)
      there.push_back(triangle.number);
  });
  std::sort(there.begin(), there.end());
  std::vector<QORMathPoint> images;
  for (const int triangle : there) {
    const QORMathPoint image = ImageOf(FootIn(triangle, hit.point));
    const double near = 10 * Same * (1 + image.DistanceTo({0, 0, 0}) * 1e-6);
    if (std::none_of(images.begin(), images.end(), [&](auto& known) { return known.DistanceTo(image) <= near; }))
      images.push_back(image);
  }
  oImages = static_cast<QORMathPoint*>(std::malloc(images.size() * sizeof(QORMathPoint)));
  if (!oImages) return E_OUTOFMEMORY;
  std::uninitialized_copy(images.begin(), images.end(), oImages);
  oNumber = int(images.size());
  return S_OK;
}

std::vector<QORMathPoint> QORPolyMeshMappingFunction::EvalAround(const QORMathPoint& iPoint, double iFarther) const {
  const QORTriangleTree* const tree = GetTree();
  QORTriangleTree::Hit hit;
  if (!tree || !tree->GetNearest(iPoint, hit)) return {};
  const double most = hit.length + iFarther;
  const QORMathVector reach(most, most, most);
  std::vector<std::pair<double, int>> there;  // by distance
  tree->ForEachInBox(iPoint - reach, iPoint + reach, [&](const QORTriangleTree::Triangle& triangle) {
    const double distance = QORTriangleTree::GetClosest(triangle, iPoint).DistanceTo(iPoint);
    if (distance <= most) there.emplace_back(distance, triangle.number);
  });
  std::sort(there.begin(), there.end());
  std::vector<QORMathPoint> images;
  for (const auto& [distance, triangle] : there) images.push_back(ImageOf(FootIn(triangle, iPoint)));
  return images;
}

static double AreaAround(const QORIPolyMesh& iMesh, const QORRawCollint& iTriangles) {
  double area = 0;
  for (const int triangle : iTriangles) {
    int corners[3];
    QORMathPoint p[3];
    iMesh.GetTriangle(triangle, corners);
    for (int k = 0; k < 3; k++) iMesh.GetPosition(corners[k], p[k]);
    area += ((p[1] - p[0]) ^ (p[2] - p[0])).Norm();
  }
  return area;
}

long QORPolyMeshMappingFunction::EvalDistortion(int iTriangle, double iA, double iB, double iC,
                                                double& oDistortion) const {
  int corners[3];
  const double weights[3] = {iA, iB, iC}, whole = iA + iB + iC;
  if (_folded->GetTriangle(iTriangle, corners) != S_OK || !(whole > 0)) return E_FAIL;
  double sum = 0;
  for (int k = 0; k < 3; k++) {
    QORRawCollint around;
    _folded->GetTrianglesAround(corners[k], around);
    const double folded = AreaAround(*_folded, around);
    if (folded == 0) return E_FAIL;
    sum += weights[k] / whole * std::sqrt(AreaAround(*_flat, around) / folded);
  }
  oDistortion = sum;
  return S_OK;
}

// Edges.

long QORPolyMeshMappingFunctionTopoTools::Eval(QOREdge* iEdge, double iTolerance, QORMathSetOfPointsND*& oImages,
                                               QORMathSetOfPointsND*& oSources) const {
  constexpr int First = 16;  // pieces, so that none hides a turn
  oImages = oSources = nullptr;
  const QOREdgeCurve* const curve = iEdge ? iEdge->GetCurve() : nullptr;
  const QORTriangleTree* const tree = _function ? _function->GetTree() : nullptr;
  QORCrvLimits limits;
  if (!curve || !tree || iEdge->GetLimits(limits) < 0) return E_FAIL;
  struct Sample {
    double parameter;
    QORMathPoint point;
    QORTriangleTree::Hit hit;
  };
  auto sampleAt = [&](double parameter) {
    Sample sample{parameter, {}, {}};
    curve->EvalPoint(curve->CreateParam(parameter), sample.point);
    tree->GetNearest(sample.point, sample.hit);
    return sample;
  };
  std::vector<Sample> samples{sampleAt(limits.GetLow().GetParam())};
  auto add = [&](auto& self, const Sample& to) -> void {
    const Sample from = samples.back();
    const double length = from.point.DistanceTo(to.point);
    const Sample middle = sampleAt((from.parameter + to.parameter) / 2);
    const double sag = middle.point.DistanceTo(from.point + (to.point - from.point) / 2);
    const bool crosses = from.hit.triangle != to.hit.triangle && length > _resolution / 10;
    if ((crosses || sag > iTolerance) && middle.parameter != from.parameter && middle.parameter != to.parameter)
      self(self, middle), self(self, to);
    else
      samples.push_back(to);
  };
  const double low = limits.GetLow().GetParam(), high = limits.GetHigh().GetParam();
  for (int i = 1; i <= First; i++) add(add, sampleAt(low + (high - low) * i / First));

  oImages = new QORMathSetOfPointsND(3), oSources = new QORMathSetOfPointsND(3);
  for (const Sample& sample : samples) {
    oImages->AddPoint(_function->ImageOf(_function->FootIn(sample.hit.triangle, sample.point)));
    oSources->AddPoint(sample.point);
  }
  return S_OK;
}

// On bodies.

namespace {

class MappingAttribute : public QORVUXStreamAttribute {
 public:
  MappingAttribute() = default;
  explicit MappingAttribute(QORPolyMeshMappingFunction* iFunction) : function(iFunction) {}
  QORVUXAttrId* GetVUXAttrId() const override { return &Id; }
  int TellsOfPlaces() const override { return 1; }
  void Stream(QORVUXStream& ioStream) const override { function->Stream(ioStream); }
  void UnStream(QORVUXStream& ioStream) override {
    function = new QORPolyMeshMappingFunction(ioStream, nullptr);
    function->Release();  // the handle keeps it
  }
  static QORVUXAttrId Id;
  QORVar<QORPolyMeshMappingFunction> function;
};

constinit QORVUXAttrId MappingAttribute::Id(&QORVUXStreamAttribute::_UAID);
[[maybe_unused]] const bool registered =
    QORVUXAttrId::SecureInit("QORPolyMeshMappingAttribute", "Halvo", QORVUXStreamAttribute::_UAID, 1,
                             []() -> QORVUXAttribute* { return new MappingAttribute; }) != nullptr;

}  // namespace

QORPolyMeshMappingFunction* QORPGMGetPolyMeshMappingFunction(QORBody* iBody) {
  auto* attribute = iBody ? static_cast<MappingAttribute*>(iBody->GetAttribute(&MappingAttribute::Id)) : nullptr;
  if (!attribute) return nullptr;
  attribute->function->AddRef();
  return attribute->function;
}

void QORPGMSetPolyMeshMappingFunction(QORBody* ioBody, QORPolyMeshMappingFunction* iFunction) {
  if (ioBody && iFunction) ioBody->PutAttribute(new MappingAttribute(iFunction));
}
