#pragma once
// Questions on the walls of a solid, one pair of faces or one face at a time. All answer from QORWalls::OfStoodUp,
// which is read once for each solid; whoever asks often holds on to it.
#include <memory>

#include "Operators/Walls.h"
#include "Topology/Operator.h"

class QORSoftwareConfiguration;

/// How two faces of a solid look at each other through its matter. Run it, then ask.
class QORExport QORFacePairingAnalyzerOpe : public QORTopOperator {
  QORVUXDeclareMetaClass(QORFacePairingAnalyzerOpe);

 public:
  enum PairingType { NoPairing = 0, Exact = 1, Mirror = 2, Variable = 4 };  // bits for SetEnabledPairingTypes
  QORFacePairingAnalyzerOpe(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid, QORFace* iFace1,
                            QORFace* iFace2, double iMaxDistance);
  void SetEnabledPairingTypes(int iTypes) { _enabled = iTypes; }
  /// Least share of a face that must have the other one opposite, for one type.
  void SetInputMinFacingRatio(double iRatio, int iType);
  void SetInputTolForExactPairing(double iTolerance) { _exactTolerance = iTolerance; }  // change of thickness, mm
  int RunOperator() override;

  long GetRecognizedPairingType(int& oType, int& oMode) const;  // S_OK; mode 1 flat, 2 round
  void GetMinMaxDistance(double& oLeast, double& oMost) const { oLeast = _pair.least, oMost = _pair.most; }
  void GetAverageDistance(double& oMean) const { oMean = _pair.mean; }
  /// The face from which the middle is best offset: 0 the first, 1 the second, else none.
  void GetOffsetReference(int& oReference) const { oReference = _reference; }
  void GetMaxFacingRatio(double& oRatio) const;
  long GetSideFacingRatios(double& oFirst, double& oSecond) const;
  void GetIsFillet(bool& oYes) const { oYes = _isFillet; }
  void GetTrustLevel(int& oLevel) const { oLevel = _trust; }  // 4 a wall … 0 none
  void GetMirrorPlane(QORMathPlane& oPlane) const { oPlane = _pair.middle; }

  // Accepted, without effect.
  void SetComputationMode(int) {}
  void SetPartType(int) {}
  void SetCheckMatterTraversal(short) {}   // always
  void SetForceComputeBothSides(short) {}  // always

 private:
  std::shared_ptr<const QORWalls> _walls;
  QORBody* _solid;
  QORFace* _faces[2];
  double _maxDistance, _exactTolerance = 0, _minRatio[5] = {};
  int _enabled = Exact | Mirror | Variable;
  QORWallPair _pair;  // with its faces in the order of the question
  int _type = NoPairing, _mode = 0, _reference = -1, _trust = 0;
  bool _isFillet = false;
};
QORExport QORFacePairingAnalyzerOpe* QORCreateFacePairingAnalyzerOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                     QORBody* iSolid, QORFace* iFace1, QORFace* iFace2,
                                                                     double iMaxDistance);

/// Whether one face is an offset of another one.
class QORExport QORWallFacesAnalyzer {
 public:
  QORWallFacesAnalyzer(QORFace* iFace1, QORFace* iFace2, QORBody* iSolid);
  int Run();
  bool IsExactOffset() const { return _offset == Exactly; }
  bool IsQuasiOffset() const { return _offset == Nearly; }  // in part, or loosely
  bool IsFilletOffset() const { return _isFillet; }         // round inside and outside a bend

 private:
  std::shared_ptr<const QORWalls> _walls;
  QORFace* _faces[2];
  QORBody* _solid;
  enum { No, Nearly, Exactly } _offset = No;
  bool _isFillet = false;
};
QORExport QORWallFacesAnalyzer* QORCreateWallFacesAnalyzer(QORGeoFactory*, QORSoftwareConfiguration*, QORFace* iFace1,
                                                           QORFace* iFace2, int, int, int, QORBody* iSolid);

/// The faces opposite a start face through the matter, with the thickness between; for one start face after the other.
class QORExport QORThicknessComputationOpe {
 public:
  explicit QORThicknessComputationOpe(QORBody* iSolid) : _solid(iSolid) {}
  void SetInputBody(QORBody* iSolid) { _solid = iSolid, _walls.reset(); }
  void SetListOfBodyFaces(const QORListPtrQORFace& iFaces) { _among = iFaces; }  // preset: all
  void SetMaxThickness(double iMost) { _most = iMost; }                          // 0 = no limit
  void SetStartFace(QORFace* iFace) { _start = iFace; }
  int Run();
  void GetResult(QORRawColldouble& ioLeast, QORRawColldouble& ioMost, QORRawColldouble& ioMean,
                 QORListPtrQORFace& ioFaces) const;

  // Accepted, without effect.
  void SetFaceMode(int) {}

 private:
  std::shared_ptr<const QORWalls> _walls;
  QORBody* _solid;
  QORListPtrQORFace _among;
  double _most = 0;
  QORFace* _start = nullptr;
  std::vector<QORWallPair> _found;  // each with the start face first
};
QORExport QORThicknessComputationOpe* QORCreateThicknessComputationOpe(QORGeoFactory*, QORSoftwareConfiguration*,
                                                                       const QORTopData&, QORBody* iSolid);

class QORExport QORWallAnalyzer {
 public:
  /// S_OK when there are any.
  long GetOppositeFaces(QORBody* iSolid, const QORListPtrQORFace& iAmong, QORFace* iFace, double iMost,
                        QORRawColldouble& ioLeast, QORRawColldouble& ioMost, QORRawColldouble& ioMean,
                        QORListPtrQORFace& ioFaces);
};
QORExport QORWallAnalyzer* QORCreateWallAnalyzer(QORGeoFactory*, QORSoftwareConfiguration*);

/// How thick a solid is, and which faces are its rims.
class QORExport QORGlobalThicknessAnalyserOpe {
 public:
  explicit QORGlobalThicknessAnalyserOpe(QORBody* iSolid) : _solid(iSolid) {}
  int Run();

  bool IsACompliantBody() const { return _most > 0; }        // it has walls
  double GetResultThicknessValue() const { return _most; }   // of its thickest wall
  double GetAverageThicknessValue() const { return _mean; }  // weighted by area
  double GetMinThicknessValue() const { return _least; }     // of its thinnest one
  double GetMaxThicknessValue() const { return _thickest; }  // of what faces each other, wall or not
  void GetLateralFaces(QORListPtrQORFace& ioFaces) const { ioFaces.Append(_rims); }  // from one side to the other
  void GetCandidateLateralFaces(QORListPtrQORFace& ioFaces) const { ioFaces.Append(_candidates); }  // on one side only
  void GetPartiallyLateralFaces(QORListPtrQORFace& ioFaces) const { ioFaces.Append(_partly); }      // a wall as well
  /// 1 one thickness, 2 several, 3 tapered in part, 4 a casting: much of it is no wall.
  int GetThicknessCategory() const { return _category; }

  // Accepted, without effect.
  void SetThicknessType(int) {}
  void SetComputePairingThickness(short) {}
  void SetNeedThicknessCategoryComputation(const double* = 0, const double* = 0) {}

 private:
  QORBody* _solid;
  double _most = 0, _mean = 0, _least = 0, _thickest = 0;
  QORListPtrQORFace _rims, _candidates, _partly;
  int _category = 0;
};
QORExport QORGlobalThicknessAnalyserOpe* QORCreateGlobalThicknessAnalyserOpe(const QORTopData&, QORBody* iSolid);

// The same at once. 0: done, 1: the solid has no walls.
QORExport int QORPGMGlobalThicknessAnalyse(QORBody* iSolid, QORSoftwareConfiguration*, double& oMost, int = 0);
QORExport int QORGlobalThicknessAnalyse(QORBody* iSolid, QORSoftwareConfiguration*, double& oMost,
                                        QORListPtrQORFace& ioLateral, QORListPtrQORFace& ioCandidates, int = 0,
                                        int = 0);
