/*
 * Keeps the input and settings of one run of the constraints computer, together with the object
 * that holds its answers. Settings have to be made before RunOperator; GetAnswers is for
 * afterwards. The answers belong to this operator, so a reference to them must not outlive it.
 */
#pragma once
#include "QORhvoConstraintsComputerImp.h"
#include "Topology/RecordFields.h"

/// The constraints computer as an operator, so that a run can be recorded and replayed by itself.
class QORExport QORhvoConstraintsComputerOpe : public QORTopOperator {
  QORVUXDeclareMetaClass(QORhvoConstraintsComputerOpe);
  QORDeclareRecord();

 public:
  QORhvoConstraintsComputerOpe(QORGeoFactory* iFactory, const QORTopData& iData, const QORhvoConstraintsInput& iInput);
  ~QORhvoConstraintsComputerOpe() override;

  // The run types share one field: the last of these four calls wins, and without one the run
  // stays a ClassicalRun.
  void SetFindSmoothContactRun() { _runType = FindSmoothContactRun; }
  void SetAllContactRun() { _runType = AllContactRun; }
  void SetFindSharpContactRun() { _runType = FindSharpContactRun; }
  void SetClassicalOneSmoothZoneRun() { _runType = ClassicalOneSmoothZoneRun; }
  void SetVUXMode(short iMode) { _mode = iMode; }
  void SetLayDownTolerance(double iTolerance) { _layDownTolerance = iTolerance; }
  void SetLinearDeformation(short iOn) { _linearDeformation = iOn; }
  void SetMultiConstantMode(short iMode) { _multiConstantMode = iMode; }
  void SetPartialResultMode(short iMode) { _partialResultMode = iMode; }
  void SetNoFreeBorder(bool iOn) { _input.noFreeBorder = iOn; }
  // Both lists go together by rank: the number at a place is the zone of the area at that place.
  void SetSmoothZones(const QORListPtrQORBody& iAreas, const QORRawCollint& iNumbers);  // of all areas

  int RunOperator() override;  // 1
  void RequireDefinitionOfInputAndOutputObjects() override;
  void Dump(QORVUXOutput& ioOut) override;
  /// What the run has found; raises before it.
  const QORhvoConstraintsComputerImp& GetAnswers() const { return *QORhvoNeeded(_implementation.get()); }

 private:
  // QORhvoConstraintsComputerImp keeps a reference to its input, not a copy. Declared before
  // _implementation, this one is destroyed after it.
  QORhvoConstraintsInput _input;
  int _runType = ClassicalRun;
  short _mode = 0, _linearDeformation = 0, _multiConstantMode = 1, _partialResultMode = 0;
  double _layDownTolerance;
  std::unique_ptr<QORhvoConstraintsComputerImp> _implementation;
};

// Values and orientations are matched to bodies by rank, so each list must keep the order of its
// bodies. Variable wires come without values.
QORExport QORhvoConstraintsComputerOpe* QORCreateHVOConstraintsComputer(
    QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBaseSurface, const QORListPtrQORBody& iConstantShells,
    const QORRawColldouble& iConstantValues, const QORRawCollint& iConstantOrientations,
    const QORListPtrQORBody& iVariableShells, const QORRawCollint& iVariableOrientations,
    const QORListPtrQORBody& iConstantWires, const QORRawColldouble& iConstantWireValues,
    const QORListPtrQORBody& iVariableWires, const QORListPtrQORBody& iConstantVertices,
    const QORRawColldouble& iConstantVertexValues);
