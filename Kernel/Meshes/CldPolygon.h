#pragma once
#include <memory>
#include <mutex>
#include <vector>

#include "Geometry/Geometry.h"
#include "Meshes/PolyMesh.h"

class QORCell;
class QOREdge;
class QORFace;
class QORTriangleTree;
class QORVertex;

/// Something hung on a vertex or a triangle of a polygon. Who made it, or asked for it, deletes it. Usable as a marker.
class QORExport QORCldAttribute {
 public:
  virtual ~QORCldAttribute() = default;
  virtual QORCell* GetCell() { return nullptr; }  // vertex or edge it lies on, null inside a face
  virtual QORFace* GetFace(double& /*oU*/, double& /*oV*/) { return nullptr; }
  virtual QOREdge* GetEdge(double& /*oParam*/, int& /*oOrdinal*/) { return nullptr; }
  QORCldAttribute* GetNext() const { return _next; }
  void SetNext(QORCldAttribute* iNext) { _next = iNext; }

 private:
  QORCldAttribute* _next = nullptr;
};

// Records of a tessellation. On a mesh vertex they form a chain: a vertex of the body, then each edge around it
// followed by its faces not yet named; or an edge, then its faces; or the face.
class QORExport QORTessCldTessVertexInfo : public QORCldAttribute {
 public:
  explicit QORTessCldTessVertexInfo(QORVertex* iVertex) : _vertex(iVertex) {}
  QORCell* GetCell() override;

 private:
  QORVertex* _vertex;
};
class QORExport QORTessCldTessVertexInfoEdgeAll : public QORCldAttribute {
 public:
  QORTessCldTessVertexInfoEdgeAll(QOREdge* iEdge, double iParam, int iOrdinal = 0)
      : _edge(iEdge), _param(iParam), _ordinal(iOrdinal) {}
  QORCell* GetCell() override;
  QOREdge* GetEdge(double& oParam, int& oOrdinal) override { return oParam = _param, oOrdinal = _ordinal, _edge; }

 private:
  QOREdge* _edge;
  double _param;
  int _ordinal;  // along the edge, from 1
};
class QORExport QORTessCldTessVertexInfoFaceAll : public QORCldAttribute {
 public:
  QORTessCldTessVertexInfoFaceAll(QORFace* iFace, double iU, double iV, QORCell* iBoundary = 0)
      : _face(iFace), _u(iU), _v(iV), _boundary(iBoundary) {}
  QORCell* GetCell() override { return _boundary; }
  QORFace* GetFace(double& oU, double& oV) override { return oU = _u, oV = _v, _face; }

 private:
  QORFace* _face;
  double _u, _v;
  QORCell* _boundary;
};
class QORExport QORTessCldTessTriangleInfo : public QORCldAttribute {
 public:
  explicit QORTessCldTessTriangleInfo(QORFace* iFace) : _face(iFace) {}
  QORFace* GetFace(double& oU, double& oV) override { return oU = oV = 0, _face; }

 private:
  QORFace* _face;
};

/// A triangle mesh that lives in a factory and carries attributes. The calls of all meshes work on it, too.
class QORExport QORCldPolygon : public QORGeometry, public QORPolyMeshCalls {
  QORVUXDeclareMetaClass(QORCldPolygon);
  QORDeclareGeometryType(QORCldPolygon, QORGeometry, 0x8020001);

 public:
  QORIPolyMesh* GetMesh() const;  // the same triangles; the caller releases it

  // Null is allowed and clears the slot; null is the answer without one.
  QORCldAttribute* GetVertexAttribute(int iVertex) const;
  void SetVertexAttribute(int iVertex, QORCldAttribute* iAttribute);
  QORCldAttribute* GetTriangleAttribute(int iTriangle) const;
  void SetTriangleAttribute(int iTriangle, QORCldAttribute* iAttribute);

  /// Numbers of the live vertices, three positions among them for each triangle, numbers of the triangles. Arrays given
  /// as null are made and end by free; others are filled and must be large enough.
  long GetData(int& oNbVertices, int*& ioVertices, int& oNbTriangles, int*& ioCorners, int*& ioTriangles) const;
  /// Appends; the numbers of the new vertices come in a new array, which ends by free.
  long Fill(int iNbVertices, const double* iXyz, int iNbTriangles, const int* iCorners, int*& oVertices);

  long GetNormal(int iTriangle, QORMathVector& oNormal) const;      // twice as long as the triangle is large
  long GetVertexNormal(int iVertex, QORMathVector& oNormal) const;  // unit, mean of the triangles around by area
  void GetBoundaryBars(QORRawCollint& ioBars) const;                // pairs, directed as in their triangle
  long FlipBar(int iA, int iB);  // joins the two opposite corners instead; fails where that folds or doubles a bar
  void BeginModification() {}
  void EndModification() {}
  bool IsManifold() const;    // no bar has three triangles, no vertex joins two fans
  bool IsOrientable() const;  // its triangles can all be turned to agree with their neighbours

  // While it is locked, a search structure serves Project.
  bool IsLocked() const { return _locked; }
  void Lock() { _locked = true; }
  void UnLock();
  /// Nearest point. Kind 0: vertex i; 1: the side from i to j; 2: triangle i; -1: there are no triangles. The tolerance
  /// only decides when a point counts as lying on a vertex or a side.
  long Project(const QORMathPoint& iPoint, double iTolerance, QORMathPoint& oNearest, int& oKind, int& oI,
               int& oJ) const;

 private:
  friend struct QORCldPolygonMaker;
  QORCldPolygon(QORGeoFactory* iFactory, QORIPolyMesh* iMesh);
  ~QORCldPolygon() override;
  void Vanish(std::vector<QORGeometry*>& ioParts) override;
  const QORTriangleTree& Tree() const;

  QORVar<QORIPolyMesh> _mesh;
  std::vector<QORCldAttribute*> _vertexAttributes, _triangleAttributes;
  bool _locked = false;
  mutable std::mutex _building;
  mutable std::unique_ptr<QORTriangleTree> _tree;
  mutable unsigned _treeEdits = 0;  // state of the mesh for which the tree was made
};
