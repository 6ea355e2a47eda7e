/*
 * Holds the constraints on the edges and vertices where areas meet, and settles which of them give
 * wires with an offset value. Link edges and link vertices refer to each other, so a value can be
 * sought along a chain of contacts. ComputeFinalConstraint, the filters and the offset search read
 * what ComputeSharpness has found. ComputeFinalConstraint fixes a constant or variable law or
 * kills the edge, also by weighing it against another link on the same edge. Vertices first
 * collect implicit values from the far ends of wires; ComputeFinalValue judges them afterwards.
 */
#include "QORhvoLinkCell.h"

#include "Base/Trace.h"
#include "QORhvoAnomaly.h"
#include "QORhvoUtil.h"
#include "Topology/Objects.h"
#include "Topology/Places.h"
#include "Topology/Queries.h"
#include "Topology/Smoothness.h"

QORhvoLinkCell::QORhvoLinkCell(QORhvoContext* iContext, int iChain, QORCell* iCell, const QORhvoConstraint* iOther)
    : QORhvoConstraint(iContext, iContext->GetChainMaster(iChain), iOther), _cell(QORhvoNeeded(iCell)) {
  QORhvoComputerOf(*this).SetLinkCell(iCell, this);
}

void QORhvoLinkCell::Dump(QORVUXOutput& ioOut, short iLevel) const {
  QORhvoConstraint::Dump(ioOut, iLevel);
  ioOut << "  _Status = " << (status == Alive ? "Alive" : "Dead")
        << "\n  _Type = " << (type == AssembleLinkCell ? "AssembleLinkCell" : "LayDownLinkCell") << "\n  "
        << QORVUXName(_cell) << "\n";
}

// ------------------------------------------------------------------ vertices

QORMathPoint QORhvoLinkVertex::GetPoint() const {
  QORMathPoint point;
  GetResultVertex()->GetMathPoint(point);
  return point;
}

// Gives null unless exactly two edges meet here, so a walk along the contacts stops at a free end
// as well as at a branching. The given edge must be one of the two.
QORhvoLinkEdge* QORhvoLinkVertex::GetOtherLinkEdge(const QORhvoLinkEdge* iEdge) const {
  if (linkEdges.Size() != 2) return nullptr;
  QORhvoRequire(linkEdges.Locate(iEdge) > 0);
  return linkEdges[linkEdges[1] == iEdge ? 2 : 1];
}

// Border vertices may stem from bodies other than points, hence the cast. A point marked here is
// the end of a wire, and SplitFinalWiresAtVertices then leaves it out.
void QORhvoLinkVertex::MarkInitVertexBodiesUsed() {
  for (QORhvoBorderVertex* border : borderVertices)
    if (auto* const point = dynamic_cast<QORhvoInitVertexBody*>(border->GetInitBody()))
      point->usage = QORhvoInitVertexBody::EndsWire;
}

// ImpliciteConstantConstraint, which a final wire sets when it lends a value, is not among these
// kinds, so a lent value does not pass for one that was given.
bool QORhvoLinkVertex::HasFixedValue() const {
  const QORhvoConstraintKind kind = GetConstraintType();
  return kind == ConstantConstraint || kind == ConstantVariableConstraint || kind == MultiConstantSameValueConstraint ||
         kind == MultiConstantMultiValueConstraint;
}

// Takes a value lent by the vertex at the other end of a wire. Without the pilot switch the last
// lender wins. With it, each lender is remembered once with its latest value, and the value here
// is interpolated between the two lenders found so far that lie most nearly on opposite sides.
void QORhvoLinkVertex::SetImplicitValue(double iValue, QORhvoLinkVertex* iFrom) {
  if (isSnapped) return;
  if (!GetContext()->GetPilot().StabilzeImpliceVertexValue) return SetConstraint(GetConstraintType(), iValue);
  auto associate = std::find_if(_associates.begin(), _associates.end(),
                                [&](const Associate& known) { return known.vertex == iFrom; });
  if (associate == _associates.end())
    associate = _associates.insert(_associates.end(), {QORhvoNeeded(iFrom), iValue});
  else if (associate->value == iValue)
    return;
  associate->value = iValue;

  const double near = 10 * GetContext()->GetResolution();
  const QORMathVector way = iFrom->GetPoint() - GetPoint();
  const bool isAtOther = way.Norm() < near;
  // A lender at this very place, as on a closed wire, sets the bound to the lowest cosine there
  // is, so its own value holds against pairs that are less than exactly opposite.
  if (isAtOther) _MinCosAngleForImpliciteValue = -1;
  if (_associates.size() == 1) return SetConstraint(GetConstraintType(), iValue);
  if (isAtOther) _OnAssociateVertex = true, SetConstraint(GetConstraintType(), iValue);
  for (const Associate& other : _associates) {
    if (other.vertex == iFrom) continue;
    const double cosine = std::cos((other.vertex->GetPoint() - GetPoint()).GetAngleTo(way));
    // Minus 1 means that this vertex lies straight between the two. An equal cosine passes, so the
    // same pair is computed anew when one of its lenders brings a new value.
    if (cosine > _MinCosAngleForImpliciteValue) continue;
    _MinCosAngleForImpliciteValue = cosine;
    const QORMathVector between = other.vertex->GetPoint() - iFrom->GetPoint();
    // Projects this vertex on the line between the lenders. With iFrom at 1 and value 2, the other
    // at -3 and value 6, and this vertex at 0, the share is 0.25 and the value 0.25 * 6 + 0.75 * 2
    // = 3. Lenders at one place give share 0, so iValue.
    const double share = between.SquareNorm() > 0 ? -(way * between) / between.SquareNorm() : 0;
    SetConstraint(GetConstraintType(), share * other.value + (1 - share) * iValue);
  }
}

void QORhvoLinkVertex::ComputeFinalValue(bool iNoFreeBorder, QORBody* iJoinedBody) {
  if (_associates.size() >= 2) {
    // The best pair must be opposite to within the angle tolerance: for 0.1 rad the cosine must
    // not exceed -0.995. Otherwise the vertex does not lie between its lenders, and it is reported
    // as having no value.
    const bool liesBetween =
        _MinCosAngleForImpliciteValue <= -std::cos(GetContext()->GetFactory()->GetTolerance()->GetAngle());
    if (liesBetween && !_OnAssociateVertex) new QORhvoAnomalyImplicitVertex(GetContext(), GetResultVertex());
    if (!liesBetween) TellNoValue();
    return;
  }
  if (iNoFreeBorder && _associates.empty() && !borderVertices.Size() &&
      GetConstraintType() == MultiVariableConstraint &&
      QORhvoUtil::CheckBoundaryTangencyAtVertex(GetResultVertex(), iJoinedBody))
    new QORhvoAnomalyImplicitVertex(GetContext(), GetResultVertex());
}

void QORhvoLinkVertex::TellNoValue() {
  if (anomaly) return;
  anomaly = new QORhvoAnomalyNoValueOnVariableWire(GetContext(), GetResultVertex());
  if (GetContext()->GetPilot().AnomaliesLevel) ShowEdgesAround();
}

void QORhvoLinkVertex::TellTearing() {
  if (anomaly) return;
  anomaly = new QORhvoAnomalyTearing(GetContext(), GetResultVertex());
  if (GetContext()->GetPilot().AnomaliesLevel > 5) ShowEdgesAround();
}

void QORhvoLinkVertex::ShowEdgesAround() const {
  QORListPtrQORCell edges;
  for (const QORhvoLinkEdge* edge : linkEdges) edges.AppendUnique(edge->GetResultEdge());
  anomaly->SetSurroundings(edges);
}

// ------------------------------------------------------------------ edges

bool QORhvoLinkEdgeFinalConstraint::IsEqual(const QORhvoLinkEdgeFinalConstraint& iOther,
                                            const QORhvoContext& iContext) const {
  if (_FinalConstraintType != iOther._FinalConstraintType) return false;
  if (_FinalConstraintType != Variable)
    return std::abs(_OffsetValue - iOther._OffsetValue) <= iContext.GetValueTolerance() ||
           iContext.AreSameValues(_OffsetValue, iOther._OffsetValue);
  return std::is_permutation(_BorderWireTab, _BorderWireTab + 2, iOther._BorderWireTab);
}

void QORhvoLinkEdge::AddBorderEdge(QORhvoBorderEdge* iEdge) {
  _BorderEdgesList.AppendUnique(QORhvoNeeded(iEdge));
  QORhvoRequire(_BorderEdgesList.Size() <= 2);
}
void QORhvoLinkEdge::AddLinkVertex(QORhvoLinkVertex* iVertex) { _NeighbourLinkVertexList.AppendUnique(iVertex); }

QORhvoLinkVertex* QORhvoLinkEdge::GetLinkVertex(const QORVertex* iVertex) const {
  for (QORhvoLinkVertex* vertex : _NeighbourLinkVertexList)
    if (vertex->GetResultVertex() == iVertex) return vertex;
  return nullptr;
}

namespace {

/// Normals of two faces along their common edge, in its shell.
class EdgeNormals {
 public:
  EdgeNormals(QOREdge* iEdge, QORFace* const iFaces[2], QORShell* iShell)
      : _edge(iEdge), _faces(iFaces), _shell(iShell) {}
  double AngleAt(double iShare) const {
    QORCrvLimits limits;
    _edge->GetLimits(limits);
    QORCrvParam place;
    place.SetParam(iShare, limits);
    QORMathVector normals[2];
    for (int side : {0, 1}) {
      short orientation = 1;
      QORTopMathEvalToolKit(nullptr, QORTopData()).EvalNormalOnEdge(_faces[side], _edge, place, normals[side]);
      _shell->GetOrientation(_faces[side], orientation);
      // Turned to the side that the shell gives the face; otherwise two faces of opposite
      // orientation in a smooth join would seem folded back.
      if (orientation < 0) normals[side] = -normals[side];
    }
    return normals[0].GetAngleTo(normals[1]);
  }
  bool IsOpenAt(double iShare) const {
    constexpr double open = 0.0261;  // a degree and a half
    const double angle = AngleAt(iShare);
    // Nearly folded back counts as closed, like nearly flat: an angle of 3.13 leaves 0.0116, which
    // is below the bound.
    return std::min(angle, QORPI - angle) >= open;
  }
  double GetLargestAngle() const {
    double largest = 0;
    for (double share : {0., 0.25, 0.5, 0.75, 1.}) largest = std::max(largest, AngleAt(share));
    return largest;
  }

 private:
  QOREdge* _edge;
  QORFace* const* _faces;
  QORShell* _shell;
};

}  // namespace

// Sorts the edge by the faces beside it. One face makes it a border; two faces of one shell are
// measured; two in different shells, or none, leave the type as it was; more than two fail as an
// overlap.
void QORhvoLinkEdge::ComputeSharpness(QORBody* iJoinedBody, short iOrientation) {
  QORListPtrQORFace faces;
  TopologicalBasic::GetBnddFaces(GetResultEdge(), QORhvoNeeded(iJoinedBody), faces);
  if (faces.Size() > 2) QORFail(QORhvoOverlap, GetContext()->GetFactory(), GetResultEdge());
  if (faces.Size() == 1) _SharpnessType = BorderLinkEdge;
  if (faces.Size() != 2) return;
  QORShell* const shell = QORTopTools::GetShell(iJoinedBody, faces[1]);
  if (!shell || shell != QORTopTools::GetShell(iJoinedBody, faces[2])) return;

  QORTopSharpness sharpness;
  GetResultEdge()->GetSharpness(GetContext()->GetData(), faces[1], faces[2], sharpness, shell);
  if (sharpness.kind == 2) {
    _SharpnessType = SmoothLinkEdge;
    return;
  }
  QORFace* const pair[2] = {faces[1], faces[2]};
  const EdgeNormals normals(GetResultEdge(), pair, shell);
  // Open at one end alone is fading, open at both is sharp. Closed at both ends is fading or
  // weakly sharp by the test with weaklySharpAngle, or simply sharp when fading edges are not
  // managed.
  const bool startOpen = normals.IsOpenAt(0), endOpen = normals.IsOpenAt(1);
  if (startOpen != endOpen)
    _SharpnessType = FadingLinkEdge;
  else if (!GetContext()->GetPilot().FadingEdgesManagement || startOpen)
    _SharpnessType = SharpLinkEdge;
  else if (QORIsSharp(GetResultEdge(), faces[1], faces[2], QORhvoUtil::weaklySharpAngle, shell))
    _SharpnessType = FadingLinkEdge;
  else
    _SharpnessType = WeaklySharpLinkEdge;
  const double angle = normals.GetLargestAngle();
  // The sign carries the side: UpdateExtrapolationFromLinkEdge reads a negative angle as convex
  // and a positive one as concave. With a convexity of 1, orientation 1 gives -angle and
  // orientation -1 gives +angle.
  _MaxAngleBetweenNormals = sharpness.convexity * (iOrientation < 0 ? -1 : 1) == -1 ? angle : -angle;
}

void QORhvoLinkEdge::Tear() {
  if (!anomaly) anomaly = new QORhvoAnomalyTearing(GetContext(), GetResultEdge());
  status = Dead;
}

// First derives the final constraint from the own type, then weighs it against the other link on
// the same edge, if there is a live one. A law of type Constant beats a variable one, equal laws
// both stay, and anything else tears this edge.
void QORhvoLinkEdge::ComputeFinalConstraint(QORhvoLinkEdge* iOnSameEdge) {
  using Final = QORhvoLinkEdgeFinalConstraint;
  const QORhvoConstraintsComputerContext& context = QORhvoComputerOf(*this);
  switch (GetConstraintType()) {
    case ConstantVariableConstraint:
      if (!IsSharp())
        _FinalConstraint = Final{Final::Constant, GetConstraintValue()};
      else if (context.GetPilot().DevR18TrimExtrapol)
        _FinalConstraint = Final{Final::ConstantAtSharpContact, GetConstraintValue()};
      else
        status = Dead;
      break;
    case MultiVariableConstraint: {
      Final between{Final::Variable};
      for (int i = 1; i <= _BorderEdgesList.Size(); i++)
        between._BorderWireTab[i - 1] = _BorderEdgesList[i]->GetBorderWire();
      _FinalConstraint = between;
      break;
    }
    case MultiConstantMultiValueConstraint:
    case MultiConstantMultiValueAndVariableConstraint: {
      const bool isVariable = std::any_of(_BorderEdgesList.begin(), _BorderEdgesList.end(), [](QORhvoBorderEdge* edge) {
        return edge->GetInitBody()->GetConstraintType() == VariableConstraint;
      });
      // Different constants without a variable area beside them are left as they are: no final
      // constraint, no change of status.
      if (!isVariable) return;
      if (context.multiConstantMode != 2 || GetConstraintType() != MultiConstantMultiValueConstraint ||
          status != Alive || type != LayDownLinkCell || _SharpnessType != SharpLinkEdge)
        return Tear();
      SetConstraintType(ConstantVariableConstraint);  // in composite parts the wire of the caller wins
      _FinalConstraint = Final{Final::ConstantAtSharpContact, GetConstraintValue()};
      // The ends follow the edge, or ComputeEndValues would report tearing on a variable wire that
      // ends there.
      for (QORhvoLinkVertex* end : _NeighbourLinkVertexList)
        if (end->GetConstraintType() == MultiConstantMultiValueConstraint)
          end->SetConstraintType(ConstantVariableConstraint);
      break;
    }
    default:
      status = Dead;
  }
  if (!iOnSameEdge || iOnSameEdge == this || iOnSameEdge->status != Alive || !iOnSameEdge->_FinalConstraint ||
      !_FinalConstraint || anomaly)
    return;
  const Final::Type mine = _FinalConstraint->_FinalConstraintType,
                    theirs = iOnSameEdge->_FinalConstraint->_FinalConstraintType;
  if (theirs == Final::Variable && mine == Final::Constant)
    iOnSameEdge->status = Dead;
  else if (theirs == Final::Constant && mine == Final::Variable)
    status = Dead;
  else if (!_FinalConstraint->IsEqual(*iOnSameEdge->_FinalConstraint, context))
    Tear();
}

void QORhvoLinkEdge::FilterSmoothContact() {
  if (GetConstraintType() != ConstantVariableConstraint || IsSharp()) status = Dead;
}

// Keeps sharp contacts between two different smooth zones. Zones 3 and 3 die at the second edge;
// zone 0 on the first edge dies as well, because the comparison starts from 0.
void QORhvoLinkEdge::FilterSharpContact() {
  if (!IsSharp()) status = Dead;
  int before = 0;
  for (QORhvoBorderEdge* edge : _BorderEdgesList) {
    const int zone = edge->GetSmoothZoneNumber();
    if (zone == before) status = Dead;
    before = zone;
  }
}

QORhvoLinkEdgeFinalSharpContact QORhvoLinkEdge::GetSmoothZonePair() const {
  if (_BorderEdgesList.Size() != 2) QORFail(QORhvoOverlap, GetContext()->GetFactory(), GetResultEdge());
  const int one = _BorderEdgesList[1]->GetSmoothZoneNumber(), other = _BorderEdgesList[2]->GetSmoothZoneNumber();
  // Sorted, so that contacts between zones 1 and 2 and between 2 and 1 compare equal when
  // AddLinkEdge groups them.
  return {{std::min(one, other), std::max(one, other)}};
}

// Looks for the value of the zone in three places: its area, in composite mode the contact itself,
// then the ends of the contact. oFound has to come in false, and values found at the ends leave it
// so unless FindValueAtEnd takes one from an edge beside.
double QORhvoLinkEdge::FindOffsetValueForSmoothZoneNum(int iZone, bool& oFound) const {
  QORhvoRequire(_BorderEdgesList.Size() == 2);
  double value = 0;
  for (QORhvoBorderEdge* edge : _BorderEdgesList) {
    if (edge->GetSmoothZoneNumber() != iZone) continue;
    oFound = edge->GetInitBody()->HasConstraintValue();
    if (oFound) value = edge->GetInitBody()->GetConstraintValue();
  }
  if (oFound) return value;
  if (QORhvoComputerOf(*this).multiConstantMode == 2 && GetConstraintType() == ConstantVariableConstraint &&
      std::abs(GetConstraintValue()) > GetContext()->GetValueTolerance())
    return oFound = true, GetConstraintValue();
  // A variable area has values at the ends at most. The one that needs more room counts.
  double values[2];
  int known = 0;
  for (QORhvoLinkVertex* end : _NeighbourLinkVertexList)
    if (known < 2 && FindValueAtEnd(end, values[known], oFound)) known++;
  if (known < 2) return known ? values[0] : value;
  // With ends of 2 and 5, a negative angle picks 2 and a positive one 5.
  return std::sin(_MaxAngleBetweenNormals / 2) < 0 ? std::min(values[0], values[1]) : std::max(values[0], values[1]);
}

// The value there, or of the next vertex that has one along the chain of contacts.
bool QORhvoLinkEdge::FindValueAtEnd(QORhvoLinkVertex* iEnd, double& oValue, bool& oFound) const {
  const QORhvoLinkEdge* edge = this;
  QORhvoLinkVertex* vertex = iEnd;
  for (;;) {
    if (vertex->HasConstraintValue()) return oValue = vertex->GetConstraintValue(), true;
    const QORhvoLinkEdge* const next = vertex->GetOtherLinkEdge(edge);
    // Stops at a free end or a branching, on a ring that comes back to this edge, and at a contact
    // without two ends.
    if (!next || next == this || next->_NeighbourLinkVertexList.Size() != 2) break;
    vertex = next->_NeighbourLinkVertexList[next->_NeighbourLinkVertexList[1] == vertex ? 2 : 1];
    edge = next;
  }
  if (QORhvoComputerOf(*this).multiConstantMode == 2)
    for (QORhvoLinkEdge* beside : vertex->linkEdges)
      if (beside->HasConstraintValue() && beside->GetConstraintValue() > 0)
        return oValue = beside->GetConstraintValue(), oFound = true;
  return false;
}

void QORhvoLinkEdge::Dump(QORVUXOutput& ioOut, short iLevel) const {
  static const char* const names[] = {"NotComputedLinkEdge", "BorderLinkEdge", "SmoothLinkEdge",
                                      "WeaklySharpLinkEdge", "FadingLinkEdge", "SharpLinkEdge"};
  QORhvoLinkCell::Dump(ioOut, iLevel);
  if (_FinalConstraint)
    ioOut << "  _FinalConstraintType = "
          << (_FinalConstraint->_FinalConstraintType == QORhvoLinkEdgeFinalConstraint::Variable ? "variable"
                                                                                                : "constant")
          << "  _OffsetValue = " << _FinalConstraint->_OffsetValue << "\n";
  ioOut << "  _SharpnessType = " << names[_SharpnessType] << "\n  _MaxAngleBetweenNormals = " << _MaxAngleBetweenNormals
        << " radian\n";
  QORhvoDumpElements(ioOut, "_BorderEdgesList", {_BorderEdgesList.begin(), _BorderEdgesList.end()}, 6);
  QORhvoDumpElements(ioOut, "_NeighbourLinkVertexList",
                     {_NeighbourLinkVertexList.begin(), _NeighbourLinkVertexList.end()}, 8);
}
