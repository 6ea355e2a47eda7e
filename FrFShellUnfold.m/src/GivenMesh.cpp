// The mesh of a shell as the caller's own mesher makes it.
#include <algorithm>
#include <vector>

#include "Base/Trace.h"
#include "Geometry/Curves.h"
#include "Geometry/Factory.h"
#include "Geometry/Surfaces.h"
#include "UnfoldMesh.h"

namespace {

QORListPtrQORCell CellsAround(QORCell* iCell, QORBody* iBody) {
  QORListPtrQORCell cells;
  iCell->GetBoundedCells(iBody, cells);
  return cells;
}

}  // namespace

/// As a tessellation does it: a vertex of the body, each edge around it with its faces, or an edge with its faces, or
/// the face. False when the place on the cell is another one.
bool UnfoldMesh::Describe(int iVertex, QORCell* iCell, double iFirst, double iSecond, QORBody* iBody) {
  std::vector<QORCldAttribute*> chain;
  std::vector<QORCell*> told;
  QORMathPoint place, own;
  polygon->GetPosition(iVertex, own);
  auto addFace = [&](QORCell* face, const QORSurParam& at) {
    if (std::count(told.begin(), told.end(), face)) return;
    told.push_back(face);
    chain.push_back(new QORTessCldTessVertexInfoFaceAll(face->CastToFace(), at.GetU(), at.GetV()));
  };
  if (iCell->GetDimension() == 0) {
    QORVertex* const vertex = iCell->CastToVertex();
    vertex->GetMathPoint(place);
    chain.push_back(new QORTessCldTessVertexInfo(vertex));
    for (QORCell* cell : CellsAround(vertex, iBody)) {
      QORCrvParam parameter;
      vertex->GetParamOnEdge(cell->CastToEdge(), parameter);
      chain.push_back(new QORTessCldTessVertexInfoEdgeAll(cell->CastToEdge(), parameter.GetParam()));
      for (QORCell* face : CellsAround(cell, iBody)) {
        QORSurParam at;
        if (vertex->GetParamOnFace(face->CastToFace(), at) == 0) addFace(face, at);
      }
    }
  } else if (iCell->GetDimension() == 1) {
    QOREdge* const edge = iCell->CastToEdge();
    const QORCrvParam parameter = edge->GetCurve()->CreateParam(iFirst);
    edge->GetCurve()->EvalPoint(parameter, place);
    chain.push_back(new QORTessCldTessVertexInfoEdgeAll(edge, iFirst));
    for (QORCell* face : CellsAround(edge, iBody)) {
      QORPCurve* const onFace = edge->GetPCurve(face->CastToFace());
      QORCrvParam there;
      QORSurParam at;
      if (onFace && edge->ConvertParam(parameter, onFace, there) == 0 && onFace->EvalUV(there, at)) addFace(face, at);
    }
  } else {
    QORSurface* const surface = iCell->CastToFace()->GetSurface();
    const QORSurParam at = surface->CreateParam(iFirst, iSecond);
    surface->EvalPoint(at, place);
    addFace(iCell, at);
  }
  for (size_t i = 1; i < chain.size(); i++) chain[i - 1]->SetNext(chain[i]);
  polygon->SetVertexAttribute(iVertex, chain[0]);
  const double off = own.DistanceTo(place);
  if (off <= iBody->GetFactory()->GetResolution()) return true;
  QORVUXOutput::GetOut() << "X7Q_Err: UV point deviation : " << off << "\n";
  return false;
}

UnfoldMesh::UnfoldMesh(QORBody* iBody, const QORTopData& iData, QORMeshingFunction iMesher)
    : polygon(QORGeoFactoryProtected::GetFactoryProtectedInterface(iBody->GetFactory())->CreateCldPolygon()) {
  QORIPolyMesh* made = nullptr;
  QORListPtrQORFace faces;
  QORListPtrQORCell cells;
  QORRawColldouble first, second;
  iMesher(iBody->GetFactory(), iData, iBody, made, faces, cells, first, second);
  const QORVar<QORIPolyMesh> mesh = made;
  if (!made) return;
  made->Release();  // the handle keeps it
  const int count = made->GetMaxVertex();
  if (made->GetNbVertices() < 3 || made->GetNbTriangles() < 1 || cells.Size() < count || first.Size() < count ||
      second.Size() < count || faces.Size() < made->GetMaxTriangle())
    return;
  std::vector<int> numbers(size_t(count) + 1, 0);
  for (int v = 1; v <= count; v++) {
    if (!made->IsVertex(v)) continue;
    QORMathPoint point;
    made->GetPosition(v, point);
    polygon->AddVertex(point, numbers[size_t(v)]);
    if (!cells[v] || !cells[v]->IsIn(iBody) || !Describe(numbers[size_t(v)], cells[v], first[v], second[v], iBody))
      return;
  }
  for (int t = 1; t <= made->GetMaxTriangle(); t++) {
    if (!made->IsTriangle(t)) continue;
    int corners[3], triangle;
    made->GetTriangle(t, corners);
    polygon->AddTriangle(numbers[size_t(corners[0])], numbers[size_t(corners[1])], numbers[size_t(corners[2])],
                         triangle);
    if (!faces[t]) {
      QORVUXOutput::GetOut() << "X7Q_Err: No face set in attribute on GQM mesh triangle\n";
      return;
    }
    polygon->SetTriangleAttribute(triangle, new QORTessCldTessTriangleInfo(faces[t]));
  }
  Read();
}
