#pragma once
#include <memory>

#include "Base/CellLists.h"
#include "TopoMeshes.h"

class QORIPolyMesh;
class QORSoftwareConfiguration;
class QORTessPolyMeshVertexAttributeLayer;

/// The conforming mesh of a body, with the cells on which each of its vertices lies.
class QORExport TessResult : public QORPolyRefCounted {
 public:
  /// Empty when the body cannot be meshed.
  TessResult(QORBody* iBody, QORSoftwareConfiguration* iConfiguration);
  ~TessResult() override;
  QORBody* GetBody() const { return _body; }
  const QORIPolyMesh& GetMesh() const { return *_mesh; }
  const QORTessPolyMeshVertexAttributeLayer& GetLayer() const { return *_layer; }
  QORMathPoint GetPosition(int iVertex) const;
  /// Oriented normal of the face at a mesh vertex; E_FAIL when the vertex is not on it, or the face has none there.
  long GetNormal(int iVertex, QORFace* iFace, short iOrientation, QORMathDirection& oNormal) const;

 private:
  QORBody* const _body;
  QORVar<QORIPolyMesh> _mesh;
  std::unique_ptr<QORTessPolyMeshVertexAttributeLayer> _layer;
};

/// Place of a mesh vertex on an edge.
struct TessPointOnEdge {
  double param;  // on the curve
  int vertex;
};

class QORExport TessVertexMesh : public QORVertexMeshBase {
 public:
  TessVertexMesh(TessResult* iResult, const QORRawCollint& iVertices) : _result(iResult), _vertices(iVertices) {}
  long GetPoint(int iRank, PointOnVertex& oPoint) const override;

 private:
  const QORVar<TessResult> _result;
  const QORRawCollint _vertices;
};

/// The mesh vertices of an edge along its curve; a closed edge ends where it starts. Bars join neighbours.
class QORExport TessEdgeMesh : public QOREdgeMeshBase {
 public:
  TessEdgeMesh(QOREdge* iEdge, TessResult* iResult, const std::vector<TessPointOnEdge>& iPoints);
  int GetNbPoints() const override { return int(_points.size()); }
  int GetNbBars() const override { return std::max(GetNbPoints() - 1, 0); }
  long GetPoint(int iRank, PointOnEdge& oPoint) const override;                   // without normals
  long GetBar(int iRank, PointOnEdge& oStart, PointOnEdge& oEnd) const override;  // fails unless two faces meet there

 private:
  QORMathDirection GetTangent(const TessPointOnEdge& iPoint) const;
  QOREdge* const _edge;
  const QORVar<TessResult> _result;
  const std::vector<TessPointOnEdge> _points;
  QORListPtrQORFace _faces;  // that meet at the edge
  std::vector<short> _orientations;
};

class QORExport TessFaceMesh : public QORFaceMeshBase {
 public:
  TessFaceMesh(QORFace* iFace, TessResult* iResult, const QORRawCollint& iVertices, const QORRawCollint& iTriangles);
  int GetNbTriangles() const override { return _triangles.Size(); }
  virtual int GetNbPoints() const { return _vertices.Size(); }
  long GetTriangle(int iRank, PointOnFace& oFirst, PointOnFace& oSecond, PointOnFace& oThird) const override;

 private:
  QORFace* const _face;
  short _orientation;  // in its shell
  const QORVar<TessResult> _result;
  const QORRawCollint _vertices, _triangles;
};

/// The mesh of a body, sorted by cells. Answers null for a cell of another body. The caller releases what he gets.
class QORExport TessBodyMeshData : public QORPolyRefCounted {
 public:
  TessBodyMeshData(QORBody* iBody, QORSoftwareConfiguration* iConfiguration);
  TessVertexMesh* CreateVertexMesh(QORVertex* iVertex) const;
  TessEdgeMesh* CreateEdgeMesh(QOREdge* iEdge) const;
  TessFaceMesh* CreateFaceMesh(QORFace* iFace) const;

 private:
  QORFace* FindFace(int iTriangle) const;
  const QORVar<TessResult> _tessellation;
  QORMapOfPtrToInt _index;  // of each cell: faces, then edges, then vertices
  std::vector<QORRawCollint> _cellVertices, _faceTriangles;
  std::vector<std::vector<TessPointOnEdge>> _edgePoints;
};
