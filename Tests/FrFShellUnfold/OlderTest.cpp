/*
 * Checks shell unfolding and shell expansion on shapes whose flat area, border length or position
 * can be worked out by hand. Most tests build sheets in a factory, create an operator under a
 * software configuration with a fixed number such as 9500 or 8000, and compare the measured result
 * with those values. Locations, tears and references are set before Run, and GetResult is read
 * after it. Two tests instead write a record by hand in the layout of an earlier version and run
 * the operator from that. Expected refusals go through QORTry, which gives something true when the
 * call inside it fails.
 */
#include <gtest/gtest.h>

#include <functional>
#include <memory>

#include "Base/Configuration.h"
#include "Base/System.h"
#include "Geometry/Surfaces.h"
#include "Maths/Boxes.h"
#include "Operators/Assemble.h"
#include "Operators/Primitives.h"
#include "QORFrFShellUnfoldMessages.h"
#include "QORTopFrFShellUnfold.h"
#include "QORTopShellExpansion.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OlderRecord.h"
#include "Support/Shapes.h"
#include "ThereAndBack.h"

namespace {

// The assembling operator is destroyed on return, but the body it made stays usable, and the tests
// go on working with it.
QORBody* Joined(QORGeoFactory* iFactory, const std::vector<QORBody*>& iSheets) {
  QORListPtrQORBody sheets;
  for (QORBody* sheet : iSheets) sheets.Append(sheet);
  const std::unique_ptr<QORTopOperator> assemble(QORCreateTopAssemble(iFactory, {}, sheets));
  assemble->Run();
  return assemble->GetResult();
}

// Ruled shells.

struct Ruled {
  // Becomes the last part of the test name, so it must be unique and hold only letters, digits and
  // underscores.
  const char* name;
  // A plain function pointer: the lambdas in the table cannot capture anything, and get the
  // factory of the running test as their argument.
  QORBody* (*make)(QORGeoFactory*);
  // Area of the shell and of its flat shape alike, since ruled shells of this kind unroll without
  // stretching.
  double area;
};
class RuledUnfoldTest : public testing::TestWithParam<Ruled> {};

const Ruled ruled[] = {
    {"Cylinder",
     [](QORGeoFactory* factory) {
       // Radius 100 over a quarter turn gives an arc of 50 * QORPI, and the sheet is 200 long.
       return Shapes::TurnedSheet(factory, {{100, 0, 0}, {100, 200, 0}}, {0, -1, 0}, QORPI / 2);
     },
     50 * QORPI * 200},
    // A slant of 5 between radii of 10 and 13.
    {"Cone",
     [](QORGeoFactory* factory) {
       // The profile goes 3 outwards and 4 upwards, hence the slant. The area is the quarter arc
       // at the mean radius of 11.5 times that slant.
       return Shapes::TurnedSheet(factory, {{10, 0, 0}, {13, 0, 4}}, {0, 0, 1}, QORPI / 2);
     },
     QORPI / 2 * 11.5 * 5},
    // 20 wide: a plane of 30, a quarter turn of radius 10 and a plane of 40.
    {"BentSheet",
     [](QORGeoFactory* factory) {
       // The turn starts at x = 0, z = -10 and ends at x = 10, z = 0, exactly where the two plates
       // begin. Moving one of the three sheets alone would break the shared edges.
       return Joined(factory, {Shapes::Plate(factory, {0, 0, -10}, {0, 20, 0}, {-30, 0, 0}),
                               Shapes::TurnedSheet(factory, {{0, 0, -10}, {0, 20, -10}}, {0, -1, 0}, QORPI / 2),
                               Shapes::Plate(factory, {10, 0, 0}, {0, 20, 0}, {0, 0, 40})});
     },
     20 * (70 + 5 * QORPI)},
};

TEST_P(RuledUnfoldTest, UnrollsExactlyInOldData) {
  QORGeoFactory factory;
  QORSoftwareConfiguration older(9500);
  QORVUXJournalList journal(&older);
  // Being declared first, the factory is destroyed last, after the operator that works on its
  // bodies.
  QORBody* const shell = GetParam().make(&factory);
  const std::unique_ptr<QORTopShellUnfold> unfold(QORCreateTopFrFShellUnfold(&factory, {&older, &journal}, shell));
  unfold->Run();
  QORBody* const flat = unfold->GetResult();
  EXPECT_TRUE(Measures::IsValid(flat));
  EXPECT_TRUE(JournalIsComplete({shell}, flat, &journal));
  // The tolerance is relative, because the areas range from about 90 for the cone to over 31000
  // for the cylinder.
  EXPECT_NEAR(Measures::Area(flat), GetParam().area, 1e-6 * GetParam().area);
  EXPECT_NEAR(Measures::Length(flat), Measures::Length(shell), 1e-4);
  int triangles, vertices;
  EXPECT_EQ(unfold->GetMeshSize(triangles, vertices), 1);  // there is none

  QORListPtrQORCell faces;
  // Lists count from one, so faces[1] is the first face.
  shell->GetCells(2, faces);
  ExpectThereAndBack(*unfold, faces[1]->CastToFace());
}
INSTANTIATE_TEST_SUITE_P(Shells, RuledUnfoldTest, testing::ValuesIn(ruled),
                         [](const auto& info) { return std::string(info.param.name); });

TEST(RuledUnfoldOfTubesTest, NeedsATear) {
  QORGeoFactory factory;
  // A full turn of radius 50 and height 80. Its start and end meet in a seam at x = 50, y = 0.
  QORBody* const tube = Shapes::TurnedSheet(&factory, {{50, 0, 0}, {50, 0, 80}}, {0, 0, 1}, 2 * QORPI);
  QORShell* const shell = tube->GetDomain(1)->CastToShell();
  std::unique_ptr<QORTopRuledUnfold> unfold(QORCreateTopShellUnfold(&factory, {}, tube, shell, {}));
  // Without an edge to tear the closed tube cannot be laid flat, so this run has to fail.
  EXPECT_TRUE(QORTry([&] { unfold->Run(); }));
  QORListPtrQOREdge torn;
  // The point halfway up the seam picks the edge to tear.
  torn.Append(Shapes::EdgeAt(tube, {50, 0, 40}));
  QORVUXJournalList journal;
  unfold.reset(QORCreateTopShellUnfold(&factory, {nullptr, &journal}, tube, shell, torn));
  const QORMathPlane plane({0, 0, 7}, {1, 0, 0}, {0, 1, 0});
  unfold->SetTargetLocation(&plane);
  unfold->Run();
  // The circumference of 100 * QORPI times the height of 80. The target plane lies at z = 7, which
  // the next check looks for.
  EXPECT_NEAR(Measures::Area(unfold->GetResult()), 100 * QORPI * 80, 1e-3);
  EXPECT_NEAR(Measures::Middle(unfold->GetResult())[2], 7, 1e-6);
  EXPECT_TRUE(JournalIsComplete({tube}, unfold->GetResult(), &journal));
  QORListPtrQORCell sides;
  unfold->GetCellImage(torn[1], sides);
  // The tear turns one edge of the tube into two borders of the flat shape, each as long as the
  // tube is high.
  ASSERT_EQ(sides.Size(), 2);
  for (QORCell* side : sides) {
    EXPECT_NEAR(side->CastToEdge()->GetLength(), 80, 1e-6);
    QORListPtrQORCell origins;
    // The last argument of 1 asks for the opposite direction, from the flat shape to the tube.
    // Both borders must lead back to the same torn edge.
    unfold->GetCellImage(side, origins, 1);
    ASSERT_EQ(origins.Size(), 1);
    EXPECT_EQ(origins[1], torn[1]);
  }
}

// An angle, 100 lying and 40 upright: the flat shape lies where today's would.
TEST(OlderUnfoldTest, ComesWhereItIsWanted) {
  QORGeoFactory factory;
  QORSoftwareConfiguration older(9500);
  QORBody* const shell = Joined(&factory, {Shapes::Plate(&factory, {}, {100, 0, 0}, {0, 60, 0}),
                                           Shapes::Plate(&factory, {}, {0, 60, 0}, {0, 0, 40})});
  const QORMathPlane lying({80, 30, 0}, {1, 0, 0}, {0, 1, 0});
  QORBody* const upright = Shapes::Polyline(&factory, {{}, {0, 0, 40}});
  // The flat shape is 140 by 60, and the part named by the initial location stays put. If the
  // lying plate stays, x runs from -40 to 100 with its middle at 30. If the upright one stays, z
  // runs from -100 to 40 with its middle at -30.
  const std::pair<std::function<void(QORTopShellUnfold&)>, QORMathPoint> places[] = {
      {[&](QORTopShellUnfold& unfold) { unfold.SetInitialLocation(&lying); }, {30, 30, 0}},
      {[&](QORTopShellUnfold& unfold) { unfold.SetInitialLocation(upright); }, {0, 30, -30}}};
  for (const auto& [place, middle] : places) {
    const std::unique_ptr<QORTopShellUnfold> unfold(QORCreateTopFrFShellUnfold(&factory, {&older}, shell));
    place(*unfold);
    unfold->Run();
    EXPECT_LT(Measures::Middle(unfold->GetResult()).DistanceTo(middle), 1e-3);
  }
}

TEST(OlderUnfoldTest, RefusesPointedFaces) {
  QORGeoFactory factory;
  QORSoftwareConfiguration older(5000);
  // The profile starts on the axis of the turn, so the face narrows to a single point at z = 80.
  QORBody* const tip = Shapes::TurnedSheet(&factory, {{0, 0, 80}, {50, 0, 0}}, {0, 0, 1}, QORPI / 2);
  const std::unique_ptr<QORTopShellUnfold> unfold(QORCreateTopFrFShellUnfold(&factory, {&older}, tip));
  const auto error = QORTry([&] { unfold->Run(); });
  // Has to end the test when there is no error, because the next line reads through it.
  ASSERT_TRUE(error);
  EXPECT_EQ(error->GetKey(), std::string(QORUnfoldPointedFaces));
}

// A tube that is torn and laid into the plane z = 7: the same wishes in the words of each version.
TEST(OlderUnfoldTest, RecordsOfAllVersionsAreRead) {
  struct Recorded {
    // The valid pairs are tried first below: settings of 1, 3 and 4 for versions 2, 3 and 5.
    short version, settings;
    int torn, wires;  // it may speak of more than there are
  };
  // Builds the tube afresh, writes a record of the wanted version and runs from it. The checks at
  // its end are reached only if nothing fails on the way.
  const auto flatten = [](const Recorded& recorded) {
    QORGeoFactory factory;
    QORBody* const tube = Shapes::TurnedSheet(&factory, {{50, 0, 0}, {50, 0, 80}}, {0, 0, 1}, 2 * QORPI);
    const std::unique_ptr<QORTopShellUnfold> unfold(QORCreateTopFrFShellUnfold(&factory, {}, tube));
    QOREdge* const edge = Shapes::EdgeAt(tube, {50, 0, 40});
    // Below version 4 the record itself names neither tube nor edge, so they are present only as
    // inputs.
    unfold->AddInputBody(tube, QORTopMainInput);
    unfold->AddInputObject(edge, QORTopOtherInput);
    if (recorded.version < 3) {
      // Version 2 has no coordinates in its record either: the plane and a point on it are inputs
      // too.
      unfold->AddInputObject(factory.CreatePlane(QORMathPlane({0, 0, 7}, {1, 0, 0}, {0, 1, 0})), QORTopOtherInput);
      unfold->AddInputObject(factory.CreatePoint(0, 0, 7), QORTopOtherInput);
    }
    // The order and width of the writes below are the layout of the record. A value moved or left
    // out would shift everything read after it.
    const OlderRecord again(*unfold, "Own", recorded.version, [&](QORVUXStream& ioStream) {
      ioStream.WriteShort(recorded.settings, "iVersion");
      if (recorded.version >= 4) ioStream.WriteObject(tube, "pBody");
      ioStream.WriteShort(short(recorded.torn), "EdgeListSize");
      if (recorded.version >= 4) ioStream.WriteObject(edge, "edges2TearList[i]");
      if (recorded.version < 3) {
        // Three flags take the place that the locations and the plane have from version 3 on.
        for (const bool isGiven : {true, true, false}) ioStream.WriteBoolean(isGiven, "InfoGiven");
      } else {
        ioStream.WriteShort(0, "InitialLocation"), ioStream.WriteShort(1, "TargetLocation");
        ioStream.WritePoint(QORMathPoint(0, 0, 7), "TargetPlane_Origin");
        ioStream.WriteVector(QORMathI, "TargetPlane_DirX"), ioStream.WriteVector(QORMathJ, "TargetPlane_DirY");
      }
      ioStream.WriteBoolean(0, "DifferentiateTearedEdges");
      ioStream.WriteShort(QORVUXJournal::Modification, "ItemType");
      if (recorded.version >= 3)
        ioStream.WriteLong(0, "NbEdgesToFix"), ioStream.WriteLong(recorded.wires, "NbWiresToFix");
      // Only version 3 has these two counts; version 5 ends before them.
      if (recorded.version == 3) ioStream.WriteLong(0, "NbWiresLaws"), ioStream.WriteLong(0, "NbWireEndAngles");
    });
    QORBody* const flat = again.Run();
    EXPECT_NEAR(Measures::Area(flat), 100 * QORPI * 80, 0.1);
    EXPECT_NEAR(Measures::Middle(flat)[2], 7, 1e-6);
  };
  for (const Recorded& recorded : {Recorded{2, 1, 1, 0}, {3, 3, 1, 0}, {5, 4, 1, 0}}) {
    SCOPED_TRACE(recorded.version);
    flatten(recorded);
  }
  // Each record differs from a valid one in a single value: settings of 3 in version 2, two torn
  // edges where one was given, a wire that does not follow, and settings of 10 in version 5.
  for (const Recorded& damaged : {Recorded{2, 3, 1, 0}, {3, 3, 2, 0}, {3, 3, 1, 1}, {5, 10, 1, 0}})
    EXPECT_TRUE(QORTry([&] { flatten(damaged); })) << damaged.version << " " << damaged.settings;
}

// The first records know no mode and no bodies to carry over.
TEST(OlderExpansionTest, FirstRecordsAreRead) {
  QORGeoFactory factory;
  QORBody* const plating = Shapes::TurnedSheet(&factory, {{0, 1000, 0}, {3000, 1000, 0}}, {1, 0, 0}, QORPI / 2);
  const std::unique_ptr<QORTopShellExpansion> expansion(QORCreateTopShellExpansion(&factory, {}, plating));
  // The layout is a number, an origin and two vectors, with nothing after them.
  const OlderRecord again(*expansion, "Own", 1, [](QORVUXStream& ioStream) {
    ioStream.WriteShort(1, "Version :"), ioStream.WritePoint(QORMathPoint(), "Reference Origin :");
    ioStream.WriteVector(QORMathI, "Reference Vector :"), ioStream.WriteVector(QORMathJ, "Symmetry Normal :");
  });
  // A quarter of a cylinder of radius 1000, 3000 long.
  EXPECT_NEAR(Measures::Area(again.Run()), QORPI / 2 * 1000 * 3000, 50);
}

// Ship shells in one piece, girth by girth from the axis that was given.
TEST(OlderExpansionTest, MeasuresFromTheAxis) {
  QORGeoFactory factory;
  QORSoftwareConfiguration older(8000);
  for (const double end : {1000, 500}) {  // radius at x = 3000
    QORBody* const plating = Shapes::TurnedSheet(&factory, {{0, 1000, 0}, {3000, end, 0}}, {1, 0, 0}, QORPI / 2);
    const std::unique_ptr<QORTopShellExpansion> expansion(QORCreateTopShellExpansion(&factory, {&older}, plating));
    expansion->Run();
    // Girths are set out at their distance along the axis, so the length is 3000 even for the
    // cone, whose slant is about 3041. Using the slant would miss this area by far more than 50.
    EXPECT_NEAR(Measures::Area(expansion->GetResult()), QORPI / 4 * (1000 + end) * 3000, 50);
    EXPECT_LT(Measures::Distance(expansion->GetResult(), {0, 1000, 0}), 0.01);
  }
}

// Nine plates of a flat side, without the middle one: sections across the window go on behind it.
TEST(OlderExpansionTest, MeasuresAcrossAWindow) {
  QORGeoFactory factory;
  QORSoftwareConfiguration older(8000);
  const auto plate = [&](double x, double z) {
    return Shapes::Plate(&factory, {1000 * x, 500, 500 * z}, {1000, 0, 0}, {0, 0, 500});
  };
  // Columns run along x and rows along z. The missing plate (1, 1) leaves a window from x = 1000
  // to 2000 and z = 500 to 1000.
  QORBody* const side = Joined(&factory, {plate(0, 0), plate(1, 0), plate(2, 0), plate(0, 1), plate(2, 1), plate(0, 2),
                                          plate(1, 2), plate(2, 2)});
  const std::unique_ptr<QORTopShellExpansion> expansion(QORCreateTopShellExpansion(&factory, {&older}, side));
  expansion->SetReferenceOrigin({0, 500, 0});
  expansion->Run();
  EXPECT_NEAR(Measures::Area(expansion->GetResult()), 8 * 1000 * 500, 1);
  EXPECT_NEAR(Measures::Length(expansion->GetResult()), Measures::Length(side), 0.1);
  // With the origin at z = 0, heights on the side become y in the drawing. The first point is the
  // far upper corner, the second a corner of the window.
  for (const QORMathPoint& corner : {QORMathPoint(3000, 1500, 0), QORMathPoint(1000, 1000, 0)})
    EXPECT_LT(Measures::Distance(expansion->GetResult(), corner), 0.1);
}

TEST(OlderExpansionTest, UpperPartIsLaidOutFromAbove) {
  // The upper border rises from 1000 at the stern to 1500 at the bow; the cut runs at 800.
  QORGeoFactory factory;
  QORSoftwareConfiguration older(8000);
  QORVUXActivateDebug("test");
  // The variable is set while the operator is created and given its references, and removed before
  // Run. It belongs to the whole process, so leaving it set would reach later tests.
  setenv("VUX_ShellExpansion_2Ref", "1", 1);
  QORBody* const side = Shapes::FlatFace(&factory, {{0, 500, 0}, {5000, 500, 0}, {5000, 500, 1500}, {0, 500, 1000}});
  QORVUXJournalList journal;
  const std::unique_ptr<QORTopShellExpansion> expansion(QORCreateTopShellExpansion(&factory, {&older, &journal}, side));
  expansion->SetReferenceOrigin({0, 500, 0});
  expansion->SetSecondReference(Shapes::Polyline(&factory, {{0, 500, 800}, {5000, 500, 800}}), {}, {0, 0, 1500});
  unsetenv("VUX_ShellExpansion_2Ref");
  expansion->Run();
  QORBody* const drawing = expansion->GetResult();
  EXPECT_TRUE(JournalIsComplete({side}, drawing, &journal));
  ASSERT_EQ(drawing->GetNbDomains(), 2);
  EXPECT_NEAR(Measures::Area(drawing), 1250 * 5000, 50);
  // Lower border, bow, sloping upper border and stern, plus the cut twice, as each of the two
  // pieces has its own copy.
  EXPECT_NEAR(Measures::Length(drawing), 5000 + 1500 + std::hypot(5000, 500) + 1000 + 2 * 5000, 1);
  // The upper piece is 200 high at the stern and 700 at the bow. Above the 800 of the lower one,
  // its corners must come to 1000 and 1500.
  for (const QORMathPoint& corner : {QORMathPoint(0, 0, 0), QORMathPoint(0, 1000, 0), QORMathPoint(5000, 1500, 0)})
    EXPECT_LT(Measures::Distance(drawing, corner), 0.1);
}

// A side 3000 long and 2000 high goes on round the stern into a transom, all in one face. That takes 1 in the drawing.
TEST(OlderExpansionTest, TransomIsOpened) {
  QORGeoFactory factory;
  QORSoftwareConfiguration older(9000);
  QORBody* const hull = Shapes::SplineStrip(
      &factory, {{0, 1000, 0}, {2500, 1000, 0}, {3000, 1000, 0}, {3000, 700, 0}, {3000, 0, 0}}, {0, 0, 2000});
  const std::unique_ptr<QORTopShellExpansion> expansion(QORCreateTopShellExpansion(&factory, {&older}, hull));
  expansion->Run();
  QORMathBox box;
  expansion->GetResult()->GetBox(box);
  EXPECT_NEAR(box.GetHigh()[0] - box.GetLow()[0], 3001, 0.01);
  // Dividing by the height of 2000 gives the mean width, so this catches a shape that fits the box
  // but does not fill it.
  EXPECT_NEAR(Measures::Area(expansion->GetResult()) / 2000, 3001, 0.2);
}

TEST(OlderExpansionTest, BowGoesOnAboveTheBulb) {
  QORGeoFactory factory;
  QORSoftwareConfiguration older(8000);
  // One third of a quarter turn, 30 degrees, starting at third * 30 degrees and running along x
  // between the two ends.
  auto plate = [&](double from, double to, int third) {
    const double angle = third * QORPI / 6, y = 1000 * std::cos(angle), z = 1000 * std::sin(angle);
    return Shapes::TurnedSheet(&factory, {{from, y, z}, {to, y, z}}, {1, 0, 0}, QORPI / 6);
  };
  // Beyond x = 3000 the middle third is missing, and beyond 4000 the lowest one too. Sections
  // there meet a gap, or nothing at all, before they reach the upper third.
  QORBody* const hull = Joined(
      &factory, {plate(0, 3000, 0), plate(0, 3000, 1), plate(0, 3000, 2), plate(3000, 4000, 0), plate(3000, 5000, 2)});
  const std::unique_ptr<QORTopShellExpansion> expansion(QORCreateTopShellExpansion(&factory, {&older}, hull));
  expansion->SetReferenceOrigin({0, 1000, 0});  // along the keel
  expansion->Run();
  EXPECT_NEAR(Measures::Area(expansion->GetResult()) / Measures::Area(hull), 1, 1e-4);
  EXPECT_NEAR(Measures::Length(expansion->GetResult()), Measures::Length(hull), 2);
}

}  // namespace
