/*
 * Turns the input bodies into elements with borders that can be compared with each other. A shell
 * body is split into its shells, and each shell derives its border wires, while an input wire or
 * vertex gets a single border wire. CreateBorderWires comes first; the subsets and final wires are
 * then made through those borders. Shell bodies also remember which others they touch, and whether
 * smoothly, for the contact questions.
 */
#include "QORhvoInitBody.h"

#include "Base/Trace.h"
#include "QORhvoAnomaly.h"
#include "QORhvoBorderWire.h"
#include "QORhvoLinkCell.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

void QORhvoInitBody::Dump(QORVUXOutput& ioOut, short iLevel) const {
  QORhvoConstraint::Dump(ioOut, iLevel);
  ioOut << " _InitBody = tag " << _InitBody->GetPersistentTag() << "\n";
}

QORhvoInitShellBody::QORhvoInitShellBody(QORhvoContext* iContext, QORBody* iBody, const double* iValue,
                                         short iOrientation)
    : QORhvoInitBody(iContext, QORhvoConstraintsComputerContext::ItShellB, iBody, iValue), _Orientation(iOrientation) {
  // Domains count from 1, and those that are not shells are passed over.
  for (int i = 1; i <= iBody->GetNbDomains(); i++)
    if (QORShell* const shell = iBody->GetDomain(i)->CastToShell())
      _InitShellList.Append(new QORhvoInitShell(iContext, shell, this));
}

void QORhvoInitShellBody::CreateBorderWires() {
  for (QORhvoInitShell* shell : _InitShellList) shell->CreateBorderWires();
}

void QORhvoInitShellBody::CreateLinkEdgeSubSets() {
  for (QORhvoInitShell* shell : _InitShellList)
    for (QORhvoBorderWire* wire : shell->GetBorderWires()) wire->CreateLinkEdgeSubSets();
}

// Counts the final wires shell by shell, so one unconstrained shell is reported even if others of
// the same body have wires. ComputeFinalWires runs whatever iTells says, because it also does the
// work.
void QORhvoInitShellBody::CheckConstantConstraint(bool iTells) {
  for (QORhvoInitShell* shell : _InitShellList) {
    int wires = 0;
    for (QORhvoBorderWire* wire : shell->GetBorderWires()) wires += wire->ComputeFinalWires();
    if (wires || !iTells) continue;
    QORListPtrQORCell faces;
    shell->GetShell()->GetCells(2, faces);
    new QORhvoAnomalyNoConstraintOnVariableShell(GetContext(), faces);
  }
}

// The two lists run in parallel, and the number of variable neighbours grows only when a neighbour
// is new. A contact counts as smooth only if it is so everywhere: smooth, sharp, smooth leaves the
// mark false.
void QORhvoInitShellBody::AddNeighbour(QORhvoInitBody* iBody, int iSharpness) {
  auto* const area = static_cast<QORhvoInitShellBody*>(QORhvoNeeded(iBody));
  const bool isSmooth = iSharpness == SmoothLinkEdge;
  // Locate counts from 1 and gives 0 for not found, while the marks count from 0, hence rank - 1.
  if (const int rank = _NeighbourInitBodyList.Locate(area)) {
    if (!isSmooth) _SmoothContactMarks[rank - 1] = false;
    return;
  }
  _NeighbourInitBodyList.Append(area);
  _SmoothContactMarks.push_back(isSmooth);
  _NbVariableNeighbour += iBody->GetConstraintType() == VariableConstraint;
}

bool QORhvoInitShellBody::IsNeighbour(const QORhvoInitBody* iBody, bool iSmoothOnly) const {
  const int rank = _NeighbourInitBodyList.Locate(QORhvoNeeded(iBody));
  return rank && (!iSmoothOnly || _SmoothContactMarks[rank - 1]);
}

void QORhvoInitShellBody::Dump(QORVUXOutput& ioOut, short iLevel) const {
  QORhvoInitBody::Dump(ioOut, iLevel);
  ioOut << "  _Orientation = " << _Orientation << "\n";
  QORhvoDumpElements(ioOut, "_InitShellList", {_InitShellList.begin(), _InitShellList.end()});
  QORhvoDumpElements(ioOut, "_NeighbourInitBodyList", {_NeighbourInitBodyList.begin(), _NeighbourInitBodyList.end()},
                     8);
  for (const QORhvoInitShellBodyWires::Wire& wire : wires.constant)
    ioOut << "  CstWire = tag" << wire.body->GetPersistentTag() << "  OffsetLaw = " << wire.start << "\n";
  for (const QORhvoInitShellBodyWires::Wire& wire : wires.variable)
    ioOut << "  VarWire = tag" << wire.body->GetPersistentTag() << "  OffsetLawStart = " << wire.start
          << "  OffsetLawEnd = " << wire.end << "\n";
}

QORhvoInitShell::QORhvoInitShell(QORhvoContext* iContext, QORShell* iShell, QORhvoInitShellBody* iBody)
    : QORhvoAlgoElt(iContext, iContext->GetChainMaster(QORhvoConstraintsComputerContext::ItShell)),
      _InitShell(iShell),
      _InitShellBody(iBody) {}

// The shell is put alone into a temporary body, so that edges shared with other shells of the
// input count as borders, too.
void QORhvoInitShell::CreateBorderWires() {
  QORhvoContext* const context = GetContext();
  QORBody* const alone = context->GetFactory()->CreateBody();
  alone->AddDomain(_InitShell);
  alone->Complete();
  QORBody* const borders = QORGetBoundingWires(context->GetFactory(), context->GetData(), alone);
  // There may be no bounding body at all, in which case the shell gets no border wires.
  for (int i = 1; borders && i <= borders->GetNbDomains(); i++) {
    QORWire* const wire = borders->GetDomain(i)->CastToWire();
    if (!wire) continue;
    QORhvoBorderWire* border = nullptr;
    for (int k = 1; k <= wire->GetNbEdges(); k++) {
      // Where faces touch in a corner only, their border closes there, too.
      if (!border || border->GetType() == QORhvoBorderWire::Closed) {
        // A wire of 6 edges that first closes after edge 3 gives two border wires of 3 edges each.
        border = new QORhvoBorderWire(context, _InitShellBody);
        _BorderWireList.Append(border);
      }
      short orientation = 1;
      QOREdge* const edge = wire->GetEdge(k, &orientation);
      border->AddBorderEdge(edge, orientation);
    }
  }
  // Both bodies were only needed to find the edges, which are now with the border wires.
  context->RemoveObject(borders);
  context->RemoveObject(alone);
}

void QORhvoInitShell::Dump(QORVUXOutput& ioOut, short iLevel) const {
  QORhvoAlgoElt::Dump(ioOut, iLevel);
  ioOut << "  _InitShell = tag " << _InitShell->GetPersistentTag()
        << "\n  _InitShellBody  = " << QORhvoAlgoEltRef{_InitShellBody, 8} << "\n";
  QORhvoDumpElements(ioOut, "_BorderWireList", {_BorderWireList.begin(), _BorderWireList.end()}, 6);
}

// Accepts exactly one domain, which must be a wire; its edges are added in wire order, each with
// its orientation.
void QORhvoInitWireBody::CreateBorderWire() {
  QORhvoRequire(GetBody()->GetNbDomains() == 1);
  QORWire* const wire = GetBody()->GetDomain(1)->CastToWire();
  QORhvoRequire(wire);
  auto* const border = new QORhvoBorderWire(GetContext(), this);
  for (int i = 1; i <= wire->GetNbEdges(); i++) {
    short orientation = 1;
    QOREdge* const edge = wire->GetEdge(i, &orientation);
    border->AddBorderEdge(edge, orientation);
  }
}

// Gives the point a border wire without edges, only a single vertex, so that it can be handled
// like the other inputs.
void QORhvoInitVertexBody::CreateBorderWire() {
  _BorderWire = new QORhvoBorderWire(GetContext(), this);
  _BorderWire->SetSingleVertex(GetVertex());
}

// The body must hold one cell in total, and that must be a vertex; anything else fails the check.
QORVertex* QORhvoInitVertexBody::GetVertex() const {
  QORListPtrQORCell cells;
  GetBody()->GetCells(-1, cells);
  QORhvoRequire(cells.Size() == 1 && cells[1]->CastToVertex());
  return cells[1]->CastToVertex();
}
