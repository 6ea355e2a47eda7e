/*
 * Turns simple profiles into ship platings, expands them into flat drawings and compares areas,
 * lengths and places with values worked out by hand. An expansion gets its frame and options
 * first, then runs, and only then gives its drawing or carries bodies over with RunTransfer. Wires
 * and points go over with the direction 0 and back with 1, either through the expansion itself or
 * through a transfer operator that is built later from the drawing. The tests at the end collect
 * the input that is refused, and the keys by which it is told.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <memory>

#include "Base/Configuration.h"
#include "Operators/Assemble.h"
#include "Operators/Primitives.h"
#include "QORFrFShellUnfoldMessages.h"
#include "QORTopFrFShellUnfold.h"
#include "QORTopShellExpansion.h"
#include "QORTopShellExpansionTransfer.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/Replay.h"
#include "Support/Shapes.h"
#include "Topology/Attributes.h"

namespace {

// One test hull. The areas are those of the faces of the drawing and must be in ascending order,
// as the measured ones are sorted before they are compared. For the cone the mean radius is 750,
// so its mean girth is 750 x pi / 2 = 375 pi, taken by the 3000 along the axis and not by the
// longer slope.
struct Plating {
  const char* name;
  std::vector<QORMathPoint> profile;  // turned a quarter about the ship's axis, x
  std::vector<double> areas;
};

class ExpansionTest : public testing::TestWithParam<Plating> {};

// Girths keep their length and stations their place: the area is the mean girth by the length along the ship.
const Plating platings[] = {
    {"Cylinder", {{0, 1000, 0}, {5000, 1000, 0}}, {5000 * 500 * QORPI}},
    {"Cone", {{0, 500, 0}, {3000, 1000, 0}}, {3000 * 375 * QORPI}},
    // The ring at x = 2000 is left out, with 1 on either side.
    {"Stepped",
     {{0, 1000, 0}, {2000, 1000, 0}, {2000, 800, 0}, {5000, 800, 0}},
     {1999 * 500 * QORPI, 2999 * 400 * QORPI}},
};

TEST_P(ExpansionTest, MeasuresAlongTheGirths) {
  QORGeoFactory factory;
  // One journal for the run and one for each direction of the transfer, so that their entries do
  // not mix.
  QORVUXJournalList journal, there, home;
  QORBody* const plating = Shapes::TurnedSheet(&factory, GetParam().profile, {1, 0, 0}, QORPI / 2);
  const std::unique_ptr<QORTopShellExpansion> expansion(
      QORCreateTopShellExpansion(&factory, {nullptr, &journal}, plating));
  expansion->SetReferenceVector({1, 0, 0});
  expansion->SetSymmetryNormal({0, 1, 0});
  EXPECT_TRUE(ReplaysAlike(*expansion, 2));
  QORBody* const flat = expansion->GetResult();
  EXPECT_TRUE(Measures::IsValid(flat));
  EXPECT_TRUE(JournalIsComplete({plating}, flat, &journal));
  QORListPtrQORCell faces;
  flat->GetCells(2, faces);
  std::vector<double> areas;
  for (QORCell* face : faces) areas.push_back(Measures::Area(face));
  // The test does not rely on the order in which the drawing lists its faces.
  std::sort(areas.begin(), areas.end());
  ASSERT_EQ(areas.size(), GetParam().areas.size());
  for (size_t i = 0; i < areas.size(); i++) EXPECT_NEAR(areas[i] / GetParam().areas[i], 1, 1e-5);

  // A girth 500 from the end of the ship, over and back.
  const QORMathPoint a = GetParam().profile[GetParam().profile.size() - 2], b = GetParam().profile.back();
  // Goes back along the last piece of the profile until x is 500 short of the end. For the cone,
  // from (0, 500) to (3000, 1000), this gives x = 2500 and a radius of 916.67.
  const QORMathPoint end = b + (a - b) * (500 / (b[0] - a[0]));
  // A separate sheet from that station to the end, made only because its border there is the girth
  // that is wanted.
  QORBody* const rest = Shapes::TurnedSheet(&factory, {end, b}, {1, 0, 0}, QORPI / 2);
  QORBody* const girth = Shapes::WireOf(rest, {{end[0], end[1] * std::sqrt(0.5), end[1] * std::sqrt(0.5)}});
  QORBody *over = nullptr, *back = nullptr;
  expansion->RunTransfer(girth, over, &there, 0);
  ASSERT_TRUE(over);
  // A quarter turn keeps its length in the drawing: 916.67 x pi / 2 = 1439.9 for the cone.
  EXPECT_NEAR(Measures::Length(over), end[1] * QORPI / 2, 0.1);
  expansion->RunTransfer(over, back, &home, 1);
  ASSERT_TRUE(back);
  EXPECT_LT(Measures::Distance(back, {end[0], end[1] * std::sqrt(0.5), end[1] * std::sqrt(0.5)}), 0.01);
}

// The drawing alone, without the operator that made it: a point and a line along the ship, on the middle of the turn.
TEST_P(ExpansionTest, CarriesWiresAndPointsOverAndBackLater) {
  QORGeoFactory factory;
  const std::vector<QORMathPoint>& profile = GetParam().profile;
  // Turns a profile point by 45 degrees about x: its radius r becomes r cos 45° in y and in z.
  auto onTurn = [](const QORMathPoint& p) { return QORMathPoint(p[0], p[1] * std::sqrt(0.5), p[1] * std::sqrt(0.5)); };
  QORBody* const plating = Shapes::TurnedSheet(&factory, profile, {1, 0, 0}, QORPI / 2);
  const std::unique_ptr<QORTopShellExpansion> expansion(QORCreateTopShellExpansion(&factory, {}, plating));
  expansion->SetReferenceVector({1, 0, 0});
  expansion->SetSymmetryNormal({0, 1, 0});
  // Has to be asked for before the run. The transfer below gets the plating and the drawing but
  // not this operator.
  expansion->SetAttachMeshAttributes();
  expansion->Run();
  QORBody* const drawing = expansion->GetResult();

  const QORMathPoint a = profile[profile.size() - 2], b = profile.back();
  const QORMathPoint start = onTurn(a + (b - a) * 0.25), middle = onTurn(a + (b - a) * 0.5),
                     end = onTurn(b);  // on the border
  QORListPtrQORBody bodies, there, back;
  // The point is the middle of the last profile piece and so lies on the line, which runs from a
  // quarter of that piece to its end. Their images have to touch as well.
  bodies.Append(Shapes::Polyline(&factory, {start, end}));
  bodies.Append(QORCreateVertex(&factory, {}, middle));
  QORVUXJournalList journal, home;
  const std::unique_ptr<QORTopShellExpansionTransfer> transfer(
      QORCreateTopShellExpansionTransfer(&factory, {nullptr, &journal}, plating, drawing));
  transfer->SetBodiesToTransfer(bodies, 0);
  const bool isCut = GetParam().areas.size() > 1;  // only whole drawings carry a mapping, which keeps its size
  EXPECT_TRUE(ReplaysAlike(*transfer, isCut ? 2 : 1));
  transfer->GetBodiesTransferred(there, nullptr);
  ASSERT_EQ(there.Size(), 2);
  ASSERT_TRUE(there[1] && there[2]);
  EXPECT_TRUE(JournalIsComplete({bodies[1], bodies[2]}, transfer->GetResult(), &journal, {plating, drawing}));
  // A girth is drawn from its distance to the plane of symmetry, and its middle lies half a quarter turn further.
  const double rise = 0.75 * (b[1] - a[1]) * (1 + QORPI / 4);
  EXPECT_NEAR(Measures::Length(there[1]), std::hypot(end[0] - start[0], rise), 0.01);
  EXPECT_LT(Measures::Distance(there[1], there[2]), 0.01);
  EXPECT_LT(Measures::Distance(drawing, there[2]), 0.01);

  // The same operator now takes its own images as input and has to run again; GetBodiesTransferred
  // then gives the bodies on the plating.
  transfer->SetBodiesToTransfer(there, 1);
  transfer->Run();
  transfer->GetBodiesTransferred(back, &home);
  ASSERT_EQ(back.Size(), 2);
  ASSERT_TRUE(back[1] && back[2]);
  EXPECT_TRUE(JournalIsComplete({there[1], there[2]}, transfer->GetResult(), &home, {plating, drawing}));
  for (const QORMathPoint& place : {start, middle, end}) EXPECT_LT(Measures::Distance(back[1], place), 0.01);
  EXPECT_LT(Measures::Distance(back[2], middle), 0.01);
}

TEST(ExpansionImagesTest, FollowTheirBodies) {
  QORGeoFactory factory;
  for (const Plating& one : platings) {
    QORBody* const plating = Shapes::TurnedSheet(&factory, one.profile, {1, 0, 0}, QORPI / 2);
    const std::unique_ptr<QORTopShellExpansion> expansion(QORCreateTopShellExpansion(&factory, {}, plating));
    QORListPtrQORBody bodies, images;
    // Nothing of it lies on a plating, so its image is null. The place in the list is kept, and
    // the second image still belongs to the second body.
    bodies.Append(Shapes::Polyline(&factory, {{100, 3000, 0}, {900, 3000, 0}}));  // beside all of them
    bodies.Append(QORCreateVertex(&factory, {}, one.profile[0]));
    expansion->SetBodiesToTransfer(bodies, nullptr);
    expansion->SetAttachMeshAttributes();
    expansion->Run();
    QORBody* const drawing = expansion->GetResult(images);
    ASSERT_EQ(images.Size(), 2);
    EXPECT_FALSE(images[1]);
    ASSERT_TRUE(images[2]);
    // Stations count from half the length behind the origin.
    EXPECT_NEAR(Measures::Middle(images[2])[0], one.profile.back()[0] / 2, 0.01);

    const auto* const attribute =
        dynamic_cast<QORShellUnfoldAttribute*>(drawing->GetAttribute(&QORShellUnfoldAttribute::_UAID));
    // The cast gives null both when the attribute is missing and when it is of another type.
    ASSERT_TRUE(attribute);
    int vertices, triangles;
    QORMathSetOfLongs corners;
    QORMathSetOfPointsND folded(3), flat(3);
    attribute->GetMesh(vertices, triangles, corners, folded, flat);
    ASSERT_EQ(vertices, folded.GetNumberOfPoints());
    double area = 0;
    for (int t = 0; t < triangles; t++) {
      QORMathPoint at[3];
      // Three entries of `corners` make a triangle, and they number the points of `flat` and
      // `folded` alike.
      for (int k = 0; k < 3; k++) flat.GetPoint(corners[3 * t + k], at[k]);
      // Half the length of the cross product is positive whichever way the triangle turns, so one
      // that is folded over would add to the sum and spoil the comparison instead of cancelling
      // out.
      area += ((at[1] - at[0]) ^ (at[2] - at[0])).Norm() / 2;
    }
    EXPECT_NEAR(area / Measures::Area(drawing), 1, 1e-5);
  }
}

// A second run gives one drawing again, not both beside each other, and one image for each body.
TEST(ExpansionImagesTest, ComeOnceHoweverOftenItRuns) {
  for (const Plating& one : platings) {
    SCOPED_TRACE(one.name);
    QORGeoFactory factory;
    QORBody* const plating = Shapes::TurnedSheet(&factory, one.profile, {1, 0, 0}, QORPI / 2);
    const std::unique_ptr<QORTopShellExpansion> expansion(QORCreateTopShellExpansion(&factory, {}, plating));
    QORListPtrQORBody point;
    point.Append(QORCreateVertex(&factory, {}, one.profile[0]));
    expansion->SetBodiesToTransfer(point, nullptr);
    expansion->Run();
    // Kept as a number, since the second run replaces the drawing. Two drawings beside each other
    // would give twice this area.
    const double area = Measures::Area(expansion->GetResult());
    expansion->Run();
    QORListPtrQORBody images;
    EXPECT_NEAR(Measures::Area(expansion->GetResult(images)), area, 1e-9 * area);
    EXPECT_EQ(images.Size(), 1);
  }
}

// A hull with the same section all along, so that it unrolls without strain. Ahead of x = 3000 the middle third of its
// turn is missing: below it a bulb goes on to 4000, above it the bow to 5000.
TEST(ExpansionSeamTest, BulbAndBowGoOnWhereTheHullLeavesThem) {
  QORGeoFactory factory;
  // Each plate covers 30 degrees of the turn. The third numbered 1 starts at 30 degrees, at y =
  // 866 and z = 500.
  auto plate = [&](double from, double to, int third) {
    const double angle = third * QORPI / 6, y = 1000 * std::cos(angle), z = 1000 * std::sin(angle);
    return Shapes::TurnedSheet(&factory, {{from, y, z}, {to, y, z}}, {1, 0, 0}, QORPI / 6);
  };
  QORListPtrQORBody plates;
  for (const int third : {0, 1, 2}) plates.Append(plate(0, 3000, third));
  // Third 0 becomes the bulb and third 2 the bow; nothing is added for third 1, which leaves the
  // gap between them.
  plates.Append(plate(3000, 4000, 0)), plates.Append(plate(3000, 5000, 2));
  const std::unique_ptr<QORTopOperator> assemble(QORCreateTopAssemble(&factory, {}, plates));
  assemble->Run();
  QORBody* const hull = assemble->GetResult();
  for (const int mode : {0, 1, 2}) {
    const std::unique_ptr<QORTopShellExpansion> expansion(QORCreateTopShellExpansion(&factory, {}, hull));
    expansion->SetShellExpansionMode(mode);
    expansion->Run();
    // Lengths along the ship add up to 3 x 3000 + 1000 + 2000 = 12000, and each plate is 523.6
    // wide, so both areas should be 6283185.
    EXPECT_NEAR(Measures::Area(expansion->GetResult()) / Measures::Area(hull), 1, 1e-5) << mode;
    EXPECT_NEAR(Measures::Length(expansion->GetResult()), Measures::Length(hull), 0.5) << mode;
  }
}

TEST(ExpansionTransferTest, FallsIntoPartsWhereThePlatingWasCut) {
  QORGeoFactory factory;
  QORBody* const plating = Shapes::TurnedSheet(&factory, platings[2].profile, {1, 0, 0}, QORPI / 2);
  const std::unique_ptr<QORTopShellExpansion> expansion(QORCreateTopShellExpansion(&factory, {}, plating));
  expansion->SetAttachMeshAttributes();
  expansion->Run();
  std::vector<QORMathPoint> way;
  // The whole profile in the middle of the turn, including the step from 1000 to 800 at x = 2000,
  // which has no place in the drawing.
  for (const QORMathPoint& p : platings[2].profile)
    way.emplace_back(p[0], p[1] * std::sqrt(0.5), p[1] * std::sqrt(0.5));
  QORBody *over = nullptr, *back = nullptr;
  const std::unique_ptr<QORTopShellExpansionTransfer> transfer(
      QORCreateTopShellExpansionTransfer(&factory, {}, plating, expansion->GetResult()));
  transfer->RunTransfer(Shapes::Polyline(&factory, way), over, nullptr, 0);
  ASSERT_TRUE(over);
  EXPECT_EQ(over->GetNbDomains(), 2);
  // The cut takes 1 on either side of x = 2000, which leaves 2000 - 1 and 3000 - 1. The 200 of the
  // step are lost too, and they do not return on the way back.
  EXPECT_NEAR(Measures::Length(over), 1999 + 2999, 0.02);
  transfer->RunTransfer(over, back, nullptr, 1);
  ASSERT_TRUE(back);
  EXPECT_NEAR(Measures::Length(back), 1999 + 2999, 0.02);
  // On the way back the line has to reach up to the cut at 1999 on the larger radius and to begin
  // again at 2001 on the smaller one.
  for (const double x : {0, 1000, 1999}) EXPECT_LT(Measures::Distance(back, {x, way[0][1], way[0][2]}), 0.01);
  for (const double x : {2001, 4000, 5000}) EXPECT_LT(Measures::Distance(back, {x, way[3][1], way[3][2]}), 0.01);

  // The drawing itself knows its plating.
  const std::unique_ptr<QORTopShellUnfoldTransfer> later(
      QORCreateTopShellGenericTransfer(&factory, {}, nullptr, expansion->GetResult()));
  later->RunTransfer(Shapes::Polyline(&factory, way), over, nullptr, 0);
  ASSERT_TRUE(over);
  EXPECT_NEAR(Measures::Length(over), 1999 + 2999, 0.02);

  // In another frame the plating expands to another drawing.
  transfer->SetShellExpansionMode(0);
  // Only the frame of the transfer changes. The drawing was made in another one, so what the
  // transfer would work out no longer agrees with it, and the run has to fail.
  transfer->SetReferenceVector({0, 0, 1});
  EXPECT_TRUE(QORTry([&] { transfer->RunTransfer(over, back, nullptr, 1); }));
}

TEST(ExpansionTransferTest, GoesOnAfterTheDrawingWasCut) {
  QORGeoFactory factory;
  // Both platings have the radius 1000 at x = 500 and x = 1500, so the points below lie on either
  // of them.
  for (const Plating& one : {platings[0], platings[2]}) {
    QORBody* const plating = Shapes::TurnedSheet(&factory, one.profile, {1, 0, 0}, QORPI / 2);
    const std::unique_ptr<QORTopShellExpansion> expansion(QORCreateTopShellExpansion(&factory, {}, plating));
    expansion->SetAttachMeshAttributes();
    expansion->Run();
    QORListPtrQORBody points, images, later;
    for (const double x : {500, 1500})
      points.Append(QORCreateVertex(&factory, {}, {x, 1000 * std::sqrt(0.5), 1000 * std::sqrt(0.5)}));
    expansion->RunTransfer(points, images, nullptr, 0);
    ASSERT_TRUE(images[1] && images[2]);
    const QORMathPoint hole = Measures::Middle(images[1]);
    // A cube of 100 around the image of the first point. The second image is 1000 further along
    // the ship and stays clear of it.
    QORBody* const drill = Shapes::Box(&factory, 100, 100, 100, hole - QORMathVector(50, 50, 50));
    const std::unique_ptr<QORTopOperator> cut(
        QORPGMCreateDynBoolean(&factory, QORTopData(), 3, expansion->GetResult(), drill));
    cut->Run();
    // No plating is given: the transfer has to find it through the cut drawing, which works only
    // because the mesh attributes were attached before.
    const std::unique_ptr<QORTopShellUnfoldTransfer> transfer(
        QORCreateTopShellGenericTransfer(&factory, {}, nullptr, cut->GetResult()));
    transfer->RunTransfer(points, later, nullptr, 0);
    ASSERT_EQ(later.Size(), 2);
    // Only the second point is asked for, as the first one falls into the hole.
    ASSERT_TRUE(later[2]);
    // Cutting must not shift the mapping, so the point arrives where it did before.
    EXPECT_LT(Measures::Distance(later[2], Measures::Middle(images[2])), 1e-3);
  }
}

TEST(ExpansionTransferTest, TakesTheFootOfWhatLiesBesideThePlating) {
  QORGeoFactory factory;
  QORBody* const plating = Shapes::TurnedSheet(&factory, platings[0].profile, {1, 0, 0}, QORPI / 2);
  const std::unique_ptr<QORTopShellExpansion> expansion(QORCreateTopShellExpansion(&factory, {}, plating));
  expansion->Run();
  const std::unique_ptr<QORTopShellExpansionTransfer> transfer(
      QORCreateTopShellExpansionTransfer(&factory, {}, plating, expansion->GetResult()));
  QORListPtrQORBody wires, images;
  wires.Append(Shapes::Polyline(&factory, {{6000, 594, 792}, {7000, 594, 792}}));  // ahead of the ship
  // hypot(594, 792) = 990, against a radius of 1000.
  wires.Append(Shapes::Polyline(&factory, {{500, 594, 792}, {2500, 594, 792}}));   // 10 inside
  // A null body is allowed and keeps its place in the list, as does one without a foot on the
  // plating.
  wires.Append(nullptr);
  for (const int mode : {1, 0}) {  // by its mapping, by its frame
    transfer->SetShellExpansionMode(mode);
    // The same list is handed over in both modes and must hold three images each time, so the
    // transfer replaces what was in it.
    transfer->RunTransfer(wires, images, nullptr, 0);
    ASSERT_EQ(images.Size(), 3);
    EXPECT_FALSE(images[1] || images[3]);
    ASSERT_TRUE(images[2]);
    // The foot moves the wire outwards but not along the ship, so it still goes from 500 to 2500.
    EXPECT_NEAR(Measures::Length(images[2]), 2000, 0.01);
  }
}

INSTANTIATE_TEST_SUITE_P(Platings, ExpansionTest, testing::ValuesIn(platings),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace

// Stations run along the main axis that is nearest to the ship's own, unless the ship's own frame is asked for.
TEST(ExpansionFrameTest, MayStandALittleAskew) {
  QORGeoFactory factory;
  QORBody* const plating = Shapes::TurnedSheet(&factory, {{0, 1000, 0}, {3000, 1000, 0}}, {1, 0, 0}, QORPI / 2);
  constexpr int kNearest = 0, kOwn = 2;
  // The first two rows are the same slightly skew pair, which is taken when the nearest axis is
  // used and refused when the frame is used as it is. The third shows that lengths other than 1 do
  // no harm. Null vectors and a normal along the ship are refused.
  const struct {
    QORMathVector along, symmetry;
    int mode;
    bool isGood;
  } frames[] = {{{1, 0.002, 0}, {0, 1, 0}, kNearest, true}, {{1, 0.002, 0}, {0, 1, 0}, kOwn, false},
                {{2, 0, 0}, {0, 3, 0}, kOwn, true},         {{0, 0, 0}, {0, 1, 0}, kNearest, false},
                {{1, 0, 0}, {0, 0, 0}, kNearest, false},    {{1, 0, 0}, {1, 0, 0}, kNearest, false}};
  for (const auto& [along, symmetry, mode, isGood] : frames) {
    const std::unique_ptr<QORTopShellExpansion> expansion(QORCreateTopShellExpansion(&factory, {}, plating));
    expansion->SetReferenceVector(along), expansion->SetSymmetryNormal(symmetry),
        expansion->SetShellExpansionMode(mode);
    const auto error = QORTry([&] { expansion->Run(); });
    // An empty key stands for a run without an error, so one comparison serves good and bad
    // frames.
    EXPECT_EQ(error ? error->GetKey() : std::string(), isGood ? "" : "TopOpIntInvalidInput");
    // A refused frame has no drawing to measure.
    if (error) continue;
    EXPECT_NEAR(Measures::Area(expansion->GetResult()), 3000 * 500 * QORPI, 50);
  }
}

// A ring across the ship has no girth, and a pipe along it no place where its girths begin.
TEST(ExpansionPiecesTest, TellsWhatHasNoDrawing) {
  QORGeoFactory factory;
  QORSoftwareConfiguration older(8000);
  // Each row is a profile, its turn, the configuration to run under and the key expected. The
  // second and the last use platings that expand well elsewhere; here the configuration or the
  // full turn makes them fail.
  const struct {
    std::vector<QORMathPoint> profile;
    double angle;
    QORSoftwareConfiguration* configuration;
    const char* key;
  } hulls[] = {{{{2000, 1000, 0}, {2000, 800, 0}}, QORPI / 2, nullptr, QORExpansionAcross},
               {platings[2].profile, QORPI / 2, &older, QORExpansionAcross},              // was not cut there
               {{{0, 1000, 0}, {0.2, 1000, 0}}, QORPI / 2, nullptr, QORExpansionFailed},  // all in one girth
               {platings[0].profile, 2 * QORPI, nullptr, QORUnfoldCrossesItself}};
  for (const auto& [profile, angle, configuration, key] : hulls) {
    QORBody* const plating = Shapes::TurnedSheet(&factory, profile, {1, 0, 0}, angle);
    const std::unique_ptr<QORTopShellExpansion> expansion(
        QORCreateTopShellExpansion(&factory, QORTopData(configuration), plating));
    const auto error = QORTry([&] { expansion->Run(); });
    EXPECT_STREQ(error ? error->GetKey() : "", key);
  }
  // A closed box loses both ends to the cuts; its sides then come to lie on each other.
  QORListPtrQORBody sides;
  // The plate closes the box at z = 10.
  sides.Append(Shapes::OpenBox(&factory)), sides.Append(Shapes::Plate(&factory, {0, 0, 10}, {10, 0, 0}, {0, 10, 0}));
  const std::unique_ptr<QORTopOperator> assemble(QORCreateTopAssemble(&factory, {}, sides));
  assemble->Run();
  const std::unique_ptr<QORTopShellExpansion> expansion(
      QORCreateTopShellExpansion(&factory, {}, assemble->GetResult()));
  // Not wrapped in QORTry as above: the run is expected to finish, and the crossing comes as a
  // warning with the same key that the full pipe gives as an error.
  expansion->Run();
  // The caller owns the warning, hence the unique_ptr.
  const std::unique_ptr<QORTopOpInError> warning(expansion->GetWarning());
  ASSERT_TRUE(warning);
  EXPECT_STREQ(warning->GetKey(), QORUnfoldCrossesItself);
}

TEST(ExpansionPiecesTest, NamesPartsThatAnOpeningLeavesSideBySide) {
  QORGeoFactory factory;
  // The strips cover y from 0 to 300 and from 600 to 1000. Only the step joins them, and as it
  // stands across the ship it is left out of the drawing, so nothing holds them together any more.
  QORListPtrQORBody sheets;  // a step at x = 2000, and behind it two strips
  sheets.Append(Shapes::Sheet(&factory, {0, 0, 0}, {2000, 0, 0}, {0, 1000, 0}));
  sheets.Append(Shapes::Sheet(&factory, {2000, 0, 0}, {0, 0, 500}, {0, 1000, 0}));
  sheets.Append(Shapes::Sheet(&factory, {2000, 0, 500}, {3000, 0, 0}, {0, 300, 0}));
  sheets.Append(Shapes::Sheet(&factory, {2000, 600, 500}, {3000, 0, 0}, {0, 400, 0}));
  const std::unique_ptr<QORTopOperator> assemble(QORCreateTopAssemble(&factory, {}, sheets));
  assemble->Run();
  const std::unique_ptr<QORTopShellExpansion> expansion(
      QORCreateTopShellExpansion(&factory, {}, assemble->GetResult()));
  expansion->SetReferenceVector({1, 0, 0});
  expansion->SetSymmetryNormal({0, 1, 0});
  QORError* const error = VUXTkCompatCtx::Run([&] { expansion->Run(); });
  ASSERT_TRUE(error);
  EXPECT_TRUE(QORExpansionFallsApart == error->GetKey()) << error->GetKey();
  // The error comes as a plain pointer here, so the test has to flush it itself, and only after
  // its key was read.
  error->Flush();
}
