/*
 * Carries out the constraint computation: it turns the inputs into elements, sews the shells into
 * one joined body, settles the constraint of each link edge, lays wires and points down on the
 * result and derives the final constraints. The steps pass data on through the chains of the
 * context, which All reads, and through _JoinedBody and _AssembleJournal. The run type decides how
 * far RunSteps goes and which of the questions at the end may be asked. Those questions only read
 * what a run has left behind, so Run comes first.
 */
#include "QORhvoConstraintsComputerImp.h"

#include "Base/AtEnd.h"
#include "Base/Trace.h"
#include "Operators/Assemble.h"
#include "QORhvoAnomaly.h"
#include "QORhvoLinkCell.h"
#include "QORhvoLinkEdgeSubSet.h"
#include "QORhvoUtil.h"
#include "QORhvoUtilOperator.h"
#include "QORhvoVisualDebug.h"
#include "Topology/Journal.h"
#include "Topology/Objects.h"

using Context = QORhvoConstraintsComputerContext;

QORhvoConstraintsComputerImp::QORhvoConstraintsComputerImp(QORTopOperator* iOwner, const QORhvoConstraintsInput& iInput)
    : _input(iInput), _context(new Context(iInput.baseSurface, iOwner)) {}

QORhvoConstraintsComputerImp::~QORhvoConstraintsComputerImp() = default;

void QORhvoConstraintsComputerImp::Run() {
  static const char* const names[] = {"_ClassicalRun", "_FindSmoothContactRun", "_AllContactRun",
                                      "_FindSharpContactRun", "_FindSharpContactRun"};
  // The guard acts when Run is left, also by an exception, so the elements of a failed run can
  // still be looked at.
  const QORAtEnd dump([&] {
    VisualDebug();
    _context->DumpElements(names[_context->runType]);
  });
  RunSteps();
}

// Also of a run that has failed.
void QORhvoConstraintsComputerImp::VisualDebug() const {
  if (_context->modelerMode < 1) return;
  QORhvoVisualDebug show(*_context);
  // QORTry tells of a failure by its result, so an error in the display ends in a message and does
  // not replace the outcome of the run. The calls are chained: if the first one fails, the others
  // are skipped.
  if (QORTry([&] { show.ShowBorderWires(), show.ShowLinkBodies(), show.ShowFinalWires(); }))
    QORVUXOutput::GetErr() << " Visual debug error\n";
}

// The order is binding, as each step reads elements made by earlier ones. AllContactRun ends once
// the neighbours are known, FindSmoothContactRun once the link edges are filtered. Anomalies
// become errors or warnings in a ClassicalRun only; other runs just leave them in their chain.
void QORhvoConstraintsComputerImp::RunSteps() {
  CreateInitElements();
  PrepareInitElements();
  AssembleInitBodies();
  if (_context->runType == AllContactRun) return;
  if (_input.noFreeBorder && _context->runType == ClassicalRun) ReadFreeBordersAsVariable();
  ComputeLinkEdges();
  if (_context->runType == FindSmoothContactRun) return;
  LayDownInitWires();
  LayDownInitVertices();
  const auto anomalies = All<QORhvoAnomaly>(Context::Anomaly);
  // This run does not throw on a fatal anomaly; it stops quietly, without final constraints.
  if (_context->runType == ClassicalOneSmoothZoneRun &&
      std::any_of(anomalies.begin(), anomalies.end(), [](QORhvoAnomaly* anomaly) { return anomaly->IsFatal(); }))
    return;
  ComputeFinalConstraints();
  if (_context->runType != ClassicalRun) return;
  ThrowErrorFromAnomalies();
  AppendWarningsFromAnomalies();
}

// The new elements are not kept here: they enter chains of the context, where the later steps find
// them. A null value pointer marks an input as variable.
void QORhvoConstraintsComputerImp::CreateInitElements() {
  for (const QORhvoConstraintsInput::Area& area : _input.variableShells)
    new QORhvoInitShellBody(_context.get(), area.body, nullptr, area.orientation);
  for (const QORhvoConstraintsInput::Area& area : _input.constantShells)
    new QORhvoInitShellBody(_context.get(), area.body, &area.value, area.orientation);
  // Comes after both shell loops, because FindShell can only find areas that already have their
  // element.
  for (const QORhvoConstraintsInput::Zone& zone : _input.smoothZones)
    FindShell(zone.area)->smoothZoneNumber = zone.number;
  for (const QORhvoConstraintsInput::Valued& wire : _input.variableWires)
    new QORhvoInitWireBody(_context.get(), wire.body, nullptr);
  // Judges a body by its first domain: dimension 1 for a wire, 0 for a vertex. Constant inputs
  // that are empty or of another dimension are passed over without a message.
  auto isOf = [](QORBody* body, int dimension) {
    return body->GetNbDomains() > 0 && body->GetDomain(1)->GetDimension() == dimension;
  };
  for (const QORhvoConstraintsInput::Valued& wire : _input.constantWires)
    if (isOf(wire.body, 1)) new QORhvoInitWireBody(_context.get(), wire.body, &wire.value);
  for (const QORhvoConstraintsInput::Valued& vertex : _input.constantVertices)
    if (isOf(vertex.body, 0)) new QORhvoInitVertexBody(_context.get(), vertex.body, vertex.value);
}

// Must run before the assembly, which walks the border wires made here to create the link cells.
void QORhvoConstraintsComputerImp::PrepareInitElements() {
  for (auto* area : All<QORhvoInitShellBody>(Context::ItShellB)) area->CreateBorderWires();
  for (auto* wire : All<QORhvoInitWireBody>(Context::ItWireB)) wire->CreateBorderWire();
  for (auto* vertex : All<QORhvoInitVertexBody>(Context::ItVrtxB)) vertex->CreateBorderWire();
}

// Sews all input shells into _JoinedBody and ties their borders to it. At least one shell is
// required. With orientations 0, -1, 1 the first one told is -1, so that one is used for all link
// cells and the result is turned.
void QORhvoConstraintsComputerImp::AssembleInitBodies() {
  QORListPtrQORBody bodies;
  short orientation = 0;  // the first one that is told
  for (auto* area : All<QORhvoInitShellBody>(Context::ItShellB)) {
    bodies.Append(area->GetBody());
    if (!orientation) orientation = area->GetOrientation();
  }
  QORhvoRequire(bodies.Size() > 0);
  // Kept as a member because GetConstantBorderFaces still needs it after the run to follow input
  // faces into the result.
  _AssembleJournal = std::make_unique<QORVUXJournalList>(_context->GetConfiguration());
  const std::unique_ptr<QORHybAssemble> assemble(
      QORCreateNewTopAssemble(_context->GetFactory(), _context->GetData(_AssembleJournal.get()), bodies));
  assemble->SetTolerance(QORhvoUtilOperator::GetSewingTolerance(*_context, bodies, 100 * _context->GetResolution()));
  assemble->SetKeepSmallEdges(1);
  assemble->KeepInformationClasses();
  // Stays false if the operator throws, and only then does the guard below write its trace.
  bool done = false;
  const QORAtEnd tell([&] {
    if (!done) QORhvoTrace() << "HybridVariableOffset Error -- Assemble Operator Error of all input shells.\n";
  });
  assemble->Run();
  done = true;
  // Borders of variable shells make their link cells before those of constant shells. Border wires
  // of input wires and vertices are left out by the cast; they come in later through LayDown. The
  // operator must still be alive here, since CreateLinkCells reads from it.
  for (QORhvoConstraintKind kind : {VariableConstraint, ConstantConstraint})
    for (auto* wire : All<QORhvoBorderWire>(Context::BrWire))
      if (wire->GetInitBody()->GetConstraintType() == kind && dynamic_cast<QORhvoInitShellBody*>(wire->GetInitBody()))
        wire->CreateLinkCells(assemble.get(), orientation);
  _JoinedBody = assemble->GetResult();
  if (orientation == -1) OrientJoinedBody();
  if (_context->modelerMode > 0) QORhvoUtil::PutNameAndColor(_JoinedBody, "JoinedBody");
}

// The first area looks the other way than the base surface.
void QORhvoConstraintsComputerImp::OrientJoinedBody() {
  // From here on _JoinedBody is the turned copy, which the laying down and the vertex checks work
  // with. The body it replaces goes to the context for cleaning.
  QORBody* const turned = QORhvoUtil::CreateInverted(*_context, _JoinedBody);
  _context->AddBodyToClean(_JoinedBody);
  _JoinedBody = turned;
}

// Raises a variable link edge to MultiVariableConstraint if it has border edges. Unless
// multiConstantMode is 2, the wire of its first border edge must also not be free. It runs before
// ComputeLinkEdges so that the new kind is in place when the final constraints are computed.
void QORhvoConstraintsComputerImp::ReadFreeBordersAsVariable() {
  for (auto* link : All<QORhvoLinkEdge>(Context::LkEdge))
    if (link->GetConstraintType() == VariableConstraint && link->GetBorderEdges().Size() &&
        (_context->multiConstantMode == 2 || !link->GetBorderEdges()[1]->GetBorderWire()->IsFree()))
      link->SetConstraintType(MultiVariableConstraint);
}

// An AllContactRun never gets here, so the last branch is left to the search for sharp contacts.
void QORhvoConstraintsComputerImp::ComputeLinkEdges() {
  for (auto* link : All<QORhvoLinkEdge>(Context::LkEdge))
    if (_context->IsClassical())
      link->ComputeFinalConstraint();
    else if (_context->runType == FindSmoothContactRun)
      link->FilterSmoothContact();
    else
      link->FilterSharpContact();
}

void QORhvoConstraintsComputerImp::LayDownInitWires() {
  for (auto* wire : All<QORhvoInitWireBody>(Context::ItWireB)) wire->LayDown(_JoinedBody);
}
void QORhvoConstraintsComputerImp::LayDownInitVertices() {
  for (auto* vertex : All<QORhvoInitVertexBody>(Context::ItVrtxB)) vertex->LayDown(_JoinedBody);
}

void QORhvoConstraintsComputerImp::ComputeFinalConstraints() {
  if (_context->IsClassical()) {
    std::vector<QORhvoInitShellBody*> variable = All<QORhvoInitShellBody>(Context::ItShellB);
    std::erase_if(variable, [](auto* area) { return area->GetConstraintType() != VariableConstraint; });
    // Two passes on purpose: the subsets of all variable areas are made before the first area
    // turns its own into final wires.
    for (QORhvoInitShellBody* area : variable) area->CreateLinkEdgeSubSets();
    // Final wires are computed in both classical runs, but only a ClassicalRun records an anomaly
    // for a shell that gets none.
    for (QORhvoInitShellBody* area : variable) area->CheckConstantConstraint(_context->runType == ClassicalRun);
  } else {
    GroupSharpContacts();
  }
  CheckVertices();
  for (auto* vertex : All<QORhvoLinkVertex>(Context::LkVertex))
    vertex->ComputeFinalValue(_input.noFreeBorder, _JoinedBody);
}

// Contacts of the same two zones, in chains where they come so.
void QORhvoConstraintsComputerImp::GroupSharpContacts() {
  QORhvoLinkEdgeSubSet* last = nullptr;
  for (auto* link : All<QORhvoLinkEdge>(Context::LkEdge)) {
    // In mode 2 a sharp link edge between constant and variable counts even if it is no longer
    // alive, unless its sharpness is fading.
    const bool wins = _context->multiConstantMode == 2 && link->GetSharpness() != FadingLinkEdge &&
                      link->GetConstraintType() == ConstantVariableConstraint;
    if (!link->IsSharp() || (link->status != QORhvoLinkCell::Alive && !wins)) continue;
    if (last && last->AddLinkEdge(link)) continue;
    // Cleared so that, after the search, null means that no set has taken the edge.
    last = nullptr;
    for (auto* set : All<QORhvoLinkEdgeSubSet>(Context::LkSubSet))
      if (*set->GetSharpContact() == link->GetSmoothZonePair() && set->AddLinkEdge(link)) {
        last = set;
        break;
      }
    if (!last) last = new QORhvoLinkEdgeSubSet(_context.get(), link);
  }
  // Waits until all edges are handed out, as a set may still grow up to the last one.
  for (auto* set : All<QORhvoLinkEdgeSubSet>(Context::LkSubSet)) set->CreateFinalWires();
}

// A point is reported if it was not used and meets no other constraint, or if it splits a wire
// where the border of the joined body is not tangent. A splitting point without a layDownVertex is
// reported too; the test for it also keeps null out of the tangency check.
void QORhvoConstraintsComputerImp::CheckVertices() {
  for (auto* point : All<QORhvoInitVertexBody>(Context::ItVrtxB)) {
    if (point->usage == QORhvoInitVertexBody::Unused && !point->meetsOtherConstraint)
      new QORhvoAnomalyNotUsedVertex(_context.get(), point->GetVertex());
    if (point->usage == QORhvoInitVertexBody::SplitsWire &&
        !(point->layDownVertex && QORhvoUtil::CheckBoundaryTangencyAtVertex(point->layDownVertex, _JoinedBody)))
      new QORhvoAnomalySplittingWireVertex(_context.get(), point->GetVertex());
  }
}

// One diagnosis for each kind, with all its places.
void QORhvoConstraintsComputerImp::ThrowErrorFromAnomalies() {
  QORListPtrQORVUXDiagnosis diagnoses;
  for (auto* anomaly : All<QORhvoAnomaly>(Context::Anomaly)) {
    if (!anomaly->IsFatal()) continue;
    QORVUXDiagnosis* const diagnosis = anomaly->CreateDiagnosis();
    const auto known = std::find_if(diagnoses.begin(), diagnoses.end(), [&](QORVUXDiagnosis* other) {
      return anomaly->GetMessageKey() == std::string(other->GetKey());
    });
    if (known == diagnoses.end()) {
      diagnoses.Append(diagnosis);
      continue;
    }
    // Both locations are read into the same lists, so the merge relies on GetLocation adding to
    // them and not emptying them first.
    QORListPtrQORBody places, surroundings;
    (*known)->GetLocation(places, surroundings);
    diagnosis->GetLocation(places, surroundings);
    (*known)->SetLocation(places, surroundings);
    diagnosis->Release();
  }
  // Called with an empty list as well; the warnings are only reached if it returns.
  QORhvoUtil::ThrowDiagnosesAsError(diagnoses);
}

// Unlike errors, warnings are not merged: each anomaly that is not fatal gives its own.
void QORhvoConstraintsComputerImp::AppendWarningsFromAnomalies() {
  if (!_context->IsWarningModeOn()) return;
  for (auto* anomaly : All<QORhvoAnomaly>(Context::Anomaly)) {
    if (anomaly->IsFatal()) continue;
    QORVUXDiagnosis* const diagnosis = anomaly->CreateDiagnosis();
    _context->GetOperator()->AppendWarning(diagnosis);
    diagnosis->Release();
  }
}

// ------------------------------------------------------------------ questions

QORhvoInitShellBody* QORhvoConstraintsComputerImp::FindShell(const QORBody* iBody) const {
  for (auto* area : All<QORhvoInitShellBody>(Context::ItShellB))
    if (area->GetBody() == iBody) return area;
  return QORhvoNeeded<QORhvoInitShellBody>(nullptr);
}

// The rank counts from 0 in the order of the variable shells as given: with two shells, 0 and 1
// are valid.
QORhvoInitShellBody* QORhvoConstraintsComputerImp::GetVariableInitShellBody(int iRank) const {
  QORhvoRequire(iRank >= 0 && iRank < int(_input.variableShells.size()));
  return FindShell(_input.variableShells[iRank].body);
}

bool QORhvoConstraintsComputerImp::AreInContact(QORBody* iShell1, QORBody* iShell2, bool iSmoothOnly) const {
  QORhvoRequire(_context->runType == AllContactRun);
  return FindShell(iShell1)->IsNeighbour(FindShell(iShell2), iSmoothOnly);
}

void QORhvoConstraintsComputerImp::GetSmoothContactFaces(QORBody* iShell, QORListPtrQORFace& oFaces) const {
  QORhvoRequire(_context->runType == FindSmoothContactRun);
  oFaces.RemoveAll();
  for (QORhvoInitShell* shell : FindShell(iShell)->GetInitShells())
    for (QORhvoBorderWire* wire : shell->GetBorderWires()) wire->GetInitFacesWithLinkEdges(oFaces);
}

// Border edges know the faces of the input shells, while callers want those of the assembled body,
// so each face is followed through the journal. One face may have several images, and several
// edges may lead to the same face, hence AppendUnique.
void QORhvoConstraintsComputerImp::GetConstantBorderFaces(QORListPtrQORFace& oFaces) const {
  oFaces.RemoveAll();
  for (auto* link : All<QORhvoLinkEdge>(Context::LkEdge)) {
    if (!link->GetFinalConstraint() ||
        link->GetFinalConstraint()->_FinalConstraintType != QORhvoLinkEdgeFinalConstraint::Constant)
      continue;
    for (QORhvoBorderEdge* edge : link->GetBorderEdges()) {
      if (!edge->GetInitFace() || !edge->IsOnConstantBody()) continue;
      QORListPtrQORCell images;
      QORhvoUtilJournal::GetAfterCellsFromJournal(edge->GetInitFace(), _AssembleJournal.get(), images);
      for (QORCell* image : images)
        if (image->CastToFace()) oFaces.AppendUnique(image->CastToFace());
    }
  }
}

// Sees each contact from the side of iZone. For a contact of zones 1 and 2 asked with iZone 2,
// side 1 matches: the entry gets the extrapolation of side 1 and names zone 1 as the other one.
// Zone 0 is refused.
std::vector<QORhvoConstraintsComputerImp::SubSetConstraint> QORhvoConstraintsComputerImp::GetSubSetConstraints(
    int iZone) const {
  QORhvoRequire(iZone != 0);
  std::vector<SubSetConstraint> constraints;
  for (auto* set : All<QORhvoLinkEdgeSubSet>(Context::LkSubSet)) {
    const int* const zones = set->GetSharpContact()->_SmoothZoneNumTab;
    for (int side : {0, 1})
      if (zones[side] == iZone)
        for (QORhvoFinalWire* wire : set->GetFinalWires())
          constraints.push_back({wire->GetBody(), wire->GetExtrapolation(side), wire->GetConvexity(), zones[1 - side]});
  }
  return constraints;
}

// One answer for each constant shell, in input order, so callers can match them by position.
std::vector<bool> QORhvoConstraintsComputerImp::GetConstantShellsUsage() const {
  std::vector<bool> usage;
  for (const QORhvoConstraintsInput::Area& area : _input.constantShells)
    usage.push_back(FindShell(area.body)->HasVariableNeighbour());
  return usage;
}

// The reference points into the element of the shell, so it must not outlive this object and its
// context.
const std::vector<QORhvoInitShellBodyWires::Wire>& QORhvoConstraintsComputerImp::GetConstantWiresOfVariableShell(
    int iVariableShell) const {
  return GetVariableInitShellBody(iVariableShell)->wires.constant;
}
const std::vector<QORhvoInitShellBodyWires::Wire>& QORhvoConstraintsComputerImp::GetVariableWiresOfVariableShell(
    int iVariableShell) const {
  return GetVariableInitShellBody(iVariableShell)->wires.variable;
}

// Matches the tangent lines of each input point with the variable wires of the shell by their
// body. A point gives one entry for each line that matches, so it can appear more than once, and
// none if it splits no wire of this shell.
std::vector<QORhvoConstraintsComputerImp::VertexConstraint>
QORhvoConstraintsComputerImp::GetVertexConstraintsOfVariableShell(int iVariableShell) const {
  std::vector<VertexConstraint> constraints;
  for (auto* point : All<QORhvoInitVertexBody>(Context::ItVrtxB))
    for (const QORhvoInitShellBodyWires::Wire& wire : GetVariableWiresOfVariableShell(iVariableShell))
      for (const QORhvoInitVertexLine& split : point->GetTangentLines())
        if (split.wire->GetBody() == wire.body)
          constraints.push_back({wire.body, split.line, point->GetConstraintValue()});
  return constraints;
}
