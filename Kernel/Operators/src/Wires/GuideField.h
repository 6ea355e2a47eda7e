#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <memory>
#include <set>
#include <vector>

#include "Ground/SurfaceWalk.h"
#include "Meshes/GeodesicField.h"
#include "Meshes/ShapeMesh.h"
#include "Topology/ShapeHistory.h"

namespace skins {

/// Distances over a skin from a guide that runs along its edges, for any number of threads. They are measured on a mesh
/// whose sides are as long as the arcs over them, and places on the mesh lead back to the faces.
class GuideField {
 public:
  /// Nothing is asked beyond the largest distance. Throws Standard_Failure when the guide is no row of edges.
  /// The mesh is as fine as for a skin of the given size, when that is more than its own.
  GuideField(const TopoDS_Shape& iSkin, const QORShapes& iGuide, double iMost, double iLeastSize);

  const QORGeodesicField& GetField() const { return *_field; }
  QORGeodesicField::Way GetWay(int iTriangle, const gp_XY& iPlace) const {
    return _field->GetWay(iTriangle, iPlace.X(), iPlace.Y());
  }
  /// By about as much distances on the mesh waver: the larger it is, the more.
  double GetWaver() const { return _waver; }
  double GetSagOnEdges() const { return _sagOnEdges; }  // of the mesh: there it reaches into the other face
  int GetNbTriangles() const { return int(_mesh.triangles.size()); }
  int FaceOf(int iTriangle) const { return _mesh.triangles[iTriangle].face; }  // rank, from 1
  const TopoDS_Face& GetFace(int iRank) const;
  const QORShapes& GetUnmeshed() const { return _unmeshed; }  // there nothing can be measured

  /// Where the triangle lies on its face, whose surface the caller has ready: one for each thread.
  /// On the surface of another face beside it, its foot is looked for from a place near it.
  gp_Pnt2d PlaceAt(int iTriangle, const gp_XY& iPlace, const GeomAdaptor_Surface& iSurface,
                   const gp_Pnt2d* iNear = nullptr) const;

  gp_XY PlaceOf(int iTriangle, const gp_Pnt& iPoint) const;          // its foot in the plane
  gp_Vec DirectionIn(int iTriangle, const gp_XY& iDirection) const;  // of its plane, in space

  /// The edge of the skin under a side of the mesh, null inside a face.
  TopoDS_Edge EdgeUnder(int iSide) const;
  gp_Pnt PointOnEdge(int iSide, double iShare) const;
  /// An edge of the skin on the border of a hole, over however many faces that reaches.
  bool IsAtHole(const TopoDS_Edge& iEdge) const { return _atHoles.count(_mesh.edges.FindIndex(iEdge)); }
  /// The guide turns there, so that parallels go round it on an arc.
  bool IsSharp(int iVertex) const { return _sharp.count(iVertex); }

 private:
  QORShapeMesh _mesh;
  QORShapes _unmeshed;
  std::unique_ptr<QORGeodesicField> _field;
  std::set<int> _sharp;
  std::set<int> _atHoles;                 // edges, by rank
  std::vector<std::vector<int>> _chains;  // mesh vertices along each edge, by rank
  double _near = 0;                       // a foot farther from its triangle is none
  double _waver = 0, _sagOnEdges = 0;

  void OrientFaces();
  void FindHoles(const QORGeodesicField::Mesh& iMesh, const std::vector<int>& iTwins);
  void FindChains();
  std::vector<int> FindGuide(const QORShapes& iGuide);
  struct Walls {
    std::set<int> edges;  // by rank
    std::set<int> tips;   // mesh vertices at which they run out
  };
  Walls FindWalls(const TopoDS_Shape& iSkin, const QORShapes& iGuide) const;
  void OpenAt(const Walls& iWalls, const std::vector<int>& iGuide, QORGeodesicField::Mesh& ioMesh) const;
  void FindBows(const std::vector<int>& iGuide, QORGeodesicField::Mesh& ioMesh) const;
  std::vector<double> MeasureSides(const std::vector<int>& iCorners, const std::vector<int>& iTwins) const;
  int RankUnder(int iSide) const;
  int RankBetween(int iTriangle, int iFrom, int iTo) const;  // of its corners, both on one edge
  double ParameterOf(int iVertex, const TopoDS_Edge& iEdge, bool iAtStart) const;
  gp_Pnt PointBetween(int iRank, int iFrom, int iTo, double iShare) const;
};

}  // namespace skins
