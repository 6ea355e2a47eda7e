#pragma once
#include <Geom2d_Curve.hxx>
#include <TopoDS_Edge.hxx>
#include <utility>
#include <vector>

#include "Meshing/FaceMesh.h"

/// The points along the edges of a face on a plane or a cylinder, and the triangles between them.
class QORBorderPoints {
 public:
  explicit QORBorderPoints(const BRepAdaptor_Surface& iSurface);

  void Follow(const TopoDS_Edge& iEdge, const TopoDS_Face& iFace);
  /// A point of this edge with its place on the surface.
  QORFaceMesh::Node Place(QORFaceMesh::Node iNode, double iParameter) const;
  /// The rank of a node: a new one, unless the face knows its vertex at this place.
  int Add(QORFaceMesh& ioMesh, const QORFaceMesh::Node& iNode);
  void Join(int iFrom, int iTo) { _isBack ? _sides.emplace_back(iTo, iFrom) : _sides.emplace_back(iFrom, iTo); }

  /// False where the edges do not bound the face as they should.
  bool Fill(QORFaceMesh& ioMesh) const;

 private:
  gp_XY FindScale(const QORFaceMesh& iMesh) const;

  const BRepAdaptor_Surface& _surface;
  const bool _isPlane;
  Handle(Geom2d_Curve) _way;
  bool _isBack = false;
  std::unordered_multimap<int, int> _known;  // nodes by vertex: a seam has two
  std::vector<std::pair<int, int>> _sides;   // the face lies to their left
};
