/*
 * Keeps the content of one wall: its pairings, the two lists of faces derived from them, the
 * outlines of both sides, the rim and the range of thickness. Pairings are the source; adding a
 * regular one marks the face lists stale, and UpdateSmoothFaces rebuilds them when a getter next
 * needs them. Outlines are not refreshed that way: ComputeSmoothFaceBorders has to run before the
 * border getters, which only copy what it left. The average thickness is also computed late, with
 * 0 standing for not yet known. The weight and the dump read this state without changing the
 * pairings.
 */
#include "Walls/FacesGroup.h"

#include <algorithm>

#include "AutoMidSurface/Graph.h"
#include "Base/Trace.h"
#include "Ground/Context.h"
#include "Ground/Run.h"
#include "Persistence/PersistentCellInfra.h"
#include "Topology/ShapeUtilities.h"

QORVUXImplementMetaClass(QORAutoMidSurfaceFacesGroup, QORkyvAutoMidSurfaceAlgoElt);

using Group = QORAutoMidSurfaceFacesGroup;

// ------------------------------------------------------------------ content

long Group::AddPairing(QORAutoMidSurfacePairing* iPairing) {
  if (!_Context) return E_FAIL;
  if (!iPairing) return S_FALSE;
  // Taken before the append: the minimum starts at 0, so a first pairing has to replace it rather
  // than be compared with it.
  const bool isFirst = !_ListOfPairingFaces.Size();
  _ListOfPairingFaces.Append(iPairing);
  iPairing->SetFacesGroup(this);
  // A work pairing is listed and linked to the group, but has no say in its box, thickness or side
  // preference.
  if (iPairing->GetAsWork()) return S_OK;
  _SmoothFacesUpToDate = false;
  // Drops the earlier decision, so that ComputeSidePreference counts the votes again with the new
  // pairing.
  _SidePreference = Pairing::NoSide;
  _Box.AddBox(iPairing->GetBox());
  if (iPairing->GetAsQuasi()) _ListOfQuasiPairingFaces.Append(iPairing);
  _MinDist = isFirst ? iPairing->_MinDistance : std::min(_MinDist, iPairing->_MinDistance);
  _MaxDist = std::max(_MaxDist, iPairing->GetMaxDistance());
  // Zero makes GetDistances work out the mean again.
  _AverageDist = 0;
  return S_OK;
}

long Group::AddPairing(const QORListPtrQORAutoMidSurfacePairing& iPairings) {
  long result = S_OK;
  // Null entries are skipped. The first failure ends the loop, and the pairings added before it
  // stay in the group.
  for (QORAutoMidSurfacePairing* pairing : iPairings)
    if (pairing && FAILED(result = AddPairing(pairing))) break;
  return result;
}

long Group::RemovePairing(QORAutoMidSurfacePairing* iPairing, short& ioBordersChanged) {
  // Positions count from 1, so 0 means that the pairing is not in this group.
  const int position = _ListOfPairingFaces.Locate(iPairing);
  if (!iPairing || !position || !iPairing->_Face1 || !iPairing->_Face2) return E_FAIL;
  if (_Context && _Context->_Debug.IsDebugFacesGroupsActive())
    QORVUXOutput::GetOut() << "QORAutoMidSurfaceFacesGroup : remove pairing " << iPairing->GetNumber()
                           << " from FacesGroup " << GetNumber() << "\n";
  _ListOfPairingFaces.RemovePosition(position);
  _ListOfQuasiPairingFaces.RemoveValue(iPairing);
  // Forced, because an unforced update leaves the old faces in place when the last pairing has
  // gone.
  UpdateSmoothFaces(true);
  // A face is listed once for each of its pairings, so it is lost only with the last of them. If F
  // is paired with A and with B, removing F/A keeps F on side 1 but can lose A on side 2. The flag
  // is raised here and never cleared, so a caller can set it to 0 once and gather it over several
  // removals.
  if (!_Sides[0].Locate(iPairing->_Face1) || !_Sides[1].Locate(iPairing->_Face2)) ioBordersChanged = 1;
  return S_OK;
}

long Group::AddPairArc(QORAutoMidSurfaceArc* iArc) {
  if (!iArc || iArc->GetFlag() != QORAutoMidSurfaceArc::Pair) return E_FAIL;
  // An arc that is already listed is not added twice, and still gives S_OK.
  return _ListOfPairArcs.AppendUnique(iArc), S_OK;
}

QORBody* Group::GetInputBody() const { return _Context ? _Context->GetInputBody() : nullptr; }

// ------------------------------------------------------------------ faces

void Group::UpdateSmoothFaces(bool iForce) {
  if ((_SmoothFacesUpToDate && !iForce) || (!_ListOfPairingFaces.Size() && !iForce)) return;
  for (QORListPtrQORFace& side : _Sides) side.RemoveAll();
  // Both faces go in or neither does, so equal positions in the two lists belong to the same
  // pairing. Duplicates are kept for that reason; whoever needs distinct faces has to work on a
  // copy.
  for (QORAutoMidSurfacePairing* pairing : _ListOfPairingFaces)
    if (pairing->_Face1 && pairing->_Face2) _Sides[0].Append(pairing->_Face1), _Sides[1].Append(pairing->_Face2);
  _SmoothFacesUpToDate = true;
}

long Group::GetSmoothFaces(int iSide, QORListPtrQORFace& oFaces) {
  if (!_Context || iSide < 1 || iSide > 2) return E_FAIL;
  UpdateSmoothFaces(false);
  // The output is written only when the side has faces; on S_FALSE the caller still holds what was
  // there before.
  if (!_Sides[iSide - 1].Size()) return S_FALSE;
  return oFaces = _Sides[iSide - 1], S_OK;
}
long Group::GetSmoothFaces(QORListPtrQORFace& oFaces) { return GetSmoothFaces(1, oFaces); }
long Group::GetSmoothFacesPaired(QORListPtrQORFace& oFaces) { return GetSmoothFaces(2, oFaces); }

void Group::GetAllFaces(QORListPtrQORFace& oFaces, bool iWithoutWork) {
  // Unlike the side lists, this one holds each face once, and it also takes the single face of a
  // pairing that lacks the other.
  oFaces.RemoveAll();
  for (QORAutoMidSurfacePairing* pairing : _ListOfPairingFaces)
    if (!iWithoutWork || !pairing->GetAsWork())
      for (QORFace* face : {pairing->_Face1, pairing->_Face2})
        if (face) oFaces.AppendUnique(face);
}

// ------------------------------------------------------------------ outline

long Group::ComputeSmoothFaceBorders(bool iForce, int iSide) {
  UpdateSmoothFaces(false);
  for (int side = 1; side <= 2; side++) {
    Outline& outline = _Outlines[side - 1];
    // The side number serves as a bit: 3 & 1 and 3 & 2 are both set, so 3 does both sides, while 2
    // skips the first. A filled outer list counts as computed, so after a change of pairings the
    // caller has to force.
    if (!(iSide & side) || (outline.outer.Size() && !iForce)) continue;
    const long result = QORAutoMidSurfaceTopoUtil::ComputeBorderEdges(_Sides[side - 1], outline.outer, outline.inner);
    if (FAILED(result)) return result;
  }
  return S_OK;
}

long Group::GetSmoothFaceBorders(int iSide, QORListPtrQOREdge& oOuter, QORListPtrQOREdge& oInner) const {
  if (iSide < 1 || iSide > 2) return E_FAIL;
  // Before any computation this gives empty lists and still S_OK.
  return oOuter = _Outlines[iSide - 1].outer, oInner = _Outlines[iSide - 1].inner, S_OK;
}
long Group::GetSmoothFaceBorders(QORListPtrQOREdge& oOuter, QORListPtrQOREdge& oInner) const {
  return GetSmoothFaceBorders(1, oOuter, oInner);
}
long Group::GetSmoothFacePairedBorders(QORListPtrQOREdge& oOuter, QORListPtrQOREdge& oInner) const {
  return GetSmoothFaceBorders(2, oOuter, oInner);
}

long Group::GetLateralFaces(QORListPtrQORFace& oFaces) const { return oFaces = _lateralFaces, S_OK; }
long Group::GetLateralEdges(QORListPtrQOREdge& oEdges) const { return oEdges = _lateralEdges, S_OK; }
long Group::SetLateralFaces(const QORListPtrQORFace& iFaces) {
  // An empty list is refused rather than stored, so the rim cannot be cleared this way.
  return iFaces.Size() ? _lateralFaces = iFaces, S_OK : S_FALSE;
}
long Group::SetLateralEdges(const QORListPtrQOREdge& iEdges) {
  return iEdges.Size() ? _lateralEdges = iEdges, S_OK : S_FALSE;
}

// ------------------------------------------------------------------ pairings

long Group::GetPairings(Pairings& oPairings, bool iWithoutWork) const {
  // An empty group returns before the output is cleared. A group whose pairings are all work
  // pairings gives an empty list and S_OK when those are left out.
  if (!_ListOfPairingFaces.Size()) return iWithoutWork ? S_OK : S_FALSE;
  oPairings.RemoveAll();
  for (QORAutoMidSurfacePairing* pairing : _ListOfPairingFaces)
    if (!iWithoutWork || !pairing->GetAsWork()) oPairings.Append(pairing);
  return S_OK;
}

long Group::GetPairingsByType(Pairings& oExact, Pairings& oVariable, Pairings& oQuasi, Pairings& oMirror) const {
  for (Pairings* list : {&oExact, &oVariable, &oQuasi, &oMirror}) list->RemoveAll();
  for (QORAutoMidSurfacePairing* pairing : _ListOfPairingFaces) {
    // The tests are independent, not a chain of alternatives: a pairing goes into every list whose
    // test it passes, and one that passes none is in no list.
    if (pairing->GetAsExact()) oExact.Append(pairing);
    if (pairing->GetAsVariable()) oVariable.Append(pairing);
    if (pairing->GetAsQuasi()) oQuasi.Append(pairing);
    if (pairing->GetAsMirror()) oMirror.Append(pairing);
  }
  return _ListOfPairingFaces.Size() ? S_OK : S_FALSE;
}
long Group::GetPairingsByType(Pairings& oExact, Pairings& oVariable, Pairings& oMirror) const {
  Pairings quasi;
  return GetPairingsByType(oExact, oVariable, quasi, oMirror);
}
long Group::CountPairingsByType(int& oExact, int& oVariable, int& oQuasi, int& oMirror) const {
  Pairings exact, variable, quasi, mirror;
  // The return value can be ignored: for an empty group the lists are empty and the counts come
  // out as 0.
  GetPairingsByType(exact, variable, quasi, mirror);
  oExact = exact.Size(), oVariable = variable.Size(), oQuasi = quasi.Size(), oMirror = mirror.Size();
  return S_OK;
}

bool Group::HasNoExactOrQuasiPairing() const {
  // Also true for a group without pairings.
  return std::none_of(_ListOfPairingFaces.begin(), _ListOfPairingFaces.end(), [](QORAutoMidSurfacePairing* iPairing) {
    return iPairing->GetAsExact() || iPairing->GetAsQuasi();
  });
}

// ------------------------------------------------------------------ thickness

long Group::GetDistances(double& oLeast, double& oMost, double& oMean) {
  oLeast = _MinDist, oMost = _MaxDist;
  if (!_Context) return E_FAIL;
  // Negative averages are left out of the mean: 2, 4 and -1 give 6 / 2 = 3. If none can be used,
  // the mean stays 0 and is tried again at the next call.
  if (!_AverageDist) {
    double sum = 0;
    int count = 0;
    for (QORAutoMidSurfacePairing* pairing : _ListOfPairingFaces)
      if (const double mean = pairing->GetAverageDistance(); mean >= 0) sum += mean, count++;
    if (count) _AverageDist = sum / count;
  }
  return oMean = _AverageDist, S_OK;
}
long Group::SetDistances(double iLeast, double iMost, double iMean) {
  // A mean of 0 is taken as unknown by GetDistances, and ComputeDistances overwrites all three
  // values.
  return _MinDist = iLeast, _MaxDist = iMost, _AverageDist = iMean, S_OK;
}

// ------------------------------------------------------------------ success

double Group::ComputeAbsoluteWeight() {
  const short mode = QORVUXCheck(_Context)->GetLevel(QORAutoMidSurfacePilot::SuccessRateComputation);
  // Below level 4 the weight is a number of distinct faces, with work pairings left out at levels
  // 2 and 3. From level 4 on it is an area.
  if (mode < 4) {
    QORListPtrQORFace faces;
    GetAllFaces(faces, mode >= 2);
    return faces.Size();
  }
  double sides[2] = {0, 0};
  for (QORAutoMidSurfacePairing* pairing : _ListOfPairingFaces)
    if (!pairing->GetAsWork() && pairing->_Face1 && pairing->_Face2)
      for (int side = 0; side < 2; side++) {
        const double ratio = side ? pairing->_Side2FacingRatio : pairing->_Side1FacingRatio;
        // The clamp keeps a face with a ratio of 0 at one hundredth of its area and lets none
        // count for more than its whole area.
        sides[side] += _Context->_TopoUtil.ComputeFaceArea(pairing->GetFace(side + 1)) * std::clamp(ratio, 0.01, 1.0);
      }
  // The smaller side decides: an area of 200 at ratio 0.5 against 80 at ratio 1 gives min(100, 80)
  // = 80.
  return std::min(sides[0], sides[1]);
}

// ------------------------------------------------------------------ dumps

void Group::Dump(QORVUXOutput& ioOut) const {
  const auto list = [&](const char* iTitle, const auto& iObjects) {
    ioOut << iTitle;
    for (int i = 1; i <= iObjects.Size(); i++)
      ioOut << (i > 1 ? ", " : "") << QORAutoMidSurfaceDebug::GetTag(iObjects[i]);
    ioOut << "\n";
  };
  const auto pairings = [&](const char* iTitle, bool iWork) {
    ioOut << iTitle;
    const char* separator = "";
    // The list is walked once for each kind, so work pairings are shown apart though they are
    // stored among the others.
    for (QORAutoMidSurfacePairing* pairing : _ListOfPairingFaces)
      if (bool(pairing->GetAsWork()) == iWork) ioOut << separator << QORkyvObjName(pairing), separator = ", ";
    ioOut << "\n";
  };
  // Indexed directly by _BuildableType, so the order has to follow the values of that type, and a
  // new type needs an entry here.
  static const char* const types[] = {"NotComputed",         "Constant",  "Variable", "MirrorPlane",
                                      "MiddleWireExtrusion", "DoNotBuild"};
  if (_ListOfPairArcs.Size()) {
    ioOut << "  _ListOfPairArcs :";
    for (const QORAutoMidSurfaceArc* arc : _ListOfPairArcs) ioOut << " " << QORkyvObjName(arc);
    ioOut << "\n";
  }
  pairings(("  _ListOfPairingFaces (Size " + std::to_string(_ListOfPairingFaces.Size()) + ") : ").c_str(), false);
  pairings("  Work Pairings : ", true);
  // Entries are printed two by two, which needs lists of equal length.
  if (_Sides[0].Size() == _Sides[1].Size()) {
    ioOut << "  _ListOfSmoothFace/Paired : ";
    for (int i = 1; i <= _Sides[0].Size(); i++)
      ioOut << (i > 1 ? " (" : "(") << QORAutoMidSurfaceDebug::GetTag(_Sides[0][i]) << ", "
            << QORAutoMidSurfaceDebug::GetTag(_Sides[1][i]) << ")";
    ioOut << "\n";
  }
  list("  _lateralFaces : ", _lateralFaces);
  list("  _lateralEdges : ", _lateralEdges);
  ioOut << "  _IsSelfConnectedFaces/Paired : (" << _IsSelfConnected[0] << ", " << _IsSelfConnected[1] << ")\n";
  ioOut << "  _MinDist : " << _MinDist << "     _MaxDist : " << _MaxDist << "     _AverageDist : " << _AverageDist
        << "     _OffsetDist : " << _OffsetDist << "\n";
  ioOut << "  _SidePreference : " << _SidePreference << "  _BuildableType : " << types[_BuildableType]
        << "  _TrustLevel : " << _TrustLevel << "\n\n";
}
