/*
 * Wraps the computation as a topological operator: it gathers inputs and settings, declares the
 * input bodies, runs the implementation and can record itself or print itself as a script.
 * QORCreateHVOConstraintsComputer packs parallel lists into one input structure, and
 * SetSmoothZones may add zone numbers before the run. RunOperator then builds the implementation
 * and copies the settings into its context. Describe and Dump both walk the same input and
 * settings, so a new setting usually concerns all three.
 */
#include "QORhvoConstraintsComputerOpe.h"

#include "Base/Trace.h"
#include "Topology/Objects.h"

QORVUXImplementMetaClass(QORhvoConstraintsComputerOpe, QORTopOperator);

// The laydown tolerance starts at the resolution of the factory. The base surface is mandatory
// here, since declaring the inputs and dumping use it without a test.
QORhvoConstraintsComputerOpe::QORhvoConstraintsComputerOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                           const QORhvoConstraintsInput& iInput)
    : QORTopOperator(iFactory, iData), _input(iInput), _layDownTolerance(iFactory->GetResolution()) {
  QORhvoRequire(iInput.baseSurface);
}

QORhvoConstraintsComputerOpe::~QORhvoConstraintsComputerOpe() = default;

// Expects one number for each shell, constant and variable together: 2 constant and 3 variable
// shells need 5 entries. A second call replaces the zones of the first. Each area must be one of
// the input shells, as the run looks it up among them.
void QORhvoConstraintsComputerOpe::SetSmoothZones(const QORListPtrQORBody& iAreas, const QORRawCollint& iNumbers) {
  QORhvoRequire(iAreas.Size() == iNumbers.Size());
  QORhvoRequire(size_t(iAreas.Size()) == _input.constantShells.size() + _input.variableShells.size());
  _input.smoothZones.clear();
  for (int i = 1; i <= iAreas.Size(); i++) _input.smoothZones.push_back({iAreas[i], short(iNumbers[i])});
}

// Each run starts with a fresh implementation, so pointers and references into the results of an
// earlier run are no longer valid. Failure is told by an exception, not by the returned 1.
int QORhvoConstraintsComputerOpe::RunOperator() {
  _implementation = std::make_unique<QORhvoConstraintsComputerImp>(this, _input);
  QORhvoConstraintsComputerContext& context = _implementation->GetContext();
  // The settings have to be in the context before Run, because RunSteps branches on the run type
  // and modes from its first steps on.
  context.runType = QORhvoConstraintsComputerRunType(_runType);
  context.modelerMode = _mode;
  context.layDownTolerance = _layDownTolerance;
  context.linearDeformation = _linearDeformation;
  context.multiConstantMode = _multiConstantMode;
  context.partialResultMode = _partialResultMode;
  _implementation->Run();
  return 1;
}

// Smooth zones add no body of their own, as they only refer to shells declared here. The base
// class is called last, when the inputs are known.
void QORhvoConstraintsComputerOpe::RequireDefinitionOfInputAndOutputObjects() {
  AddInputBody(_input.baseSurface, QORTopOtherInput);
  for (auto* areas : {&_input.constantShells, &_input.variableShells})
    for (const QORhvoConstraintsInput::Area& area : *areas) AddInputBody(area.body, QORTopOtherInput);
  for (auto* others : {&_input.constantWires, &_input.variableWires, &_input.constantVertices})
    for (const QORhvoConstraintsInput::Valued& other : *others) AddInputBody(other.body, QORTopOtherInput);
  QORTopOperator::RequireDefinitionOfInputAndOutputObjects();
}

// The order of the fields is the record format, and the version tells which of them exist. A
// version 3 record has the run type, noFreeBorder, the constant vertices and the smooth zones, but
// neither _linearDeformation nor _multiConstantMode. A new field needs a higher version and its
// own test, or older records would be read out of step.
void QORhvoConstraintsComputerOpe::Describe(QORRecordFields& ioFields) {
  const short version = ioFields.Version("iVersion", 5);
  // Goes through a local short, which is assigned back afterwards; in a version 1 record, which
  // lacks the field, _runType thus keeps its value.
  short runType = short(_runType);
  if (version >= 2) ioFields("", runType);
  _runType = runType;
  if (version >= 4) ioFields("", _linearDeformation);
  if (version >= 5) ioFields("", _multiConstantMode);
  if (version >= 3) ioFields("", _input.noFreeBorder);
  ioFields.Length("", _layDownTolerance);
  ioFields("", _input.baseSurface);
  using Area = QORhvoConstraintsInput::Area;
  using Valued = QORhvoConstraintsInput::Valued;
  ioFields.Each("", _input.constantShells, [](QORRecordFields& ioRecord, Area& ioArea) {
    ioRecord("", ioArea.body), ioRecord("", ioArea.orientation), ioRecord.Length("", ioArea.value);
  });
  // No value is recorded for a variable shell, as it has none; the same goes for variable wires
  // below.
  ioFields.Each("", _input.variableShells, [](QORRecordFields& ioRecord, Area& ioArea) {
    ioRecord("", ioArea.body), ioRecord("", ioArea.orientation);
  });
  auto valued = [](QORRecordFields& ioRecord, Valued& ioInput) {
    ioRecord("", ioInput.body), ioRecord.Length("", ioInput.value);
  };
  ioFields.Each("", _input.constantWires, valued);
  ioFields.Each("", _input.variableWires, [](QORRecordFields& ioRecord, Valued& ioWire) { ioRecord("", ioWire.body); });
  if (version >= 3) ioFields.Each("", _input.constantVertices, valued);
  if (version >= 2)
    ioFields.Each("", _input.smoothZones, [](QORRecordFields& ioRecord, QORhvoConstraintsInput::Zone& ioZone) {
      ioRecord("", ioZone.area), ioRecord("", ioZone.number);
    });
}

// Only the base surface is needed to construct the operator; it is also the first body that
// RequireDefinitionOfInputAndOutputObjects declares. The other inputs and settings are the fields
// listed in Describe.
QORImplementRecord(QORhvoConstraintsComputerOpe, HVOConstraintsComputer, .header = "") {
  QORhvoConstraintsInput input;
  input.baseSurface = iInputs.Other(1);
  return new QORhvoConstraintsComputerOpe(iFactory, iData, input);
}

void QORhvoConstraintsComputerOpe::Dump(QORVUXOutput& ioOut) {
  // Indexed by _runType, so the order must follow the enumeration of run types.
  static const char* const runs[] = {"ClassicalRun", "FindSmoothContactRun", "AllContactRun", "FindSharpContactRun",
                                     "ClassicalOneSmoothZoneRun"};
  QORTopOperator::Dump(ioOut);
  ioOut << "SET BaseSurface    tag" << _input.baseSurface->GetPersistentTag() << "\nBEGIN HVO_CONSTRAINT_COMPUTER\n"
        << "  SET RUN_TYPE  " << runs[_runType] << "\n";
  // Settings that are off are left out of the script, so a missing line stands for the default.
  if (_linearDeformation) ioOut << "  SET LINEAR_DEFORMATION ON\n";
  if (_multiConstantMode) ioOut << "  SET MULTI_CONSTANT_MODE " << _multiConstantMode << "\n";
  if (_input.noFreeBorder) ioOut << "  SET NO_FREE_BORDER ON\n";
  ioOut << "  SET BASE_SURFACE  BaseSurface\n  SET LAYDOWN_TOLERANCE  " << _layDownTolerance << "\n";
  for (auto& area : _input.constantShells)
    ioOut << "  SET CST_SHELL  tag" << area.body->GetPersistentTag() << "  " << area.orientation << "  " << area.value
          << "\n";
  for (auto& area : _input.variableShells)
    ioOut << "  SET VAR_SHELL  tag" << area.body->GetPersistentTag() << "  " << area.orientation << "\n";
  for (auto& wire : _input.constantWires)
    ioOut << "  SET CST_WIRE   tag" << wire.body->GetPersistentTag() << "  " << wire.value << "\n";
  for (auto& wire : _input.variableWires) ioOut << "  SET VAR_WIRE   tag" << wire.body->GetPersistentTag() << "\n";
  for (auto& vertex : _input.constantVertices)
    ioOut << "  SET CST_VERTEX   tag" << vertex.body->GetPersistentTag() << "  " << vertex.value << "\n";
  for (auto& zone : _input.smoothZones)
    ioOut << "  SET NUM_SMOOTHZONE tag" << zone.area->GetPersistentTag() << "   " << zone.number << "\n";
  ioOut << "  COMPUTE\nEND HVO_CONSTRAINT_COMPUTER\n";
}

// Lists are read by position. Each value list must be at least as long as its list of bodies,
// since it is indexed without a test; only orientations may be missing.
QORhvoConstraintsComputerOpe* QORCreateHVOConstraintsComputer(
    QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBaseSurface, const QORListPtrQORBody& iConstantShells,
    const QORRawColldouble& iConstantValues, const QORRawCollint& iConstantOrientations,
    const QORListPtrQORBody& iVariableShells, const QORRawCollint& iVariableOrientations,
    const QORListPtrQORBody& iConstantWires, const QORRawColldouble& iConstantWireValues,
    const QORListPtrQORBody& iVariableWires, const QORListPtrQORBody& iConstantVertices,
    const QORRawColldouble& iConstantVertexValues) {
  QORhvoConstraintsInput input;
  input.baseSurface = iBaseSurface;
  // Three shells with the single orientation -1 get -1, 0, 0. A 0 means not told, and the assembly
  // skips it when it looks for the first orientation.
  auto orientation = [](const QORRawCollint& iAll, int iRank) { return short(iRank <= iAll.Size() ? iAll[iRank] : 0); };
  for (int i = 1; i <= iConstantShells.Size(); i++)
    input.constantShells.push_back({iConstantShells[i], orientation(iConstantOrientations, i), iConstantValues[i]});
  // The 0 at the end only fills the field: variable shells are later created with a null value
  // pointer. Variable wires do the same.
  for (int i = 1; i <= iVariableShells.Size(); i++)
    input.variableShells.push_back({iVariableShells[i], orientation(iVariableOrientations, i), 0});
  for (int i = 1; i <= iConstantWires.Size(); i++)
    input.constantWires.push_back({iConstantWires[i], iConstantWireValues[i]});
  for (QORBody* wire : iVariableWires) input.variableWires.push_back({wire, 0});
  for (int i = 1; i <= iConstantVertices.Size(); i++)
    input.constantVertices.push_back({iConstantVertices[i], iConstantVertexValues[i]});
  return new QORhvoConstraintsComputerOpe(iFactory, iData, input);
}
