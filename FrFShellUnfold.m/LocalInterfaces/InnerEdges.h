#pragma once
#include <functional>
#include <map>
#include <vector>

#include "Topology/Body.h"

/// The edges between the faces of a shell, as ways.
class InnerEdges {
 public:
  using Vertices = std::vector<QORVertex*>;
  explicit InnerEdges(QORBody* iShell);

  /// The shortest one to a goal, empty when none is shorter than the length, which it gets. Some vertices let it go on
  /// at others for nothing.
  std::vector<QOREdge*> FindWay(const Vertices& iFrom, double& ioLength, const std::function<bool(QORVertex*)>& iIsGoal,
                                const std::function<Vertices(QORVertex*)>& iGoOn = {}) const;

 private:
  std::map<QORVertex*, std::vector<QOREdge*>, QORCellLess> _at;
};
