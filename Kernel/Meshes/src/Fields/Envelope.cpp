// The distance to the mesh is known exactly at each place. Where it has the wished value runs a closed envelope round
// the whole mesh, whose vertices are put exactly where they belong. One side of it is kept. Between the two sides of an
// open mesh the envelope bends round the border, and there it is cut.
#include "Fields/Envelope.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "Base/ParallelFor.h"
#include "Base/Progress.h"
#include "Fields/SkinField.h"
#include "Maths/Boxes.h"
#include "Meshes/PolyMesh.h"

namespace {

int SideOf(const QORSkinField::Foot& iFoot, const QORMathPoint& iPoint, double iDistance) {
  return ((iPoint - iFoot.point) * iFoot.normal < 0) == (iDistance < 0) ? 1 : -1;
}

/// Way along the envelope from the end of the wished side: positive on that side.
double WayFromEnd(const QORSkinField& iField, const QORMathPoint& iPoint, double iDistance, double iMost) {
  const QORSkinField::Foot foot = iField.FootOf(iPoint);
  const double size = std::abs(iDistance);
  const QORMathVector up = iDistance < 0 ? -foot.normal : foot.normal, way = iPoint - foot.point;
  if (foot.onBorder) return -size * std::atan2((way ^ up).Norm(), way * up);
  return way * up < 0 ? -M_PI * size : iField.DistanceToBorder(foot.point, iMost);
}

/// Round a closed mesh each part of the envelope lies on one side as a whole: so a fold in the mesh does no harm.
void Agree(const QORNarrowGrid& iGrid, std::vector<double>& ioWays) {
  std::vector<int> leaders(ioWays.size()), votes(ioWays.size());
  std::iota(leaders.begin(), leaders.end(), 0);
  auto leaderOf = [&](int i) {
    while (leaders[i] != i) i = leaders[i] = leaders[leaders[i]];
    return i;
  };
  for (const auto& [a, b, c] : iGrid.triangles) leaders[leaderOf(b)] = leaderOf(a), leaders[leaderOf(c)] = leaderOf(a);
  for (size_t i = 0; i < ioWays.size(); i++) votes[leaderOf(int(i))] += ioWays[i] < 0 ? -1 : 1;
  for (size_t i = 0; i < ioWays.size(); i++) ioWays[i] = votes[leaderOf(int(i))];
}

/// Height over the border of all between the mesh and its envelope on one side; it ends square at an open border.
double HeightOverThick(const QORSkinField& iField, const QORMathPoint& iPoint, double iDistance, double iMost) {
  const QORSkinField::Foot foot = iField.FootOf(iPoint);
  const double size = std::abs(iDistance), length = foot.normal.Norm();
  const QORMathVector up = foot.normal * ((iDistance < 0 ? -1 : 1) / std::max(length, 1e-300));
  const QORMathVector way = iPoint - foot.point;
  const double height = way * up;
  if (foot.onBorder) return std::max({height - size, -height, (way - up * height).Norm()});
  if (height < 0) return foot.distance;
  return std::max({foot.distance - size, -foot.distance, -iField.DistanceToBorder(foot.point, iMost)});
}

}  // namespace

QOREnvelope::QOREnvelope(const QORIPolyMesh& iMesh, double iDistance, double iCell, Part iPart)
    : _mesh(iMesh), _distance(iDistance), _part(iPart) {
  // A cell may not reach from one side of the mesh to the other, nor through what is thick. One side can be told from
  // the other where it does, but folds in the mesh then leave pits.
  const double most = (iPart == Thick ? 0.4 : 0.6) * std::abs(iDistance);
  _tellsSides = iPart == OneSide && iCell > most;
  _cell = _tellsSides ? iCell : std::min(iCell, most);
}

QORNarrowGrid QOREnvelope::MakeGrid() const {
  QORMathBox box;
  _mesh.GetBox(box);
  box.Inflate(std::abs(_distance) + 2 * _cell);
  return {box, _cell};
}

int QOREnvelope::GetDepth() const { return _mesh.GetNbVertices() ? MakeGrid().GetDepth() : 0; }

QORNarrowGrid::Result QOREnvelope::Run(QORIPolyMesh& ioSkin, QORVUXProgressBar* iProgress) const {
  if (!_mesh.GetNbTriangles()) return QORNarrowGrid::Done;
  const auto goesOn = [&](double share) { return !iProgress || iProgress->SetProgress(100 * share); };
  if (_part == Thick) return RunThick(ioSkin, goesOn);
  const double size = std::abs(_distance);
  const QORSkinField field(_mesh);
  QORNarrowGrid grid = MakeGrid();
  const auto distanceTo = [&](const QORMathPoint& point, double most) {
    const double distance = field.DistanceTo(point, most);
    return _tellsSides && distance < most ? SideOf(field.FootOf(point), point, _distance) * distance : distance;
  };
  const QORNarrowGrid::Result result = grid.Run(
      [&](const QORMathPoint& point, double reach) {
        const double far = size + reach, distance = distanceTo(point, far);
        return distance < far && distance >= size - reach;
      },
      [&](const QORMathPoint& point) { return distanceTo(point, size + 4 * _cell) - size; },
      [&](double share) { return goesOn(0.7 * share); });
  if (result) return result;

  std::vector<double> ways(grid.points.size());
  QORParallelFor(0, grid.points.size(), [&](size_t i) {
    QORMathPoint& point = grid.points[i];
    const QORSkinField::Foot foot = field.FootOf(point);
    const QORMathPoint settled = foot.point + (point - foot.point) * (size / std::max(foot.distance, 1e-300));
    if (settled.DistanceTo(point) < _cell / 2) point = settled;
    if (_part == Whole) return;
    const bool isOff = _tellsSides && point.DistanceTo(settled) > 0;  // where the side changes, not the distance
    ways[i] = isOff ? -std::max(foot.distance, M_PI * size) : WayFromEnd(field, point, _distance, 4 * _cell);
    if (std::abs(ways[i]) < 0.05 * _cell) ways[i] = 0;  // no slivers along the cut
  });
  if (_part == OneSide && field.IsClosed()) Agree(grid, ways);
  if (!goesOn(0.9)) return QORNarrowGrid::Interrupted;
  grid.Deliver(ways, _part == OneSide && _distance < 0, ioSkin);
  if (_tellsSides) SettleBorder(field, ioSkin);
  return QORNarrowGrid::Done;
}

/// In cells larger than the distance the cut runs anywhere between the mesh and the skin.
void QOREnvelope::SettleBorder(const QORSkinField& iField, QORIPolyMesh& ioSkin) const {
  for (int v = 1; v <= ioSkin.GetMaxVertex(); v++) {
    QORMathPoint point;
    if (!ioSkin.IsVertexUsed(v) || !ioSkin.IsBoundaryVertex(v) || ioSkin.GetPosition(v, point) != S_OK) continue;
    const QORSkinField::Foot foot = iField.FootOf(point);
    if (foot.normal.SquareNorm() > 0)
      ioSkin.SetPosition(v, foot.point + foot.normal * (_distance / foot.normal.Norm()));
  }
}

/// Where the nearest place of a folded mesh jumps from one fold to another, the height may jump as well. Cells that
/// seem too far away for the border are taken in then.
QORNarrowGrid::Result QOREnvelope::RunThick(QORIPolyMesh& ioSkin, const QORNarrowGrid::Progress& iGoesOn) const {
  const double size = std::abs(_distance);
  const QORSkinField field(_mesh);
  for (const bool all : {false, true}) {
    QORNarrowGrid grid = MakeGrid();
    const QORNarrowGrid::Result result = grid.Run(
        [&](const QORMathPoint& point, double reach) {
          if (field.DistanceTo(point, size + reach) >= size + reach) return false;
          return all || std::abs(HeightOverThick(field, point, _distance, 3 * reach)) <= 2 * reach;
        },
        [&](const QORMathPoint& point) { return HeightOverThick(field, point, _distance, 4 * _cell); }, iGoesOn);
    if (result) return result;
    if (!all && !grid.IsClosed()) continue;
    Sharpen(field, grid);
    grid.Deliver(std::vector<double>(grid.points.size()), false, ioSkin);
    break;
  }
  return QORNarrowGrid::Done;
}

QOREnvelope::Side QOREnvelope::SideAt(const QORSkinField& iField, const QORMathPoint& iPoint) const {
  const QORSkinField::Foot foot = iField.FootOf(iPoint);
  const double size = std::abs(_distance), length = std::max(foot.normal.Norm(), 1e-300);
  const double height = (iPoint - foot.point) * foot.normal * ((_distance < 0 ? -1 : 1) / length);
  if (_part != Thick) return foot.onBorder ? Beside : height < 0 ? OnMesh : OnOffset;
  const double out = foot.onBorder ? std::sqrt(std::max(0.0, foot.distance * foot.distance - height * height))
                                   : -iField.DistanceToBorder(foot.point, 2 * size);
  const double up = (foot.onBorder ? height : foot.distance) - size, down = -height;
  return out > std::max(up, down) ? Beside : up > down ? OnOffset : OnMesh;
}

std::vector<QOREnvelope::Side> QOREnvelope::FindSides(const QORIPolyMesh& iSkin) const {
  std::vector<Side> sides(iSkin.GetMaxTriangle() + 1, OnMesh);
  const QORSkinField field(_mesh);
  QORParallelFor(1, sides.size(), [&](size_t t) {
    int corners[3];
    QORMathPoint p[3];
    if (iSkin.GetTriangle(int(t), corners) != S_OK) return;
    for (int k = 0; k < 3; k++) iSkin.GetPosition(corners[k], p[k]);
    sides[t] = SideAt(field, p[0] + ((p[1] - p[0]) + (p[2] - p[0])) / 3);
  });
  return sides;
}

/// The grid cuts off the edges where mesh and offset end. Its points go to the surface, or the edge, on which they lie.
void QOREnvelope::Sharpen(const QORSkinField& iField, QORNarrowGrid& ioGrid) const {
  std::vector<char> sides(ioGrid.triangles.size()), around(ioGrid.points.size());
  QORParallelFor(0, sides.size(), [&](size_t i) {
    const auto& [a, b, c] = ioGrid.triangles[i];
    const QORMathPoint &p = ioGrid.points[a], &q = ioGrid.points[b], &r = ioGrid.points[c];
    sides[i] = char(1 << SideAt(iField, p + ((q - p) + (r - p)) / 3));
  });
  for (size_t i = 0; i < sides.size(); i++)
    for (const int point : ioGrid.triangles[i]) around[point] |= sides[i];
  const double size = std::abs(_distance);
  QORParallelFor(0, ioGrid.points.size(), [&](size_t i) {
    QORMathPoint& point = ioGrid.points[i];
    const QORSkinField::Foot foot = iField.FootOf(point);
    const auto above = [&](const QORMathPoint& border, double height) {
      const QORMathVector normal = iField.FootOf(border).normal;
      return border + normal * ((_distance < 0 ? -height : height) / std::max(normal.Norm(), 1e-300));
    };
    QORMathPoint place = point;
    if (around[i] == 1 << OnMesh)
      place = foot.point;
    else if (around[i] == 1 << OnOffset && foot.distance > 0)
      place = foot.point + (point - foot.point) * (size / foot.distance);
    else if (around[i] == 1 << Beside)
      place = above(iField.NearestOnBorder(foot.point), std::min(size, foot.distance));
    else if (around[i] == (1 << Beside | 1 << OnMesh))
      place = iField.NearestOnBorder(foot.point);
    else if (around[i] == (1 << Beside | 1 << OnOffset))
      place = above(iField.NearestOnBorder(foot.point), size);
    if (place.DistanceTo(point) < _cell) point = place;
  });
}

QOREnvelope::Measure QOREnvelope::MakeMeasure() const {
  const auto field = std::make_shared<QORSkinField>(_mesh);
  return [field, distance = _distance, part = _part](const QORMathPoint& a, const QORMathPoint& b,
                                                     const QORMathPoint& c) {
    const double size = std::abs(distance);
    double off = 0;
    for (const QORMathPoint& place : {a + ((b - a) + (c - a)) / 3, a + (b - a) / 2, b + (c - b) / 2, c + (a - c) / 2})
      off = std::max(off, std::abs(part == Thick ? HeightOverThick(*field, place, distance, size)
                                                 : field->DistanceTo(place) - size));
    return off;
  };
}

double QOREnvelope::MeasureDeviation(const QORIPolyMesh& iSkin) const {
  if (!_mesh.GetNbTriangles()) return 0;
  const Measure measure = MakeMeasure();
  std::vector<double> off(iSkin.GetMaxTriangle() + 1);
  QORParallelFor(1, off.size(), [&](size_t t) {
    int corners[3];
    QORMathPoint p[3];
    if (iSkin.GetTriangle(int(t), corners) != S_OK) return;
    for (int k = 0; k < 3; k++) iSkin.GetPosition(corners[k], p[k]);
    off[t] = measure(p[0], p[1], p[2]);
  });
  return *std::max_element(off.begin(), off.end());
}
