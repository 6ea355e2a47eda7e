/*
 * Tessellates a body once and hands out the result cell by cell. TessResult holds the mesh with a
 * layer that tells on which faces, edges and vertices of the body each mesh vertex lies.
 * TessBodyMeshData numbers the cells and sorts vertices, edge points and triangles under these
 * numbers. The meshes it creates for single cells refer back to the shared result and evaluate
 * positions, tangents and normals only when asked.
 */
#include "TessMeshes.h"

#include <algorithm>

#include "Geometry/Factory.h"
#include "Geometry/Surfaces.h"
#include "Meshes/Tessellation.h"
#include "Topology/Queries.h"

namespace {

/// Its normals there are turned when it is negative.
short OrientationInShell(QORBody* iBody, QORFace* iFace) {
  // The value 2 stands when no shell is found; as it is positive, normals are then not turned.
  short orientation = 2;
  return QORTopTools::GetShell(iBody, iFace, &orientation) ? orientation : 2;
}

// A missing vertex attribute gives null like a face that is not met, so callers need not check it
// first.
const QORTessPolyMeshVertexUV* FindPlace(const QORTessPolyMeshVertexAttribute* iVertex, const QORFace* iFace) {
  for (int i = 1; iVertex && i <= iVertex->GetNbFaces(); i++)
    if (const QORTessPolyMeshVertexUV* place = iVertex->GetFace(i); place->face == iFace) return place;
  return nullptr;
}

}  // namespace

// The mesh of the body.

TessResult::TessResult(QORBody* iBody, QORSoftwareConfiguration* iConfiguration)
    : _body(iBody),
      _mesh(QORTake(QORPolyMeshImpl::New(1, 1, 1))),
      _layer(std::make_unique<QORTessPolyMeshVertexAttributeLayer>()) {
  const QORGeoFactory* const factory = iBody ? iBody->GetFactory() : nullptr;
  // Without a body or factory the mesh stays empty, and the object can still be asked.
  if (!factory) return;
  const QORTessSettings settings(100 * factory->GetResolution(), QORMathInfinite, QORPI / 4, 0, 2, 3, "Halvo");
  QORTessPolyMeshTessellator tessellator;
  if (tessellator.Compute(iBody, settings, 21, _mesh, _layer.get(), iConfiguration, "Halvo") > 1) return;
  _mesh->Complete();
}

// Defined here, where the type of the layer is complete, as its unique_ptr needs for the deletion.
TessResult::~TessResult() = default;

QORMathPoint TessResult::GetPosition(int iVertex) const {
  QORMathPoint point;
  _mesh->GetPosition(iVertex, point);
  return point;
}

// Fails when the vertex does not lie on the face or the surface has no normal there; oNormal is
// then left alone, and the caller chooses a substitute.
long TessResult::GetNormal(int iVertex, QORFace* iFace, short iOrientation, QORMathDirection& oNormal) const {
  const QORTessPolyMeshVertexUV* const place = FindPlace(_layer->Get(iVertex), iFace);
  QORMathVector normal;
  if (!place || place->EvalNormal(normal, iOrientation < 0) != S_OK) return E_FAIL;
  return oNormal = QORMathDirection(normal), S_OK;
}

// Cells.

long TessVertexMesh::GetPoint(int iRank, PointOnVertex& oPoint) const {
  const int vertex = _vertices[iRank];
  QORListPtrQORMathDirection tangents, normals;
  QORMathDirection tangent, normal;
  QORTessPolyMeshVertexAttribute* const attribute = _result->GetLayer().Get(vertex);
  // Only the first edge and the first face are used. A vertex without an edge gets neither tangent
  // nor normal.
  if (const QORTessPolyMeshVertexEdge* place = attribute->GetEdge(1)) {
    QORMathVector along;
    if (place->edge->EvalTangent(QORCrvParam(place->w, place->edge->GetCurve()), along) >= 0) {
      tangent = along;
      tangents.Append(&tangent);
    }
    if (const QORTessPolyMeshVertexUV* onFace = attribute->GetFace(1)) {
      const short orientation = OrientationInShell(_result->GetBody(), onFace->face);
      if (_result->GetNormal(vertex, onFace->face, orientation, normal) == S_OK) normals.Append(&normal);
    }
  }
  return oPoint = PointOnVertex(_result->GetPosition(vertex), tangents, normals), S_OK;
}

TessEdgeMesh::TessEdgeMesh(QOREdge* iEdge, TessResult* iResult, const std::vector<TessPointOnEdge>& iPoints)
    : _edge(iEdge), _result(iResult), _points(iPoints) {
  TopologicalBasic::GetBnddFaces(iEdge, iResult->GetBody(), _faces);
  // The orientations count from 0 and the faces from 1, so orientation i belongs to face i + 1.
  for (QORFace* face : _faces) _orientations.push_back(OrientationInShell(iResult->GetBody(), face));
}

QORMathDirection TessEdgeMesh::GetTangent(const TessPointOnEdge& iPoint) const {
  QORMathVector tangent;
  _edge->EvalTangent(QORCrvParam(iPoint.param, _edge->GetCurve()), tangent);
  return tangent;
}

long TessEdgeMesh::GetPoint(int iRank, PointOnEdge& oPoint) const {
  const TessPointOnEdge& point = _points[iRank - 1];
  return oPoint = PointOnEdge(_result->GetPosition(point.vertex), GetTangent(point), nullptr, nullptr), S_OK;
}

// Bar n joins points n and n + 1, so there is one bar less than points. An edge that does not lie
// between exactly two faces has no bars.
long TessEdgeMesh::GetBar(int iRank, PointOnEdge& oStart, PointOnEdge& oEnd) const {
  if (_faces.Size() != 2) return E_FAIL;
  auto evaluate = [this](const TessPointOnEdge& point) {
    QORMathDirection normals[2];
    // A side whose normal can't be evaluated is passed on as null, without failing the bar.
    const QORMathDirection* found[2] = {nullptr, nullptr};
    for (int i = 0; i < 2; i++)
      if (_result->GetNormal(point.vertex, _faces[i + 1], _orientations[i], normals[i]) == S_OK) found[i] = &normals[i];
    return PointOnEdge(_result->GetPosition(point.vertex), GetTangent(point), found[0], found[1]);
  };
  oStart = evaluate(_points[iRank - 1]), oEnd = evaluate(_points[iRank]);
  return S_OK;
}

TessFaceMesh::TessFaceMesh(QORFace* iFace, TessResult* iResult, const QORRawCollint& iVertices,
                           const QORRawCollint& iTriangles)
    : _face(iFace),
      _orientation(OrientationInShell(iResult->GetBody(), iFace)),
      _result(iResult),
      _vertices(iVertices),
      _triangles(iTriangles) {}

long TessFaceMesh::GetTriangle(int iRank, PointOnFace& oFirst, PointOnFace& oSecond, PointOnFace& oThird) const {
  int corners[3];
  if (_result->GetMesh().GetTriangle(_triangles[iRank], corners) != S_OK) return E_FAIL;
  QORMathPoint points[3];
  for (int i = 0; i < 3; i++) points[i] = _result->GetPosition(corners[i]);
  // At a pole a surface has no normal; there that of the triangle serves, which looks out of the matter.
  const QORMathDirection flat((points[2] - points[0]) ^ (points[1] - points[0]));
  PointOnFace* const places[3] = {&oFirst, &oSecond, &oThird};
  for (int i = 0; i < 3; i++) {
    QORMathDirection normal;
    // Decided for each corner, so the other two keep the normals of the surface.
    if (_result->GetNormal(corners[i], _face, _orientation, normal) != S_OK) normal = flat;
    *places[i] = PointOnFace(points[i], normal);
  }
  return S_OK;
}

// Sorted by cells.

TessBodyMeshData::TessBodyMeshData(QORBody* iBody, QORSoftwareConfiguration* iConfiguration)
    : _tessellation(QORTake(new TessResult(iBody, iConfiguration))) {
  // Faces come first, so their numbers are the lowest and the triangle table can end with them. A
  // box has faces 1 to 6, edges 7 to 18 and vertices 19 to 26; the triangle table gets 7 places,
  // the others 27. Place 0 takes what belongs to an unknown cell and is not handed out.
  for (int dimension : {2, 1, 0}) {
    QORListPtrQORCell cells;
    iBody->GetCells(dimension, cells);
    for (QORCell* cell : cells) _index.Insert(cell, _index.Size() + 1);
    if (dimension == 2) _faceTriangles.resize(_index.Size() + 1);
  }
  _cellVertices.resize(_index.Size() + 1), _edgePoints.resize(_index.Size() + 1);

  const QORIPolyMesh& mesh = _tessellation->GetMesh();
  for (int vertex = 1; vertex <= mesh.GetMaxVertex(); vertex++) {
    QORTessPolyMeshVertexAttribute* const attribute = _tessellation->GetLayer().Get(vertex);
    if (!attribute) continue;
    auto add = [&](const QORCell* cell) {
      QORRawCollint& vertices = _cellVertices[_index.Locate(cell)];
      // Vertices arrive in ascending order, so comparing with the last one is enough to keep out a
      // vertex that lies on the same face twice, as on a seam.
      if (!vertices.Size() || vertices[vertices.Size()] != vertex) vertices.Append(vertex);
    };
    for (int i = 1; i <= attribute->GetNbFaces(); i++) add(attribute->GetFace(i)->face);
    for (int i = 1; i <= attribute->GetNbEdges(); i++) {
      const QORTessPolyMeshVertexEdge* const place = attribute->GetEdge(i);
      // Not checked for repeats: on a closed edge one vertex may stand at both ends of the
      // parameter range.
      _edgePoints[_index.Locate(place->edge)].push_back({place->w, vertex});
    }
    if (attribute->GetVertex()) add(attribute->GetVertex());
  }
  // GetBar joins neighbours in this list, so it must follow the parameter along the edge; the
  // vertex number only settles ties.
  for (std::vector<TessPointOnEdge>& points : _edgePoints)
    std::sort(points.begin(), points.end(), [](const TessPointOnEdge& a, const TessPointOnEdge& b) {
      return std::pair(a.param, a.vertex) < std::pair(b.param, b.vertex);
    });
  // Triangles for which no face is found are left out of the lists.
  for (int triangle = 1; triangle <= mesh.GetMaxTriangle(); triangle++)
    if (const QORFace* face = FindFace(triangle)) _faceTriangles[_index.Locate(face)].Append(triangle);
}

/// All corners of a triangle lie on its face, but they may lie on a neighbour as well: the triangles of a round cap end
/// on the cylinder. The face that comes closest to the middle is the right one.
QORFace* TessBodyMeshData::FindFace(int iTriangle) const {
  int corners[3];
  if (_tessellation->GetMesh().GetTriangle(iTriangle, corners) != S_OK) return nullptr;
  const QORTessPolyMeshVertexAttribute* attributes[3];
  QORMathVector middle;
  for (int i = 0; i < 3; i++) {
    attributes[i] = _tessellation->GetLayer().Get(corners[i]);
    middle += (_tessellation->GetPosition(corners[i]) - QORMathPoint()) / 3;
  }
  if (!attributes[0]) return nullptr;
  QORFace* nearest = nullptr;
  double least = QORMathInfinite;
  // Only faces that the first corner lies on can hold the whole triangle, so the others are looked
  // up among these.
  for (int i = 1; i <= attributes[0]->GetNbFaces(); i++) {
    const QORTessPolyMeshVertexUV* const places[3] = {attributes[0]->GetFace(i),
                                                      FindPlace(attributes[1], attributes[0]->GetFace(i)->face),
                                                      FindPlace(attributes[2], attributes[0]->GetFace(i)->face)};
    if (!places[1] || !places[2] || places[0]->face == nearest) continue;
    QORTessPolyMeshVertexUV inside(places[0]->face, 0, 0);
    // The mean of the three parameter pairs is a point on the candidate itself. For a cap triangle
    // with its corners on the rim, it falls on the middle for the cap, but out on the wall for the
    // cylinder.
    for (const QORTessPolyMeshVertexUV* place : places) inside.u += place->u / 3, inside.v += place->v / 3;
    QORMathPoint point;
    const bool known = inside.EvalPoint(point) == S_OK;
    // A face that can't be evaluated gets half of infinity: it loses to any measured one, yet is
    // still taken when there is no other.
    const double distance = known ? point.DistanceTo(QORMathPoint() + middle) : QORMathInfinite / 2;
    if (distance < least) least = distance, nearest = inside.face;
  }
  return nearest;
}

// Gives null for an unknown vertex and for one that no mesh vertex lies on, so GetPoint has at
// least one to work with. The caller takes over the new object.
TessVertexMesh* TessBodyMeshData::CreateVertexMesh(QORVertex* iVertex) const {
  const int index = _index.Locate(iVertex);
  if (!index || !_cellVertices[index].Size()) return nullptr;
  return new TessVertexMesh(_tessellation, _cellVertices[index]);
}

// Only an unknown edge gives null; a known one without points gets a mesh that is empty.
TessEdgeMesh* TessBodyMeshData::CreateEdgeMesh(QOREdge* iEdge) const {
  const int index = _index.Locate(iEdge);
  return index ? new TessEdgeMesh(iEdge, _tessellation, _edgePoints[index]) : nullptr;
}

TessFaceMesh* TessBodyMeshData::CreateFaceMesh(QORFace* iFace) const {
  const int index = _index.Locate(iFace);
  if (!index) return nullptr;
  return new TessFaceMesh(iFace, _tessellation, _cellVertices[index], _faceTriangles[index]);
}
