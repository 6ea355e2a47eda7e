#include "AutoMidSurface/MinimalZoneUtil.h"

#include <algorithm>
#include <map>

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
        all, ("MMS#" + std::to_string(_pMinimalZone->GetMinimalZoneNumber()) + "-MidSurfaceMinimal").c_str());
  oMiddle = middle;
  return isWhole ? S_OK : S_FALSE;
}

// ------------------------------------------------------------------ from which faces middles are offset

bool QORAutoMidSurfaceSubPBodyToOffset::SharesFacesWith(const QORAutoMidSurfaceSubPBodyToOffset& iOther) const {
  return std::ranges::any_of(faces, [&](QORFace* iFace) { return std::ranges::count(iOther.faces, iFace) > 0; });
}

void QORAutoMidSurfaceSubPBodyToOffset::Append(const QORAutoMidSurfaceSubPBodyToOffset& iOther) {
  pairs.insert(pairs.end(), iOther.pairs.begin(), iOther.pairs.end());
  for (QORFace* face : iOther.faces)
    if (!std::ranges::count(faces, face)) faces.push_back(face);
}

namespace {

/// The faces of a pair that lie on a side.
QORAutoMidSurfaceSubPBodyToOffset CreateSubPBodyForOffset(const QORWalls& iWalls, const QORWallSide& iSide, int iPair) {
  QORAutoMidSurfaceSubPBodyToOffset own;
  own.pairs.push_back(iPair);
  for (QORFace* face : iWalls.GetPairs()[iPair].faces)
    if (std::ranges::count(iSide.faces, face)) own.faces.push_back(face);
  return own;
}

}  // namespace

long QORAutoMidSurfaceMinimalZoneUtil::BuildSubPBodiesToOffset(QORkyvAutoMidSurfaceContext* iContext,
                                                               SubPBodies& oSubPBodies) {
  oSubPBodies.clear();
  const QORAutoMidSurfaceOpeImpl* const operation = iContext ? iContext->GetOperator() : nullptr;
  if (!operation) return E_FAIL;
  const auto walls = QORWalls::Of(operation->GetInputBody());
  for (const QORWallSide& side : walls->GetSides()) {
    std::map<int, QORAutoMidSurfaceSubPBodyToOffset> ofWall;  // by the number of its group
    for (const int pair : side.pairs) {
      const QORAutoMidSurfacePairing* const pairing = operation->GetPairingOfWall(pair);
      if (!pairing || !pairing->_FacesGroup) continue;
      ofWall[pairing->_FacesGroup->GetNumber()].Append(CreateSubPBodyForOffset(*walls, side, pair));
    }
    SubPBodies parts;
    for (const auto& [group, part] : ofWall) parts.push_back(part);
    RegroupConnectedSubBodies(parts);
    oSubPBodies.insert(oSubPBodies.end(), parts.begin(), parts.end());
  }
  return S_OK;
}

void QORAutoMidSurfaceMinimalZoneUtil::RegroupConnectedSubBodies(SubPBodies& ioSubPBodies) {
  SubPBodies groups;
  for (QORAutoMidSurfaceSubPBodyToOffset& part : ioSubPBodies) {
    std::erase_if(groups, [&](const QORAutoMidSurfaceSubPBodyToOffset& iGroup) {
      const bool isShared = part.SharesFacesWith(iGroup);
      if (isShared) part.Append(iGroup);
      return isShared;
    });
    groups.push_back(part);
  }
  ioSubPBodies = groups;
}
