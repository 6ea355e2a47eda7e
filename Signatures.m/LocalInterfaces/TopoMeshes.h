#pragma once
// Meshes of the cells of a body, and the shapes that signatures sample on them. All are counted; cells, points, bars
// and triangles count from 1. Whoever gets a mesh or a shape releases it.
#include "Signatures/Shapes.h"

class QORExport QORTopoMeshBase : public QORPolyRefCounted {
 public:
  virtual QORUnicodeString ID() { return QORUnicodeString(); }
};

class QORExport QORVertexMeshBase : public QORTopoMeshBase {
 public:
  virtual long GetPoint(int iRank, PointOnVertex& oPoint) const = 0;
  Shape0D* CreateShape() const;
};

class QORExport QOREdgeMeshBase : public QORTopoMeshBase {
 public:
  virtual int GetNbPoints() const = 0;
  virtual int GetNbBars() const = 0;
  virtual long GetPoint(int iRank, PointOnEdge& oPoint) const = 0;
  virtual long GetBar(int iRank, PointOnEdge& oStart, PointOnEdge& oEnd) const = 0;
  Shape1D* CreateShape();  // the same at each call

 private:
  QORVar<Shape1D> _shape;
};

class QORExport QORFaceMeshBase : public QORTopoMeshBase {
 public:
  virtual int GetNbTriangles() const = 0;
  virtual long GetTriangle(int iRank, PointOnFace& oFirst, PointOnFace& oSecond, PointOnFace& oThird) const = 0;
  Shape2D* CreateShape();  // the same at each call

 private:
  QORVar<Shape2D> _shape;
};

/// The meshes of all cells. Their shapes are made once and kept until the number of cells changes. Null: a cell has
/// none.
class QORExport QORBodyMeshBase : public QORTopoMeshBase {
 public:
  virtual int GetNbVertices() const = 0;
  virtual int GetNbEdges() const = 0;
  virtual int GetNbFaces() const = 0;
  virtual QORVertexMeshBase* GetVertexMesh(int iRank) const = 0;
  virtual QOREdgeMeshBase* GetEdgeMesh(int iRank) const = 0;
  virtual QORFaceMeshBase* GetFaceMesh(int iRank) const = 0;

  Shape0D* CreateShapeForVertex(int iRank);
  Shape1D* CreateShapeForEdge(int iRank);
  Shape2D* CreateShapeForFace(int iRank);
  ShapeSetOf2DShapes* CreateShapeForBody();              // of all faces
  Shape2D* CreateShapeForBodyWithoutOneFace(int iRank);  // a face that is not there: all

 protected:
  void ClearVertexShapes(int iCount) { _vertexShapes.assign(iCount, {}); }
  void ClearEdgeShapes(int iCount) { _edgeShapes.assign(iCount, {}); }
  void ClearFaceShapes(int iCount) { _faceShapes.assign(iCount, {}), _bodyShape = nullptr; }

 private:
  std::vector<QORVar<Shape2D>> _faceShapes;
  std::vector<QORVar<Shape1D>> _edgeShapes;
  std::vector<QORVar<Shape0D>> _vertexShapes;
  QORVar<ShapeSetOf2DShapes> _bodyShape;
};

/// Takes over the reference that a call has given.
template <class Counted>
QORVar<Counted> QORTake(Counted* iCounted) {
  QORVar<Counted> taken(iCounted);
  if (iCounted) iCounted->Release();
  return taken;
}
