#include "AutoMidSurface/MinimalZoneUtil.h"

#include <algorithm>

#include "AutoMidSurface/FacesGroup.h"
#include "AutoMidSurface/Operation.h"
#include "Persistence/PersistentCellInfra.h"
#include "Topology/ShapeUtilities.h"

namespace {

const QORPlane* PlaneOf(QORFace* iFace) {
  const QORSurface* const surface = iFace ? iFace->GetSurface() : nullptr;
  return surface ? dynamic_cast<const QORPlane*>(surface) : nullptr;
}

// Between flat sides the thickness is least and most at corners, which samples inside the faces miss.
void MeasureAtCorners(const QORAutoMidSurfacePairing& iPairing, const QORListPtrQORFace& iMiddle, double& ioLeast,
                      double& ioMost) {
  const QORPlane *const one = PlaneOf(iPairing._Face1), *const other = PlaneOf(iPairing._Face2);
  if (!one || !other) return;
  QORMathPlane sides[2];
  one->GetPlane(sides[0]), other->GetPlane(sides[1]);
  QORListPtrQORVertex corners;
  QORGMLumoShapeUtilities::GetVerticesFromFaces(iMiddle, corners);
  for (QORVertex* corner : corners) {
    QORMathPoint point;
    if (FAILED(corner->GetMathPoint(point))) continue;
    const double thickness = sides[0].DistanceTo(point) + sides[1].DistanceTo(point);
    ioLeast = std::min(ioLeast, thickness), ioMost = std::max(ioMost, thickness);
  }
}

}  // namespace

long QORAutoMidSurfaceMinimalZoneUtil::RunMidSurfaceMinimal(QORAutoMidSurfaceFacesGroup* iWall,
                                                            QORPersistentBody*& oMiddle) {
  const QORAutoMidSurfaceOpeImpl* const operation = _pContext ? _pContext->GetOperator() : nullptr;
  QORPersistentBody* const middle = operation ? operation->GetPersistentResultBody() : nullptr;
  if (!iWall || !middle) return E_INVALIDARG;
  QORListPtrQORFace all;
  bool isWhole = true;
  int type, side;
  iWall->ComputeBuildableType(type);
  for (const QORTopMiddle::Wall& wall : operation->GetWalls()) {
    const QORAutoMidSurfacePairing* const pairing = operation->GetPairingOfWall(wall.pair);
    if (!pairing || pairing->_FacesGroup != iWall) continue;
    isWhole = isWhole && !wall.faces.empty();
    if (wall.faces.empty()) continue;
    QORListPtrQORFace faces;
    QORListPtrQORPersistentFace names;
    for (QORFace* face : wall.faces) faces.Append(face);
    _pContext->GetPersistentCellInfra().GetListOfPersistentFacesInContainer(faces, middle, names);
    double least = wall.least, most = wall.most;
    if (type != QORAutoMidSurfacePairing::Constant) MeasureAtCorners(*pairing, faces, least, most);
    _pMinimalZone->AddAttrValues(names, least, most, wall.mean, wall.mean / 2);
    all.AppendUnique(faces);
  }
  if (!all.Size()) return E_FAIL;
  if (_pContext->_Debug.IsDebugOn()) iWall->ComputeSidePreference(0, side);  // for the dump of the wall
  if (_pContext->_Debug.IsDebugMMSActive())
    _pContext->_Debug.CreateDebugBody(
        all, ("MidSurfaceMinimal#" + std::to_string(_pMinimalZone->GetMinimalZoneNumber())).c_str());
  oMiddle = middle;
  return isWhole ? S_OK : S_FALSE;
}
