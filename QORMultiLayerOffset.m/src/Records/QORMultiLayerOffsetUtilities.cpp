/*
 * Geometry helpers for layer offsets: continuity between edges and faces, offsets spread along an
 * edge, points along a curve, the search for faces that look like fillets, and debug bodies that
 * show the layers on a face. The fillet search uses FilletLook to judge first how tightly a face
 * bends and then how far its normal turns. The debug part has two stages: attributes with the
 * layers are made for the faces, and the body functions read them later, so a face without one
 * gives no body.
 */
#include <algorithm>
#include <cmath>
#include <memory>

#include "Base/Configuration.h"
#include "Base/Error.h"
#include "Geometry/CurveTessellator.h"
#include "Geometry/Factory.h"
#include "Geometry/Measure.h"
#include "Maths/Exactness.h"
#include "MultiLayer/DebugAttributes.h"
#include "MultiLayer/OffsetUtilities.h"
#include "MultiLayer/ProjectPilot.h"
#include "Operators/Domains.h"
#include "Operators/Offset.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"
#include "Topology/ShapeUtilities.h"

using Utilities = QORMultiLayerOffsetUtilities;

namespace {

/// The angle across a fillet counts from 22.5 degrees instead of 18, and edges tell which way to look.
constexpr short QORVUXVersionLevel_TransitionZoneOpe_Level007 = 19004;
/// The edges along fillets are told.
constexpr short QORVUXVersionLevel_TransitionZoneOpe_Level008 = 19005;

// Answers null if the edge or the face is missing, so callers need to test only the curve. oStart
// and oEnd receive the parameters of both ends on that curve.
QORPCurve* PCurveOf(QOREdge* iEdge, QORFace* iFace, QORCrvParam* oStart = nullptr, QORCrvParam* oEnd = nullptr) {
  return iEdge && iFace ? iEdge->GetPCurve(iFace, 0, nullptr, oStart, oEnd) : nullptr;
}

}  // namespace

// ------------------------------------------------------------------ edges and faces

long Utilities::EvalEdgeEdgeContinuity(QOREdge* iFirst, QOREdge* iSecond, short& oContinuity, QORVertex** oVertex) {
  if (!iFirst || !iSecond) return E_FAIL;
  QORListPtrQORVertex common;
  QORGMLumoShapeUtilities::GetCommonVertices(iFirst, iSecond, common);
  // The continuity is asked at one vertex. Edges that do not meet fail, and so do edges that meet
  // at both ends, like two halves of a circle. Once the vertex is found, oVertex is set even if
  // the continuity then fails.
  if (common.Size() != 1) return E_FAIL;
  if (oVertex) *oVertex = common[1];
  return common[1]->GetContinuity(iFirst, iSecond, oContinuity) < 0 ? E_FAIL : S_OK;
}

// The faces count as continuous if the sense is not negative and the angle is at most iAngle in
// size. oIsContinuous is written on success only, so the return value has to be checked first.
long Utilities::EvalFaceFaceContinuityOnEdgeAtPoint(const QORCrvParam& iPlace, QOREdge* iEdge, QORFace* iFirst,
                                                    QORFace* iSecond, double iAngle, const QORTopData&,
                                                    unsigned char& oIsContinuous) {
  if (!iEdge) return E_FAIL;
  double angle = 0, sense = 0;
  if (EvalLocalAngle(iEdge, iPlace, iFirst, iSecond, angle, sense) < 0) return E_FAIL;
  oIsContinuous = sense >= 0 && std::abs(angle) <= iAngle;
  return S_OK;
}

long Utilities::GetEdgeParamFromPCurveParam(const QORCrvParam& iParam, QOREdge* iEdge, QORFace* iFace,
                                            QORCrvParam& oParam) {
  QORPCurve* const curve = PCurveOf(iEdge, iFace);
  // The parameter moves from the curve on the face to that of the edge, so both curves must exist.
  return curve && iEdge->GetCurve() && iEdge->ConvertParam(curve, iParam, oParam) >= 0 ? S_OK : E_FAIL;
}

// ------------------------------------------------------------------ offsets along an edge

void Utilities::GetPointSurfaceVectors(QORSurface* iSurface, const QORSurParam& iPlace, unsigned char iAlongU,
                                       QORMathVector& oTangent, QORMathVector& oNormal, QORMathVector& oBinormal) {
  if (!iSurface) return;
  QORMathVector u, v;
  iSurface->EvalFirstDeriv(iPlace, u, v);
  oTangent = iAlongU ? u : v;
  oTangent.Normalize();
  // Where the surface has no normal, as can happen at the tip of a cone, QORMathI takes its place
  // so that oNormal is set in either case.
  if (!iSurface->EvalNormal(iPlace, oNormal)) oNormal = QORMathI;
  // Normal times tangent: the binormal lies in the surface, across the tangent.
  oBinormal = oNormal ^ oTangent;
}

// Expresses both end offsets in the frame of the surface at the ends, blends these components and
// turns them back into space at each place. The offset thus keeps its lean to a curved surface,
// where blending the vectors directly would ignore the bend between the ends. One offset is
// appended per place; without a curve on the face nothing is.
void Utilities::InterpolatePointsOffsetOnEdge(QOREdge* iEdge, QORFace* iFace, const QORMathVector& iStart,
                                              const QORMathVector& iEnd, const QORListValQORCrvParam& iPlaces,
                                              QORListValQORMathVector& ioOffsets) {
  QORCrvParam from, to;
  const QORPCurve* const curve = PCurveOf(iEdge, iFace, &from, &to);
  if (!curve || !iPlaces.Size()) return;
  QORSurface* const surface = curve->GetSurface();
  QORSurParam start, end;
  curve->EvalUV(from, start), curve->EvalUV(to, end);
  // The parameter that changes more between the ends gives the tangent and measures the progress.
  // From (0, 2) to (1, 6) that is v with a span of 4, and a place at v = 3 has a share of 0.25.
  const bool alongU = std::abs(start.GetU() - end.GetU()) > std::abs(start.GetV() - end.GetV());
  auto coordinate = [&](const QORSurParam& place) { return alongU ? place.GetU() : place.GetV(); };
  const double span = std::abs(coordinate(end) - coordinate(start));
  struct Frame {
    QORMathVector tangent, normal, binormal;
  };
  auto frameAt = [&](const QORSurParam& place) {
    Frame frame;
    GetPointSurfaceVectors(surface, place, alongU, frame.tangent, frame.normal, frame.binormal);
    return frame;
  };
  auto inFrame = [](const QORMathVector& vector, const Frame& frame) {
    // The components are tangent, binormal, normal; the sum that turns them back must use the same
    // order.
    return QORMathVector(vector * frame.tangent, vector * frame.binormal, vector * frame.normal);
  };
  const QORMathVector first = inFrame(iStart, frameAt(start)), last = inFrame(iEnd, frameAt(end));
  constexpr double kStep = 0.1;  // of lengths that differ by more than rounding along the layer
  const bool isStep = std::abs(iStart.Norm() - iEnd.Norm()) > kStep;
  for (const QORCrvParam& place : iPlaces) {
    QORSurParam here;
    curve->EvalUV(place, here);
    // A closed edge ends where it starts: its own parameter tells the way.
    double share = span > QORNoLength ? std::abs(coordinate(here) - coordinate(start)) / span
                                      : (place.GetParam() - from.GetParam()) / (to.GetParam() - from.GetParam());
    // Flattens the change at both ends when the lengths differ by more than kStep. A share of 0.25
    // becomes 0.0625 * 2.5 = 0.15625, while 0, 0.5 and 1 stay as they are.
    if (isStep) share = share * share * (3 - 2 * share);
    const QORMathVector local = first * (1 - share) + last * share;
    const Frame frame = frameAt(here);
    ioOffsets.Append(frame.tangent * local[0] + frame.binormal * local[1] + frame.normal * local[2]);
  }
}

void Utilities::TessellateCurve(QORSoftwareConfiguration* iConfiguration, QORCurve* iCurve, const QORCrvLimits& iLimits,
                                const QORMLOTessellationParameters& iParameters, QORListValQORMathPoint& ioPoints,
                                QORListValQORCrvParam& ioPlaces) {
  if (!iCurve) return;
  QORMathPoint start, end;
  iCurve->EvalPoint(iLimits.GetLow(), start), iCurve->EvalPoint(iLimits.GetHigh(), end);
  // The straight distance between the ends, not the length along the curve. A closed curve thus
  // counts as 0 and keeps the step of 1.
  const double length = start.DistanceTo(end);
  constexpr double kShort = 0.1;
  double step = 1;
  // A longer curve gets a step just over a quarter of its length: 10 gives 2.51, so rounding does
  // not lead to a fifth piece. A short one is cut into two or three: 0.09 with a _StepLength of
  // 0.04 makes 2 pieces and a step of 0.046. If fewer than two pieces fit, the step stays 1.
  if (length > kShort + iParameters._Tolerance)
    step = length / 4 + 0.01;
  else if (const int pieces = int(length / iParameters._StepLength); pieces >= 2)
    step = length / std::min(pieces, 3) + 0.001;
  const std::unique_ptr<QORIVUXCurveTessellator> tessellator(
      QORVUXCreateCurveTessellator(iConfiguration, iParameters._Resolution * iParameters._SagFactor, QORPI / 4));
  // _MaxStep caps the step before the scaling by _Resolution, so it is compared with unscaled
  // steps.
  tessellator->SetStep(std::min(iParameters._MaxStep, step) * iParameters._Resolution);
  (void)QORTry([&] {  // a curve that cannot be followed gives no points
    tessellator->AddCurve(iCurve, iLimits);
    tessellator->Run();
    QORMathSetOfPointsND *points = nullptr, *places = nullptr;
    tessellator->GetCurve(iCurve, points, places);
    // Points and places run in parallel, so the same index in both gives a point and its
    // parameter. Both output lists grow together.
    for (int i = 0; points && places && i < points->GetNumberOfPoints(); i++) {
      double point[3], place;
      points->GetPoint(i, point), places->GetPoint(i, &place);
      ioPoints.Append(QORMathPoint(point[0], point[1], point[2]));
      ioPlaces.Append(iCurve->CreateParam(place));
    }
  });
}

// ------------------------------------------------------------------ faces like fillets

namespace {

/// One face, looked at as if it were a fillet.
class FilletLook {
 public:
  FilletLook(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, QORFace* iFace)
      : _surface(iFace->GetSurface()) {
    // The limits have to be known first: the analysis is built on them, and At works within them.
    QORTopTools::Get2DExactBoundingBox(iFace, _limits);
    _analysis = std::make_unique<QORMaxOffset>(iFactory, iConfiguration, _surface, _limits);
    QORMathPoint inside;
    iFace->GetReferencePoint(inside);
    // If the reference point has no parameters on the surface, the middle of the box serves
    // instead.
    if (!_surface->GetParamOf(inside, _inside)) _inside = At(0.5, 0.5);
  }
  // iU and iV are fractions of the box around the face: At(0, 0.5) is the middle of the side with
  // the lowest u.
  QORSurParam At(double iU, double iV) const {
    QORSurParam place = _inside;
    place.SetParam(iU, iV, _limits);
    return place;
  }
  const QORSurParam& GetInside() const { return _inside; }
  /// Whether it bends there with a radius that leaves less than the room, on either side.
  bool IsTight(const QORSurParam& iPlace, double iRoom) const {
    // The sign of the probe picks the side of the surface. The rounding keeps out a radius that
    // just equals the room: with a room of 4, a limit of 3.9 is tight and one of 4 is not. If the
    // room is zero or negative, nothing is tight.
    const double probe = 0.001 * QORGetDefaultTolerance().GetScale(),
                 rounding = QORGetDefaultTolerance().GetRelativeFactor() * iRoom;
    for (double side : {probe, -probe})
      if (double limit; _analysis->EvalLocal(iPlace, side, limit) == 2 && std::abs(limit) < iRoom - rounding)
        return true;
    return false;
  }
  // A normal that cannot be evaluated counts as no turn, so such a face fails the test for the
  // least turn.
  double TurnBetween(const QORSurParam& iFirst, const QORSurParam& iSecond) const {
    QORMathVector first, second;
    return _surface->EvalNormal(iFirst, first) && _surface->EvalNormal(iSecond, second) ? first.GetAngleTo(second) : 0;
  }
  double SpanU() const { return _limits.GetHigh().GetU() - _limits.GetLow().GetU(); }
  double SpanV() const { return _limits.GetHigh().GetV() - _limits.GetLow().GetV(); }

 private:
  QORSurface* _surface;
  QORSurLimits _limits;
  std::unique_ptr<QORMaxOffset> _analysis;
  QORSurParam _inside;
};

/// How far edges reach over a face in its parameters; false when one of them has no place on it.
bool SpansOn(QORFace* iFace, const QORListPtrQOREdge& iEdges, double& oU, double& oV) {
  // The bounds start inverted so that the first place sets both. Only the two ends of an edge are
  // looked at. Without edges the spans come out infinite and the answer is false, so oU and oV may
  // be used only after true.
  double low[2] = {HUGE_VAL, HUGE_VAL}, high[2] = {-HUGE_VAL, -HUGE_VAL};
  for (QOREdge* edge : iEdges) {
    QORCrvParam ends[2];
    const QORPCurve* const curve = PCurveOf(edge, iFace, &ends[0], &ends[1]);
    if (!curve) return false;
    for (const QORCrvParam& end : ends) {
      QORSurParam place;
      curve->EvalUV(end, place);
      const double at[2] = {place.GetU(), place.GetV()};
      for (int k : {0, 1}) low[k] = std::min(low[k], at[k]), high[k] = std::max(high[k], at[k]);
    }
  }
  oU = high[0] - low[0], oV = high[1] - low[1];
  return iEdges.Size() > 0;
}

// Edges that cross the direction in which the face turns by more than 60 degrees.
void AppendTraces(QORFace* iFace, const QORSurParam& iFirst, const QORSurParam& iSecond, QORListPtrQOREdge& ioTraces) {
  auto way = [](const QORSurParam& from, const QORSurParam& to) {
    QORMathVector vector(to.GetU() - from.GetU(), to.GetV() - from.GetV(), 0);
    vector.Normalize();
    return vector;
  };
  QORListPtrQORCell edges;
  iFace->GetCells(1, edges);
  for (QORCell* edge : edges) {
    QORCrvParam from, to;
    const QORPCurve* const curve = PCurveOf(edge->CastToEdge(), iFace, &from, &to);
    if (!curve) continue;
    QORSurParam start, end;
    curve->EvalUV(from, start), curve->EvalUV(to, end);
    // Both ways are unit vectors in u and v, so their product is the cosine of the angle, and 0.5
    // stands for 60 degrees. With a turn along u, an edge along (0, 1) gives 0 and is kept, one
    // along (0.6, 0.8) gives 0.6 and is left out. The sense of the edge does not matter.
    if (std::abs(way(start, end) * way(iFirst, iSecond)) < 0.5) ioTraces.Append(edge->CastToEdge());
  }
}

}  // namespace

// A face has to pass two tests. It must bend tighter than the room, inside or, where that is
// switched on, at the middle of one of its sides; then its normal must turn far enough across it.
// oFaces is emptied first, while traces are added to what ioTraces holds.
void Utilities::ComputeConceptFilletFaces(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                          QORBody* iBody, const double& iValue, QORListPtrQORFace& oFaces,
                                          const double* iRadius, const double* iSize, const QORListPtrQOREdge* iEdges,
                                          QORListPtrQOREdge* ioTraces) {
  if (!iFactory || !iBody) return;
  oFaces.RemoveAll();
  const double preset = GetMLOProjectValue(QORMLOProjectPilot::TRZONE_CONCEPTFILLET_RMIN);
  // iSize goes before iRadius, and iRadius before the preset; iValue is then taken off. A size of
  // 8 and a value of 2 leave 0.75 * 8 - 2 = 4. If nothing is left, no face is found.
  const double room = (iSize ? 0.75 * *iSize : iRadius ? *iRadius : preset) - iValue;
  // Without a configuration the newest behaviour applies.
  const short level = iConfiguration ? GetVUXLevel(iConfiguration, "TransitionZone") : QORVUXVersionLevel_Newest;
  const bool isNew = level >= QORVUXVersionLevel_TransitionZoneOpe_Level007;
  // The small allowance lets a face pass that turns by just the limit but comes out slightly lower
  // by rounding.
  const double leastTurn = (isNew ? QORPI / 8 : QORPI / 10) - 1e-9;
  const bool areEdgesAsked = isNew && GetWeekVersioning("J8W", 27, "Concept_Fillet_1", 1);
  const bool areTracesTold = ioTraces && level >= QORVUXVersionLevel_TransitionZoneOpe_Level008 &&
                             GetWeekVersioning("J8W", 35, "ConceptFillet_Traces", 1);
  // Entry k of sides is the middle between entries k and k + 1 of corners, so both tables must
  // change together. The first corner is repeated at the end for the fourth side.
  const double sides[4][2] = {{0, 0.5}, {0.5, 1}, {1, 0.5}, {0.5, 0}},
               corners[5][2] = {{0, 0}, {0, 1}, {1, 1}, {1, 0}, {0, 0}};
  for (QORFace* face : iBody->GetFaces()) {
    const FilletLook look(iFactory, iConfiguration, face);
    QORSurParam first = look.At(0.5, 0), second = look.At(0.5, 1);  // across v
    const QORSurParam acrossU[2] = {look.At(0, 0.5), look.At(1, 0.5)};
    QORSurParam trace[2] = {first, second};
    if (look.IsTight(look.GetInside(), room)) {
      QORListPtrQOREdge known;
      // Of the given edges, only those that bound this face can tell its direction.
      for (int i = 1; iEdges && i <= iEdges->Size(); i++)
        if ((*iEdges)[i] && (*iEdges)[i]->Bounds(face)) known.Append((*iEdges)[i]);
      double alongU = 0, alongV = 0;
      // Across the edges that are known, else across the shorter way.
      const bool isToldByEdges = areEdgesAsked && SpansOn(face, known, alongU, alongV);
      // The turn is measured across the known edges. If they reach over 0.1 in u and 5 in v, they
      // run along v, and the turn is taken over u. Without them a face longer in v than in u is
      // treated the same way. In the other cases the places across v stay.
      if (isToldByEdges ? alongU <= alongV : look.SpanV() > look.SpanU())
        trace[0] = first = acrossU[0], trace[1] = second = acrossU[1];
    } else if (GetWeekVersioning("J8W", 36, "Concept_MultiCurvatureAss", 0)) {
      int tight = 0;  // a fillet may be one near one of its sides only
      while (tight < 4 && !look.IsTight(look.At(sides[tight][0], sides[tight][1]), room)) tight++;
      if (tight == 4) continue;
      // The turn is measured along the tight side, from corner to corner: tight = 1 goes from (0,
      // 1) to (1, 1).
      first = look.At(corners[tight][0], corners[tight][1]);
      second = look.At(corners[tight + 1][0], corners[tight + 1][1]);
    } else {
      continue;
    }
    // A face that is already in the list is passed over here, so its traces are not added a second
    // time.
    if (look.TurnBetween(first, second) < leastTurn || !oFaces.AppendUnique(face)) continue;
    if (areTracesTold) AppendTraces(face, trace[0], trace[1], *ioTraces);
  }
}

// ------------------------------------------------------------------ what lies on each face

void Utilities::CreateFaceLayeringDebugAttributes(const std::vector<QORMLOLayerInfoForMLR>& iLayers,
                                                  const std::vector<QORMLOFaceLayeringInfo>& iFaces) {
  for (const QORMLOFaceLayeringInfo& face : iFaces) {
    if (!face.GetFace()) continue;
    QORRawCollint ids;
    face.GetLayerIDList(ids);
    std::vector<QORMLOLayerInfoForMLR> own;
    for (const QORMLOLayerInfoForMLR& layer : iLayers)
      if (ids.Locate(layer.GetLayerID())) own.push_back(layer);
    // The attribute takes the layers whose IDs the face lists. No pointer is kept here;
    // CreateFaceLayeringDebugBodiesForOneFace asks the face for it later.
    new QORMLOTopoBuilderInputDebugAttr(face, own);
  }
}

void Utilities::CreateIssueIsolationDebugAttributes(QORBody* iBody, QORMultiLayerOffsetOpe* iOperator) {
  if (iBody && iOperator) new QORMLOIssueIsolationDebugAttr(iBody, iOperator);
}

QORBody* Utilities::CreateFaceLayeringDebugBodyForOneFaceAndOneLayer(QORBody* iFace, double iOffset) {
  // Stays null if the offset fails, which the caller tests before it appends the layer.
  QORBody* result = nullptr;
  (void)QORTry([&] {  // one that cannot be shown is left out
    QORThickPlus offset(QORTopData(), iFace, iOffset);
    offset.Run();
    result = offset.GetResult();
  });
  return result;
}

void Utilities::CreateFaceLayeringDebugBodiesForOneFace(QORFace* iFace, QORBody* iBody, QORGeoFactory& iFactory,
                                                        QORSoftwareConfiguration*, QORListPtrQORBody& ioBodies) {
  // Reads what CreateFaceLayeringDebugAttributes has noted, so that must have run before; a face
  // without the attribute is passed over.
  auto* const told =
      dynamic_cast<QORMLOTopoBuilderInputDebugAttr*>(iFace->GetAttribute(&QORMLOTopoBuilderInputDebugAttr::_UAID));
  if (!told) return;
  QORRawCollint ids;
  QORRawColldouble offsets;
  told->GetFaceInfo().GetLayerIDList(ids), told->GetFaceInfo().GetLayerOffsetList(offsets);
  const int base = told->GetFaceInfo().GetBaseLayerID(), count = ids.Size();
  // base serves as a position in the offsets, which count from 1. It must lie between 1 and count,
  // and IDs and offsets must pair up, or nothing is shown.
  if (count != offsets.Size() || base < 1 || base > count) return;
  QORListPtrQORCell cells;
  cells.Append(iFace);
  // The offset works on a body, so the face is first extracted into one of its own.
  const std::unique_ptr<QORTopOperator> extract(QORCreateExtractCellsOpe(&iFactory, QORTopData(), iBody, cells));
  extract->Run();
  auto show = [&](int from, int to, int step) {
    double height = 0;
    for (int i = from; i != to; i += step) {
      // The height adds up from the base on, whose own offset is included in both directions. With
      // offsets 1, 2, 3 and base 2, the way up shows 2 and 5; the way down counts the 2 without
      // showing it and then shows 3.
      height += offsets[i];
      if (i == base && step < 0) continue;  // shown on the way up
      if (QORBody* const layer = CreateFaceLayeringDebugBodyForOneFaceAndOneLayer(extract->GetResult(), height))
        ioBodies.Append(layer);
    }
  };
  // The second argument is the position just past the last one, so the runs end at count and at 1.
  show(base, count + 1, 1), show(base, 0, -1);
  // The extracted face is the input of the layers above, so it must stay until both runs are done.
  iFactory.Remove(extract->GetResult(), 1);
}

QORBody* Utilities::CreateFaceLayeringDebugBodyForAllFaces(QORBody* iBody, QORGeoFactory& iFactory,
                                                           QORSoftwareConfiguration* iConfiguration) {
  QORListPtrQORBody bodies;
  for (QORFace* face : iBody->GetFaces())
    CreateFaceLayeringDebugBodiesForOneFace(face, iBody, iFactory, iConfiguration, bodies);
  // A single body is handed out as it is, without a merge; none at all gives null.
  if (bodies.Size() < 2) return bodies.Size() ? bodies[1] : nullptr;
  return QORGMLumoShapeUtilities::CreateNewBodyByMergingBodyList(iConfiguration, bodies);
}
