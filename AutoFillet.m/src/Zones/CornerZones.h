#pragma once
// Corners of fillets: what their creators see in them decides how the kernel closes them (QORDynFilletCorner).
//
//   three of one kind and radius      tritangent: one ball touches all faces, and closes the corner
//   three of both kinds               the odd one goes first, the others run over it
//   a ridge that goes on as a notch   turning back: each runs out in a point, the notch first
//   all fade out                      pointed: each runs out in a point, and nothing is left to be closed
//   two that both come back there     twisted, on a ring with a ridge along it and one round it: a patch
//   edges between them stay sharp,    degenerated: two that lead to one vertex end in a mitre there, without a surface
//   as on a parting                   between them
//   at the end of a wall whose top    degenerated, too: the ribbons along the wall have met in that fillet. The kernel
//   has a fillet of its own           ends them as in any other run
//   any others                        balls where all are alike and those of neighbours meet, else a patch

#include "AutoBase/HardZone.h"
#include "Zones/LinearZones.h"

// ------------------------------------------------------------------ zones

class QORAutoFilletHardZone : public QORAutoBaseHardZone, public QORAutoFilletRequester {
  QORVUXDeclareMetaClass(QORAutoFilletHardZone);

 public:
  explicit QORAutoFilletHardZone(QORTopOracle* iOracle);
  const char* GetZoneTypeName() override { return "FilletHardZone"; }
  void CreateConstructor() override;
  QORAutoFilletHardZone* GetAsFilletHardZone() override { return this; }
  bool IsPointed() const { return _pointed; }
  void SetPointed(bool iOn) { _pointed = iOn; }
  bool IsFilled() const { return _filled; }
  void SetFilled(bool iOn) { _filled = iOn; }               // by a patch, though balls may meet there
  void SetBesideSharpEdges() { _besideSharpEdges = true; }  // these stay between its ribbons

 private:
  bool _pointed = false, _filled = false, _besideSharpEdges = false;
};

class QORAutoFilletTritangentZone : public QORAutoFilletHardZone {
  QORVUXDeclareMetaClass(QORAutoFilletTritangentZone);

 public:
  using QORAutoFilletHardZone::QORAutoFilletHardZone;
  const char* GetZoneTypeName() override { return "TritangentZone"; }
  void CreateConstructor() override { CreateSphericalZoneConstructor(); }
  void CreateSphericalZoneConstructor();
  QORAutoFilletTritangentZoneInit* GetTritangentZoneInit() const { return _init; }
  void SetTritangentZoneInit(QORAutoFilletTritangentZoneInit* iInit);

 private:
  QORAutoFilletTritangentZoneInit* _init = nullptr;
};

class QORAutoFilletMultiConvexityCornerCuttingElement;

class QORAutoFilletMultiConvexityCornerZone : public QORAutoFilletHardZone {
  QORVUXDeclareMetaClass(QORAutoFilletMultiConvexityCornerZone);

 public:
  QORAutoFilletMultiConvexityCornerZone(QORTopOracle* iOracle, QORAutoFilletBitangentLinearZone* iOdd)
      : QORAutoFilletHardZone(iOracle), _odd(iOdd) {}
  double GetBuildCostEstimation() override { return 4687.5; }
  const char* GetZoneTypeName() override { return "MultiConvexityCornerZone"; }
  QORAutoFilletMultiConvexityCornerZone* GetAsMultiConvexityCornerZone() override { return this; }
  void CreateCornerConstructor();
  void CreateConstructor() override { CreateCornerConstructor(); }

  QORAutoFilletBitangentLinearZone* GetOddZone() const { return _odd; }  // the only one of its kind
  QORAutoFilletMultiConvexityCornerCuttingElement* GetCuttingElement() const { return _cut; }
  void SetCuttingElement(QORAutoFilletMultiConvexityCornerCuttingElement* iCut) { _cut = iCut; }

 private:
  QORAutoFilletBitangentLinearZone* _odd;
  QORAutoFilletMultiConvexityCornerCuttingElement* _cut = nullptr;
};

class QORAutoFilletTurningBackZone : public QORAutoFilletHardZone {
  QORVUXDeclareMetaClass(QORAutoFilletTurningBackZone);

 public:
  using QORAutoFilletHardZone::QORAutoFilletHardZone;
  double GetBuildCostEstimation() override { return 68750; }
  void CreateConstructor() override;
  /// That of a kind: +1 the ridge, -1 the notch.
  QORAutoFilletBitangentLinearZone* GetLinearZone(int iOrientation) const { return _zones[iOrientation < 0]; }
  void SetLinearZone(QORAutoFilletBitangentLinearZone* iZone, int iOrientation) { _zones[iOrientation < 0] = iZone; }
  int GetMeetingEnd(int iOrientation) const { return _meetingEnds[iOrientation < 0]; }  // its end at the corner
  void SetMeetingEnd(int iEnd, int iOrientation) { _meetingEnds[iOrientation < 0] = iEnd; }

 private:
  QORAutoFilletBitangentLinearZone* _zones[2] = {};
  int _meetingEnds[2] = {};
};

// ------------------------------------------------------------------ what prepares them

class QORAutoFilletHardZoneInit : public QORAutoBaseHardZoneInit {
  QORVUXDeclareMetaClass(QORAutoFilletHardZoneInit);

 public:
  using QORAutoBaseHardZoneInit::QORAutoBaseHardZoneInit;
  void CreateConstructor() override;
};

/// The ball that touches the three faces of a corner.
class QORAutoFilletTritangentZoneInit : public QORAutoFilletHardZoneInit {
  QORVUXDeclareMetaClass(QORAutoFilletTritangentZoneInit);

 public:
  QORAutoFilletTritangentZoneInit(QORTopOracle* iOracle, QORAutoFilletTritangentZone* iZone);
  double GetBuildCostEstimation() override { return 0; }
  void CreateConstructor() override { CreateReconvergerConstructor(); }
  void CreateReconvergerConstructor();
  /// Those of the ribbons that end there; E_FAIL when they differ.
  long GetRadiusAndOrientation(double& oRadius, int& oOrientation) const;

  bool HasBall() const { return _hasBall; }
  void SetBallFound() { _hasBall = true; }

 private:
  bool _hasBall = false;
};

/// Cuts the odd ribbon of a corner where the others run over it.
class QORAutoFilletMultiConvexityCornerCuttingElement : public QORAutoBaseCuttingElement {
  QORVUXDeclareMetaClass(QORAutoFilletMultiConvexityCornerCuttingElement);

 public:
  QORAutoFilletMultiConvexityCornerCuttingElement(QORAutoFilletMultiConvexityCornerZone* iZone,
                                                  QORAutoFilletBitangentLinearZoneInit* iOdd)
      : QORAutoBaseCuttingElement(QORVUXCheck(iZone)->GetOracle()), _zone(iZone), _odd(iOdd) {}
  double GetBuildCostEstimation() override { return 1562.5; }
  void GetCuttingBody(QORPersistentBody*& oBody, QORPersistentCell*& oSecond) override { oBody = 0, oSecond = 0; }
  void CreateConstructor();
  QORAutoFilletMultiConvexityCornerZone* GetZone() const { return _zone; }
  QORAutoFilletBitangentLinearZoneInit* GetOddInit() const { return _odd; }

 private:
  QORAutoFilletMultiConvexityCornerZone* _zone;
  QORAutoFilletBitangentLinearZoneInit* _odd;
};
