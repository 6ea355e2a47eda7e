#include "Mold/MoldPlan.h"

#include <TopExp.hxx>
#include <TopoDS.hxx>
#include <algorithm>

#include "Ground/ShapeGroups.h"
#include "Ground/ShapeItems.h"
#include "Mold/MoldReflect.h"
#include "Mold/MoldSkirt.h"

namespace molding {
namespace {

/// The work on one solid, step by step.
class Plan {
 public:
  Plan(const TopoDS_Shape& iSolid, const Pull& iPull, const std::function<Message_ProgressRange()>& iProgress)
      : _solid(iSolid), _pull(iPull), _progress(iProgress) {}

  /// Inclines what it can of some walls and gives back those that stay, with the reason.
  std::vector<QORShapeFault> Try(const QORShapes& iWalls) {
    Divide(iWalls);
    QORShapes walls;
    std::vector<size_t> origins;
    for (size_t i = 0; i < iWalls.size(); i++)
      for (const TopoDS_Shape& image : ImagesOf(iWalls[i]))
        if (IsSteep(TopoDS::Face(image), _pull)) walls.push_back(image), origins.push_back(i);
    if (walls.empty()) return {};  // swallowed by what was inclined before
    const QORShapeOutcome step = InclinedTogether(_solid, walls, _pull, _progress());
    if (step.shape.IsNull())
      return {{iWalls, step.faults.empty() ? "These walls cannot be inclined" : step.faults[0].reason}};
    Go(step);
    _inclines = true;
    std::vector<QORShapeFault> left;
    for (const QORShapeFault& fault : step.faults)
      for (const TopoDS_Shape& face : fault.cells)
        for (size_t i = 0; i < walls.size(); i++)
          if (walls[i].IsSame(face)) left.push_back({{iWalls[origins[i]]}, fault.reason});
    return left;
  }
  void Leave(const std::vector<QORShapeFault>& iLeft) { _faults.insert(_faults.end(), iLeft.begin(), iLeft.end()); }

  QORShapeOutcome GetOutcome() {
    if (_inclines && _divided)
      if (const QORShapeOutcome simple = WithoutCuts(_solid, _given); !simple.shape.IsNull()) Go(simple);
    return {_inclines ? _solid : TopoDS_Shape(), _history, _faults};
  }

 private:
  /// Of faces that are too steep in part only, that part is inclined.
  void Divide(const QORShapes& iWalls) {
    QORShapes faces;
    for (const TopoDS_Shape& wall : iWalls)
      for (const TopoDS_Shape& image : ImagesOf(wall)) faces.push_back(image);
    const QORShapeOutcome divided = DividedWhereSteep(_solid, faces, _pull, _progress());
    if (divided.shape.IsNull() || divided.shape.ShapeType() != TopAbs_SOLID) return;
    Go(divided);
    _divided = true;
  }
  void Go(const QORShapeOutcome& iStep) {
    if (iStep.history.modified) _history = _any ? QORChained(_history, iStep.history) : iStep.history;
    _solid = iStep.shape;
    _any = true;
  }

  /// What became of a wall of the given solid.
  QORShapes ImagesOf(const TopoDS_Shape& iWall) const {
    if (!_any) return {iWall};
    TopTools_IndexedMapOfShape now;
    TopExp::MapShapes(_solid, TopAbs_FACE, now);
    if (now.Contains(iWall)) return {iWall};
    QORShapes images;
    for (const TopoDS_Shape& image : _history.modified(iWall))
      if (now.Contains(image)) images.push_back(image);
    return images;
  }

  TopoDS_Shape _solid, _given = _solid;
  const Pull& _pull;
  const std::function<Message_ProgressRange()>& _progress;
  bool _any = false, _inclines = false, _divided = false;
  QORShapeHistory _history;
  std::vector<QORShapeFault> _faults;
};

std::vector<QORShapes> GroupsOf(const QORShapes& iWalls, const std::function<bool(const TopoDS_Shape&)>& iSeparates) {
  std::vector<QORShapes> groups;
  const std::vector<int> ranks = cutting::Groups(iWalls, iSeparates);
  for (size_t i = 0; i < iWalls.size(); i++) {
    groups.resize(std::max(groups.size(), size_t(ranks[i]) + 1));
    groups[size_t(ranks[i])].push_back(iWalls[i]);
  }
  return groups;
}

}  // namespace

QORShapeOutcome Inclined(const TopoDS_Shape& iSolid, const QORShapes& iWalls, const Pull& iPull,
                         const std::function<Message_ProgressRange()>& iProgress) {
  const Walls all(iSolid, iWalls, iPull);
  TopTools_IndexedMapOfShape corners;  // edges at which walls meet sharply
  for (const Wall& wall : all.GetWalls())
    for (const Border& border : wall.borders)
      if (!border.smooth) corners.Add(border.edge);
  Plan plan(iSolid, iPull, iProgress);
  for (const QORShapes& group : GroupsOf(iWalls, {})) {
    const std::vector<QORShapeFault> left = plan.Try(group);
    QORShapes still;
    for (const QORShapeFault& fault : left) still.insert(still.end(), fault.cells.begin(), fault.cells.end());
    const std::vector<QORShapes> chains =
        GroupsOf(still, [&](const TopoDS_Shape& iEdge) { return corners.Contains(iEdge); });
    if (chains.size() == 1 && still.size() == group.size())
      plan.Leave(left);
    else
      for (const QORShapes& chain : chains) plan.Leave(plan.Try(chain));
  }
  return plan.GetOutcome();
}

}  // namespace molding
