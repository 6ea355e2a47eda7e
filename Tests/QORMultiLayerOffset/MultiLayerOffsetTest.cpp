/*
 * Tries the multi-layer offset operator, which makes one body per layer from a skin and the stacks
 * laid on its faces. A test lays stacks on a simple skin, runs the operator and fetches single
 * layers, whose areas, distances and journals are compared with values worked out by hand. The
 * steps of a stack add up to a layer's height, and where stacks differ in height a layer runs down
 * over a zone, 20 long unless a test has it otherwise. A refusal is either one error for the whole
 * run or an error of a single layer. Environment variables and levels are put back straight after
 * the run they are meant for.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

#include "Base/Trace.h"
#include "Laminates.h"
#include "Maths/Boxes.h"
#include "Meshes/SkinMesh.h"
#include "MultiLayer/ProjectPilot.h"
#include "Operators/Domains.h"
#include "Operators/GeneralFuse.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OlderRecord.h"
#include "Support/OneRun.h"
#include "Support/Replay.h"
#include "Support/Warnings.h"

namespace {

/// A floor 40 long and a wall 30 high behind it, 20 wide.
QORBody* BentSkin(QORGeoFactory* factory, double degrees = 90) {
  // The angle lies between the floor, which runs along x, and the wall. At 90 degrees the wall is
  // upright, below that it leans over the floor, at 180 it would carry on flat, and beyond that it
  // falls away below.
  const double angle = degrees * M_PI / 180;
  return TestLaminate::Join(
      factory, {Shapes::Sheet(factory, {0, 0, 0}, {40, 0, 0}, {0, 20, 0}),
                Shapes::Sheet(factory, {0, 0, 0}, {0, 20, 0}, {30 * std::cos(angle), 0, 30 * std::sin(angle)})});
}

/// Two sheets 50 x 60 side by side.
QORBody* TwoSheets(QORGeoFactory* factory) {
  return TestLaminate::Join(factory, {Shapes::Sheet(factory, {0, 0, 0}, {50, 0, 0}, {0, 60, 0}),
                                      Shapes::Sheet(factory, {50, 0, 0}, {50, 0, 0}, {0, 60, 0})});
}

void ExpectKey(const char* key, TestLaminate& laminate, QORGeoFactory& factory) {
  // An operator of its own for each call, so that no input of an earlier refusal is left in it.
  // The context hands back the error that the run raises, or null when there is none.
  const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&factory, QORTopData(), laminate.skin));
  const std::unique_ptr<QORError> error(VUXTkCompatCtx::Run([&] { offset->Run(); }));
  ASSERT_TRUE(error);
  EXPECT_STREQ(error->GetKey(), key);
}

/// Those that the one message of a refusal shows.
QORListPtrQORFace FacesNamedBy(QORError* refusal) {
  // A null or another kind of error ends up as an empty list, just as several messages or several
  // places do. A caller that checks the number of faces therefore also checks that there was one
  // message with one place.
  auto* const error = dynamic_cast<QORTopOpInError*>(refusal);
  QORListPtrQORVUXDiagnosis messages;
  if (error) error->GetDiagnosisList(messages);
  QORListPtrQORBody places, around;
  for (QORVUXDiagnosis* message : messages) message->GetLocation(places, around), message->Release();
  return messages.Size() == 1 && places.Size() == 1 ? places[1]->GetFaces() : QORListPtrQORFace();
}

}  // namespace

TEST(MultiLayerOffset, MovesALayerByWhatLiesBeneathIt) {
  struct Case {
    const char* name;
    std::function<QORBody*(QORGeoFactory*)> make;
    double offset, area;
    int faces;
  };
  // Inside a bend both sheets lose the offset at the mitre, 40 - 1 = 39 and 30 - 1 = 29; outside
  // they gain it. Round the cylinder the radius grows from 20 to 21, and a quarter turn of it is π
  // / 2 · 21 long.
  const Case cases[] = {
      {"plate", [](auto* factory) { return Shapes::Rectangle(factory, 100, 60); }, 2, 6000, 1},
      {"inside a bend", [](auto* factory) { return BentSkin(factory); }, 1, 20 * (39 + 29), 2},
      {"outside a bend", [](auto* factory) { return BentSkin(factory); }, -1, 20 * (41 + 31), 2},
      {"round a cylinder",
       [](auto* factory) {
         return Shapes::TurnedSheet(factory, {{20, 0, 0}, {20, 0, 50}}, QORMathDirection(0, 0, 1), M_PI / 2);
       },
       1, M_PI / 2 * 21 * 50, 1},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.name);
    OneRun run;
    TestLaminate laminate(test.make(&run.factory));
    laminate.Lay({1, 2}, {0, test.offset});
    const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&run.factory, run.data, laminate.skin));
    offset->Run();
    const MadeLayer base(*offset, 1), layer(*offset, 2);
    ASSERT_TRUE(base.body && layer.body);
    EXPECT_FALSE(base.warning || layer.warning);
    // With an offset of 0 the layer keeps the very face of the skin, not a copy.
    EXPECT_EQ(base.body->GetFaces()[1], laminate.skin->GetFaces()[1]);
    EXPECT_NEAR(Measures::Area(layer.body), test.area, 1e-3);
    EXPECT_NEAR(Measures::Distance(layer.body, laminate.skin), std::abs(test.offset), 1e-6);
    EXPECT_EQ(layer.body->GetNbDomains(), 1);
    EXPECT_EQ(layer.body->GetFaces().Size(), test.faces);
    EXPECT_TRUE(JournalIsComplete({laminate.skin}, layer.body, layer.journal.get()));
  }
}

// The first layer is the skin itself, which may go with the factory that it lies in.
TEST(MultiLayerOffset, LayersOutliveTheFactoryOfTheirSkin) {
  OneRun run;
  auto other = std::make_unique<QORGeoFactory>();
  TestLaminate laminate(BentSkin(other.get()));
  laminate.Lay({1, 2}, {0, 1});
  const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&run.factory, run.data, laminate.skin));
  offset->Run();
  const MadeLayer base(*offset, 1), layer(*offset, 2);
  ASSERT_TRUE(base.body && layer.body);
  // Both journals are checked before the other factory goes, because the check reads the skin that
  // lies in it.
  EXPECT_TRUE(JournalIsComplete({laminate.skin}, base.body, base.journal.get()));
  EXPECT_TRUE(JournalIsComplete({laminate.skin}, layer.body, layer.journal.get()));
  other.reset();
  EXPECT_EQ(layer.body->GetFactory(), &run.factory);
  // The first layer is measured after its skin is gone: 20 · (40 + 30) shows that it no longer
  // leans on the other factory.
  EXPECT_NEAR(Measures::Area(base.body), 20 * (40 + 30), 1e-3);
  EXPECT_NEAR(Measures::Area(layer.body), 20 * (39 + 29), 1e-3);
}

TEST(MultiLayerOffset, RefusesALayerThatRunsThroughAnother) {
  // A floor, and a roof that rises from 4 to 8 over it. Layers 3 high on both meet in the middle. That no ply lies
  // between the two on a third sheet, far off, excuses nothing here.
  OneRun run;
  TestLaminate laminate(
      TestLaminate::Join(&run.factory, {Shapes::Sheet(&run.factory, {0, 0, 0}, {40, 0, 0}, {0, 20, 0}),
                                        Shapes::Sheet(&run.factory, {0, 0, 4}, {0, 20, 0}, {40, 0, 4}),
                                        Shapes::Sheet(&run.factory, {100, 0, 0}, {40, 0, 0}, {0, 20, 0})}));
  // The roof's sides are given in the opposite turn to the floor's, so its normal points down. Its
  // layer 3 thus runs from about 1 to about 5 high and passes through layer 2, which lies 3 above
  // the floor.
  QORFace *const floor = Shapes::FaceAt(laminate.skin, {20, 10, 0}), *const roof =
                                                                         Shapes::FaceAt(laminate.skin, {20, 10, 6});
  laminate.Lay({1, 2}, {0, 3}, floor), laminate.Lay({4, 3}, {0, 3}, roof);
  laminate.Lay({1, 2, 3}, {0, 3, 0}, Shapes::FaceAt(laminate.skin, {120, 10, 0}));
  const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&run.factory, run.data, laminate.skin));
  offset->Run();
  // Of the two that cross, the one later in the order is refused and the earlier one is kept.
  const MadeLayer second(*offset, 2), third(*offset, 3);
  EXPECT_TRUE(second.body);
  EXPECT_FALSE(third.body);
  ASSERT_TRUE(third.error);
  EXPECT_STREQ(third.error->GetKey(), "TopOpInMultiLayerOffsetCrossing");
  EXPECT_EQ(FacesNamedBy(third.error.get()).Size(), 2);  // both
}

TEST(MultiLayerOffset, LeavesLayersOnTheSkinWhenNoWayOfMovingThemIsKnown) {
  OneRun run;
  TestLaminate plate(Shapes::Rectangle(&run.factory, 100, 60));
  plate.Lay({1, 2}, {0, 2});
  const auto offset = plate.On(QORCreateMultiLayerOffsetOpe(&run.factory, run.data, plate.skin));
  // The map sorts these keys by address, so either may come first. The operator is the same for
  // both, and each run has to replace the layers of the one before.
  for (const auto& [way, height] : std::map<const char*, double>{{"1", 2}, {"2", 0}}) {
    setenv("MLO_EDGEINPUT", way, 1);
    offset->Run();
    unsetenv("MLO_EDGEINPUT");
    QORMathBox box;
    // The body may be used after this temporary is gone, since the temporary does not own it.
    MadeLayer(*offset, 2).body->GetBox(box);
    EXPECT_NEAR(box.GetHigh()[2], height, 1e-6) << way;
  }
}

TEST(MultiLayerOffset, MovesOneFaceAloneWhenAsked) {
  OneRun run;
  TestLaminate laminate(TwoSheets(&run.factory));
  laminate.Lay({1, 2}, {0, 2});
  const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&run.factory, run.data, laminate.skin));
  QORFace* const face = Shapes::FaceAt(laminate.skin, {25, 30, 0});
  // The face is chosen by its persistent tag, written as a decimal number. The neighbour has the
  // same stack and would otherwise give the layer a second face.
  setenv("MLO_FACETAGONLY", std::to_string(face->GetPersistentTag()).c_str(), 1);
  offset->Run();
  unsetenv("MLO_FACETAGONLY");
  QORBody* const layer = MadeLayer(*offset, 2).body;
  ASSERT_TRUE(layer);
  EXPECT_EQ(layer->GetFaces().Size(), 1);
  EXPECT_TRUE(Shapes::FaceAt(layer, {25, 30, 2}));
}

TEST(MultiLayerOffset, RunsDownBesideAPlyThatEnds) {
  OneRun run;
  TestLaminate laminate(TwoSheets(&run.factory));
  // Layer 2 ends at x = 50. Above it layer 3 lies 0.5 + 0.5 = 1 high, beside it only 0.5, and it
  // comes down between x = 50 and 70.
  laminate.Lay({1, 2, 3}, {0, 0.5, 0.5}, Shapes::FaceAt(laminate.skin, {25, 30, 0}));
  laminate.Lay({1, 3}, {0, 0.5}, Shapes::FaceAt(laminate.skin, {75, 30, 0}));
  const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&run.factory, run.data, laminate.skin));
  // The results read below come from these replays, as there is no other run.
  for (const double size : {2., 1.}) EXPECT_TRUE(ReplaysAlike(*offset, size)) << size;
  const MadeLayer second(*offset, 2), third(*offset, 3);
  ASSERT_TRUE(second.body && third.body);
  EXPECT_NEAR(Measures::Area(second.body), 3000, 1e-3);
  EXPECT_FALSE(second.warning || third.warning);
  EXPECT_EQ(third.body->GetNbDomains(), 1);
  // A smooth drop 3s² - 2s³ by h over a length L is longer than a flat line by about 0.6 · h² / L.
  // Here that is 0.6 · 0.25 / 20 = 0.0075, which over a width of 60 adds 0.45 to the 6000.
  EXPECT_NEAR(Measures::Area(third.body), 6000.45, 0.01);  // of a smooth ramp, half high and 20 long
  for (const QORMathPoint& place : {QORMathPoint(10, 30, 1), {50, 30, 1}, {60, 30, 0.75}, {70, 30, 0.5}, {90, 30, 0.5}})
    EXPECT_NEAR(Measures::Distance(third.body, place), 0, 1e-4) << place[0];
  EXPECT_TRUE(JournalIsComplete({laminate.skin}, third.body, third.journal.get()));
  EXPECT_TRUE(JournalIsComplete({laminate.skin}, second.body, second.journal.get()));
}

// It never rises above both stacks, whatever plies they consist of.
TEST(MultiLayerOffset, RunsDownByWhatStacksDifferIn) {
  struct Case {
    const char* name;
    std::vector<int> left, right;
    std::vector<double> leftOffsets, rightOffsets;
    double high, low;  // of layer 4
  };
  // What counts is the sum of the steps under layer 4: 0 + 2 + 0.5 = 2.5 against 2 in the first
  // case. In the second one different plies end at the border, but both sums are 2, so the layer
  // stays flat.
  const Case cases[] = {
      {"a thin ply ends on a thick one", {1, 2, 4}, {1, 4}, {0, 2, 0.5}, {0, 2}, 2.5, 2},
      {"plies meet end to end", {1, 2, 4}, {1, 3, 4}, {0, 1, 1}, {0, 1, 1}, 2, 2},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.name);
    OneRun run;
    TestLaminate laminate(TwoSheets(&run.factory));
    laminate.Lay(test.left, test.leftOffsets, Shapes::FaceAt(laminate.skin, {25, 30, 0}));
    laminate.Lay(test.right, test.rightOffsets, Shapes::FaceAt(laminate.skin, {75, 30, 0}));
    const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&run.factory, run.data, laminate.skin));
    offset->Run();
    const MadeLayer top(*offset, 4);
    ASSERT_TRUE(top.body);
    const double middle = (test.high + test.low) / 2;
    for (const QORMathPoint& place : {QORMathPoint(25, 30, test.high),
                                      {50, 30, test.high},
                                      {60, 30, middle},
                                      {70, 30, test.low},
                                      {90, 30, test.low}})
      EXPECT_NEAR(Measures::Distance(top.body, place), 0, 1e-4) << place[0];
  }
}

TEST(MultiLayerOffset, RunsDownFromAThickCoreOnALargePlate) {
  OneRun run;  // it was refused: the zone is 50 times as long as wide
  TestLaminate laminate(
      TestLaminate::Join(&run.factory, {Shapes::Sheet(&run.factory, {0, 0, 0}, {1000, 0, 0}, {0, 1000, 0}),
                                        Shapes::Sheet(&run.factory, {1000, 0, 0}, {1000, 0, 0}, {0, 1000, 0})}));
  laminate.Lay({1, 2, 3}, {0, 15, 1}, Shapes::FaceAt(laminate.skin, {500, 500, 0}));
  laminate.Lay({1, 3}, {0, 1}, Shapes::FaceAt(laminate.skin, {1500, 500, 0}));
  const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&run.factory, run.data, laminate.skin));
  offset->Run();
  const MadeLayer top(*offset, 3);
  ASSERT_TRUE(top.body);
  // The drop of 15 follows 3s² - 2s³: a quarter of the way down the zone, at x = 1005, 0.84375 of
  // it is left, so the height is 1 + 12.65625. Half-way it is 1 + 7.5. Places near both ends of
  // the border show that the zone reaches all along it.
  for (const double y : {0.1, 500., 999.9})
    for (const auto& [x, height] : std::map<double, double>{{1000, 16}, {1005, 13.65625}, {1010, 8.5}, {1020, 1}})
      EXPECT_NEAR(Measures::Distance(top.body, {x, y, height}), 0, 2e-3) << x << " " << y;
}

// Their zones run slantwise over the parameters of the plate, 50 and more times as long as wide: they were refused.
TEST(MultiLayerOffset, RunsDownBesideSlantedAndRoundEnds) {
  OneRun run;
  QORBody* const plate = Shapes::Rectangle(&run.factory, 1000, 1000);
  // The zone's middle lies 10 beyond the end of the ply. From the diagonal that is 10 / √2 = 7.071
  // in both x and y, on the side away from onPly. The height there is half-way between 4 and 1.
  const struct {
    const char* name;
    QORBody* end;
    QORMathPoint onPly, middle;  // of the zone
  } cases[] = {
      {"a diagonal",
       Shapes::Polyline(&run.factory, {{0, 0, 0}, {1000, 1000, 0}}),
       {250, 750, 0},
       {507.071, 492.929, 0}},
      {"a circle", Shapes::Circle(&run.factory, 200, {500, 500, 0}), {500, 500, 0}, {626, 668, 0}},  // 210 = 126, 168
  };
  for (const auto& [name, end, onPly, middle] : cases) {
    SCOPED_TRACE(name);
    // The curve cuts the plate into faces that still share an edge. One of them carries the ply,
    // and all others get the lower stack.
    TestLaminate laminate(run.Result(QORCreateTopDisconnect(&run.factory, run.data, plate, end)));
    QORFace* const ply = Shapes::FaceAt(laminate.skin, onPly);
    for (QORFace* face : laminate.skin->GetFaces())
      face == ply ? laminate.Lay({1, 2, 3}, {0, 3, 1}, face) : laminate.Lay({1, 3}, {0, 1}, face);
    const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&run.factory, run.data, laminate.skin));
    offset->Run();
    const MadeLayer top(*offset, 3);
    ASSERT_TRUE(top.body);
    EXPECT_NEAR(Measures::Distance(top.body, {onPly[0], onPly[1], 4}), 0, 1e-4);
    EXPECT_NEAR(Measures::Distance(top.body, {middle[0], middle[1], 2.5}), 0, 0.05);
    EXPECT_TRUE(JournalIsComplete({laminate.skin}, top.body, top.journal.get()));
  }
}

// The lower layer runs down by 4, the upper one by 1.2 only: over a zone of its own it would run into the lower one.
TEST(MultiLayerOffset, LayersStayApartWhereZonesAreAsLongAsStepsAreHigh) {
  OneRun run;
  TestLaminate laminate(TwoSheets(&run.factory));
  // By the sums of the steps layer 3 falls from 5 to 1 and layer 4 from 5.2 to 4. At 15 degrees
  // the lower one needs 4 / tan 15° = 14.9, the upper one alone just 1.2 / tan 15° = 4.5. At that
  // place the upper one would already be down at 4 while the lower one is still about 4.1 high.
  laminate.Lay({1, 2, 3, 4}, {0, 4, 1, 0.2}, Shapes::FaceAt(laminate.skin, {25, 30, 0}));
  laminate.Lay({1, 3, 4}, {0, 1, 3}, Shapes::FaceAt(laminate.skin, {75, 30, 0}));
  const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&run.factory, run.data, laminate.skin));
  SetMLOProjectLevel(QORMLOProjectPilot::TRZONE_ADAPTIVESIZE, 1);
  offset->Run();
  SetMLOProjectToDefaultLevel(QORMLOProjectPilot::TRZONE_ADAPTIVESIZE);
  const MadeLayer lower(*offset, 3), upper(*offset, 4);
  ASSERT_TRUE(lower.body && upper.body);
  // Half of the drop of 4 gives half of the common zone, about 7.46. There both layers are
  // half-way down: (5 + 1) / 2 = 3 and (5.2 + 4) / 2 = 4.6.
  const double middle = 50 + 2 / std::tan(M_PI / 12);  // of the zone, which rises by 15 degrees
  EXPECT_NEAR(Measures::Distance(lower.body, {middle, 30, 3}), 0, 1e-3);
  EXPECT_NEAR(Measures::Distance(upper.body, {middle, 30, 4.6}), 0, 1e-3);
}

TEST(MultiLayerOffset, LaysThinPliesOnLargeBentSkins) {
  OneRun run;  // a panel for which coarse triangles lie farther off than a ply is thick
  TestLaminate laminate(
      Shapes::SplineStrip(&run.factory, {{-1000, 0, 0}, {0, 0, 200}, {1000, 0, 0}}, QORMathVector(0, 1000, 0)));
  // The thickness is told apart from the offset and has to be set along with it, or it would stay
  // at 0.5.
  laminate.thickness = 0.125;
  laminate.Lay({1, 2}, {0, 0.125});
  const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&run.factory, run.data, laminate.skin));
  offset->Run();
  const MadeLayer ply(*offset, 2);
  ASSERT_TRUE(ply.body);
  // The middle point given above is a pole that the curve does not reach: at x = 0 the skin is (0
  // + 2 · 200 + 0) / 4 = 100 high.
  EXPECT_NEAR(Measures::Distance(ply.body, {0, 500, 100}), 0.125, 1e-4);
}

// Once layers had no connections.
TEST(MultiLayerOffset, OlderRecordsAreRead) {
  OneRun run;
  TestLaminate laminate(Shapes::Rectangle(&run.factory, 100, 60));
  // Made before the stack is laid, so this operator knows no layers itself. What the second one
  // lays can come only from the record written below.
  const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&run.factory, run.data, laminate.skin));
  laminate.Lay({1, 2}, {0, 2});
  // The record ends after the layers, where newer ones go on with the connections. The reader must
  // take the version as a sign not to look for them.
  const OlderRecord again(*offset, "", 2, [&](QORVUXStream& ioStream) {
    ioStream.WriteShort(3, "iVersion");
    ioStream.WriteLong(1, "FaceLayeringInfoNb"), laminate.faces[0].Stream(ioStream);
    ioStream.WriteLong(2, "LayerInfoNb");
    for (int id : {1, 2}) QORMLOLayerInfoForMLR(id, "any", 0.5, 0, 0).Stream(ioStream);
  });
  again.GetOperation().Run();
  const MadeLayer second(dynamic_cast<QORMultiLayerOffsetOpe&>(again.GetOperation()), 2);
  EXPECT_NEAR(Measures::Distance(second.body, {50, 30, 2}), 0, 1e-6);
}

TEST(MultiLayerOffset, RunsDownAllRoundAPatch) {
  OneRun run;  // the patch lies on the middle one of 5 x 5 sheets; its zone of 20 reaches over those beside it
  // The sheets beside the patch are 22 - 10 = 12 wide, less than the zone, so the ramp has to go
  // on smoothly over the next border.
  const double borders[] = {-50, -22, -10, 10, 22, 50};
  std::vector<QORBody*> sheets;
  for (int i = 0; i < 5; i++)
    for (int j = 0; j < 5; j++)
      sheets.push_back(Shapes::Sheet(&run.factory, {borders[i], borders[j], 0}, {borders[i + 1] - borders[i], 0, 0},
                                     {0, borders[j + 1] - borders[j], 0}));
  TestLaminate laminate(TestLaminate::Join(&run.factory, sheets));
  laminate.Lay({1, 2, 3}, {0, 0.5, 0.5}, Shapes::FaceAt(laminate.skin, {0, 0, 0}));
  // This gives the patch's face a second record as well. The first one counts, as the height of 1
  // in its middle shows.
  laminate.Lay({1, 3}, {0, 0.5});
  const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&run.factory, run.data, laminate.skin));
  offset->Run();
  const MadeLayer top(*offset, 3);
  ASSERT_TRUE(top.body);
  EXPECT_FALSE(top.warning);
  // At 12 from the patch 0.4² · 2.2 of it is left. Round its corners the zone ends on arcs: 12² + 16² = 20².
  const QORMathPoint places[] = {{0, 0, 1},    {22, 0, 0.676}, {0, -22, 0.676}, {-30, 0, 0.5},
                                 {0, 35, 0.5}, {22, 26, 0.5},  {-25, -25, 0.5}};
  for (const QORMathPoint& place : places)
    EXPECT_NEAR(Measures::Distance(top.body, place), 0, 1e-3) << place[0] << " " << place[1];
  EXPECT_TRUE(JournalIsComplete({laminate.skin}, top.body, top.journal.get()));
}

TEST(MultiLayerOffset, EndsLayersWhereStacksMeetAtABend) {
  for (double degrees : {90., 45., 135.})
    for (double side : {1., -1.}) {
      SCOPED_TRACE(degrees * side);
      OneRun run;
      TestLaminate laminate(BentSkin(&run.factory, degrees));
      // Layers 1 and 5 run over both sheets, 2 and 4 end at the bend on the floor and 3 ends there
      // on the wall. Layer 5 comes 1.5 high from the floor and 1 high from the wall. A side of -1
      // lays everything on the other side of the skin.
      laminate.Lay({1, 2, 4, 5}, {0, side * 0.5, side * 0.5, side * 0.5}, Shapes::FaceAt(laminate.skin, {20, 10, 0}));
      const double angle = degrees * M_PI / 180;
      laminate.Lay({1, 3, 5}, {0, side * 0.5, side * 0.5},
                   Shapes::FaceAt(laminate.skin, {15 * std::cos(angle), 10, 15 * std::sin(angle)}));
      const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&run.factory, run.data, laminate.skin));
      offset->Run();
      std::vector<std::unique_ptr<QORSkinMesh>> meshes;
      // The meshes of all layers are kept, so that each pair can be compared afterwards, not just
      // neighbours in a stack.
      for (int id = 1; id <= 5; id++) {
        const MadeLayer layer(*offset, id);
        ASSERT_TRUE(layer.body) << id;
        meshes.push_back(std::make_unique<QORSkinMesh>(layer.body, 0.01));
      }
      for (size_t i = 0; i < meshes.size(); i++)
        for (size_t k = i + 1; k < meshes.size(); k++)
          EXPECT_EQ(meshes[i]->Meet(*meshes[k], 1).crossings, 0) << i + 1 << " and " << k + 1;
    }
}

// The stack on the wall comes later: that on the floor ends at the wall itself, and only touches it however both lie.
TEST(MultiLayerOffset, EndsALayerAtAWallThatIsTurnedAnyhow) {
  for (const double turn : {0., 0.3, 1.1, 1.9, 2.3, 2.9})
    for (const double tilt : {0.37, 1.3}) {
      SCOPED_TRACE(testing::Message() << turn << " and " << tilt);
      OneRun run;
      // Turns a vector about z and then tilts it about x. Lengths and right angles stay, so the
      // skin has the same shape each time and only its position in space differs.
      const auto turned = [&](double x, double y, double z) {
        const double a = x * std::cos(turn) - y * std::sin(turn), b = x * std::sin(turn) + y * std::cos(turn);
        return QORMathVector(a, b * std::cos(tilt) - z * std::sin(tilt), b * std::sin(tilt) + z * std::cos(tilt));
      };
      const QORMathPoint corner(0, 0, 0);
      const QORMathVector along = turned(40, 0, 0), aside = turned(0, 20, 0), up = turned(0, 0, 30);
      TestLaminate laminate(TestLaminate::Join(&run.factory, {Shapes::Sheet(&run.factory, corner, along, aside),
                                                              Shapes::Sheet(&run.factory, corner, aside, up)}));
      // The places that pick the faces are turned like the sheets, or they would miss them.
      laminate.Lay({1, 2}, {0, 0.5}, Shapes::FaceAt(laminate.skin, corner + turned(20, 10, 0)));
      laminate.Lay({3, 4}, {0, 0.5}, Shapes::FaceAt(laminate.skin, corner + turned(0, 10, 15)));
      const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&run.factory, run.data, laminate.skin));
      offset->Run();
      for (const int id : {1, 2, 3, 4}) EXPECT_TRUE(MadeLayer(*offset, id).body) << id;
    }
}

TEST(MultiLayerOffset, PassesBetweenThePliesOfAThirdFaceAtDifferentHeights) {
  OneRun run;  // a post on a floor: round its edge layer 2 ends over the other wall, where layer 3 begins
  // The floor is a square of 40 without the corner from 0 to 20, where the post stands. Its walls
  // meet the floor at x = 20 and y = 20.
  const std::vector<QORMathPoint> floor{{0, 20, 0}, {20, 20, 0}, {20, 0, 0}, {40, 0, 0}, {40, 40, 0}, {0, 40, 0}};
  TestLaminate laminate(TestLaminate::Join(
      &run.factory,
      {Shapes::FlatFace(&run.factory, floor), Shapes::Sheet(&run.factory, {20, 0, 0}, {0, 20, 0}, {0, 0, 20}),
       Shapes::Sheet(&run.factory, {20, 20, 0}, {-20, 0, 0}, {0, 0, 20})}));
  // Three different stacks meet at the corner (20, 20, 0): layer 3 on the floor, layer 2 on one
  // wall, and neither of them on the other.
  laminate.Lay({1, 3}, {0, 0.5}, Shapes::FaceAt(laminate.skin, {30, 30, 0}));
  laminate.Lay({1, 2}, {0, 0.5}, Shapes::FaceAt(laminate.skin, {20, 10, 10}));
  laminate.Lay({1}, {0}, Shapes::FaceAt(laminate.skin, {10, 20, 10}));
  const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&run.factory, run.data, laminate.skin));
  offset->Run();
  const MadeLayer second(*offset, 2), third(*offset, 3);
  ASSERT_TRUE(second.body && third.body);
  EXPECT_EQ(QORSkinMesh(second.body, 0.01).Meet(QORSkinMesh(third.body, 0.01), 1).crossings, 0);
  // Having no crossings would also hold for layers that just touch, hence the gap is asked for as
  // well.
  EXPECT_GT(Measures::Distance(second.body, third.body), 0.05);
}

TEST(MultiLayerOffset, GivesTheSameOnThreadsAndInWorkers) {
  OneRun run;
  TestLaminate laminate(TwoSheets(&run.factory));
  // The left sheet gets layers 1 to 9 and the right one the odd ones. With steps of 0.2 the top
  // layer thus comes down from 8 · 0.2 = 1.6 to 4 · 0.2 = 0.8, and several zones lie above each
  // other.
  std::vector<int> all{1}, some{1};  // each second ply ends in the middle
  for (int id = 2; id <= 9; id++) all.push_back(id), id % 2 ? some.push_back(id) : void();
  std::vector<double> offsets(all.size(), 0.2);
  offsets[0] = 0;
  laminate.Lay(all, offsets, Shapes::FaceAt(laminate.skin, {25, 30, 0}));
  laminate.Lay(some, {offsets.begin(), offsets.begin() + long(some.size())},
               Shapes::FaceAt(laminate.skin, {75, 30, 0}));
  // Runs a new operator with the given setting and returns the vertices of all layers, one layer
  // after the other. Comparing two such lists by index also asks that both ways give the vertices
  // in the same order.
  const auto made = [&](const char* sideBySide) {
    setenv("TVD2_MLOUTPUT_MULTI_CORE", sideBySide, 1);
    const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&run.factory, run.data, laminate.skin));
    offset->Run();
    unsetenv("TVD2_MLOUTPUT_MULTI_CORE");
    std::vector<QORMathPoint> places;
    for (int id : all) {
      const MadeLayer layer(*offset, id);
      EXPECT_TRUE(layer.body) << id;
      // A fatal assertion cannot be used in a function that returns a value, so a lost layer is
      // noted and passed over.
      if (!layer.body) continue;
      EXPECT_TRUE(JournalIsComplete({laminate.skin}, layer.body, layer.journal.get())) << id;
      QORListPtrQORCell vertices;
      layer.body->GetCells(0, vertices);
      for (QORCell* vertex : vertices) vertex->CastToVertex()->GetMathPoint(places.emplace_back());
    }
    return places;
  };
  const std::vector<QORMathPoint> inTurn = made("0"), atOnce = made("1");
  // Has to hold before the loop, which uses one index for both lists.
  ASSERT_EQ(inTurn.size(), atOnce.size());
  for (size_t i = 0; i < inTurn.size(); i++) EXPECT_LT(inTurn[i].DistanceTo(atOnce[i]), 1e-12) << i;
}

TEST(MultiLayerOffset, RefusesRecordsThatDoNotFitTogether) {
  OneRun run;
  QORBody* const plate = Shapes::Rectangle(&run.factory, 100, 60);
  // Each case spoils one thing in a record that would otherwise do. The base counts from 1 within
  // the list of the face, so for two layers both 0 and 3 lie outside it.
  const struct {
    const char* name;
    std::vector<int> layers, ids;
    std::vector<double> offsets;
    int base;
  } cases[] = {
      {"a number twice", {1, 3, 3}, {1, 3}, {0, 1}, 1},
      {"a number below 1", {0, 1}, {1, 0}, {0, 1}, 1},
      {"too few offsets", {1, 2}, {1, 2}, {0}, 1},
      {"no such layer", {1}, {1, 2}, {0, 1}, 1},
      {"a base outside the list", {1, 2}, {1, 2}, {0, 1}, 3},
      {"a base before it", {1, 2}, {1, 2}, {0, 1}, 0},
      {"an offset that is no number", {1, 2}, {1, 2}, {0, std::nan("")}, 1},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.name);
    TestLaminate laminate(plate);
    // The order is given outright, because the helper would otherwise gather a proper one from the
    // stacks. The record is built by hand as well, since Lay always sets the base to 1.
    laminate.order = test.layers;
    laminate.faces.push_back({plate->GetFaces()[1], QORRawCollint(test.ids.data(), int(test.ids.size())),
                              QORRawColldouble(test.offsets.data(), int(test.offsets.size())), test.base, 0, 0});
    ExpectKey("TopOpInMultiLayerOffsetOpe_ERR_9196", laminate, run.factory);
  }
  TestLaminate laminate(plate);
  laminate.Lay({1, 2}, {0, 1});
  // The new plate has the same size and place, but the faces told before belong to the old one. It
  // is identity that counts, not shape.
  laminate.skin = Shapes::Rectangle(&run.factory, 100, 60);  // not the one whose faces were told
  ExpectKey("TopOpInMultiLayerOffsetOpe_ERR_9196", laminate, run.factory);
  // A circle is a mere curve without faces, and gets a key of its own.
  laminate.skin = Shapes::Circle(&run.factory, 5);
  ExpectKey("TopOpInMultiLayerOffsetNoSkin", laminate, run.factory);
  TestLaminate thick(plate);
  thick.Lay({1, 2}, {0, 1}), thick.thickness = std::nan("");
  ExpectKey("TopOpInMultiLayerOffsetOpe_ERR_9196", thick, run.factory);
}

TEST(MultiLayerOffset, TellsWhatItWasToldWithoutEffect) {
  OneRun run;
  QORBody* const plate = Shapes::Rectangle(&run.factory, 100, 60);
  struct Case {
    const char* name;
    std::vector<int> layers;
    std::vector<std::vector<int>> records;  // of the one face
    std::vector<QORMLOLayerConnection> connections;
    Warnings told;
  };
  // Such input is no error: the run goes through and leaves warnings, one for each layer without
  // faces. Two different stacks on one face give a warning, and layer 2 from the first of them is
  // still made. Telling the same stack twice is silent.
  const Case cases[] = {
      {"nothing at all", {}, {}, {}, {"TopOpInMultiLayerOffsetNoLayers"}},
      {"layers, but no faces", {1, 2}, {}, {}, {"TopOpInMultiLayerOffsetNoFaces", "TopOpInMultiLayerOffsetNoFaces"}},
      {"a layer too many", {1, 2, 3}, {{1, 2}}, {}, {"TopOpInMultiLayerOffsetNoFaces"}},
      {"a connection within a stack", {1, 2}, {{1, 2}}, {{2, 1}}, {"TopOpInMultiLayerTopoBuilderOpe_WNG_9221"}},
      {"one face in two ways", {1, 2, 3}, {{1, 2}, {1, 3}}, {}, {"TopOpInMultiLayerOffsetOpe_ERR_9196"}},
      {"the same face again", {1, 2}, {{1, 2}, {1, 2}}, {}, {}},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.name);
    TestLaminate laminate(plate);
    for (const std::vector<int>& layers : test.records) laminate.Lay(layers, {0, 1});
    // Set after the stacks are laid and before they are handed over, so that a layer can be told
    // that lies in none of them.
    laminate.order = test.layers, laminate.connections = test.connections;
    const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&run.factory, run.data, plate));
    EXPECT_EQ(offset->Run(), 0);
    EXPECT_EQ(WarningsOf(*offset), test.told);
    // In all cases that have a record the first one holds layer 2, so its body is there exactly
    // when there are records.
    EXPECT_EQ(MadeLayer(*offset, 2).body != nullptr, !test.records.empty());
  }
}

TEST(MultiLayerOffset, NamesTheFacesWhereALayerHasNoRoom) {
  OneRun run;
  TestLaminate laminate(Shapes::TurnedSheet(&run.factory, {{3, 0, 0}, {3, 0, 50}}, QORMathDirection(0, 0, 1), 2));
  // The steps add up to -1 and -5. On a radius of 3 the first leaves 2, but the second passes the
  // axis, so just this layer is refused.
  laminate.Lay({1, 2, 3}, {0, -1, -4});
  const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&run.factory, run.data, laminate.skin));
  offset->Run();
  EXPECT_TRUE(MadeLayer(*offset, 2).body);
  const MadeLayer inner(*offset, 3);
  EXPECT_FALSE(inner.body);
  const QORListPtrQORFace named = FacesNamedBy(inner.error.get());
  ASSERT_EQ(named.Size(), 1);
  EXPECT_EQ(named[1], laminate.skin->GetFaces()[1]);
  // The first fetch took the error over, and the object above still owns it.
  EXPECT_FALSE(MadeLayer(*offset, 3).error) << "it is given away once";
}

// The inner side of a sheet with a bend of radius 3: over 4 of plies the floor and the wall meet without it.
TEST(MultiLayerOffset, NamesTheFacesThatVanishInALayer) {
  OneRun run;
  QORBody* const sheet = Shapes::BentSheet(&run.factory);
  // The bend has its centre at x = 30, z = 5. Going 3 / √2 = 2.12 from there to the right and down
  // gives the point in the middle of its arc.
  const double diagonal = 3 * std::sqrt(0.5);
  const QORMathPoint onBend(30 + diagonal, 10, 5 - diagonal);
  QORListPtrQORCell inner;
  for (const QORMathPoint& place : {QORMathPoint(10, 10, 2), onBend, QORMathPoint(33, 10, 15)})
    inner.Append(Shapes::FaceAt(sheet, place));
  // Only the floor, bend and wall of the inner side become the skin. The faces on the other side
  // of the sheet are left behind.
  const std::unique_ptr<QORTopOperator> extract(QORCreateExtractCellsOpe(&run.factory, QORTopData(), sheet, inner));
  extract->Run();
  TestLaminate laminate(extract->GetResult());
  // Negative steps lead towards the centre of the bend. At 2 a radius of 1 is left, so layer 2
  // keeps three faces. At 4 the bend is gone, and the floor at height 2 + 4 = 6 meets the wall at
  // x = 33 - 4 = 29. The layer is still made, with a warning that names the bend.
  laminate.Lay({1, 2, 3}, {0, -2, -2});
  const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&run.factory, run.data, laminate.skin));
  offset->Run();
  const MadeLayer lower(*offset, 2), upper(*offset, 3);
  ASSERT_TRUE(lower.body && upper.body);
  EXPECT_FALSE(lower.warning);
  EXPECT_NEAR(Measures::Area(upper.body), 20 * (29 + 19), 1e-3);
  const QORListPtrQORFace vanished = FacesNamedBy(upper.warning.get());
  ASSERT_EQ(vanished.Size(), 1);
  EXPECT_EQ(vanished[1], Shapes::FaceAt(laminate.skin, onBend));
}

// Over a flange that is lower than the layer nothing is left of it: the floor would end where the skin goes on.
TEST(MultiLayerOffset, RefusesALayerThatWouldTear) {
  OneRun run;
  TestLaminate laminate(
      TestLaminate::Join(&run.factory, {Shapes::Sheet(&run.factory, {0, 0, 0}, {40, 0, 0}, {0, 20, 0}),
                                        Shapes::Sheet(&run.factory, {0, 0, 0}, {0, 20, 0}, {0, 0, 2})}));
  // Layer 2 lies 1.5 high, which shortens the floor to 38.5 and leaves 2 - 1.5 = 0.5 of the
  // flange. Layer 3 would lie 2.5 high, above the flange's upper end.
  laminate.Lay({1, 2, 3}, {0, 1.5, 1});
  const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&run.factory, run.data, laminate.skin));
  offset->Run();
  const MadeLayer lower(*offset, 2), upper(*offset, 3);
  ASSERT_TRUE(lower.body);
  EXPECT_NEAR(Measures::Area(lower.body), 20 * (38.5 + 0.5), 1e-3);
  EXPECT_FALSE(upper.body);
  ASSERT_TRUE(upper.error);
  EXPECT_STREQ(upper.error->GetKey(), "TopOpInMultiLayerOffsetTorn");
  EXPECT_EQ(FacesNamedBy(upper.error.get()).Size(), 2);
}

// A plate of which one half is bent down, the other one goes on flat. The end of the layer on the bend passes that of
// the plate beside it.
TEST(MultiLayerOffset, HasRoomOnABendBesideATab) {
  for (const double height : {1., -1.}) {
    SCOPED_TRACE(height);
    OneRun run;
    // The flat part measures 20 · 20 + 10 · 10 = 500. The bend starts along half of its side, from
    // y = 0 to 10, and turns down by 90 degrees with a radius of 5.
    TestLaminate laminate(TestLaminate::Join(
        &run.factory,
        {Shapes::FlatFace(&run.factory, {{-20, 0, 5}, {0, 0, 5}, {0, 10, 5}, {10, 10, 5}, {10, 20, 5}, {-20, 20, 5}}),
         Shapes::TurnedSheet(&run.factory, {{0, 0, 5}, {0, 10, 5}}, {0, 1, 0}, M_PI / 2)}));
    laminate.Lay({1, 2}, {0, height});
    const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&run.factory, run.data, laminate.skin));
    offset->Run();
    const MadeLayer layer(*offset, 2);
    ASSERT_TRUE(layer.body);
    // The flat part keeps its size, whereas the bend's radius becomes 6 or 4 according to the
    // side.
    EXPECT_NEAR(Measures::Area(layer.body), 500 + M_PI / 2 * (5 + height) * 10, 1e-3);
  }
}

// Its room is judged on meshes, whose sag must not count as a lack of it.
TEST(MultiLayerOffset, HasRoomForAThinPlyOnAThickCore) {
  for (const double side : {1., -1.}) {
    OneRun run;  // a cone with a side of 50, whose normal leans by 3 in 5
    TestLaminate laminate(Shapes::TurnedSheet(&run.factory, {{50, 0, 0}, {20, 0, 40}}, QORMathDirection(0, 0, 1), 2));
    // Both steps add up to 10 along the normal. The cone's side goes 30 inwards and 40 up, so the
    // radius changes by 10 · 40 / 50 = 8, from 35 in the middle to 43 or 27.
    laminate.Lay({1, 2, 3}, {0, side * 9.9, side * 0.1});
    const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&run.factory, run.data, laminate.skin));
    offset->Run();
    const MadeLayer top(*offset, 3);
    ASSERT_TRUE(top.body) << side;
    // The area of the cone is its angle of 2 times the middle radius times the length of 50, which
    // the offset leaves as it is.
    EXPECT_NEAR(Measures::Area(top.body), 2 * (35 + side * 8) * 50, 1e-3) << side;
  }
}

TEST(MultiLayerOffset, KeepsNoLayerWhenItIsInterrupted) {
  OneRun run;
  TestLaminate laminate(Shapes::Rectangle(&run.factory, 100, 60));
  laminate.Lay({1, 2, 3}, {0, 1, 1});
  const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&run.factory, run.data, laminate.skin));
  // The callback captures nothing, so its counter cannot be a plain local. It is set back in each
  // round, or the second one would not be interrupted.
  static int made;                  // layers
  for (const int round : {1, 2}) {  // then after a run that was whole
    made = 0;
    // Stops the run when this checkpoint comes by for the second time, with part of the work
    // already done.
    offset->EnableInterrupt([](int checkpoint, int) { return (unsigned char)(checkpoint == 13121506 && ++made == 2); });
    const std::unique_ptr<QORError> error(VUXTkCompatCtx::Run([&] { offset->Run(); }));
    ASSERT_TRUE(error);
    EXPECT_FALSE(offset->GetResult()) << round;
    // In the second round layers of the whole run before exist. They must be gone as well, so that
    // nobody takes them for results of the interrupted one.
    for (int id : {1, 2, 3}) EXPECT_EQ(MadeLayer(*offset, id).status, E_FAIL) << id;
    offset->EnableInterrupt(nullptr);
    offset->Run();
    EXPECT_TRUE(offset->GetResult());
    for (int id : {1, 2, 3}) EXPECT_TRUE(MadeLayer(*offset, id).body) << id;
  }
}

// Two plies 0.5 thick on both sides of a bend, one in the other: they meet in its mitre, at any angle. Above one more
// ply they lie 0.5 high.
TEST(MultiLayerOffset, JoinsConnectedLayersAtABend) {
  for (const double degrees : {60., 90., 120., 175.})
    for (const bool isRaised : {false, true}) {
      SCOPED_TRACE(testing::Message() << degrees << " degrees" << (isRaised ? ", raised" : ""));
      OneRun run;
      TestLaminate laminate(BentSkin(&run.factory, degrees));
      QORFace* const floor = Shapes::FaceAt(laminate.skin, {20, 10, 0});
      for (QORFace* face : laminate.skin->GetFaces()) {
        // Floor and wall have no layer of their own in common, just the connection told below.
        // When raised, layer 3 lies on the skin under both and lifts them by 0.5.
        const int own = face == floor ? 1 : 2;
        isRaised ? laminate.Lay({3, own}, {0, 0.5}, face) : laminate.Lay({own}, {0}, face);
      }
      laminate.connections = {{1, 2}};
      const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&run.factory, run.data, laminate.skin));
      offset->Run();
      const MadeLayer one(*offset, 1), other(*offset, 2);
      ASSERT_TRUE(one.body && other.body);
      // The mitre halves the angle between the sheets: at 90 degrees each layer gives up 0.5 / tan
      // 45° = 0.5, at 60 degrees 0.5 / tan 30° = 0.87. Without height nothing is lost.
      const double mitre = isRaised ? 0.5 / std::tan(degrees * M_PI / 360) : 0;
      EXPECT_NEAR(Measures::Area(one.body), 20 * (40 - mitre), 1e-3);
      EXPECT_NEAR(Measures::Area(other.body), 20 * (30 - mitre), 1e-3);
      EXPECT_NEAR(Measures::Distance(one.body, other.body), 0, 1e-6);
      QORVUXOutput told("", 3);  // their common border is no fault
      offset->DumpOutput(told);
      EXPECT_NE(std::strstr(told.Get(), "Intersections[ 0 ] Penetrations[ 0 ]"), nullptr) << told.Get();
    }
}

// One lies 0.5 high, the other one 1: they meet where both heights do, 5.8 or 5.7 from the edge.
TEST(MultiLayerOffset, JoinsConnectedLayersOfDifferentHeightsAtASlightBend) {
  for (const double degrees : {175., 185.}) {
    SCOPED_TRACE(degrees);
    OneRun run;
    TestLaminate laminate(BentSkin(&run.factory, degrees));
    QORFace* const floor = Shapes::FaceAt(laminate.skin, {20, 10, 0});
    for (QORFace* face : laminate.skin->GetFaces())
      face == floor ? laminate.Lay({3, 1}, {0, 0.5}, face) : laminate.Lay({3, 2}, {0, 1}, face);
    laminate.connections = {{1, 2}};
    const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&run.factory, run.data, laminate.skin));
    offset->Run();
    const MadeLayer low(*offset, 1), high(*offset, 2);
    ASSERT_TRUE(low.body && high.body);
    // The floor's layer is the plane z = 0.5, the wall's one is x · sin a - z · cos a = 1. Put
    // together they give this x: about 5.76 at 175 degrees and -5.76 at 185, where the lower layer
    // reaches beyond the edge and its area grows.
    const double angle = degrees * M_PI / 180, crease = (1 + 0.5 * std::cos(angle)) / std::sin(angle);
    EXPECT_NEAR(Measures::Area(low.body), 20 * (40 - crease), 1e-3);
    for (const MadeLayer* layer : {&low, &high})
      EXPECT_NEAR(Measures::Distance(layer->body, {crease, 10, 0.5}), 0, 1e-6);
  }
}

// Two others share a third one round a corner only.
TEST(MultiLayerOffset, TellsOfLayersThatAreJoinedOverAThirdOne) {
  OneRun run;
  TestLaminate laminate(
      TestLaminate::Join(&run.factory, {Shapes::Sheet(&run.factory, {0, 0, 0}, {40, 0, 0}, {0, 40, 0}),
                                        Shapes::Sheet(&run.factory, {0, 0, 0}, {0, 40, 0}, {0, 0, 40}),
                                        Shapes::Sheet(&run.factory, {0, 0, 0}, {0, 0, 40}, {40, 0, 0})}));
  laminate.Lay({1}, {0}, Shapes::FaceAt(laminate.skin, {20, 20, 0}));
  laminate.Lay({2}, {0}, Shapes::FaceAt(laminate.skin, {0, 20, 20}));
  laminate.Lay({3}, {0}, Shapes::FaceAt(laminate.skin, {20, 0, 20}));
  // Layers 1 and 2 both join layer 3, but have no connection to each other, although their faces
  // share an edge too. That gives one warning and changes no layer.
  laminate.connections = {{1, 3}, {2, 3}};
  const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&run.factory, run.data, laminate.skin));
  offset->Run();
  EXPECT_EQ(WarningsOf(*offset), Warnings{"TopOpInMultiLayerTopoBuilderOpe_WNG_9222"});
  for (const int id : {1, 2, 3}) EXPECT_NEAR(Measures::Area(MadeLayer(*offset, id).body), 1600, 1e-3) << id;
}

// Two stacks of two plies 2 thick. Where the skin hardly turns, a layer had drawn back by two thirds of its face.
TEST(MultiLayerOffset, EndsLayersNearSlightBends) {
  for (const double degrees : {150., 170., 178., 182., 190.}) {
    SCOPED_TRACE(degrees);
    OneRun run;
    TestLaminate laminate(BentSkin(&run.factory, degrees));
    // Set to the height of the step, so that the plies fill the stack without a gap.
    laminate.thickness = 2;
    QORFace* const floor = Shapes::FaceAt(laminate.skin, {20, 10, 0});
    for (QORFace* face : laminate.skin->GetFaces())
      laminate.Lay(face == floor ? std::vector{1, 2} : std::vector{3, 4}, {0, 2}, face);
    const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&run.factory, run.data, laminate.skin));
    offset->Run();
    // The stacks share no layer, so nothing runs down and each layer just ends near the edge. The
    // tolerance of 20 · 6.1 = 122 is wide, yet a layer that lost two thirds of its 800 would be
    // far outside it.
    for (const int id : {1, 2, 3, 4}) {
      const MadeLayer layer(*offset, id);
      ASSERT_TRUE(layer.body) << id;
      EXPECT_NEAR(Measures::Area(layer.body), 20 * (id < 3 ? 40 : 30), 20 * 6.1) << id;  // twice the height of the top
    }
  }
}

// On the floor a ply of 0.5 more lies beneath the upper layer, or beneath both. The heights would meet up to 14 from
// the edge: what lies between had drawn back as far, or was refused.
TEST(MultiLayerOffset, RunsDownBesideASlightBend) {
  for (const double degrees : {178., 182., 185., 200.})
    for (const double side : {1., -1.}) {
      SCOPED_TRACE(testing::Message() << degrees << " degrees, side " << side);
      OneRun run;
      TestLaminate laminate(BentSkin(&run.factory, degrees));
      QORFace* const floor = Shapes::FaceAt(laminate.skin, {20, 10, 0});
      const double step = side * 0.5;
      // Layer 4 lies on ply 2 on the floor, 1 high, and directly on layer 1 on the wall, 0.5 high.
      // Layer 3 follows above it there. The lists give the order within a stack, so 4 may come
      // before 3.
      for (QORFace* face : laminate.skin->GetFaces())
        face == floor ? laminate.Lay({1, 2, 4}, {0, step, step}, face) : laminate.Lay({1, 4, 3}, {0, step, step}, face);
      const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&run.factory, run.data, laminate.skin));
      offset->Run();
      const MadeLayer below(*offset, 2), above(*offset, 3), through(*offset, 4);
      ASSERT_TRUE(below.body && above.body && through.body);
      EXPECT_NEAR(Measures::Area(below.body), 20 * 40, 20 * 0.1);
      const double angle = degrees * M_PI / 180;
      // The direction of the wall away from the edge, and its normal on the side where the layers
      // lie. At 180 degrees they would be -x and ±z.
      const QORMathVector along(std::cos(angle), 0, std::sin(angle)),
          up(side * std::sin(angle), 0, -side * std::cos(angle));
      const QORMathPoint beyond = QORMathPoint(0, 10, 0) + 25 * along;  // the zone
      // The drop happens over the wall: 1 before the edge the layer still has its full height, and
      // 25 beyond it, past the zone of 20, it has reached 0.5.
      EXPECT_NEAR(Measures::Distance(through.body, {1, 10, side}), 0, 1e-3);
      EXPECT_NEAR(Measures::Distance(through.body, beyond + 0.5 * up), 0, 1e-3);
      EXPECT_NEAR(Measures::Distance(above.body, beyond + up), 0, 1e-3);
      const QORSkinMesh meshes[] = {{below.body, 0.01}, {above.body, 0.01}, {through.body, 0.01}};
      // Layer 4 passes over layer 2 and under layer 3, so it is the one that might cross either of
      // them.
      EXPECT_EQ(meshes[2].Meet(meshes[0], 1).crossings + meshes[2].Meet(meshes[1], 1).crossings, 0);
    }
}

// The floor's second ply ends at the wall, with a stack of its own or bare, which leans over it.
TEST(MultiLayerOffset, EndsALayerAtAWallThatLeansOverIt) {
  for (const bool isBare : {false, true}) {
    SCOPED_TRACE(isBare);
    OneRun run;
    TestLaminate laminate(BentSkin(&run.factory, 45));
    QORFace* const floor = Shapes::FaceAt(laminate.skin, {20, 10, 0});
    for (QORFace* face : laminate.skin->GetFaces())
      if (face == floor || !isBare) laminate.Lay(face == floor ? std::vector{1, 2} : std::vector{3, 4}, {0, 1}, face);
    const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&run.factory, run.data, laminate.skin));
    offset->Run();
    const MadeLayer layer(*offset, 2);
    ASSERT_TRUE(layer.body);
    // At a height of 1 a wall at 45 degrees stands 1 over the floor, so the layer is 39 long. A
    // stack on the wall changes nothing in that.
    EXPECT_NEAR(Measures::Area(layer.body), 20 * (40 - 1), 1e-3);
  }
}

TEST(MultiLayerOffset, RunsDownAsFarAsTheCallerSays) {
  OneRun run;
  TestLaminate laminate(TwoSheets(&run.factory));
  laminate.Lay({1, 2, 3}, {0, 1, 1}, Shapes::FaceAt(laminate.skin, {25, 30, 0}));
  laminate.Lay({1, 3}, {0, 1}, Shapes::FaceAt(laminate.skin, {75, 30, 0}));
  const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&run.factory, run.data, laminate.skin));
  // A refused length is reported at once by the setter, which leaves the operator fit for the
  // valid one below.
  for (const double length : {0., -1., std::nan("")}) EXPECT_EQ(offset->SetZoneLength(length), E_FAIL);
  EXPECT_EQ(offset->SetZoneLength(8), S_OK);
  // Replays with the length set and runs the operator, whose layer is read next.
  EXPECT_TRUE(ReplaysAlike(*offset));
  const MadeLayer layer(*offset, 3);
  ASSERT_TRUE(layer.body);
  // The layer falls from 2 to 1 between x = 50 and 58, so it is 1.5 high at 54 and flat again at
  // 59.
  EXPECT_NEAR(Measures::Distance(layer.body, {54, 30, 1.5}), 0, 1e-3);  // half-way
  EXPECT_NEAR(Measures::Distance(layer.body, {59, 30, 1}), 0, 1e-4);
  // Such lengths are valid as numbers, so the setter takes them. It is the run that gives no
  // layer, and the one made before must not be left over.
  for (const double length : {1e-9, 0.01}) {  // it cannot drop so suddenly
    EXPECT_EQ(offset->SetZoneLength(length), S_OK);
    offset->Run();
    EXPECT_FALSE(MadeLayer(*offset, 3).body) << length;
  }
}
