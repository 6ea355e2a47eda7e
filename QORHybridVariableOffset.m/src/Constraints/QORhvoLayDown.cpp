// Wires and points with values, laid down on the joined body: what they say joins the contacts that they lie on.
#include "Base/Trace.h"
#include "Geometry/PointOnGeometry.h"
#include "QORhvoAnomaly.h"
#include "QORhvoInitBody.h"
#include "QORhvoLinkCell.h"
#include "QORhvoLinkEdgeSubSet.h"
#include "QORhvoUtil.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

namespace {

/// The laid body when all of the given one lies there, else null. It may be that one itself.
QORBody* WhollyLaid(const QORhvoInitBody& iInput, QORBody* iJoinedBody) {
  const QORhvoLaidDown laid =
      QORhvoUtil::LayDown(*iInput.GetContext(), iInput.GetBody(), iJoinedBody, iInput.GetContext()->layDownTolerance);
  if (laid.IsWhole()) return laid.body;
  // A partial result is of no use to the callers, so it goes at once. When it is the given body
  // itself it must stay, because GetBody still hands it out.
  if (laid.body != iInput.GetBody()) iInput.GetContext()->RemoveObject(laid.body);
  return nullptr;
}

QORhvoLinkEdge* LinkEdgeOf(const QORhvoAlgoElt& iElement, QORCell* iCell) {
  return iCell->CastToEdge() ? static_cast<QORhvoLinkEdge*>(QORhvoComputerOf(iElement).GetLinkCell(iCell)) : nullptr;
}
QORhvoLinkVertex* LinkVertexOf(const QORhvoAlgoElt& iElement, QORCell* iCell) {
  return iCell->CastToVertex() ? static_cast<QORhvoLinkVertex*>(QORhvoComputerOf(iElement).GetLinkCell(iCell))
                               : nullptr;
}

void Tear(QORhvoLinkCell* ioLink, QORCell* iCell) {
  if (!ioLink->anomaly) ioLink->anomaly = new QORhvoAnomalyTearing(ioLink->GetContext(), iCell);
}

}  // namespace

// Hands each edge of the laid wire, with each contact it lies on, to LayDownEdge. One edge without
// a contact ends the loop and gives an anomaly on the edges of the whole wire; links that earlier
// edges have changed by then keep their changes.
void QORhvoInitWireBody::LayDown(QORBody* iJoinedBody) {
  QORBody* const laid = WhollyLaid(*this, iJoinedBody);
  // Null differs from the own body too, so a wire that could not be laid wholly stores null here.
  if (laid != GetBody()) _LayDownBody = laid;
  QORListPtrQORCell edges;
  if (laid) laid->GetCells(1, edges);
  bool isOnBoundary = laid;
  for (QORCell* edge : edges) {
    QORListPtrQORCell supports;
    edge->GetSupports(iJoinedBody, supports);
    if (edge->IsIn(iJoinedBody)) supports.AppendUnique(edge);
    int found = 0;
    for (QORCell* support : supports)
      if (QORhvoLinkEdge* const link = LinkEdgeOf(*this, support))
        found++, LayDownEdge(edge->CastToEdge(), support->CastToEdge(), link, iJoinedBody);
    isOnBoundary &= found > 0;
    if (!found) break;
  }
  if (isOnBoundary) return;
  QORListPtrQORCell all;
  GetBody()->GetCells(1, all);
  new QORhvoAnomalyNotLieOnBoundary(GetContext(), all);
}

// Gives the covered part of a contact a link edge of its own, or, when the wire edge covers the
// contact from end to end, lets the existing link take over the constraint of the wire.
// FindEndLinkVertices decides which, and in both cases it has by then found or made the link
// vertices at the ends and given them the constraint of the wire.
void QORhvoInitWireBody::LayDownEdge(QOREdge* iEdge, QOREdge* iSupport, QORhvoLinkEdge* iLink, QORBody* iJoinedBody) {
  QORhvoContext* const context = GetContext();
  const bool isComposite = QORhvoComputerOf(*this).multiConstantMode == 2;
  QORhvoLinkVertex* ends[2] = {nullptr, nullptr};
  if (!FindEndLinkVertices(iEdge, iJoinedBody, iLink, ends)) {  // it covers a part of the contact only
    auto* const part = new QORhvoLinkEdge(context, iEdge, this);
    part->type = QORhvoLinkCell::LayDownLinkCell;
    for (QORhvoBorderEdge* border : iLink->GetBorderEdges()) {
      part->AddBorderEdge(border);
      border->linkEdges.Append(part);
    }
    part->MergeConstraint(iLink);
    // Weighs the part against the link of the whole contact. When the part ends up Constant and
    // the contact Variable, the contact dies and the part stays.
    part->ComputeFinalConstraint(static_cast<QORhvoLinkEdge*>(QORhvoComputerOf(*this).GetLinkCell(iSupport)));
    for (QORhvoLinkVertex* end : ends) {
      QORhvoNeeded(end)->linkEdges.AppendUnique(part);
      part->AddLinkVertex(end);
      end->status = QORhvoLinkCell::Alive;
    }
    return;
  }
  // Without a value on both sides nothing differs. With a resolution of 0.001, 2 and 2.0005 count
  // as equal, 2 and 2.01 do not.
  const bool haveValues = HasConstraintValue() && iLink->HasConstraintValue();
  const bool differ =
      haveValues && std::abs(GetConstraintValue() - iLink->GetConstraintValue()) > context->GetResolution();
  if (isComposite && iLink->type == QORhvoLinkCell::AssembleLinkCell && haveValues && !differ) return;
  // A wire has already laid another value on this sharp contact. Neither wins, so the contact is
  // torn and dies.
  if (isComposite && iLink->status == QORhvoLinkCell::Alive && iLink->type == QORhvoLinkCell::LayDownLinkCell &&
      iLink->IsSharp() && differ) {
    Tear(iLink, iLink->GetResultEdge());
    iLink->status = QORhvoLinkCell::Dead;
    return;
  }
  // Type and status come before ComputeFinalConstraint, which reads both: in composite mode it
  // settles a clash of values for a live, laid-down sharp contact, and tears the edge otherwise. A
  // link that was dead comes alive again here.
  iLink->type = QORhvoLinkCell::LayDownLinkCell;
  iLink->status = QORhvoLinkCell::Alive;
  iLink->MergeConstraint(this);
  iLink->ComputeFinalConstraint();
}

// True when the edge runs from one end of the contact to the other.
bool QORhvoInitWireBody::FindEndLinkVertices(QOREdge* iEdge, QORBody* iJoinedBody, QORhvoLinkEdge* iLink,
                                             QORhvoLinkVertex* oEnds[2]) {
  // Each end looks for its link vertex in three steps: among the vertices of the contact, then
  // under the vertex itself, then among laid-down vertices at the same place. If these fail it
  // makes a new one, so both places of oEnds are filled on return. Just the first step counts
  // towards the result.
  QORhvoConstraintsComputerContext& context = QORhvoComputerOf(*this);
  int found = 0;
  for (int end : {0, 1}) {
    QORVertex* const vertex = QORhvoNeeded(end ? iEdge->GetEndVertex() : iEdge->GetStartVertex());
    QORListPtrQORCell supports;
    vertex->GetSupports(iJoinedBody, supports);
    if (vertex->IsIn(iJoinedBody)) supports.AppendUnique(vertex);
    QORhvoLinkVertex* link = nullptr;
    for (QORCell* support : supports)
      if (support->CastToVertex()) link = iLink->GetLinkVertex(support->CastToVertex());
    if (link) {
      link->type = QORhvoLinkCell::LayDownLinkCell;
      found++;
    } else {
      link = LinkVertexOf(*this, vertex);
      // Another edge may have laid down its own vertex at this place. Taking that one keeps both
      // edges on one link vertex, so that the chain of contacts does not break.
      for (QORhvoLinkVertex* other :
           context.GetChainMaster(QORhvoConstraintsComputerContext::LkVertex)->GetElements<QORhvoLinkVertex>())
        if (!link && other->type == QORhvoLinkCell::LayDownLinkCell &&
            QORhvoUtil::AreVerticesConfused(other->GetResultVertex(), vertex, context.GetResolution()))
          link = other;
    }
    if (link) {
      link->MergeConstraint(this);
    } else {
      link = new QORhvoLinkVertex(&context, vertex, this);
      link->type = QORhvoLinkCell::LayDownLinkCell;
    }
    oEnds[end] = link;
  }
  return found == 2;
}

// Weighs the point against what it lies on: an edge through CompareWithEdge, a vertex through
// MergeIntoVertex. At the end it is compared with other points at the same place.
void QORhvoInitVertexBody::LayDown(QORBody* iJoinedBody) {
  QORBody* const laid = WhollyLaid(*this, iJoinedBody);
  if (laid != GetBody()) _LayDownBody = laid;
  QORListPtrQORCell places;
  if (laid) laid->GetCells(0, places);
  for (QORCell* place : places) {
    QORListPtrQORCell supports;
    place->GetSupports(iJoinedBody, supports);
    if (place->IsIn(iJoinedBody)) supports.AppendUnique(place);
    for (QORCell* support : supports) {
      if (QORhvoLinkEdge* const link = LinkEdgeOf(*this, support)) {
        if (GetContext()->GetPilot().ITPSnapping) SnapToEnd(support->CastToEdge());
        CompareWithEdge(link, place->CastToVertex());
      }
      if (!support->CastToVertex()) continue;
      layDownVertex = support->CastToVertex();
      if (QORhvoLinkVertex* const link = LinkVertexOf(*this, support)) MergeIntoVertex(link, place->CastToVertex());
    }
  }
  if (laid) CompareWithOthers();
}

// A point close to an end of the edge means that end.
void QORhvoInitVertexBody::SnapToEnd(QOREdge* iEdge) {
  QORhvoLinkVertex* snapped = nullptr;
  for (QORVertex* end : {iEdge->GetStartVertex(), iEdge->GetEndVertex()}) {
    if (!end || !QORhvoUtil::AreVerticesConfused(end, GetVertex(), 100 * GetContext()->GetResolution())) continue;
    QORhvoLinkVertex* const link = LinkVertexOf(*this, end);
    if (!link) continue;
    if (snapped) {  // an edge this short has no nearer end
      snapped->SetConstraint(snapped->GetConstraintType(), 0);
      snapped->isSnapped = false;
      return;
    }
    link->SetConstraint(link->GetConstraintType(), GetConstraintValue(false));
    link->isSnapped = true;
    snapped = link;
  }
}

// Concerns contacts with a constant value. A point with 2 on a contact with 2 is redundant, a
// point with 3 there tears it; either way the point is marked as meeting another constraint.
void QORhvoInitVertexBody::CompareWithEdge(QORhvoLinkEdge* iLink, QORVertex* iPlace) {
  if (iLink->GetConstraintType() != ConstantVariableConstraint) return;
  if (GetContext()->AreSameValues(iLink->GetConstraintValue(), GetConstraintValue()))
    new QORhvoAnomalyRedundantVertex(GetContext(), iPlace);
  else
    new QORhvoAnomalyTearing(GetContext(), GetVertex());
  meetsOtherConstraint = true;
}

void QORhvoInitVertexBody::MergeIntoVertex(QORhvoLinkVertex* iLink, QORVertex* iPlace) {
  // Has to be settled before MergeConstraint, which may change the type and value that the tests
  // read.
  bool wins = false;  // over a border, in a composite part
  if (iLink->GetConstraintType() == ConstantVariableConstraint) {
    if (GetContext()->AreSameValues(iLink->GetConstraintValue(), GetConstraintValue())) {
      new QORhvoAnomalyRedundantVertex(GetContext(), iPlace);
      if (GetContext()->GetPilot().RedundantVertices) meetsOtherConstraint = true;
    } else {
      wins = QORhvoComputerOf(*this).multiConstantMode == 2 && iLink->status == QORhvoLinkCell::Alive &&
             iLink->type == QORhvoLinkCell::AssembleLinkCell;
    }
  }
  if (iLink->MergeConstraint(this)) {
    if (wins) {
      iLink->SetConstraint(ConstantVariableConstraint, GetConstraintValue());
      // Sharp assembled contacts with a constant value that meet here die, so that they do not
      // hold on to the value that lost.
      for (QORhvoLinkEdge* edge : iLink->linkEdges)
        if (edge->GetConstraintType() == ConstantVariableConstraint && edge->IsSharp() &&
            edge->type == QORhvoLinkCell::AssembleLinkCell)
          edge->status = QORhvoLinkCell::Dead;
    } else {
      Tear(iLink, iLink->GetResultVertex());
    }
  }
  // A point body has a border wire with exactly one vertex. Kept on the link, that vertex lets
  // MarkInitVertexBodiesUsed get from the link back to the point.
  QORhvoRequire(_BorderWire && _BorderWire->GetVertices().Size() == 1);
  iLink->borderVertices.AppendUnique(_BorderWire->GetVertices()[1]);
}

void QORhvoInitVertexBody::CompareWithOthers() {
  for (QORhvoInitVertexBody* other : GetChain()->GetElements<QORhvoInitVertexBody>()) {
    if (other == this ||
        !QORhvoUtil::AreVerticesConfused(GetVertex(), other->GetVertex(), GetContext()->GetResolution()))
      continue;
    meetsOtherConstraint = true;
    if (GetContext()->GetPilot().RedundantVertices &&
        GetContext()->AreSameValues(GetConstraintValue(), other->GetConstraintValue())) {
      new QORhvoAnomalyRedundantVertex(GetContext(), GetVertex());
      // An equal value lets the search go on, because a later point may still disagree; the first
      // tearing ends it.
      continue;
    }
    new QORhvoAnomalyTearing(GetContext(), GetVertex());
    return;
  }
}

// Builds the line through the point that crosses the wire within the surface. The tangents of both
// pieces are added, so at a kink the line halves the corner: tangents (1,0,0) and (0,1,0) with
// normal (0,0,1) give (1,-1,0) before it is normalized.
void QORhvoInitVertexBody::ComputeTangentLine(QORhvoFinalWire* iWire, QORBody* const iPieces[2]) {
  QORMathVector along;
  for (int piece : {0, 1})
    for (int i = 1; iPieces[piece] && i <= iPieces[piece]->GetNbDomains(); i++) {
      QORWire* const wire = iPieces[piece]->GetDomain(i)->CastToWire();
      QORVertex *first = nullptr, *last = nullptr;
      QORMathVector firstTangent, lastTangent;
      if (!wire || wire->GetExtremities(first, last, &firstTangent, &lastTangent) < 0) continue;
      if (QORhvoUtil::AreVerticesConfused(first, GetVertex(), GetContext()->GetResolution()))
        along += firstTangent;
      else if (QORhvoUtil::AreVerticesConfused(last, GetVertex(), GetContext()->GetResolution()))
        along += lastTangent;
    }
  QORMathPoint origin;
  GetVertex()->GetMathPoint(origin);
  QORMathVector across = along ^ GetNormal(iWire);
  across.Normalize();
  _lines.push_back({iWire, QORMathLine(origin, across)});
}

// Of the areas beside the wire, at the vertex.
QORMathVector QORhvoInitVertexBody::GetNormal(const QORhvoFinalWire* iWire) const {
  QORMathPoint point;
  GetVertex()->GetMathPoint(point);
  const double resolution = GetContext()->GetResolution();
  QORMathVector sum;
  for (QORhvoLinkEdge* edge : iWire->GetFather()->GetLinkEdges()) {
    if (GetSquareMinDist(GetVertex(), edge->GetResultEdge()) > resolution * resolution) continue;
    for (QORhvoBorderEdge* border : edge->GetBorderEdges()) {
      QORFace* const face = border->GetInitFace();
      if (!face) continue;
      const std::unique_ptr<QORInclusionPtSru> inclusion(QORCreateInclusion(
          GetContext()->GetFactory(), GetContext()->GetConfiguration(), point, face->GetSurface(), resolution));
      if (inclusion->GetNumberOfSolutions() != 1) continue;
      QORSurParam place;
      inclusion->GetParam(1, place);
      QORMathVector normal;
      // Faces may be oriented against each other, so a normal is turned to the side of the sum:
      // (0,0,1) and then (0,0,-1) give (0,0,2) instead of zero. The first face sets the side.
      if (face->EvalNormal(place, normal) >= 0) sum += sum * normal < 0 ? -normal : normal;
    }
  }
  sum.Normalize();
  return sum;
}
