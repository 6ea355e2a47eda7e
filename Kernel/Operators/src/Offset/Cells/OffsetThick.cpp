#include "Offset/Cells/OffsetThick.h"

#include <algorithm>

#include "Offset/Cells/OffsetBuild.h"
#include "Offset/Cells/OffsetSides.h"

namespace offsets {

namespace {

// Where the corner of a border opened on this side, the same corner on the other side: an edge that opened there too,
// or one without length.
int Facing(Model& ioModel, int iEdge, int iFirst, int iLast) {
  const Edge opened = ioModel.edges[iEdge];
  auto isSame = [](const TopoDS_Shape& a, const TopoDS_Shape& b) { return a.IsSame(b); };
  for (int i = iFirst; i < iLast; i++)
    if (ioModel.edges[i].alive && !ioModel.edges[i].pole && ioModel.edges[i].faces[1] < 0 &&
        isSame(ioModel.edges[i].origins[0], opened.origins[0]))
      if (isSame(ioModel.faces[ioModel.edges[i].faces[0]].old, ioModel.faces[opened.faces[0]].old)) return i;
  std::set<int> corners;
  for (int i = iFirst; i < iLast; i++)
    if (ioModel.edges[i].alive && !ioModel.edges[i].pole && ioModel.edges[i].faces[1] < 0)
      for (bool last : {false, true})
        if (isSame(ioModel.vertices[ioModel.End(i, last)].old, opened.origins[0])) corners.insert(ioModel.End(i, last));
  if (corners.size() != 1) throw Standard_Failure("the corner of a border opens in two ways");
  Edge point;
  point.vertices = {*corners.begin(), *corners.begin()};
  point.origins = opened.origins;
  point.lower = !opened.lower;
  point.alive = false;
  ioModel.edges.push_back(point);
  return ioModel.edges.size() - 1;
}

}  // namespace

void Reverse(Model& ioModel) {
  for (Vertex& vertex : ioModel.vertices) vertex.lower = true;
  for (Edge& edge : ioModel.edges) edge.lower = true;
  for (Face& face : ioModel.faces) {
    face.on.side = -face.on.side;
    face.on.distance = -face.on.distance;
    face.lower = true;
    for (auto& loop : face.loops) {
      std::reverse(loop.begin(), loop.end());
      for (Use& use : loop) use.forward = !use.forward;
    }
  }
}

void CloseWith(Model& ioModel, const Model& iLower) {
  const int firstVertex = ioModel.vertices.size(), firstEdge = ioModel.edges.size(), firstFace = ioModel.faces.size();
  ioModel.distance = std::max(ioModel.distance, iLower.distance);
  ioModel.hasSteps |= iLower.hasSteps;
  for (Vertex vertex : iLower.vertices) {
    vertex.same += firstVertex;
    if (vertex.below >= 0) vertex.below += firstVertex;
    ioModel.vertices.push_back(vertex);
  }
  for (Edge edge : iLower.edges) {
    for (int& vertex : edge.vertices) vertex += firstVertex;
    for (int& face : edge.faces)
      if (face >= 0) face += firstFace;
    ioModel.edges.push_back(edge);
  }
  for (Face face : iLower.faces) {
    for (auto& loop : face.loops)
      for (Use& use : loop) use.edge += firstEdge;
    ioModel.faces.push_back(face);
  }
  // Where a step runs out on the border, sides go on to its edge there.
  std::map<std::array<int, 2>, int> risers = ioModel.risers;
  for (const auto& [ends, riser] : iLower.risers)
    risers[{ends[0] + firstVertex, ends[1] + firstVertex}] = riser + firstEdge;
  std::set<int> known;
  for (const auto& [ends, riser] : risers) known.insert(riser);
  std::vector<std::array<int, 2>> facing;  // edges of the upper border, each with that of the lower one
  for (int i = 0; i < ioModel.readEdges; i++) {
    if (ioModel.edges[i].pole || ioModel.edges[i].faces[1] >= 0) continue;
    if (ioModel.edges[i].alive || ioModel.edges[firstEdge + i].alive) facing.push_back({i, firstEdge + i});
  }
  const int all = ioModel.edges.size();
  auto isOpened = [&](int i) {
    if (!ioModel.edges[i].alive || ioModel.edges[i].pole || ioModel.edges[i].faces[1] >= 0 || known.count(i))
      return false;
    if (ioModel.edges[i].opens) throw Standard_Failure("a step runs out on a border");
    return true;
  };
  for (int i = ioModel.readEdges; i < firstEdge; i++)
    if (isOpened(i)) facing.push_back({i, Facing(ioModel, i, firstEdge, all)});
  for (int i = firstEdge + ioModel.readEdges; i < all; i++)
    if (isOpened(i) && std::none_of(facing.begin(), facing.end(), [&](auto& pair) { return pair[1] == i; }))
      facing.push_back({Facing(ioModel, i, 0, firstEdge), i});
  for (auto [upper, lower] : facing) AddSide(ioModel, upper, lower, risers);
  FitTolerances(ioModel);
}

}  // namespace offsets
