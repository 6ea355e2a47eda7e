// The steps of the run that find the walls: which faces face each other, and which of these belong together.
#include <cmath>
#include <string>

#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Mend/OpUtil.h"
#include "QORAutoMidSurfaceMessages.h"
#include "Run/Operation.h"
#include "Walls/AnalyzeUtil.h"
#include "Walls/BodyAnalyzer.h"
#include "Walls/FacesGroup.h"

// Finds which faces of the input body face each other across a wall, and gathers these pairs into
// groups. ComputeThickness supplies the limit and the lateral faces, so it comes before
// InitPairFaces, which fills _Pairings from _WallsOfPart and keeps the unpaired faces in
// _RemainingFaces. InitFacesGroupByPropagation then starts its groups from the pairings that
// GetListOfPairingFaces lets through.
long QORAutoMidSurfaceOpeImpl::ComputeThickness() {
  const long result = QORAutoMidSurfaceOpUtil::ComputeMaxThickness(
      _Context.get(), GetInputBody(), _RealMaxThickness, _AverageThickness, &_LateralFaces, &_CandidateLateralFaces);
  const double play = GetFactory()->GetResolution(), size = GetReplayScale();
  // Rounds up to whole steps of the replay scale, less the resolution against noise. With a scale
  // of 10 and a resolution of 0.01, 23 gives 10 * ceil(2.299) = 30, and 30.005 gives 30 as well,
  // not 40.
  if (_AutoMaxThickness && _RealMaxThickness > 0) SetMaxThickness(size * std::ceil((_RealMaxThickness - play) / size));
  return result;
}

long QORAutoMidSurfaceOpeImpl::InitPairFaces() {
  _Pairings.RemoveAll(), _PairingOfWall.clear();
  if (GetInputBody()->GetNbDomains() >= 2) QORVUXOutput::GetOut() << "nb input volumes >= 2 !!!\n";
  const std::vector<QORWallPair>& walls = _WallsOfPart->GetPairs();
  QORListPtrQORFace tooThick;
  for (int i = 0; i < int(walls.size()); i++) {
    if (!walls[i].isWall) continue;
    QORFace *const one = walls[i].faces[0], *const other = walls[i].faces[1];
    if (_MaxThickness > 0 && walls[i].mean > _MaxThickness + GetFactory()->GetResolution()) {
      // Kept only for the message: if no pairing comes about, the user is shown the walls that the
      // limit shut out.
      tooThick.AppendUnique(one), tooThick.AppendUnique(other);
      continue;
    }
    QORAutoMidSurfaceAnalyzeUtil::Facing facing;
    // How the two faces lie to each other is worked out afresh from the faces; of the wall itself
    // only isWall, the mean and the faces are used.
    QORAutoMidSurfaceAnalyzeUtil::ComputePairingType(_Context.get(), one, other, GetInputBody(), facing);
    auto* const pairing = QORAutoMidSurfaceAnalyzeUtil::CreatePairing(_Context.get(), one, other, facing);
    if (!pairing) continue;
    SetListOfPairingFaces(pairing, true);
    // Only walls that got a pairing are entered, so GetPairingOfWall answers null for the others.
    _PairingOfWall[i] = pairing;
  }
  if (!_Pairings.Size() && tooThick.Size()) Fail(QORMidSurfaceWallsTooThick, tooThick);
  if (!_Pairings.Size()) Fail(QORMidSurfaceNoWall, GetInputBody()->GetFaces());
  _RemainingFaces = GetInputBody()->GetFaces();
  QORListPtrQORFace paired;
  QORAutoMidSurfacePairing::GetFaces(_Pairings, paired, 3);
  _RemainingFaces.Remove(paired);
  _RemainingFaces.Remove(_LateralFaces);
  // Profiles matter where moulded parts are searched for their structure. To tell one takes a fifth of a quick run.
  return _Context->_CastedParts ? CheckProfile() : S_OK;
}

// Parts drawn along one direction: their ends are rims.
long QORAutoMidSurfaceOpeImpl::CheckProfile() {
  // A copy, since the candidates count as rims only for this test and _LateralFaces must stay as
  // it is.
  QORListPtrQORFace rims = _LateralFaces;
  rims.AppendUnique(_CandidateLateralFaces);
  bool isProfile;
  const long result = QORAutoMidSurfaceBodyAnalyzer::IsProfiled(_Context.get(), GetInputBody(), _RealMaxThickness, rims,
                                                                isProfile, _Context->_ProfiledTrustLevel);
  _Context->_IsProfiledPart = isProfile;
  // Only a stop by the user is passed on; any other failure to judge the profile doesn't end the
  // run.
  return result == E_ABORT ? result : S_OK;
}

QORAutoMidSurfacePairing* QORAutoMidSurfaceOpeImpl::GetPairingOfWall(int iPair) const {
  const auto found = _PairingOfWall.find(iPair);
  return found == _PairingOfWall.end() ? nullptr : found->second;
}

long QORAutoMidSurfaceOpeImpl::GetListOfPairingFaces(Pairings& oPairings, short iLeastTrust, short iMostTrust) {
  Explain();
  // The caller's list is left untouched here, not emptied, so the code has to be checked before
  // the list is used.
  if (!_Pairings.Size()) return S_FALSE;
  oPairings.RemoveAll();
  const bool all = !_Context->GetLevel(QORAutoMidSurfacePilot::PairingsTL) || (iLeastTrust == 0 && iMostTrust == 4);
  for (QORAutoMidSurfacePairing* pairing : _Pairings)
    if (all || (pairing->_TrustLevel >= iLeastTrust && pairing->_TrustLevel <= iMostTrust)) oPairings.Append(pairing);
  return S_OK;
}
long QORAutoMidSurfaceOpeImpl::SetListOfPairingFaces(const Pairings& iPairings, bool iAppend) {
  if (!iPairings.Size()) return S_FALSE;
  // Without the copy, RemoveAll would empty the source as well when the caller passes _Pairings.
  const Pairings given = iPairings;  // it may be the list itself
  if (!iAppend) _Pairings.RemoveAll();
  return _Pairings.Append(given), S_OK;
}
long QORAutoMidSurfaceOpeImpl::SetListOfPairingFaces(QORAutoMidSurfacePairing* iPairing, bool iAppend) {
  Pairings pairings;
  if (iPairing) pairings.Append(iPairing);
  return SetListOfPairingFaces(pairings, iAppend);
}

long QORAutoMidSurfaceOpeImpl::InitFacesGroupByPropagation(Groups& ioGroups) {
  Pairings pairings;
  // The test is against S_OK and not FAILED, because having no pairings is told by S_FALSE, which
  // counts as success. Trust 4 is asked for, but with the PairingsTL level at zero all pairings
  // come.
  if (GetListOfPairingFaces(pairings, 4, 4) != S_OK) return E_FAIL;
  const long result = QORAutoMidSurfaceFacesGroup::CreateByPropagation(_Context.get(), pairings, ioGroups);
  // The groups are complete at this point; what follows only makes a body of each one's faces for
  // debugging.
  if (FAILED(result) || !_Context->_Debug.IsDebugFacesGroupsActive()) return result;
  for (QORAutoMidSurfaceFacesGroup* group : ioGroups) {
    QORListPtrQORFace faces;
    group->GetAllFaces(faces, true);
    _Context->_Debug.CreateDebugBody(faces, ("FaceGroup#" + std::to_string(group->GetNumber())).c_str());
  }
  return S_OK;
}
