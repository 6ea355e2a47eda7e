#include "Run/Stance.h"

#include <cmath>
#include <map>
#include <vector>

#include "Maths/Constants.h"
#include "Topology/BodyBuilding.h"
#include "Topology/Journal.h"
#include "Topology/Queries.h"

namespace {

constexpr double kSame = 1e-6;  // of an angle: boxes do not grow by it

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

QORBody* Moved(QORBody* iBody, const QORMathTransformation& iWay, QORVUXJournalList& ioJournal, Bodies& ioBodies) {
  QORTransfoManager copies(iWay, iBody->GetFactory());
  copies.Add(iBody);
  copies.Run();
  QORBody* const moved = ioBodies.Keep(static_cast<QORBody*>(copies.ReadImage(iBody)));
  for (int dimension = 0; dimension <= 2; dimension++) {
    QORListPtrQORCell cells;
    iBody->GetCells(dimension, cells);
    for (QORCell* cell : cells) copies.WriteReport(&ioJournal, QORVUXJournal::Modification, cell, nullptr);
  }
  QORListPtrQORBody from;
  from.Append(iBody);
  ioJournal.ReportRun(from, moved);
  return moved;
}
