/*
 * Runs the mid-surface operation on small thin solids and compares what it finds with areas and
 * thicknesses worked out by hand. The parameterised test takes a solid from a table, walks the
 * graph for arcs flagged as pairs and measures one wall for each, then checks the run's counts and
 * their way through JSON. The later tests look at a round wall and at runs told to build just the
 * zones or to partition. Graph and counts are read after Run, which fills them.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "AutoMidSurface/Graph.h"
#include "Persistence/PersistentCellInfra.h"
#include "QORAutoMidSurfaceOpe.h"
#include "Run/Operation.h"
#include "Support/Ledger.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "ThinSolids.h"
#include "Walls/FacesGroup.h"
#include "Zones/MinimalZone.h"

namespace {

/// 3 thick, with a wall of 2 that stands on one end of it.
QORBody* TwoThicknesses(QORGeoFactory* iFactory) {
  return Shapes::Bar(iFactory, {{0, 0, 0}, {50, 0, 0}, {50, 0, 3}, {2, 0, 3}, {2, 0, 40}, {0, 0, 40}, {0, 0, 0}},
                     {0, 30, 0});
}

struct Wall {
  double area, least, most;
};
struct ZoneCase {
  const char* name;
  QORBody* (*make)(QORGeoFactory*);
  std::vector<Wall> walls;  // by area
};
// The middles reach as far as each other. In TwoThicknesses the base's middle lies at z = 1.5 and
// the wall's at x = 1, so the wall measures 40 - 1.5 = 38.5 and the base 50 - 1 = 49, each times
// the width of 30.
const ZoneCase zoneCases[] = {
    {"Plate", ThinSolids::Plate, {{6000, 2, 2}}},
    {"Bracket", ThinSolids::Bracket, {{39 * 30, 2, 2}, {49 * 30, 2, 2}}},
    {"TwoThicknesses", TwoThicknesses, {{38.5 * 30, 2, 2}, {49 * 30, 3, 3}}},
    {"Bend", Shapes::BentSheet, {{(30 + 20 + 2 * QORPI) * 20, 2, 2}}},
    {"Wedge", ThinSolids::Wedge, {{6000, 2, 4}}},
};

}  // namespace

class ZonesOf : public testing::TestWithParam<ZoneCase> {};
TEST_P(ZonesOf, TellTheMiddleOfEachWall) {
  const ZoneCase& expected = GetParam();
  OneRun run;
  const std::unique_ptr<QORAutoMidSurfaceOpe> middle(
      QORCreateAutoMidSurfaceOperator(&run.factory, run.data, expected.make(&run.factory)));
  middle->SetAutoMaxThickness(1);
  middle->Run();

  std::vector<Wall> found;
  for (QORAutoMidSurfaceArc* arc : middle->GetGraph()->ListArcs()) {
    if (arc->GetFlag() != QORAutoMidSurfaceArc::Pair) continue;
    const QORAutoMidSurfaceMinimalZone* const zone = arc->GetMinimalZoneBO();
    ASSERT_TRUE(zone);
    QORPersistentBody* result = nullptr;
    ASSERT_EQ(zone->GetResultBody(result), S_OK);
    EXPECT_EQ(result->GetBody(), middle->GetResult());
    QORListPtrQORPersistentFace names;
    Wall wall{};
    double mean, offset;
    ASSERT_EQ(zone->GetAttributeData(names, wall.least, wall.most, mean, offset), S_OK);
    EXPECT_NEAR(mean, (wall.least + wall.most) / 2, 0.05);  // where it changes, over samples
    // The offset follows the least thickness and not the mean: the wedge, from 2 to 4 thick, must
    // give 1 although its mean is 3.
    EXPECT_NEAR(offset, wall.least / 2, 1e-6);
    QORListPtrQORFace faces, sides;
    zone->GetFacesIn(result, faces);
    arc->GetFacesGroup()->GetAllFaces(sides, true);
    for (QORFace* face : faces) {
      wall.area += Measures::Area(face);
      // It lies between two faces of its own wall.
      const auto isNear = [&](QORFace* side) { return Measures::Distance(face, side) < wall.most / 2 + 1e-3; };
      // At least two, since further faces of the group may lie as near. The limit comes from the
      // greatest thickness, so it is 2.001 all over the wedge.
      EXPECT_GE(std::count_if(sides.begin(), sides.end(), isNear), 2);
    }
    found.push_back(wall);
  }
  // Walls are matched by index, so both lists must rise by area; the order of the arcs then does
  // not matter.
  std::sort(found.begin(), found.end(), [](const Wall& one, const Wall& other) { return one.area < other.area; });
  ASSERT_EQ(found.size(), expected.walls.size());
  for (size_t i = 0; i < found.size(); i++) {
    EXPECT_NEAR(found[i].area, expected.walls[i].area, 0.01);
    EXPECT_NEAR(found[i].least, expected.walls[i].least, 0.01);
    EXPECT_NEAR(found[i].most, expected.walls[i].most, 0.01);
  }

  double rate;
  QORAutoMidSurfaceRunCounts counts;
  middle->GetAMSRunCounts(rate, counts);
  EXPECT_NEAR(rate, 1, 1e-6);
  EXPECT_EQ(counts[QORAutoMidSurfaceRunCounts::MinimalZones].built, int(expected.walls.size()));
  EXPECT_EQ(counts[QORAutoMidSurfaceRunCounts::MinimalZones].recognised, int(expected.walls.size()));

  // They come back from their text, and a difference is told.
  QORUnicodeString text;
  QORAutoMidSurfaceRunCounts read;
  EXPECT_EQ(counts.ToStringJSON(text), S_OK);
  EXPECT_EQ(read.BuildFromJSON(text), S_OK);
  EXPECT_EQ(counts.Map(read), 0);
  read[QORAutoMidSurfaceRunCounts::MinimalZones].recognised++;
  EXPECT_EQ(counts.Map(read), 34);
}
INSTANTIATE_TEST_SUITE_P(AutoMidSurface, ZonesOf, testing::ValuesIn(zoneCases),
                         [](const auto& iCase) { return iCase.param.name; });

// Its bore lies 1 beside its axis.
TEST(Zones, OfARoundWallTellWhereItIsThinnestAndThickest) {
  OneRun run;
  QORBody* const bore = Shapes::Cylinder(&run.factory, 17, 50, {1, 0, 0});
  const std::unique_ptr<QORAutoMidSurfaceOpe> middle(QORCreateAutoMidSurfaceOperator(
      &run.factory, run.data, Shapes::Combined(&run.factory, 3, Shapes::Cylinder(&run.factory, 20, 50), bore)));
  middle->SetAutoMaxThickness(1);
  middle->Run();
  int walls = 0;
  for (QORAutoMidSurfaceArc* arc : middle->GetGraph()->ListArcs()) {
    if (arc->GetFlag() != QORAutoMidSurfaceArc::Pair) continue;
    QORListPtrQORPersistentFace names;
    double least, most, mean, offset;
    ASSERT_EQ(arc->GetMinimalZoneBO()->GetAttributeData(names, least, most, mean, offset), S_OK);
    // The radii are 20 and 17 and the axes lie 1 apart, which leaves 20 - (17 + 1) = 2 on the side
    // the bore is moved to and 20 - (17 - 1) = 4 opposite.
    EXPECT_NEAR(least, 2, 2e-3);
    EXPECT_NEAR(most, 4, 2e-3);
    EXPECT_NEAR(mean, 3, 5e-3);
    EXPECT_NEAR(offset, 1, 1e-3);
    walls++;
  }
  // Without this count a graph that holds no pair would pass, as none of the checks in the loop
  // would run.
  EXPECT_EQ(walls, 1);
}

// The plate below the wall is one middle, though its upper side is two skins.
TEST(Zones, ThatOneFaceCarriesAreOneMiddle) {
  OneRun run;
  QORBody* const solid = Shapes::Combined(&run.factory, 1, ThinSolids::Plate(&run.factory),
                                          Shapes::Box(&run.factory, 2, 60, 21, {30, 0, 1}));
  auto* const operation = new QORAutoMidSurfaceOpeImpl(&run.factory, solid, nullptr);
  QORAutoMidSurfaceOpe middle(&run.factory, run.data, operation);
  middle.SetAutoMaxThickness(1);
  operation->SetBuildOnlyMinimalZones(1);
  middle.Run();
  EXPECT_EQ(middle.GetStatus(), 0);
  EXPECT_EQ(middle.GetResult()->GetNbDomains(), 2);
  // The upright box starts at z = 1, inside the plate, and ends at z = 22. Its middle counts from
  // the plate's top at z = 2, hence 20 high; it does not reach the plate's middle, hence two
  // domains.
  EXPECT_NEAR(Measures::Area(middle.GetResult()), 6000 + 60 * 20, 0.01);
}

TEST(Zones, StayApartWhenOnlyTheyAreWanted) {
  OneRun run;
  auto* const operation = new QORAutoMidSurfaceOpeImpl(&run.factory, ThinSolids::Bracket(&run.factory), nullptr);
  QORAutoMidSurfaceOpe middle(&run.factory, run.data, operation);
  middle.SetAutoMaxThickness(1);
  operation->SetBuildOnlyMinimalZones(1);
  middle.Run();
  EXPECT_EQ(middle.GetStatus(), 0);
  EXPECT_EQ(middle.GetResult()->GetNbDomains(), 2);
  EXPECT_EQ(middle.GetResult()->GetFaces().Size(), 2);
  EXPECT_EQ(middle.GetWarning(), nullptr);

  // With the option back at 0, the plain Run at the end joins both legs into one domain. The 2
  // before it is checked right after the Ledger is made with the variable's name.
  operation->SetBuildOnlyMinimalZones(0);
  const Ledger byVariable("QORAutoMidSurfaceBuildOnlyMinimalZones", middle);
  EXPECT_EQ(middle.GetResult()->GetNbDomains(), 2);
  middle.Run();
  EXPECT_EQ(middle.GetResult()->GetNbDomains(), 1);
}

TEST(Zones, AreAllThatPartitioningMakes) {
  OneRun run;
  auto* const operation = new QORAutoMidSurfaceOpeImpl(&run.factory, ThinSolids::Bracket(&run.factory), nullptr);
  QORAutoMidSurfaceOpe middle(&run.factory, run.data, operation);
  operation->GetContext()->SetPartitioningMode(1);
  const auto error = QORTry([&] { middle.Run(); });
  ASSERT_TRUE(error);
  EXPECT_STREQ(error->GetKey(), "TopOpInAutoMidSurfaceCurrentRestriction_ERR_8611");
  EXPECT_FALSE(middle.GetResult());
  // The error leaves no result, yet the zones made before it stay in the context, one for each leg
  // of the bracket.
  EXPECT_EQ(operation->GetContext()->GetChain(QORkyvAutoMidSurfaceAlgoElt::MinimalZoneChain)->GetNumberOfElements(), 2);
}
