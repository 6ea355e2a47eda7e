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
      bool isEnd = false;
      _mesh.ForEachEdge(corner, [&](QOREdge* edge, double) { on = edge; });
      for (QORCldAttribute* record = _mesh.GetRecords(corner); record; record = record->GetNext())
        isEnd = isEnd || (record->GetCell() && record->GetCell()->GetDimension() == 0);
      if (on && known.emplace(ring->second, corner).second)
        ring->second->border.push_back(
            {GroupOf(on->GetStartVertex()), {_mesh.GetPoint(corner), (b - a) ^ (c - a)}, isEnd});
    }
  }
}

QORListPtrQORCell DividingLines::GetFaces() const {
  QORListPtrQORCell faces;
  for (const Ring& ring : _rings) faces.Append(ring.face);
  if (!faces.Size()) _shell->GetCells(2, faces);
  return faces;
}

/// The shortest way from one of the borders that are joined to another one. It may not begin or end where another line
/// does.
std::optional<DividingLines::Cut> DividingLines::FindCut(const Ring& iRing, const std::set<Group, QORCellLess>& iJoined,
                                                         const Cut* iOther) {
  constexpr double kNearer = 0.999;  // of places that are as near the first one is taken, whatever the rounding
  std::optional<Cut> cut;
  const auto isFree = [&](const Ring::Point& point) {
    return point.isEnd && (!iOther || (point.place.first.DistanceTo(iOther->from) > 0 &&
                                       point.place.first.DistanceTo(iOther->to) > 0));
  };
  const auto isGoal = [&](Group group) {
    return iOther ? group == iOther->group
                  : !iJoined.count(group) &&
                        std::find(iRing.groups.begin(), iRing.groups.end(), group) != iRing.groups.end();
  };
  double least = HUGE_VAL;
  for (const Ring::Point& from : iRing.border) {
    if (!iJoined.count(from.group) || !isFree(from)) continue;
    for (const Ring::Point& to : iRing.border) {
      if (!isGoal(to.group) || !isFree(to)) continue;
      const QORMathVector way = to.place.first - from.place.first, normal = way ^ from.place.second;
      if (way.Norm() >= kNearer * least || !(normal.Norm() > 0)) continue;
      least = way.Norm();
      cut = Cut{iRing.face, from.place.first, to.place.first, normal * (1 / normal.Norm()), to.group};
    }
  }
  return cut;
}

/// By planes square to the face. Two lines lead to each border: one alone would leave a face that meets itself.
void DividingLines::AppendCuts(const Ring& iRing, std::vector<Cut>& ioCuts) {
  std::set<Group, QORCellLess> joined{iRing.groups.front()};
  while (const std::optional<Cut> cut = FindCut(iRing, joined, nullptr)) {
    const std::optional<Cut> other = FindCut(iRing, joined, &*cut);
    ioCuts.push_back(*cut);
    if (other)
      ioCuts.push_back(*other);
    else
      ioCuts.back().isWhole = true;
    joined.insert(cut->group);
  }
}

/// The edges that lead from one place to the other; none when they do not go all the way.
QORListPtrQORCell DividingLines::FindWay(const Cut& iCut, const QORListPtrQORCell& iSection) const {
  const double near = 10 * _shell->GetFactory()->GetResolution();
  QORListPtrQORCell way;
  for (QORMathPoint at = iCut.from; at.DistanceTo(iCut.to) > near;) {
    QORCell* next = nullptr;
    for (QORCell* edge : iSection) {
      QORMathPoint ends[2];
      edge->CastToEdge()->GetStartVertex()->GetMathPoint(ends[0]);
      edge->CastToEdge()->GetEndVertex()->GetMathPoint(ends[1]);
      if (next || way.Locate(edge) || std::min(at.DistanceTo(ends[0]), at.DistanceTo(ends[1])) > near) continue;
      next = edge, at = at.DistanceTo(ends[0]) < at.DistanceTo(ends[1]) ? ends[1] : ends[0];
    }
    if (!next) return {};
    way.Append(next);
  }
  return way;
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
  QORPlane* const plane = factory->CreatePlane(iCut.from, u, iCut.normal ^ u);
  QORBody* const disc = QORCreateCircularBody(factory, iCut.from, plane, 2 * std::hypot(x, y, z), data);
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
  QORListPtrQORCell section;
  meet->GetResult()->GetCells(1, section);
  const QORListPtrQORCell way = iCut.isWhole ? QORListPtrQORCell() : FindWay(iCut, section);
  ioEdges.Append(way.Size() ? way : section);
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
