/*
 * Measures along wires, cuts shells with planes, lays off lengths across a wire and finds points
 * and directions that answer to each other on two wires. Most functions first check their bodies
 * with GetWire or GetMathPoint, then treat the wire as one track on which a place is a length from
 * its start. The object holds a factory, the data and an angle law with its wire and axis.
 * SetBuildParams must come before the methods that need the factory, and CreateAngleLawOnWire
 * changes what CreatePtAtLengthFromWire does afterwards. Failure is a negative result, but several
 * functions return S_OK with a null body when there simply is no such point, so callers must test
 * both.
 */
#include "UnFoldedAero/GeomTools.h"

#include <algorithm>
#include <cmath>
#include <memory>

#include "CompensationAngle.h"
#include "Geometry/Curves.h"
#include "Geometry/Laws.h"
#include "Maths/LinePlaneFrame.h"
#include "Operators/Intersect.h"
#include "Operators/Measure.h"
#include "Operators/Primitives.h"
#include "Operators/Wires.h"
#include "QORUnFoldedAeroCompositeWire.h"
#include "QORUnFoldedAeroMessages.h"
#include "ShellSections.h"
#include "Topology/Places.h"
#include "UnFoldedAero/TopoTools.h"

namespace {

/// A body that one step needs. It goes with the step, also when that fails.
struct StepBody {
  QORBody* body = nullptr;
  ~StepBody() {
    if (body) body->GetFactory()->Remove(body, 1);
  }
};

/// The only place where two bodies meet; null without one. Several raise an error, for nobody knows which is meant.
QORBody* Meet(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody, QORBody* iOther) {
  const std::unique_ptr<QORTopOperator> meeting(QORCreateTopIntersect(iFactory, iData, iBody, iOther));
  meeting->Run();
  // The holder removes the result if the error below is raised. On success the exchange at the end
  // empties it, and the body passes to the caller.
  StepBody met{meeting->GetResult()};
  if (!met.body) return nullptr;
  QORListPtrQORCell places;
  met.body->GetCells(0, places);
  // Vertices are counted, so a stretch that both bodies share, with its two ends, raises the error
  // as well.
  if (places.Size() != 1) QORFail(QORUnfoldedSeveralCrossings, iFactory, places);
  return std::exchange(met.body, nullptr);
}

/// The vertex of a shell that lies in a plane, the nearest to a point if there are several.
bool FindCornerOn(const QORMathPlane& iPlane, QORBody* iShell, const QORMathPoint& iNear, QORMathPoint& oCorner) {
  QORListPtrQORCell vertices;
  iShell->GetCells(0, vertices);
  // The infinite start value doubles as the mark for nothing found.
  double least = HUGE_VAL;
  for (QORCell* vertex : vertices) {
    QORMathPoint point;
    vertex->CastToVertex()->GetMathPoint(point);
    if (iPlane.DistanceTo(point) > iShell->GetFactory()->GetResolution() || point.DistanceTo(iNear) >= least) continue;
    least = point.DistanceTo(iNear), oCorner = point;
  }
  return least < HUGE_VAL;
}

/// Of a point body, or of the start of a wire.
long GetStart(QORBody* iBody, QORMathPoint& oPoint) {
  QORWire* wire;
  // The wire is tried first, because a wire with two ends would fail as a point. A shell fails
  // both tests, which ReEvaluateMAPVector uses to recognise it.
  if (QORUnFoldedAeroGeomTools::GetWire(iBody, wire) < 0) return QORUnFoldedAeroGeomTools::GetMathPoint(iBody, oPoint);
  oPoint = QORUnFoldedAeroCompositeWire(iBody).GetPoint(0);
  return S_OK;
}

}  // namespace

// ---------------------------------------------------------------- the object

QORUnFoldedAeroGeomTools::~QORUnFoldedAeroGeomTools() {
  if (_angles && _angles->GetFactory()) _angles->GetFactory()->Remove(_angles, 0);
}

long QORUnFoldedAeroGeomTools::SetBuildParams(QORGeoFactory* iFactory, const QORTopData& iData) {
  // A null factory leaves the earlier settings in force.
  if (!iFactory) return E_FAIL;
  _factory = iFactory, _data = iData;
  return S_OK;
}

QORBody* QORUnFoldedAeroGeomTools::Create3DPoint(const QORMathPoint& iPoint) {
  return _factory ? QORCreateVertex(_factory, _data, iPoint) : nullptr;
}
QORBody* QORUnFoldedAeroGeomTools::Create3DPoint(const double* iCoordinates) {
  return Create3DPoint(QORMathPoint(iCoordinates[0], iCoordinates[1], iCoordinates[2]));
}

// ---------------------------------------------------------------- compensation

long QORUnFoldedAeroGeomTools::CreateAngleLawOnWire(const QORRawColldouble& iParameters,
                                                    const QORRawColldouble& iAngles, QORBody* iWire,
                                                    const QORMathDirection& iDirection) {
  QORWire* wire;
  if (!_factory || GetWire(iWire, wire) < 0) return E_FAIL;
  QORLaw* const law = DefineAngleLaw(_factory, iAngles, iParameters);
  if (!law) return E_NOTIMPL;
  // The old law goes once the new one exists, so a failed call leaves the former law usable. The
  // wire is kept as a pointer and must live as long as the law is used.
  if (_angles) _factory->Remove(_angles, 0);
  _angles = law, _lawWire = iWire, _axis = iDirection;
  return S_OK;
}

long QORUnFoldedAeroGeomTools::CreatePtAtLengthFromWire(QORBody* iShell, QORBody* iWire, QORBody* iPoint,
                                                        QORMathVector* ioDirection, SensReport iSense, double iLength,
                                                        QORBody*& oPoint) {
  oPoint = nullptr;
  QORMathPoint origin;
  QORWire* wire;
  if (!_factory || !iShell || GetWire(iWire, wire) < 0 || GetMathPoint(iPoint, origin) < 0) return E_FAIL;
  const QORUnFoldedAeroCompositeWire track(iWire);
  // The section plane is square to the wire at the foot of the point, but it passes through the
  // point itself.
  QORMathVector normal = track.GetTangent(track.Project(origin));
  if (_angles) {
    const QORUnFoldedAeroCompositeWire law(_lawWire);
    // The law runs over the fraction of its own wire, which need not be the wire of this call. At
    // 60 degrees a length of 10 becomes 20 when stretching and 5 otherwise, and the plane turns
    // the opposite way.
    const double angle = _angles->Eval(law.Project(origin) / law.GetLength()) * (iSense == SensStretch ? 1 : -1);
    const double cosine = std::cos(angle);
    // At 90 degrees the stretched length would be infinite, and beyond that negative.
    if (cosine <= 1e-12) return E_FAIL;
    iLength = iSense == SensStretch ? iLength / cosine : iLength * cosine;
    normal = QORMathTransformation(QORMathLine(origin, _axis), angle) * normal;
  }
  const ShellSections shell(iShell, _data.GetSoftwareConfiguration());
  const ShellSections::Section section = shell.Cut(origin, normal);
  if (!section) return E_FAIL;
  double side = 1;
  if (ioDirection) {
    // The caller's direction only chooses a side and is then replaced by the section's tangent on
    // that side. A direction square to the section takes the section's own sense.
    if (section.GetTangent() * *ioDirection < 0) side = -1;
    *ioDirection = section.GetTangent() * side;
  } else {
    const double resolution = _factory->GetResolution();
    // Without a direction the side is clear when the shell reaches out on one side alone. If
    // nothing lies ahead the length is laid off backwards.
    if (section.GetReach(true) <= resolution)
      side = -1;
    else if (section.GetReach(false) > resolution)
      return S_OK;  // without a point: which way is not known
  }
  ShellSections::Place place;
  if (!section.GetPlace(side * iLength, place)) return E_FAIL;
  oPoint = Create3DPoint(place.point);
  return S_OK;
}

// ---------------------------------------------------------------- points that answer to each other

long QORUnFoldedAeroGeomTools::EvalInterpolation(const QORMathPoint& iA, const QORMathPoint& iB, const QORMathPoint& iC,
                                                 const QORMathPoint* iD, QORMathPoint& oCenter, double& oA, double& oB,
                                                 double& oC, double& oD) const {
  if (!_factory) return E_FAIL;
  // B is the origin of the parameters. On a line they are signed lengths, on an arc signed angles
  // about its centre, so callers must learn from oCenter which of the two they got.
  oB = 0;
  const QORMathVector normal = QORMathDirection(iA - iB) ^ QORMathDirection(iC - iB);
  // The norm is the sine of the angle at B, so this catches points on one line. With A, B and C at
  // -1, 0 and 2 on an axis, oA is -1, oC is 2, and a fourth point at 1 gets 1.
  if (normal.Norm() <= _factory->GetResolution()) {
    const QORMathDirection along(iC - iA);
    oA = (iA - iB) * along, oC = (iC - iB) * along;
    if (iD) oD = (*iD - iB) * along;
    // B as its own centre marks the straight case, since a real centre lies a radius away from B.
    // InterpolationFunction tests for this.
    oCenter = iB;
    return S_OK;
  }
  QORMathPlane plane;
  // The plane has its origin in B and contains all three points, so the circle can be found in two
  // dimensions.
  plane.Set(iB, QORMathDirection(iA - iB), QORMathDirection(normal ^ (iA - iB)));
  const auto flat = [&](const QORMathPoint& iPoint) {
    double u, v;
    plane.Project(iPoint, u, v);
    return QORMathPoint2D(u, v);
  };
  const QORMathPoint2D center = QORMathCircleArc2D(flat(iA), flat(iB), flat(iC)).GetCenter();
  oCenter = plane.EvalPoint(center.GetU(), center.GetV());
  const auto angle = [&](const QORMathPoint& iPoint) {
    // Angles past half a turn become negative, which puts the points on either side of B on either
    // side of 0: 270 degrees turns into -90.
    const double turn = (iB - oCenter).GetAngleTo(iPoint - oCenter, normal);
    return turn > QORPI ? turn - QOR2PI : turn;
  };
  oA = angle(iA), oC = angle(iC);
  if (iD) oD = angle(*iD);
  return S_OK;
}

long QORUnFoldedAeroGeomTools::EvalDirectionFromPoints(const QORMathPoint& iA, const QORMathPoint& iB,
                                                       const QORMathPoint& iC, QORMathDirection& oAtA) const {
  QORMathPoint center;
  double a, b, c, none = 0;
  if (EvalInterpolation(iA, iB, iC, nullptr, center, a, b, c, none) < 0) return E_FAIL;
  // The slope at A of the parabola through the three points.
  const double first = b - a, second = c - a;
  const double least = 1e-12;
  // Each of these three differences is a divisor in the slope, so parameters that coincide are
  // refused.
  if (std::min({std::abs(first), std::abs(second), std::abs(second - first)}) < least) return E_FAIL;
  const QORMathVector slope = ((iB - iA) * (second / first) - (iC - iA) * (first / second)) / (second - first);
  // The parameter may fall from A to B, as it can on an arc. Turning the slope round then makes
  // the direction lead from A towards B.
  oAtA = first < 0 ? -slope : slope;
  return S_OK;
}

long QORUnFoldedAeroGeomTools::InterpolationFunction(const QORMathPoint iFrom[3], const QORMathPoint& iPoint,
                                                     const QORMathPoint iTo[3], QORMathPoint& oPoint) const {
  QORMathPoint center;
  // The first points give the parameters t, the second ones the values f. The two may differ in
  // kind: an arc of angles can answer to a line of lengths.
  double t[3], f[3], at = 0, none = 0;
  if (EvalInterpolation(iFrom[0], iFrom[1], iFrom[2], &iPoint, center, t[0], t[1], t[2], at) < 0 ||
      EvalInterpolation(iTo[0], iTo[1], iTo[2], nullptr, center, f[0], f[1], f[2], none) < 0)
    return E_FAIL;
  double value = 0;  // of the parabola through the three pairs
  for (int i = 0; i < 3; i++) {
    const int j = (i + 1) % 3, k = (i + 2) % 3;
    const double apart = (t[i] - t[j]) * (t[i] - t[k]);
    if (std::abs(apart) < 1e-15) return E_FAIL;
    // With t at -1, 0, 1 and f at -2, 0, 2, a point at 0.5 sums 0.25, 0 and 0.75 to the value 1.
    value += f[i] * (at - t[j]) * (at - t[k]) / apart;
  }
  // A centre away from the middle point means that the value is an angle. The axis is built from
  // the same cross product as in EvalInterpolation, otherwise the angle would turn the wrong way.
  if (center.DistanceTo(iTo[1]) > _factory->GetResolution()) {
    const QORMathDirection axis(QORMathDirection(iTo[0] - iTo[1]) ^ QORMathDirection(iTo[2] - iTo[1]));
    oPoint = QORMathTransformation(QORMathLine(center, axis), value) * iTo[1];
  } else {
    oPoint = iTo[1] + QORMathDirection(iTo[2] - iTo[0]) * value;
  }
  return S_OK;
}

long QORUnFoldedAeroGeomTools::FindEquivalentPointByInterpolation(const QORMathSetOfPointsND& iFrom,
                                                                  const QORMathSetOfPointsND& iTo, int& ioLow,
                                                                  int& ioHigh, const QORMathPoint& iPoint,
                                                                  QORMathPoint& oPoint) const {
  if (!_factory) return E_FAIL;
  // The parabola needs a third point: the one before the pair, or the one after it when the pair
  // begins the set. For the pair 0 and 1 that is 2, which a set of two points does not have.
  const int third = ioLow > 0 ? ioLow - 1 : ioHigh + 1, count = iFrom.GetNumberOfPoints();
  const int positions[3] = {third, ioLow, ioHigh};
  QORMathPoint from[3], to[3];
  // Without a third point its slot is skipped and not read from the sets.
  for (int i = third < count ? 0 : 1; i < 3; i++)
    iFrom.GetPoint(positions[i], from[i]), iTo.GetPoint(positions[i], to[i]);
  if (third < count) return InterpolationFunction(from, iPoint, to, oPoint);
  const double resolution = _factory->GetResolution();
  // On a point of the set both indices become the same, which tells the caller that nothing was
  // interpolated.
  if (from[1].DistanceTo(iPoint) <= resolution) return ioHigh = ioLow, oPoint = to[1], S_OK;
  if (from[2].DistanceTo(iPoint) <= resolution) return ioLow = ioHigh, oPoint = to[2], S_OK;
  // The distance to the lower point sets the share: 3 out of 12 goes a quarter of the way along
  // the other pair.
  oPoint = to[1] + (to[2] - to[1]) * (from[1].DistanceTo(iPoint) / from[1].DistanceTo(from[2]));
  return S_OK;
}

// ---------------------------------------------------------------- on wires

long QORUnFoldedAeroGeomTools::Bracket(const QORMathSetOfPointsND& iSet, int iCoordinate, double iValue, int& oIndex,
                                       double iTolerance) {
  // Finds the interval that holds the value. The coordinate must rise or fall steadily through the
  // set, since the first and last points alone decide the sense.
  const int count = iSet.GetNumberOfPoints(), dimension = iSet.GetDimension();
  if (iCoordinate < 0 || iCoordinate >= dimension || count < 2) return E_FAIL;
  const auto at = [&](int i) { return iSet.GetCoordinates()[i * dimension + iCoordinate]; };
  const double sense = at(count - 1) >= at(0) ? 1 : -1;
  if (std::abs(iValue - at(0)) <= iTolerance) return oIndex = 0, S_OK;
  // The last interval begins at the last point but one, so that oIndex + 1 is still a valid point.
  if (std::abs(iValue - at(count - 1)) <= iTolerance) return oIndex = count - 2, S_OK;
  if ((iValue - at(0)) * sense < 0 || (iValue - at(count - 1)) * sense > 0) return E_FAIL;
  // The checks above ensure that the loop stops in time. In 0, 10, 20, 30 the value 20 gives index
  // 1: an inner point belongs to the interval that ends there.
  for (oIndex = 0; (iValue - at(oIndex + 1)) * sense > 0;) oIndex++;
  return S_OK;
}

long QORUnFoldedAeroGeomTools::CreatePlaneNrmlToCrvPnt(QORGeoFactory* iFactory, QORBody* iWire, QORBody* iPoint,
                                                       QORBody*& oPlane, const QORTopData& iData) {
  oPlane =
      iFactory && iWire && iPoint ? QORIBasicBodyFactory(iFactory).CreatePlane(iData, 5, 1, iPoint, iWire) : nullptr;
  return oPlane ? S_OK : E_FAIL;
}

QORBody* QORUnFoldedAeroGeomTools::CreatePointBodyFromVertex(QORGeoFactory* iFactory, QORVertex* iVertex) {
  if (!iFactory || !iVertex) return nullptr;
  QORBody* const body = iFactory->CreateBody();
  QORDomain* const domain = body->CreateDomain(0);
  // The body is built around the given vertex itself, not around a new one at the same spot.
  domain->AddCell(iVertex);
  body->AddDomain(domain);
  body->Complete();
  return body;
}

long QORUnFoldedAeroGeomTools::CreatePointOnWire(QORGeoFactory* iFactory, QORBody* iWire, QORBody* iOrigin,
                                                 QORBody*& oPoint, double iLength, const QORTopData& iData) {
  oPoint = iFactory && iWire && iOrigin ? QORCreateTopPointOnWire(iFactory, iData, iWire, iLength, iOrigin) : nullptr;
  // The answer is S_OK even without a point, so callers have to look at oPoint.
  return S_OK;
}

long QORUnFoldedAeroGeomTools::CreatePointOnWireWithVector(QORGeoFactory* iFactory, QORBody* iShell, QORBody* iCutter,
                                                           QORBody* iWire, QORBody* iPoint, QORMathVector* ioDirection,
                                                           double iLength, QORBody*& oPoint, const QORTopData& iData) {
  oPoint = nullptr;
  const QORTopData quiet(iData.GetSoftwareConfiguration());
  // If the cutter is the wire itself, the section has to pass through the point and the length
  // starts there. With another cutter the nearest section will do, and the length starts where the
  // cutter meets it, or at the point if they do not meet.
  const bool same = iCutter == iWire;
  StepBody plane, section, crossing;
  QORMathPoint reference;
  if (!iShell || !iCutter || GetMathPoint(iPoint, reference) < 0 ||
      CreatePlaneNrmlToCrvPnt(iFactory, iWire, iPoint, plane.body, quiet) < 0 ||
      IntersectPlaneShell(iFactory, plane.body, iShell, section.body, quiet, nullptr, !same) < 0 || !section.body)
    return E_FAIL;
  if (!same) crossing.body = Meet(iFactory, quiet, iCutter, section.body);
  if (crossing.body) GetMathPoint(crossing.body, reference);

  const QORUnFoldedAeroCompositeWire track(section.body);
  const double place = track.Project(reference), resolution = iFactory->GetResolution();
  double side = 1;
  if (ioDirection) {
    const QORMathVector tangent = track.GetTangent(place);
    if (tangent * *ioDirection < 0) side = -1;
    *ioDirection = tangent * side;
  } else if (!track.IsClosed() && track.GetLength() - place <= resolution) {
    side = -1;
  } else if (track.IsClosed() || place > resolution) {
    return E_FAIL;  // which way is not known
  }
  return CreatePointOnWire(iFactory, section.body, crossing.body ? crossing.body : iPoint, oPoint, side * iLength,
                           iData);
}

long QORUnFoldedAeroGeomTools::EvalPointLyingOnWire(QORBody* iPoint, QORBody* iWire, QOREdge*& oEdge, QORCurve*& oCurve,
                                                    QORCrvParam& oParam) {
  QORMathPoint point;
  QORWire* wire;
  if (GetWire(iWire, wire) < 0 || GetMathPoint(iPoint, point) < 0) return E_FAIL;
  const QORUnFoldedAeroCompositeWire track(iWire);
  const double place = track.Project(point);
  // Projecting finds a place for any point, so the distance decides whether the point really lies
  // on the wire.
  if (track.GetPoint(place).DistanceTo(point) > 2 * iWire->GetFactory()->GetResolution()) return E_FAIL;
  const int edge = track.GetEdgeAt(place);
  // Edges count from 1 in the wire but from 0 in the track.
  oEdge = wire->GetEdge(edge + 1), oCurve = track.GetCurve(edge);
  oParam = oCurve->CreateParam(track.GetParam(place, edge));
  return S_OK;
}

long QORUnFoldedAeroGeomTools::EvalPointLyingOnWire(const QORUnFoldedVertex* iVertex, QORBody* iWire, QOREdge*& oEdge,
                                                    QORCurve*& oCurve, QORCrvParam& oParam) {
  if (!iVertex) return E_FAIL;
  // A cell number of -1 means that the vertex carries no place on a wire, so its point is
  // projected instead.
  if (iVertex->_CellNumber == -1) return EvalPointLyingOnWire(iVertex->_Object, iWire, oEdge, oCurve, oParam);
  // The cell number is rounded to the nearest whole: 2.9999 means edge 3.
  QOREdge* const edge = iVertex->_Wire ? iVertex->_Wire->GetEdge(int(std::floor(iVertex->_CellNumber + 0.5))) : nullptr;
  if (!edge) return E_FAIL;
  oEdge = edge, oCurve = edge->GetCurve(), oParam = oCurve->CreateParam(iVertex->_Param);
  return S_OK;
}

long QORUnFoldedAeroGeomTools::EvalPointLyingOnWireLyingOnShell(QORBody* iPoint, QORBody* iWire, QORBody* iShell,
                                                                QORFace*& oFace, QORSurface*& oSurface,
                                                                QORSurParam& oParam) {
  QORVertex* vertex;
  QOREdge* edge;
  QORCurve* curve;
  QORCrvParam onCurve;
  if (!iShell || GetVertex(iPoint, vertex) < 0 || EvalPointLyingOnWire(iPoint, iWire, edge, curve, onCurve) < 0)
    return E_FAIL;
  QORListPtrQORCell supports, faces;
  // An edge of the shell is its own support. For any other wire the shell is asked what lies
  // beneath the edge.
  if (iShell->Contains(edge))
    supports.Append(edge);
  else
    edge->GetSupports(iShell, supports);
  // A support of dimension 1 is an edge, and the faces it bounds are wanted. Otherwise the
  // supports are taken as faces already. Where several faces qualify, the first one is used.
  if (supports.Size() && supports[1]->GetDimension() == 1)
    supports[1]->GetBoundedCells(iShell, faces);
  else
    faces = supports;
  QORFace* const face = faces.Size() ? faces[1]->CastToFace() : nullptr;
  if (!face || vertex->GetParamOnFace(face, oParam) < 0) return E_FAIL;
  oFace = face, oSurface = face->GetSurface();
  return S_OK;
}

long QORUnFoldedAeroGeomTools::GetMathPoint(QORBody* iPoint, QORMathPoint& oPoint) {
  QORListPtrQORCell vertices;
  if (iPoint) iPoint->GetCells(0, vertices);
  // The body must have exactly one vertex, so a wire with two ends fails, and so does a null body,
  // whose list stays empty.
  return vertices.Size() == 1 ? vertices[1]->CastToVertex()->GetMathPoint(oPoint) : E_FAIL;
}
long QORUnFoldedAeroGeomTools::GetVertex(const QORBody* iPoint, QORVertex*& oVertex) {
  oVertex = nullptr;
  QORDomain* const domain = iPoint && iPoint->GetNbDomains() ? iPoint->GetDomain(1) : nullptr;
  // This looks at the first domain alone, while GetMathPoint counts the vertices of the whole
  // body.
  if (!domain || domain->GetDimension() != 0 || domain->IsEmpty()) return E_FAIL;
  oVertex = domain->GetCell(1)->CastToVertex();
  return S_OK;
}
long QORUnFoldedAeroGeomTools::GetWire(const QORBody* iBody, QORWire*& oWire) {
  // The first domain decides, so a wire further on in the body is not found.
  oWire = iBody && iBody->GetNbDomains() ? iBody->GetDomain(1)->CastToWire() : nullptr;
  return oWire ? S_OK : E_FAIL;
}

long QORUnFoldedAeroGeomTools::ExtractPointFromEdge(QOREdge* iEdge, QORMathSetOfPointsND& oPoints,
                                                    QORMathSetOfPointsND& oParams, const QORTopData&,
                                                    unsigned char iFollowEdge) {
  if (!iEdge) return E_FAIL;
  oPoints.Reset(), oParams.Reset();
  short side;
  QOREdgeCurve* const curve = iEdge->GetCurve(&side);
  QORCrvLimits limits;
  iEdge->GetLimits(limits);
  double low, high;
  limits.GetExtremities(low, high);
  // Parameters are lengths: no two points turn by more than a few degrees, nor lie farther apart than a third.
  double at = low;
  // A straight edge of length 300 gets steps of just under 100 and thus four points. However sharp
  // the bend, steps are no longer halved once they fall to a two-hundredth of the edge.
  const double most = (high - low) / 3.001, least = (high - low) / 200;
  while (true) {
    QORMathPoint point;
    curve->EvalPoint(curve->CreateParam(at), point);
    oPoints.AddPoint(point), oParams.AddPoint(&at);
    if (at >= high) break;
    double step = most;
    QORMathVector here, next;
    curve->EvalTangent(curve->CreateParam(at), here);
    for (; step > least; step /= 2) {
      curve->EvalTangent(curve->CreateParam(std::min(high, at + step)), next);
      // The tangent halfway is tested too, for on an S-shaped piece both ends may point the same
      // way. The limit of 0.1 is in radians, a little under six degrees.
      QORMathVector middle;
      curve->EvalTangent(curve->CreateParam(std::min(high, at + step / 2)), middle);
      if (std::max(here.GetAngleTo(next), here.GetAngleTo(middle)) < 0.1) break;
    }
    // If less than a tenth of a step would be left over, this step goes right to the end, which
    // avoids a tiny last interval.
    at = at + 1.1 * step >= high ? high : at + step;
  }
  // Both sets are turned round together, so that each point keeps its parameter.
  if (iFollowEdge && side < 0) oPoints.AutoInvert(), oParams.AutoInvert();
  return S_OK;
}

// ---------------------------------------------------------------- sections

long QORUnFoldedAeroGeomTools::IntersectPlaneShell(QORGeoFactory* iFactory, QORBody* iPlane, QORBody* iShell,
                                                   QORBody*& oSection, const QORTopData& iData, QORBody* iReference,
                                                   unsigned char iNearest) {
  oSection = nullptr;
  QORMathPlane plane;
  if (!iFactory || !iPlane || !iShell || !QORUnFoldedAeroTopoTools::IsPlane(iPlane, plane)) return E_FAIL;
  const std::unique_ptr<QORTopOperator> meeting(QORCreateTopIntersect(iFactory, iData, iShell, iPlane));
  meeting->Run();
  QORBody* const all = meeting->GetResult();
  QORMathPoint reference = plane.GetOrigin();
  if (iReference) GetMathPoint(iReference, reference);
  // A touched corner gives a point body if the nearest is wanted. Otherwise the result is S_OK
  // with a null section.
  if (!all) {  // unless it just touches a corner
    QORMathPoint corner;
    if (!FindCornerOn(plane, iShell, reference, corner)) return E_FAIL;
    if (iNearest) oSection = QORCreateVertex(iFactory, iData, corner);
    return S_OK;
  }
  // A track needs a body of its own, so each domain of the result is wrapped in one for the time
  // of its test.
  const auto bodyOf = [&](int domain) {
    QORBody* const one = iFactory->CreateBody();
    one->AddDomain(all->GetDomain(domain));
    one->Complete();
    return one;
  };
  const double near = 2 * iFactory->GetResolution();
  // Unless the nearest is asked for, a section must pass within twice the resolution of the
  // reference to be chosen.
  double least = iNearest ? HUGE_VAL : near;
  int chosen = 0;
  for (int i = 1; i <= all->GetNbDomains(); i++) {
    if (all->GetDomain(i)->GetDimension() != 1) continue;
    QORBody* const one = bodyOf(i);
    const QORUnFoldedAeroCompositeWire track(one);
    if (const double distance = track.GetPoint(track.Project(reference)).DistanceTo(reference); distance < least)
      least = distance, chosen = i;
    const double toEnd =
        std::min(track.GetPoint(0).DistanceTo(reference), track.GetPoint(track.GetLength()).DistanceTo(reference));
    iFactory->Remove(one, 0);
    // With a reference given, distance alone decides among the sections.
    if (iReference || toEnd > near) continue;
    chosen = i;  // one that begins at the plane's origin comes before one that passes there
    break;
  }
  if (!chosen && iNearest && all->GetNbDomains()) chosen = 1;  // points where the plane touches the shell
  // The chosen domain is wrapped again, as its trial body is gone. This has to happen before the
  // whole result is removed.
  if (chosen) oSection = bodyOf(chosen);
  iFactory->Remove(all, 1);
  return S_OK;
}

long QORUnFoldedAeroGeomTools::IntersectPlaneWire(QORGeoFactory* iFactory, QORBody* iPlane, QORBody* iWire,
                                                  QORBody*& oPoint, const QORTopData& iData) {
  oPoint = nullptr;
  QORMathPlane plane;
  QORWire* wire;
  if (!iFactory || !iPlane || GetWire(iWire, wire) < 0 || !QORUnFoldedAeroTopoTools::IsPlane(iPlane, plane))
    return E_FAIL;
  const QORUnFoldedAeroCompositeWire track(iWire);
  const std::vector<double> places = track.Cross(plane.GetOrigin(), plane.GetNormal());
  // A plane that misses the wire is no failure: the point stays null.
  if (places.empty()) return S_OK;
  // Of several crossings the one nearest to the plane's origin wins, so the origin matters here
  // and not just the plane's position.
  const double nearest = *std::ranges::min_element(
      places, {}, [&](double iPlace) { return track.GetPoint(iPlace).DistanceTo(plane.GetOrigin()); });
  oPoint = QORCreateVertex(iFactory, iData, track.GetPoint(nearest));
  return S_OK;
}

long QORUnFoldedAeroGeomTools::NoProjectionButDistanceMin(QORGeoFactory* iFactory, QORBody* iPoint, QORBody* iWire,
                                                          QORBody*& oPoint, const QORTopData& iData) {
  oPoint = nullptr;
  QORMathPoint point;
  QORWire* wire;
  if (!iFactory || !iWire || GetMathPoint(iPoint, point) < 0) return E_FAIL;
  if (GetWire(iWire, wire) < 0) return S_OK;  // a point has nothing but its end
  const QORUnFoldedAeroCompositeWire track(iWire);
  const double place = track.Project(point), resolution = iFactory->GetResolution();
  // At an end of an open wire the nearest point need not be a true foot, so none is given. A
  // closed wire has no ends, and every place on it is accepted.
  if (!track.IsClosed() && (place <= resolution || place >= track.GetLength() - resolution)) return S_OK;
  oPoint = QORCreateVertex(iFactory, iData, track.GetPoint(place));
  return S_OK;
}

long QORUnFoldedAeroGeomTools::LengthPtPtAlongWire(QORBody* iFrom, QORBody* iTo, QORBody* iWire, double& oLength) {
  QORMathPoint from, to;
  QORWire* wire;
  oLength = 0;
  if (GetMathPoint(iFrom, from) < 0 || GetMathPoint(iTo, to) < 0 || GetWire(iWire, wire) < 0) return E_FAIL;
  const QORUnFoldedAeroCompositeWire track(iWire);
  // The length is signed: from 40 to 15 gives -25. Both points are projected first, so they need
  // not lie on the wire. On a closed wire the way across the start is not considered, even if it
  // is shorter.
  oLength = track.Project(to) - track.Project(from);
  return S_OK;
}

long QORUnFoldedAeroGeomTools::LengthWirePtAlongWire(QORGeoFactory* iFactory, QORBody* iWire, QORBody* iPoint,
                                                     QORBody* iCrossing, QORMathVector& oVector, double& oLength,
                                                     const QORTopData& iData) {
  QORMathPoint point, at;
  QORWire* wire;
  if (!iFactory || !iCrossing || GetWire(iWire, wire) < 0 || GetMathPoint(iPoint, point) < 0) return E_FAIL;
  StepBody crossing;
  const QORTopData quiet(iData.GetSoftwareConfiguration());
  // Several crossings raise an error in Meet and none leaves the body null; both end here as a
  // plain failure.
  if (QORTry([&] { crossing.body = Meet(iFactory, quiet, iWire, iCrossing); }) || GetMathPoint(crossing.body, at) < 0)
    return E_FAIL;
  // The vector leads from the crossing to the point, but the length counts from the point to the
  // crossing. With the crossing at 10 and the point at 25 the length is -15.
  oVector = point - at;
  return LengthPtPtAlongWire(iPoint, crossing.body, iWire, oLength);
}

// ---------------------------------------------------------------- directions across a wire

long QORUnFoldedAeroGeomTools::EvalVectorialProductOnNewPoint(QORBody* iWire, QORBody* iShell, QORBody* iPoint,
                                                              QORMathVector& ioVector, unsigned char& oInShell,
                                                              const QORTopData& iData) {
  QORMathPoint point;
  QORWire* wire;
  if (!iShell || GetWire(iWire, wire) < 0 || GetMathPoint(iPoint, point) < 0) return E_FAIL;
  const QORUnFoldedAeroCompositeWire track(iWire);
  const ShellSections shell(iShell, iData.GetSoftwareConfiguration());
  ShellSections::Place place;
  if (!shell.Find(point, place)) return E_FAIL;  // it has no faces
  // The normal crossed with the tangent is the direction in the shell square to the wire. The
  // normal is handed back as well, for the test at the middle.
  const auto across = [&](double iPlace, QORMathVector& oNormal) {
    shell.Find(track.GetPoint(iPlace), place);
    oNormal = shell.GetNormal(place);
    return QORMathDirection(oNormal ^ track.GetTangent(iPlace));
  };
  QORMathVector normal;
  const QORMathVector middle = across(track.GetLength() / 2, normal);
  ioVector.Normalize();
  // The vector counts as lying in the shell when it is within half a degree of square to the
  // normal: 89.7 degrees passes, 89 does not.
  oInShell = std::abs(normal.GetAngleTo(ioVector) - QORPIBY2) <= 0.5 * QORPI / 180;
  // The given vector holds halfway along the wire. Its side is read there and kept at the new
  // point, where the wire and the shell may be turned quite differently.
  const double side = middle * ioVector < 0 ? -1 : 1;
  ioVector = across(track.Project(point), normal) * side;
  return S_OK;
}

long QORUnFoldedAeroGeomTools::ReEvaluateMAPVector(QORBody* iWireA, QORBody* iWireB, QORUnFoldedAeroReportLaw* iLaw,
                                                   QORBody* iShellB, QORBody* iShellA, QORBody* iPoint,
                                                   QORMathVector& ioVectorB, QORMathVector& ioVectorA,
                                                   unsigned char& oStable, const QORTopData& iData) {
  QORMathPoint point;
  QORWire* wire;
  if (!iLaw || GetWire(iWireA, wire) < 0 || GetStart(iPoint, point) < 0) return E_FAIL;
  QORGeoFactory* const factory = iWireA->GetFactory();
  const QORUnFoldedAeroCompositeWire track(iWireA);
  QORUnFoldedVertex foot(factory), *found = nullptr;
  foot._Object =
      QORCreateVertex(factory, QORTopData(iData.GetSoftwareConfiguration()), track.GetPoint(track.Project(point)));
  if (iLaw->FindEquivalentPointFromWire1ToWire2(&foot, found) < 0 || !found) return E_FAIL;
  // The vertex found by the law is owned here, so that each way out frees it.
  const std::unique_ptr<QORUnFoldedVertex> answer(found);
  unsigned char inA = 1, inB = 1;
  // A copy is worked on, because the fallback below needs the vector as it was given.
  QORMathVector across = ioVectorB;
  if (EvalVectorialProductOnNewPoint(iWireB, iShellB, answer->_Object, across, inB, iData) < 0 ||
      (iShellA && EvalVectorialProductOnNewPoint(iWireA, iShellA, foot._Object, ioVectorA, inA, iData) < 0))
    return E_FAIL;
  // Without a first shell its flag stays 1, and the second shell alone decides.
  oStable = inA && inB;
  // A vector that leaves its shell cannot be carried by local normals. The other overload then
  // uses one normal for the whole shell and the nearest place instead of the law.
  if (!oStable) return ReEvaluateMAPVector(iWireA, iWireB, iShellB, iPoint, ioVectorB);
  ioVectorB = across;
  return S_OK;
}

long QORUnFoldedAeroGeomTools::ReEvaluateMAPVector(QORBody* iWireA, QORBody* iWireB, QORBody* iShellB, QORBody* iPoint,
                                                   QORMathVector& ioVectorB) {
  QORMathPoint point, onShell;
  QORMathDirection normal;
  QORWire* wire;
  if (!iPoint || GetWire(iWireA, wire) < 0 || GetWire(iWireB, wire) < 0 ||
      QORUnFoldedAeroTopoTools::GetShellMathNormal(iShellB, onShell, normal) < 0)
    return E_FAIL;
  if (GetStart(iPoint, point) < 0) return S_OK;  // a shell begins nowhere: the vector stays
  const QORUnFoldedAeroCompositeWire from(iWireA), to(iWireB);
  // One normal serves for every place, so the direction follows the turns of the wire but not the
  // curvature of the shell.
  const auto across = [&](double iPlace) { return QORMathDirection(normal ^ to.GetTangent(iPlace)); };
  const double side = across(to.GetLength() / 2) * ioVectorB;
  // The point is dropped on the first wire, and that foot on the second one, so the two wires must
  // lie close together for the place to answer to the point.
  const double place = to.Project(from.GetPoint(from.Project(point)));
  // A vector along the wire tells no side: then the answer is that of a zero vector.
  ioVectorB = QORMathDirection(across(place) * double((side > 0) - (side < 0)));
  return S_OK;
}
