// Which face is which, on shapes whose answer is known.
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <thread>

#include "Base/StreamFile.h"
#include "Base/Trace.h"
#include "Harness/Queries.h"
#include "Harness/Record.h"
#include "MapChecks.h"
#include "Operators/Assemble.h"
#include "Operators/Fillet.h"
#include "Operators/PolyhedralBody.h"
#include "Support/AsSplines.h"
#include "Support/Combined.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"
#include "Topology/BodyBuilding.h"

namespace {

/// Legs 60 and 40 unless told otherwise, 8 thick, 30 wide. More corners on a side cut its face.
QORBody* Bracket(QORGeoFactory* iFactory, double iLeg = 60, const QORMathPoint* iCut = nullptr) {
  // The profile lies in the plane y = 0 and is swept 30 along y, which gives six faces from its
  // sides and two at the ends. A cut point adds one corner and so one more face.
  std::vector<QORMathPoint> profile;
  // The first corner stands again at the end, so that the loop can look at corners[i + 1] for the
  // sixth side as well. It is not put into the profile a second time.
  const QORMathPoint corners[] = {{0, 0, 0}, {iLeg, 0, 0}, {iLeg, 0, 8}, {8, 0, 8}, {8, 0, 40}, {0, 0, 40}, {0, 0, 0}};
  for (int i = 0; i < 6; i++) {
    profile.push_back(corners[i]);
    // The point lies on a side when its distances to both ends add up to the length of that side.
    // For {25, 0, 0} that is 25 + 35 = 60 on the first side, so it goes in right after {0, 0, 0}.
    // It must lie strictly between two corners: on a corner the sum would fit both sides that meet
    // there and the point would be put in twice.
    if (iCut &&
        iCut->DistanceTo(corners[i]) + iCut->DistanceTo(corners[i + 1]) < corners[i].DistanceTo(corners[i + 1]) + 1e-9)
      profile.push_back(*iCut);
  }
  return Shapes::Bar(iFactory, profile, {0, 30, 0});
}

/// On each of the bracket's faces, away from the middle.
const std::vector<QORMathPoint> bracketPlaces = {{25, 12, 0}, {60, 12, 4}, {45, 12, 8}, {8, 12, 20},
                                                 {4, 12, 40}, {0, 12, 10}, {4, 0, 20},  {4, 30, 20}};

// A turn about an axis by an angle in degrees. The axis gives a direction only; the test chooses
// the point it passes through.
struct Turn {
  QORMathVector axis;
  double degrees;
};

// The 24 rotations that bring a cube onto itself: one that does nothing, 3 × 3 = 9 about the axes
// of coordinates, 6 half turns about the diagonals of its sides and 4 × 2 = 8 about its space
// diagonals.
std::vector<Turn> AllTurns() {
  // With an angle of 0 the axis does not matter, but it still needs a direction.
  std::vector<Turn> turns = {{{1, 0, 0}, 0}};
  for (const QORMathVector& axis : {QORMathVector(1, 0, 0), {0, 1, 0}, {0, 0, 1}})
    for (double degrees : {90, 180, 270}) turns.push_back({axis, degrees});
  for (const QORMathVector& axis : {QORMathVector(1, 1, 0), {1, -1, 0}, {1, 0, 1}, {1, 0, -1}, {0, 1, 1}, {0, 1, -1}})
    turns.push_back({axis, 180});
  for (const QORMathVector& axis : {QORMathVector(1, 1, 1), {-1, 1, 1}, {1, -1, 1}, {1, 1, -1}})
    for (double degrees : {120, 240}) turns.push_back({axis, degrees});
  return turns;
}

}  // namespace

// The expected image of a face is found by geometry alone: a known place on it is carried along by
// the same motion and looked up in the moved body. The map is then asked from both sides.
TEST(FacesMap, FindsABracketInEachOfTheTurns) {
  ASSERT_EQ(AllTurns().size(), 24u);
  for (const Turn& turn : AllTurns()) {
    SCOPED_TRACE(testing::Message() << turn.degrees << " about " << turn.axis[0] << turn.axis[1] << turn.axis[2]);
    QORGeoFactory factory;
    const QORMathPoint origin(100, -20, 7);
    const double angle = turn.degrees * M_PI / 180;
    QORBody* bracket = Bracket(&factory);
    QORBody* moved = Shapes::Moved(&factory, bracket, origin, turn.axis, angle);
    // This has to be the motion that made the moved body, with the same origin, axis and angle, or
    // the places would land on other faces.
    const QORMathTransformation motion(QORMathLine(origin, turn.axis), angle);
    const FacesMap map = MapFaces(bracket, moved);
    for (const QORMathPoint& place : bracketPlaces) {
      QORFace *face = Shapes::FaceAt(bracket, place), *image = Shapes::FaceAt(moved, motion * place);
      const Partners there = PartnersOf(map, face), back = PartnersOf(map, image);
      EXPECT_EQ(there.faces, std::vector{image});
      EXPECT_EQ(back.faces, std::vector{face});
      // Type 1 is expected in both directions, as the bracket has been moved but keeps its size
      // and shape.
      EXPECT_EQ(there.type, 1);
      EXPECT_EQ(back.type, 1);
    }
  }
}

TEST(FacesMap, ALongerLegKeepsItsFaces) {
  QORGeoFactory factory;
  QORBody *bracket = Bracket(&factory), *longer = Bracket(&factory, 66);
  const FacesMap map = MapFaces(bracket, longer);
  for (const QORMathPoint& place : bracketPlaces) {
    SCOPED_TRACE(testing::Message() << place[0] << " " << place[1] << " " << place[2]);
    // The end of the leg is the one face that goes elsewhere, from x = 60 to x = 66. The other
    // places lie on both brackets, so they are looked up where they are. Comparing doubles exactly
    // works here because the 60 is the literal from the table.
    const QORMathPoint there = place[0] == 60 ? QORMathPoint(66, place[1], place[2]) : place;
    const Partners partners = PartnersOf(map, Shapes::FaceAt(bracket, place));
    EXPECT_EQ(partners.faces, std::vector{Shapes::FaceAt(longer, there)});
    // The end has kept its shape while the sides of the leg have grown, so the test asks just that
    // there is a match, not of which type.
    EXPECT_NE(partners.type, 0);
  }
}

namespace {

// The sizes of one plate with four ribs. The name serves to tell the cases apart when a check
// fails.
struct RibbedPlate {
  const char* name;
  double length, width, thickness, height, shift;  // height of the ribs, shift of the second one
};

/// Ribs that are all different, at irregular distances.
QORBody* Make(QORGeoFactory* iFactory, const RibbedPlate& iPlate) {
  // The profile runs along the bottom and up the right end, then back over the ribs from right to
  // left. The ribs must therefore stay in falling order of x. The second one spans 57 to 63 and
  // may be shifted by less than 20 before it meets the first, which begins at 83.
  std::vector<QORMathPoint> profile = {{0, 0, 0}, {iPlate.length, 0, 0}, {iPlate.length, 0, iPlate.thickness}};
  const double places[] = {85, 60 + iPlate.shift, 30, 12}, halves[] = {2, 3, 2.5, 4};
  for (int i = 0; i < 4; i++) {
    // Adding i makes the ribs differ in height: with thickness 3 and height 10 their tops are at
    // 13, 14, 15 and 16.
    const double top = iPlate.thickness + iPlate.height + i;
    profile.push_back({places[i] + halves[i], 0, iPlate.thickness});
    profile.push_back({places[i] + halves[i], 0, top});
    profile.push_back({places[i] - halves[i], 0, top});
    profile.push_back({places[i] - halves[i], 0, iPlate.thickness});
  }
  profile.push_back({0, 0, iPlate.thickness});
  return Shapes::Bar(iFactory, profile, {0, iPlate.width, 0});
}

}  // namespace

TEST(FacesMap, FindsFacesWhenSizesChange) {
  // No face needs to keep its shape. Equal profiles give equal orders of faces, which the turn shuffles.
  const RibbedPlate plate = {"", 100, 40, 3, 10, 0};
  for (const RibbedPlate& other : {RibbedPlate{"thicker", 100, 40, 4, 10, 0},
                                   {"higher", 100, 40, 3, 13, 0},
                                   {"wider", 100, 50, 3, 10, 0},
                                   {"a rib moved", 100, 40, 3, 10, 5},
                                   {"all of it", 105, 44, 3.5, 11, 3}}) {
    SCOPED_TRACE(other.name);
    // Both bodies are made anew for each case, in a factory that goes with them.
    QORGeoFactory factory;
    QORBody *body = Make(&factory, plate), *changed = Make(&factory, other);
    const QORMathPoint origin(3, 4, 5);
    const QORMathVector axis(1, 2, 3);
    // The turn is by 0.8 radians about a slanted axis, so no face keeps its direction and the map
    // can't rely on how the plates stand.
    const FacesMap map = MapFaces(body, Shapes::Moved(&factory, changed, origin, axis, 0.8));
    const QORMathTransformation motion(QORMathLine(origin, axis), 0.8);
    const QORListPtrQORFace faces = body->GetFaces(), images = changed->GetFaces();
    // The profile has 3 + 4 × 4 + 1 = 20 corners, hence 20 sides, and there are two ends. The loop
    // below relies on both bodies having this many faces.
    ASSERT_EQ(faces.Size(), 22);
    // These lists count from 1. The faces of the changed plate are read before the turn, so that
    // its face number i belongs to face number i of the first plate, and the motion then takes it
    // to where the partner must lie.
    for (int i = 1; i <= faces.Size(); i++) {
      const Partners partners = PartnersOf(map, faces[i]);
      ASSERT_EQ(partners.faces.size(), 1u);
      EXPECT_TRUE(Place(partners.faces[0]).Covers(Place(images[i]), motion)) << i;
    }
  }
}

namespace {

/// 40 wide and 8 thick, a hole of radius 4 at this place and one of radius 2 behind it.
QORBody* HoledPlate(OneRun& ioRun, double iLength, double iPlace) {
  // The holes are cut by cylinders from z = -5 to z = 15, which stand out on both sides of the
  // plate. That way no end of a tool falls together with a face of the plate. Operation 3 takes
  // the tool away from the body.
  QORBody* plate = Shapes::Box(&ioRun.factory, iLength, 40, 8);
  for (QORBody* hole : {Shapes::Cylinder(&ioRun.factory, 4, 20, {iPlace, 15, -5}),
                        Shapes::Cylinder(&ioRun.factory, 2, 20, {iPlace + 25, 25, -5})})
    plate = ioRun.Result(QORPGMCreateDynBoolean(&ioRun.factory, {}, 3, plate, hole));
  return plate;
}

}  // namespace

// It opens the end of the plate there, whose face it parts; two thirds of its walls are left.
TEST(FacesMap, AHoleThatMovedIntoTheBorderIsFound) {
  OneRun run;
  // With its centre at x = 2 and a radius of 4, the first hole crosses the end x = 0 from y = 15 -
  // 3.46 to y = 15 + 3.46. That parts the end into a piece up to about 11.5 and one from about
  // 18.5 on. The second hole moves from x = 45 to x = 27 and stays whole.
  QORBody *const inside = HoledPlate(run, 80, 20), *const open = HoledPlate(run, 80, 2);
  const FacesMap map = MapFaces(inside, open);
  // A place on a face of the first plate, and a place on each face that should be its partner in
  // the second. The wall of a hole is looked at on two opposite sides. The end at x = 0 is the one
  // with two images.
  const struct {
    QORMathPoint place;
    std::vector<QORMathPoint> images;
  } cases[] = {{{20, 11, 4}, {{2, 11, 4}}},          {{20, 19, 4}, {{2, 19, 4}}},  {{45, 23, 4}, {{27, 23, 4}}},
               {{45, 27, 4}, {{27, 27, 4}}},         {{80, 20, 4}, {{80, 20, 4}}}, {{40, 0, 4}, {{40, 0, 4}}},
               {{60, 20, 0}, {{60, 20, 0}}},         {{60, 20, 8}, {{60, 20, 8}}}, {{40, 40, 4}, {{40, 40, 4}}},
               {{0, 20, 4}, {{0, 5, 4}, {0, 30, 4}}}};
  for (const auto& [place, images] : cases) {
    SCOPED_TRACE(testing::Message() << place[0] << " " << place[1] << " " << place[2]);
    const Partners partners = PartnersOf(map, Shapes::FaceAt(inside, place));
    // The number is compared first, and then each expected face must occur exactly once; together
    // they leave no room for an extra partner, whatever the order.
    EXPECT_EQ(partners.faces.size(), images.size());
    for (const QORMathPoint& image : images)
      EXPECT_EQ(std::ranges::count(partners.faces, Shapes::FaceAt(open, image)), 1);
  }
}

// Splines of a longer plate: their shapes tell which are cylinders.
TEST(FacesMap, HolesOfAChangedPartFromAnotherSystemAreFound) {
  OneRun run;
  QORBody* const plate = HoledPlate(run, 80, 20);
  // The plate is 8 longer, but both holes move by just 2, from x = 20 to 22 and from 45 to 47.
  // This is the shift that is added to each place below.
  QORBody* const splines = Shapes::AsSplines(&run.factory, HoledPlate(run, 88, 22));
  const FacesMap map = MapFaces(plate, splines);
  for (const QORMathPoint& place : {QORMathPoint(20, 11, 4), {20, 19, 4}, {45, 23, 4}, {45, 27, 4}})
    EXPECT_EQ(PartnersOf(map, Shapes::FaceAt(plate, place)).faces,
              std::vector{Shapes::FaceAt(splines, place + QORMathVector(2, 0, 0))});
}

// Only its edges tell which of the large faces is which: straight ones, whoever wrote them.
TEST(FacesMap, AThickerPlateFromAnotherSystemKeepsItsFaces) {
  OneRun run;
  // A plate with three ribs, 3 wide and 10 high, and five holes that pass between them. The ribs
  // are added on top, by operation 1, before the holes are cut out. The tools of the holes begin
  // at -1 and reach 1 above the plate, whatever its thickness.
  const auto makePlate = [&](double thickness) {
    QORBody* plate = Shapes::Box(&run.factory, 100, 60, thickness);
    const auto change = [&](int type, QORBody* tool) {
      plate = run.Result(QORPGMCreateDynBoolean(&run.factory, {}, type, plate, tool));
    };
    for (const double x : {20., 50., 75.}) change(1, Shapes::Box(&run.factory, 3, 60, 10, {x, 0, thickness}));
    for (const QORMathPoint& foot : {QORMathPoint(10, 15, -1), {10, 45, -1}, {35, 30, -1}, {62, 20, -1}, {90, 40, -1}})
      change(3, Shapes::Cylinder(&run.factory, 3, thickness + 2, foot));
    return plate;
  };
  QORBody *const thin = makePlate(4), *const thick = makePlate(6);
  QORBody *const thinSplines = Shapes::AsSplines(&run.factory, thin), *const thickSplines =
                                                                          Shapes::AsSplines(&run.factory, thick);
  // Once the splines are in the first body and once in the second. Both pairs go from the thin
  // plate to the thick one, so the same rule for heights holds for both.
  for (const auto& [one, other] : {std::pair(thinSplines, thick), {thin, thickSplines}}) {
    const FacesMap map = MapFaces(one, other);
    for (QORFace* face : one->GetFaces()) {
      QORMathPoint place;
      face->GetReferencePoint(place);
      // What was at the top of the thin plate or above it rises by 2 as a whole: the top from 4 to
      // 6, the top of a rib from 14 to 16. Below that, heights are stretched by 6 / 4 = 1.5, so a
      // place halfway up a side goes from 2 to 3. The small margin counts a place on the top
      // itself as above.
      const double height = place[2] > 4 - 1e-3 ? place[2] + 2 : place[2] * 1.5;
      const Partners partners = PartnersOf(map, face);
      ASSERT_EQ(partners.faces.size(), 1u) << place[0] << " " << place[1] << " " << place[2];
      EXPECT_LT(Measures::Distance(partners.faces[0], {place[0], place[1], height}), 1e-3);
    }
  }
}

TEST(FacesMap, APartFromAnotherSystemKeepsItsFaces) {
  QORGeoFactory factory;
  QORBody* const part = Shapes::LBracket(&factory);
  const QORMathPoint origin(100, -20, 7);
  const QORMathDirection axis(0.3, 0.5, 0.8);
  // The part is turned into splines first and moved afterwards, by one radian about a slanted
  // axis, so neither the kind of surface nor the place of a face gives its partner away.
  QORBody* const splines = Shapes::Moved(&factory, Shapes::AsSplines(&factory, part), origin, axis, 1);
  const QORMathTransformation motion(QORMathLine(origin, axis), 1);
  const std::vector<Place> images = PlacesOf(splines->GetFaces());
  const FacesMap map = MapFaces(part, splines);
  for (const Place& face : PlacesOf(part->GetFaces())) {
    // The expected partner is the face that covers the original one after the motion. It is found
    // without the map, which is what makes the comparison worth something.
    const auto image = std::ranges::find_if(images, [&](const Place& one) { return one.Covers(face, motion); });
    // The iterator is followed in the next step, so the test has to stop here if no face was
    // found.
    ASSERT_NE(image, images.end());
    EXPECT_EQ(PartnersOf(map, face.face).faces, std::vector{image->face});
  }
}

// Four like pins on a plate, none of which could change places with another: the right part has them the other way
// round.
TEST(FacesMap, ALeftPartFindsTheRightOne) {
  OneRun run;
  QORBody* left = Shapes::Box(&run.factory, 36, 26, 10);
  for (const QORMathPoint& foot : {QORMathPoint(5, 5, 10), {15, 5, 10}, {5, 15, 10}, {30, 20, 10}})
    left = run.Result(QORPGMCreateDynBoolean(&run.factory, {}, 1, left, Shapes::Cylinder(&run.factory, 2, 5, foot)));
  // The matrix turns about x, as 0.6² + 0.8² = 1, and flips x as well. Its determinant is -1, so
  // it is a reflection that no rotation can stand in for.
  QORTransfoManager mirror(
      QORMathTransformation(QORMath3x3Matrix({-1, 0, 0}, {0, 0.6, 0.8}, {0, -0.8, 0.6}), {3, 4, 5}), &run.factory);
  mirror.Add(left);
  mirror.Run();
  const FacesMap map = MapFaces(left, static_cast<QORBody*>(mirror.ReadImage(left)));
  for (QORFace* face : left->GetFaces()) {
    const Partners partners = PartnersOf(map, face);
    // The operator that mirrored the part also knows the image of each face, so the expected
    // partners can be read from it directly.
    EXPECT_EQ(partners.faces, std::vector{static_cast<QORFace*>(mirror.ReadImage(face))});
    // Type 1 is expected although the part is mirrored: for this match, left and right count as
    // the same shape.
    EXPECT_EQ(partners.type, 1);
  }
}

// The same with the uprights of the plate rounded: hardly a face is as before but the pins, which are thin.
TEST(FacesMap, ALeftPartFindsTheRightOneByItsPins) {
  OneRun run;
  QORBody* left = Shapes::Box(&run.factory, 36, 26, 10);
  const QORMathPoint feet[] = {{5, 5, 10}, {15, 5, 10}, {5, 15, 10}, {30, 20, 10}};
  for (const QORMathPoint& foot : feet)
    left = run.Result(QORPGMCreateDynBoolean(&run.factory, {}, 1, left, Shapes::Cylinder(&run.factory, 0.2, 1, foot)));
  // The radius and the ribbon are handed over by address. Both are declared before the fillet and
  // are therefore still there when it goes.
  QORDynFilletRadius radius(1);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORListPtrQOREdge uprights;
  // The four edges that run along z at the corners of the plate, each picked by a place at half
  // its height.
  for (const double x : {0., 36.})
    for (const double y : {0., 26.}) uprights.Append(Shapes::EdgeAt(left, {x, y, 5}));
  QORDynEdgeFilletRibbon all(uprights, radii, 1, {});
  const std::unique_ptr<QORDynAdvancedFillet> fillet(QORCreateDynAdvancedFillet(&run.factory, {}, left));
  fillet->Append(&all);
  fillet->Run();
  const QORMathTransformation motion(QORMath3x3Matrix({-1, 0, 0}, {0, 0.6, 0.8}, {0, -0.8, 0.6}), {3, 4, 5});
  QORTransfoManager mirror(motion, &run.factory);
  // The rounded body is mirrored, not the plate itself, so there are no images to be read for the
  // faces of the plate.
  mirror.Add(fillet->GetResult());
  mirror.Run();
  const FacesMap map = MapFaces(left, static_cast<QORBody*>(mirror.ReadImage(fillet->GetResult())));
  for (QORFace* face : left->GetFaces()) {
    QORMathPoint place;
    face->GetReferencePoint(place);
    const Partners partners = PartnersOf(map, face);
    ASSERT_EQ(partners.faces.size(), 1u) << place[0] << " " << place[1] << " " << place[2];
    // The partner is therefore checked by position: the reference point of the old face, carried
    // along by the motion, must lie on it.
    EXPECT_LT(Measures::Distance(partners.faces[0], motion * place), 1e-3) << place[0] << " " << place[1];
  }
}

// The legs of this bracket could change places. What stands as before is itself, even where one leg has changed.
TEST(FacesMap, SymmetricPartsCorrespondAsTheyStand) {
  OneRun run;
  QORBody *const bracket = Shapes::LBracket(&run.factory), *const copy = Shapes::Copy(&run.factory, bracket);
  // The tool fills x from 35 to 95 and is wide enough in y and z to take the whole leg beyond x =
  // 35.
  QORBody* const cut = run.Result(
      QORPGMCreateDynBoolean(&run.factory, {}, 3, copy, Shapes::Box(&run.factory, 60, 60, 60, {35, -30, -30})));
  const std::vector<Place> faces = PlacesOf(bracket->GetFaces());
  for (QORBody* other : {copy, cut}) {
    SCOPED_TRACE(other == cut);
    const FacesMap map = MapFaces(bracket, other);
    int inPlace = 0;
    for (const Place& there : PlacesOf(other->GetFaces()))
      for (const Place& face : faces) {
        // The empty motion means that nothing is moved. A face that the cut has shortened does not
        // cover what it was before, so it is passed over here and not counted.
        if (!there.Covers(face, {})) continue;
        inPlace++;
        EXPECT_EQ(PartnersOf(map, face.face).faces, std::vector{there.face});
      }
    // The count guards against a loop that passes because it compared nothing. For the cut bracket
    // it is 12 - 4 - 1 = 7.
    EXPECT_EQ(inPlace, other == cut ? 7 : 12);  // the cut goes through four sides and takes the end away
  }
}

// Hardly a face is as before, but most lie where they were.
TEST(FacesMap, APlateThatWasCutOffKeepsItsSides) {
  OneRun run;
  QORBody* plates[2];
  for (const int i : {0, 1}) {
    plates[i] = run.Result(QORPGMCreateDynBoolean(&run.factory, {}, 3, Shapes::Box(&run.factory, i ? 60 : 100, 60, 10),
                                                  Shapes::Cylinder(&run.factory, 5, 10, {20, 20, 0})));
  }
  const FacesMap map = MapFaces(plates[0], plates[1]);
  // These places have x of 50 at most, so they lie on the long plate as well as on the one that
  // ends at 60. The ends at 100 and 60 are left out, as are the walls of the hole.
  for (const QORMathPoint& place : {QORMathPoint(0, 30, 5), {50, 0, 5}, {50, 60, 5}, {50, 50, 0}, {50, 50, 10}})
    EXPECT_EQ(PartnersOf(map, Shapes::FaceAt(plates[0], place)).faces, std::vector{Shapes::FaceAt(plates[1], place)});
}

TEST(FacesMap, AFaceCutInTwoMatchesBothParts) {
  // The first six places lie on the sides of the profile, which an additional corner can part. The
  // last two lie on the ends of the bar, so the loop stops before them.
  for (int cut = 0; cut < 6; cut++) {
    SCOPED_TRACE(cut);
    // The profile lies at y = 0, so the place is moved there. The line that parts the face runs
    // along y and passes through the place itself.
    const QORMathPoint corner(bracketPlaces[cut][0], 0, bracketPlaces[cut][2]);
    QORGeoFactory factory;
    QORBody *bracket = Bracket(&factory), *other = Bracket(&factory, 60, &corner);
    const FacesMap map = MapFaces(bracket, other);
    ASSERT_EQ(other->GetFaces().Size(), 9);
    for (const QORMathPoint& place : bracketPlaces) {
      const Partners partners = PartnersOf(map, Shapes::FaceAt(bracket, place));
      // The difference of the addresses is the index of the place in the table. Just the face that
      // was cut should have two partners.
      EXPECT_EQ(partners.faces.size(), &place - &bracketPlaces[0] == cut ? 2u : 1u);
      for (QORFace* partner : partners.faces) {
        EXPECT_EQ(PartnersOf(map, partner).faces, std::vector{Shapes::FaceAt(bracket, place)});
        // For the cut face the place lies on the border between both halves, so looking it up
        // would not settle which one is meant. The check of the place is therefore made for the
        // faces with a single partner.
        EXPECT_TRUE(partners.faces.size() == 2 || partner == Shapes::FaceAt(other, place));
      }
    }
  }
}

// What a cut leaves of a face lies on it, in how many parts ever; walls of the cut have no partner.
TEST(FacesMap, AFaceThatIsCutThroughMatchesAllThatIsLeftOfIt) {
  QORGeoFactory factory;
  // Each case needs places whose faces are certain. The groove takes x from 30 to 38 and leaves a
  // floor at z = 7, so its parts are looked for at 15 and 70. The slot takes y from 3 to 7 where x
  // is positive; at an angle of 0.05 the outside of the tube is at y ≈ 1, just below it. Its wall
  // at {18, 3} is 18.2 from the axis, between the radii 15 and 20.
  const struct {
    const char* name;
    QORBody *body, *tool;
    QORMathPoint whole;               // on the face that is cut
    std::vector<QORMathPoint> parts;  // on what is left of it
    QORMathPoint unhurt, wall;
  } cuts[] = {{"a groove across a plate",
               Shapes::Box(&factory, 100, 60, 10),
               Shapes::Box(&factory, 8, 80, 4, {30, -10, 7}),
               {34, 30, 10},
               {{15, 30, 10}, {70, 30, 10}},
               {50, 30, 0},
               {34, 30, 7}},
              {"a slot along one half of a tube",
               Shapes::Tube(&factory, 20, 15, 40),
               Shapes::Box(&factory, 50, 4, 60, {0, 3, -10}),
               {0, 20, 20},
               {{0, 20, 20}, {20 * std::cos(0.05), 20 * std::sin(0.05), 20}},
               {0, -20, 20},
               {18, 3, 20}}};
  for (const auto& [name, body, tool, whole, parts, unhurt, wall] : cuts) {
    SCOPED_TRACE(name);
    OneRun run;
    QORBody* const cut = run.Result(QORPGMCreateDynBoolean(&factory, {}, 3, body, tool));
    const FacesMap map = MapFaces(body, cut);
    QORFace* const face = Shapes::FaceAt(body, whole);
    const Partners left = PartnersOf(map, face);
    EXPECT_EQ(left.faces.size(), 2u);
    // Type 2 is expected here, where one face is matched by several parts of it.
    EXPECT_EQ(left.type, 2);
    for (const QORMathPoint& place : parts) {
      QORFace* const part = Shapes::FaceAt(cut, place);
      EXPECT_EQ(std::ranges::count(left.faces, part), 1);
      EXPECT_EQ(PartnersOf(map, part).faces, std::vector{face});
    }
    EXPECT_EQ(PartnersOf(map, Shapes::FaceAt(body, unhurt)).faces, std::vector{Shapes::FaceAt(cut, unhurt)});
    EXPECT_EQ(PartnersOf(map, Shapes::FaceAt(cut, wall)).type, 0);
  }
}

// A slot and a pocket in one block, two pockets elsewhere in the other: the sides of both are the same all the same.
// Which way round they lie shows only once all faces are tried both ways.
TEST(FacesMap, BlocksWithOtherPocketsMatchSideBySide) {
  QORGeoFactory factory;
  // Cuts the tools out of a fresh block, one after the other.
  const auto block = [&](const std::vector<QORBody*>& tools) {
    QORBody* body = Shapes::Box(&factory, 100, 40, 20);
    for (QORBody* tool : tools) body = Shapes::Combined(&factory, 3, body, tool);
    return body;
  };
  QORBody* const one =
      block({Shapes::Box(&factory, 12, 8, 30, {60, 19, 5}), Shapes::Box(&factory, 9, 60, 30, {48, -5, 7})});
  QORBody* const other =
      block({Shapes::Box(&factory, 7, 8, 30, {57, 14, 7}), Shapes::Box(&factory, 5, 8, 30, {35, 5, 12})});
  const FacesMap map = MapFaces(one, other);
  // The slot goes through the block from side to side and parts the top of the first one, while
  // the top of the other stays whole. The last two places therefore lie on two faces that share
  // one partner. The places at z = 3 are below the floor of the slot, at 7, where the long sides
  // remain.
  for (const QORMathPoint& place :
       {QORMathPoint(0, 20, 10), {100, 20, 10}, {50, 0, 3}, {50, 40, 3}, {50, 20, 0}, {10, 20, 20}, {90, 20, 20}}) {
    SCOPED_TRACE(std::to_string(place[0]) + " " + std::to_string(place[1]) + " " + std::to_string(place[2]));
    EXPECT_EQ(PartnersOf(map, Shapes::FaceAt(one, place)).faces, std::vector{Shapes::FaceAt(other, place)});
  }
}

TEST(FacesMap, WarnsWhereBodiesHaveNoFrame) {
  QORGeoFactory factory;
  const FacesMap map = MapFaces(Shapes::Sphere(&factory, 10), Shapes::Sphere(&factory, 10, {50, 0, 0}));
  // The warning is handed over to the caller, so a smart pointer takes it.
  const std::unique_ptr<QORTopOpInError> warning(map->GetWarning());
  ASSERT_TRUE(warning);
  EXPECT_STREQ(warning->GetKey(), "TopOpInFacesMapInSimilarBodies_ERR_9160");
}

// A box looks the same from six sides: which face is which shows only once both are as large.
TEST(FacesMap, KnowsAPartInInches) {
  QORGeoFactory factory;
  const double inch = 25.4;
  QORBody *box = Shapes::Box(&factory, 10, 20, 30), *large = Shapes::Box(&factory, 10 * inch, 20 * inch, 30 * inch);
  const FacesMap map = MapFaces(box, large);
  EXPECT_FALSE(std::unique_ptr<QORTopOpInError>(map->GetWarning()));
  for (const QORMathPoint& place :
       {QORMathPoint(5, 10, 0), {5, 10, 30}, {5, 0, 15}, {5, 20, 15}, {0, 10, 15}, {10, 10, 15}}) {
    const Partners found = PartnersOf(map, Shapes::FaceAt(box, place));
    ASSERT_EQ(found.faces.size(), 1u);
    EXPECT_EQ(found.type, 1);
    // Opposite sides of a box are alike, so the area is compared and not the place. The side of 10
    // by 20 must find one of 200 × 25.4² = 129032. The tolerance is a millionth of the largest
    // side, which has 20 × 30 = 600 before scaling.
    EXPECT_NEAR(Measures::Area(found.faces[0]), inch * inch * Measures::Area(Shapes::FaceAt(box, place)),
                1e-6 * inch * inch * 600);
  }
}

TEST(FacesMap, TakesWhatItsCallerKnows) {
  // A cube looks the same from all sides: one known face turns it.
  QORGeoFactory factory;
  QORBody *cube = Shapes::Box(&factory, 10, 10, 10), *other = Shapes::Box(&factory, 10, 10, 10, {50, 0, 0});
  QORFace *top = Shapes::FaceAt(cube, {5, 5, 10}), *front = Shapes::FaceAt(cube, {5, 0, 5});
  QORFace *side = Shapes::FaceAt(other, {60, 5, 5}), *floor = Shapes::FaceAt(other, {55, 5, 0});
  const auto listOf = [](std::initializer_list<QORFace*> faces) {
    QORListPtrQORFace list;
    for (QORFace* face : faces) list.Append(face);
    return list;
  };
  const QORTopData data;
  // The operator is made by hand here, as the test asks it before its first run and adds matches
  // in between.
  const FacesMap map(QORCreateTopFacesMapInSimilarBodies(&factory, &data, cube, other));
  int type = 7;
  // A value that differs from the types expected in these tests shows whether a call has written
  // to it: with no face it stays 7, with a face but no run it becomes 0.
  QORListPtrQORFace none;
  map->GetSimilarFaces(nullptr, none, type);
  EXPECT_EQ(type, 7);
  map->GetSimilarFaces(top, none, type);
  EXPECT_EQ(type, 0) << "before the first run";
  EXPECT_EQ(none.Size(), 0);

  map->AddOneMapping(listOf({side}), listOf({top}));          // in either order
  map->AddOneMapping(listOf({front}), listOf({top}));         // both in one body: ignored
  // The top was already given together with the side. Naming it again drops that match, which is
  // why the top is expected to find the floor alone.
  map->AddOneMapping(listOf({front, top}), listOf({floor}));  // replaces the first
  map->Run();
  EXPECT_EQ(PartnersOf(map, top).faces, std::vector{floor});
  // One face may be given several partners, and they come back in the order in which they were
  // listed. The additional parentheses keep the macro from splitting the list at its comma.
  EXPECT_EQ(PartnersOf(map, floor).faces, (std::vector{front, top}));
  EXPECT_EQ(PartnersOf(map, floor).type, 1);

  // It held for that run only.
  map->Run();
  EXPECT_EQ(PartnersOf(map, floor).faces.size(), 1u);
}

// The caller knows one face by its number, from copies of both bodies.
TEST(FacesMap, TellsWhatItWasGivenAndWhatItFound) {
  QORGeoFactory factories[2];
  QORBody *brackets[2], *moved[2];
  QORListPtrQORFace known[2];
  // The same two bodies are built in two factories. The map gets those of the first, while the
  // known faces come from the second and so are other objects with the same numbers.
  for (const int i : {0, 1}) {
    brackets[i] = Bracket(&factories[i]);
    moved[i] = Shapes::Moved(&factories[i], brackets[i], {}, QORMathVector(0, 0, 1), M_PI / 2);
  }
  // A quarter turn about z takes (x, y) to (-y, x), so the place {25, 12, 0} is found again at
  // {-12, 25, 0}.
  known[0].Append(Shapes::FaceAt(brackets[1], {25, 12, 0})), known[1].Append(Shapes::FaceAt(moved[1], {-12, 25, 0}));
  const QORTopData data;
  const FacesMap map(QORCreateTopFacesMapInSimilarBodies(&factories[0], &data, brackets[0], moved[0]));
  map->AddOneMapping(known[0], known[1]);
  QORVUXOutput asked("", 3), found("", 3);
  map->Dump(asked);
  // The match must be listed before the run, by the persistent tags of its faces. The first index
  // picks the list and the second its first face, as lists count from 1.
  const std::string line = "\nNo. of init face matches: 1\n1) " + std::to_string(known[0][1]->GetPersistentTag()) +
                           "  -> " + std::to_string(known[1][1]->GetPersistentTag()) + " \n";
  EXPECT_NE(std::string(asked.Get()).find(line), std::string::npos) << asked.Get();
  map->Run();
  map->DumpOutput(found);
  for (const char* count : {"Nb Perfect Match Faces in Body1 = 8\n", "Nb Perfect Match Faces in Body2 = 8\n"})
    EXPECT_NE(std::string(found.Get()).find(count), std::string::npos) << found.Get();
}

// The same body is given twice, so each face is its own partner.
TEST(FacesMap, FacesThatBodiesShareAreTheirOwnImages) {
  QORGeoFactory factory;
  QORBody* bracket = Bracket(&factory);
  const FacesMap map = MapFaces(bracket, bracket);
  for (QORFace* face : bracket->GetFaces()) EXPECT_EQ(PartnersOf(map, face).faces, std::vector{face});
}

TEST(FacesMap, FailsOnFacets) {
  OneRun run;
  QORBody* box = Shapes::Box(&run.factory, 10, 20, 30);
  QORBody* faceted = run.Result(QORPGMCreateConverterToPolyhedralBody(&run.factory, run.data, box));
  // Without a converted body there would be nothing to hand to the map, so the test stops here.
  ASSERT_TRUE(faceted);
  const FacesMap map(QORCreateTopFacesMapInSimilarBodies(&run.factory, &run.data, box, faceted));
  // The run has to report the failure by its return value, and the map must still answer
  // afterwards, with type 0.
  EXPECT_EQ(map->Run(), 1);
  EXPECT_EQ(PartnersOf(map, box->GetFaces()[1]).type, 0);
}

TEST(FacesMap, AnswersAlikeFromSeveralThreads) {
  // The longer leg asks for signatures; each thread has its own bodies.
  constexpr int threads = 4;
  std::vector<std::vector<int>> answers(threads);
  std::vector<std::thread> running;
  // The vector already has its full size, so the references stay valid while the threads run. Each
  // thread writes to its own element, and no lock is needed.
  for (std::vector<int>& answer : answers)
    running.emplace_back([&answer] {
      QORGeoFactory factory;
      QORBody *bracket = Bracket(&factory), *longer = Bracket(&factory, 66);
      const FacesMap map = MapFaces(bracket, longer);
      const QORListPtrQORFace images = longer->GetFaces();
      for (QORFace* face : bracket->GetFaces()) {
        const Partners partners = PartnersOf(map, face);
        answer.push_back(partners.type);
        // The faces of each thread are objects of their own, so their addresses can't be compared
        // between threads. The position in the thread's own list of faces can.
        for (QORFace* partner : partners.faces)
          answer.push_back(int(std::find(images.begin(), images.end(), partner) - images.begin()));
      }
    });
  // The answers may be read only after all threads have ended.
  for (std::thread& thread : running) thread.join();
  // Eight faces give a type and the position of one partner each, 8 × 2 = 16 numbers. This also
  // rules out that the answers agree because they are empty.
  EXPECT_EQ(answers[0].size(), 16u);
  for (const std::vector<int>& answer : answers) EXPECT_EQ(answer, answers[0]);
}

// No face has the border it had: by their looks, studs were taken for each other, and some faces for none.
TEST(FacesMap, FindsTheFacesOfAPartWhoseEdgesWereAllRounded) {
  QORGeoFactory factory;
  QORBody* const plate = Shapes::StuddedPlate(&factory, 3);
  QORDynFilletRadius radius(0.1);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  // One ribbon takes all edges of the plate, with the same radius for all of them.
  QORDynEdgeFilletRibbon all(plate->GetEdges(), radii, 1, {});
  const std::unique_ptr<QORDynAdvancedFillet> fillet(QORCreateDynAdvancedFillet(&factory, {}, plate));
  fillet->Append(&all);
  fillet->Run();
  const FacesMap map = MapFaces(plate, fillet->GetResult());
  for (QORFace* face : plate->GetFaces()) {
    QORMathPoint place;
    face->GetReferencePoint(place);
    const Partners partners = PartnersOf(map, face);
    ASSERT_EQ(partners.faces.size(), 1u) << place[0] << " " << place[1] << " " << place[2];
    // At a square corner of a flat face, a radius of 0.1 takes 0.1 off both sides. The nearest
    // point that is left is then 0.1 × √2 ≈ 0.141 away, which is still within the limit.
    EXPECT_LT(Measures::Distance(partners.faces[0], place), 0.15);  // a place beside a rounded edge may have gone
  }
}

TEST(FacesMap, IsRecordedAndReplayed) {
  // Two runs of one operator, the second with a known match; also in another size.
  const std::filesystem::path folder = std::filesystem::path(testing::TempDir()) / "FacesMap";
  std::filesystem::create_directories(folder);
  const std::string files[] = {folder / "First.case", folder / "Second.case"}, both = folder / "Both.case";
  {
    // The bodies and the operator live in this block only. The replay below has to do with what is
    // in the files.
    QORGeoFactory factory;
    QORBody *bracket = Bracket(&factory), *longer = Bracket(&factory, 66);
    const QORTopData data;
    const FacesMap map(QORCreateTopFacesMapInSimilarBodies(&factory, &data, bracket, longer));
    // The first recording is made before the known match is added, the second after it, so that
    // the two files differ in this.
    ASSERT_EQ(QORVUXReplayRecord::Run(*map, files[0].c_str()), 0);
    QORListPtrQORFace ends, sides;
    ends.Append(Shapes::FaceAt(bracket, bracketPlaces[1]));
    sides.Append(Shapes::FaceAt(longer, {4, 0, 20}));  // a wrong one, to see that it comes back
    sides.Append(Shapes::FaceAt(longer, {4, 30, 20}));
    map->AddOneMapping(ends, sides);
    ASSERT_EQ(QORVUXReplayRecord::Run(*map, files[1].c_str()), 0);
  }
  std::ofstream joined(both, std::ios::binary);
  for (const std::string& file : files) {  // each starts with the same mark
    std::ifstream one(file, std::ios::binary);
    // The first file is copied whole. In the second, the bytes of one 64-bit number are skipped,
    // so that the mark stands once at the start of the joined file. Comparing addresses tells
    // which file it is.
    if (&file != files) one.seekg(std::streamoff(QORStreamFile::ToBytes(uint64_t(0)).size()));
    joined << one.rdbuf();
  }
  // Closing writes out what is still buffered, as the file is read by its name right after this.
  joined.close();
  for (int ratio : {1, 2}) {
    SCOPED_TRACE(ratio);
    // The stream is a temporary that closes at the end of the statement, so the ratio is in the
    // file before the scenario is set up on this folder.
    std::ofstream(folder / "ScaleRatio") << ratio;
    QORVUXScenario scenario("Test", folder.c_str());
    QORVUXOutput text("", 3);
    EXPECT_EQ(QORVUXReplayHarness::Play(both.c_str(), text), 0) << text.Get();
    EXPECT_EQ(QORVUXReplayHarness::Play(files[1].c_str(), text), 0) << text.Get();  // it stands alone, too
    const std::string told = text.Get();
    // The run without a known match must tell 0, the one with it 1. The second search begins where
    // the first one ended, so the two must come in this order.
    const size_t first = told.find("Multi-Perfect matching faces count matched : 0");
    EXPECT_NE(first, std::string::npos);
    EXPECT_NE(told.find("Multi-Perfect matching faces count matched : 1", first), std::string::npos);
  }
  std::filesystem::remove_all(folder);
}
