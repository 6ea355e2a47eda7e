#include "QORWallThicknessPolyhedralFaceBuilder.h"

#include <cstdlib>
#include <new>

#include "Base/Error.h"
#include "Base/ParallelFor.h"

using Attribute = QORPGMWallThicknessPolyhedralFace::VertexAttribute;

QORWallThicknessPolyhedralFaceBuilder::QORWallThicknessPolyhedralFaceBuilder(
    const QORWallThicknessPolyhedron& iSource, const QORWallThicknessFrontierSupportSet& iSupports)
    : _source(iSource),
      _supports(iSupports),
      _mesh(new QORIPolyMesh),
      _newVertices(size_t(iSource.GetMesh()->GetMaxVertex() + 1)) {
  _mesh->Release();  // the handle keeps it
}

void QORWallThicknessPolyhedralFaceBuilder::AddTriangle(const int iCorners[3]) {
  int number = 0;
  const int a = AddVertex(iCorners[0]), b = AddVertex(iCorners[1]), c = AddVertex(iCorners[2]);
  _mesh->AddTriangle(a, b, c, number);
}

int QORWallThicknessPolyhedralFaceBuilder::AddVertex(int iSourceVertex) {
  int& vertex = _newVertices[size_t(iSourceVertex)];
  if (vertex) return vertex;
  QORMathPoint point;
  _source.GetMesh()->GetPosition(iSourceVertex, point);
  _mesh->AddVertex(point, vertex);
  _sources.push_back(iSourceVertex);
  return vertex;
}

QORWallThicknessPolyhedralFace* QORWallThicknessPolyhedralFaceBuilder::CreateFace() {
  if (!_mesh->GetNbTriangles()) return nullptr;
  auto* face = QORVUXCheck(new QORWallThicknessPolyhedralFace(_mesh));
  std::vector<Attribute*> attributes(_sources.size());
  QORParallelFor(0, attributes.size(), [&](size_t i) { attributes[i] = CreateAttribute(_sources[i]); });
  for (size_t i = attributes.size(); i > 0; i--) face->SetVertexAttribute(int(i), attributes[i - 1]);
  return face;
}

Attribute* QORWallThicknessPolyhedralFaceBuilder::CreateAttribute(int iSourceVertex) const {
  void* memory = std::malloc(sizeof(Attribute));
  if (!memory) QORError::Throw(new QORVUXNoMoreMemoryError(sizeof(Attribute)));
  const QORWallThicknessMeasureList& measures = _source.GetVertexAttribute(iSourceVertex)->GetMeasures();
  const QORWallThicknessMeasure& measure = measures.front();
  return new (memory) Attribute{_source.GetQuery(iSourceVertex).direction,
                                measure.thickness,
                                _supports.IsInCorner(measures, _source.GetSag()),
                                measure.wall,
                                measure.way,
                                measure.touch};
}
