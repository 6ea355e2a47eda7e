#include <algorithm>
#include <cmath>

#include "ComputedOperator.h"
#include "Ground/ShapeGroups.h"
#include "Maths/Constants.h"
#include "Maths/PointVector.h"
#include "Operators/Propagation.h"

QORVUXImplementMetaClass(QORTopPropagationEdge, QORTopOperator);
QORVUXImplementMetaClass(QORTopEdgePropagation, QORTopOperator);

namespace {

QORListPtrQORFace FacesAt(QOREdge* iEdge, QORBody* iBody) {
  QORListPtrQORCell cells;
  iEdge->GetBoundedCells(iBody, cells);
  QORListPtrQORFace faces;
  for (QORCell* cell : cells)
    if (QORFace* face = cell->CastToFace()) faces.AppendUnique(face);
  return faces;
}

short OrientationIn(QORBody* iBody, QORFace* iFace) {
  QORListPtrQORDomain shells;
  iBody->GetDomains(shells, 2, 3);
  short orientation = 1;
  for (QORDomain* shell : shells)
    if (shell->Locate(iFace, &orientation)) break;
  return orientation;
}

}  // namespace

QORVertex* QORTopPropagationEdge::Link::End(bool iLast) const {
  return iLast == (orientation > 0) ? edge->GetEndVertex() : edge->GetStartVertex();
}

QORTopPropagationEdge::QORTopPropagationEdge(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                             const QORListPtrQORCell& iStarts, const QORListPtrQOREdge* iCandidates)
    : QORTopOperator(iFactory, iData), _body(iBody), _starts(iStarts), _restricted(iCandidates) {
  if (iCandidates) _candidates = *iCandidates;
  AddInputBody(iBody, QORTopOtherInput);
  for (QORCell* start : _starts) AddInputObject(start, QORTopOtherInput);
}

// Edges with one face or none have a kind of their own: they are continued by their like only.
QORTopSharpness QORTopPropagationEdge::SharpnessOf(QOREdge* iEdge) const {
  QORListPtrQORFace faces = FacesAt(iEdge, _body);
  QORTopSharpness sharpness;
  if (faces.Size() != 2) return {0, 0};
  QORTopData data;
  GetTopData(data);
  iEdge->GetSharpness(data, faces[1], faces[2], sharpness);
  return sharpness;
}

bool QORTopPropagationEdge::FindNext(const Link& iFrom, bool iForward, Link& oNext, double& oAngle) const {
  QORVertex* joint = iFrom.End(iForward);
  auto tangentAt = [](QOREdge* edge, bool atEnd, QORMathVector& tangent) {
    QORCrvParam place;
    return edge->GetParam(atEnd ? -1 : 1, place) >= 0 && edge->EvalTangent(place, tangent) >= 0;
  };
  QORMathVector here;
  if (!joint || !tangentAt(iFrom.edge, iForward == (iFrom.orientation > 0), here)) return false;
  here = here * double(iFrom.orientation);
  QORListPtrQOREdge around;
  iFrom.edge->GetAdjacentEdges(joint, _body, around);
  around.RemoveValue(iFrom.edge);
  if (iFrom.End(!iForward) == joint) around.Append(iFrom.edge);  // a ring goes on in itself
  // Where the rim of a face touches another edge several go straight on: the one between the same faces is meant.
  const QORListPtrQORFace sides = FacesAt(iFrom.edge, _body);
  int mostShared = -1;
  for (QOREdge* edge : around) {
    if (_restricted && !_candidates.Locate(edge)) continue;
    QORTopSharpness sharpness = SharpnessOf(edge);
    if (sharpness.kind != _sharpness.kind || sharpness.convexity != _sharpness.convexity) continue;
    int shared = 0;
    for (QORFace* face : FacesAt(edge, _body)) shared += sides.Locate(face) > 0;
    for (short orientation : {short(1), short(-1)}) {
      Link next{edge, orientation, QORPI};
      QORMathVector there;
      if (next.End(!iForward) != joint || !tangentAt(edge, !iForward == (orientation > 0), there)) continue;
      there = there * double(orientation);
      double angle = std::atan2((here ^ there).Norm(), here * there);
      if (angle > QORSmoothAngle || shared < mostShared || (shared == mostShared && angle >= oAngle)) continue;
      mostShared = shared;
      oAngle = angle;
      oNext = next;
    }
  }
  return mostShared >= 0;
}

bool QORTopPropagationEdge::Grow(QOREdge* iStart) {
  auto holds = [](const std::vector<Link>& chain, QOREdge* edge) {
    return std::any_of(chain.begin(), chain.end(), [edge](const Link& link) { return link.edge == edge; });
  };
  if (holds(_chain, iStart)) return false;
  _sharpness = SharpnessOf(iStart);
  std::vector<Link> chain{{iStart, 1, QORPI}};
  Link next;
  double angle;
  while (FindNext(chain.back(), true, next, angle)) {
    chain.back().angle = QORPI - angle;
    if (next.edge == iStart) {
      _closed = true;
      break;
    }
    if (holds(chain, next.edge)) break;
    chain.push_back(next);
  }
  while (!_closed && FindNext(chain.front(), false, next, angle) && !holds(chain, next.edge)) {
    next.angle = QORPI - angle;
    chain.insert(chain.begin(), next);
  }
  if (chain.size() == 1 && iStart->GetStartVertex() == iStart->GetEndVertex()) _closed = true;
  _chain.insert(_chain.end(), chain.begin(), chain.end());
  return true;
}

int QORTopPropagationEdge::RunOperator() {
  _chain.clear();
  _closed = false;
  QORTopSharpness first;
  for (QORCell* start : _starts) {
    QOREdge* edge = QORVUXCheck(start)->CastToEdge();
    bool wasClosed = _closed, isFirst = _chain.empty();
    if (edge && Grow(edge) && isFirst) first = _sharpness;
    if (!isFirst) _closed = wasClosed;
  }
  _sharpness = first;
  return _chain.empty() ? E_FAIL : 0;
}

void QORTopPropagationEdge::GetResult(QORListPtrQORCell& ioEdges) const {
  for (const Link& link : _chain) ioEdges.Append(link.edge);
}
void QORTopPropagationEdge::GetOrientations(QORRawCollint& ioOrientations) const {
  for (const Link& link : _chain) ioOrientations.Append(link.orientation);
}
void QORTopPropagationEdge::GetAngles(QORRawColldouble& ioAngles) const {
  for (const Link& link : _chain) ioAngles.Append(link.angle);
}

// Oriented normal x travel direction points into the face on the left.
void QORTopPropagationEdge::GetFaces(QORListPtrQORFace& ioFaces, short iSide) const {
  for (const Link& link : _chain) {
    QORFace* found = nullptr;
    for (QORFace* face : FacesAt(link.edge, _body))
      if (!found && OrientationIn(_body, face) * link.edge->GetSide(face) * link.orientation == iSide) found = face;
    ioFaces.Append(found);
  }
}
void QORTopPropagationEdge::GetLeftFaces(QORListPtrQORFace& ioFaces) const { GetFaces(ioFaces, 1); }
void QORTopPropagationEdge::GetRightFaces(QORListPtrQORFace& ioFaces) const { GetFaces(ioFaces, -1); }
QORVertex* QORTopPropagationEdge::GetStartVertex() const { return _chain.empty() ? 0 : _chain.front().End(false); }
QORVertex* QORTopPropagationEdge::GetEndVertex() const { return _chain.empty() ? 0 : _chain.back().End(true); }

QORTopPropagationEdge* QORCreatePropagationEdge(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                                const QORListPtrQORCell& iStarts, int,
                                                const QORListPtrQOREdge* iCandidates) {
  return iBody && iStarts.Size() ? new QORTopPropagationEdge(iFactory, iData, iBody, iStarts, iCandidates) : nullptr;
}

// ---------------------------------------------------------------- as a wire

QORTopEdgePropagation::QORTopEdgePropagation(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                             QOREdge* iEdge)
    : QORTopOperator(iFactory, iData), _body(iBody), _edge(iEdge) {
  AddInputBody(iBody, QORTopOtherInput);
}

int QORTopEdgePropagation::RunOperator() {
  QORListPtrQORCell starts, chain;
  starts.Append(_edge);
  QORTopPropagationEdge propagation(GetFactory(), GetSoftwareConfiguration(), _body, starts, nullptr);
  propagation.Run();
  propagation.GetResult(chain);
  QORRawCollint orientations;
  propagation.GetOrientations(orientations);
  return QORRunAlgorithm(
      *this,
      [&](QORShapeRun& run) -> QORShapeOutcome {
        QORShapes edges;
        for (int i = 1; i <= chain.Size(); i++)
          edges.push_back(run.GetShape(chain[i]).Oriented(orientations[i] > 0 ? TopAbs_FORWARD : TopAbs_REVERSED));
        return {cutting::WireOf(edges), {}, {}};
      },
      QORShapeRun::Bare, [&](QORShapeRun&, QORBody* result) { QORReportKept(result, GetJournal()); });
}

QORTopEdgePropagation* QORCreateTopEdgePropagation(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                                   QOREdge* iEdge) {
  return iBody && iEdge ? new QORTopEdgePropagation(iFactory, iData, iBody, iEdge) : nullptr;
}
