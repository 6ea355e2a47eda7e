#include "Run/Stance.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>
#include <vector>

#include "Geometry/Factory.h"
#include "Maths/Boxes.h"
#include "Maths/Constants.h"
#include "Topology/BodyBuilding.h"
#include "Topology/Journal.h"
#include "Topology/Queries.h"

namespace {

constexpr double kSame = 1e-6;  // of an angle: boxes do not grow by it
// Shares of the size of a model: 10 m, and parts of 10 and 600 mm, which are drafted as they are. Others get a usual
// size of 32 to 64 mm.
constexpr double kFar = .01, kSmallest = 1e-5, kLargest = 6e-4, kUsual = 6.4e-5;

bool IsAlongAxis(const QORMathVector& iDirection) {
  int others = 0;
  for (int i = 0; i < 3; i++) others += std::abs(iDirection[i]) < kSame;
  return others == 2;
}

std::vector<QORMathVector> FindStraightEdges(QORBody* iSolid) {
  std::vector<QORMathVector> ways;
  QORListPtrQORCell edges;
  iSolid->GetCells(1, edges);
  for (QORCell* edge : edges) {
    QORListPtrQORCell ends;
    edge->GetCells(0, ends);
    QORMathPoint from, to, middle;
    if (ends.Size() != 2 || ends[1]->CastToVertex()->GetMathPoint(from) < 0 ||
        ends[2]->CastToVertex()->GetMathPoint(to) < 0 || QORTopTools::EvalMiddle(edge->CastToEdge(), middle) < 0)
      continue;
    const QORMathVector way = to - from;
    if ((middle - from - way / 2).Norm() < kSame * way.Norm()) ways.push_back(way);
  }
  return ways;
}

/// A direction square to another one, and how much of some edges runs along it, along the other one or square to both.
struct Level {
  QORMathVector along;
  double length = 0;
};

Level FindLevel(const std::vector<QORMathVector>& iEdges, const QORMathAxis& iFrame) {
  Level level{iFrame.GetI()};
  double upright = 0;
  std::map<long, Level> rows;  // by their angle, of which a quarter turn counts as none
  for (const QORMathVector& way : iEdges) {
    const double length = way.Norm(), height = std::abs(way * iFrame.GetK());
    if ((way ^ iFrame.GetK()).Norm() < kSame * length) upright += length;
    if (height > kSame * length) continue;
    const long steps = std::lround(QORPI / 2 / kSame);
    const double angle = std::atan2(way * iFrame.GetJ(), way * iFrame.GetI());
    Level& row = rows[(std::lround(angle / kSame) % steps + steps) % steps];
    if (!(row.length > 0)) row.along = way / length;
    row.length += length;
    if (row.length > level.length * (1 + kSame)) level = row;
  }
  level.length += upright;
  return level;
}

/// From the middle of all vertices to the farthest one, and as much on the other side: the same however a part stands.
double FindSize(QORBody* iSolid) {
  QORListPtrQORCell vertices;
  iSolid->GetCells(0, vertices);
  std::vector<QORMathVector> places;
  QORMathVector middle;
  for (QORCell* vertex : vertices)
    if (QORMathPoint place; vertex->CastToVertex()->GetMathPoint(place) >= 0) places.push_back(place - QORMathPoint());
  for (const QORMathVector& place : places) middle = middle + place / double(places.size());
  double farthest = 0;
  for (const QORMathVector& place : places) farthest = std::max(farthest, (place - middle).Norm());
  return 2 * farthest;
}

}  // namespace

std::optional<QORMathTransformation> FindTurnUpright(QORBody* iSolid, const QORMathVector& iPulling) {
  const QORMathDirection up(iPulling);
  const std::vector<QORMathVector> edges = FindStraightEdges(iSolid);
  const Level level = FindLevel(edges, {QORMathPoint(), up});
  double now = 0;
  for (const QORMathVector& way : edges)
    if (IsAlongAxis(way / way.Norm())) now += way.Norm();
  // Where a pull is tilted against all edges the part stands better as it is. Round parts have none.
  constexpr double kMore = 1.01;
  if (level.length <= kMore * now && (now > 0 || IsAlongAxis(up))) return std::nullopt;
  const QORMathVector aside = up ^ level.along;
  const auto column = [&](int i) { return QORMathVector(level.along[i], aside[i], up[i]); };
  return QORMathTransformation(QORMath3x3Matrix(column(0), column(1), column(2)), {});
}

std::optional<QORMathTransformation> FindWayHome(QORBody* iSolid) {
  QORMathBox box;
  iSolid->GetBox(box);
  const double model = iSolid->GetFactory()->GetModelSize();
  const QORMathVector middle = (box.GetLow() - QORMathPoint() + (box.GetHigh() - QORMathPoint())) / 2;
  const double size = FindSize(iSolid);
  double scale = 1;
  if (size < kSmallest * model || size > kLargest * model) {
    while (scale * size > kUsual * model) scale /= 2;
    while (size > 0 && scale * size <= kUsual / 2 * model) scale *= 2;
  }
  if (scale == 1 && middle.Norm() < kFar * model) return std::nullopt;
  const QORMathVector home(-std::round(middle[0]), -std::round(middle[1]), -std::round(middle[2]));
  return QORMathTransformation({{scale, 0, 0}, {0, scale, 0}, {0, 0, scale}}, home * scale);
}

std::vector<QORBody*> Moved(const std::vector<QORBody*>& iBodies, const QORMathTransformation& iWay,
                            QORVUXJournalList& ioJournal, Bodies& ioBodies) {
  if (iBodies.empty()) return {};
  QORTransfoManager copies(iWay, iBodies[0]->GetFactory());
  for (QORBody* body : iBodies) copies.Add(body);
  copies.Run();
  std::vector<QORBody*> moved;
  std::set<QORCell*> told;
  for (QORBody* body : iBodies) {
    moved.push_back(ioBodies.Keep(static_cast<QORBody*>(copies.ReadImage(body))));
    for (int dimension = 0; dimension <= 2; dimension++) {
      QORListPtrQORCell cells;
      body->GetCells(dimension, cells);
      for (QORCell* cell : cells)
        if (told.insert(cell).second) copies.WriteReport(&ioJournal, QORVUXJournal::Modification, cell, nullptr);
    }
    QORListPtrQORBody from;
    from.Append(body);
    ioJournal.ReportRun(from, moved.back());
  }
  return moved;
}

QORBody* Moved(QORBody* iBody, const QORMathTransformation& iWay, QORVUXJournalList& ioJournal, Bodies& ioBodies) {
  return Moved(std::vector{iBody}, iWay, ioJournal, ioBodies)[0];
}
