#include "InnerEdges.h"

#include <queue>

#include "Topology/Queries.h"

InnerEdges::InnerEdges(QORBody* iShell) {
  QORListPtrQOREdge inner;
  GetInternalEdgesOfShellBody(iShell, inner);
  for (QOREdge* edge : inner) _at[edge->GetStartVertex()].push_back(edge), _at[edge->GetEndVertex()].push_back(edge);
}

std::vector<QOREdge*> InnerEdges::FindWay(const Vertices& iFrom, double& ioLength,
                                          const std::function<bool(QORVertex*)>& iIsGoal,
                                          const std::function<Vertices(QORVertex*)>& iGoOn) const {
  struct Reached {
    double way = 0;
    QORVertex* from = nullptr;
    QOREdge* by = nullptr;
  };
  std::map<QORVertex*, Reached, QORCellLess> reached;
  using Next = std::pair<double, QORVertex*>;
  auto later = [](const Next& a, const Next& b) {
    return a.first != b.first ? a.first > b.first : QORCellLess()(b.second, a.second);
  };
  std::priority_queue<Next, std::vector<Next>, decltype(later)> open(later);
  auto reach = [&](QORVertex* vertex, const Reached& how) {
    const auto known = reached.find(vertex);
    if (known != reached.end() && known->second.way <= how.way) return;
    reached[vertex] = how;
    open.emplace(how.way, vertex);
  };
  for (QORVertex* vertex : iFrom) reach(vertex, Reached());
  while (!open.empty() && open.top().first < ioLength) {
    const auto [way, vertex] = open.top();
    open.pop();
    if (way > reached[vertex].way) continue;
    if (iIsGoal(vertex)) {
      ioLength = way;
      std::vector<QOREdge*> edges;
      for (QORVertex* back = vertex; back; back = reached[back].from)
        if (reached[back].by) edges.push_back(reached[back].by);
      return edges;
    }
    if (iGoOn)
      for (QORVertex* other : iGoOn(vertex)) reach(other, {way, vertex, nullptr});
    if (const auto edges = _at.find(vertex); edges != _at.end())
      for (QOREdge* edge : edges->second) reach(GetOtherVertex(edge, vertex), {way + edge->GetLength(), vertex, edge});
  }
  return {};
}
