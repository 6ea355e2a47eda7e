#include "Meshing/BorderPoints.h"

#include <BRep_Tool.hxx>
#include <ElSLib.hxx>
#include <algorithm>
#include <cmath>

#include "Meshing/FlatTriangles.h"

QORBorderPoints::QORBorderPoints(const BRepAdaptor_Surface& iSurface)
    : _surface(iSurface), _isPlane(iSurface.GetType() == GeomAbs_Plane) {}

/// On planes the points tell their places themselves: edges mostly have no curve there, and OCCT would have to find it.
void QORBorderPoints::Follow(const TopoDS_Edge& iEdge, const TopoDS_Face& iFace) {
  _isBack = iEdge.Orientation() == TopAbs_REVERSED;
  double first, last;
  if (!_isPlane) _way = BRep_Tool::CurveOnSurface(iEdge, iFace, first, last);
}

QORFaceMesh::Node QORBorderPoints::Place(QORFaceMesh::Node iNode, double iParameter) const {
  if (_isPlane)
    ElSLib::Parameters(_surface.Plane(), iNode.point, iNode.uv.ChangeCoord(1), iNode.uv.ChangeCoord(2));
  else if (!_way.IsNull())
    iNode.uv = _way->Value(iParameter).XY();
  return iNode;
}

int QORBorderPoints::Add(QORFaceMesh& ioMesh, const QORFaceMesh::Node& iNode) {
  const auto [begin, end] = _known.equal_range(iNode.global);
  for (auto known = begin; known != end; ++known)
    if (_isPlane || std::abs(ioMesh.nodes[known->second].uv.X() - iNode.uv.X()) < M_PI) return known->second;
  ioMesh.nodes.push_back(iNode);
  const int node = int(ioMesh.nodes.size()) - 1;
  _known.emplace(iNode.global, node);
  return node;
}

/// A cylinder is looked at so that it seems no longer than a piece of its round edges: then points are joined along it,
/// not across its bend.
gp_XY QORBorderPoints::FindScale(const QORFaceMesh& iMesh) const {
  if (_isPlane) return {1, 1};
  constexpr double kTurn = 0.1;  // of a piece of an edge
  const auto [low, high] =
      std::ranges::minmax(iMesh.nodes, {}, [](const QORFaceMesh::Node& node) { return node.uv.Y(); });
  const double length = high.uv.Y() - low.uv.Y(), radius = _surface.Cylinder().Radius();
  return {radius, std::min(1.0, kTurn * radius / std::max(length, 1e-300))};
}

bool QORBorderPoints::Fill(QORFaceMesh& ioMesh) const {
  if (_sides.size() < 3) return false;
  const gp_XY scale = FindScale(ioMesh);
  std::vector<gp_XY> places;
  for (const QORFaceMesh::Node& node : ioMesh.nodes)
    places.emplace_back(node.uv.X() * scale.X(), node.uv.Y() * scale.Y());
  QORFlatTriangles triangles(places);
  if (!triangles.KeepWithin(_sides)) return false;
  for (const auto& [a, b, c] : triangles.GetTriangles()) ioMesh.triangles.push_back({{a, b, c}, {}});
  return true;
}
