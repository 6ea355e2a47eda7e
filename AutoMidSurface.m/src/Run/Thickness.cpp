/*
 * Finds how thick the part is on each face of its middle and attaches that to the face. The middle
 * is meshed, its triangles are sorted by face, and a Gauge casts rays from places on them to the
 * skin on both sides. Faces are measured in parallel, each into its own entry; what could not be
 * measured is then filled from the known walls, and the attributes are attached one after the
 * other. An area of 0 in a Thickness means that nothing is known.
 */
#include "Run/Thickness.h"

#include <algorithm>
#include <cmath>

#include "Base/ParallelFor.h"
#include "Meshes/SkinMesh.h"
#include "Persistence/PersistentCellInfra.h"
#include "Run/Operation.h"
#include "Topology/Attributes.h"

using Operation = QORAutoMidSurfaceOpeImpl;

namespace {

double AreaOf(const QORSkinMesh& iMesh, const QORSkinMesh::Triangle& iTriangle) {
  const auto at = [&](int corner) { return iMesh.GetPoints()[iTriangle.corners[corner]]; };
  return ((at(1) - at(0)) ^ (at(2) - at(0))).Norm() / 2;
}

}  // namespace

Gauge::Gauge(const QORWalls& iWalls) : _skin(iWalls.GetSkin()) {
  // The two faces are put in order, so a wall is found whichever of them a ray meets. The map
  // points into iWalls, which has to outlive the Gauge.
  for (const QORWallPair& pair : iWalls.GetPairs())
    if (pair.isWall) _walls[std::minmax(pair.faces[0], pair.faces[1])] = &pair;
}

Thickness Gauge::Measure(const QORSkinMesh& iMiddle,
                         const std::vector<const QORSkinMesh::Triangle*>& iTriangles) const {
  constexpr size_t kAsked = 250;  // triangles of a face
  constexpr double kLeast = 50;   // places: a flat face may have two triangles, and its wall a step below it
  double whole = 0;
  for (const QORSkinMesh::Triangle* triangle : iTriangles) whole += AreaOf(iMiddle, *triangle);
  Thickness all;
  double across = 0;
  // Large faces are sampled: 1000 triangles give steps of 5, so 200 are measured; below 250 each
  // one is.
  for (size_t i = 0; i < iTriangles.size(); i += 1 + iTriangles.size() / kAsked) {
    const int* const corners = iTriangles[i]->corners;
    const QORMathPoint& a = iMiddle.GetPoints()[corners[0]];
    const QORMathVector ab = iMiddle.GetPoints()[corners[1]] - a, ac = iMiddle.GetPoints()[corners[2]] - a;
    const double area = AreaOf(iMiddle, *iTriangles[i]);
    // A triangle with hardly any area has no usable normal.
    if (area < 1e-14) continue;
    const QORMathDirection normal(ab ^ ac);
    double thickness;
    bool isThrough = false;
    // A triangle gets places in proportion to its area. Of two equal ones each has 50 * 0.5 = 25,
    // hence 5 parts a side and 25 small triangles with one place in each, 50 on the whole face.
    const int parts = int(std::ceil(std::sqrt(kLeast * area / whole)));  // of each side
    const double share = area / (parts * parts);
    for (int u = 0; u < parts; u++)
      for (int v = 0; v < parts - u; v++)
        for (const double within : {1. / 3, 2. / 3}) {
          if (within > 0.5 && u + v + 1 == parts) continue;  // the row's last part has none beside it
          constexpr double kUnequal = 0.5;  // of the thickness, between the ways to both sides: a wedge may be bent
          const QORMathPoint place = a + ab * ((u + within) / parts) + ac * ((v + within) / parts);
          const Answer answer = MeasureAt(place, normal, kUnequal, thickness);
          if (answer == Across) across += share;
          // A place that is Elsewhere adds to neither area, so it has no say in whether the face
          // lies across.
          if (answer != Through) continue;
          all.sum += share * thickness, all.area += share, all.Extend(thickness, thickness);
          isThrough = true;
        }
    if (!isThrough) continue;
    // Tapering walls are thinnest and thickest at corners, or beside what stands there.
    for (const auto& [u, v] : {std::pair{0, 0}, {1, 0}, {0, 1}}) {
      // Corners only widen the range from least to most. They stand for no area and leave the mean
      // alone.
      const double atCorner = MeasureTowards(a, ab, ac, u, v, normal);
      if (atCorner >= 0) all.Extend(atCorner, atCorner);
    }
  }
  return across > all.area ? Thickness() : all;
}

double Gauge::MeasureTowards(const QORMathPoint& iStart, const QORMathVector& iFirst, const QORMathVector& iSecond,
                             int iU, int iV, const QORMathDirection& iNormal) const {
  constexpr double kMidway = 0.1;  // else the root of another wall is seen
  for (const double off : {0.001, 0.03, 0.1}) {
    const QORWallPair* walls[2];
    double lengths[2];
    Answer answers[2];
    for (const int i : {0, 1}) {
      // Moves from the corner into the triangle, the second place twice as far as the first. With
      // away at 0.03 the corner (1, 0) is measured at the factors 0.94 and 0.03.
      const double away = (1 + i) * off, toCorner = 1 - 3 * away;
      answers[i] = MeasureAt(iStart + iFirst * (away + toCorner * iU) + iSecond * (away + toCorner * iV), iNormal,
                             kMidway, lengths[i], &walls[i]);
    }
    // If the nearer place tells nothing, the next round starts further inside.
    if (answers[0] != Through) continue;
    const bool isTapered =
        answers[1] == Through && walls[0] && walls[0] == walls[1] && walls[0]->kind == QORWallPair::Tapered;
    // Along a straight taper the thickness at the corner follows from the two places: 4.9 and 4.8
    // give 2 * 4.9 - 4.8 = 5. At the rim of a wedge this may fall below 0, hence the limit.
    return isTapered ? std::max(0., 2 * lengths[0] - lengths[1]) : lengths[0];
  }
  return -1;
}

Gauge::Answer Gauge::MeasureAt(const QORMathPoint& iPlace, const QORMathDirection& iNormal, double iUnequal,
                               double& oThickness, const QORWallPair** oWall) const {
  if (oWall) *oWall = nullptr;
  QORSkinMesh::Near up, down, near;
  // Both rays have to meet the skin. On this way out oThickness is not set, so callers read it
  // only after Through.
  if (!_skin.CastRay(iPlace, iNormal, up) || !_skin.CastRay(iPlace, -iNormal, down)) return Elsewhere;
  oThickness = up.distance + down.distance;
  const auto& triangles = _skin.GetTriangles();
  // If both faces hit form a known wall, that settles it before nearness or symmetry is looked at.
  const auto wall = _walls.find(std::minmax(triangles[up.triangle].face, triangles[down.triangle].face));
  if (wall != _walls.end()) {
    if (oWall) *oWall = wall->second;
    if (wall->second->kind == QORWallPair::Even) oThickness = wall->second->mean;  // triangles are a little off
    return Through;
  }
  // With 4 to one side and 2 to the other, skin within 1.4 of the place means that it lies across.
  constexpr double kShortest = 0.7;  // of the way along the normal: something else is nearer
  if (_skin.GetNearest(iPlace, near, kShortest * std::min(up.distance, down.distance))) return Across;
  // For ways of 2.5 and 1.5 the difference is 1 of a thickness of 4: within a limit of 0.5, but
  // not of 0.1.
  return std::abs(up.distance - down.distance) < iUnequal * oThickness ? Through : Elsewhere;
}

const QORSkinMesh& Operation::GetSkinOfMiddle(QORBody* iMiddle) {
  // A limit of 0 or less counts as none, and the real thickness alone sets the reach.
  const double reach = _MaxThickness > 0 ? std::min(_MaxThickness, _RealMaxThickness) : _RealMaxThickness;
  // The mesh is made again only when another body comes; the pointer alone decides.
  if (!_SkinOfMiddle || _MeshedMiddle != iMiddle)
    _SkinOfMiddle = std::make_shared<const QORSkinMesh>(iMiddle, reach / 10), _MeshedMiddle = iMiddle;
  return *_SkinOfMiddle;
}

long Operation::AttachAutoMidSurfaceAttr(QORPersistentBody* iResult) {
  if (!iResult) return E_POINTER;
  const QORSkinMesh& skin = GetSkinOfMiddle(iResult->GetBody());
  std::map<QORFace*, std::vector<const QORSkinMesh::Triangle*>, QORCellLess> triangles;
  for (const QORSkinMesh::Triangle& triangle : skin.GetTriangles()) triangles[triangle.face].push_back(&triangle);
  std::vector<std::pair<QORFace*, Thickness>> known;
  // Faces without triangles get an entry too, so that they can still take their thickness from the
  // walls.
  for (QORFace* face : iResult->GetBody()->GetFaces()) known.push_back({face, {}});
  const Gauge gauge(*_WallsOfPart);
  // Each step writes only its own entry of a vector that no longer grows, and find() adds nothing
  // to the map, so the steps do not disturb each other.
  QORParallelFor(0, known.size(), [&](size_t i) {
    if (const auto own = triangles.find(known[i].first); own != triangles.end())
      known[i].second = gauge.Measure(skin, own->second);
  });
  // Of narrow faces walls may know more.
  std::map<QORFace*, Thickness> ofWalls;
  for (const QORTopMiddle::Wall& wall : _Walls)
    for (QORFace* face : wall.faces) {
      Thickness& all = ofWalls[face];
      // Each wall weighs as an area of 1, so the later division gives the plain mean: walls of 2
      // and 4 make 3.
      all.Extend(wall.least, wall.most), all.sum += wall.mean, all.area++;
    }
  for (auto& [face, thickness] : known) {
    // Measured values go first. A face that no wall knows gets an empty entry here and is passed
    // over by the next line.
    if (thickness.area <= 0) thickness = ofWalls[face];
    if (thickness.area <= 0) continue;
    const double mean = thickness.sum / thickness.area;
    QORMidSurfaceAttr::AttachThicknessAttribute(face, thickness.least, thickness.most, mean, thickness.least / 2);
  }
  return S_OK;
}
