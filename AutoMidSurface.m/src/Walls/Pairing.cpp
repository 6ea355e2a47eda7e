/*
 * Builds the kinds of face pairing, derives thickness, building type and offset side for them, and
 * searches or turns lists of them. The factories refuse a missing context or face, and the
 * constructors then fix what a kind knows from the start. Fillet and quasi pairings start without
 * a thickness mode: ComputeThicknessMode reads it from exact neighbours, and ComputeBuildableType
 * can only succeed after that. Side preferences of these two come from counting how often their
 * faces recur in the group. Boxes and borders are worked out on first use and kept in the pairing.
 */
#include "Walls/Pairing.h"

#include <algorithm>

#include "Base/Trace.h"
#include "Ground/Context.h"
#include "Topology/Cells.h"
#include "Topology/ShapeUtilities.h"
#include "Walls/FacesGroup.h"

// The second name repeats the base class from the header, so a class that gets another base there
// needs the same change here.
QORVUXImplementMetaClass(QORAutoMidSurfacePairing, QORkyvAutoMidSurfaceAlgoElt);
QORVUXImplementMetaClass(QORAutoMidSurfacePairingExact, QORAutoMidSurfacePairing);
QORVUXImplementMetaClass(QORAutoMidSurfacePairingFromNeighbours, QORAutoMidSurfacePairing);
QORVUXImplementMetaClass(QORAutoMidSurfacePairingFillet, QORAutoMidSurfacePairingFromNeighbours);
QORVUXImplementMetaClass(QORAutoMidSurfacePairingQuasi, QORAutoMidSurfacePairingFromNeighbours);
QORVUXImplementMetaClass(QORAutoMidSurfacePairingWithRange, QORAutoMidSurfacePairing);
QORVUXImplementMetaClass(QORAutoMidSurfacePairingMirror, QORAutoMidSurfacePairingWithRange);
QORVUXImplementMetaClass(QORAutoMidSurfacePairingVariable, QORAutoMidSurfacePairingWithRange);
QORVUXImplementMetaClass(QORAutoMidSurfacePairingWork, QORAutoMidSurfacePairing);

using Pairing = QORAutoMidSurfacePairing;
using Context = QORkyvAutoMidSurfaceContext;

// ------------------------------------------------------------------ kinds

Pairing* Pairing::CreateExact(Context* iContext, QORFace* iFace1, QORFace* iFace2, double iDistance, int iMode) {
  if (!iContext || !iFace1 || !iFace2) return nullptr;
  return new QORAutoMidSurfacePairingExact(iContext, iFace1, iFace2, iDistance, iMode);
}
Pairing* Pairing::CreateExact(Context* iContext, QORFace* iFace1, QORFace* iFace2, double iLeast, double iRatio) {
  // The literal 0 is an int and so picks the overload with a mode. A double here would make the
  // function call itself without end.
  Pairing* const pairing = CreateExact(iContext, iFace1, iFace2, iLeast, 0);
  // A distance of 4 with a ratio of 0.5 puts the middle 2 away from face 1. The overload with a
  // mode leaves the offset at 0.
  if (pairing) pairing->_OffsetDistance = iLeast * iRatio;
  return pairing;
}
Pairing* Pairing::CreateFillet(Context* iContext, QORFace* iFace1, QORFace* iFace2, double iLeast, double iMost,
                               double iMean) {
  if (!iContext || !iFace1 || !iFace2) return nullptr;
  return new QORAutoMidSurfacePairingFillet(iContext, iFace1, iFace2, iLeast, iMost, iMean);
}
Pairing* Pairing::CreateQuasi(Context* iContext, QORFace* iFace1, QORFace* iFace2, double iLeast, double iMost,
                              double iMean) {
  if (!iContext || !iFace1 || !iFace2) return nullptr;
  return new QORAutoMidSurfacePairingQuasi(iContext, iFace1, iFace2, iLeast, iMost, iMean);
}
Pairing* Pairing::CreateMirror(Context* iContext, QORFace* iFace1, QORFace* iFace2, double iLeast, double iMost,
                               double iMean, const QORMathPlane& iPlane) {
  if (!iContext || !iFace1 || !iFace2) return nullptr;
  return new QORAutoMidSurfacePairingMirror(iContext, iFace1, iFace2, iLeast, iMost, iMean, iPlane);
}
Pairing* Pairing::CreateVariable(Context* iContext, QORFace* iFace1, QORFace* iFace2, double iLeast, double iMost,
                                 double iMean, short iIsFillet) {
  if (!iContext || !iFace1 || !iFace2) return nullptr;
  return new QORAutoMidSurfacePairingVariable(iContext, iFace1, iFace2, iLeast, iMost, iMean, iIsFillet);
}

// Written by hand because the unique_ptr to the box rules out a generated copy. A field added to
// the class must be added here too, or clones silently get its default. Box and borders are left
// out on purpose of the list: the copy works them out again when asked.
Pairing::QORAutoMidSurfacePairing(const QORAutoMidSurfacePairing& iOther)
    : QORkyvAutoMidSurfaceAlgoElt(iOther._Context, PairingChain),
      _Face1(iOther._Face1),
      _Face2(iOther._Face2),
      _MinDistance(iOther._MinDistance),
      _OffsetDistance(iOther._OffsetDistance),
      _MaxFacingRatio(iOther._MaxFacingRatio),
      _Side1FacingRatio(iOther._Side1FacingRatio),
      _Side2FacingRatio(iOther._Side2FacingRatio),
      _TrustLevel(iOther._TrustLevel),
      _BuildableType(iOther._BuildableType),
      _SidePreference(iOther._SidePreference),
      _InitialSidePreference(iOther._InitialSidePreference),
      _FacesGroup(iOther._FacesGroup),
      _SidePreferenceSet(iOther._SidePreferenceSet) {}

QORAutoMidSurfacePairingExact::QORAutoMidSurfacePairingExact(Context* iContext, QORFace* iFace1, QORFace* iFace2,
                                                             double iDistance, int iMode)
    : QORAutoMidSurfacePairing(iContext, iFace1, iFace2, iDistance), _PairingMode(iMode) {
  // Set in the body since these fields belong to the base class and cannot stand in this
  // initialiser list. One distance all over means a constant offset, which can start from either
  // face.
  _BuildableType = Constant;
  _SidePreference = BothSides;
}

QORAutoMidSurfacePairingWithRange::QORAutoMidSurfacePairingWithRange(Context* iContext, QORFace* iFace1,
                                                                     QORFace* iFace2, double iLeast, double iMost,
                                                                     double iMean)
    : QORAutoMidSurfacePairing(iContext, iFace1, iFace2), _Min(iLeast), _Max(iMost), _Average(iMean) {
  // Below level 5 the inherited _MinDistance stays 0, and the measured least distance is found
  // only in _Min, through GetMinDistance.
  if (iContext && iContext->GetLevel(QORAutoMidSurfacePilot::MirrorPairing) >= 5) _MinDistance = iLeast;
}

QORAutoMidSurfacePairingMirror::QORAutoMidSurfacePairingMirror(Context* iContext, QORFace* iFace1, QORFace* iFace2,
                                                               double iLeast, double iMost, double iMean,
                                                               const QORMathPlane& iPlane)
    : QORAutoMidSurfacePairingWithRange(iContext, iFace1, iFace2, iLeast, iMost, iMean), _MirrorPlane(iPlane) {
  _BuildableType = MirrorPlane;
}

QORAutoMidSurfacePairingVariable::QORAutoMidSurfacePairingVariable(Context* iContext, QORFace* iFace1, QORFace* iFace2,
                                                                   double iLeast, double iMost, double iMean,
                                                                   short iIsFillet)
    : QORAutoMidSurfacePairingWithRange(iContext, iFace1, iFace2, iLeast, iMost, iMean), _IsFillet(iIsFillet) {
  _BuildableType = VariableOffset;
}

QORAutoMidSurfacePairingWork::QORAutoMidSurfacePairingWork(Context* iContext, QORFace* iFace1, QORFace* iFace2,
                                                           double iLeast)
    : QORAutoMidSurfacePairing(iContext, iFace1, iFace2, iLeast) {
  // The pairing takes part in its wall, but no middle is to be built from it.
  _BuildableType = DoNotBuild;
  _SidePreference = BothSides;
}

// ------------------------------------------------------------------ thickness from neighbours

void QORAutoMidSurfacePairingFromNeighbours::SetBuildableType(int iType, int iThicknessMode) {
  _BuildableType = iType;
  // Zero is Unknown and means that the caller has no opinion, so a mode found earlier survives.
  if (iThicknessMode) _ThicknessMode = iThicknessMode;
}

int QORAutoMidSurfacePairingFromNeighbours::GetBuildableType(QORAutoMidSurfaceFacesGroup*, int, bool iRecompute) {
  // NotComputed is 0, so the first call computes and later ones reuse the result. While the
  // thickness mode is Unknown the computation fails and the type stays as it was.
  if (!_BuildableType || iRecompute) ComputeBuildableType();
  return _BuildableType;
}

// Only SeveralThicknesses leads to a variable offset. OneThickness, OneNeighbour and NoNeighbour
// all give a constant one, as _OffsetDistance then holds a single usable value.
long QORAutoMidSurfacePairingFromNeighbours::ComputeBuildableType() {
  if (_ThicknessMode == Unknown) return E_FAIL;
  _BuildableType = _ThicknessMode == SeveralThicknesses ? VariableOffset : Constant;
  return S_OK;
}

// Compares the distances of the exact pairings among the neighbours and takes over half of their
// common distance as offset. A missing context, or an exact neighbour that lacks a face, gives
// E_FAIL and leaves mode and offset untouched.
long QORAutoMidSurfacePairingFromNeighbours::ComputeThicknessMode(const List& iNeighbours) {
  if (!_Context) return E_FAIL;
  if (!iNeighbours.Size()) {
    // With nobody to ask, the pairing falls back on its own least distance: 3 gives an offset of
    // 1.5.
    _ThicknessMode = NoNeighbour;
    _OffsetDistance = _MinDistance / 2;
    return S_OK;
  }
  // Files round: what differs by a few times the resolution is one thickness, unless the wall itself is as thin.
  const double resolution = _Context->GetLengthTolerance();
  // With a resolution of 0.001, a wall of 2 gets min(0.005, 0.2) = 0.005, while one of 0.02 gets
  // min(0.005, 0.002) = 0.002. Below level 4 the plain resolution counts.
  const double tolerance = _Context->GetLevel(QORAutoMidSurfacePilot::QuasiPairing) >= 4
                               ? std::min(5 * resolution, _MinDistance / 10)
                               : resolution;
  QORListPtrQORFace seen;
  int count = 0;
  double first = 0;
  bool alike = true;
  for (QORAutoMidSurfacePairing* pairing : iNeighbours) {
    if (!pairing || pairing->GetType() != Exact) continue;
    if (!pairing->_Face1 || !pairing->_Face2) return E_FAIL;
    // The single & is needed: both faces must be recorded even when the first is already known.
    // After (A,B), the pairing (B,C) is passed over but still records C, so (C,D) is passed over
    // as well and the count stays 1.
    const bool isNew = seen.AppendUnique(pairing->_Face1) & seen.AppendUnique(pairing->_Face2);
    if (!isNew) continue;
    if (!count++) first = pairing->_MinDistance;
    // Each distance is held against the first one, not against the one before, so a slow drift
    // along the neighbours cannot pass as one thickness.
    alike &= std::abs(pairing->_MinDistance - first) <= tolerance;
  }
  // Neighbours were given but none counted as exact. Mode and offset keep their values, so S_OK
  // alone does not tell that the mode is known.
  if (!count) return S_OK;
  _ThicknessMode = !alike ? SeveralThicknesses : count == 1 ? OneNeighbour : OneThickness;
  // When the neighbours disagree no single half distance fits, and the offset keeps its former
  // value.
  if (alike && first > 0) _OffsetDistance = first / 2;
  return S_OK;
}

int QORAutoMidSurfacePairingFromNeighbours::GetSidePreference(QORAutoMidSurfaceFacesGroup* iGroup, bool iRecompute) {
  if (!_SidePreference || iRecompute) ComputeSidePreference(iGroup);
  return _SidePreference;
}

// Prefers the face that occurs once in the group when the other one is shared by more or fewer
// pairings. Without a context, a group or its pairings the preference stays as it was, so one
// still at NoSide is tried again at the next call.
void QORAutoMidSurfacePairingFromNeighbours::ComputeSidePreference(QORAutoMidSurfaceFacesGroup* iGroup) {
  List pairings;
  if (!_Context || !iGroup || iGroup->GetPairings(pairings) != S_OK) return;
  int first = 0, second = 0;  // pairings that share one of the faces
  for (QORAutoMidSurfacePairing* pairing : pairings) {
    // A quasi pairing does not count work pairings, so these cannot sway its choice of side. A
    // fillet does count them.
    if (!pairing->_Face1 || !pairing->_Face2 || (GetType() == Quasi && pairing->GetType() == Work)) continue;
    // GetSide looks at both faces of this pairing, so a first face of the other pairing counts
    // here whichever of the two it matches.
    first += GetSide(pairing->_Face1) > 0;
    second += GetSide(pairing->_Face2) > 0;
  }
  // Counts of 1 and 2 give Side1, 2 and 1 give Side2, 2 and 3 give Undecided. Equal counts of 1
  // give BothSides; equal counts of 2 do so only from level 3 on.
  if (first != second)
    _SidePreference = first == 1 ? Side1 : second == 1 ? Side2 : Undecided;
  else
    _SidePreference =
        _Context->GetLevel(QORAutoMidSurfacePilot::QuasiPairing) >= 3 || first == 1 ? BothSides : Undecided;
}

// ------------------------------------------------------------------ one pairing

double Pairing::ComputeAbsoluteWeight() {
  // A pairing without one of its faces weighs nothing. Below level 4 the rest weigh a flat 2,
  // whatever their size.
  if (!_Face1 || !_Face2) return 0;
  if (!_Context || _Context->GetLevel(QORAutoMidSurfacePilot::SuccessRateComputation) < 4) return 2;
  const auto opposite = [&](QORFace* iFace, double iRatio) {
    // The lower bound keeps a face whose ratio is still 0 from wiping out the weight: an area of
    // 200 then counts as 2.
    return _Context->_TopoUtil.ComputeFaceArea(iFace) * std::clamp(iRatio, 0.01, 1.0);
  };
  // The smaller side decides. Areas of 200 and 120 with ratios 0.5 and 1 give 100 and 120, hence
  // 100.
  return std::min(opposite(_Face1, _Side1FacingRatio), opposite(_Face2, _Side2FacingRatio));
}

QORFace* Pairing::GetOppositeFace(const QORFace* iFace) const {
  const int side = GetSide(iFace);
  // Sides are 1 and 2, so 3 - side swaps them. A face that is not in the pairing has side 0 and
  // gets null.
  return side ? GetFace(3 - side) : nullptr;
}
int Pairing::HasFaces(const QORFace* iOne, const QORFace* iOther) const {
  // Nulls are refused first, since two of them would otherwise match a pairing whose faces are
  // both missing.
  return iOne && iOther && ((iOne == _Face1 && iOther == _Face2) || (iOne == _Face2 && iOther == _Face1));
}

const QORMathBox& Pairing::GetBox() {
  // Kept after the first call, so a later change of either face would not show. Exchanging the two
  // faces does no harm, as the box covers both.
  if (_Box) return *_Box;
  _Box = std::make_unique<QORMathBox>();
  for (QORFace* face : {_Face1, _Face2}) {
    QORMathBox box;
    if (face && SUCCEEDED(face->GetBox(box))) _Box->AddBox(box);
  }
  // The margin lets boxes that merely touch overlap. A box that no face contributed to stays
  // empty.
  if (_Context && !_Box->IsEmpty()) _Box->Inflate(_Context->GetLengthTolerance());
  return *_Box;
}

const QORListPtrQOREdge& Pairing::GetBorders() {
  // The size serves as the mark that the borders are known, so a pairing without borders asks the
  // faces again at each call.
  if (!_Borders.Size())
    for (QORFace* face : {_Face1, _Face2})
      if (face) QORGMLumoShapeUtilities::GetBorders(face, _Borders);
  return _Borders;
}

bool Pairing::HaveCommonBorders(QORAutoMidSurfacePairing* iOther) {
  // Fills the border lists of both pairings if need be. The other pairing must not be null.
  return QORGMLumoShapeUtilities::AreConnected(GetBorders(), iOther->GetBorders());
}

void Pairing::Dump(QORVUXOutput& ioOut) const {
  if (_Context) ioOut << "  " << QORAutoMidSurfaceDebug::PairingTypeToString(GetType());
  if (_FacesGroup) ioOut << " - Grp{" << QORkyvObjName(_FacesGroup) << "}";
  ioOut << "  <F_" << QORAutoMidSurfaceDebug::GetTag(_Face1) << ", F_" << QORAutoMidSurfaceDebug::GetTag(_Face2)
        << "> ";
  const bool casted = _Context && _Context->_CastedParts;
  // With casted parts the distance comes from the kind, which prints -1 for a work pairing;
  // otherwise the stored first measure is printed.
  ioOut << "   MinDist=" << (casted ? GetMinDistance() : _MinDistance) << "   MaxDist=" << GetMaxDistance();
  ioOut << "   SidePref=" << _SidePreference << "   InitSidePref=" << _InitialSidePreference;
  if (_MaxFacingRatio <= 0.5) ioOut << "   MaxFR=" << _MaxFacingRatio;
  ioOut << "   SideFR=[" << _Side1FacingRatio << " ; " << _Side2FacingRatio << "]   TrustLevel=" << _TrustLevel << "\n";
}

// ------------------------------------------------------------------ lists

void Pairing::FindPairingsOfFace(const List& iPairings, const QORFace* iFace, List& ioFound, int iType) {
  // A null face has side 0 and finds nothing. Type 0 accepts all kinds.
  for (QORAutoMidSurfacePairing* pairing : iPairings)
    if (pairing && pairing->GetSide(iFace) && (!iType || pairing->GetType() == iType)) ioFound.Append(pairing);
}
void Pairing::GetPairings(const List& iPairings, const QORListPtrQORFace& iFaces, List& ioFound) {
  // One test for both faces, so a pairing with both in the list is appended once.
  for (QORAutoMidSurfacePairing* pairing : iPairings)
    if (pairing && (iFaces.Locate(pairing->_Face1) || iFaces.Locate(pairing->_Face2))) ioFound.Append(pairing);
}
void Pairing::GetFaces(const List& iPairings, QORListPtrQORFace& ioFaces, int iSide) {
  if (iSide < 1 || iSide > 3) return;
  for (QORAutoMidSurfacePairing* pairing : iPairings) {
    if (!pairing) continue;
    // The side is used as two bits: 1 is the first face, 2 the second, 3 both. Faces are appended
    // as they come, so (A,B) and (A,C) with 3 give A, B, A, C.
    if (iSide & 1) ioFaces.Append(pairing->_Face1);
    if (iSide & 2) ioFaces.Append(pairing->_Face2);
  }
}
void Pairing::GetFaces(const List& iPairings, QORListPtrQORFace* ioFaces1, QORListPtrQORFace* ioFaces2) {
  if (ioFaces1) GetFaces(iPairings, *ioFaces1, 1);
  if (ioFaces2) GetFaces(iPairings, *ioFaces2, 2);
}
void Pairing::GetListOfPairings(Context* iContext, const QORFace* iFace, List& oFound, bool iFirstOnly,
                                short iLeastTrust, short iMostTrust) {
  if (!iContext || !iFace) return;
  // Unlike the searches above, this one empties the result first. A null context or face returns
  // before that and leaves the list as it was.
  oFound.RemoveAll();
  // At level 0 the limits of trust are ignored and each pairing with the face is taken.
  const bool all = !iContext->GetLevel(QORAutoMidSurfacePilot::PairingsTL);
  for (auto* pairing : iContext->GetElements<QORAutoMidSurfacePairing>(PairingChain)) {
    const bool isTrusted = pairing->_TrustLevel >= iLeastTrust && pairing->_TrustLevel <= iMostTrust;
    if (!pairing->GetSide(iFace) || !(all || isTrusted)) continue;
    oFound.Append(pairing);
    if (iFirstOnly) return;
  }
}
int Pairing::GetPosition(const List& iPairings, const QORFace* iFace) {
  // These lists count from 1, which leaves 0 free to say that there is none.
  for (int i = 1; i <= iPairings.Size(); i++)
    if (iPairings[i] && iPairings[i]->GetSide(iFace)) return i;
  return 0;
}
int Pairing::GetPosition(const List& iPairings, const QORFace* iOne, const QORFace* iOther) {
  for (int i = 1; i <= iPairings.Size(); i++)
    if (iPairings[i] && iPairings[i]->HasFaces(iOne, iOther)) return i;
  return 0;
}

void Pairing::OrientPairings(const QORListPtrQORFace& iFaces, const List& ioPairings) {
  const auto turn = [](int& ioSide) { ioSide = ioSide == Side1 ? Side2 : ioSide == Side2 ? Side1 : ioSide; };
  for (QORAutoMidSurfacePairing* pairing : ioPairings) {
    // Only the first face is looked up. A pairing with neither face in the list is therefore
    // turned too.
    if (!pairing || iFaces.Locate(pairing->_Face1)) continue;
    std::swap(pairing->_Face1, pairing->_Face2);
    // Ratios and preferences are tied to the face numbers and must turn with the faces. With B in
    // the list, (A,B) with ratios 0.9 and 0.4 and Side1 becomes (B,A) with 0.4 and 0.9 and Side2,
    // which still means A. BothSides, Undecided and NoSide do not change.
    std::swap(pairing->_Side1FacingRatio, pairing->_Side2FacingRatio);
    turn(pairing->_SidePreference), turn(pairing->_InitialSidePreference);
  }
}
