#pragma once
#include "Topology/CellTables.h"
#include "Walls/Pairing.h"

/// One wall of the part: its faces on side 1, those on side 2, the pairings that bind them, and how its middle is to be
/// built.
///
///   QORListPtrQORFace side1, side2;
///   group->GetSmoothFaces(side1), group->GetSmoothFacesPaired(side2);
class QORExport QORAutoMidSurfaceFacesGroup : public QORkyvAutoMidSurfaceAlgoElt {
  QORVUXDeclareMetaClass(QORAutoMidSurfaceFacesGroup);

 public:
  /// Types and sides are those of QORAutoMidSurfacePairing.
  using Pairing = QORAutoMidSurfacePairing;

  explicit QORAutoMidSurfaceFacesGroup(QORkyvAutoMidSurfaceContext* iContext)
      : QORkyvAutoMidSurfaceAlgoElt(iContext, FacesGroupChain) {}
  /// Work pairings join with the thickness of the others.
  static long CreateFacesGroup(QORkyvAutoMidSurfaceContext* iContext,
                               const QORListPtrQORAutoMidSurfacePairing& iPairings,
                               const QORListPtrQORAutoMidSurfacePairing& iWorkPairings,
                               QORAutoMidSurfaceFacesGroup*& oGroup);
  /// One for each wall: pairings whose faces go on smoothly into each other on both sides.
  static long CreateByPropagation(QORkyvAutoMidSurfaceContext* iContext,
                                  const QORListPtrQORAutoMidSurfacePairing& iPairings,
                                  QORListPtrQORAutoMidSurfaceFacesGroup& ioGroups);

  // Content.
  long AddPairing(QORAutoMidSurfacePairing* iPairing);
  long AddPairing(const QORListPtrQORAutoMidSurfacePairing& iPairings);
  /// The flag is set when a side has lost a face with it.
  long RemovePairing(QORAutoMidSurfacePairing* iPairing, short& ioBordersChanged);
  long AddPairArc(QORAutoMidSurfaceArc* iArc);

  // Faces. A side is 1 or 2; outputs are replaced, and left alone when there is nothing (S_FALSE).
  void UpdateSmoothFaces(bool iForce);
  long GetSmoothFaces(QORListPtrQORFace& oFaces);
  long GetSmoothFacesPaired(QORListPtrQORFace& oFaces);
  long GetSmoothFaces(int iSide, QORListPtrQORFace& oFaces);
  virtual void GetAllFaces(QORListPtrQORFace& oFaces, bool iWithoutWork);

  // Outline of each side: outer edges, and those of its holes. Side 3: both sides.
  long ComputeSmoothFaceBorders(bool iForce, int iSide);
  long GetSmoothFaceBorders(QORListPtrQOREdge& oOuter, QORListPtrQOREdge& oInner) const;
  long GetSmoothFacePairedBorders(QORListPtrQOREdge& oOuter, QORListPtrQOREdge& oInner) const;
  long GetSmoothFaceBorders(int iSide, QORListPtrQOREdge& oOuter, QORListPtrQOREdge& oInner) const;

  // The rim.
  long GetLateralFaces(QORListPtrQORFace& oFaces) const;
  long GetLateralEdges(QORListPtrQOREdge& oEdges) const;
  long SetLateralFaces(const QORListPtrQORFace& iFaces);
  long SetLateralEdges(const QORListPtrQOREdge& iEdges);
  void SetIsSelfConnectedFaces(bool iYes) { _IsSelfConnected[0] = iYes; }
  void SetIsSelfConnectedFacesPaired(bool iYes) { _IsSelfConnected[1] = iYes; }

  // Pairings.
  using Pairings = QORListPtrQORAutoMidSurfacePairing;
  long GetPairings(Pairings& oPairings, bool iWithoutWork = false) const;
  long GetPairingsByType(Pairings& oExact, Pairings& oVariable, Pairings& oQuasi, Pairings& oMirror) const;
  long GetPairingsByType(Pairings& oExact, Pairings& oVariable, Pairings& oMirror) const;
  long CountPairingsByType(int& oExact, int& oVariable, int& oQuasi, int& oMirror) const;
  bool HasNoExactOrQuasiPairing() const;

  // Thickness, and where the middle lies.
  long ComputeDistances();
  long GetDistances(double& oLeast, double& oMost, double& oMean);
  long SetDistances(double iLeast, double iMost, double iMean);
  long GetMinDistance(double& oLeast) const { return oLeast = _MinDist, S_OK; }
  long GetOffsetDistance(double& oDistance) const { return oDistance = _OffsetDist, S_OK; }
  long GetOffsetRatio(double& oRatio) const { return oRatio = _OffsetRatio, S_OK; }
  long SetOffsetDistance(double iDistance) { return _OffsetDist = iDistance, S_OK; }
  long SetOffsetRatio(double iRatio) { return _OffsetRatio = iRatio, S_OK; }

  // How its middle is built, and from which side.
  long ComputeBuildableType(int& oType);
  long ComputeSidePreference(int iMode, int& oSide);
  long GetSidePreference(int& oSide) const { return oSide = _SidePreference, S_OK; }
  bool IsSidePreferenceImposed() const { return _SidePreferenceImposed; }  // by a rule of last resort
  /// Whether one plane lies midway all over the wall; else whether a wire along its rim can be swept.
  long AnalyzeMirrorPlane(short& oIsMirrorPlane, short& oIsMiddleWireExtrusion) const;

  // Whether it is a wall at all, and which of its pairings are.
  bool IsParasite();
  long CleanBorderPairings();
  int AreSidesConnected();
  int HasSmoothAdjacentFaces() const;
  short CanBeMergedWith(QORAutoMidSurfaceFacesGroup* iOther);

  // How much of it reached the result.
  double ComputeAbsoluteWeight() override;
  double ComputeReconnectionRatio(QORPersistentBody* iResult);
  void SetReconnectionRatio(double iShare) { _Reconnection = iShare; }  // known better than by its faces
  double ComputeSuccessRate(QORPersistentBody* iResult) override { return ComputeReconnectionRatio(iResult); }
  bool IsCountedInSuccessRate();

  void Dump(QORVUXOutput& ioOut) const override;

  short _TrustLevel = 4;  // 0: a parasite

 private:
  struct Outline {
    QORListPtrQOREdge outer, inner;
  };
  QORBody* GetInputBody() const;
  int ComputeThicknessModes();                                                   // gives the buildable type
  Pairings GetQuasiPairingNeighbours(QORAutoMidSurfacePairing* iPairing) const;  // exact ones beside it

  QORListPtrQORFace _Sides[2];  // a face for each pairing, in their order
  Pairings _ListOfPairingFaces, _ListOfQuasiPairingFaces;
  bool _SmoothFacesUpToDate = false;
  int _SidePreference = Pairing::NoSide, _BuildableType = Pairing::NotComputed;
  bool _SidePreferenceImposed = false;
  Outline _Outlines[2];
  QORListPtrQOREdge _lateralEdges;
  QORListPtrQORFace _lateralFaces;
  bool _IsSelfConnected[2] = {false, false};
  QORListPtrQORAutoMidSurfaceArc _ListOfPairArcs;
  double _Reconnection = -1;
  double _OffsetDist = 0, _MinDist = 0, _MaxDist = 0, _AverageDist = 0, _OffsetRatio = 0.5;
  QORMathBox _Box;
};
