// Ribbons: their tracks, and their ends cut back.
#include <gtest/gtest.h>

#include "AutoBase/ExtractCouple.h"
#include "AutoBase/ExtractTrack.h"
#include "AutoBase/LinearZone.h"
#include "AutoBase/LinkTrack.h"
#include "Engine.h"
#include "Maths/Constants.h"
#include "Operators/Fillet.h"
#include "TrackCourse.h"

namespace {

using ExtractTrack = QORAutoBasePolyLineExtractTrack;
using LinkTrack = QORAutoBaseLinkTrack;

struct BuiltAtOnce : QORAutoBaseConstructor {
  using QORAutoBaseConstructor::QORAutoBaseConstructor;
  void ConstructBuildableObject(QORAutoBaseConstructionContext*, QORPersistentCellsJournal*) override { SetBuilt(); }
};

/// A ribbon on four corners, anticlockwise from the start of side +1, in a body that can be changed. Flat, or the round
/// edge of a bar 100 long, of radius 2.
struct Ribbon : Engine {
  explicit Ribbon(const std::vector<QORMathPoint>& iCorners, bool iRound = false)
      : plus(&oracle, {iCorners[0], iCorners[1]}),
        minus(&oracle, {iCorners[2], iCorners[3]}),
        sides{ExtractTrack(&oracle), ExtractTrack(&oracle)},
        ends{LinkTrack(&oracle), LinkTrack(&oracle)},
        zone(&oracle) {
    QORPersistentBody* const strip = Named(iRound ? RoundStrip() : Shapes::FlatFace(&factory, iCorners));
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

  QORBody* RoundStrip() {
    QORBody* const bar = Shapes::Box(&factory, 10, 10, 100);
    QORListPtrQOREdge edges;
    edges.Append(Shapes::EdgeAt(bar, {0, 0, 50}));
    QORDynFilletRadius radius(2);
    QORListPtrQORDynFilletRadius radii;
    radii.Append(&radius);
    QORDynEdgeFilletRibbon ribbon(edges, radii, 1, {});
    QORDynAdvancedFillet fillet(&factory, QORTopData(), bar);
    fillet.Append(&ribbon);
    fillet.SetPreviewMode();
    fillet.Run();
    return fillet.GetResult();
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
  using Corners = std::vector<QORMathPoint>;
  const Corners straight = {{0, 0, 0}, {100, 0, 0}, {100, 10, 0}, {0, 10, 0}},
                slanted = {{0, 0, 0}, {100, 0, 0}, {70, 10, 0}, {0, 10, 0}},
                round = {{2, 0, 0}, {2, 0, 100}, {0, 2, 100}, {0, 2, 0}};
  const double across = 2 - QORSQRT2;  // the middle of the round edge
  const struct {
    const char* what;
    const Corners& corners;
    int end;
    double length, all, left;  // areas
    QORMathPoint cut;          // the middle of the new end
    double width;
  } cases[] = {
      {"at end +1", straight, 1, 20, 1000, 800, {80, 5, 0}, 10},
      {"at end -1", straight, -1, 20, 1000, 800, {20, 5, 0}, 10},
      {"by more than there is: in the middle", straight, 1, 150, 1000, 500, {50, 5, 0}, 10},
      {"square to the shorter side, so that both lose their end", slanted, 1, 20, 850, 500, {50, 5, 0}, 10},
      {"along its cross-section", round, 1, 20, 100 * QORPI, 80 * QORPI, {across, across, 80}, QORPI},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(one.what);
    Ribbon ribbon(one.corners, &one.corners == &round);
    ribbon.zone.CreateSetbackBody(one.end, one.length, ribbon.body, 15);
    EXPECT_NEAR(Measures::Area(ribbon.body->GetBody()), one.all, 1e-6) << "only on request";
    ribbon.zone.RequestSetback();
    ribbon.zone.CreateSetbackBody(one.end, one.length, ribbon.body, 15);
    EXPECT_NEAR(Measures::Area(ribbon.body->GetBody()), one.left, 1e-6);

    QORListPtrQORCell edges;
    QORAutoBaseGeoTrack* const geometry = ribbon.zone.GetEndLinkTrack(one.end)->GetGeoTrack();
    geometry->GetRepresentationInContainer(&ribbon.thread, ribbon.body, edges);
    ASSERT_EQ(edges.Size(), 1);
    EXPECT_NEAR(Measures::Length(edges[1]), one.width, 1e-6);
    EXPECT_NEAR(Measures::Distance(edges[1], one.cut), 0, 1e-6);
    EXPECT_TRUE(geometry->GetSideFaceOfPiece(1, -1)) << "the ribbon";
  }
}
