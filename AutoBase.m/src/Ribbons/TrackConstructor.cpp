/*
 * Builds the geometry of a track by turning its polyline points into a smooth wire and projecting
 * that onto the faces of a body. Control runs from ConstructBuildableObject through
 * CreateGeoTrackByProjection to ComputeSmoothedWire, which cuts the points into stretches, has
 * SmoothPoints make a wire of each and assembles them. The end builders named in
 * DeclareExpectations are waited for because the end vertices may come from them. A null wire or
 * geometry handed back up this path marks the track as failed.
 */
#include <algorithm>
#include <cmath>

#include "AutoBase/Debug.h"
#include "AutoBase/ExtractTrack.h"
#include "AutoBase/Levels.h"
#include "AutoBase/LinkTrack.h"
#include "AutoBase/PolyLine.h"
#include "AutoBase/PolyPoint.h"
#include "AutoBase/Support.h"
#include "AutoBase/Zone.h"
#include "Base/System.h"
#include "Base/Trace.h"
#include "Geometry/CurveSmoothing.h"
#include "Geometry/Curves.h"
#include "Geometry/Factory.h"
#include "Operators/Assemble.h"
#include "Operators/Projection.h"
#include "Persistence/PersistentBody.h"
#include "Topology/Journal.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

QORVUXImplementMetaClass(QORAutoBasePolyLineTrackBasicConstructor, QORAutoBaseConstructor);

using Constructor = QORAutoBasePolyLineTrackBasicConstructor;
using Track = QORAutoBasePolyLineExtractTrack;
using Points = std::vector<QORMathPoint>;

/// A projection that fails costs the track only, not the run.
static constexpr short QORVUXVersionLevel_AutoFillet_HandleProjectError = 6002;

// ------------------------------------------------------------------ the track

void Constructor::DeclareExpectations() {
  Track* const track = GetTrack();
  for (int side : {-1, 1}) {
    // A link that gets its geometry from this very zone comes after it.
    QORAutoBaseTrack* const next = track->GetEndFlag(side) ? nullptr : QORVUXCheck(track->GetNeighbourTrack(side));
    if (next && !(next->GetAsLinkTrack() && next->GetMainTrack()->GetZone() == track->GetZone())) SetExpecting(next);
    if (QORAutoBaseVertexBuilder* const builder = track->GetEndObject(side)) SetExpecting(builder);
  }
}

void Constructor::ConstructBuildableObject(QORAutoBaseConstructionContext* iContext, QORPersistentCellsJournal*) {
  Track* const track = GetTrack();
  const bool closed = track->IsClosed();
  if (closed && !QORAutoBaseReaches(GetOracle(), QORVUXVersionLevel_AutoFillet_ClosedBlends) &&
      !track->IsSingleExtractTracked())
    return SetFailure();

  QORPersistentVertex* ends[2] = {};
  for (int side : {-1, 1}) {
    QORAutoBaseGeoVertex* const vertex = QORVUXCheck(track->GetGeoVertex(side));
    // An open track needs a persistent vertex at both ends: one already set is kept, else the
    // builder's is taken so that both share it, else a new one is made. A closed track may go on
    // with null ends.
    if (!vertex->GetPersistentVertex() && !closed) {
      const QORAutoBaseVertexBuilder* const builder = track->GetEndObject(side);
      QORPersistentVertex* const known = builder ? builder->GetPersistentVertex(vertex) : nullptr;
      if (known)
        vertex->SetPersistentVertex(known, vertex->GetContainer());
      else
        vertex->ProvidePersistentVertex(GetOracle()->PersistentCellFactory());
    }
    ends[side > 0] = vertex->GetPersistentVertex();
  }

  QORAutoBaseGeoTrack* geometry = nullptr;
  // The test for null matters: two missing vertices are equal too, but they can belong to a closed
  // track that still has to be projected.
  if (ends[0] && ends[0] == ends[1]) {
    geometry = QORAutoBaseGeoTrack::CreateDegenerated(GetOracle());
  } else {
    QORAutoBaseZone* const zone = QORVUXCheck(track->GetZone());
    auto error = QORTry([&] {
      geometry = CreateGeoTrackByProjection(iContext->GetThreadContext(), ends[0], ends[1], !zone->IsLinear());
    });
    // From this level on the error is swallowed here; geometry is still null then, so the track
    // fails below.
    if (error && !QORAutoBaseReaches(GetOracle(), QORVUXVersionLevel_AutoFillet_HandleProjectError))
      QORError::Throw(error.release());
  }
  if (!geometry) return SetFailure();
  geometry->AddRef();
  track->SetGeoTrack(geometry);
  // From now on others can ask where the ends lie.
  for (int side : {-1, 1}) {
    // A vertex without a container gets the body of the new geometry, where
    // CreateGeoTrackByProjection has tied it to an end of the wire. One that has a container keeps
    // it.
    QORAutoBaseGeoVertex* const vertex = track->GetGeoVertex(side);
    if (vertex->GetPersistentVertex() && !vertex->GetContainer() && geometry->GetPersistentBody())
      vertex->SetPersistentVertex(vertex->GetPersistentVertex(), geometry->GetPersistentBody());
  }
  geometry->Release();
  SetBuilt();
}

// ------------------------------------------------------------------ onto the faces

bool Constructor::IsCrossingSharpEdge(QORBody* iProjected, QORBody* iTarget) const {
  // Tests the vertices of the projected wire, not its edges: where one lies on an inner edge of
  // the target, the sharpness is asked for at that place. One hit is enough.
  if (!iProjected) return false;
  const double near = QORVUXCheck(iTarget)->GetFactory()->GetResolution();
  const QORTopData data(GetOracle()->GetSoftwareConfiguration());
  QORListPtrQORCell vertices, edges;
  iProjected->GetCells(0, vertices);
  iTarget->GetCells(1, edges);
  for (QORCell* edge : edges) {
    QORListPtrQORCell faces;
    QOREdgeCurve* const curve = edge->CastToEdge()->GetCurve();
    edge->GetBoundedCells(iTarget, faces);
    // Sharpness is asked for between two faces, so an edge with one face, or with three, is passed
    // over. These lists count from 1, hence faces[1] and faces[2] below.
    if (faces.Size() != 2 || !curve) continue;
    QORCrvLimits limits;
    edge->CastToEdge()->GetLimits(limits);
    for (QORCell* vertex : vertices) {
      QORMathPoint point;
      QORCrvParam place;
      vertex->CastToVertex()->GetMathPoint(point);
      if (!curve->GetParamOf(point, place) || !limits.IsContaining(place, near)) continue;
      QORTopSharpness sharpness;
      edge->CastToEdge()->GetSharpness(place, data, faces[1]->CastToFace(), faces[2]->CastToFace(), sharpness);
      if (sharpness.kind == 1) return true;
    }
  }
  return false;
}

QORAutoBaseGeoTrack* Constructor::CreateGeoTrackByProjection(QORAutoBaseThreadContext* iContext,
                                                             QORPersistentVertex* iStart, QORPersistentVertex* iEnd,
                                                             bool iNonLinearZone) {
  Track* const track = GetTrack();
  QORBody* const wire = ComputeSmoothedWire(iContext, iNonLinearZone);
  if (!wire) return nullptr;
  QORGeoFactory* const factory = QORVUXCheck(iContext->GetFactory());
  QORSoftwareConfiguration* const configuration = GetOracle()->GetSoftwareConfiguration();
  const QORVar<QORVUXJournalList> journal(new QORVUXJournalList(configuration));
  QORAutoBasePolyLine* const polyLine = QORVUXCheck(track->GetPolyLine());
  QORBody* const target = QORVUXCheck(polyLine->GetBody(iContext, track->GetSkin()));

  QORBody* projected = nullptr;
  const auto error = QORTry([&] {
    const QORAutoBaseCpuScope time("QORTopSmartProject");
    const std::unique_ptr<QORTopSmartProject> projection(
        QORVUXCheck(QORCreateTopSmartProject(factory, QORTopData(configuration, journal), wire, target)));
    projection->SetMaxDistanceValue(polyLine->GetBound());
    projection->Run();
    projected = projection->GetResult();
  });
  // The wire only served the projection, so it goes whether or not that threw. After a throw
  // projected is still null, and the method returns null.
  factory->Remove(wire);
  if (error) AutoFilletTrace("Throw in projection", 1);
  if (!projected) return nullptr;
  const char* refusal = nullptr;
  // The pieces below are read from domain 1 alone, so a projection with several domains, or with
  // none, is refused.
  if (projected->GetNbDomains() != 1)
    refusal = "#t : Domains.Size() != 1 in projection result";
  else if (QORAutoBaseReaches(GetOracle(), QORVUXVersionLevel_AutoFillet_ClosedBlends) &&
           IsCrossingSharpEdge(projected, target))
    refusal = "#t : projection result is crossing a sharp edge";
  if (refusal) {
    Trace(refusal);
    factory->Remove(projected);
    return nullptr;
  }

  QORPersistentCellFactory* const names = QORVUXCheck(polyLine->GetWorkBody()->GetPersistentCellFactory());
  QORPersistentBody* body = QORVUXCheck(names->CreatePersistentBody(iContext, FreezeQORBody(projected)));
  body->CreateCellsFromQORBody(iContext, false, true, false);
  body->Freeze();
  QORListPtrQORAutoBaseTrackPiece pieces;
  QORWire* const course = QORVUXCheck(projected->GetDomain(1)->CastToWire());
  for (int i = 1; i <= course->GetNbEdges(); i++) {
    short along = 1;
    QOREdge* const edge = course->GetEdge(i, &along);
    QORListPtrQORGeometry origins;
    // The journal tells what an edge of the result came from. At most two origins are expected,
    // one of them a face; with more faces a trace is written and the last one wins.
    journal->FindFirsts(edge, origins, QORVUXJournalEnds);
    if (origins.Size() > 2) AutoFilletTrace("More than 2 origin objects after projection");
    QORFace* support = nullptr;
    for (QORGeometry* origin : origins)
      if (auto* const face = dynamic_cast<QORFace*>(origin)) {
        if (support) AutoFilletTrace("More than 1 face seen as parent after projection");
        support = face;
      }
    // Each piece needs a face. Without one the pieces made so far are deleted, the persistent body
    // is removed and the projection fails as a whole.
    if (!support) {
      AutoFilletTrace("No support found after projection", 1);
      for (QORAutoBaseTrackPiece* piece : pieces) delete piece;
      names->RemoveBody(body);
      return nullptr;
    }
    pieces.Append(new QORAutoBaseTrackPiece(GetOracle()));
    pieces[pieces.Size()]->SetCell(QORVUXCheck(body->AddQOREdge(iContext, edge)), along);
    pieces[pieces.Size()]->SetSideFace(1, QORPersistentCell::GetUniquePersistentCellFromQORCell(names, support));
  }
  auto* const geometry = new QORAutoBaseGeoTrack(GetOracle());
  geometry->SetTrackPieces(pieces);
  geometry->SetPersistentBody(body);
  geometry->SetSidePersistentBody(track->GetSkin(), 1);
  geometry->AddOwnedBody(body);
  QORVertex* ends[2] = {};
  course->GetExtremities(ends[0], ends[1]);
  if (iStart && ends[0]) iStart->SetRepresentationInContainer(iContext, body, ends[0], 1);
  if (iEnd && ends[1]) iEnd->SetRepresentationInContainer(iContext, body, ends[1], 1);
  return geometry;
}

// ------------------------------------------------------------------ from points to a wire

namespace {

/// The chain of a track. Kinds: 0 an end, 1 a point, 2 a point that lies apart.
struct Chain {
  Points points;
  std::vector<int> kinds;
  void Add(const QORMathPoint& iPoint, int iKind) { points.push_back(iPoint), kinds.push_back(iKind); }
};

// First a lone 2 becomes 1, then a lone 1 becomes 2; 3 - kind swaps them. Kinds 0 1 2 1 2 1 0 end
// as 0 1 1 1 1 1 0, and 0 2 2 1 2 2 0 as 0 2 2 2 2 2 0. The first and last kinds are not touched,
// and a 0 beside a point counts as a different kind.
void AbsorbIsolatedKinds(std::vector<int>& ioKinds) {
  for (const int kind : {2, 1})
    for (size_t i = 1; i + 1 < ioKinds.size(); i++)
      if (ioKinds[i] == kind && ioKinds[i - 1] != kind && ioKinds[i + 1] != kind) ioKinds[i] = 3 - kind;
}

/// Where the chain comes back to its end within a distance, the points between are dropped. False: it does not, or both
/// ends would fold back onto the polyline beyond them.
bool RemoveEndLoop(const Track& iTrack, Chain& ioChain, int iSide, double iNear) {
  const Points& points = ioChain.points;
  const size_t count = points.size();
  if (count < 3) return false;
  // Step 0 is the end under test: the front for side 1, the back for side -1. One search then
  // serves both directions.
  const auto at = [&](size_t iStep) { return iSide > 0 ? iStep : count - 1 - iStep; };
  double best = QORMathInfinite;
  size_t back = 0;
  // Only a step that comes nearer to the end than the one before it can close a loop. With
  // distances 0, 3, 1, 4 and iNear 2, step 2 qualifies with 1, so the point at step 1 is dropped.
  for (size_t i = 2; i < count; i++) {
    const double distance = points[at(i)].DistanceTo(points[at(0)]);
    if (distance < points[at(i - 1)].DistanceTo(points[at(0)]) && distance < best) best = distance, back = at(i);
  }
  if (best >= iNear) return false;
  Chain kept;
  for (size_t i = 0; i < count; i++)
    if (i == 0 || i + 1 == count || (iSide > 0 ? i >= back : i <= back)) kept.Add(points[i], ioChain.kinds[i]);

  QORMathVector along = kept.points.back() - kept.points.front();
  along.Normalize();
  int folded = 0;
  for (int end : {-1, 1}) {
    QORAutoBasePolyPoint* beyond = nullptr;
    iTrack.GetExtremity(end, &beyond);
    if (!beyond || !beyond->HasData()) continue;
    QORMathVector onwards = beyond->GetMathPoint() - (end < 0 ? kept.points.front() : kept.points.back());
    onwards.Normalize();
    // The factor -end makes the product positive when the polyline point beyond an end lies back
    // over the chain: at the start onwards then runs with along, at the other end against it.
    // Within 10 degrees (cosine about 0.985) this counts as folded, and only folding at both ends
    // cancels the removal.
    folded += onwards * along * -end > std::cos(QORPI / 18);
  }
  if (folded == 2) return false;
  ioChain = kept;
  return true;
}

}  // namespace

static void TellSmoothing(QORCbtMultiSmoothing& ioSmoothing, const QORTimer& iTimer) {
  const auto tell = [](const char* iLabel, double iValue) {
    QORVUXOutput::GetOut() << "QORCbtMultiSmoothing - " << iLabel << iValue << "\n";
  };
  const auto notable = [](double iDeviation) { return iDeviation < 1e-4 ? 0 : iDeviation; };
  const QORCurve* const curve = ioSmoothing.GetCurve();
  tell("Number of Arcs        : ", curve ? curve->GetNumberOfKnots() - 1 : 0);
  tell("Max deviation         : ", notable(ioSmoothing.GetMaxDeviation()));
  tell("Max Average deviation : ", notable(ioSmoothing.GetAverageDeviation()));
  tell("CPU Lissage           : ", iTimer.GetCPU() / 1000);
}

QORBody* Constructor::SmoothPoints(QORAutoBaseThreadContext* iContext, const Points& iPoints,
                                   bool iNonLinearZone) const {
  const size_t count = iPoints.size();
  if (count < 2) return nullptr;
  const bool setback = QORAutoBaseReaches(GetOracle(), QORVUXVersionLevel_AutoFillet_AutomaticSetback);
  Points points = iPoints;
  // Three or four points are thickened with the middle of each step: 0, 2, 6 becomes 0, 1, 2, 4,
  // 6. With setback and different extracts beyond the two ends only front and back remain, which
  // gives a straight line below.
  if (count == 3 || count == 4) {
    points = {iPoints.front()};
    if (setback && GetTrack()->GetNextExtractBeyondEnd(1) != GetTrack()->GetNextExtractBeyondEnd(-1))
      points.push_back(iPoints.back());
    else
      for (size_t i = 1; i < count; i++)
        points.push_back(iPoints[i - 1] + (iPoints[i] - iPoints[i - 1]) / 2), points.push_back(iPoints[i]);
  }
  if (iNonLinearZone && setback) {
    // Points behind the start.
    const QORMathVector along = points.back() - points.front();
    // Counts the leading points whose offset runs against the direction to the last point. That
    // last point has a product of zero or more, so it stays; where front and back coincide,
    // nothing is dropped.
    size_t first = 1;
    while (first < points.size() && (points[first] - points.front()) * along < 0) first++;
    points.erase(points.begin() + 1, points.begin() + long(first));
  }
  if (points.size() < 2) return nullptr;
  if (points.size() == 2)
    return iContext->GetFactory()->CreateWireBody(iContext->GetFactory()->CreateLine(points[0], points[1]));

  // Takes half the greatest distance of an inner point from the chord between its neighbours. For
  // (0,0), (1,1), (2,0) the cross product 2 over the length 2 gives a height of 1 and a roughness
  // of 0.5. A chord of no length would divide by zero, so the distance to the previous point
  // serves instead.
  double roughness = 0;
  for (size_t i = 1; i + 1 < points.size(); i++) {
    const QORMathVector chord = points[i + 1] - points[i - 1], own = points[i] - points[i - 1];
    const double length = chord.Norm();
    roughness = std::max(roughness, length > 0 ? (own ^ chord).Norm() / length / 2 : own.Norm() / 2);
  }
  QORMathSetOfPointsND set(3, int(points.size()));
  for (const QORMathPoint& point : points) set.AddPoint(point);
  const QORTopData data(GetOracle()->GetSoftwareConfiguration());
  QORBody* wire = nullptr;
  const auto error = QORTry([&] {
    const QORAutoBaseCpuScope time("QORCbtMultiSmoothing");
    const std::unique_ptr<QORCbtMultiSmoothing> smoothing(
        QORVUXCheck(QORCbtCreateMultiSmoothing(iContext->GetFactory(), &data, 1, &set, 0)));
    // A roughness of 0.5 gives a tolerance of 0.25. Points on a straight line would bring it to
    // zero, so ten times the resolution is the least.
    smoothing->SetTolerance(std::max(roughness / 2, 10 * GetOracle()->Tolerance().GetResolution()));
    smoothing->SetSmoothing(5, .7, 2, 64, false, false);
    // Ties the curve to the first and last points. Adjoining stretches share such a point, and
    // their wires would not meet if the curves missed it.
    smoothing->SetPointConstraint(1, 1);
    smoothing->SetPointConstraint(1, int(points.size()));
    QORTimer timer;
    timer.Start();
    smoothing->Run();
    wire = smoothing->GetResult();
    timer.Stop();
    TellSmoothing(*smoothing, timer);
  });
  return error ? nullptr : wire;
}

/// Points lie dense where a line bends, and far apart where it is straight: one curve through both would swing out.
static bool ChangesPace(const Points& iPoints, size_t iAt) {
  // Lengths 1 and 4 still pass as one pace, 1 and 5 do not. iAt needs a neighbour on both sides.
  constexpr double kMost = 4;
  const double before = iPoints[iAt - 1].DistanceTo(iPoints[iAt]), after = iPoints[iAt].DistanceTo(iPoints[iAt + 1]);
  return std::max(before, after) > kMost * std::min(before, after);
}

/// A ring may start anywhere; there it gets a vertex.
static void StartWhereItChangesPace(Chain& ioRing) {
  // The ring has to come with its first point repeated at the end. A B C D A with a change of pace
  // at C becomes C D A B C: the repeated point is dropped, the rest rotated and the new first
  // point repeated. Without such a change the ring stays as it is.
  if (ioRing.points.size() < 3) return;
  const size_t last = ioRing.points.size() - 1;
  size_t start = 1;
  while (start < last && !ChangesPace(ioRing.points, start)) start++;
  if (start >= last) return;
  ioRing.points.pop_back(), ioRing.kinds.pop_back();
  std::rotate(ioRing.points.begin(), ioRing.points.begin() + long(start), ioRing.points.end());
  std::rotate(ioRing.kinds.begin(), ioRing.kinds.begin() + long(start), ioRing.kinds.end());
  ioRing.Add(ioRing.points.front(), ioRing.kinds.front());
}

QORBody* Constructor::ComputeSmoothedWire(QORAutoBaseThreadContext* iContext, bool iNonLinearZone) {
  Track* const track = GetTrack();
  QORGeoFactory* const factory = QORVUXCheck(iContext->GetFactory());
  QORMathPoint ends[2];
  bool known[2];
  for (int side : {-1, 1})
    known[side > 0] = QORVUXCheck(track->GetGeoVertex(side))->GetMathPoint(iContext, ends[side > 0]) >= 0;
  QORListPtrQORAutoBasePolyPoint between;
  track->GetPolyPointsBetween(iContext, between, known[0] ? &ends[0] : nullptr, known[1] ? &ends[1] : nullptr);
  Chain chain;
  if (known[0]) chain.Add(ends[0], 0);
  for (QORAutoBasePolyPoint* point : between)
    if (QORVUXCheck(point)->HasData()) chain.Add(point->GetMathPoint(), point->GetFilletVertexFlag() ? 2 : 1);
  if (known[1]) chain.Add(ends[1], 0);
  // Closes the ring by repeating its first point unless front and back already coincide;
  // StartWhereItChangesPace counts on that.
  if (track->IsClosed() && chain.points.size() > 2 &&
      chain.points.front().DistanceTo(chain.points.back()) > factory->GetResolution())
    chain.Add(chain.points.front(), chain.kinds.front());
  AbsorbIsolatedKinds(chain.kinds);
  if (track->IsClosed()) StartWhereItChangesPace(chain);
  const bool joinsItself = QORAutoBaseIsSharpEdgeInSmoothSkinActive(GetOracle()) &&
                           track->GetNextExtractBeyondEnd(1) == track->GetNextExtractBeyondEnd(-1);
  if (!track->IsClosed() && !joinsItself) {
    // A loop that is shorter than half a step comes from the mesh, not from the skin.
    const double near = std::sqrt(std::max(track->GetMeanSquareStep(), 0.)) / 2;
    // With a mean square step of 4 near is 1; at 0 it is 0, and no loop is removed. The second
    // call works on the chain that the first may have shortened.
    for (int side : {1, -1}) RemoveEndLoop(*track, chain, side, near);
  }

  // Runs of points that lie apart are smoothed by themselves.
  QORListPtrQORBody stretches;
  Points stretch;
  const size_t count = chain.points.size();
  for (size_t i = 0; i < count; i++) {
    const int previous = i ? chain.kinds[i - 1] : 0, next = i + 1 < count ? chain.kinds[i + 1] : 0;
    stretch.push_back(chain.points[i]);
    const bool isInner = i > 0 && i + 1 < count;
    // The cut is made at a point of kind 1, so a run of 2 takes one such neighbour along on each
    // side. Kinds 0 1 1 2 2 1 1 0 are cut at indices 2 and 5, giving stretches 0-2, 2-5 and 5-7. A
    // change of pace cuts in linear zones too.
    const bool meetsOtherKind =
        iNonLinearZone && count > 5 && chain.kinds[i] == 1 && next && (next == 2 || previous == 2);
    const bool cut = isInner && (meetsOtherKind || ChangesPace(chain.points, i));
    if (!cut && i + 1 < count) continue;
    if (QORBody* const body = SmoothPoints(iContext, stretch, iNonLinearZone)) stretches.Append(body);
    // The next stretch starts with the point that ended this one, so both wires meet there.
    stretch = {chain.points[i]};
  }
  if (stretches.Size() < 2) return stretches.Size() ? stretches[1] : nullptr;
  const std::unique_ptr<QORTopOperator> join(
      QORCreateTopAssemble(factory, QORTopData(GetOracle()->GetSoftwareConfiguration()), stretches));
  join->Run();
  QORBody* const wire = join->GetResult();
  // The stretches are spent once assembled; the comparison keeps the result should it be one of
  // them.
  for (QORBody* body : stretches)
    if (body != wire) factory->Remove(body);
  return wire;
}
