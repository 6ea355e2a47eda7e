// The distance to the mesh is known exactly at each place. Where it has the wished value runs a closed envelope round
// the whole mesh, whose vertices are put exactly where they belong. One side of it is kept. Between the two sides of an
// open mesh the envelope bends round the border, and there it is cut.
#include "Envelope.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "Base/ParallelFor.h"
#include "Base/Progress.h"
#include "Maths/Boxes.h"
#include "Meshes/PolyMesh.h"
#include "SkinField.h"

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
    grid.Deliver(std::vector<double>(grid.points.size()), false, ioSkin);
    break;
  }
  return QORNarrowGrid::Done;
}
