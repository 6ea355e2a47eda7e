#include "DividingLines.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <set>

#include "Geometry/Factory.h"
#include "Maths/Boxes.h"
#include "Operators/Domains.h"
#include "Operators/Intersect.h"
#include "Operators/Primitives.h"
#include "Topology/Places.h"

DividingLines::DividingLines(const UnfoldMesh& iMesh, QORBody* iShell, const std::vector<QORVertex*>& iToJoin)
    : _mesh(iMesh), _shell(iShell) {
  FindRings();
  LeaveOutDeadEnds(iToJoin);
  ReadBorders();
}

DividingLines::Group DividingLines::GroupOf(QORVertex* iVertex) {
  for (auto at = _groups.emplace(iVertex, iVertex).first; at->second != iVertex; at = _groups.find(iVertex))
    iVertex = at->second;
  return iVertex;
}

void DividingLines::FindRings() {
  QORListPtrQORCell edges, faces;
  _shell->GetCells(1, edges), _shell->GetCells(2, faces);
  for (QORCell* edge : edges)
    _groups[GroupOf(edge->CastToEdge()->GetStartVertex())] = GroupOf(edge->CastToEdge()->GetEndVertex());
  for (QORCell* face : faces) {
    QORListPtrQORCell corners;
    face->GetCells(0, corners);
    std::vector<Group> groups;
    for (QORCell* corner : corners)
      if (Group group = GroupOf(corner->CastToVertex()); std::find(groups.begin(), groups.end(), group) == groups.end())
        groups.push_back(group);
    if (groups.size() > 1) _rings.push_back({face->CastToFace(), groups, {}});
  }
}

/// Such as other holes in a flange, or a closed boss on it: no way has to lead there.
void DividingLines::LeaveOutDeadEnds(const std::vector<QORVertex*>& iToJoin) {
  std::set<Group, QORCellLess> needed;
  for (QORVertex* vertex : iToJoin) needed.insert(GroupOf(vertex));
  for (bool isDone = false; !isDone;) {
    isDone = true;
    std::map<Group, int, QORCellLess> uses;
    for (const Ring& ring : _rings)
      if (ring.groups.size() > 1)
        for (const Group group : ring.groups) uses[group]++;
    for (Ring& ring : _rings)
      if (ring.groups.size() > 1 &&
          std::erase_if(ring.groups, [&](Group group) { return !needed.count(group) && uses[group] == 1; }))
        isDone = false;
  }
}

void DividingLines::ReadBorders() {
  std::map<QORFace*, Ring*, QORCellLess> ringOf;
  for (Ring& ring : _rings) ringOf[ring.face] = &ring;
  std::set<std::pair<Ring*, int>> known;
  for (int t = 0; t < _mesh.GetNbTriangles(); t++) {
    const auto ring = ringOf.find(_mesh.GetFace(t));
    if (ring == ringOf.end()) continue;
    const auto [a, b, c] = _mesh.GetCorners(t);
    for (const int corner : _mesh.triangles[size_t(t)]) {
      QOREdge* on = nullptr;
      _mesh.ForEachEdge(corner, [&](QOREdge* edge, double) { on = edge; });
      if (on && known.emplace(ring->second, corner).second)
        ring->second->border.push_back({GroupOf(on->GetStartVertex()), {_mesh.GetPoint(corner), (b - a) ^ (c - a)}});
    }
  }
}

QORListPtrQORCell DividingLines::GetFaces() const {
  QORListPtrQORCell faces;
  for (const Ring& ring : _rings) faces.Append(ring.face);
  if (!faces.Size()) _shell->GetCells(2, faces);
  return faces;
}

/// By planes square to the face. What such a plane crosses on its way is joined by it, too.
void DividingLines::AppendCuts(const Ring& iRing, std::vector<Cut>& ioCuts) {
  std::set<Group, QORCellLess> joined{iRing.groups.front()};
  const auto isNeeded = [&](Group group) {
    return std::find(iRing.groups.begin(), iRing.groups.end(), group) != iRing.groups.end();
  };
  while (true) {
    constexpr double kNearer = 0.999;  // of places that are as near the first one is taken, whatever the rounding
    double least = HUGE_VAL;
    Cut cut{iRing.face, {}, {}};
    Group next = nullptr;
    for (const auto& [one, from] : iRing.border) {
      if (!joined.count(one)) continue;
      for (const auto& [other, to] : iRing.border) {
        if (joined.count(other) || !isNeeded(other)) continue;
        const QORMathVector way = to.first - from.first, normal = way ^ from.second;
        if (way.Norm() >= kNearer * least || !(normal.Norm() > 0)) continue;
        least = way.Norm(), next = other, cut.at = from.first, cut.normal = normal * (1 / normal.Norm());
      }
    }
    if (!next) return;
    ioCuts.push_back(cut);
    joined.insert(next);
    std::map<Group, std::pair<bool, bool>, QORCellLess> sides;
    for (const auto& [group, place] : iRing.border)
      ((place.first - cut.at) * cut.normal > 0 ? sides[group].first : sides[group].second) = true;
    for (const auto& [group, side] : sides)
      if (side.first && side.second) joined.insert(group);
  }
}

void DividingLines::AppendSection(const Cut& iCut, QORSoftwareConfiguration* iConfiguration, QORListPtrQORCell& ioEdges,
                                  QORListPtrQORBody& ioBodies) const {
  QORGeoFactory* const factory = _shell->GetFactory();
  const QORTopData data(iConfiguration);
  QORMathBox box;
  _shell->GetBox(box);
  double x, y, z;
  box.GetSides(x, y, z);
  const QORMathVector u = iCut.normal ^ (std::abs(iCut.normal[0]) < 0.5 ? QORMathI : QORMathJ);
  QORPlane* const plane = factory->CreatePlane(iCut.at, u, iCut.normal ^ u);
  QORBody* const disc = QORCreateCircularBody(factory, iCut.at, plane, 2 * std::hypot(x, y, z), data);
  factory->Remove(plane);
  ioBodies.Append(disc);
  QORListPtrQORCell faces;
  faces.Append(iCut.face);
  const std::unique_ptr<QORTopOperator> extract(QORCreateExtractCellsOpe(factory, data, _shell, faces));
  extract->Run();
  ioBodies.Append(extract->GetResult());
  const std::unique_ptr<QORTopOperator> meet(QORCreateTopIntersect(factory, data, extract->GetResult(), disc));
  meet->Run();
  if (!meet->GetResult()) return;
  ioBodies.Append(meet->GetResult());
  meet->GetResult()->GetCells(1, ioEdges);
}

QORBody* DividingLines::CreateLines(QORSoftwareConfiguration* iConfiguration) const {
  std::vector<Cut> cuts;
  for (const Ring& ring : _rings)
    if (ring.groups.size() > 1) AppendCuts(ring, cuts);
  QORListPtrQORCell edges;
  struct Scraps : QORListPtrQORBody {
    QORGeoFactory* factory;
    ~Scraps() {
      for (QORBody* body : *this) factory->Remove(body, 1);
    }
  } bodies;
  bodies.factory = _shell->GetFactory();
  for (const Cut& cut : cuts)
    QORTry([&] { AppendSection(cut, iConfiguration, edges, bodies); });  // the faces are shown in any case
  return edges.Size() ? QORCreatePlace(bodies.factory, edges) : nullptr;
}
