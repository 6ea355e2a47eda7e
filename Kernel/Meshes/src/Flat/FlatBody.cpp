// Whole meshes and bodies laid flat.
#include <algorithm>
#include <cstdlib>

#include "Maths/Boxes.h"
#include "Meshes/Flattening.h"
#include "Meshes/Tessellation.h"

QORVar<QORPolyMeshMappingFunction> QORMapToPlane(const QORIPolyMesh& iMesh, bool iHolesOpen) {
  int nbVertices, nbTriangles, *corners;
  double* xyz;
  if (iMesh.Export(nbVertices, xyz, nbTriangles, corners) != S_OK) return nullptr;
  const QORVar<QORIPolyMesh> folded = QORPolyMeshImpl::New(), flat = QORPolyMeshImpl::New();
  folded->Release(), flat->Release();  // the handles keep them
  folded->Import(nbVertices, xyz, nbTriangles, corners), flat->Import(nbVertices, xyz, nbTriangles, corners);
  QORParamOperator flattening(corners, nullptr, xyz, nbTriangles, nbVertices);
  flattening.AcceptInternalBoundarie(iHolesOpen);
  const bool done = flattening.Run() == 0;
  for (int v = 0; done && v < nbVertices; v++) {
    double x, y;
    flattening.GetUVforVertex(v, x, y);
    flat->SetPosition(v + 1, {x, y, 0});
  }
  std::free(xyz), std::free(corners);
  if (!done) return nullptr;
  const QORVar<QORPolyMeshMappingFunction> map = new QORPolyMeshMappingFunction(folded, flat);
  map->Release();
  return map;
}

int QORIPGMAdvParamOperator::SetUVBoxLowerCorner(const double iCorner[2]) {
  std::copy_n(iCorner, 2, _corner);
  return 0;
}
int QORIPGMAdvParamOperator::SetUVBoxMaxLength(double iLength) {
  _length = iLength;
  return 0;
}

int QORIPGMAdvParamOperator::Run() {
  _map = nullptr;
  const QORVar<QORIPolyMesh> mesh = QORPolyMeshImpl::New();
  mesh->Release();
  const QORTessSettings settings(_tolerance, 0, QORPI / 8, 0, 0, 0, "");
  if (const long code = QORTessPolyMeshTessellator().Compute(_body, settings, mesh, nullptr, ""); code > 1)
    return int(code);
  const QORVar<QORPolyMeshMappingFunction> map = QORMapToPlane(*mesh);
  if (!map) return 1;
  QORIPolyMesh& flat = *map->GetMesh1();
  QORMathBox box;
  flat.GetBox(box);
  double x, y, z;
  box.GetSides(x, y, z);
  const double scale = _length > 0 ? _length / std::max(x, y) : 1;
  for (int v = 1; v <= flat.GetMaxVertex(); v++) {
    QORMathPoint point;
    flat.GetPosition(v, point);
    const QORMathVector way = (point - box.GetLow()) * scale;
    flat.SetPosition(v, {_corner[0] + way[0], _corner[1] + way[1], 0});
  }
  _map = map;
  return 0;
}

QORIPGMAdvParamOperator* QORPGMCreateAdvParamOperator(QORGeoFactory* iFactory, const QORTopData&, QORBody* iBody) {
  return iFactory && iBody ? new QORIPGMAdvParamOperator(iBody) : nullptr;
}
