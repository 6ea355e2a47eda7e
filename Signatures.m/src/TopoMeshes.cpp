#include "TopoMeshes.h"

namespace {

/// For whoever calls: the shape with a reference of his own.
template <class Shape>
Shape* Share(const QORVar<Shape>& iShape) {
  if (Shape* shape = iShape) return shape->AddRef(), shape;
  return nullptr;
}

/// The shape of a cell, made when it is first asked for; null when the cell has no mesh.
template <class Shape, class GetMesh>
Shape* FindOrMake(std::vector<QORVar<Shape>>& ioShapes, int iRank, GetMesh iGetMesh) {
  if (iRank < 1 || iRank > int(ioShapes.size())) return nullptr;
  QORVar<Shape>& shape = ioShapes[iRank - 1];
  if (!shape)
    if (const auto mesh = QORTake(iGetMesh())) shape = QORTake(mesh->CreateShape());
  return Share(shape);
}

/// A set of small shapes, which lives on when they are let go here.
template <class Set, class Maker>
Set* MakeSet(int iCount, Maker iMake) {
  QORRawCollPV shapes(iCount);
  for (int i = 1; i <= iCount; i++) shapes.Append(static_cast<ShapeBase*>(iMake(i)));
  Set* const set = new Set(shapes);
  for (void* shape : shapes) static_cast<ShapeBase*>(shape)->Release();
  return set;
}

}  // namespace

Shape0D* QORVertexMeshBase::CreateShape() const {
  PointOnVertex point;
  GetPoint(1, point);
  return new ShapePoint(point);
}

Shape1D* QOREdgeMeshBase::CreateShape() {
  // A bar that cannot be evaluated has no length: no draw meets it. The same holds for triangles.
  if (!_shape)
    _shape = QORTake<Shape1D>(MakeSet<ShapeSetOf1DShapes>(GetNbBars(), [this](int rank) {
      PointOnEdge start, end;
      if (GetBar(rank, start, end) != S_OK) start = end = PointOnEdge();
      return new ShapeBar(start, end);
    }));
  return Share(_shape);
}

Shape2D* QORFaceMeshBase::CreateShape() {
  if (!_shape)
    _shape = QORTake<Shape2D>(MakeSet<ShapeSetOf2DShapes>(GetNbTriangles(), [this](int rank) {
      PointOnFace corners[3];
      if (GetTriangle(rank, corners[0], corners[1], corners[2]) != S_OK) return new ShapeTriangle({}, {}, {});
      return new ShapeTriangle(corners[0], corners[1], corners[2]);
    }));
  return Share(_shape);
}

Shape0D* QORBodyMeshBase::CreateShapeForVertex(int iRank) {
  if (int(_vertexShapes.size()) != GetNbVertices()) ClearVertexShapes(GetNbVertices());
  return FindOrMake(_vertexShapes, iRank, [&] { return GetVertexMesh(iRank); });
}

Shape1D* QORBodyMeshBase::CreateShapeForEdge(int iRank) {
  if (int(_edgeShapes.size()) != GetNbEdges()) ClearEdgeShapes(GetNbEdges());
  return FindOrMake(_edgeShapes, iRank, [&] { return GetEdgeMesh(iRank); });
}

Shape2D* QORBodyMeshBase::CreateShapeForFace(int iRank) {
  if (int(_faceShapes.size()) != GetNbFaces()) ClearFaceShapes(GetNbFaces());
  return FindOrMake(_faceShapes, iRank, [&] { return GetFaceMesh(iRank); });
}

ShapeSetOf2DShapes* QORBodyMeshBase::CreateShapeForBody() {
  const int faces = GetNbFaces();
  if (_bodyShape && int(_faceShapes.size()) == faces) return Share(_bodyShape);
  QORRawCollPV shapes(faces);
  for (int i = 1; i <= faces; i++) {
    const QORVar<Shape2D> shape = QORTake(CreateShapeForFace(i));
    if (!shape) return nullptr;
    shapes.Append(static_cast<ShapeBase*>(static_cast<Shape2D*>(shape)));
  }
  _bodyShape = QORTake(new ShapeSetOf2DShapes(shapes));
  return Share(_bodyShape);
}

Shape2D* QORBodyMeshBase::CreateShapeForBodyWithoutOneFace(int iRank) {
  const QORVar<ShapeSetOf2DShapes> all = QORTake(CreateShapeForBody());
  return all ? new ShapeSetWithoutOne(all, iRank > 0 && iRank <= GetNbFaces() ? iRank : 0) : nullptr;
}
