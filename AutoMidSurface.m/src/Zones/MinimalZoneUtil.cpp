/*
 * Finds the faces of one wall in the middle that the run has built, and measures the wall's
 * thickness there; apart from that, it groups the faces from which middles are offset.
 * RunMidSurfaceMinimal lets FindFaces collect a record for each matching pair that has faces, sums
 * these up and hands the zone its values. BuildSubPBodiesToOffset needs no zone: it goes through
 * the sides of the input body and joins records that share a face. Both depend on the operator of
 * the context and return an error without it.
 */
#include "Zones/MinimalZoneUtil.h"

#include <algorithm>
#include <map>

#include "Ground/Context.h"
#include "Ground/Run.h"
#include "Persistence/PersistentCellInfra.h"
#include "Topology/Attributes.h"
#include "Walls/FacesGroup.h"

namespace {

/// The faces of the middle tell it place by place: where a wall tapers it is thinnest and thickest at its borders,
/// which samples of its sides miss.
void TakeFromFaces(QORkyvAutoMidSurfaceContext& iContext, QORAutoMidSurfaceSameOffsetFaces& ioFound) {
  // The start values give way to those of the first face. The mean is weighted by area: 10 at a
  // mean of 2 and 30 at a mean of 4 make a volume of 140 over 40, so 3.5.
  double least = QORMathInfinite, most = 0, area = 0, volume = 0;
  for (QORFace* face : ioFound.faces) {
    const auto* const attribute = static_cast<QORMidSurfaceAttr*>(face->GetAttribute(&QORMidSurfaceAttr::_UAID));
    // One face without the attribute ends it before anything is written: the record keeps the
    // values of its wall rather than a mixture.
    if (!attribute) return;
    double low, high, mean;
    attribute->GetThicknesses(low, high, mean);
    QORListPtrQORFace one;
    one.Append(face);
    double size = 0;
    iContext._TopoUtil.ComputeArea(one, size);
    least = std::min(least, low), most = std::max(most, high), area += size, volume += size * mean;
  }
  if (area > 0) ioFound.least = least, ioFound.most = most, ioFound.mean = volume / area;
}

}  // namespace

// 1: a part of the wall has none.
long QORAutoMidSurfaceMinimalZoneUtil::FindFaces(QORAutoMidSurfaceFacesGroup* iWall, SameOffsets& oFaces) const {
  int type;
  bool isWhole = true;
  iWall->ComputeBuildableType(type);
  for (const QORTopMiddle::Wall& wall : _pContext->GetOperator()->GetWalls()) {
    const QORAutoMidSurfacePairing* const pairing = _pContext->GetOperator()->GetPairingOfWall(wall.pair);
    if (!pairing || pairing->_FacesGroup != iWall) continue;
    // Has to stand before the skip below, or a wall without faces would go unnoticed and the
    // result would count as whole.
    isWhole = isWhole && !wall.faces.empty();
    if (wall.faces.empty()) continue;
    QORAutoMidSurfaceSameOffsetFaces& found = oFaces.emplace_back();
    for (QORFace* face : wall.faces) found.faces.Append(face);
    found.least = wall.least, found.most = wall.most, found.mean = wall.mean;
    // For a constant thickness the values of the wall itself are enough.
    if (type != QORAutoMidSurfacePairing::Constant) TakeFromFaces(*_pContext, found);
  }
  // S_OK also comes back when no pair belongs to the group; the caller notices by the area, which
  // is then 0.
  return isWhole ? S_OK : S_FALSE;
}

long QORAutoMidSurfaceMinimalZoneUtil::RunMidSurfaceMinimal(QORAutoMidSurfaceFacesGroup* iWall,
                                                            QORPersistentBody*& oMiddle) {
  QORPersistentBody* const middle =
      _pContext && _pContext->GetOperator() ? _pContext->GetOperator()->GetPersistentResultBody() : nullptr;
  if (!iWall || !middle) return E_INVALIDARG;
  SameOffsets found;
  // Kept until the end, so that S_FALSE for a partial wall reaches the constructor.
  const long code = FindFaces(iWall, found);
  QORListPtrQORFace all;
  double least = QORMathInfinite, most = 0, area = 0, volume = 0;
  for (const QORAutoMidSurfaceSameOffsetFaces& part : found) {
    double size = 0;
    _pContext->_TopoUtil.ComputeArea(part.faces, size);
    area += size, volume += size * part.mean;
    least = std::min(least, part.least), most = std::max(most, part.most);
    all.AppendUnique(part.faces);
  }
  // Catches an empty list of records as well, and keeps the division below from a zero area.
  if (area <= 0) return E_FAIL;
  QORListPtrQORPersistentFace names;
  _pContext->GetPersistentCellInfra().GetListOfPersistentFacesInContainer(all, middle, names);
  double ratio = 0;
  iWall->GetOffsetRatio(ratio);
  // The offset is taken at the thinnest place: a ratio of 0.5 and a least thickness of 2 give 1.
  _pMinimalZone->SetAttrValues(names, least, most, volume / area, ratio * least);
  int side;
  if (_pContext->_Debug.IsDebugOn()) iWall->ComputeSidePreference(0, side);  // for the dump of the wall
  if (_pContext->_Debug.IsDebugMMSActive())
    _pContext->_Debug.CreateDebugBody(
        all, ("MMS#" + std::to_string(_pMinimalZone->GetMinimalZoneNumber()) + "-MidSurfaceMinimal").c_str());
  oMiddle = middle;
  return code;
}

// ------------------------------------------------------------------ from which faces middles are offset

bool QORAutoMidSurfaceSubPBodyToOffset::SharesFacesWith(const QORAutoMidSurfaceSubPBodyToOffset& iOther) const {
  return std::ranges::any_of(faces, [&](QORFace* iFace) { return std::ranges::count(iOther.faces, iFace) > 0; });
}

// Faces are added only if missing, while pairs are added unchecked: the two records must not have
// a pair in common.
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
  // Cleared before the checks, so a failure leaves no records of an earlier call.
  oSubPBodies.clear();
  const QORAutoMidSurfaceRun* const operation = iContext ? iContext->GetOperator() : nullptr;
  if (!operation) return E_FAIL;
  const auto walls = QORWalls::OfStoodUp(operation->GetInputBody());
  for (const QORWallSide& side : walls->GetSides()) {
    // Made anew for each side, so one group can get a record on several sides, and regrouping
    // never joins across sides. The order by number keeps the output in a fixed order.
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
    // The groups so far share no face with each other; a part takes in each one it touches and
    // replaces them. With {a,b} and {c,d} present, {b,c} takes both and leaves the single group
    // {b,c,a,d}. A part without faces stays alone.
    std::erase_if(groups, [&](const QORAutoMidSurfaceSubPBodyToOffset& iGroup) {
      const bool isShared = part.SharesFacesWith(iGroup);
      if (isShared) part.Append(iGroup);
      return isShared;
    });
    groups.push_back(part);
  }
  ioSubPBodies = groups;
}
