// Tracks: their geometry in a body, and the points that they share with their neighbours.
#include <gtest/gtest.h>

#include <set>
#include <thread>

#include "AutoBase/HardZone.h"
#include "AutoBase/LinkTrack.h"
#include "Engine.h"
#include "Topology/JournalList.h"

namespace {

using Track = QORAutoBaseTrack;
using LinkTrack = QORAutoBaseLinkTrack;
using GeoTrack = QORAutoBaseGeoTrack;

/// A rectangle 20 x 10 and, as a track, the way along its border from the origin over (20, 0) to (20, 10).
struct Border : Engine {
  // Add appends in this order, so the bottom side becomes piece 1 and the right side piece 2; the
  // tests count on these numbers.
  Border() : sheet(Named(Shapes::Rectangle(&factory, 20, 10))) {
    Add({10, 0, 0}, {0, 0, 0});
    Add({20, 5, 0}, {20, 0, 0});
  }
  // iMiddle picks the edge, iFrom is where the way enters it. The direction is 1 if the edge's own
  // start lies there, else -1: a bottom edge that starts at (20, 0, 0) is 20 away from the origin
  // and gets -1. So the way runs the same however the rectangle orients its edges.
  void Add(const QORMathPoint& iMiddle, const QORMathPoint& iFrom) {
    QOREdge* const edge = Shapes::EdgeAt(sheet->GetBody(), iMiddle);
    QORMathPoint start;
    edge->GetStartVertex()->GetMathPoint(start);
    edges.Append(QORPersistentEdge::GetUniquePersistentEdgeFromQOREdge(&names, edge));
    directions.Append(start.DistanceTo(iFrom) < 1e-6 ? 1 : -1);
  }
  // iSide is repeated for each face, so both lists have the same length; without faces both stay
  // empty. No reference is taken here: the caller takes one or hands the track to a holder.
  GeoTrack* Create(const QORListPtrQORPersistentCell& iFaces = {}, int iSide = 0) {
    QORListPtrQORAutoBaseTrackPiece pieces;
    QORRawCollint sides;
    for (int i = 0; i < iFaces.Size(); i++) sides.Append(iSide);
    EXPECT_TRUE(QORAutoBaseTrackPiece::CreateTrackPieces(&oracle, edges, directions, iFaces, sides, pieces));
    auto* const track = new GeoTrack(&oracle);
    track->SetTrackPieces(pieces);
    return track;
  }

  QORPersistentBody* sheet;
  QORListPtrQORPersistentCell edges;
  QORRawCollint directions;
};

QORMathPoint PointOf(QORVertex* iVertex) {
  QORMathPoint point;
  QORVUXCheck(iVertex)->GetMathPoint(point);
  return point;
}

}  // namespace

TEST(GeoTrack, RunsThroughItsBody) {
  Border border;
  GeoTrack* const track = border.Create();
  track->AddRef();
  QORVertex *start = nullptr, *end = nullptr;
  ASSERT_TRUE(track->GetExtremityVertices(&border.thread, border.sheet, start, end));
  EXPECT_LT(PointOf(start).DistanceTo({0, 0, 0}), 1e-6);
  EXPECT_LT(PointOf(end).DistanceTo({20, 10, 0}), 1e-6);
  // 20 along the bottom and 10 up the right side.
  EXPECT_NEAR(Measures::Length(track->CreateExtractBody(&border.thread, border.sheet)), 30, 1e-6);

  QORListPtrQORCell edges;
  QORRawCollint orientations, pieces;
  track->GetRepresentationInContainer(&border.thread, border.sheet, edges, &orientations, &pieces);
  ASSERT_EQ(edges.Size(), 2);
  EXPECT_EQ(pieces[2], 2);
  QORPersistentBody* const wire = border.Named(track->CreateExtractBody(&border.thread, border.sheet));
  track->AddOwnedBody(wire);
  // The AddRef above is the test's only reference, so the count falls to 0 here. Afterwards wire
  // is just an address to ask about and must not be followed.
  EXPECT_EQ(track->Release(), 0u);
  EXPECT_FALSE(QORTopRibObject::StillExists(wire)) << "an owned body goes with its track";
}

TEST(GeoTrack, KnowsTheFacesBesideIt) {
  Border border;
  GeoTrack* const track = border.Create();
  track->AddRef();
  // Seen from above, the way runs anticlockwise with the sheet on its left, which is side 1. So
  // side 1 gets a face in both pieces and side -1 stays empty.
  EXPECT_TRUE(track->ComputeSideFaces(&border.thread, 1, border.sheet, border.sheet));
  QORPersistentCell* const face = QORPersistentFace::GetPersistentFaceFromQORFace(
      &border.names, Shapes::FaceAt(border.sheet->GetBody(), {5, 5, 0}));
  EXPECT_TRUE(track->GetTrackPieces()[1]->GetSideFace(1) == face && track->GetTrackPieces()[2]->GetSideFace(1) == face);
  EXPECT_FALSE(track->GetTrackPieces()[1]->GetSideFace(-1));

  QORPersistentBody* const other = border.Named(Shapes::Rectangle(&border.factory, 5, 5));
  EXPECT_FALSE(track->ComputeSideFaces(&border.thread, -1, border.sheet, other)) << "it bounds nothing there";

  // The ribbon beside the track is made from that face: so says the journal.
  track->SetPersistentBody(border.sheet), track->SetSidePersistentBody(border.sheet, 1);
  QORVUXJournalList journal;
  track->ReportSideInJournal(&border.thread, &journal, 1);
  track->ReportSideInJournal(&border.thread, &journal, -1);
  ASSERT_EQ(journal.GetNbItems(), 2);
  // Items count from 0, the objects in them from 1. Side 1 is reported first, so item 0 leads from
  // its face to the edge of piece 1.
  EXPECT_EQ((*journal.GetItems()[0]->GetFirstObjs())[1], Shapes::FaceAt(border.sheet->GetBody(), {5, 5, 0}));
  EXPECT_EQ((*journal.GetItems()[0]->GetLastObjs())[1], Shapes::EdgeAt(border.sheet->GetBody(), {10, 0, 0}));
  track->Release();
}

TEST(GeoTrack, ListsThatDoNotFitMakeNoPieces) {
  Border border;
  QORListPtrQORPersistentCell one;
  one.Append(border.edges[1]);
  QORListPtrQORAutoBaseTrackPiece pieces;
  // Two edges come with one face but two sides. Faces and sides are either left out, as by the
  // defaults of Create, or match the edges one to one.
  EXPECT_FALSE(QORAutoBaseTrackPiece::CreateTrackPieces(&border.oracle, border.edges, border.directions, one,
                                                        border.directions, pieces));
  EXPECT_EQ(pieces.Size(), 0);
}

TEST(GeoTrack, TracksWithTheSamePiecesBecomeOne) {
  Border border;
  QORListPtrQORPersistentCell faces;
  faces.Append(border.edges[1]), faces.Append(border.edges[2]);  // any names will do
  GeoTrack *const held = border.Create(), *const known = border.Create(faces, -1);
  Track track(&border.oracle);
  track.SetGeoTrack(held);
  // This reference keeps known alive while it is offered. As track stays with held, the last
  // Release must find no other holder and return 0.
  known->AddRef();
  track.SetGeoTrack(known);
  EXPECT_EQ(track.GetGeoTrack(), held);
  EXPECT_EQ(held->GetTrackPieces()[2]->GetSideFace(-1), faces[2]) << "what the other knew";

  // The edges stay the same, but one changed direction is enough to make it a different way, so
  // turned replaces held instead of merging into it.
  border.directions[1] *= -1;
  GeoTrack* const turned = border.Create();
  EXPECT_FALSE(held->MergeIfSamePieces(*turned));
  track.SetGeoTrack(turned);
  EXPECT_EQ(track.GetGeoTrack(), turned);
  EXPECT_EQ(known->Release(), 0u);
}

// ------------------------------------------------------------------ points

namespace {

/// A zone with four sides, one of them a link.
struct Square {
  // The link is added first, so round the ring sides[0] follows it and sides[2] leads back to it.
  Square(QORTopOracle* iOracle, LinkTrack* iLink, int iOrientation)
      : zone(iOracle), sides{Track(iOracle), Track(iOracle), Track(iOracle)} {
    zone.AddTrack(iLink, iOrientation);
    for (Track& side : sides) zone.AddTrack(&side, 1);
  }
  // Four tracks with two ends make eight inserts, of which a closed ring leaves four vertices. A
  // missing vertex goes in as null, so the caller can look for it.
  void CollectVertices(std::set<QORAutoBaseGeoVertex*>& ioVertices) {
    for (Track* track : zone.GetTracks())
      for (const int end : {-1, 1}) ioVertices.insert(track->GetGeoVertex(end));
  }
  QORAutoBaseHardZone zone;
  Track sides[3];
};

}  // namespace

// Two squares side by side have six corners.
TEST(Track, TracksThatMeetShareAPoint) {
  Engine engine;
  LinkTrack link(&engine.oracle);
  const std::unique_ptr<LinkTrack> partner(link.CreatePartner(true));
  Square left(&engine.oracle, &link, 1), right(&engine.oracle, partner.get(), -1);
  left.zone.CreateGeoVerticesOfTracks(), right.zone.CreateGeoVerticesOfTracks();

  std::set<QORAutoBaseGeoVertex*> vertices;
  left.CollectVertices(vertices), right.CollectVertices(vertices);
  EXPECT_EQ(vertices.size(), 6u);
  EXPECT_FALSE(vertices.count(nullptr));
  // The left zone runs the link from start to end, so sides[0] begins at the link's end. The right
  // zone runs the partner from end to start, so sides[2], the track before it, stops at that same
  // point.
  EXPECT_EQ(link.GetEndVertex(), left.sides[0].GetStartVertex());
  EXPECT_EQ(partner->GetEndVertex(), link.GetEndVertex()) << "a pair has one geometry";
  EXPECT_EQ(link.GetEndVertex(), right.sides[2].GetEndVertex()) << "the partner runs backwards in its zone";
  // AddRef counts itself: three holders and this call make 4, and the Release below takes it back.
  EXPECT_EQ(link.GetEndVertex()->AddRef(), 4u) << "held by both its neighbours, and by the link once";
  link.GetEndVertex()->Release();

  // Straight on across the link.
}

// A ribbon that closes on itself: each side has one point, and they are not the same.
TEST(Track, TheSidesOfAClosedRibbonStayApart) {
  Engine engine;
  QORAutoBaseHardZone zone(&engine.oracle);
  Track plus(&engine.oracle), minus(&engine.oracle);
  LinkTrack end(&engine.oracle), start(&engine.oracle);
  // Linked this way, the start of one is the end of the other, unlike the partner from
  // CreatePartner(true). So plus ends where end starts, which is where start ends and plus begins;
  // minus closes in the same way.
  end.SetPartner(&start), start.SetPartner(&end);
  for (Track* track : {&plus, static_cast<Track*>(&end), &minus, static_cast<Track*>(&start)}) zone.AddTrack(track, 1);
  zone.CreateGeoVerticesOfTracks();
  EXPECT_EQ(plus.GetStartVertex(), plus.GetEndVertex());
  EXPECT_EQ(minus.GetStartVertex(), minus.GetEndVertex());
  EXPECT_NE(plus.GetStartVertex(), minus.GetStartVertex());
  EXPECT_EQ(end.GetStartVertex(), start.GetEndVertex());
}

// By its name the zones round it are joined: ribbons that are built side by side may not give it two.
TEST(Track, ThreadsAgreeOnTheNameOfAPoint) {
  Engine engine;
  for (int i = 0; i < 50; i++) {
    // Only a point without a name could be given two, so each round needs a new one.
    QORAutoBaseGeoVertex vertex(&engine.oracle);
    QORPersistentVertex* names[4] = {};
    {
      // The threads are joined when this vector goes out of scope, so the names are all written
      // before they are read.
      std::vector<std::jthread> threads;
      for (QORPersistentVertex*& name : names)
        threads.emplace_back([&] { name = vertex.ProvidePersistentVertex(engine.names); });
    }
    // Four null pointers would agree as well, so this has to be ruled out first.
    ASSERT_TRUE(names[0]);
    for (const QORPersistentVertex* name : names) EXPECT_EQ(name, names[0]);
  }
}

TEST(Track, PartnersWaitForEachOther) {
  Engine engine;
  LinkTrack link(&engine.oracle);
  const std::unique_ptr<LinkTrack> partner(link.CreatePartner(true));
  Square left(&engine.oracle, &link, 1), right(&engine.oracle, partner.get(), -1);
  QORAutoBaseConstructionContext context(&engine.oracle, &engine.thread);
  const auto build = [&] {
    QORListPtrQORAutoBaseBuildableObject objects;
    // The zone comes last although the links depend on it, so the result cannot come from the
    // order of the list.
    objects.Append(partner.get()), objects.Append(&link), objects.Append(&left.zone);
    QORAutoBaseObjectBuilder builder(&engine.oracle, &context, true);
    builder.AppendObjects(objects, QORRawCollint());
    builder.Run();
  };
  link.CreateConstructor();
  left.zone.UseFailureConstructor();
  build();
  EXPECT_EQ(left.zone.GetStatus(), QORAutoBaseBuildableObject::Failure);
  EXPECT_EQ(link.GetStatus(), QORAutoBaseBuildableObject::Unbuildable) << "its geometry comes with the zone";
  EXPECT_EQ(partner->GetStatus(), QORAutoBaseBuildableObject::Unbuildable);
}
