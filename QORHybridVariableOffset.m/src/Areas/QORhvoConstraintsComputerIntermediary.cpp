/*
 * Turns areas, wires and points into input for the constraints computer, runs it, and hands its
 * answers back to areas and smooth zones. The Compute methods share one order: gather into _Input,
 * create the computer, choose the kind of run, run it, read the answers. _ConstantAreas and
 * _VariableAreas stay in step with the shells in _Input, so that an index in an answer leads to
 * its area. The computer is dropped once its answers are read, except after ComputeAllContacts,
 * because AreInContact asks it later.
 */
#include "QORhvoConstraintsComputerIntermediary.h"

#include "Base/AtEnd.h"
#include "Base/Trace.h"
#include "QORHybridVariableOffsetMessages.h"
#include "QORhvoInput.h"
#include "QORhvoSmoothZone.h"
#include "QORhvoUtil.h"
#include "Topology/Places.h"

using Context = QORhvoHybridVariableOffsetContext;

QORhvoConstraintsComputerIntermediary::QORhvoConstraintsComputerIntermediary(Context* iContext, QORBody* iBaseSurface)
    : QORhvoAlgoElt(iContext, iContext->GetChainMaster(Context::CCInter)), _BaseSurface(QORhvoNeeded(iBaseSurface)) {}

QORhvoConstraintsComputerIntermediary::~QORhvoConstraintsComputerIntermediary() = default;

// Starts from an empty input, so wires and points must be gathered after it. Divided areas are
// passed over. With iGrown the extrapolated body is taken where an area has one, else the
// original. Raises an error when no area is left.
void QORhvoConstraintsComputerIntermediary::GatherSubBodies(const std::vector<QORhvoSubBodyOffset*>& iAreas,
                                                            bool iGrown) {
  _Input = {};
  _Input.baseSurface = _BaseSurface;
  _ConstantAreas.clear(), _VariableAreas.clear();
  for (QORhvoSubBodyOffset* area : iAreas) {
    if (!area->IsToOffset()) continue;
    QORBody* const body =
        iGrown && area->_ExtrapolatedBodyToOffset ? area->_ExtrapolatedBodyToOffset : area->_BodyToOffset;
    // Shell and area go into matching lists at the same position; the answers are read by that
    // index.
    const bool isConstant = area->_OffsetKind == QORhvoSubBodyOffset::Constant;
    (isConstant ? _Input.constantShells : _Input.variableShells)
        .push_back({body, area->_OriVsBase, isConstant ? area->_ConstantOffsetValueVsSubBody : 0});
    (isConstant ? _ConstantAreas : _VariableAreas).push_back(area);
  }
  if (!_ConstantAreas.empty() || !_VariableAreas.empty()) return;
  QORhvoTrace() << "HybridVariableOffset Error -- No input surface.\n";
  QORFail(QORhvoNoSurface, GetContext()->GetFactory());
}

void QORhvoConstraintsComputerIntermediary::GatherInputs() {
  GatherSubBodies(Main().GetSubBodies());
  for (QORhvoInputWire* wire : Main().GetInputWires()) {
    // Two equal values make a wire constant: 2 and 2 give a constant wire, 2 and 5 a variable one
    // with a valued point at each end. A medium curve with different values is not passed on as a
    // wire, but its end points are.
    const bool hasTwo = wire->HasLastValue() && wire->_LastValue != wire->_FirstValue;
    if (wire->_InputWireType == ConstantInputWireConstraint || (wire->HasLastValue() && !hasTwo))
      _Input.constantWires.push_back({wire->_WireBody, wire->_FirstValue});
    else if (wire->_InputWireType != MediumCurveInputWireConstraint)
      _Input.variableWires.push_back({wire->_WireBody, 0});
    if (hasTwo) GatherEndValues(*wire);
  }
  // These come after the wires, so GatherEndValues compares its points just with those of earlier
  // wires.
  for (QORhvoInputVertex* vertex : Main().GetInputVertices())
    _Input.constantVertices.push_back({vertex->_VertexBody, vertex->_Value});
}

// A wire with two values runs between points that have them. Where it goes on in another one they are one point.
void QORhvoConstraintsComputerIntermediary::GatherEndValues(const QORhvoInputWire& iWire) {
  // The ends of a closed wire are one vertex, which cannot have two values such as 2 and 5 at
  // once. This is raised as an error that shows the edges.
  if (QORhvoUtil::IsClosed(iWire._WireBody)) {
    QORListPtrQORCell edges;
    iWire._WireBody->GetCells(1, edges);
    QORFail(QORhvoTearing, GetContext()->GetFactory(), edges);
  }
  QORVertex* ends[2];
  QORhvoUtil::GetEnds(iWire._WireBody, ends);
  for (int end : {0, 1}) {
    const double value = end ? iWire._LastValue : iWire._FirstValue;
    // Both value and place must agree. Wires from 2 to 5 and from 5 to 8 that meet at the 5 give
    // three points, while ends that meet with different values stay two.
    const auto isHere = [&](const QORhvoConstraintsInput::Valued& known) {
      QORListPtrQORCell place;
      known.body->GetCells(0, place);
      return GetContext()->AreSameValues(known.value, value) &&
             QORhvoUtil::AreVerticesConfused(place[1]->CastToVertex(), ends[end], GetContext()->GetResolution());
    };
    if (std::ranges::any_of(_Input.constantVertices, isHere)) continue;
    QORBody* const point = QORhvoUtil::CreateDomainsBody(*GetContext(), ends[end]);
    GetContext()->AddBodyToClean(point);
    _Input.constantVertices.push_back({point, value});
  }
}

// Takes _Input as it stands, so gathering has to be finished before. The kind of run is set by the
// caller between this and RunComputer.
void QORhvoConstraintsComputerIntermediary::CreateComputer() {
  const Context& context = Main();
  if (!context.GetPilot().NewConstraintComputer) QORFail(QORhvoLevelTooOld, context.GetFactory());
  static const int noFreeBorder = QORMathDebug::integerGetEnv("QORVariableOffset_NoFreeBorder");
  const bool isComposite = context.compositeOptionsMode || context.linearDeformationMode;
  // Free borders are ruled out by the environment variable, by the composite or linear deformation
  // modes, or by valued points from thick surface level 2 on.
  _Input.noFreeBorder =
      noFreeBorder || isComposite || (context.GetPilot().ThickSurfaceLevel >= 2 && !context.GetInputVertices().empty());
  _Computer = std::make_unique<QORhvoConstraintsComputerOpe>(context.GetFactory(), context.GetData(), _Input);
  // Warnings are collected in the computer, and RunComputer passes them on to the context.
  if (context.IsWarningModeOn()) _Computer->SetWarningMode(QORVUXWarningCollect);
  _Computer->SetLayDownTolerance(context.layDownTolerance);
  _Computer->SetLinearDeformation(isComposite);
  if (context.multiConstantMode) _Computer->SetMultiConstantMode(context.multiConstantMode);
  if (context.partialResultMode && context.GetPilot().AnomaliesLevel >= 2)
    _Computer->SetPartialResultMode(context.partialResultMode);
  _Computer->SetVUXMode(context.modelerMode);
}

void QORhvoConstraintsComputerIntermediary::RunComputer() {
  bool done = false;
  // If Run raises, done is still false and the trace is written while the error goes on to the
  // caller.
  const QORAtEnd tell([&] {
    if (!done) QORhvoTrace() << "HybridVariableOffset Error -- VarOffsetInputBuild Operator Error.\n";
  });
  _Computer->Run();
  done = true;
  GetContext()->TransferWarnings(_Computer.get());
  // The joined body and the border faces are kept in members, because most callers drop the
  // computer soon after. The context is told to clean up the body.
  _JoinedBody = Answers().GetJoinedBody();
  GetContext()->AddBodyToClean(_JoinedBody);
  Answers().GetConstantBorderFaces(_ConstantBorderFaces);
}

void QORhvoConstraintsComputerIntermediary::DistributeWiresToSubBodies() {
  for (size_t i = 0; i < _VariableAreas.size(); i++) {
    std::vector<QORhvoWireLines> variable, constant;
    for (const QORhvoInitShellBodyWires::Wire& wire : Answers().GetVariableWiresOfVariableShell(int(i)))
      variable.push_back({wire.body, wire.start, wire.end, {}, {}});
    // A constant wire has one value, so its start also serves as its end.
    for (const QORhvoInitShellBodyWires::Wire& wire : Answers().GetConstantWiresOfVariableShell(int(i)))
      constant.push_back({wire.body, wire.start, wire.start, {}, {}});
    for (auto* wires : {&variable, &constant})
      for (QORhvoWireLines& wire : *wires) {
        // Lines and values are appended together, so that the same position in both lists
        // describes one crossing.
        for (const QORhvoConstraintsComputerImp::VertexConstraint& vertex :
             Answers().GetVertexConstraintsOfVariableShell(int(i)))
          if (wire.body == vertex.wire) wire.lines.Append(vertex.line), wire.values.Append(vertex.value);
        GetContext()->AddBodyToClean(wire.body);
      }
    _VariableAreas[i]->AddVariableWires(variable);
    _VariableAreas[i]->AddConstantWires(constant);
  }
}

// With a zone, just its areas are taken, in their grown form and without input wires or points.
// Without one, the whole input is used. When there is no variable area nothing is computed, and
// the usage list stays empty.
void QORhvoConstraintsComputerIntermediary::ComputeConstraints(const QORhvoSmoothZone* iZone) {
  iZone ? GatherSubBodies(iZone->GetSubBodies(), true) : GatherInputs();
  _ConstantUsage.clear();
  if (_VariableAreas.empty()) return;
  CreateComputer();
  if (iZone) _Computer->SetClassicalOneSmoothZoneRun();
  RunComputer();
  DistributeWiresToSubBodies();
  // Usage is recorded for the whole input only: in a single zone, constants from elsewhere would
  // not appear.
  if (!iZone && Main().multiConstantMode) _ConstantUsage = Answers().GetConstantShellsUsage();
  _Computer.reset();
}

// An area counts with those that are offset together with it, that surround its zone, or that came from the same input.
void QORhvoConstraintsComputerIntermediary::CheckConstantsUsed() const {
  if (_ConstantUsage.empty() || Main().multiConstantMode != 1 || Main().partialResultMode >= 2) return;
  QORListPtrQORVUXDiagnosis diagnoses;
  QORListPtrQORCell places;
  for (size_t i = 0; i < _ConstantAreas.size(); i++) {
    const QORhvoSubBodyOffset* const area = _ConstantAreas[i];
    if (_ConstantUsage[i] || area->_ConnectedConstantSubBodies) continue;
    if (area->_SmoothZone && area->_SmoothZone->HasNeighbours()) continue;
    bool isSiblingUsed = false;
    // If an input was divided into two areas and one of them is used, the other is excused too.
    for (size_t j = 0; j < _ConstantAreas.size(); j++)
      isSiblingUsed |= area->_FatherSubBodyOffset && _ConstantUsage[j] &&
                       _ConstantAreas[j]->_FatherSubBodyOffset == area->_FatherSubBodyOffset;
    if (isSiblingUsed) continue;
    area->_BodyToOffset->GetCells(2, places);
    QORhvoTrace() << "  HybridVariableOffset - Constant body not use: tag" << area->_BodyToOffset->GetPersistentTag()
                  << "\n";
  }
  // The faces of all unused areas are collected first, so that one error shows them together.
  if (places.Size()) QORFail(QORhvoConstantNotUsed, GetContext()->GetFactory(), places);
}

// Runs even when there are no variable areas, since contacts between constant ones count as well.
void QORhvoConstraintsComputerIntermediary::ComputeAllContacts(const std::vector<QORhvoSubBodyOffset*>& iAreas) {
  GatherSubBodies(iAreas);
  CreateComputer();
  _Computer->SetAllContactRun();
  RunComputer();
}

// Needs ComputeAllContacts before it, with both areas among those given. They are recognised by
// _BodyToOffset, the body that was gathered then.
bool QORhvoConstraintsComputerIntermediary::AreInContact(const QORhvoSubBodyOffset* iFirst,
                                                         const QORhvoSubBodyOffset* iSecond, bool iSmoothOnly) const {
  return Answers().AreInContact(iFirst->_BodyToOffset, iSecond->_BodyToOffset, iSmoothOnly);
}

void QORhvoConstraintsComputerIntermediary::ComputeSmoothContacts() {
  GatherSubBodies(Main().GetSubBodies());
  if (_VariableAreas.empty()) return;
  CreateComputer();
  _Computer->SetFindSmoothContactRun();
  RunComputer();
  for (QORhvoSubBodyOffset* area : _ConstantAreas) {
    // In multi-constant mode 2 an area whose offset is practically zero is not split.
    if (Main().multiConstantMode == 2 && std::abs(area->_ConstantOffsetValueVsSubBody) < GetContext()->GetResolution())
      continue;
    QORListPtrQORFace faces;
    Answers().GetSmoothContactFaces(area->_BodyToOffset, faces);
    area->SplitAlongSmoothContact(faces);
  }
  // The computer goes only after the contact faces of each area have been read.
  _Computer.reset();
}

// Smooth zones must exist already, as an area without one raises an error here. Bodies and zone
// numbers are listed in step, which tells the computer to which zone a body belongs.
void QORhvoConstraintsComputerIntermediary::ComputeSharpContacts() {
  GatherInputs();
  if (_VariableAreas.empty()) return;
  CreateComputer();
  _Computer->SetFindSharpContactRun();
  QORListPtrQORBody bodies;
  QORRawCollint zones;
  for (const auto* areas : {&_ConstantAreas, &_VariableAreas})
    for (const QORhvoSubBodyOffset* area : *areas)
      bodies.Append(area->_BodyToOffset), zones.Append(QORhvoNeeded(area->_SmoothZone)->GetNumber());
  _Computer->SetSmoothZones(bodies, zones);
  RunComputer();
  DistributeSubSetConstraints();
  _Computer.reset();
}

// Contacts name the other zone by its number, which the chain turns back into the element. A zone
// without contacts is given an empty list, so that each zone has its data set.
void QORhvoConstraintsComputerIntermediary::DistributeSubSetConstraints() {
  const QORhvoChainMaster* const chain = GetContext()->GetChainMaster(Context::SthZone);
  for (QORhvoSmoothZone* zone : Main().GetSmoothZones()) {
    std::vector<QORhvoSmoothZone::Contact> contacts;
    for (const QORhvoConstraintsComputerImp::SubSetConstraint& found :
         Answers().GetSubSetConstraints(zone->GetNumber())) {
      auto* const neighbour = static_cast<QORhvoSmoothZone*>(chain->GetElementFromNumber(found.otherZone));
      contacts.push_back({found.wire, found.extrapolation, found.convexity, QORhvoNeeded(neighbour)});
      GetContext()->AddBodyToClean(found.wire);
    }
    zone->SetExtrapolationData(std::move(contacts));
  }
}
