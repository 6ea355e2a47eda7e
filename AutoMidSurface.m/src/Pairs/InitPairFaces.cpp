// Which faces of the part face each other across a wall.
#include <cmath>

#include "AutoMidSurface/Operation.h"
#include "AutoMidSurface/Pairing.h"
#include "Geometry/Factory.h"
#include "Operators/WallAnalysis.h"
#include "QORAutoMidSurfaceMessages.h"

namespace {

// Measures how thick the part is and turns the walls in _WallsOfPart into pairings of faces.
// ComputeThickness comes before InitPairFaces, which uses its thickness limit and lateral faces.
// For each wall that is accepted, CreatePairing picks the sort of pairing by the wall's kind and
// copies over how far each side is seen. The pairings land in _Pairings, and _PairingOfWall leads
// from a wall's index back to its own.
QORAutoMidSurfacePairing* CreatePairing(QORkyvAutoMidSurfaceContext* iContext, const QORWallPair& iWall) {
  QORFace *const one = iWall.faces[0], *const other = iWall.faces[1];
  const double least = iWall.least, most = iWall.most, mean = iWall.mean;
  QORAutoMidSurfacePairing* const pairing =
      iWall.kind == QORWallPair::Even ? QORAutoMidSurfacePairing::CreateExact(iContext, one, other, mean, 0.5)
      : iWall.kind == QORWallPair::Tapered
          ? QORAutoMidSurfacePairing::CreateMirror(iContext, one, other, least, most, mean, iWall.middle)
          : QORAutoMidSurfacePairing::CreateVariable(iContext, one, other, least, most, mean, 0);
  if (!pairing) return nullptr;
  pairing->_Side1FacingRatio = iWall.seen[0], pairing->_Side2FacingRatio = iWall.seen[1];
  pairing->_MaxFacingRatio = std::max(iWall.seen[0], iWall.seen[1]);
  return pairing;
}

}  // namespace

long QORAutoMidSurfaceOpeImpl::ComputeThickness() {
  QORGlobalThicknessAnalyserOpe analyser(GetInputBody());
  analyser.Run();
  _RealMaxThickness = analyser.GetResultThicknessValue();
  _AverageThickness = analyser.GetAverageThicknessValue();
  _LateralFaces.RemoveAll(), _CandidateLateralFaces.RemoveAll();
  analyser.GetLateralFaces(_LateralFaces), analyser.GetCandidateLateralFaces(_CandidateLateralFaces);
  const double play = GetFactory()->GetResolution();
  // The limit becomes the next whole number; taking off the resolution first keeps noise from
  // lifting it. With a resolution of 0.001, 3.0004 gives ceil(2.9994) = 3, while 3.2 gives 4.
  if (_AutoMaxThickness && _RealMaxThickness > 0) SetMaxThickness(std::ceil(_RealMaxThickness - play));
  return analyser.IsACompliantBody() ? S_OK : S_FALSE;
}

long QORAutoMidSurfaceOpeImpl::InitPairFaces() {
  _Pairings.RemoveAll(), _PairingOfWall.clear();
  const std::vector<QORWallPair>& walls = _WallsOfPart->GetPairs();
  for (int i = 0; i < int(walls.size()); i++) {
    // A limit of 0 or less means that no wall is too thick.
    if (!walls[i].isWall || (_MaxThickness > 0 && walls[i].mean > _MaxThickness + GetFactory()->GetResolution()))
      continue;
    QORAutoMidSurfacePairing* const pairing = CreatePairing(_Context.get(), walls[i]);
    if (!pairing) continue;
    _Pairings.Append(pairing);
    // The key is the index among all walls, so walls passed over leave gaps and indices don't
    // match places in _Pairings.
    _PairingOfWall[i] = pairing;
  }
  if (!_Pairings.Size()) Fail(QORMidSurfaceNoWall, GetInputBody()->GetFaces());
  _RemainingFaces = GetInputBody()->GetFaces();
  QORListPtrQORFace paired;
  QORAutoMidSurfacePairing::GetFaces(_Pairings, paired, 3);
  _RemainingFaces.Remove(paired);
  _RemainingFaces.Remove(_LateralFaces);
  return S_OK;
}

QORAutoMidSurfacePairing* QORAutoMidSurfaceOpeImpl::GetPairingOfWall(int iPair) const {
  const auto found = _PairingOfWall.find(iPair);
  return found == _PairingOfWall.end() ? nullptr : found->second;
}

long QORAutoMidSurfaceOpeImpl::GetListOfPairingFaces(Pairings& oPairings, short iLeastTrust, short iMostTrust) const {
  if (!_Pairings.Size()) return S_FALSE;
  oPairings.RemoveAll();
  // Trust is looked at only when the PairingsTL level is not zero, and 0 to 4 asks for everything.
  // Both bounds are included.
  const bool all = !_Context->GetLevel(QORAutoMidSurfacePilot::PairingsTL) || (iLeastTrust == 0 && iMostTrust == 4);
  for (QORAutoMidSurfacePairing* pairing : _Pairings)
    if (all || (pairing->_TrustLevel >= iLeastTrust && pairing->_TrustLevel <= iMostTrust)) oPairings.Append(pairing);
  return S_OK;
}
long QORAutoMidSurfaceOpeImpl::SetListOfPairingFaces(const Pairings& iPairings, bool iAppend) {
  // An empty list changes nothing, even without iAppend, so the pairings can't be cleared this
  // way.
  if (!iPairings.Size()) return S_FALSE;
  const Pairings given = iPairings;  // it may be the list itself
  if (!iAppend) _Pairings.RemoveAll();
  return _Pairings.Append(given), S_OK;
}
long QORAutoMidSurfaceOpeImpl::SetListOfPairingFaces(QORAutoMidSurfacePairing* iPairing, bool iAppend) {
  Pairings pairings;
  // A null pairing leaves the list empty, which the other overload answers with S_FALSE.
  if (iPairing) pairings.Append(iPairing);
  return SetListOfPairingFaces(pairings, iAppend);
}
