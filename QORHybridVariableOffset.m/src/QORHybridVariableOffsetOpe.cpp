/*
 * Forms the operator that callers see around QORHybridVariableOffsetImp. Inputs and options are
 * passed on to the implementation or written straight into its context, RunOperator starts the
 * computation and publishes the result, and the getters fetch errors and failed faces afterwards.
 * The second half stores and restores an operator: one Describe() serves both directions, going
 * through plain record structs, and on reading it replays them through the same Append methods
 * that callers use. The order of the fields there is the storage format.
 */
#include "QORHybridVariableOffsetOpe.h"

#include "Base/Trace.h"
#include "QORHybridVariableOffsetImp.h"
#include "QORHybridVariableOffsetMessages.h"
#include "QORhvoInput.h"
#include "QORhvoSubBodyOffset.h"
#include "QORhvoUtil.h"
#include "Topology/Places.h"

QORVUXImplementMetaClass(QORHybridVariableOffsetOpe, QORTopOperator);

using Context = QORhvoHybridVariableOffsetContext;

QORHybridVariableOffsetOpe* QORCreateTopHybridVariableOffset(const QORTopData& iData, QORBody* iBaseSurface) {
  QORhvoTrace() << "HybridVariableOffset -- Beginning of the creation.\n";
  // The check must come before the constructor, which already reads the factory from this surface
  // to set up its base class.
  if (!iBaseSurface) QORError::Throw(new QORTopOpInError(QORhvoNullInput, "QORTopologicalOperators"));
  return new QORHybridVariableOffsetOpe(iData, iBaseSurface);
}

// The base class has to be complete before the implementation is made, since that asks its owner
// for the software configuration at once.
QORHybridVariableOffsetOpe::QORHybridVariableOffsetOpe(const QORTopData& iData, QORBody* iBaseSurface)
    : QORTopOperator(QORhvoNeeded(iBaseSurface)->GetFactory(), iData),
      _implementation(std::make_unique<QORHybridVariableOffsetImp>(this, iBaseSurface)) {}

QORHybridVariableOffsetOpe::~QORHybridVariableOffsetOpe() {
  // Destroyed by hand so that the trace below is written when the implementation has gone, and
  // while the operator it refers to still exists.
  _implementation.reset();
  QORhvoTrace() << "HybridVariableOffset -- End of the destruction\n";
}

// ------------------------------------------------------------------ inputs

void QORHybridVariableOffsetOpe::AppendSubBody(QORBody* iShell, short iOrientation,
                                               const QORListPtrQORFace& iFacesToRemove, const double* iValue) {
  _implementation->AppendSubBody(iShell, iOrientation, iFacesToRemove, iValue);
}
void QORHybridVariableOffsetOpe::AppendFacesToRemoveToSubBody(QORBody* iShell, const QORListPtrQORFace& iFaces) {
  _implementation->AppendFacesToRemoveToSubBody(iShell, iFaces);
}
void QORHybridVariableOffsetOpe::AppendWireBody(QORBody* iWire, const double* iStart, const double* iEnd) {
  _implementation->AppendWireBody(iWire, iStart, iEnd);
}
void QORHybridVariableOffsetOpe::AppendWireBody(QORBody* iWire, const QORListValQORMathPoint& iPlaces,
                                                const QORRawColldouble& iValues) {
  _implementation->AppendWireBody(iWire, iPlaces, iValues);
}
void QORHybridVariableOffsetOpe::AppendMediumWireBody(QORBody* iWire, double iValue) {
  _implementation->AppendMediumWireBody(iWire, iValue);
}
void QORHybridVariableOffsetOpe::AppendVertexBody(QORBody* iVertex, double iValue) {
  // The point goes into the context without a detour through the implementation. No pointer is
  // kept here, so the constructor has to enter the object there, where Describe() later looks for
  // it.
  new QORhvoInputVertex(&_implementation->GetContext(), iVertex, iValue);
}

// ------------------------------------------------------------------ options

#define OPTION(Setter, Type, field) \
  void QORHybridVariableOffsetOpe::Setter(Type iValue) { _implementation->GetContext().field = iValue; }
// These setters write into the context without a check, and the computation reads the fields, so
// they must be called before it runs. The last call wins: SetMediumCurveMode replaces both the
// preset from the environment and the 3 that AppendMediumWireBody sets. The laydown tolerance has
// a lower limit and therefore a setter of its own below.
OPTION(SetMultiConstantMode, short, multiConstantMode)
OPTION(SetTangentMultiConstantAllowedMode, short, tangentMultiConstantAllowedMode)
OPTION(SetMediumCurveMode, short, mediumCurveMode)
OPTION(SetCompositeOptionsMode, short, compositeOptionsMode)
OPTION(SetLinearDeformationMode, short, linearDeformationMode)
OPTION(SetVariableAreasAutomaticSplit, short, variableAreasAutomaticSplit)
OPTION(SetPartialResultMode, short, partialResultMode)
OPTION(SetOffsetMixte, unsigned char, offsetMixte)
OPTION(SetLocalRegularization, unsigned char, localRegularization)
OPTION(SetThickSurfaceMode, unsigned char, thickSurfaceMode)
OPTION(SetVolumicSimplificationMode, short, volumicSimplificationMode)
OPTION(SetG0Hermetization, short, g0Hermetization)
OPTION(SetG0HermetizationTarget, double, g0HermetizationTarget)
OPTION(SetG1Smoothing, short, g1Smoothing)
OPTION(SetG1SmoothingTarget, double, g1SmoothingTarget)
OPTION(SetDeviationMode, unsigned char, deviationMode)
OPTION(SetDeviationAllowed, double, deviationAllowed)
#undef OPTION
void QORHybridVariableOffsetOpe::SetLayDownTolerance(double iTolerance) {
  _implementation->SetLayDownTolerance(iTolerance);
}
void QORHybridVariableOffsetOpe::SetVUXProgressBar(QORVUXProgressBar* iBar) {
  RequireExtensible()->SetParentProgressBar(iBar, 0, 100);
}
// Can be const although it writes, because the context is reached through a pointer and is not
// part of the operator itself. A mode above 0 makes the final join give its result a name.
void QORHybridVariableOffsetOpe::SetVUXMode(short iMode) const { _implementation->GetContext().modelerMode = iMode; }

// ------------------------------------------------------------------ results

void QORHybridVariableOffsetOpe::GetErrorWithPartialResultMode(QORError*& oError) const {
  // With partial results, faces that fail during the offset do not make the run throw; the error
  // that tells of them is fetched here instead.
  oError = _implementation->GetKeptError();
}
void QORHybridVariableOffsetOpe::GetOffsetErrorOnSubShellBody(QORBody* iShell, QORError*& oError) const {
  // The shell must have been given to AppendSubBody before, as the context looks the area up by
  // it.
  oError = _implementation->GetContext().GetSubBodyOffset(iShell, true)->GetOffsetError();
}
void QORHybridVariableOffsetOpe::GetTrickyFacesOnSubShellBody(QORBody* iShell, QORListPtrQORFace& oFaces) const {
  _implementation->GetContext().GetSubBodyOffset(iShell, true)->GetTrickyFaces(oFaces, true);
}

int QORHybridVariableOffsetOpe::RunOperator() {
  // Once there is a result, a further call changes nothing, even if inputs or options were altered
  // in between. After a throw there is none, and the computation would start again.
  if (_implementation->GetResult()) return 1;
  _implementation->Run();
  SetResult(_implementation->GetResult());
  return 1;
}

void QORHybridVariableOffsetOpe::RequireDefinitionOfInputAndOutputObjects() {
  const Context& context = _implementation->GetContext();
  // The base surface must be declared first: the record takes it back as the first of the other
  // inputs. The base class is called last, when all bodies have been added.
  AddInputBody(context.GetInputBody(), QORTopOtherInput);
  for (QORhvoSubBodyOffset* area : context.GetInputSubBodies()) AddInputBody(area->_BodyToOffset, QORTopOtherInput);
  for (QORhvoInputWire* wire : context.GetInputWires()) AddInputBody(wire->_WireBody, QORTopOtherInput);
  for (QORhvoInputVertex* vertex : context.GetInputVertices()) AddInputBody(vertex->_VertexBody, QORTopOtherInput);
  QORTopOperator::RequireDefinitionOfInputAndOutputObjects();
}

void QORHybridVariableOffsetOpe::Dump(QORVUXOutput& ioOut) {
  QORTopOperator::Dump(ioOut);
  _implementation->Dump(ioOut);
}
void QORHybridVariableOffsetOpe::DumpOutput(QORVUXOutput& ioOut) {
  QORTopOperator::DumpOutput(ioOut);
  _implementation->DumpOutput(ioOut);
}

// ------------------------------------------------------------------ record

namespace {

// Holds what AppendSubBody needs to make the area again. The value is stored only if the flag
// before it is set, so on reading the flag is known in time: a variable area takes up body,
// orientation, 0 and the faces, with no value between.
struct AreaRecord {
  QORBody* body = nullptr;
  short orientation = 1, isConstant = 0;
  double value = 0;
  QORListPtrQORFace facesToRemove;

  void Describe(QORRecordFields& ioFields) {
    ioFields("", body), ioFields("", orientation), ioFields("", isConstant);
    if (isConstant) ioFields.Length("", value);
    ioFields("", facesToRemove);
  }
};

// Each end has a flag of its own, followed by its value only if set. A wire with just a start
// value of 2 is stored as body, 1, 2, 0. On reading, a missing end becomes a null pointer again,
// which is not the same as a value of 0.
struct WireRecord {
  QORBody* body = nullptr;
  short hasFirst = 0, hasLast = 0;
  double first = 0, last = 0;

  void Describe(QORRecordFields& ioFields) {
    ioFields("", body), ioFields("", hasFirst);
    if (hasFirst) ioFields.Length("", first);
    ioFields("", hasLast);
    if (hasLast) ioFields.Length("", last);
  }
};

// Serves for points as well as for medium wires, which both have exactly one value.
struct ValueRecord {
  QORBody* body = nullptr;
  double value = 0;
  void Describe(QORRecordFields& ioFields) { ioFields("", body), ioFields.Length("", value); }
};

// On reading the vector comes in empty and is filled; on writing it already holds the records.
template <class Record>
void DescribeAll(QORRecordFields& ioFields, std::vector<Record>& ioRecords) {
  ioFields.Each("", ioRecords, [](QORRecordFields& ioRecord, Record& ioOne) { ioOne.Describe(ioRecord); });
}

}  // namespace

// Older blocks lack fields: these keep their presets.
void QORHybridVariableOffsetImp::Describe(QORRecordFields& ioFields) {
  // Taken before any field is handled, as the lists for writing are filled first. Below mode 2 a
  // medium curve is written among the ordinary wires, with the flags for both its ends.
  const bool isReading = ioFields.IsReading(), keepsMediumApart = _context.mediumCurveMode >= 2;
  std::vector<AreaRecord> areas;
  std::vector<WireRecord> wires;
  std::vector<ValueRecord> vertices, mediumWires;
  if (!isReading) {
    // Creation order is kept so that the replay on reading enters the inputs in the same sequence.
    // Orientation and faces are those the caller gave, not those the computation has reached
    // since.
    for (auto* area : _context.GetChainMaster(Context::SubBody)->GetInCreationOrder<QORhvoSubBodyOffset>())
      if (area->_ComesFromInputData)
        areas.push_back({area->_BodyToOffset, area->_Given.orientation, area->_Given.isConstant,
                         area->_ConstantOffsetValueVsSubBody, area->_Given.facesToRemove});
    for (auto* wire : _context.GetChainMaster(Context::InputW)->GetInCreationOrder<QORhvoInputWire>())
      if (keepsMediumApart && wire->_InputWireType == MediumCurveInputWireConstraint)
        mediumWires.push_back({wire->_WireBody, wire->_FirstValue});
      else
        wires.push_back(
            {wire->_WireBody, wire->HasFirstValue(), wire->HasLastValue(), wire->_FirstValue, wire->_LastValue});
    for (auto* vertex : _context.GetChainMaster(Context::InputV)->GetInCreationOrder<QORhvoInputVertex>())
      vertices.push_back({vertex->_VertexBody, vertex->_Value});
  }

  // Writing uses 11, reading gets the number of the block. A block of version 4, for instance, has
  // the points and partialResultMode but no compositeOptionsMode. A new field needs a higher
  // number and a test for it.
  const short version = ioFields.Version("iVersion", 11);
  DescribeAll(ioFields, areas);
  DescribeAll(ioFields, wires);
  if (version >= 3) DescribeAll(ioFields, vertices);
  if (version >= 4) ioFields("", _context.partialResultMode);
  ioFields("", _context.multiConstantMode);
  if (version >= 5) ioFields("", _context.compositeOptionsMode);
  // The fields do not follow the order of their versions: 7 stands before 6. A block of version 7
  // holds both in this order, so the two lines must not be swapped.
  if (version >= 7) ioFields("", _context.linearDeformationMode);
  if (version >= 6) ioFields("", _context.tangentMultiConstantAllowedMode);
  if (version >= 2) {
    // A local copy goes through the setter, so that a tolerance read from a block meets the same
    // lower limit as one from a caller. On writing this sets the present value again.
    double tolerance = _context.layDownTolerance;
    ioFields("", _context.mediumCurveMode);
    ioFields.Length("", tolerance);
    SetLayDownTolerance(tolerance);
  }
  if (version >= 8) {
    // Both go through locals because the value is stored even when its flag is not set. In that
    // case it is read past and the preset in the context stays.
    double deviation = _context.deviationAllowed;
    bool hasDeviation = _context.deviationMode;
    ioFields("", _context.offsetMixte), ioFields("", _context.localRegularization);
    ioFields.Length("", deviation), ioFields("", hasDeviation);
    if (hasDeviation) _context.deviationMode = true, _context.deviationAllowed = deviation;
  }
  DescribeAll(ioFields, mediumWires);
  if (version >= 9) ioFields("", _context.thickSurfaceMode);
  if (version >= 10) ioFields("", _context.volumicSimplificationMode);
  if (version >= 11) {
    // A stored 0 leaves the preset alone: with a preset of 1, reading 0 keeps 1 and reading 2
    // gives 2. On writing the option simply gets its own value back.
    auto unlessZero = [&](short& ioOption) {
      short value = ioOption;
      ioFields("", value);
      if (value) ioOption = value;
    };
    unlessZero(_context.variableAreasAutomaticSplit);
    unlessZero(_context.g0Hermetization);
    ioFields.Length("", _context.g0HermetizationTarget);
    unlessZero(_context.g1Smoothing);
    ioFields("", _context.g1SmoothingTarget);
  }

  // The inputs are made only now, when all fields have been read. Medium wires must come after the
  // stored mediumCurveMode, because AppendMediumWireBody sets it to 3 and reading the field later
  // would undo that.
  if (!isReading) return;
  for (const AreaRecord& area : areas)
    AppendSubBody(area.body, area.orientation, area.facesToRemove, area.isConstant ? &area.value : nullptr);
  for (const WireRecord& wire : wires)
    AppendWireBody(wire.body, wire.hasFirst ? &wire.first : nullptr, wire.hasLast ? &wire.last : nullptr);
  for (const ValueRecord& vertex : vertices) new QORhvoInputVertex(&_context, vertex.body, vertex.value);
  for (const ValueRecord& wire : mediumWires) AppendMediumWireBody(wire.body, wire.value);
}

void QORHybridVariableOffsetOpe::Describe(QORRecordFields& ioFields) { _implementation->Describe(ioFields); }

// Only the base surface is needed to construct the operator; areas, wires, points and options come
// from Describe().
QORImplementRecord(QORHybridVariableOffsetOpe, HybridVariableOffset, .header = "") {
  return new QORHybridVariableOffsetOpe(iData, iInputs.Other(1));
}
