/*
 * Lays out plates and bent sheets by hand, asks a QORTopTransitionZoneOpe for a zone of given
 * length beside the edges where a layer ends, and checks what comes back against coordinates
 * worked out from the layout. Append takes the input, Run does the work, and GetTransitionZones
 * then fills a list that counts from 1. Where the border of a zone crosses the sides of a plate
 * there are limit points, while vertices that the zone covers come back as inside vertices with
 * their distance from the end. Switches outlast a test, so they are taken back before a check can
 * end it early.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <functional>
#include <map>

#include "Base/Configuration.h"
#include "Base/Trace.h"
#include "Laminates.h"
#include "MultiLayer/ProjectPilot.h"
#include "QORTopTransitionZoneOpe.h"
#include "Support/Measures.h"
#include "Support/OlderRecord.h"
#include "Support/OneRun.h"
#include "Support/Replay.h"
#include "Support/Shown.h"
#include "Support/Warnings.h"
#include "Topology/Debug.h"

namespace {

// Append takes lists even for a single element. The pointer type picks the overload, so a null
// edge has to be cast: a bare nullptr would fit both.
QORListPtrQORFace One(QORFace* face) {
  QORListPtrQORFace faces;
  faces.Append(face);
  return faces;
}
QORListPtrQOREdge One(QOREdge* edge) {
  QORListPtrQOREdge edges;
  edges.Append(edge);
  return edges;
}

}  // namespace

// The first records know no kinds of zones; whether a partial result will do had no effect. How far the length reaches
// is shown when that is asked for.
TEST(TransitionZone, FirstRecordsAreRead) {
  OneRun run;
  QORBody* const plate = Shapes::Rectangle(&run.factory, 60, 40);
  const std::unique_ptr<QORTopTransitionZoneOpe> zones(QORCreateTopTransitionZoneOpe(&run.factory, run.data, plate));
  // The switch has to be on while the record is read, and it is off again before the first check.
  // The coverage is looked up ahead of Run, so it must be there as soon as the operator has its
  // input.
  setenv("QORMLOTrZoneCoverage", "1", 1);
  // The order, the types and the version numbers written here are the old layout itself, so they
  // must stay as they are even when the present record changes. The input is the end at x = 0, the
  // face of the plate and a length of 20.
  const OlderRecord again(*zones, "", 2, [&](QORVUXStream& ioStream) {
    ioStream.WriteShort(1, "iVersion"), ioStream.WriteBoolean(0, "PartialResult"), ioStream.WriteDouble(1e-3);
    ioStream.WriteString("Outer", "LayerName"), ioStream.WriteLong(1);
    ioStream.WriteShort(1, "iVersion"), ioStream.WriteObject(nullptr);
    ioStream.WriteLong(1), ioStream.WriteObject(Shapes::EdgeAt(plate, {0, 20, 0}));
    ioStream.WriteLong(1), ioStream.WriteObject(Shapes::FaceAt(plate, {30, 20, 0}));
    ioStream.WriteLong(1), ioStream.WriteDouble(20);
  });
  unsetenv("QORMLOTrZoneCoverage");
  QORBody* const reach = ShownIn(*again.GetOperation().GetFactory())["Coverage_TrZone"];
  ASSERT_TRUE(reach);
  // The length of 20 counts from the edge at x = 0, so the coverage must pass through x = 20,
  // looked at here in the middle between the long sides at y = 0 and 40.
  EXPECT_NEAR(Measures::Distance(reach, {20, 20, 0}), 0, 1e-6);
  again.GetOperation().Run();
  QORListPtrQORMultiLayerTransitionZone found;
  dynamic_cast<QORTopTransitionZoneOpe&>(again.GetOperation()).GetTransitionZones(found);
  ASSERT_EQ(found.Size(), 1);
  QORMathPoint place;
  // The border at x = 20 crosses both long sides and leaves one limit point on each. Only x is
  // checked, so the order of the two points does not matter.
  for (int i : {1, 2}) {
    found[1]->GetLimitPoint(i)->GetPoint(place);
    EXPECT_NEAR(place[0], 20, 1e-6);
  }
}

TEST(TransitionZone, HoldsTheVerticesAndEndsOfItsStrip) {
  OneRun run;
  // Three strips meet at x = 15 and x = 45. The layer lies on the first one only, which is 15
  // wide, so a zone of 20 has to go on over the joint and end 5 into the second strip.
  QORBody* const plate =
      TestLaminate::Join(&run.factory, {Shapes::Sheet(&run.factory, {0, 0, 0}, {15, 0, 0}, {0, 40, 0}),
                                        Shapes::Sheet(&run.factory, {15, 0, 0}, {30, 0, 0}, {0, 40, 0}),
                                        Shapes::Sheet(&run.factory, {45, 0, 0}, {15, 0, 0}, {0, 40, 0})});
  const std::unique_ptr<QORTopTransitionZoneOpe> zones(QORCreateTopTransitionZoneOpe(&run.factory, run.data, plate));
  const QORListPtrQORFace face = One(Shapes::FaceAt(plate, {5, 20, 0}));
  const QORListPtrQOREdge edge = One(Shapes::EdgeAt(plate, {0, 20, 0}));
  // Append answers bad input with a return value and leaves the list of groups as it was: of these
  // three calls one counts, and a single zone is expected below.
  EXPECT_EQ(zones->Append(face, edge, 0, QORMLVerticalZone), E_FAIL);
  EXPECT_EQ(zones->Append(face, edge, 20, QORMLVerticalZone), S_OK);
  EXPECT_EQ(zones->Append(face, edge, 20, QORMLVerticalZone), E_FAIL) << "it is there already";
  // Nothing else in this test runs the operator, so the zones read below are those that the last
  // of these replays left in it.
  for (const double size : {2., 1.}) EXPECT_TRUE(ReplaysAlike(*zones, size)) << size;
  QORListPtrQORMultiLayerTransitionZone found;
  zones->GetTransitionZones(found);
  ASSERT_EQ(found.Size(), 1);
  ASSERT_EQ(found[1]->GetNbInsideVertices(), 2);
  ASSERT_EQ(found[1]->GetNbLimitPoints(), 2);
  for (int i : {1, 2}) {
    QORMathPoint place;
    found[1]->GetInsideVertex(i)->GetVertex()->GetMathPoint(place);
    EXPECT_NEAR(place[0], 15, 1e-9);
    QORCrvParam param;
    QORFace* beside = nullptr;
    double distance = 0;
    QORMathPoint foot;
    // The target of an inside vertex is the point of the layer's end nearest to it. From x = 15
    // that is a foot at x = 0 on the given edge, at a distance of 15, and the face beside that
    // edge is the one the layer lies on.
    EXPECT_EQ(found[1]->GetInsideVertex(i)->GetTargetEdge(param, beside, distance, &foot), edge[1]);
    EXPECT_EQ(beside, face[1]);
    EXPECT_NEAR(distance, 15, 1e-6);
    EXPECT_NEAR(foot[0], 0, 1e-9);
    found[1]->GetLimitPoint(i)->GetPoint(place);
    EXPECT_NEAR(place[0], 20, 1e-6);
  }
}

TEST(TransitionZone, TellsOnWhichSideOfTheEndAVertexLies) {
  // The layer ends at x = 0 from y = 0 to 30. Above, the plate goes on as far as x = -10: its corner lies behind the
  // end.
  OneRun run;
  QORBody* const plate =
      Shapes::FlatFace(&run.factory, {{0, 0, 0}, {15, 0, 0}, {15, 40, 0}, {-10, 40, 0}, {-10, 30, 0}, {0, 30, 0}});
  // At level 1 a vertex behind the end gets a negative distance, at level 0 a positive one. The
  // corner at (-10, 30) lies 10 away from the end's own corner (0, 30), which gives -10 or 10,
  // while (15, 0) lies in front and stays at 15 either way.
  for (const char* level : {"0", "1"}) {
    SCOPED_TRACE(level);
    setenv("QORTrZ_IVNegativeDistance", level, 1);
    const std::unique_ptr<QORTopTransitionZoneOpe> zones(QORCreateTopTransitionZoneOpe(&run.factory, run.data, plate));
    zones->Append(One(plate->GetFaces()[1]), One(Shapes::EdgeAt(plate, {0, 15, 0})), 20, QORMLVerticalZone);
    zones->Run();
    unsetenv("QORTrZ_IVNegativeDistance");
    QORListPtrQORMultiLayerTransitionZone found;
    zones->GetTransitionZones(found);
    ASSERT_EQ(found.Size(), 1);
    // FindInsideVertex gives 0 for a vertex that is not in the zone, and ranks start at 1. The 0
    // handed on then can't pass for a distance, since both expected values are far from it.
    auto distanceOf = [&](const QORMathPoint& place) {
      const int rank = found[1]->FindInsideVertex(Shapes::VertexAt(plate, place));
      return rank ? found[1]->GetInsideVertex(rank)->GetTargetEdge().distance : 0;
    };
    EXPECT_NEAR(distanceOf({-10, 30, 0}), *level == '1' ? -10 : 10, 1e-6);
    EXPECT_NEAR(distanceOf({15, 0, 0}), 15, 1e-6);
  }
}

TEST(TransitionZone, GoesOnRoundTheEndsOfAStep) {
  OneRun run;
  // The level must hold during Run. It goes back to its default right afterwards, ahead of the
  // ASSERTs, which leave the test when they fail and would pass the level on to later tests.
  SetMLOProjectLevel(QORMLOProjectPilot::MLO_BORDERWAVES, 1);
  // The left side of the square is cut at y = 30 and y = 70, and the layer ends on the middle
  // piece only. So the border has room to turn round both ends of that piece.
  QORBody* const plate =
      Shapes::FlatFace(&run.factory, {{0, 0, 0}, {100, 0, 0}, {100, 100, 0}, {0, 100, 0}, {0, 70, 0}, {0, 30, 0}});
  const std::unique_ptr<QORTopTransitionZoneOpe> zones(QORCreateTopTransitionZoneOpe(&run.factory, run.data, plate));
  zones->Append(One(plate->GetFaces()[1]), One(Shapes::EdgeAt(plate, {0, 50, 0})), 20, QORMLVerticalZone);
  zones->Run();
  SetMLOProjectToDefaultLevel(QORMLOProjectPilot::MLO_BORDERWAVES);
  QORListPtrQORMultiLayerTransitionZone found;
  zones->GetTransitionZones(found);
  ASSERT_EQ(found.Size(), 1);
  ASSERT_EQ(found[1]->GetParallelWireBodies().Size(), 1);
  // The straight part at x = 20 is as long as the end, 40. A quarter circle of radius 20 round
  // each of its ends adds 2 * (pi * 20 / 2), about 62.8, so the whole border measures about 102.8
  // and meets the left side at y = 10 and y = 90.
  EXPECT_NEAR(Measures::Length(found[1]->GetParallelWireBodies()[1]), 40 + M_PI * 20, 1e-3);
  EXPECT_EQ(found[1]->GetNbLimitPoints(), 2);
}

TEST(TransitionZone, StopsAtARoundThatBendsTooTightlyForIt) {
  OneRun run;
  QORBody* const bent = Shapes::BentSheet(&run.factory);  // the round begins at x = 30, with a radius of 5
  // A length of 6 is more than the radius of 5, too, but that zone ends at x = 6 on the flat part
  // and never gets to the round, so it has its two limit points. A length of 40 would end beyond x
  // = 30: the zone stops there with two inside vertices and no limit point.
  const struct {
    double length;
    int vertices, limitPoints;
  } cases[] = {{6, 0, 2}, {40, 2, 0}};
  for (const auto& test : cases) {
    SCOPED_TRACE(test.length);
    const std::unique_ptr<QORTopTransitionZoneOpe> zones(QORCreateTopTransitionZoneOpe(&run.factory, run.data, bent));
    zones->Append(One(Shapes::FaceAt(bent, {15, 10, 0})), One(Shapes::EdgeAt(bent, {0, 10, 0})), test.length,
                  QORMLVerticalZone);
    zones->Run();
    QORListPtrQORMultiLayerTransitionZone found;
    zones->GetTransitionZones(found);
    ASSERT_EQ(found.Size(), 1);
    EXPECT_EQ(found[1]->GetNbLimitPoints(), test.limitPoints);
    // This has to be an ASSERT, since the loop asks for vertices by rank up to the expected
    // number.
    ASSERT_EQ(found[1]->GetNbInsideVertices(), test.vertices);
    for (int i = 1; i <= test.vertices; i++) {
      EXPECT_NEAR(found[1]->GetInsideVertex(i)->GetTargetEdge().distance, 30, 1e-3);
      EXPECT_TRUE(found[1]->GetInsideVertex(i)->IsOnConceptFillet());
    }
  }
}

// A record is compared with what a replay gives: the first thing that differs at a place is told.
TEST(TransitionZone, TellsWhatDiffersFromARecord) {
  using Zone = QORMultiLayerTransitionZone;
  // The zones are put together by hand here, so that each case differs from the record in one
  // thing and the text told about it is known beforehand.
  OneRun run;
  QORBody* const plate = Shapes::Rectangle(&run.factory, 60, 40);
  QORVertex* const vertex = plate->GetEdges()[1]->GetStartVertex();
  QORFace* const face = plate->GetFaces()[1];
  Zone recorded(1, 1, plate->GetEdges(), 20, QORMLVerticalZone);
  recorded.AddLimitPoint({20, 0, 0}), recorded.AddInsideVertex(vertex);
  // The distance of 5 is what the case with 6 is held against. The deformation vector, the faces
  // of the limit point and the wires stay unset, which is why the reference reads 0 0 0, 0 and 0
  // in the texts below.
  recorded.GetInsideVertex(1)->SetTargetEdge({plate->GetEdges()[2], {}, face, 5, {0, 0, 0}});
  struct Case {
    std::function<void(Zone&)> change;
    const char* told;
  };
  const Case cases[] = {
      {[](Zone&) {}, "--> OK\n"},
      {[](Zone& zone) {
         zone.AddLimitPoint({20, 40, 0});
       },
       "Mapping LimitPoints size FAILED between ResultTrZone# 2 and TrZoneRef#1\n"},
      {[](Zone& zone) {
         zone.GetLimitPoint(1)->SetDeformVector({0, 0, 2});
       },
       "ERROR Mapping same LimitPoint : Deformation Vector : DeformVect_res=0 0 2 vs. DeformVect_ref=0 0 0\n"
       "Mapping ResultTrZone# 1 LimitPoint[1] cound not find any match among reference.\n"},
      {[&](Zone& zone) { zone.GetLimitPoint(1)->AddUVParam({}, face); },
       "ERROR Mapping same LimitPoint : UV Face size : Res_Size=1 vs Ref_Size=0\n"},
      {[&](Zone& zone) {
         zone.GetInsideVertex(1)->SetTargetEdge({plate->GetEdges()[2], {}, face, 6, {0, 0, 0}});
       },
       "ERROR Mapping same InsideVertex : Distance : d_res=6 vs d_ref=5\n"},
      {[](Zone& zone) { zone.GetInsideVertex(1)->SetOnConceptFillet(true); },
       "ERROR Mapping same InsideVertex : not same OnConceptFillet status.\n"},
      {[&](Zone& zone) {
         QORListPtrQORBody wires;
         wires.Append(Shapes::Polyline(&run.factory, {{20, 0, 0}, {20, 40, 0}}));
         zone.SetParallelWireBodies(wires);
       },
       "This means the number of shells is different between the reference (0) and the result (1)\n"}};
  for (const Case& one : cases) {
    SCOPED_TRACE(one.told);
    // The cases change points through pointers. The copy must therefore have points of its own: if
    // it shared them with the record, both would change together and no difference could be told.
    Zone zone(recorded);
    one.change(zone);
    QORVUXOutput out("", 3);
    // A match is expected for the unchanged copy only. The text is searched for anywhere in the
    // output, so lines before or after it do no harm, but a changed wording in the operator has to
    // be followed here.
    EXPECT_EQ(zone.IsMappedOn(recorded, 1e-3, out), !std::strcmp(one.told, "--> OK\n"));
    EXPECT_NE(std::strstr(out.Get(), one.told), nullptr) << out.Get();
  }
}

TEST(TransitionZone, RefusesAGroupWithoutAnEdge) {
  OneRun run;
  QORBody* const plate = Shapes::Rectangle(&run.factory, 60, 40);
  const std::unique_ptr<QORTopTransitionZoneOpe> zones(QORCreateTopTransitionZoneOpe(&run.factory, run.data, plate));
  // The list is not empty but holds a null edge. With no good group beside it, Run ends in an
  // error instead of a warning.
  zones->Append(One(plate->GetFaces()[1]), One(static_cast<QOREdge*>(nullptr)), 20, QORMLVerticalZone);
  const std::unique_ptr<QORError> error(VUXTkCompatCtx::Run([&] { zones->Run(); }));
  ASSERT_TRUE(error);
  EXPECT_STREQ(error->GetKey(), "TopOpInTransitionZoneInvalidInput_ERR_8906");
  // Beside a good group all others are told.
  zones->Append(One(plate->GetFaces()[1]), One(Shapes::Rectangle(&run.factory, 5, 5)->GetEdges()[1]), 20,
                QORMLVerticalZone);
  zones->Append(One(plate->GetFaces()[1]), One(Shapes::EdgeAt(plate, {0, 20, 0})), 80, QORMLVerticalZone);
  // The group with the null edge is still in the operator, so its key comes again, this time as a
  // warning because the last group can be worked out. That one asks for 80 on a plate of 60, which
  // is no reason to refuse it.
  zones->Run();
  EXPECT_EQ(WarningsOf(*zones),
            (Warnings{"TopOpInTransitionZoneInvalidInput_ERR_8906", "TopOpInOneTransitionZoneFailure_ERR_8907"}));
  // NaN is tried besides a negative height because each comparison with it is false: a check
  // written as height < 0 alone would let it through.
  for (const double height : {-1., std::nan("")})
    EXPECT_EQ(zones->AppendWithStepHeight(plate->GetFaces(), plate->GetEdges(), height, QORMLVerticalZone), E_FAIL);
}

TEST(TransitionZone, ServesModelsOfOlderLevelsInTheirOldWay) {
  const struct {
    const char* name;
    short level;
    double width, length;  // of a plate, and of the zone that is asked for and made
    double made;
  } cases[] = {
      {"it fits", 19005, 60, 20, 20},
      {"too long a zone is shortened", 19005, 15, 20, 13.5},
      {"but not yet at this level", 18007, 15, 20, 20},
      {"nor any more", QORVUXVersionLevel_Newest, 15, 20, 20},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.name);
    OneRun run;
    // The operator gets the address of this configuration through its data, so the configuration
    // is declared first and goes away last.
    QORSoftwareConfiguration configuration(test.level);
    // The switch is on for every case, yet only level 19005 shortens the zone: on a plate 15 wide
    // a length of 20 becomes 13.5, nine tenths of the width. It is set to -1 before the first
    // ASSERT, and so for the second run below as well.
    SetWeekVersioning("J8W", "TrZone_OffsetValueAdapter", 1);
    QORBody* const plate = Shapes::Rectangle(&run.factory, test.width, 40);
    const std::unique_ptr<QORTopTransitionZoneOpe> zones(
        QORCreateTopTransitionZoneOpe(&run.factory, QORTopData(&configuration), plate));
    zones->Append(plate->GetFaces(), One(Shapes::EdgeAt(plate, {0, 20, 0})), test.length, QORMLVerticalZone);
    zones->Run();
    SetWeekVersioning("J8W", "TrZone_OffsetValueAdapter", -1);
    QORListPtrQORMultiLayerTransitionZone found;
    zones->GetTransitionZones(found);
    ASSERT_EQ(found.Size(), 1);
    EXPECT_NEAR(found[1]->GetSize(), test.made, 1e-9);
    // A border exists only if the zone ends on the plate: 20 on a width of 60 and 13.5 on 15 give
    // two limit points, 20 on 15 covers the plate and gives none.
    ASSERT_EQ(found[1]->GetNbLimitPoints(), test.made < test.width ? 2 : 0);
    // What follows needs a limit point and the behaviour of level 19005, which the first two cases
    // have.
    if (test.level != 19005) continue;
    QORMathPoint place;
    found[1]->GetLimitPoint(1)->GetPoint(place);
    EXPECT_NEAR(place[0], test.made, 1e-6);
    zones->SetAllowPartialResult(0);  // borders of zones were left out then: none was whole
    const std::unique_ptr<QORError> error(VUXTkCompatCtx::Run([&] { zones->Run(); }));
    ASSERT_TRUE(error);
    EXPECT_STREQ(error->GetKey(), "TopOpInOneTransitionZoneFailure_ERR_8907");
  }
}

// A plate in two halves, cut lengthwise: the edge between them ends at the border of the zone, too.
TEST(TransitionZone, EndsOnEdgesBetweenFaces) {
  OneRun run;
  QORBody* const plate =
      TestLaminate::Join(&run.factory, {Shapes::Sheet(&run.factory, {0, 0, 0}, {60, 0, 0}, {0, 20, 0}),
                                        Shapes::Sheet(&run.factory, {0, 20, 0}, {60, 0, 0}, {0, 20, 0})});
  const std::unique_ptr<QORTopTransitionZoneOpe> zones(QORCreateTopTransitionZoneOpe(&run.factory, run.data, plate));
  // Both halves have a piece of the end at x = 0, so both edges go into one group. Two groups
  // would ask for two zones.
  QORListPtrQOREdge edges = One(Shapes::EdgeAt(plate, {0, 10, 0}));
  edges.Append(Shapes::EdgeAt(plate, {0, 30, 0}));
  zones->Append(plate->GetFaces(), edges, 20, QORMLVerticalZone);
  zones->GetPersistentExtension().SetDebugOutput(true);
  zones->Run();
  QORListPtrQORMultiLayerTransitionZone found;
  zones->GetTransitionZones(found);
  ASSERT_EQ(found.Size(), 1);
  int limits = 0, inside = 0, additional = 0;
  // The border at x = 20 runs from y = 0 to y = 40 and crosses three edges: the two long sides and
  // the cut at y = 20. No vertex of the plate lies within 20 of the end except on the end itself.
  QORMultiLayerTransitionZone::GetNbPoints(found, limits, inside, &additional);
  EXPECT_EQ(limits, 3);
  EXPECT_EQ(inside + additional, 0);
  // The point is looked up by the edge it lies on, not by its rank, as the order of the limit
  // points is not fixed here. It belongs to the faces on both sides of the cut, hence two UV
  // faces.
  QORTrZoneLimitPoint* const between =
      found[1]->GetTrZoneLimitPoint(found[1]->FindLimitPointOnEdge(Shapes::EdgeAt(plate, {30, 20, 0})));
  ASSERT_TRUE(between);
  QORMathPoint place;
  between->GetPoint(place);
  EXPECT_NEAR(place.DistanceTo({20, 20, 0}), 0, 1e-4);
  EXPECT_EQ(between->GetUVFaces().Size(), 2);
  // Its border and its status are known without any switch.
  EXPECT_EQ(found[1]->GetStatus(), 1);
  QORListPtrQORBody borders;
  found[1]->GetParallelWires(borders);
  ASSERT_EQ(borders.Size(), 1);
  EXPECT_NEAR(Measures::Length(borders[1]), 40, 1e-3);
  // These bodies are left in the factory because debug output was switched on before Run.
  for (const char* name : {"Assembled Input Body", "TrZone#1_LimitPoints", "MovingWire_TrZone", "SupportShell_TrZone",
                           "ParallelWire_TrZone", "SmoothArea_TrZone"})
    EXPECT_TRUE(ShownIn(run.factory)[name]) << name;

  // This comes last, since the checks above count on three points, and the pointer is not used
  // after it.
  found[1]->RemoveLimitPoints({between});
  EXPECT_EQ(found[1]->GetNbLimitPoints(), 2);
}

// The end of the layer has a corner, which lies opposite the middle of the far edge. Both rounds of the other skin
// bend too tightly for the zone.
TEST(TransitionZone, ShowsAllItsPoints) {
  OneRun run;
  // The left side has a vertex at (0, 50) though it runs straight on there. The strip is 10 wide
  // and the zone 20 long, so the zone covers it whole and no border crosses it.
  QORBody* const strip = Shapes::FlatFace(&run.factory, {{0, 0, 0}, {10, 0, 0}, {10, 100, 0}, {0, 100, 0}, {0, 50, 0}});
  QORBody* const bent = Shapes::BentSheet(&run.factory);
  // The operator is gone when this returns. What it showed stays in the factory, which is where
  // the counts are taken from, so the strip is looked at before the second call shows bodies under
  // such names again.
  const auto show = [&](QORBody* skin, QORFace* face, const QORListPtrQOREdge& edges, double length) {
    const std::unique_ptr<QORTopTransitionZoneOpe> zones(QORCreateTopTransitionZoneOpe(&run.factory, run.data, skin));
    zones->Append(One(face), edges, length, QORMLVerticalZone);
    zones->GetPersistentExtension().SetDebugOutput(true);
    zones->Run();
  };
  QORListPtrQOREdge end = One(Shapes::EdgeAt(strip, {0, 25, 0}));
  end.Append(Shapes::EdgeAt(strip, {0, 75, 0}));
  show(strip, strip->GetFaces()[1], end, 20);
  EXPECT_EQ(CountShown(run.factory, "TrZone#1_InsideVertices", 0), 2);
  EXPECT_EQ(CountShown(run.factory, "TrZone#1_ProjectedVertices", 0), 2);
  // The vertex at (0, 50) has no partner on the far edge, so the zone adds the point straight
  // across from it at (10, 50).
  EXPECT_NEAR(Measures::Distance(ShownIn(run.factory)["TrZone#1_AdditionalPoints"], {10, 50, 0}), 0, 1e-6);
  show(bent, Shapes::FaceAt(bent, {15, 10, 0}), One(Shapes::EdgeAt(bent, {0, 10, 0})), 40);
  EXPECT_EQ(CountShown(run.factory, "Concept Fillet Body (For Debug)", 2), 2);
}

// The layer ends at the upper side of a square. A second one touches it in the corner beside that end only, and a long
// way round leads there over an L below both: the layer runs down on the first square alone.
TEST(TransitionZone, DoesNotReachThroughACorner) {
  OneRun run;
  // The squares share the point (10, 10) and no edge. The L joins the first square along y = 0 and
  // the second along x = 20 from y = 10 up, and it has a vertex at (20, 10) so that this joint is
  // an edge of its own.
  QORBody* const skin = TestLaminate::Join(
      &run.factory,
      {Shapes::Sheet(&run.factory, {0, 0, 0}, {10, 0, 0}, {0, 10, 0}),
       Shapes::Sheet(&run.factory, {10, 10, 0}, {10, 0, 0}, {0, 10, 0}),
       Shapes::FlatFace(
           &run.factory,
           {{0, -10, 0}, {30, -10, 0}, {30, 20, 0}, {20, 20, 0}, {20, 10, 0}, {20, 0, 0}, {10, 0, 0}, {0, 0, 0}})});
  const std::unique_ptr<QORTopTransitionZoneOpe> zones(QORCreateTopTransitionZoneOpe(&run.factory, run.data, skin));
  zones->Append(One(Shapes::FaceAt(skin, {5, 5, 0})), One(Shapes::EdgeAt(skin, {5, 10, 0})), 6, QORMLVerticalZone);
  zones->Run();
  QORListPtrQORMultiLayerTransitionZone found;
  zones->GetTransitionZones(found);
  ASSERT_EQ(found.Size(), 1);
  // A zone of 6 down from y = 10 ends at y = 4, with one limit point on either side of the first
  // square. Had it spread through the corner, the second square would bring further points.
  EXPECT_EQ(found[1]->GetNbLimitPoints(), 2);
  for (int i = 1; i <= found[1]->GetNbLimitPoints(); i++) {
    QORMathPoint place;
    found[1]->GetLimitPoint(i)->GetPoint(place);
    EXPECT_NEAR(place[1], 4, 1e-4);
  }
}

// The first zones may end without the arcs round the ends of the step. Where only arcs by themselves are to go, these
// stay.
TEST(TransitionZone, LeavesOutRoundEndsOfTheFirstLevelsWhenAsked) {
  // The empty name is the run without any switch. The second variable is set to 1 and keeps the
  // arcs, the third is set to 0 and drops them.
  for (const char* variable : {"", "QORTransitionZone_MainSphericalImpact", "QORTransitionZone_SphericalImpact"}) {
    SCOPED_TRACE(variable);
    const bool isRound = std::strcmp(variable, "QORTransitionZone_SphericalImpact") != 0;
    OneRun run;
    QORSoftwareConfiguration configuration(18006);
    QORBody* const plate =
        Shapes::FlatFace(&run.factory, {{0, 0, 0}, {100, 0, 0}, {100, 100, 0}, {0, 100, 0}, {0, 70, 0}, {0, 30, 0}});
    const std::unique_ptr<QORTopTransitionZoneOpe> zones(
        QORCreateTopTransitionZoneOpe(&run.factory, QORTopData(&configuration), plate));
    zones->Append(One(plate->GetFaces()[1]), One(Shapes::EdgeAt(plate, {0, 50, 0})), 20, QORMLVerticalZone);
    // setenv refuses an empty name, so the first case has to go past it.
    if (*variable) setenv(variable, isRound ? "1" : "0", 1);
    zones->Run();
    if (*variable) unsetenv(variable);
    QORListPtrQORMultiLayerTransitionZone found;
    zones->GetTransitionZones(found);
    ASSERT_EQ(found.Size(), 1);
    ASSERT_EQ(found[1]->GetParallelWireBodies().Size(), 1);
    // With both quarter circles of radius 20 the border measures 40 + 62.8, without them only the
    // 40 of the end.
    EXPECT_NEAR(Measures::Length(found[1]->GetParallelWireBodies()[1]), 40 + (isRound ? M_PI * 20 : 0), 1e-3);
  }
}
