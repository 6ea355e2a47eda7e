/*
 * Works out how far a layer runs from its end edges before it reaches full offset, and which
 * points describe that zone. ComputeSmoothArea collects the faces the zone may cover, then
 * ComputeMovingWires groups the end edges and builds the mesh and the reach that measure distances
 * over the skin. AdaptOffsetValue, ComputeParallelWires and FillTransitionZone depend on these two
 * steps, and FillTransitionZone also hands on the parallel wires found before it. Clean drops the
 * computed state but leaves the input alone.
 */
#include "Zones/QORMultiLayerTransitionZoneData.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>

#include "Base/Configuration.h"
#include "Base/System.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Geometry/PointOnGeometry.h"
#include "Maths/Boxes.h"
#include "Maths/Exactness.h"
#include "MultiLayer/OffsetUtilities.h"
#include "MultiLayer/ProjectPilot.h"
#include "Operators/ParallelRow.h"
#include "QORMultiLayerOffsetMessages.h"
#include "Topology/Debug.h"
#include "Topology/Places.h"
#include "Topology/Queries.h"
#include "Topology/RecordFields.h"
#include "Topology/ShapeUtilities.h"

using Data = QORMultiLayerTransitionZoneData;

namespace {

/// Faces that turn by no more than this go on in each other.
double SmoothAngle() {
  constexpr double kPreset = 0.04;
  // Read once, on the first call, so later changes of the environment have no effect. Without
  // debugging, without the variable, or with text that atof reads as 0, the preset holds.
  static const double given = [] {
    const char* const text = QORVUXDebugAvailable() ? QORGetEnv("QORTrZone_AngleTol") : nullptr;
    return text ? std::atof(text) : 0;
  }();
  return given == 0 ? kPreset : given;
}

/// The nearest place of an edge, its ends included.
struct Foot {
  QORCrvParam param;
  QORMathPoint point;
  double distance = HUGE_VAL;
  QORVertex* vertex = nullptr;  // when it is an end
};

Foot FootOn(QOREdge* iEdge, const QORMathPoint& iPoint) {
  QORCrvLimits limits;
  iEdge->GetLimits(limits);
  Foot foot;
  // The ends are measured first. On a closed edge whose ends are the same vertex the second
  // distance is not smaller, so the low limit is kept.
  for (QORVertex* end : {iEdge->GetStartVertex(), iEdge->GetEndVertex()}) {
    QORMathPoint point;
    end->GetMathPoint(point);
    if (const double distance = point.DistanceTo(iPoint); distance < foot.distance)
      foot = {end == iEdge->GetStartVertex() ? limits.GetLow() : limits.GetHigh(), point, distance, end};
  }
  const std::unique_ptr<QORProjectionPtCrv> feet(
      QORCreateProjection(iEdge->GetFactory(), nullptr, iPoint, iEdge->GetCurve(), limits));
  // A projection must beat the ends by more than QORNoLength. One that merely falls on an end
  // therefore leaves the vertex set, and callers rely on that to tell ends from inner places. With
  // ends at 5 and 8 and a projection at 3, the foot has distance 3 and no vertex.
  for (int i = 1; i <= feet->GetNumberOfSolutions(); i++)
    if (feet->GetDistance(i) < foot.distance - QORNoLength) {
      foot.distance = feet->GetDistance(i), foot.vertex = nullptr;
      feet->GetParam(i, foot.param);
      iEdge->GetCurve()->EvalPoint(foot.param, foot.point);
    }
  return foot;
}

QORListPtrQORFace FacesAt(QOREdge* iEdge, QORBody* iBody) {
  QORListPtrQORCell cells;
  iEdge->GetBoundedCells(iBody, cells);
  QORListPtrQORFace faces;
  // An edge can meet the same face twice, as along a seam; the face is listed once.
  for (QORCell* face : cells) faces.AppendUnique(face->CastToFace());
  return faces;
}

/// Square to an edge, over one of its faces; no way where the edge does not lie on the face.
QORMathVector WayInwards(QOREdge* iEdge, const QORCrvParam& iPlace, QORFace* iFace) {
  QORPCurve* const curve = iEdge->GetPCurve(iFace);
  QORCrvParam onCurve;
  QORSurParam onFace;
  QORMathVector normal, along;
  // A failed conversion or evaluation gives the same empty answer as an edge that has no curve on
  // the face.
  if (!curve || iEdge->ConvertParam(iPlace, curve, onCurve) < 0 || !curve->EvalUV(onCurve, onFace)) return {};
  iFace->EvalNormal(onFace, normal), iEdge->EvalTangent(iPlace, along);
  // With normal (0,0,1) and tangent (1,0,0) the product is (0,1,0), to the left of the edge; on
  // side -1 it turns to (0,-1,0).
  return (normal ^ along) * (iEdge->GetSide(iFace) == -1 ? -1 : 1);  // faces lie on the left of their loops
}

/// Whether a place lies on the far side of the end of the layer, round which the skin goes on.
bool IsBehind(const QORMathPoint& iPlace, const QORTrZoneTarget& iTarget) {
  // The margin keeps a place level with the edge from counting as behind because of rounding.
  return (iPlace - iTarget.point) * WayInwards(iTarget.edge, iTarget.param, iTarget.face) < -QORResolution;
}

// Only a common edge joins two faces; touching at a vertex is not enough, which
// RemovePointsOfDetachedFaces depends on.
bool AreJoined(QORFace* iOne, QORFace* iOther) {
  QORListPtrQORCell edges;
  iOne->GetCells(1, edges);
  return std::any_of(edges.begin(), edges.end(), [&](QORCell* edge) { return edge->CastToEdge()->Bounds(iOther); });
}

template <class Point>
void AddParamsOnFaces(Point& ioPoint, QOREdge* iEdge, const QORCrvParam& iPlace, const QORListPtrQORFace& iFaces) {
  // Faces on which the edge has no curve, or the place cannot be converted, are passed over in
  // silence. ComputeLimitPointOnEdge notices when none is left.
  for (QORFace* face : iFaces) {
    QORPCurve* const curve = iEdge->GetPCurve(face);
    QORCrvParam onCurve;
    QORSurParam place;
    if (curve && iEdge->ConvertParam(iPlace, curve, onCurve) >= 0 && curve->EvalUV(onCurve, place))
      ioPoint.AddUVParam(place, face);
  }
}

}  // namespace

// ------------------------------------------------------------------ input

long Data::CheckInput() const {
  // Offsets belong to edges by position, so their counts must agree. Null entries are refused
  // because later steps dereference edges and faces without a test.
  const bool isComplete = inputEdges.Size() && inputFaces.Size() && offsetValues.Size() == inputEdges.Size();
  return isComplete && !inputEdges.Locate(nullptr) && !inputFaces.Locate(nullptr) ? S_OK : E_FAIL;
}

void Data::Describe(QORRecordFields& ioFields) {
  // Fields are described in a fixed order. Version 1 has neither zone type nor value type, version
  // 2 adds the first, and version 3 adds the value type and the step height.
  const short version = ioFields.Version("iVersion", 3);
  short zoneType = trZoneType, valueType = inputValueType;
  QORBody* none = nullptr;  // it was never told
  ioFields("", none), ioFields("", inputEdges), ioFields("", inputFaces);
  // The lengths pass through a vector and are copied back afterwards, so values filled in by the
  // record replace the old ones.
  std::vector<double> values(offsetValues.begin(), offsetValues.end());
  ioFields.Each("", values, [](QORRecordFields& ioValue, double& ioLength) { ioValue.Length("", ioLength); });
  offsetValues = QORRawColldouble(values.data(), int(values.size()));
  if (version >= 2) ioFields("TrZoneType", zoneType);
  if (version >= 3)
    ioFields("Type", valueType), ioFields.Length("StepHeight", stepHeight);
  else
    valueType = Offset;  // there were no others
  // DumpObj uses the zone type as an index into its table of names, so the range matters.
  if (zoneType < 0 || zoneType > QORMLHorizontalZone) ioFields.Refuse("there is no zone of this type");
  trZoneType = QORMLTransitionZoneType(zoneType), inputValueType = InputValueType(valueType);
}

void Data::DumpObj(QORVUXOutput& ioOut) const {
  static const char* const types[] = {"Unknown", "Vertical", "Horizontal"};
  ioOut << "    TrZoneType=" << types[trZoneType] << "\n";
  auto tag = [&](const char* what, int i, QORGeometry* cell) -> QORVUXOutput& {
    ioOut << "    " << what << "[" << i << "]=";
    return cell ? ioOut << "tag " << cell->GetPersistentTag() : ioOut << "NULL";
  };
  for (int i = 1; i <= inputFaces.Size(); i++) tag("InputFaces", i, inputFaces[i]) << "\n";
  ioOut << "\n";
  if (inputEdges.Size() != offsetValues.Size()) ioOut << " #SEVERE ERROR : nbEdges != nbOffset !! \n";
  // The loop runs only when both counts agree, because each edge is printed with the offset at the
  // same position.
  for (int i = 1; i <= inputEdges.Size() && inputEdges.Size() == offsetValues.Size(); i++) {
    tag("InputEdges", i, inputEdges[i]) << " - {" << offsetValues[i] << "mm}";
    if (adaptedOffsetValues.Size() == inputEdges.Size()) ioOut << " - {A " << adaptedOffsetValues[i] << "mm}";
    ioOut << "\n";
  }
  ioOut << "Input value type : \n";
  if (inputValueType == StepHeight)
    ioOut << "STEPHEIGHT : " << stepHeight << "\n\n";
  else
    ioOut << (inputValueType == Offset ? "OFFSET" : inputValueType == Part ? "PART" : "UNDEF") << "\n\n";
}

void Data::Clean() {
  // Dropped in the reverse order of construction: the reach was built from the mesh, and the mesh
  // from the smooth area that _scratch extracted. The adapted offsets are not touched here;
  // ComputeSmoothArea clears them itself.
  _reach.reset(), _mesh.reset(), _scratch.reset();
  _smoothArea = nullptr, _layer = nullptr;
  _movingWires.clear(), _parallelWires.RemoveAll(), _conceptFilletFaces.RemoveAll();
}

// ------------------------------------------------------------------ the faces of the zone

long Data::ComputeSmoothArea(QORBody* iLayer, double iTolerance) {
  // The area grows from the input faces across smooth edges until it meets a stop face. Faces met
  // only at corners of the wire are added afterwards, and the whole is extracted as a body of its
  // own.
  Clean(), adaptedOffsetValues.RemoveAll();
  _layer = iLayer, _tolerance = iTolerance, _scratch = std::make_unique<layers::Scratch>(iLayer->GetFactory());
  for (QOREdge* edge : inputEdges)
    if (!edge->IsIn(iLayer)) return E_FAIL;
  QORListPtrQORFace stops, seeds, area;
  // Faces on the other side of the end edges become stops, or the area could grow across the end
  // of the layer. The input faces border the same edges and must be taken out again.
  if (StopsAtEnds()) QORGMLumoShapeUtilities::GetAdjacentFaces(nullptr, inputEdges, iLayer, stops);
  stops.Remove(inputFaces);
  const double length = GetOffsetValue();
  if (StopsAtConceptFillets())  // those round which the zone would run down: they bend more tightly than it is long
    QORMultiLayerOffsetUtilities::ComputeConceptFilletFaces(iLayer->GetFactory(), nullptr, iLayer, _tolerance,
                                                            _conceptFilletFaces, nullptr, &length, &inputEdges);
  // A concept fillet among the input faces is no seed, so the area does not spread from it.
  for (QORFace* face : inputFaces)
    if (!_conceptFilletFaces.Locate(face)) seeds.Append(face);
  stops.Append(_conceptFilletFaces);
  if (seeds.Size())
    QORGMLumoShapeUtilities::GetSmoothAdjacentFaces(nullptr, seeds, iLayer, area, SmoothAngle(), &stops);
  // Input faces belong to the area in any case, even those that were left out as seeds.
  for (QORFace* face : inputFaces) area.AppendUnique(face);

  // Faces that touch the end of the layer at one of its corners only.
  QORListPtrQORVertex corners;
  // Starting k at i + 1 visits each pair of edges once. A single edge gives no corners, and the
  // search around them is then skipped.
  for (int i = 1; i <= inputEdges.Size(); i++)
    for (int k = i + 1; k <= inputEdges.Size(); k++)
      QORGMLumoShapeUtilities::GetCommonVertices(inputEdges[i], inputEdges[k], corners);
  QORListPtrQORFace around;
  if (corners.Size()) QORGMLumoShapeUtilities::GetAdjacentFaces(nullptr, corners, iLayer, around);
  for (QORFace* face : around)
    if (std::none_of(inputEdges.begin(), inputEdges.end(), [&](QOREdge* edge) { return edge->Bounds(face); }))
      area.AppendUnique(face);

  // Going through the faces of the layer puts the cells in its own order, whatever order they were
  // found in, and leaves out faces that are not part of it.
  QORListPtrQORCell cells;
  for (QORFace* face : iLayer->GetFaces())
    if (area.Locate(face)) cells.Append(face);
  _smoothArea = _scratch->Extract(iLayer, cells);
  return _smoothArea ? S_OK : E_FAIL;
}

long Data::ComputeMovingWires() {
  if (!_smoothArea) return E_FAIL;
  QORListPtrQORDomain shells;
  _smoothArea->GetDomains(shells, 2);
  // Each shell of the area that holds an input edge gives a wire with the faces of that shell.
  // Unless HasWireForEachShell says so, later shells are merged into the first wire: edge A in one
  // shell and B in another then give one wire with both edges.
  for (QORDomain* shell : shells) {
    QORListPtrQORCell edges, faces;
    shell->GetCells(1, edges), shell->GetCells(2, faces);
    MovingWire wire;
    for (QOREdge* edge : inputEdges)
      if (edges.Locate(edge)) wire.edges.Append(edge);
    for (QORCell* face : faces) wire.faces.Append(face->CastToFace());
    // Shells without an input edge are skipped, so no wire is stored empty. ProjectOnMovingWire
    // needs at least one edge.
    if (!wire.edges.Size()) continue;
    if (!_movingWires.empty() && !HasWireForEachShell())
      _movingWires[0].edges.Append(wire.edges), _movingWires[0].faces.Append(wire.faces);
    else
      _movingWires.push_back(wire);
  }
  if (_movingWires.empty()) return E_FAIL;
  QORMathBox box;
  _smoothArea->GetBox(box);
  const double length = GetOffsetValue();
  // The mesh gets a ten-thousandth of the zone length, held within bounds set by the size of the
  // area. With length 10 and diagonal 1000, 0.001 is raised to the lower bound 0.01; with length
  // 200, 0.02 is used as it is.
  _mesh = std::make_unique<QORSkinMesh>(_smoothArea,
                                        std::clamp(1e-4 * length, 1e-5 * box.GetDiagonal(), 1e-3 * box.GetDiagonal()));
  // The reach is given half as much again as the length, since AdaptOffsetValue and
  // ComputeLimitPoints also have to tell places beyond the zone from those within.
  _reach = std::make_unique<QORSkinReach>(*_mesh, inputEdges, 1.5 * length);
  return S_OK;
}

// Distance from the input edges as the reach measures it, not the straight one that FootOn gives.
// It needs the reach from ComputeMovingWires.
double Data::DistanceAt(QOREdge* iEdge, double iParam) const {
  QORMathPoint place;
  iEdge->GetCurve()->EvalPoint(iEdge->GetCurve()->CreateParam(iParam), place);
  return _reach->GetDistance(place);
}

// ------------------------------------------------------------------ its border

// Too long a zone takes all that is left. Where that is asked for, it gets nine tenths of it.
long Data::AdaptOffsetValue() {
  const double length = Data::GetOffsetValue();  // as it was given
  adaptedOffsetValues = offsetValues;
  QORListPtrQORVertex vertices, ends;
  QORListPtrQOREdge border;
  // The given length fits if some vertex on the free border of the area, other than those of the
  // input edges, lies farther away than it. Without such vertices there is nothing to measure
  // against, and the length is accepted.
  QORGMLumoShapeUtilities::GetFreeBorderEdges(_smoothArea, nullptr, border);
  QORGMLumoShapeUtilities::GetVerticesFromEdges(border, vertices);
  QORGMLumoShapeUtilities::GetVerticesFromEdges(inputEdges, ends);
  vertices.Remove(ends);
  if (!vertices.Size()) return S_OK;
  double farthest = 0;
  for (QORVertex* vertex : vertices) {
    QORMathPoint place;
    vertex->GetMathPoint(place);
    farthest = std::max(farthest, _reach->GetDistance(place));
  }
  if (farthest > length + _tolerance) return S_OK;
  if (!GetWeekVersioning("J8W", 4, "TrZone_OffsetValueAdapter", 0) || !ShortensZones()) return E_FAIL;
  // All edges get the same length, whatever they had before: if the farthest vertex is at 80 and
  // 100 was asked for, each becomes 72.
  for (int i = 1; i <= adaptedOffsetValues.Size(); i++) adaptedOffsetValues[i] = 0.9 * farthest;
  return E_FAIL;
}

bool Data::HasBorder() const {
  constexpr double kLeastSlope = 7.5;  // lengths of a zone in heights of its step: a longer one needs no border
  // With a step height of 2 the limit is 7.5 * 2 = 15: a zone of length 20 is flat and gets no
  // border, one of length 10 does. Zones given by another value type are not judged by slope.
  const bool isFlat = inputValueType == StepHeight && kLeastSlope * stepHeight <= GetOffsetValue();
  return trZoneType != QORMLHorizontalZone && !isFlat;
}

/// A line that lies opposite to an end of the wire all along.
bool Data::RunsRoundAnEnd(QORBody* iLine, const MovingWire& iWire) const {
  QORListPtrQORVertex vertices;
  for (QOREdge* edge : iWire.edges) vertices.Append(edge->GetStartVertex()), vertices.Append(edge->GetEndVertex());
  // Inner vertices are listed by two edges, ends by one. For edges A-B and B-C the counts are A 1,
  // B 2 and C 1, so A and C are ends; a closed wire has none.
  const auto isEnd = [&](QORVertex* vertex) { return std::count(vertices.begin(), vertices.end(), vertex) == 1; };
  const QORListPtrQOREdge edges = iLine->GetEdges();
  return std::all_of(edges.begin(), edges.end(), [&](QOREdge* edge) {
    QORMathPoint middle;
    QORTopTools::EvalMiddle(edge, middle);
    Foot nearest;
    for (QOREdge* own : iWire.edges)
      if (const Foot foot = FootOn(own, middle); foot.distance < nearest.distance) nearest = foot;
    // The middle of the line's edge must have its nearest foot on an end of the wire. A foot
    // inside an edge has no vertex and shows that the line runs alongside.
    return nearest.vertex && isEnd(nearest.vertex);
  });
}

long Data::ComputeParallelWires() {
  constexpr int kMostEdges = 3;
  if (!HasBorder()) return E_FAIL;
  const double length = GetOffsetValue();
  for (const MovingWire& wire : _movingWires) {
    // Longer wires are passed over and get no line; the result can still be S_OK through the
    // others.
    if (wire.edges.Size() > kMostEdges) continue;
    QORListPtrQORCell edges;
    edges.Append(wire.edges);
    // Lines are asked for at the length on both sides of the wire.
    QORTopParallelRow row(_layer->GetFactory(), QORTopData(), _smoothArea, _scratch->Extract(_smoothArea, edges),
                          {{length}, {-length}});
    row.SetRoundEnds(HasRoundEnds());
    // A failed run gives up this wire only.
    if (QORTry([&] { row.Run(); })) continue;
    for (row.BeginningResult(); row.NextResult();)
      if (QORBody* const line = row.GetResult(nullptr)) {
        const bool isDropped = DropsRoundLines() && RunsRoundAnEnd(line, wire);
        // A rejected line is also removed from the factory, since it would otherwise stay there
        // although no zone uses it.
        isDropped ? void(_layer->GetFactory()->Remove(line)) : _parallelWires.Append(line);
      }
  }
  return _parallelWires.Size() ? S_OK : E_FAIL;
}

// ------------------------------------------------------------------ its points

const char* Data::FillTransitionZone(QORMultiLayerTransitionZone& ioZone, Missing& ioMissing) const {
  const char* missing = nullptr;
  ioZone.SetType(trZoneType);
  ioZone.SetParallelWireBodies(_parallelWires);
  // Order matters: detached faces are judged by the points just found, and additional points need
  // the inside vertices that remain. A failure does not stop the later steps. If both kinds are
  // missing, the message for limit points replaces the other; missing additional points show only
  // in ioMissing.
  for (const MovingWire& wire : _movingWires) {
    if (!ComputeInsideVertices(wire, ioZone, ioMissing)) missing = QORTrZoneInsideVertexFailure;
    if (!ComputeLimitPoints(wire, ioZone, ioMissing)) missing = QORTrZoneLimitPointFailure;
    RemovePointsOfDetachedFaces(wire, ioZone);
    ComputeAdditionalPoints(ioZone, ioMissing);
  }
  return missing;
}

// Where two edges of the wire meet, the one counts that stands most nearly square to the way.
QORTrZoneTarget Data::ProjectOnMovingWire(const QORMathPoint& iPoint, const MovingWire& iWire) const {
  struct Candidate {
    QOREdge* edge;
    Foot foot;
  };
  std::vector<Candidate> candidates;
  double least = HUGE_VAL;
  for (QOREdge* edge : iWire.edges) {
    candidates.push_back({edge, FootOn(edge, iPoint)});
    least = std::min(least, candidates.back().foot.distance);
  }
  const Candidate* chosen = nullptr;
  double best = HUGE_VAL;
  for (const Candidate& candidate : candidates) {
    // All edges about as near as the nearest stay in the running. At a corner of the wire that is
    // both edges that meet there.
    if (candidate.foot.distance > least + _tolerance) continue;
    // A foot inside an edge counts as perfectly square and keeps 0.
    double off = 0;
    if (candidate.foot.vertex) {
      QORMathVector along;
      candidate.edge->EvalTangentAtVertex(candidate.foot.vertex, along);
      // The share is the part of the way that runs along the edge. With least 5 and share 3, the
      // square part is sqrt(25 - 9) = 4 and off is 1; with share 0, off is 0. The inner abs keeps
      // rounding from putting a negative number under the root.
      const double share = (iPoint - candidate.foot.point) * along;
      off = std::abs(least - std::sqrt(std::abs(least * least - share * share)));
    }
    if (off < best) best = off, chosen = &candidate;
  }
  // The distance stored is measured by the reach, while parameter and point come from the straight
  // projection. The face stays null if no input face borders the edge, and ComputeInsideVertices
  // tests for that.
  QORTrZoneTarget target{chosen->edge, chosen->foot.param, nullptr, _reach->GetDistance(iPoint), chosen->foot.point};
  for (QORFace* face : inputFaces)
    if (!target.face && chosen->edge->Bounds(face)) target.face = face;
  return target;
}

bool Data::ComputeInsideVertices(const MovingWire& iWire, QORMultiLayerTransitionZone& ioZone,
                                 Missing& ioMissing) const {
  bool areAllTold = true, isAnyThere = false;
  const char* const level = QORGetEnv("QORTrZ_IVNegativeDistance");
  // Distances get a sign only when the variable is exactly "1"; otherwise places behind the end
  // keep a positive one.
  const bool areSidesTold = level && !std::strcmp(level, "1");
  QORListPtrQORVertex onWire, candidates;
  QORGMLumoShapeUtilities::GetVerticesFromEdges(inputEdges, onWire);
  QORGMLumoShapeUtilities::GetVerticesFromFaces(iWire.faces, candidates);
  for (QORVertex* vertex : candidates) {
    QORMathPoint place;
    vertex->GetMathPoint(place);
    if (onWire.Locate(vertex)) continue;
    // Set before the distance test, so that vertices which are all out of range still count as
    // present in the final check.
    isAnyThere = true;
    const double distance = _reach->GetDistance(place);
    // With length 10 and tolerance 0.1, distances above 0.1 and up to 10.1 are taken. A vertex the
    // zone already holds is not added twice.
    if (distance <= _tolerance || distance > GetOffsetValue() + _tolerance || ioZone.FindInsideVertex(vertex)) continue;
    QORTrZoneTarget target = ProjectOnMovingWire(place, iWire);
    if (!target.face) {
      // Without an input face at the target there is nothing to refer to, so the vertex is counted
      // as missing and not added.
      areAllTold = false, ioMissing.insideVertices++;
      continue;
    }
    if (areSidesTold && IsBehind(place, target)) target.distance = -target.distance;
    QORListPtrQORFace around, own;
    QORGMLumoShapeUtilities::GetAdjacentFaces(nullptr, vertex, _layer, around);
    bool isFilletBeside = false, areAllFillets = true;
    // The faces around the vertex are split: those of the smooth area go into own, while for the
    // others it only matters whether one is a concept fillet.
    for (QORFace* face : around) {
      const bool isFillet = _conceptFilletFaces.Locate(face);
      if (face->IsIn(_smoothArea))
        own.Append(face), areAllFillets &= isFillet;
      else
        isFilletBeside |= isFillet;
    }
    const bool isLayerOnly = GetWeekVersioning("J8W", 13, "IV_AdjacentFaces", 1);
    QORTrZoneInsideVertex* const inside = ioZone.AddInsideVertex(vertex, isLayerOnly ? &own : &around);
    inside->SetTargetEdge(target);
    // This can hold only where the layer goes on outside the smooth area, which is where own is
    // the shorter list.
    inside->SetOnConceptFillet(own.Size() < around.Size() && (areAllFillets || isFilletBeside));
  }
  // No vertices off the wire is a success. If there were some, the zone must hold at least one,
  // counting those added for earlier wires.
  return areAllTold && (!isAnyThere || ioZone.GetNbInsideVertices());
}

// Edges between two faces, too. One that runs along the end of the zone does not cross it.
bool Data::ComputeLimitPoints(const MovingWire& iWire, QORMultiLayerTransitionZone& ioZone, Missing& ioMissing) const {
  // The count runs on over all wires, so only the increase tells whether this one failed.
  const int before = ioMissing.limitPoints;
  constexpr int kSteps = 50;
  const double length = GetOffsetValue();
  QORListPtrQOREdge edges;
  QORGMLumoShapeUtilities::GetEdgesFromFaces(iWire.faces, edges);
  for (QOREdge* edge : edges) {
    if (inputEdges.Locate(edge)) continue;
    QORCrvLimits limits;
    edge->GetLimits(limits);
    // As beyond starts at 0, the first clear sample cannot pass for a crossing.
    double last = 0, beyond = 0;  // where it was clearly inside or outside, and by how much
    for (int i = 0; i <= kSteps; i++) {
      const double at = limits.GetLow().GetParam() + i * limits.GetLength() / kSteps,
                   here = DistanceAt(edge, at) - length;
      // Samples close to the limit are left out, so an edge that runs along it gives no crossing.
      // With length 10 and distances 8, 10 and 12, the middle one is skipped and the crossing is
      // sought between the outer two.
      if (std::abs(here) <= _tolerance) continue;
      if (here * beyond < 0)
        ioMissing.limitPoints += !ComputeLimitPointOnEdge(edge, here > 0 ? last : at, here > 0 ? at : last, ioZone);
      last = at, beyond = here;
    }
  }
  return ioMissing.limitPoints == before;
}

// Distances over the layer also lead through corners at which faces only touch each other: there the layer does not run
// down.
void Data::RemovePointsOfDetachedFaces(const MovingWire& iWire, QORMultiLayerTransitionZone& ioZone) const {
  QORListPtrQORFace touched;
  const auto touch = [&](const QORListPtrQORFace& faces) {
    for (QORFace* face : faces)
      if (iWire.faces.Locate(face)) touched.AppendUnique(face);
  };
  // Only faces that are input or carry a point take part, so a group has to be connected through
  // such faces.
  for (QORFace* face : inputFaces)
    if (iWire.faces.Locate(face)) touched.AppendUnique(face);
  for (int i = 1; i <= ioZone.GetNbLimitPoints(); i++) touch(ioZone.GetLimitPoint(i)->GetBoundedFaces());
  for (int i = 1; i <= ioZone.GetNbInsideVertices(); i++) touch(ioZone.GetInsideVertex(i)->GetBoundedFaces());
  QORListPtrQORFace detached;
  while (touched.Size()) {
    QORListPtrQORFace group;
    group.Append(touched[1]), touched.Remove(group);
    // The group grows while it is walked, and its size is read anew each time. Faces leave touched
    // as they join, so each ends up in exactly one group.
    for (int i = 1; i <= group.Size(); i++) {
      QORListPtrQORFace beside;
      for (QORFace* face : touched)
        if (AreJoined(group[i], face)) beside.Append(face);
      group.Append(beside), touched.Remove(beside);
    }
    if (std::none_of(group.begin(), group.end(), [&](QORFace* face) { return inputFaces.Locate(face); }))
      detached.Append(group);
  }
  if (!detached.Size()) return;
  // A point goes only if none of its faces in this wire is still attached. Faces outside the wire
  // have no say, and a point without faces stays.
  const auto isDetached = [&](const QORTrZonePoint& point) {
    const QORListPtrQORFace& faces = point.GetBoundedFaces();
    return faces.Size() &&
           std::all_of(faces.begin(), faces.end(),
                       [&](QORFace* face) { return detached.Locate(face) || !iWire.faces.Locate(face); }) &&
           std::any_of(faces.begin(), faces.end(), [&](QORFace* face) { return detached.Locate(face); });
  };
  // The points are collected first and removed together, because removing them inside the loops
  // would disturb the positions being counted.
  std::set<const QORTrZoneLimitPoint*> points;
  std::set<const QORTrZoneInsideVertex*> vertices;
  for (int i = 1; i <= ioZone.GetNbLimitPoints(); i++)
    if (isDetached(*ioZone.GetLimitPoint(i))) points.insert(ioZone.GetLimitPoint(i));
  for (int i = 1; i <= ioZone.GetNbInsideVertices(); i++)
    if (isDetached(*ioZone.GetInsideVertex(i))) vertices.insert(ioZone.GetInsideVertex(i));
  ioZone.RemoveLimitPoints(points), ioZone.RemoveInsideVertices(vertices);
}

/// Between a place of an edge within the zone and one beyond it.
QORCrvParam Data::BisectLimitPointOnEdge(QOREdge* iEdge, double iNear, double iFar) const {
  // iNear stays at a distance below the length and iFar at one not below it, so the limit stays
  // between them. The parameters may run either way: with length 10, near 8 and far 0, a middle of
  // 4 at distance 12 becomes the new far. Fifty halvings shrink the interval by 2^50.
  for (int i = 0; i < 50; i++) {
    const double middle = 0.5 * (iNear + iFar);
    (DistanceAt(iEdge, middle) < GetOffsetValue() ? iNear : iFar) = middle;
  }
  return iEdge->GetCurve()->CreateParam(0.5 * (iNear + iFar));
}

bool Data::ComputeLimitPointOnEdge(QOREdge* iEdge, double iNear, double iFar,
                                   QORMultiLayerTransitionZone& ioZone) const {
  const QORCrvParam place = BisectLimitPointOnEdge(iEdge, iNear, iFar);
  QORMathPoint point;
  iEdge->GetCurve()->EvalPoint(place, point);
  // Several edges can cross the limit at a common vertex; a point already there counts as found.
  if (ioZone.HasPointAt(point, _tolerance)) return true;
  const QORListPtrQORFace faces = FacesAt(iEdge, _layer);
  QORTrZoneLimitPoint* const limit = ioZone.AddLimitPoint(point);
  limit->SetCutEdge(iEdge, place, faces);
  AddParamsOnFaces(*limit, iEdge, place, faces);
  // Without parameters on at least one face the point is reported as missing.
  return !limit->GetUVParams().empty();
}

// Edges between vertices that lie opposite to two edges of the wire. None when it is left to chance which corner of the
// wire lies opposite.
std::vector<Data::Joining> Data::FindJoiningEdges(const QORMultiLayerTransitionZone& iZone) const {
  std::vector<Joining> joining;
  QORListPtrQOREdge targets;
  for (QOREdge* edge : _layer->GetEdges()) {
    if (inputEdges.Locate(edge)) continue;
    const QORTrZoneInsideVertex* const start = iZone.GetInsideVertex(iZone.FindInsideVertex(edge->GetStartVertex()));
    const QORTrZoneInsideVertex* const end = iZone.GetInsideVertex(iZone.FindInsideVertex(edge->GetEndVertex()));
    // Both ends must be inside vertices with different target edges; an edge whose ends face the
    // same one spans no corner.
    if (!start || !end || start->GetTargetEdge().edge == end->GetTargetEdge().edge) continue;
    joining.push_back({edge, {start->GetTargetEdge().edge, end->GetTargetEdge().edge}});
    for (QOREdge* target : joining.back().targets) targets.AppendUnique(target);
  }
  // Each joining edge must have two targets of its own. Two edges with four different targets are
  // kept, but if they share one there are only 3 instead of 4, and all are given up.
  return targets.Size() == 2 * int(joining.size()) ? joining : std::vector<Joining>();
}

// The corner of the wire has a place on the edge opposite.
void Data::ComputeAdditionalPoints(QORMultiLayerTransitionZone& ioZone, Missing& ioMissing) const {
  for (const Joining& pair : FindJoiningEdges(ioZone)) {
    QORListPtrQORVertex corners;
    QORGMLumoShapeUtilities::GetCommonVertices(pair.targets[0], pair.targets[1], corners);
    // The first target is enough to find the wire on which the point is projected later.
    const auto wire = std::find_if(_movingWires.begin(), _movingWires.end(),
                                   [&](const MovingWire& one) { return one.edges.Locate(pair.targets[0]); });
    if (wire != _movingWires.end())
      for (QORVertex* corner : corners)
        ioMissing.additionalPoints += !ComputeAdditionalPoint(*wire, pair.edge, corner, ioZone);
  }
}

bool Data::ComputeAdditionalPoint(const MovingWire& iWire, QOREdge* iEdge, QORVertex* iCorner,
                                  QORMultiLayerTransitionZone& ioZone) const {
  QORMathPoint place;
  iCorner->GetMathPoint(place);
  const Foot foot = FootOn(iEdge, place);
  // FillTransitionZone searches the whole zone again for each wire, so the same place can come up
  // repeatedly; it then counts as done.
  if (ioZone.HasPointAt(foot.point, _tolerance)) return true;
  const QORListPtrQORFace faces = FacesAt(iEdge, _layer);
  QORTrZoneAdditionalPoint* const point = ioZone.AddAdditionalPoint(foot.point);
  point->SetHVEdge(iEdge, foot.param, faces);
  AddParamsOnFaces(*point, iEdge, foot.param, faces);
  return point->SetTargetEdge(ProjectOnMovingWire(foot.point, iWire)) == S_OK;
}

// ------------------------------------------------------------------ to look at

void Data::NameDebugBodies() const {
  QORGeoFactory* const factory = _layer->GetFactory();
  // Cells are first turned into a body that can carry the name, while the parallel wires are
  // bodies already and are named directly.
  const auto show = [&](const QORAnyCells& cells, const char* name) {
    QORBodyPutName(QORCreatePlace(factory, cells), name);
  };
  for (const MovingWire& wire : _movingWires)
    show(wire.edges, "MovingWire_TrZone"), show(wire.faces, "SupportShell_TrZone");
  for (QORBody* line : _parallelWires) QORBodyPutName(line, "ParallelWire_TrZone");
  show(_smoothArea->GetFaces(), "SmoothArea_TrZone");
  if (_conceptFilletFaces.Size()) show(_conceptFilletFaces, "Concept Fillet Body (For Debug)");
}

void Data::ShowInputCoverage() const {
  for (QOREdge* edge : inputEdges) {
    const auto face =
        std::find_if(inputFaces.begin(), inputFaces.end(), [&](QORFace* one) { return edge->Bounds(one); });
    // An edge that borders no input face has no side to show and is left out.
    if (face == inputFaces.end()) continue;
    QORCrvLimits limits;
    QORCrvParam middle;
    QORMathPoint from;
    edge->GetLimits(limits), middle.SetParam(0.5, limits), edge->GetCurve()->EvalPoint(middle, from);
    // The line starts at the middle of the edge and points over the input face, as long as the
    // zone if the inward way has unit length.
    const QORMathVector way = WayInwards(edge, middle, *face) * GetOffsetValue();
    QORGeoFactory* const factory = edge->GetFactory();
    // WayInwards may have found no way, and no line can be drawn then.
    if (way.Norm() > QORResolution)
      QORkyvUtilDebug::PutNameAndColorOnBody(factory->CreateWireBody(factory->CreateLine(from, from + way)),
                                             "Coverage_TrZone", 15, 15, 0);
  }
}
