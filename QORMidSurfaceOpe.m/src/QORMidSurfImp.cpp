#include "QORMidSurfImp.h"

#include <algorithm>
#include <cmath>
#include <source_location>

#include "Base/ParallelFor.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Maths/Boxes.h"
#include "Meshes/Tessellation.h"
#include "Operators/Utilities.h"
#include "Topology/Body.h"
#include "Topology/Places.h"

QORVUXImplementMetaClass(QORMidSurf, QORVUXOperator);

QORMidSurf* QORCreateMidSurf(const QORTopData* iData, QORGeoFactory* iFactory, QORBody* iSkinA, QORBody* iSkinB) {
  return new QORMidSurfImp(iData, iFactory, iSkinA, iSkinB);
}

QORMidSurfImp::QORMidSurfImp(const QORTopData* iData, QORGeoFactory* iFactory, QORBody* iSkinA, QORBody* iSkinB)
    : QORMidSurf(iFactory),
      _data(iData),
      _skins{{iSkinA, {}}, {iSkinB, {}}},
      _accuracy(100 * (iFactory ? iFactory->GetResolution() : QORResolution)),
      _maxDistance(QORMathInfinite) {}

int QORMidSurfImp::RunOperator() {
  _median = nullptr;
  _distances.clear();
  _maxDistance = QORMathInfinite;
  int code = InitInput();
  if (code == Done) code = MoveMidway();
  if (code != Done) return CheckReturnCode(code);
  _maxDistance = *std::ranges::max_element(_distances);
  return Done;
}

int QORMidSurfImp::CheckReturnCode(int iCode) const {
  if (iCode == Done) return Done;
  QORListPtrQORCell faces;
  for (const Skin& skin : _skins)
    if (skin.body) skin.body->GetCells(2, faces);
  QORFail(QORMidSurfImpossible, GetFactory(), faces);
}

// ---------------------------------------------------------------- the skins

namespace {

/// Something that a step needs is not there.
int QORMidSurfNullPtrTrace(int iCode, const std::source_location& iWhere = std::source_location::current()) {
  QORVUXOutput::GetOut() << "*** Trelmo ERROR : Ptr null found in " << iWhere.file_name() << " at line "
                         << int(iWhere.line()) << "\n";
  return iCode;
}

// What a call hands over to its caller.
template <class Object>
QORVar<Object> Taken(Object* iObject) {
  const QORVar<Object> taken(iObject);
  if (iObject) iObject->Release();
  return taken;
}

}  // namespace

int QORMidSurfImp::InitInput() {
  if (!GetFactory()) return QORMidSurfNullPtrTrace(Missing);
  for (const Skin& skin : _skins) {
    if (!skin.body) return QORMidSurfNullPtrTrace(Missing);
    if (skin.body->GetNbDomains() != 1) return NotOneDomain;
    if (!skin.body->GetDomain(1)->CastToShell()) return NoShell;
  }
  return InitDistances();
}

int QORMidSurfImp::InitDistances() {
  const QORTolerance& tolerance = *GetFactory()->GetTolerance();
  int codes[2];
  QORParallelFor(0, 2, [&](size_t side) {
    QORVar<QORIPolyMesh> mesh;
    QORTessPolyMeshVertexAttributeLayer onFaces;
    codes[side] = TessellateBody(_skins[side].body, 0.2 * _accuracy, mesh, onFaces);
    if (codes[side] == Done) _skins[side].tool = std::make_unique<QORMidDistMeshTools>(mesh, onFaces, tolerance);
  });
  if (codes[0] || codes[1]) return codes[0] ? codes[0] : codes[1];
  QORParallelFor(0, 2, [&](size_t side) { codes[side] = CheckOrientation(_skins[side], _skins[1 - side]); });
  if (codes[0] || codes[1]) return codes[0] ? codes[0] : codes[1];
  if (std::max(_skins[0].most, _skins[1].most) <= tolerance.GetResolution()) return NothingOpposite;  // one skin twice
  QORVUXOutput::GetOut() << "Distance MinMax = " << std::min(_skins[0].least, _skins[1].least) << " , "
                         << std::max(_skins[0].most, _skins[1].most) << "\nOrientation "
                         << (_skins[0].isReversed ? " Reversed , " : " Keep , ")
                         << (_skins[1].isReversed ? " Reversed . " : " Keep . ") << "\n";
  return Done;
}

int QORMidSurfImp::TessellateBody(QORBody* iBody, double iSag, QORVar<QORIPolyMesh>& oMesh,
                                  QORTessPolyMeshVertexAttributeLayer& ioOnFaces) const {
  QORMathBox box;
  iBody->GetBox(box);
  double step = GetFactory()->GetResolution() + 0.05 * box.GetDiagonal();
  if (const char* ratio = QORGetEnv("QORMidSurface_StepRatio"); ratio && std::atof(ratio) > 0) step *= std::atof(ratio);
  const QORTessSettings settings(iSag, step, M_PI / 4, 0, 2, 3, "Halvo");
  const QORVar<QORIPolyFactory> meshes = Taken(QORPolyFactoryRetriever::GetPolyFactory());
  QORIPolyMesh* mesh = nullptr;
  QORSurfacicTopoTools::TesselateBody(iBody, meshes, _data.GetSoftwareConfiguration(), settings, mesh, &ioOnFaces);
  oMesh = Taken(mesh);
  return mesh && mesh->GetNbTriangles() ? Done : QORMidSurfNullPtrTrace(Missing);
}

namespace {

constexpr int kSamples = 200;

struct Triangle {
  QORMathPoint middle;
  QORMathVector normal;  // twice as long as its area
};

Triangle TriangleOf(const QORIPolyMesh& iMesh, int iNumber) {
  int corners[3];
  QORMathPoint places[3];
  iMesh.GetTriangle(iNumber, corners);
  for (int k = 0; k < 3; k++) iMesh.GetPosition(corners[k], places[k]);
  const QORMathVector one = places[1] - places[0], other = places[2] - places[0];
  return {places[0] + (one + other) / 3, one ^ other};
}

}  // namespace

int QORMidSurfImp::CheckOrientation(Skin& ioSkin, const Skin& iOther) const {
  const QORIPolyMesh& mesh = ioSkin.tool->GetMesh();
  ioSkin.area = 0, ioSkin.least = QORMathInfinite, ioSkin.most = 0;
  double towards = 0;
  const int step = 1 + mesh.GetNbTriangles() / kSamples;  // where a skin faces shows in a part of its triangles
  for (int number = 1; number <= mesh.GetMaxTriangle(); number++) {
    if (!mesh.IsTriangle(number)) continue;
    const Triangle triangle = TriangleOf(mesh, number);
    ioSkin.area += triangle.normal.Norm() / 2;
    if (number % step) continue;
    QORMathPoint opposite;
    if (iOther.tool->GetClosestPoint(triangle.middle, opposite)) return QORMidSurfNullPtrTrace(Missing);
    const QORMathVector way = opposite - triangle.middle;
    const double distance = way.Norm();
    ioSkin.least = std::min(ioSkin.least, distance);
    ioSkin.most = std::max(ioSkin.most, distance);
    if (distance > 0) towards += way * triangle.normal / distance;
  }
  ioSkin.isReversed = towards < 0;
  return Done;
}

// ---------------------------------------------------------------- the middle

namespace {

using Foot = QORMidDistMeshTools::Foot;

/// Finds the places that are as far from one skin as from the other.
class Midway {
 public:
  Midway(const QORMidDistMeshTools& iOwn, const QORMidDistMeshTools& iOther) : _own(iOwn), _other(iOther) {}

  struct Place {
    QORMathPoint point;
    double difference;  // of the distances
  };
  /// From a vertex of one skin, whose normal leads to the other; nothing where that has nothing opposite.
  /// ioNear: some place on the other skin, null at first; the nearer, the quicker. Becomes the one nearest to the
  /// vertex.
  std::optional<Place> From(const QORMathPoint& iVertex, const QORMathVector& iNormal,
                            std::optional<QORMathPoint>& ioNear) const {
    Foot own{iVertex, 0, {}}, other;
    if (!_other.FindFoot(iVertex, other, ioNear ? &*ioNear : nullptr)) return {};
    ioNear = other.point;
    if (const std::optional<Place> place = Over(iVertex, iNormal, other)) return place;
    QORMathPoint point = iVertex + (other.point - iVertex) / 2;
    double slid = 0, pulled = 0;
    bool atEnd = false;
    for (int round = 0; round < kMostRounds; round++) {
      if (!Balance(point, own, other)) return {};
      const QORMathVector beside = own.beside + other.beside;
      const double thickness = own.length + other.length, same = kSame * thickness;
      atEnd |= beside.Norm() > same;
      // Where walls lean to each other the steps lead aside: the point belongs over its vertex, so that the middle
      // reaches as far as the skin. It ends where both skins still have it beside them.
      const QORMathVector way = atEnd ? -beside : round < kSlides ? iVertex - own.point : QORMathVector();
      if (way.Norm() <= (atEnd ? same : kAside * thickness)) {
        const double lengths = own.length * other.length;  // 0 where the skins touch
        const double cosine = lengths > 0 ? (own.point - point) * (point - other.point) / lengths : 1;
        if (cosine < kOpposite) return {};
        // The more skins lean to each other, the earlier their middle ends.
        const double earlier = std::sqrt(std::max(0.0, 1 - cosine) / (1 + cosine)) / 2;
        if (pulled > (kBeyond + earlier) * thickness) return {};
        // Between two skins that lie side by side it is beyond the borders of both.
        if (std::max(own.beside.Norm(), other.beside.Norm()) > kBeyond * thickness) return {};
        return Place{point, std::abs(own.length - other.length)};
      }
      (atEnd ? pulled : slid) += way.Norm();
      if (std::max(slid, pulled) > kMostAside * thickness) return {};
      point = point + way;
    }
    return {};
  }

 private:
  // Straight over a vertex a step or two lead there, as the planes at both feet tell how far to go. Not where a skin
  // ends.
  std::optional<Place> Over(const QORMathPoint& iVertex, const QORMathVector& iNormal, Foot iOther) const {
    Foot own{iVertex, 0, {}};
    QORMathPoint point = iVertex;
    for (int step = 0; step < kMostStraight; step++) {
      if (iOther.length == 0) return {};  // the skins touch
      const double away = own.length > 0 ? iNormal * (point - own.point) / own.length : 1;
      const double rate = away - iNormal * (point - iOther.point) / iOther.length;
      if (rate < 1) return {};
      point = point + iNormal * ((iOther.length - own.length) / rate);
      if (!Find(point, own, iOther)) return {};
      const double thickness = own.length + iOther.length, difference = std::abs(own.length - iOther.length);
      if (difference > kSame * thickness) continue;
      const double straight = (own.point - point) * (iOther.point - point);
      if ((own.beside + iOther.beside).Norm() > kSame * thickness || straight > -kOpposite * own.length * iOther.length)
        return {};
      return Place{point, difference};
    }
    return {};
  }

  static constexpr int kMostStraight = 6;
  static constexpr int kMostRounds = 20;
  static constexpr int kSlides = 5;       // on bent skins the facets keep it from settling right over its vertex
  static constexpr double kSame = 1e-5;   // of the thickness
  static constexpr double kAside = 1e-3;  // of the thickness: nobody sees that the middle ends so much earlier
  // Skins at a right angle to each other are a corner. Those of blades and lenses lean, too, at their edges: they get
  // two thirds of that.
  static constexpr double kOpposite = 0.5;   // cosine: the feet may lean by 60°
  static constexpr double kMostAside = 0.6;  // of the thickness: half the sine of that, and a little again on the way
  static constexpr double kBeyond = 0.25;    // of the thickness: what reaches farther beyond a border has none there

  // The last feet help to find the next ones.
  bool Find(const QORMathPoint& iPoint, Foot& ioOwn, Foot& ioOther) const {
    const QORMathPoint own = ioOwn.point, other = ioOther.point;
    return _own.FindFoot(iPoint, ioOwn, &own) && _other.FindFoot(iPoint, ioOther, &other);
  }

  // Moves a point along the line between its feet until both are as far away.
  bool Balance(QORMathPoint& ioPoint, Foot& oOwn, Foot& oOther) const {
    for (int step = 0; step < kMostRounds; step++) {
      if (!Find(ioPoint, oOwn, oOther)) return false;
      const double thickness = oOwn.length + oOther.length, difference = oOther.length - oOwn.length;
      if (std::abs(difference) <= kSame * thickness) return true;
      const QORMathVector way = oOther.point - oOwn.point;
      const double length = way.Norm();
      if (length == 0) return true;  // the skins touch
      ioPoint = ioPoint + way * (difference / 2 / length);
    }
    return false;
  }

  const QORMidDistMeshTools &_own, &_other;
};

// Of each vertex, by number: the mean of the triangles round it, of length 1.
std::vector<QORMathVector> NormalsOf(const QORIPolyMesh& iMesh, bool iReversed) {
  std::vector<QORMathVector> normals(iMesh.GetMaxVertex() + 1);
  for (int number = 1; number <= iMesh.GetMaxTriangle(); number++) {
    int corners[3];
    if (iMesh.GetTriangle(number, corners) != S_OK) continue;
    const QORMathVector normal = TriangleOf(iMesh, number).normal;
    for (const int corner : corners) normals[corner] += normal;
  }
  for (QORMathVector& normal : normals)
    if (const double length = normal.Norm(); length > 0) normal /= iReversed ? -length : length;
  return normals;
}

}  // namespace

int QORMidSurfImp::MoveMidway() {
  // All of the smaller skin has something opposite, so that the mesh ends with its border.
  const int side = _skins[1].area < _skins[0].area;
  const Skin &own = _skins[side], &other = _skins[1 - side];
  const QORIPolyMesh& mesh = own.tool->GetMesh();
  const Midway midway(*own.tool, *other.tool);
  const std::vector<QORMathVector> normals = NormalsOf(mesh, own.isReversed);
  std::vector<std::optional<Midway::Place>> places(mesh.GetMaxVertex() + 1);
  QORParallelStretches(1, places.size(), [&](size_t first, size_t end) {
    std::optional<QORMathPoint> near;  // neighbours come one after another
    QORMathPoint point;
    for (size_t vertex = first; vertex < end; vertex++)
      if (mesh.IsVertexUsed(int(vertex)) && mesh.GetPosition(int(vertex), point) == S_OK)
        places[vertex] = midway.From(point, normals[vertex], near);
  });

  const bool isTurned = own.isReversed != (side == 1);  // it faces from the first skin to the second
  const QORVar<QORIPolyFactory> meshes = Taken(QORPolyFactoryRetriever::GetPolyFactory());
  _median = Taken(meshes->CreateMesh());
  std::vector<int> numbers(places.size());
  for (int number = 1; number <= mesh.GetMaxTriangle(); number++) {
    int corners[3], made;
    if (mesh.GetTriangle(number, corners) != S_OK) continue;
    if (!std::ranges::all_of(corners, [&](int corner) { return places[corner].has_value(); })) continue;
    for (int& corner : corners) {
      if (!numbers[corner]) {
        _median->AddVertex(places[corner]->point, numbers[corner]);
        _distances.push_back(places[corner]->difference);
      }
      corner = numbers[corner];
    }
    if (isTurned) std::swap(corners[1], corners[2]);
    _median->AddTriangle(corners[0], corners[1], corners[2], made);
  }
  if (_median->GetNbTriangles()) return Done;
  _median = nullptr;
  return NothingOpposite;
}

// ---------------------------------------------------------------- how good it is

int QORMidSurfImp::CheckMidMeshAccuracy(const QORIPolyMesh* iMesh, std::vector<double>& oDistances) {
  oDistances.clear();
  if (!iMesh) return QORMidSurfNullPtrTrace(Missing);
  if (!_skins[0].tool || !_skins[1].tool)
    if (const int code = InitInput()) return code;
  std::vector<QORMathPoint> places;
  for (int vertex = 1; vertex <= iMesh->GetMaxVertex(); vertex++)
    if (iMesh->IsVertex(vertex)) iMesh->GetPosition(vertex, places.emplace_back());
  oDistances.resize(places.size());
  QORParallelFor(0, places.size(), [&](size_t i) {
    double squares[2] = {0, 0};
    for (int side : {0, 1}) _skins[side].tool->GetSquaredDistance(places[i], squares[side]);
    oDistances[i] = std::abs(std::sqrt(squares[0]) - std::sqrt(squares[1]));
  });
  return places.empty() ? QORMidSurfNullPtrTrace(Missing) : Done;
}

int QORMidSurfImp::GetDistances(QORIPolyMesh* iMesh, double*& oDistances, int& oCount) {
  oDistances = nullptr;
  oCount = 0;
  std::vector<double> others;
  const bool isOwn = iMesh && iMesh == _median && !_distances.empty();
  if (!isOwn) CheckReturnCode(CheckMidMeshAccuracy(iMesh, others));
  const std::vector<double>& distances = isOwn ? _distances : others;
  oCount = int(distances.size());
  oDistances = new double[distances.size()];
  std::ranges::copy(distances, oDistances);
  return Done;
}
