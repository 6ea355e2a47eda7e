// Tracks along polylines, and the curves that close a corner between them.
#include <gtest/gtest.h>

#include "AutoBase/ExtractTrack.h"
#include "AutoBase/HardZone.h"
#include "AutoBase/LinkTrack.h"
#include "Engine.h"
#include "TrackCourse.h"

namespace {

using ExtractTrack = QORAutoBasePolyLineExtractTrack;
using Points = std::vector<QORMathPoint>;

/// Names bodies, as all constructors of zones can.
struct Binder : QORAutoBaseHardZoneConstructor {
  using QORAutoBaseHardZoneConstructor::CreatePersistentBody;
  using QORAutoBaseHardZoneConstructor::QORAutoBaseHardZoneConstructor;
  // Nothing needs building here: the struct exists so that CreatePersistentBody can be called from
  // outside, which the using-declaration above allows.
  void ConstructBuildableObject(QORAutoBaseConstructionContext*, QORPersistentCellsJournal*) override {}
};

}  // namespace

TEST(ExtractTrack, RunsThroughItsExtracts) {
  Engine engine;
  // Points 1 to 4 run along x in steps of 1, points 4 to 7 along y in steps of 2. The two extracts
  // taken below both contain point 4, so they hold eight entries for seven points.
  Course course(&engine.oracle, {{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 0}, {3, 2, 0}, {3, 4, 0}, {3, 6, 0}});
  ExtractTrack track(&engine.oracle);
  QORListPtrQORAutoBasePolyLineExtract extracts;
  extracts.Append(course.Extract(1, 4)), extracts.Append(course.Extract(4, 7));
  track.SetPolyLineExtracts(extracts);

  QORListPtrQORAutoBasePolyPoint points;
  track.GetPolyPoints(points);
  ASSERT_EQ(points.Size(), 7) << "the point between them counts once";
  for (int i = 1; i <= 7; i++) EXPECT_EQ(points[i]->GetIndex(), i);
  // Three steps have a square of 1 and three a square of 4, so the mean is 15 / 6 = 2.5.
  EXPECT_DOUBLE_EQ(track.GetMeanSquareStep(), (3 * 1 + 3 * 4) / 6.);
  QORMathVector along;
  for (const int side : {-1, 1}) {
    // Side -1 is the start and side 1 the end. Both tangents point the way the track runs, so the
    // one at the start leads into the track, not out of it.
    ASSERT_EQ(track.GetEndTangent(side, along), S_OK);
    EXPECT_LT((along - (side < 0 ? QORMathVector(1, 0, 0) : QORMathVector(0, 1, 0))).Norm(), 1e-9);
  }
  EXPECT_FALSE(track.IsClosed());
  EXPECT_TRUE(QORTry([&] { track.SetPolyLineExtracts(extracts); })) << "once";
}

TEST(ExtractTrack, AClosedOneHasNothingBeyondItsEnds) {
  Engine engine;
  Course course(&engine.oracle, {{0, 0, 0}, {4, 0, 0}, {4, 4, 0}, {0, 4, 0}}, true);
  const std::unique_ptr<QORAutoBaseSubInterval> loop(course.line.CreateSubInterval(1));
  loop->SetFull();
  QORAutoBasePolyLineExtract extract(&engine.oracle, &course.container);
  extract.SetSubInterval(*loop);
  ExtractTrack track(&engine.oracle);
  track.SetPolyLineExtract(&extract);
  EXPECT_TRUE(track.IsClosed());
  // This starts out as a real point, so the check below proves that GetExtremity sets it to null
  // and does not merely leave it alone.
  QORAutoBasePolyPoint* beyond = course.line.GetPolyPoint(1);
  track.GetExtremity(1, &beyond);
  EXPECT_EQ(beyond, nullptr);
  EXPECT_EQ(track.GetNextExtractBeyondEnd(1), nullptr);
}

// A corner between two frontiers that run to and fro: the curve that closes it leaves both at right angles.
TEST(GhostTrack, LeavesItsNeighboursAtRightAngles) {
  for (const bool parallel : {false, true}) {
    SCOPED_TRACE(parallel);
    Engine engine;
    // Both frontiers run along x, one towards from and the other away from to, so the curve has to
    // start and end along y. From (0, 0, 0) to (2, 5, 0) the direction +y leads on; towards (5, 0,
    // 0) it makes no headway, since both ends have the same y, and the construction must fail.
    const QORMathPoint from(0, 0, 0), to = parallel ? QORMathPoint(5, 0, 0) : QORMathPoint(2, 5, 0);
    const Points courses[2] = {{{-4, 0, 0}, {-2, 0, 0}, from},
                               {to, to + QORMathVector(-2, 0, 0), to + QORMathVector(-4, 0, 0)}};
    QORAutoBaseHardZone zone(&engine.oracle);
    std::unique_ptr<Course> lines[2];
    ExtractTrack sides[2] = {ExtractTrack(&engine.oracle), ExtractTrack(&engine.oracle)};
    QORAutoBaseGhostTrack ghost(&engine.oracle);
    QORAutoBaseTrack back(&engine.oracle);
    for (int i = 0; i < 2; i++) {
      lines[i] = std::make_unique<Course>(&engine.oracle, courses[i]);
      sides[i].SetPolyLineExtract(lines[i]->Extract(1, 3));
    }
    // The order is that of the way round the zone: the first side ends where the ghost starts, the
    // ghost ends where the second side starts, and the plain track leads back to the beginning.
    for (QORAutoBaseTrack* track : {static_cast<QORAutoBaseTrack*>(&sides[0]), static_cast<QORAutoBaseTrack*>(&ghost),
                                    static_cast<QORAutoBaseTrack*>(&sides[1]), &back})
      zone.AddTrack(track, 1);
    zone.CreateGeoVerticesOfTracks();
    QORListPtrQORAutoBaseBuildableObject further;
    zone.UpdateTracks(further);
    EXPECT_TRUE(sides[0].GetEndFlag(1) && sides[1].GetEndFlag(-1)) << "they must not wait for it";

    // Only the ghost is handed to the builder further down, so its neighbours get their geometry
    // by hand: a named wire, track pieces on its edges, and a persistent vertex where each meets
    // the ghost.
    for (int i = 0; i < 2; i++) {
      QORPersistentBody* const wire = engine.Named(Shapes::Polyline(&engine.factory, courses[i]));
      QORListPtrQORPersistentEdge edges;
      wire->GetAllEdges(edges);
      QORListPtrQORPersistentCell cells;
      cells.Append(edges);
      QORRawCollint orientations;
      for (int j = 1; j <= edges.Size(); j++) orientations.Append(1);
      QORListPtrQORAutoBaseTrackPiece pieces;
      ASSERT_TRUE(QORAutoBaseTrackPiece::CreateTrackPieces(&engine.oracle, cells, orientations, {}, {}, pieces));
      auto* const geometry = new QORAutoBaseGeoTrack(&engine.oracle);
      geometry->SetTrackPieces(pieces), geometry->SetPersistentBody(wire);
      sides[i].SetGeoTrack(geometry);
      QORVertex *start = nullptr, *end = nullptr;
      ASSERT_TRUE(geometry->GetExtremityVertices(&engine.thread, wire, start, end));
      // The ghost touches the end of the first side and the start of the second, hence side 1 with
      // the end vertex for i = 0, and side -1 with the start vertex for i = 1.
      QORAutoBaseGeoVertex* const meeting = sides[i].GetGeoVertex(i ? -1 : 1);
      meeting->SetPersistentVertex(meeting->ProvidePersistentVertex(engine.names), wire);
      meeting->GetPersistentVertex()->SetRepresentationInContainer(&engine.thread, wire, i ? start : end, 1);
      sides[i].UseWaitConstructor({});
    }

    ghost.CreateBasicConstructor();
    QORAutoBaseConstructionContext context(&engine.oracle, &engine.thread);
    QORAutoBaseObjectBuilder builder(&engine.oracle, &context, true);
    QORListPtrQORAutoBaseBuildableObject objects;
    objects.Append(&ghost);
    builder.AppendObjects(objects, QORRawCollint());
    builder.Run();
    if (parallel) {
      EXPECT_EQ(ghost.GetStatus(), QORAutoBaseBuildableObject::Failure)
          << "no direction is square to both and leads on";
      continue;
    }
    ASSERT_EQ(ghost.GetStatus(), QORAutoBaseBuildableObject::Built);
    QORPersistentBody* const curve = ghost.GetGeoTrackPersistentBody();
    QORListPtrQORCell edges;
    ghost.GetGeoTrack()->GetRepresentationInContainer(&engine.thread, curve, edges);
    ASSERT_EQ(edges.Size(), 1);
    for (const int side : {-1, 1}) {
      QORVertex* const vertex =
          ghost.GetGeoVertex(side)->GetPersistentVertex()->GetVertexRepresentation(&engine.thread, curve);
      ASSERT_TRUE(vertex);
      QORMathPoint point;
      vertex->GetMathPoint(point);
      EXPECT_LT(point.DistanceTo(side < 0 ? from : to), 1e-6);
      QORMathVector along;
      edges[1]->CastToEdge()->EvalTangentAtVertex(vertex, along);
      // The same +y is expected at both ends: the curve leaves from upwards and arrives at to
      // still going upwards, so the tangent must follow the edge from start to end.
      EXPECT_LT((along - QORMathVector(0, 1, 0)).Norm(), 1e-6);
    }
  }
}

TEST(HardZoneConstructor, NamesABodyTheOtherWayRound) {
  Engine engine;
  QORBody* body = Shapes::Rectangle(&engine.factory, 10, 10);
  QORFace* const face = Shapes::FaceAt(body, {5, 5, 0});
  short before = 0, after = 0;
  body->GetDomain(1)->CastToShell()->GetOrientation(face, before);
  QORVUXJournalList journal;
  // With true the body is turned round in place: the persistent body wraps the very same body, not
  // a copy, and the orientation of its face in the shell changes sign, from 1 to -1 or the
  // reverse.
  QORPersistentBody* const inverse = Binder(&engine.oracle).CreatePersistentBody(&engine.names, body, true, &journal);
  EXPECT_EQ(inverse->GetBody(), body);
  body->GetDomain(1)->CastToShell()->GetOrientation(face, after);
  EXPECT_EQ(after, -before);
  QORListPtrQORPersistentFace faces;
  inverse->GetAllFaces(faces);
  EXPECT_EQ(faces.Size(), 1);
}

// Points nearer than a hundredth of a millimetre are one, but a preview must not run askew from there to the next.
TEST(Course, PreviewsHaveAllCorners) {
  Engine engine;
  // The two middle points lie 0.005 apart, under the limit of 0.01, so the line keeps three points
  // out of four.
  Course course(&engine.oracle, {{0, 0, 0}, {10, 0, 0}, {10, 0.005, 0}, {20, 0.005, 0}});
  EXPECT_EQ(course.line.GetNumberOfPoints(), 3);
  // Type 1 is what CoursePointData::GetScanType returns, so this scan matches the points of the
  // course.
  QORAutoBaseScan scan(QORAutoBaseScan::ScanType(1));
  QORListPtrQORAutoBaseScan preview;
  preview.Append(&scan);
  course.line.ComputeSubIntervalSets(preview);
  ASSERT_EQ(scan.GetNumberOfPointsInScan(1), 4);
  QORMathPoint corner;
  QORMathVector normal;
  // The third corner is the one that the line itself has merged away; the preview must give it
  // back at its exact place.
  scan.GetPoint(1, 3, corner, normal);
  EXPECT_NEAR(corner.DistanceTo({10, 0.005, 0}), 0, 1e-12);
}
