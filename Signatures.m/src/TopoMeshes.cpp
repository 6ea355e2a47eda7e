#include "TopoMeshes.h"

namespace {

/// For whoever calls: the shape with a reference of his own.
template <class Shape>
Shape* Share(const QORVar<Shape>& iShape) {
  if (Shape* shape = iShape) return shape->AddRef(), shape;
  return nullptr;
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
  if (iRank < 1 || iRank > int(_vertexShapes.size())) return nullptr;
  QORVar<Shape0D>& shape = _vertexShapes[iRank - 1];
  if (!shape)
    if (const auto mesh = QORTake(GetVertexMesh(iRank))) shape = QORTake(mesh->CreateShape());
  return Share(shape);
}

Shape1D* QORBodyMeshBase::CreateShapeForEdge(int iRank) {
  if (int(_edgeShapes.size()) != GetNbEdges()) ClearEdgeShapes(GetNbEdges());
  if (iRank < 1 || iRank > int(_edgeShapes.size())) return nullptr;
  QORVar<Shape1D>& shape = _edgeShapes[iRank - 1];
  if (!shape)
    if (const auto mesh = QORTake(GetEdgeMesh(iRank))) shape = QORTake(mesh->CreateShape());
  return Share(shape);
}

Shape2D* QORBodyMeshBase::CreateShapeForFace(int iRank) {
  if (int(_faceShapes.size()) != GetNbFaces()) ClearFaceShapes(GetNbFaces());
  if (iRank < 1 || iRank > int(_faceShapes.size())) return nullptr;
  QORVar<Shape2D>& shape = _faceShapes[iRank - 1];
  if (!shape)
    if (const auto mesh = QORTake(GetFaceMesh(iRank))) shape = QORTake(mesh->CreateShape());
  return Share(shape);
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
