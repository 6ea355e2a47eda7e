#include "Meshes/PolyMesh.h"

#include <algorithm>
#include <cstdlib>

#include "Maths/Boxes.h"

QORPolyMeshCalls::Data::Data() {
  // A handle takes a reference of its own; the first one goes back.
  auto* layer = new QORPolyVertexPositionLayer;
  positions = layer;
  layer->Release();
}

// Asking.

long QORPolyMeshCalls::GetPosition(int iVertex, QORMathPoint& oPoint) const {
  return IsVertex(iVertex) ? _data->positions->Get(iVertex, oPoint) : E_FAIL;
}

int QORPolyMeshCalls::CountOnBar(int iA, int iB, int iBut, int& oLast) const {
  int count = 0;
  ForEachAround(iA, [&](int triangle, int k) {
    const int* corners = _data->triangles[triangle - 1].corners;
    if (triangle == iBut || (corners[(k + 1) % 3] != iB && corners[(k + 2) % 3] != iB)) return;
    count++, oLast = triangle;
  });
  return count;
}

bool QORPolyMeshCalls::IsBoundaryBar(int iA, int iB) const {
  int last;
  return IsVertex(iA) && CountOnBar(iA, iB, 0, last) == 1;
}

bool QORPolyMeshCalls::IsBoundaryVertex(int iVertex) const {
  QORRawCollint around;
  GetVerticesAround(iVertex, around);
  return std::any_of(around.begin(), around.end(), [&](int other) { return IsBoundaryBar(iVertex, other); });
}

long QORPolyMeshCalls::GetTriangle(int iTriangle, int oCorners[3], int oNeighbours[3]) const {
  if (!IsTriangle(iTriangle)) return E_FAIL;
  std::copy_n(_data->triangles[iTriangle - 1].corners, 3, oCorners);
  for (int k = 0; oNeighbours && k < 3; k++) {
    int last = 0;
    oNeighbours[k] = CountOnBar(oCorners[k], oCorners[(k + 1) % 3], iTriangle, last) == 1 ? last : 0;
  }
  return S_OK;
}

static void AppendSorted(std::vector<int> iFound, QORRawCollint& ioList) {
  std::sort(iFound.begin(), iFound.end());
  iFound.erase(std::unique(iFound.begin(), iFound.end()), iFound.end());
  for (int number : iFound) ioList.Append(number);
}

long QORPolyMeshCalls::GetTrianglesAround(int iVertex, QORRawCollint& ioTriangles) const {
  if (!IsVertex(iVertex)) return E_FAIL;
  std::vector<int> found;
  ForEachAround(iVertex, [&](int triangle, int) { found.push_back(triangle); });
  AppendSorted(std::move(found), ioTriangles);
  return S_OK;
}

long QORPolyMeshCalls::GetVerticesAround(int iVertex, QORRawCollint& ioVertices) const {
  if (!IsVertex(iVertex)) return E_FAIL;
  std::vector<int> found;
  ForEachAround(iVertex, [&](int triangle, int k) {
    for (int step : {1, 2}) found.push_back(_data->triangles[triangle - 1].corners[(k + step) % 3]);
  });
  AppendSorted(std::move(found), ioVertices);
  return S_OK;
}

long QORPolyMeshCalls::GetTrianglesOnBar(int iA, int iB, QORRawCollint& ioTriangles) const {
  if (!IsVertex(iA) || !IsVertex(iB)) return E_FAIL;
  std::vector<int> found;
  ForEachAround(iA, [&](int triangle, int k) {
    const int* corners = _data->triangles[triangle - 1].corners;
    if (corners[(k + 1) % 3] == iB || corners[(k + 2) % 3] == iB) found.push_back(triangle);
  });
  AppendSorted(std::move(found), ioTriangles);
  return S_OK;
}

long QORPolyMeshCalls::GetBox(QORMathBox& oBox) const {
  oBox = QORMathBox();
  QORMathPoint point;
  for (int v = 1; v <= GetMaxVertex(); v++)
    if (GetPosition(v, point) == S_OK) oBox.AddPoint(point);
  return oBox.IsEmpty() ? E_FAIL : S_OK;
}

template <class Layer>
static Layer* Handed(const QORVar<Layer>& iLayer) {
  Layer* layer = iLayer;
  if (layer) layer->AddRef();
  return layer;
}
QORPolyVertexPositionLayer* QORPolyMeshCalls::GetPositionLayer() const { return Handed(_data->positions); }
QORPolyVertexNormalLayer* QORPolyMeshCalls::GetNormalLayer() const { return Handed(_data->normals); }
QORPolyVertexNormalLayer* QORPolyMeshCalls::CreateNormalLayer() {
  auto* layer = new QORPolyVertexNormalLayer;
  layer->_values.resize(_data->vertices.size());
  _data->normals = layer;
  return layer;
}

// Editing.

void QORPolyMeshCalls::Reserve(int iVertices, int iTriangles) {
  _data->positions->_values.reserve(std::max(iVertices, 0));
  _data->vertices.reserve(std::max(iVertices, 0));
  _data->triangles.reserve(std::max(iTriangles, 0));
}

long QORPolyMeshCalls::AddVertex(const QORMathPoint& iPoint, int& oVertex) {
  _data->positions->_values.push_back(iPoint);
  if (_data->normals) _data->normals->_values.emplace_back();
  _data->vertices.emplace_back();
  _data->nbVertices++, _data->edits++;
  oVertex = GetMaxVertex();
  return S_OK;
}

void QORPolyMeshCalls::Enter(int iTriangle) {
  Triangle& triangle = _data->triangles[iTriangle - 1];
  for (int k = 0; k < 3; k++) {
    int& first = _data->vertices[triangle.corners[k] - 1].first;
    triangle.next[k] = first;
    first = (iTriangle - 1) * 3 + k;
  }
}

void QORPolyMeshCalls::Leave(int iTriangle) {
  const Triangle& triangle = _data->triangles[iTriangle - 1];
  for (int k = 0; k < 3; k++) {
    int* use = &_data->vertices[triangle.corners[k] - 1].first;
    while (*use != (iTriangle - 1) * 3 + k) use = &_data->triangles[*use / 3].next[*use % 3];
    *use = triangle.next[k];
  }
}

long QORPolyMeshCalls::AddTriangle(int iA, int iB, int iC, int& oTriangle) {
  if (!IsVertex(iA) || !IsVertex(iB) || !IsVertex(iC) || iA == iB || iB == iC || iC == iA) return E_FAIL;
  _data->triangles.push_back({{iA, iB, iC}});
  _data->nbTriangles++, _data->edits++;
  oTriangle = GetMaxTriangle();
  Enter(oTriangle);
  return S_OK;
}

long QORPolyMeshCalls::SetPosition(int iVertex, const QORMathPoint& iPoint) {
  return IsVertex(iVertex) ? _data->positions->Set(iVertex, iPoint) : E_FAIL;
}

long QORPolyMeshCalls::SetTriangle(int iTriangle, int iA, int iB, int iC) {
  if (!IsTriangle(iTriangle) || !IsVertex(iA) || !IsVertex(iB) || !IsVertex(iC) || iA == iB || iB == iC || iC == iA)
    return E_FAIL;
  Leave(iTriangle);
  _data->triangles[iTriangle - 1] = {{iA, iB, iC}};
  Enter(iTriangle);
  _data->edits++;
  return S_OK;
}

long QORPolyMeshCalls::RemoveTriangle(int iTriangle) {
  if (!IsTriangle(iTriangle)) return E_FAIL;
  Leave(iTriangle);
  _data->triangles[iTriangle - 1] = {{0, 0, 0}};
  _data->nbTriangles--, _data->edits++;
  return S_OK;
}

long QORPolyMeshCalls::RemoveVertex(int iVertex) {
  QORRawCollint around;
  if (GetTrianglesAround(iVertex, around) != S_OK) return E_FAIL;
  for (int triangle : around) RemoveTriangle(triangle);
  _data->vertices[iVertex - 1].alive = false;
  _data->nbVertices--, _data->edits++;
  return S_OK;
}

long QORPolyMeshCalls::RemoveTriangles(const QORRawCollint& iTriangles, int iOrphansToo) {
  long result = S_OK;
  for (int triangle : iTriangles) {
    int corners[3];
    if (GetTriangle(triangle, corners) != S_OK) {
      result = E_FAIL;
      continue;
    }
    RemoveTriangle(triangle);
    for (int corner : corners)
      if (iOrphansToo && !IsVertexUsed(corner)) RemoveVertex(corner);
  }
  return result;
}

void QORPolyMeshCalls::Clear() {
  _data->positions->_values.clear();
  _data->normals = nullptr;
  _data->vertices.clear(), _data->triangles.clear();
  _data->nbVertices = _data->nbTriangles = 0;
  _data->edits++;
}

long QORPolyMeshCalls::Export(int& oNbVertices, double*& oXyz, int& oNbTriangles, int*& oCorners) const {
  oNbVertices = GetNbVertices(), oNbTriangles = GetNbTriangles();
  oXyz = static_cast<double*>(std::malloc(sizeof(double) * 3 * std::max(oNbVertices, 1)));
  oCorners = static_cast<int*>(std::malloc(sizeof(int) * 3 * std::max(oNbTriangles, 1)));
  if (!oXyz || !oCorners) {
    std::free(oXyz), std::free(oCorners);
    oXyz = nullptr, oCorners = nullptr, oNbVertices = oNbTriangles = 0;
    return E_OUTOFMEMORY;
  }
  std::vector<int> positions(GetMaxVertex() + 1);
  int position = 0;
  for (int v = 1; v <= GetMaxVertex(); v++) {
    if (!IsVertex(v)) continue;
    std::copy_n(_data->positions->_values[v - 1].GetCoords(), 3, oXyz + 3 * position);
    positions[v] = position++;
  }
  int* corner = oCorners;
  for (const Triangle& triangle : _data->triangles)
    for (int v : triangle.corners)
      if (v) *corner++ = positions[v];
  return S_OK;
}

long QORPolyMeshCalls::Import(int iNbVertices, const double* iXyz, int iNbTriangles, const int* iCorners) {
  if (iNbVertices < 0 || iNbTriangles < 0 || (iNbVertices && !iXyz) || (iNbTriangles && !iCorners)) return E_FAIL;
  if (std::any_of(iCorners, iCorners + 3 * iNbTriangles, [&](int i) { return i < 0 || i >= iNbVertices; }))
    return E_FAIL;
  int before = GetMaxVertex(), number;
  Reserve(before + iNbVertices, GetMaxTriangle() + iNbTriangles);
  for (int i = 0; i < iNbVertices; i++) AddVertex({iXyz[3 * i], iXyz[3 * i + 1], iXyz[3 * i + 2]}, number);
  long result = S_OK;
  for (int i = 0; i < iNbTriangles; i++) {
    const int* corners = iCorners + 3 * i;
    if (AddTriangle(before + corners[0] + 1, before + corners[1] + 1, before + corners[2] + 1, number) != S_OK)
      result = E_FAIL;
  }
  return result;
}

// Around the mesh.

QORIPolyMeshIterator::QORIPolyMeshIterator(const QORIPolyMesh* iMesh, bool iTriangles)
    : _mesh(const_cast<QORIPolyMesh*>(iMesh)), _triangles(iTriangles) {}

bool QORIPolyMeshIterator::Next(int& oNumber) {
  const int most = _triangles ? _mesh->GetMaxTriangle() : _mesh->GetMaxVertex();
  while (_last < most) {
    _last++;
    if (_triangles ? !_mesh->IsTriangle(_last) : !_mesh->IsVertex(_last)) continue;
    oNumber = _last;
    return true;
  }
  return false;
}

QORIPolyMesh* QORPolyMeshImpl::New(int, int, int) { return new QORIPolyMesh; }

void QORIPolyFactory::RemoveMesh(QORIPolyMesh* iMesh) {
  if (iMesh) iMesh->Release();
}

QORIPolyFactory* QORPolyFactoryRetriever::GetPolyFactory() {
  static QORIPolyFactory factory;
  factory.AddRef();
  return &factory;
}

long QORPolyMeshCopier::Copy(const QORIPolyMesh* iFrom, QORIPolyMesh* ioTo, QORRawCollint* oNewNumbers) {
  QORPolyMeshCopyOper copy(iFrom, ioTo);
  if (copy.Run() != S_OK) return E_FAIL;
  for (int v = 1; oNewNumbers && v <= iFrom->GetMaxVertex(); v++) {
    if (v == 1) oNewNumbers->Size(0);
    oNewNumbers->Append(copy.GetNewVertex(v));
  }
  return S_OK;
}

/// A handle takes a reference of its own; the one that came with the object goes back.
template <class Object>
static QORVar<Object> Owned(Object* iObject) {
  const QORVar<Object> handle(iObject);
  if (iObject) iObject->Release();
  return handle;
}

QORPolyMeshCopyOper::QORPolyMeshCopyOper(const QORIPolyMesh* iFrom, QORIPolyMesh* ioTo) : _from(iFrom), _to(ioTo) {}

long QORPolyMeshCopyOper::Run() {
  if (!_from || !_to || _from == _to) return E_FAIL;
  _newVertices.Size(0), _oldTriangles.Size(0);
  _before = _to->GetMaxTriangle();
  _to->Reserve(_to->GetMaxVertex() + _from->GetNbVertices(), _before + _from->GetNbTriangles());
  for (int v = 1; v <= _from->GetMaxVertex(); v++) {
    QORMathPoint point;
    int number = 0;
    if (_from->GetPosition(v, point) == S_OK) _to->AddVertex(point, number);
    _newVertices.Append(number);
  }
  if (const QORVar<QORPolyVertexNormalLayer> normals = Owned(_from->GetNormalLayer())) {
    QORVar<QORPolyVertexNormalLayer> copies = Owned(_to->GetNormalLayer());
    if (!copies) copies = Owned(_to->CreateNormalLayer());
    QORMathVector normal;
    for (int v = 1; v <= _newVertices.Size(); v++)
      if (_newVertices[v] && normals->Get(v, normal) == S_OK) copies->Set(_newVertices[v], normal);
  }
  for (int t = 1, corners[3], number; t <= _from->GetMaxTriangle(); t++) {
    if (_from->GetTriangle(t, corners) != S_OK) continue;
    _to->AddTriangle(_newVertices[corners[0]], _newVertices[corners[1]], _newVertices[corners[2]], number);
    _oldTriangles.Append(t);
  }
  return S_OK;
}

int QORPolyMeshCopyOper::GetNewVertex(int iOld) const {
  return iOld > 0 && iOld <= _newVertices.Size() ? _newVertices[iOld] : 0;
}
int QORPolyMeshCopyOper::GetOldTriangle(int iNew) const {
  return iNew > _before && iNew - _before <= _oldTriangles.Size() ? _oldTriangles[iNew - _before] : 0;
}

bool QORPolyBars::Insert(int iA, int iB) {
  auto [a, b] = std::minmax(iA, iB);
  if (!_known.insert(static_cast<unsigned long long>(a) << 32 | static_cast<unsigned>(b)).second) return false;
  _bars.push_back({a, b});
  return true;
}

void QORPolyBars::Get(int iRank, int& oA, int& oB) const {
  if (iRank < 1 || iRank > GetSize()) QORRaiseBadPosition(__LINE__);
  std::tie(oA, oB) = _bars[iRank - 1];
}

long QORPolyBarsExtractor::Run() {
  if (!_mesh) return E_FAIL;
  _bars = QORPolyBars();
  for (int t = 1, corners[3]; t <= _mesh->GetMaxTriangle(); t++)
    for (int k = 0; k < 3 && _mesh->GetTriangle(t, corners) == S_OK; k++)
      _bars.Insert(corners[k], corners[(k + 1) % 3]);
  return S_OK;
}

long QORPolyMeshObjWriter::Write(const QORIPolyMesh* iMesh) const {
  if (!iMesh) return E_FAIL;
  int nv, nt, *corners;
  double* xyz;
  if (long failed = iMesh->Export(nv, xyz, nt, corners)) return failed;
  FILE* file = std::fopen(_path.c_str(), "w");
  for (int i = 0; file && i < nv; i++)
    std::fprintf(file, "v %.16g %.16g %.16g\n", xyz[3 * i], xyz[3 * i + 1], xyz[3 * i + 2]);
  for (int i = 0; file && i < nt; i++)
    std::fprintf(file, "f %d %d %d\n", corners[3 * i] + 1, corners[3 * i + 1] + 1, corners[3 * i + 2] + 1);
  std::free(xyz), std::free(corners);
  if (!file) return E_FAIL;
  bool written = !std::ferror(file);
  return std::fclose(file) == 0 && written ? S_OK : E_FAIL;
}
