#pragma once
#include <vector>

#include "Topology/RecordFields.h"

/// What offsets and thickenings share: failing faces, and the settings of their quality.
///
/// Results are tight by construction: there is never a gap or a crease left to heal, so the settings for healing are
/// accepted and have nothing to do.
class QORExport QOROffsetOperator : public QORTopOperator {
  QORVUXDeclareMetaClass(QOROffsetOperator);

 public:
  /// 1: faces that vanish (tight fillets, small holes) are dropped and their neighbours joined; 0 (preset): they fail.
  void SetLocalRegularization(short iOn) { _dropVanished = iOn; }
  /// 0 (preset): all or nothing; 1: failing faces are left out; 2: the same with limits to what may be tried and lost.
  void SetPartialResultMode(int iMode) { _partial = iMode; }
  void SetNbMaxTries(int iTries) { _tries = iTries; }                         // mode 2, preset 15
  void SetStoppingRatioForPartialMode(double iRatio) { _mostLost = iRatio; }  // of all faces, mode 2, preset 0.1
  /// 1 (preset): faces that cross after the move are cut by each other, which may take a minute; 0: they fail.
  void SetCrossingsAllowed(short iOn) { _cutsCrossings = iOn; }
  /// The faces at fault, after a partial result and after a failure: without them the run succeeds.
  void GetTrickyFaces(QORListPtrQORFace& ioFaces) const { ioFaces.Append(_tricky); }
  /// The faces that alone made the run fail, because they vanish: with local regularization it succeeds without them.
  const QORListPtrQORFace& GetVanishedFaces() const { return _vanished; }

  void SetDeviationMode(short iOn) { _deviates = iOn; }
  void SetDeviationAllowed(double iLength) { _deviation = iLength; }  // in deviation mode: gap that edges may have

  // Accepted, without effect.
  void SetOffsetMixte(short, int = 0) {}  // splines are always approximated, by 1e-6

 protected:
  struct Own {
    QORFace* face;
    double first, second;
  };
  QOROffsetOperator(const QORTopData& iData, QORBody* iBody);
  void AppendOwn(QORFace* iFace, double iFirst, double iSecond);
  void DescribeShared(QORRecordFields& ioFields);

  struct Treatment;  // of a shape, by the algorithm of the operator
  int RunPartly(const Treatment& iTreatment);

  QORBody* _body;
  std::vector<Own> _own;  // faces with distances of their own
  short _dropVanished = 0, _deviates = 0, _cutsCrossings = 1;
  int _partial = 0, _tries = 15;
  double _mostLost = 0.1, _deviation = 0;
  QORListPtrQORFace _tricky, _vanished;
};

/// Every face moved along its normal; neighbours meet as before, open borders stay open. A skin gives a skin, a solid a
/// solid. Distance 0 gives a cleaned copy. Between smoothly joined faces with different distances a step opens.
///
///   QORThickPlus offset(data, skin, 2.5);
///   offset.Append(bottom, 4);
///   offset.SetLocalRegularization(1);
///   offset.Run();
class QORExport QORThickPlus : public QOROffsetOperator {
  QORVUXDeclareMetaClass(QORThickPlus);
  QORDeclareRecord();

 public:
  QORThickPlus(const QORTopData& iData, QORBody* iSkin, double iOffset = 0);
  void SetDefaultOffsetValue(double iOffset) { _offset = iOffset; }
  void Append(QORFace* iFace, double iOffset) { AppendOwn(iFace, iOffset, iOffset); }
  void Append(const QORListPtrQORFace& iFaces, double iOffset);
  void SetPropagationOff() { _onlyOwn = true; }  // only appended faces are treated

  /// Face => its offset: Modification (preset) or Creation.
  void SetJournalTypeForFaceOffset(QORVUXJournal::Type iType, QORVUXJournalInfo* iInfo = 0);

  int RunOperator() override;

  // Accepted, without effect.
  void SetSharpBorderMode(short) {}  // free borders always move along the normal
  void SetG0Hermetization(short) {}
  void SetG0HermetizationTarget(double) {}
  void SetG1Smoothing(short) {}
  void SetG1SmoothingTarget(double) {}
  void SetJournalForBioffsetFaceFromInternalEdge(short) {}  // an inner edge => its step: always reported (Creation)

 private:
  double _offset;
  bool _onlyOwn = false;
  QORVUXJournal::Type _faceType = QORVUXJournal::Modification;
  int _faceInfo = 0;
};

class QORExport QORThick : public QORThickPlus {
  QORVUXDeclareMetaClass(QORThick);

 public:
  QORThick(const QORTopData& iData, QORBody* iShell, int = 0) : QORThickPlus(iData, iShell) {}

  // Accepted, without effect.
  void SetApproxOffsetMode(int, int) {}  // splines are always answered for
};

/// The solids between two offsets of a skin, in either order; 0 is the skin itself.
/// Face => face at the first offset (Modification, info 1) and at the second (Creation, info 2); border edge => side.
class QORExport QORThickSurfacePlus : public QOROffsetOperator {
  QORVUXDeclareMetaClass(QORThickSurfacePlus);
  QORDeclareRecord();

 public:
  QORThickSurfacePlus(const QORTopData& iData, QORBody* iSkin, double iOffset1, double iOffset2);
  void Append(QORFace* iFace, double iOffset1, double iOffset2) { AppendOwn(iFace, iOffset1, iOffset2); }

  int RunOperator() override;

  // Accepted, without effect.
  void SetG1HealingMode(short) {}
  void SetConstantThickness(short) {}

 private:
  double _offset1, _offset2;
};
