/*
 * Holds the input wires and points of the offset and settles what kind of constraint a wire stands
 * for. The kind follows first from how many values come with the wire; DetectMediumCurve can later
 * turn a wire into a medium curve by laying it down on the variable areas. The two border tests
 * share LengthOnBorder, which measures how much of a laid wire runs where an area ends. The laid
 * body kept for the wire stays in _LayDownWireBody until it is replaced or the wire is destroyed.
 */
#include "QORhvoInput.h"

#include "Base/Trace.h"
#include "Maths/Boxes.h"
#include "QORHybridVariableOffsetMessages.h"
#include "QORhvoSubBodyOffset.h"
#include "QORhvoUtil.h"
#include "Topology/Objects.h"
#include "Topology/Places.h"
#include "Topology/Queries.h"

void QORhvoInputVertex::Dump(QORVUXOutput& ioOut, short iLevel) const {
  QORhvoAlgoElt::Dump(ioOut, iLevel);
  ioOut << "_VertexBody = tag" << _VertexBody->GetPersistentTag() << "\n_Value      = " << _Value << "\n";
}

// The pointers, not the values, decide the kind: both given means explicit variable, only the
// first means constant, none means implicit variable. So 2 and 5 give an explicit variable wire,
// and 2 alone a constant one. A value that is not given is stored as 0 and cannot be told from a
// given 0 by looking at the number.
QORhvoInputWire::QORhvoInputWire(QORhvoHybridVariableOffsetContext* iContext, QORBody* iWire, const double* iFirst,
                                 const double* iLast)
    : QORhvoAlgoElt(iContext, iContext->GetChainMaster(QORhvoHybridVariableOffsetContext::InputW)),
      _WireBody(QORhvoNeeded(iWire)),
      _InputWireType(iLast    ? ExplicitVariableInputWireConstraint
                     : iFirst ? ConstantInputWireConstraint
                              : ImplicitVariableInputWireConstraint),
      _OriginalInputWireType(_InputWireType),
      _FirstValue(iFirst ? *iFirst : 0),
      _LastValue(iLast ? *iLast : 0) {
  // A last value needs a first one; the initialisers above would class a lone last value as
  // explicit variable.
  QORhvoRequire(!iLast || iFirst);
}

QORhvoInputWire::~QORhvoInputWire() {
  // The laid wire can be the input wire itself, so only a distinct body is removed.
  if (_LayDownWireBody != _WireBody) GetContext()->RemoveObject(_LayDownWireBody);
}

std::vector<double> QORhvoInputWire::GetValues() const {
  // The last value is tested first because a wire that has one also has a first value.
  if (HasLastValue()) return {_FirstValue, _LastValue};
  return HasFirstValue() ? std::vector{_FirstValue} : std::vector<double>();
}

void QORhvoInputWire::DetectMediumCurve(QORListPtrQORVUXDiagnosis& ioDiagnoses) {
  QORhvoHybridVariableOffsetContext& context = Main();
  std::vector<QORhvoSubBodyOffset*> areas = context.GetSubBodies();
  // Only variable areas can carry a medium curve.
  std::erase_if(areas, [](QORhvoSubBodyOffset* area) { return area->_OffsetKind != QORhvoSubBodyOffset::Variable; });
  // A refusal is appended to the caller's list with the edges of the wire and does not throw, so
  // several wires can report into the same list.
  auto refuse = [&](const char* iKey, const char* iTrace) {
    QORhvoTrace() << "HybridVariableOffset Error -- " << iTrace << "\n";
    QORListPtrQORCell edges;
    _WireBody->GetCells(1, edges);
    ioDiagnoses.Append(QORCreateDiagnosis(iKey, context.GetFactory(), edges));
  };

  if (context.mediumCurveMode == 3 && _InputWireType != MediumCurveInputWireConstraint) return;
  // Below mode 3 only constant wires are candidates. One that runs mostly along the border of a
  // variable area stays a plain constant constraint; the others are marked as medium curves before
  // their position is tested, so a refusal further down leaves that mark in place.
  if (context.mediumCurveMode < 3) {
    if (_InputWireType != ConstantInputWireConstraint) return;
    if (std::any_of(areas.begin(), areas.end(),
                    [&](QORhvoSubBodyOffset* area) { return IsAlongVariableAreaBorder(area); }))
      return;
    _InputWireType = _OriginalInputWireType = MediumCurveInputWireConstraint;
  }
  // The tangency test at the end looks at domain 1 only, which covers the wire just because there
  // is no second domain.
  if (_WireBody->GetNbDomains() > 1) return refuse(QORhvoMediumSeveralDomains, "Wire with more one domain");

  QORMathBox wireBox;
  _WireBody->GetBox(wireBox);
  QORhvoSubBodyOffset* found = nullptr;
  bool isPartly = false, isWholly = false;
  for (QORhvoSubBodyOffset* area : areas) {
    QORMathBox box;
    area->_BodyToOffset->GetBox(box);
    // The box test spares laying the wire down on areas that are out of reach.
    if (!box.IsIntersecting(wireBox, context.layDownTolerance)) continue;
    const QORhvoLaidDown laid = QORhvoUtil::LayDown(context, _WireBody, area->_BodyToOffset, context.layDownTolerance);
    if (!laid.body) continue;
    isPartly |= !laid.IsWhole(), isWholly |= laid.IsWhole();
    // Two areas that each hold only a part of the wire are refused here. A wire on the common edge
    // of two areas can lie whole on both; it passes and is judged by the border test below.
    if (found && !isWholly) return refuse(QORhvoMediumOnTwoAreas, "Wire on two varaible shells");
    if (_LayDownWireBody != _WireBody) context.RemoveObject(_LayDownWireBody);
    _LayDownWireBody = laid.body;
    found = area;
  }
  if (!found) return refuse(QORhvoMediumNowhere, "The medium curve is on no variable area.");
  // Any length on the border rules out a medium curve, unless the pilot allows sharp edges and the
  // wire lies on one. The wire then goes back to being a constant constraint, while
  // _OriginalInputWireType is left as it was.
  if (LengthOnBorder(_LayDownWireBody, found->_BodyToOffset) > 0) {
    if (!context.GetPilot().SharpMediumCurveDetection || !IsOnSharpEdge(found))
      return refuse(QORhvoMediumNearBoundary, "The medium curve is too close to a boundary of a variable area");
    _InputWireType = ConstantInputWireConstraint;
    return;
  }
  if (isPartly) return refuse(QORhvoMediumPartly, "The medium curve is too close to a boundary of a variable area");
  if (!QORWireAnalysis(_WireBody->GetDomain(1)).IsG1(QORSmoothAngle))
    return refuse(QORhvoMediumNotSmooth, "The medium curve is not continuous in tangence");
  _InputWireType = _OriginalInputWireType = MediumCurveInputWireConstraint;
  _SubBodyOffsetForMediumCurve = found;
}

// An edge of the laid wire counts when it, or an edge that supports it, is used only once in the
// area, which means that a single face ends there. Each edge is added once, however many of its
// supports are on the border.
double QORhvoInputWire::LengthOnBorder(QORBody* iLaid, QORBody* iArea) const {
  QORListPtrQORCell edges, border;
  iLaid->GetCells(1, edges);
  for (QORCell* edge : edges) {
    QORListPtrQORCell supports;
    edge->GetSupports(iArea, supports);
    if (edge->IsIn(iArea)) supports.InsertAt(1, edge);
    for (QORCell* support : supports)
      if (support->CastToEdge() && support->CastToEdge()->GetNbUses(iArea) == 1) {
        border.Append(edge);
        break;
      }
  }
  return QORhvoUtil::ComputeLength(border);
}

bool QORhvoInputWire::IsAlongVariableAreaBorder(QORhvoSubBodyOffset* iArea) const {
  const QORhvoLaidDown laid =
      QORhvoUtil::LayDown(*GetContext(), _WireBody, iArea->_BodyToOffset, Main().layDownTolerance);
  if (!laid.body) return false;
  QORListPtrQORCell edges;
  laid.body->GetCells(1, edges);
  // Half of the laid part is enough: with 10 laid down, 5 on the border counts and 4.9 does not.
  // Both lengths must be taken before the laid body is removed.
  const double onBorder = LengthOnBorder(laid.body, iArea->_BodyToOffset), whole = QORhvoUtil::ComputeLength(edges);
  if (laid.body != _WireBody) GetContext()->RemoveObject(laid.body);
  return onBorder > GetContext()->GetValueTolerance() && 2 * onBorder >= whole;
}

// The edge between two areas cut from one father is a border in each of them. Only in the father's
// body do its two faces meet, so the angle is looked up there, and an area without a father gives
// false.
bool QORhvoInputWire::IsOnSharpEdge(QORhvoSubBodyOffset* iArea) const {
  if (!iArea->_FatherSubBodyOffset) return false;
  QORBody* const whole = iArea->_FatherSubBodyOffset->_BodyToOffset;
  QORListPtrQOREdge under, sharp;
  QORhvoUtil::GetEdgesUnderWire(*GetContext(), _WireBody, whole, under);
  QORhvoUtil::GetSharpEdges(whole, QORSmoothAngle, sharp);
  return std::any_of(under.begin(), under.end(), [&](QOREdge* edge) { return sharp.Locate(edge) > 0; });
}

void QORhvoInputWire::Dump(QORVUXOutput& ioOut, short iLevel) const {
  // Indexed by the value of the enum, so the order of the names must follow it.
  static const char* const names[] = {"UnknownInputWireConstraint", "ImplicitVariableInputWireConstraint",
                                      "ExplicitVariableInputWireConstraint", "ConstantInputWireConstraint",
                                      "MediumCurveInputWireConstraint"};
  QORhvoAlgoElt::Dump(ioOut, iLevel);
  ioOut << " _WireBody = tag" << _WireBody->GetPersistentTag() << "\n _InputWireType = " << names[_InputWireType]
        << "\n _OriginalInputWireType = " << names[_OriginalInputWireType] << "\n _FirstValue = " << _FirstValue
        << "\n _LastValue  = " << _LastValue
        << "\n _SubBodyOffsetForMediumCurve = " << QORhvoAlgoEltRef{_SubBodyOffsetForMediumCurve} << "\n";
}
