/*
 * Groups link edges that carry the same constraint, joins them into wires and gives these to the
 * areas with a law at each end. The order is AddLinkEdge, CreateFinalWires,
 * SplitFinalWiresAtVertices for points inside the wires, then GiveWiresToInitShellBody, which
 * hands over the live ones. A subset serves either a classical contact, whose wire ends hold
 * offset values, or a pair of smooth zones, whose wire ends hold zone numbers and which needs
 * extrapolation lengths. New wires also write back to the link vertices, where an end without a
 * given value lends its law.
 */
#include "QORhvoLinkEdgeSubSet.h"

#include "Maths/Boxes.h"
#include "Operators/Assemble.h"
#include "Operators/Split.h"
#include "QORhvoAnomaly.h"
#include "QORhvoUtil.h"
#include "Topology/Journal.h"
#include "Topology/Objects.h"

// ------------------------------------------------------------------ final wires

double QORhvoFinalWire::End::GetValue() const { return isExplicit || !link ? law : link->GetConstraintValue(); }

QORhvoFinalWire::QORhvoFinalWire(QORhvoContext* iContext, QORBody* iBody, const End& iStart, const End& iEnd,
                                 QORhvoLinkEdgeSubSet* iFather, QORVUXJournalList* iJournal)
    : QORhvoAlgoElt(iContext, iContext->GetChainMaster(QORhvoConstraintsComputerContext::FnlWire)),
      start(iStart),
      end(iEnd),
      _FinalWireBody(QORhvoNeeded(iBody)),
      _LinkEdgeSubSetFather(QORhvoNeeded(iFather)) {
  if (iFather->GetSharpContact()) ComputeExtrapolationValues(iJournal);
  auto lend = [](const End& iTo, const End& iFrom) {
    if (!iTo.link || iTo.isExplicit) return;
    // SetImplicitValue keeps the type it finds, so the type comes first. The vertex at the other
    // end is named as the lender.
    iTo.link->SetConstraintType(ImpliciteConstantConstraint);
    iTo.link->SetImplicitValue(iTo.law, iFrom.link);
  };
  lend(start, end), lend(end, start);
}

// Takes the largest lengths that the contacts of this wire ask for, then adds half of the greater
// one to both sides as a margin: 2 and 4 become 4 and 6.
void QORhvoFinalWire::ComputeExtrapolationValues(QORVUXJournalList* iJournal) {
  const QORhvoConstraintsComputerContext& context = QORhvoComputerOf(*this);
  const double resolution = context.GetResolution();
  const bool isComposite = context.multiConstantMode == 2;
  bool isSharp = false;
  _ExtrapolValue[0] = _ExtrapolValue[1] = -QORMathInfinite;
  for (QORhvoLinkEdge* link : _LinkEdgeSubSetFather->GetLinkEdges()) {
    isSharp |= link->GetSharpness() == SharpLinkEdge;
    QORListPtrQORCell images;
    // The assembly may have put new edges in place of the contact edges, so their images are
    // looked for as well as the edges themselves. Contacts that went into another wire of the
    // subset are left out.
    QORhvoUtilJournal::GetAfterCellsFromJournal(link->GetResultEdge(), iJournal, images);
    const bool isHere =
        std::any_of(images.begin(), images.end(), [&](QORCell* cell) { return cell->IsIn(_FinalWireBody); });
    if (isHere || link->GetResultEdge()->IsIn(_FinalWireBody)) UpdateExtrapolationFromLinkEdge(link);
  }
  if (isComposite) {
    // A side with next to no length takes that of the other, so 0 and 3 become 3 and 3.
    for (int side : {0, 1})
      if (_ExtrapolValue[side] > -resolution && std::abs(_ExtrapolValue[1 - side]) < resolution) {
        _ExtrapolValue[1 - side] = _ExtrapolValue[side];
        break;
      }
    for (double& value : _ExtrapolValue) value = std::abs(value);
  }
  const double more = 0.5 * std::max({0., _ExtrapolValue[0], _ExtrapolValue[1]});
  for (double& value : _ExtrapolValue) {
    value += more;
    if (isComposite && value <= resolution && isSharp) value = 100 * resolution;
    constexpr double leastOfComposites = 25;
    if (context.linearDeformation && context.GetPilot().TestCompositeSharpEdge)
      value = std::max(value, leastOfComposites);
  }
}

// How far each zone must grow for the two offsets to meet.
void QORhvoFinalWire::UpdateExtrapolationFromLinkEdge(const QORhvoLinkEdge* iEdge) {
  const QORhvoConstraintsComputerContext& context = QORhvoComputerOf(*this);
  double values[2];
  bool found[2] = {false, false};
  for (int side : {0, 1})
    values[side] = iEdge->FindOffsetValueForSmoothZoneNum(
        _LinkEdgeSubSetFather->GetSharpContact()->_SmoothZoneNumTab[side], found[side]);
  // With a value found on one side alone, both zones are taken to have it. In composite mode a
  // value near zero gives way to that of the contact.
  if (found[0] != found[1]) {
    double value = values[found[0] ? 0 : 1];
    if (context.multiConstantMode == 2 && std::abs(value) <= context.GetResolution())
      value = iEdge->GetConstraintValue(false);
    values[0] = values[1] = value;
  }
  const double angle = iEdge->GetAngle(), sine = std::sin(angle), cosine = std::cos(angle);
  if (std::abs(sine) > std::sin(QORSmoothAngle)) {  // flat or folded back they do not meet
    QORMathBox box;
    iEdge->GetBorderEdges()[1]->GetInitBody()->GetBody()->GetBox(box);
    for (int side : {0, 1}) {
      // At a right angle the sine is 1 and the cosine 0, so offsets 2 and 5 give a length of 5 on
      // the first side and 2 on the second. A small sine makes the quotient very large, hence the
      // cap at the box diagonal.
      const double length = (values[1 - side] - cosine * values[side]) / sine;
      _ExtrapolValue[side] = std::max(_ExtrapolValue[side], std::min(length, box.GetDiagonal()));
    }
  }
  const Convexity here = angle < 0 ? Convex : angle > 0 ? Concave : ConvexityUnknown;
  if (_ConvexityVsBaseSurface == ConvexityUnknown)
    _ConvexityVsBaseSurface = here;
  else if (here != ConvexityUnknown && here != _ConvexityVsBaseSurface)
    _ConvexityVsBaseSurface = ConvexAndConcave;
}

void QORhvoFinalWire::Dump(QORVUXOutput& ioOut, short iLevel) const {
  QORhvoAlgoElt::Dump(ioOut, iLevel);
  ioOut << "  _Status = " << (status == Alive ? "Alive" : "Dead")
        << "\n_LinkEdgeSubSetFather = " << QORhvoAlgoEltRef{_LinkEdgeSubSetFather, 8} << "\n  _FinalWireBody = tag"
        << _FinalWireBody->GetPersistentTag() << "\n";
  if (const QORhvoLinkEdgeFinalSharpContact* const contact = _LinkEdgeSubSetFather->GetSharpContact()) {
    for (int side : {0, 1})
      ioOut << "  _SmoothZoneNumTab[" << side << "] = " << contact->_SmoothZoneNumTab[side] << "  _ExtrapolValue["
            << side << "] = " << _ExtrapolValue[side] << "\n";
    ioOut << "  _ConvexityVsBaseSurface = "
          << (_ConvexityVsBaseSurface == Convex             ? " QORConvex"
              : _ConvexityVsBaseSurface == Concave          ? " QORConcave"
              : _ConvexityVsBaseSurface == ConvexAndConcave ? " QORConvexAndConcave"
                                                            : " QORUnknownConvexity")
          << "\n";
    return;
  }
  ioOut << "  _FinalStartLaw   = " << start.law << "  IsExplicit = " << start.isExplicit
        << "\n  _FinalEndLaw     = " << end.law << "  IsExplicit = " << end.isExplicit << "\n";
}

// ------------------------------------------------------------------ subsets

QORhvoLinkEdgeSubSet::QORhvoLinkEdgeSubSet(QORhvoContext* iContext, QORhvoLinkEdge* iFirst)
    : QORhvoAlgoElt(iContext, iContext->GetChainMaster(QORhvoConstraintsComputerContext::LkSubSet)) {
  _LinkEdgeList.Append(QORhvoNeeded(iFirst));
  if (!QORhvoComputerOf(*this).IsClassical()) _contact = iFirst->GetSmoothZonePair();
}

// Points into the first link edge, which stands for the whole subset, so it holds as long as that
// edge keeps its constraint. Null at a sharp contact.
const QORhvoLinkEdgeFinalConstraint* QORhvoLinkEdgeSubSet::GetFinalConstraint() const {
  return _contact || !_LinkEdgeList[1]->GetFinalConstraint() ? nullptr : &*_LinkEdgeList[1]->GetFinalConstraint();
}

QORhvoLinkCell::Type QORhvoLinkEdgeSubSet::GetLinkCellType() const {
  for (QORhvoLinkEdge* link : _LinkEdgeList)
    if (link->type != _LinkEdgeList[1]->type) return QORhvoLinkCell::Unknown;
  return _LinkEdgeList[1]->type;
}

// False leaves the subset unchanged. A live edge must match the pair of zones or the final
// constraint of the first edge; a dead one gets in when ConstraintPrioritize is below 2. From 2
// on, a sharp contact also turns away an edge that is in the list already.
bool QORhvoLinkEdgeSubSet::AddLinkEdge(QORhvoLinkEdge* iEdge) {
  const QORhvoPilot& pilot = GetContext()->GetPilot();
  bool fits = pilot.ConstraintPrioritize < 2;
  if (QORhvoNeeded(iEdge)->status == QORhvoLinkCell::Alive) {
    if (_contact) {
      if (!(*_contact == iEdge->GetSmoothZonePair())) return false;
      fits |= !_LinkEdgeList.Locate(iEdge);
    } else {
      if (!GetFinalConstraint()->IsEqual(*iEdge->GetFinalConstraint(), *GetContext())) return false;
      fits = true;
    }
  }
  if (!fits) return false;
  if (pilot.FadingEdgesManagement)  // edges that are hardly sharp stand apart from those that are
    for (QORhvoLinkEdge* link : _LinkEdgeList)
      if (link->IsSharp() && iEdge->IsSharp() &&
          (link->GetSharpness() == WeaklySharpLinkEdge) != (iEdge->GetSharpness() == WeaklySharpLinkEdge))
        return false;
  _LinkEdgeList.Append(iEdge);
  return true;
}

void QORhvoLinkEdgeSubSet::CreateFinalWires() {
  QORhvoContext* const context = GetContext();
  QORListPtrQORBody edges;
  for (QORhvoLinkEdge* link : _LinkEdgeList)
    edges.Append(QORhvoUtil::CreateDomainsBody(*context, link->GetResultEdge()));
  // Records what becomes of each edge, which the final wires need to find their contacts again. It
  // has to live until the last of them is made.
  QORVUXJournalList journal(context->GetConfiguration());
  const std::unique_ptr<QORHybAssemble> assemble(
      QORCreateTopAssemble(context->GetFactory(), context->GetData(&journal), edges));
  assemble->SetTolerance(context->GetResolution());
  assemble->SetKeepSmallEdges(1);
  assemble->Run();
  QORBody* const wires = QORhvoNeeded(assemble->GetResult());
  for (QORBody* edge : edges) context->RemoveObject(edge);
  QORhvoRequire(wires->GetNbDomains() > 0);
  // A single wire takes over the assembled body. Several get a body each, and the assembled one
  // goes after the loop, as its domains are their source.
  if (wires->GetNbDomains() == 1) return CreateFinalWire(wires, &journal);
  for (int i = 1; i <= wires->GetNbDomains(); i++)
    CreateFinalWire(QORhvoUtil::CreateBodyFromDomain(*context, wires->GetDomain(i)), &journal);
  context->RemoveObject(wires);
}

// Takes over iBody: it goes into a final wire, or is removed when a one-zone run finds an end
// without an explicit value.
void QORhvoLinkEdgeSubSet::CreateFinalWire(QORBody* iBody, QORVUXJournalList* iJournal) {
  QORhvoFinalWire::End ends[2];
  if (_contact)
    for (int side : {0, 1}) ends[side].law = _contact->_SmoothZoneNumTab[side];
  else
    ComputeEndValues(iBody, ends);
  if (QORhvoComputerOf(*this).runType == ClassicalOneSmoothZoneRun && !(ends[0].isExplicit && ends[1].isExplicit))
    return GetContext()->RemoveObject(iBody);
  _FinalWiresList.Append(new QORhvoFinalWire(GetContext(), iBody, ends[0], ends[1], this, iJournal));
}

// Compares places, not identity, since assembled wires may have vertices of their own. Callers use
// the result without a null check, so a miss must not return quietly.
QORhvoLinkVertex* QORhvoLinkEdgeSubSet::FindLinkAt(QORVertex* iVertex) const {
  for (QORhvoLinkEdge* link : _LinkEdgeList)
    for (QORhvoLinkVertex* vertex : link->GetLinkVertices())
      if (QORhvoUtil::AreVerticesConfused(vertex->GetResultVertex(), iVertex, GetContext()->GetResolution()))
        return vertex;
  return QORhvoNeeded<QORhvoLinkVertex>(nullptr);
}

// The value at the beginning of a closed wire that has none there: between those of the nearest vertices on both sides.
bool QORhvoLinkEdgeSubSet::FindValueBetween(QORBody* iRing, double& oValue) const {
  QORWire* const wire = iRing->GetDomain(1)->CastToWire();
  const int count = wire->GetNbEdges();
  double values[2], ways[2] = {0, 0};
  // Walks from the start of the ring, forwards for side 0 and backwards for side 1, adding up
  // lengths until a vertex with a fixed value comes. The start itself is not tried, and a ring of
  // one edge finds nothing.
  for (int side : {0, 1}) {
    const QORhvoLinkVertex* next = nullptr;
    for (int i = 1; i < count && !next; i++) {
      ways[side] += wire->GetEdge(side ? count + 1 - i : i)->GetLength();
      next = FindLinkAt(wire->GetVertex(side ? count - i : i));
      if (!next->HasFixedValue()) next = nullptr;
    }
    if (!next) return false;
    values[side] = next->GetConstraintValue(false);
  }
  // Each value is weighted with the way on the other side, so the nearer one counts more: 2 at
  // distance 1 and 6 at distance 3 give (2 * 3 + 6 * 1) / 4 = 3.
  oValue = (values[0] * ways[1] + values[1] * ways[0]) / (ways[0] + ways[1]);
  return true;
}

void QORhvoLinkEdgeSubSet::ComputeEndValues(QORBody* iBody, QORhvoFinalWire::End oEnds[2]) {
  const QORhvoConstraintsComputerContext& context = QORhvoComputerOf(*this);
  if (GetFinalConstraint()->_FinalConstraintType != QORhvoLinkEdgeFinalConstraint::Variable) {
    oEnds[0].law = oEnds[1].law = GetFinalConstraint()->_OffsetValue;
    return;
  }
  QORVertex* vertices[2];
  QORhvoUtil::GetEnds(iBody, vertices);
  for (int end : {0, 1}) {
    QORhvoLinkVertex* const link = oEnds[end].link = FindLinkAt(vertices[end]);
    // Marks the points at this end as used, so that SplitFinalWiresAtVertices does not try to cut
    // with them.
    link->MarkInitVertexBodiesUsed();
    oEnds[end].isExplicit = link->HasFixedValue();
    if (oEnds[end].isExplicit) oEnds[end].law = link->GetConstraintValue(false);
    if (link->GetConstraintType() == MultiConstantMultiValueConstraint) link->TellTearing();
  }
  // The interpolated value is marked explicit, so that the wire does not lend it to the vertex as
  // an implicit one.
  if (double value; !oEnds[0].isExplicit && QORhvoUtil::IsClosed(iBody) && FindValueBetween(iBody, value))
    oEnds[0] = oEnds[1] = {value, true, oEnds[0].link};
  // One known end makes the law constant along the wire: 4 at the start and nothing at the end
  // give 4 and 4.
  for (int end : {0, 1})
    if (!oEnds[end].isExplicit) oEnds[end].law = oEnds[1 - end].law;
  if (oEnds[0].isExplicit || oEnds[1].isExplicit || context.multiConstantMode == 2 || context.partialResultMode == 2)
    return;
  for (int end : {0, 1}) oEnds[end].link->TellNoValue();
}

// Points with values inside a variable wire impose them there. On free borders of composite parts the pieces replace
// the wire; elsewhere it stays whole, and the points give it lines.
void QORhvoLinkEdgeSubSet::SplitFinalWiresAtVertices() {
  if (_LinkEdgeList[1]->GetConstraintType() != MultiVariableConstraint) return;
  const QORhvoConstraintsComputerContext& context = QORhvoComputerOf(*this);
  const bool piecesStay = context.multiConstantMode == 2 &&
                          std::all_of(_LinkEdgeList.begin(), _LinkEdgeList.end(),
                                      [](QORhvoLinkEdge* link) { return link->GetSharpness() == BorderLinkEdge; });
  for (QORhvoInitVertexBody* point :
       context.GetChainMaster(QORhvoConstraintsComputerContext::ItVrtxB)->GetElements<QORhvoInitVertexBody>()) {
    if (point->usage == QORhvoInitVertexBody::EndsWire) continue;
    // SplitWireAtVertex appends to this list, so an index is used. Pieces made for one point can
    // be cut again by the next, and the dead whole wire is passed over.
    for (int i = 1; i <= _FinalWiresList.Size(); i++)  // the list grows
      if (_FinalWiresList[i]->status == QORhvoFinalWire::Alive)
        SplitWireAtVertex(_FinalWiresList[i], point, piecesStay);
  }
}

// Returns true once the point has taken effect. Either the pieces replace the wire, or they serve
// to find the tangents for a line across it and are removed.
bool QORhvoLinkEdgeSubSet::SplitWireAtVertex(QORhvoFinalWire* iWire, QORhvoInitVertexBody* iVertex, bool iPiecesStay) {
  QORhvoContext* const context = GetContext();
  if (!QORhvoUtil::IsInsideWire(iVertex->GetVertex(), iWire->GetBody(), context->GetResolution())) return false;
  QORBody* pieces[2];
  for (int side : {0, 1}) {
    pieces[side] = nullptr;
    // A split that fails leaves its piece null, and the test after the loop then keeps the wire
    // whole.
    const auto error = QORTry([&] {
      pieces[side] = QORhvoUtil::RunOnce(QORCreateTopSplitWire(context->GetFactory(), context->GetData(),
                                                               iWire->GetBody(), iVertex->GetBody(), side + 1));
    });
  }
  if (!pieces[0] || !pieces[1]) return false;
  iVertex->usage = QORhvoInitVertexBody::SplitsWire;
  if (!iPiecesStay) {
    iVertex->ComputeTangentLine(iWire, pieces);
    for (QORBody* piece : pieces) context->RemoveObject(piece);
    return true;
  }
  QORVertex* ends[2];
  QORhvoUtil::GetEnds(iWire->GetBody(), ends);
  const QORhvoFinalWire::End laws[2] = {iWire->start, iWire->end};
  for (QORBody* piece : pieces) {
    QORVertex* pieceEnds[2];
    QORhvoUtil::GetEnds(piece, pieceEnds);
    QORhvoFinalWire::End own[2];
    // Both ends start with the value of the point; the end shared with the old wire then takes its
    // explicit value back. A wire with 2 at the start and nothing at the end, cut by a point with
    // 5, gives laws 2 to 5 and 5 to 5.
    for (QORhvoFinalWire::End& end : own) end.law = iVertex->GetConstraintValue();
    for (int end : {0, 1})
      for (int old : {0, 1})
        if (QORhvoUtil::AreVerticesConfused(pieceEnds[end], ends[old], context->GetResolution())) {
          own[end].link = laws[old].link;
          own[1 - end].link = laws[1 - old].link;  // what the whole wire has lent from there no longer counts
          own[end].isExplicit = laws[old].isExplicit;
          if (laws[old].isExplicit) own[end].law = laws[old].GetValue();
        }
    _FinalWiresList.Append(new QORhvoFinalWire(context, piece, own[0], own[1], this, nullptr));
  }
  iWire->status = QORhvoFinalWire::Dead;
  return true;
}

int QORhvoLinkEdgeSubSet::GiveWiresToInitShellBody(QORhvoInitShellBody* iArea) {
  // Sharp contacts go with the variable wires, with their zone numbers as the two values; a
  // constant wire has its start value in both places.
  const bool isVariable =
      _contact || GetFinalConstraint()->_FinalConstraintType == QORhvoLinkEdgeFinalConstraint::Variable;
  int given = 0;
  for (QORhvoFinalWire* wire : _FinalWiresList) {
    if (wire->status != QORhvoFinalWire::Alive) continue;
    auto& wires = isVariable ? QORhvoNeeded(iArea)->wires.variable : QORhvoNeeded(iArea)->wires.constant;
    wires.push_back({wire->GetBody(), wire->GetStartValue(), isVariable ? wire->GetEndValue() : wire->GetStartValue()});
    given++;
  }
  return given;
}

void QORhvoLinkEdgeSubSet::Dump(QORVUXOutput& ioOut, short iLevel) const {
  QORhvoAlgoElt::Dump(ioOut, iLevel);
  ioOut << "  Nb LinkEdges    = " << _LinkEdgeList.Size() << "\n";
  QORhvoDumpElements(ioOut, "_LinkEdgeList", {_LinkEdgeList.begin(), _LinkEdgeList.end()}, 8);
  for (QORhvoFinalWire* wire : _FinalWiresList) wire->Dump(ioOut, iLevel);
}
