// Ribbons: their tracks, and their ends cut back.
#include <gtest/gtest.h>

#include "AutoBase/ExtractCouple.h"
#include "AutoBase/ExtractTrack.h"
#include "AutoBase/LinearZone.h"
#include "AutoBase/LinkTrack.h"
#include "Engine.h"
#include "TrackCourse.h"

namespace {

using ExtractTrack = QORAutoBasePolyLineExtractTrack;
using LinkTrack = QORAutoBaseLinkTrack;

struct BuiltAtOnce : QORAutoBaseConstructor {
  using QORAutoBaseConstructor::QORAutoBaseConstructor;
  void ConstructBuildableObject(QORAutoBaseConstructionContext*, QORPersistentCellsJournal*) override { SetBuilt(); }
};

/// A flat ribbon on four corners, anticlockwise from the start of side +1, in a body that can be changed.
struct Ribbon : Engine {
  explicit Ribbon(const std::vector<QORMathPoint>& iCorners)
      : plus(&oracle, {iCorners[0], iCorners[1]}),
        minus(&oracle, {iCorners[2], iCorners[3]}),
        sides{ExtractTrack(&oracle), ExtractTrack(&oracle)},
        ends{LinkTrack(&oracle), LinkTrack(&oracle)},
        zone(&oracle) {
    QORPersistentBody* const strip = Named(Shapes::FlatFace(&factory, iCorners));
    body = names.CreatePersistentBody(&thread, factory.CreateBody());
    EXPECT_TRUE(strip->MergeBodyInto(&thread, body));

    auto* const couple = new QORAutoBasePolyLineExtractCouple(&oracle, 1);
    couple->SetExtract(1, plus.Extract(1, 2)), couple->SetExtract(2, minus.Extract(1, 2));
    zone.SetPolyLineExtractCouple(couple);
    zone.SetTracks(&sides[0], &sides[1], &ends[0], &ends[1]);
    for (int i = 0; i < 4; i++) {
      const QORMathPoint from = iCorners[size_t(i)], to = iCorners[size_t(i + 1) % 4];
      QOREdge* const edge = Shapes::EdgeAt(strip->GetBody(), from + (to - from) * .5);
      QORMathPoint start;
      edge->GetStartVertex()->GetMathPoint(start);
      auto* const piece = new QORAutoBaseTrackPiece(&oracle);
      piece->SetCell(QORPersistentEdge::GetUniquePersistentEdgeFromQOREdge(&names, edge),
                     start.DistanceTo(from) < 1e-6 ? 1 : -1);
      QORListPtrQORAutoBaseTrackPiece pieces;
      pieces.Append(piece);
      auto* const geometry = new QORAutoBaseGeoTrack(&oracle);
      geometry->SetTrackPieces(pieces);
      zone.GetTracks()[i + 1]->SetGeoTrack(geometry);
    }

    zone.SetShell(strip->CreatePersistentShell(&thread), 0);
    zone.SetConstructor(new BuiltAtOnce(&oracle));
    QORAutoBaseConstructionContext context(&oracle, &thread);
    QORAutoBaseObjectBuilder builder(&oracle, &context, true);
    QORListPtrQORAutoBaseBuildableObject objects;
    objects.Append(&zone);
    builder.AppendObjects(objects, QORRawCollint());
    builder.Run();
  }

  Course plus, minus;
  ExtractTrack sides[2];
  LinkTrack ends[2];
  QORAutoBaseLinearZone zone;
  QORPersistentBody* body;
};

}  // namespace

TEST(LinearZone, KnowsItsSidesAndEnds) {
  Ribbon ribbon({{0, 0, 0}, {100, 0, 0}, {100, 10, 0}, {0, 10, 0}});
  const QORAutoBaseTrack* const ring[] = {&ribbon.sides[0], &ribbon.ends[0], &ribbon.sides[1], &ribbon.ends[1]};
  for (int i = 1; i <= 4; i++) EXPECT_EQ(ribbon.zone.GetTracks()[i], ring[i - 1]);
  EXPECT_TRUE(ribbon.zone.HasPolyLineExtremityAt(1));

  // Nobody but a hard zone at end -1: there the track of side +1 starts, and that of side -1 ends.
  const std::unique_ptr<LinkTrack> partner(ribbon.ends[1].CreatePartner(true));
  QORAutoBaseHardZone corner(&ribbon.oracle);
  corner.AddTrack(partner.get(), -1);
  EXPECT_TRUE(ribbon.zone.IsTrackEndFree(&ribbon.sides[0], 1) && ribbon.zone.IsTrackEndFree(&ribbon.sides[1], -1));
  EXPECT_FALSE(ribbon.zone.IsTrackEndFree(&ribbon.sides[0], -1) || ribbon.zone.IsTrackEndFree(&ribbon.sides[1], 1));
  EXPECT_EQ(ribbon.zone.GetSideOfNeighbourZone(&corner), -1);
  EXPECT_EQ(ribbon.zone.GetNeighbourZone(1), nullptr);

  // What the corner prepares is what both tracks wait for there.
  QORAutoBaseHardZoneInit init(&ribbon.oracle, &corner);
  const std::unique_ptr<QORAutoBaseLinearZoneInit> plus(ribbon.zone.CreateInit(1)), minus(ribbon.zone.CreateInit(-1));
  init.AddInitPair(minus.get(), minus.get(), nullptr);
  QORListPtrQORAutoBaseBuildableObject further;
  ribbon.zone.UpdateTracks(further);
  EXPECT_EQ(ribbon.sides[0].GetEndObject(-1), &init);
  EXPECT_EQ(ribbon.sides[1].GetEndObject(1), &init);
  EXPECT_EQ(ribbon.sides[0].GetEndObject(1), nullptr);
}

TEST(LinearZone, AnEndIsCutBack) {
  const std::vector<QORMathPoint> straight = {{0, 0, 0}, {100, 0, 0}, {100, 10, 0}, {0, 10, 0}},
                                  slanted = {{0, 0, 0}, {100, 0, 0}, {70, 10, 0}, {0, 10, 0}};
  const struct {
    const char* what;
    const std::vector<QORMathPoint>& corners;
    int end;
    double length, left, cut;  // the area that is left, and where it was cut
  } cases[] = {{"at end +1", straight, 1, 20, 800, 80},
               {"at end -1", straight, -1, 20, 800, 20},
               {"by more than there is: in the middle", straight, 1, 150, 500, 50},
               {"square to the shorter side, so that both lose their end", slanted, 1, 20, 500, 50}};
  for (const auto& one : cases) {
    SCOPED_TRACE(one.what);
    Ribbon ribbon(one.corners);
    ribbon.zone.CreateSetbackBody(one.end, one.length, ribbon.body, 15);
    EXPECT_NEAR(Measures::Area(ribbon.body->GetBody()), one.corners[2].GetX() > 70 ? 1000 : 850, 1e-6)
        << "only on request";
    ribbon.zone.RequestSetback();
    ribbon.zone.CreateSetbackBody(one.end, one.length, ribbon.body, 15);
    EXPECT_NEAR(Measures::Area(ribbon.body->GetBody()), one.left, 1e-6);

    QORListPtrQORCell edges;
    QORAutoBaseGeoTrack* const geometry = ribbon.zone.GetEndLinkTrack(one.end)->GetGeoTrack();
    geometry->GetRepresentationInContainer(&ribbon.thread, ribbon.body, edges);
    ASSERT_EQ(edges.Size(), 1);
    EXPECT_NEAR(Measures::Length(edges[1]), 10, 1e-6);
    EXPECT_NEAR(Measures::Distance(edges[1], {one.cut, 5, 0}), 0, 1e-6);
    EXPECT_TRUE(geometry->GetSideFaceOfPiece(1, -1)) << "the ribbon";
  }
}
