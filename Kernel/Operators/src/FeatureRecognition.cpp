#include "Operators/FeatureRecognition.h"

#include <limits>
#include <map>
#include <memory>

#include "Operators/Measure.h"
#include "Topology/Body.h"
#include "Topology/CellTables.h"

namespace {

constexpr int kMostBetween = 4;  // faces; beyond them two faces have nothing to do with each other

template <class Job>
void ForNeighbours(QORBody* iBody, QORFace* iFace, Job iJob) {
  QORListPtrQORCell edges;
  iFace->GetCells(1, edges);
  for (QORCell* edge : edges) {
    QORListPtrQORCell beside;
    edge->GetBoundedCells(iBody, beside);
    for (QORCell* cell : beside)
      if (QORFace* next = cell->CastToFace(); next && next != iFace) iJob(edge->CastToEdge(), next);
  }
}

/// Number of edges to cross from a face to those around it.
std::map<QORFace*, int, QORCellLess> StepsFrom(QORBody* iBody, QORFace* iStart) {
  std::map<QORFace*, int, QORCellLess> steps{{iStart, 0}};
  std::vector<QORFace*> reached{iStart};
  for (size_t i = 0; i < reached.size() && steps[reached[i]] <= kMostBetween; i++)
    ForNeighbours(iBody, reached[i], [&](QOREdge*, QORFace* next) {
      if (steps.try_emplace(next, steps[reached[i]] + 1).second) reached.push_back(next);
    });
  return steps;
}

double DistanceTo(QOREdge* iEdge, const QORMathPoint& iPoint) {
  QORListPtrQORCell edge;
  edge.Append(iEdge);
  std::unique_ptr<QORDistancePointBody> distance(QORCreateDistancePointBody(edge, QORTopData()));
  distance->SetPoint(iPoint);
  distance->Run();
  return distance->GetDistance();
}

}  // namespace

/// Only edges on a shortest way from face to face count.
QOREdge* QORAutoFilletMacroEdgeUtilities::FindEdge(QORFace* iFirst, const QORSurParam&, QORFace* iSecond,
                                                   const QORSurParam&, const QORMathPoint& iPoint,
                                                   int iConvexity) const {
  const auto fromFirst = StepsFrom(QORVUXCheck(_body), QORVUXCheck(iFirst)),
             fromSecond = StepsFrom(_body, QORVUXCheck(iSecond));
  const auto whole = fromFirst.find(iSecond);
  if (whole == fromFirst.end()) return nullptr;
  QOREdge* nearest = nullptr;
  double least = std::numeric_limits<double>::infinity();
  for (const auto& [face, steps] : fromFirst)
    ForNeighbours(_body, face, [&, from = face, before = steps](QOREdge* edge, QORFace* to) {
      const auto after = fromSecond.find(to);
      if (after == fromSecond.end() || before + 1 + after->second != whole->second) return;
      QORTopSharpness sharpness{1, 0};
      if (edge->GetSharpness(QORTopData(), from, to, sharpness) < 0) return;
      if (sharpness.kind != 1 || sharpness.convexity != iConvexity) return;
      if (const double distance = DistanceTo(edge, iPoint); distance < least) least = distance, nearest = edge;
    });
  return nearest;
}
