/*
 * Bends plates, sheets, wires and solids with space deformation maps and measures whether they end
 * up where the map sends them. A test gives a map its wishes, as edges to hold, move or lay onto a
 * curve, or as pairs of points. Deformed then solves the map, runs the operator on the body and
 * checks validity and journal. The operator stays in the test's OneRun, so its warnings can be
 * read afterwards, and the map can still be evaluated to compare its images with the bent body.
 * Expected numbers come from plain geometry, such as slopes, arcs and frustums.
 */
#include "Operators/Deformation.h"

#include <gtest/gtest.h>

#include <functional>
#include <numbers>

#include "Geometry/Curves.h"
#include "Geometry/SurfaceMaking.h"
#include "Geometry/Surfaces.h"
#include "Operators/Assemble.h"
#include "Support/JournalChecker.h"
#include "Support/LooseSheet.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"
#include "Support/Warnings.h"

namespace {

/// A skin deformed by a map, checked.
QORBody* Deformed(OneRun& ioRun, QORSpaceDeformationMapDefine& ioMap, QORBody* iBody,
                  const std::function<void(QORTopDeformation&)>& iSet = {}) {
  // The map is solved first, because the operator created below bends the body with it. Callers
  // therefore need not run it themselves, and can evaluate it once this function has returned.
  EXPECT_EQ(ioMap.Run(), 0);
  QORVUXJournalList journal;
  QORTopDeformation* const bend = QORCreateTopDeformation(&ioRun.factory, {nullptr, &journal}, &ioMap, iBody);
  // The run takes ownership here, and the former operator goes. The plain pointer is kept because
  // the options are set through the operator's own type.
  ioRun.operation.reset(bend);
  // Options count only if they are set before the run that follows.
  if (iSet) iSet(*bend);
  // An error comes back as a pointer instead of flying through the test. It is reported with its
  // text and flushed, and the missing result is then dealt with below.
  if (QORError* const error = VUXTkCompatCtx::Run([&] { ioRun.operation->Run(); })) {
    ADD_FAILURE() << error->GetMessageText().CastToCharPtr();
    error->Flush();
  }
  QORBody* const result = ioRun.operation->GetResult();
  EXPECT_TRUE(result);
  // Callers that go on to use the result have to expect null.
  if (!result) return nullptr;
  EXPECT_TRUE(Measures::IsValid(result));
  EXPECT_TRUE(JournalIsComplete({iBody}, result, &journal));
  return result;
}

/// The spline below the first face, in u.
const QORKnotVector& KnotsOf(QORBody* iBody) {
  const QORKnotVector *inU = nullptr, *inV = nullptr;
  // The cast to a reference throws if the surface is not such a spline, so a wrong kind of surface
  // fails the test rather than giving wrong numbers. The call fills both directions, of which only
  // u is used.
  dynamic_cast<const QORNupbsSurface&>(*iBody->GetFaces()[1]->GetSurface()).GetKnotVectors(inU, inV);
  return *inU;
}

}  // namespace

TEST(Deformation, AFixedEdgeAndARaisedOne) {
  OneRun run;
  QORBody* const plate = Shapes::Rectangle(&run.factory, 50, 100);
  const std::unique_ptr<QORMarshDefine> map(QORCreateMarshDefine(&run.factory, run.data, plate));
  EXPECT_GT(map->AppendFixedElement(Shapes::WireOf(plate, {{0, 50, 0}})), 0);
  EXPECT_GT(map->AppendMapping(Shapes::WireOf(plate, {{50, 50, 0}}),
                               Shapes::Polyline(&run.factory, {{50, 0, 10}, {50, 100, 10}})),
            0);
  QORBody* const tilted = Deformed(run, *map, plate);
  // The plate keeps its length of 100, while its width becomes the slope over 50 across and 10 up:
  // about 50.99, so an area of about 5099.
  EXPECT_NEAR(Measures::Area(tilted), std::hypot(50, 10) * 100, 1e-3);
  QORMathPoint image;
  for (const double y : {0., 30., 100.}) {
    ASSERT_TRUE(map->GetEvaluator()->Eval({50, y, 0}, image));
    EXPECT_LT(image.DistanceTo({50, y, 10}), 1e-6);
    // Between the held edge and the raised one the rise is linear: 20 of 50 across gives 4 of 10
    // up.
    ASSERT_TRUE(map->GetEvaluator()->Eval({20, y, 0}, image));
    EXPECT_LT(image.DistanceTo({20, y, 4}), 1e-3);
    // The map alone being right is not enough; the skin must pass through the image as well.
    EXPECT_LT(Measures::Distance(tilted, image), 1e-3);
  }
}

TEST(Deformation, WiresGoWhereTheirPlacesGo) {
  OneRun run;
  QORBody* const plate = Shapes::Rectangle(&run.factory, 50, 100);
  const std::unique_ptr<QORMarshDefine> map(QORCreateMarshDefine(&run.factory, run.data, plate));
  map->AppendFixedElement(Shapes::WireOf(plate, {{0, 50, 0}}));
  map->AppendMapping(Shapes::WireOf(plate, {{50, 50, 0}}),
                     Shapes::Polyline(&run.factory, {{50, 0, 10}, {50, 100, 10}}));
  // The map was made for the plate but bends another body, a wire drawn on it. The first leg
  // climbs from 0 to 10 over 50, about 50.99 long. The second runs along the raised edge and stays
  // 40 long.
  QORBody* const moved = Deformed(run, *map, Shapes::Polyline(&run.factory, {{0, 30, 0}, {50, 30, 0}, {50, 70, 0}}));
  EXPECT_NEAR(Measures::Length(moved), std::hypot(50, 10) + 40, 1e-3);
  EXPECT_TRUE(Shapes::VertexAt(moved, {50, 30, 10}));
}

// The common edge of two faces goes onto an arc, 5.2 high. They are deformed apart, with other wishes for their far
// sides.
TEST(Deformation, NeighboursDeformedApartStillMeet) {
  OneRun run;
  QORBody* const left = Shapes::Sheet(&run.factory, {0, -50, 240}, {50, 0, 0}, {0, 100, 0});
  QORBody* const right = Shapes::Sheet(&run.factory, {50, -50, 240}, {50, 0, 0}, {0, 100, 0});
  // The arc about the x axis goes through both ends of the common edge, 50 to either side at the
  // height 240. Its radius is about 245.15, which puts its top 5.15 above the straight edge.
  const double radius = std::hypot(50, 240);
  // The turn starts at y = 50 and ends at y = -50, twice the angle whose tangent is 50/240. The
  // profile starts at x = 50, so the border of the roof there is the wanted arc.
  QORBody* const roof =
      Shapes::TurnedSheet(&run.factory, {{50, 50, 240}, {60, 50, 240}}, {1, 0, 0}, 2 * std::atan(50. / 240));
  QORBody* const bow = Shapes::WireOf(roof, {{50, 0, radius}});
  QORListPtrQORBody halves;
  for (QORBody* half : {left, right}) {
    const std::unique_ptr<QORMarshDefine> map(QORCreateMarshDefine(&run.factory, run.data, half));
    EXPECT_GT(map->AppendMapping(Shapes::WireOf(half, {{50, 0, 240}}), bow), 0);
    // One far side is held and the other goes down by 20, so the two maps have only the arc in
    // common.
    if (half == left)
      map->AppendFixedElement(Shapes::WireOf(half, {{0, 0, 240}}));
    else
      map->AppendTranslation(Shapes::WireOf(half, {{100, 0, 240}}), {0, 0, -20});
    halves.Append(Deformed(run, *map, half));
    // Lists count from 1, so this is the half just appended. The top of the arc must lie on both.
    EXPECT_LT(Measures::Distance(halves[halves.Size()], {50, 0, radius}), 1e-3);
  }
  QORBody* const whole = run.Result(QORCreateTopAssemble(&run.factory, run.data, halves));
  // A single domain shows that the halves were joined and do not merely touch.
  EXPECT_EQ(whole->GetNbDomains(), 1);
  int vertices, edges, faces, volumes;
  whole->GetNbCells(vertices, edges, faces, volumes);
  EXPECT_EQ(faces, 2);
  // Four edges each, less the common one that is now counted once.
  EXPECT_EQ(edges, 7);
}

TEST(Deformation, PairsOfPoints) {
  OneRun run;
  QORBody* const cylinder = Shapes::TurnedSheet(&run.factory, {{20, 0, 0}, {20, 0, 50}}, {0, 0, 1}, std::numbers::pi);
  std::vector<QORMathPoint> from, to;
  // Four angles by three heights make twelve pairs, spread over half a cylinder of the radius 20.
  for (const double angle : {0., 1., 2., std::numbers::pi})
    for (const double z : {0., 25., 50.}) {  // twice as wide
      from.push_back({20 * std::cos(angle), 20 * std::sin(angle), z});
      to.push_back({40 * std::cos(angle), 40 * std::sin(angle), z});
    }
  QORVectorFieldDefine map(&run.factory, run.data, 1000, cylinder);
  const int field = map.AddField(int(from.size()), from.data(), to.data());
  QORBody* const wide = Deformed(run, map, cylinder);
  // Half a cylinder of the radius 40 and the height 50 has an area of about 6283. Between the
  // twelve points the map only comes near that shape, hence the wide margin of 30.
  EXPECT_NEAR(Measures::Area(wide), 40 * std::numbers::pi * 50, 30);
  double inBody, inData;
  EXPECT_EQ(map.GetFieldMeasure(field, inBody, inData), 0);
  // Each given point moves straight outwards from 20 to 40, so the data tell 20 exactly. The
  // measure on the body also sees places between the points and gets more room.
  EXPECT_NEAR(inData, 20, 1e-9);
  EXPECT_NEAR(inBody, 20, 0.5);
}

// Nine points in a row, lifted by 1 and lowered by 1 in turn: calm, the map passes between them. Attenuated, it lifts
// what is near two points that rise by 3, and lets what is far from them stay.
TEST(Deformation, MapsMayBeCalmAndFadeAway) {
  OneRun run;
  const auto riseAt = [&](const std::vector<QORMathPoint>& from, const std::vector<QORMathPoint>& to, double calm,
                          int attenuation, const QORMathPoint& place) {
    // A new map for each question, so no smoothing or attenuation is left over from the one
    // before. It has no body, as only its evaluator is wanted.
    QORVectorFieldDefine map(&run.factory, run.data, 1000, nullptr);
    map.AddField(int(from.size()), from.data(), to.data());
    EXPECT_EQ(map.SetSmoothFactor(calm), 0);
    EXPECT_EQ(map.SetAttenuation(attenuation), 0);
    EXPECT_EQ(map.Run(), 0);
    QORMathPoint image;
    map.GetEvaluator()->Eval(place, image);
    // Coordinates count from 0, unlike the lists, so 2 is the height.
    return image[2] - place[2];
  };
  std::vector<QORMathPoint> row, waves;
  // Even places go up and odd ones down: five times 1 and four times -1, which gives the mean of
  // 1/9 expected below.
  for (int i = 0; i < 9; i++) row.push_back({10. * i, 0, 0}), waves.push_back({10. * i, 0, i % 2 ? -1. : 1.});
  const QORMathPoint beside(40, 0.1, 0);  // the points themselves go where they were told in any case
  // The nearest point is the fifth of the row, at x = 40, which goes up. Without smoothing the map
  // is still at its height 0.1 away.
  EXPECT_NEAR(riseAt(row, waves, 0, 0, beside), 1, 1e-2);
  EXPECT_NEAR(riseAt(row, waves, 1e5, 0, beside), 1. / 9, 1e-2);  // their mean
  const std::vector<QORMathPoint> two = {{0, 0, 0}, {10, 0, 0}}, lifted = {{0, 0, 3}, {10, 0, 3}};
  // Both points make the same move, so without attenuation the map is a plain shift that reaches
  // just as far as 500.
  EXPECT_NEAR(riseAt(two, lifted, 0, 0, {500, 0, 0}), 3, 1e-6);
  // The full rise, so that even the first degree has to stay below it.
  double before = 3;
  for (const int degree : {1, 2, 3}) {
    EXPECT_NEAR(riseAt(two, lifted, 0, degree, two[1]), 3, 1e-6);
    EXPECT_NEAR(riseAt(two, lifted, 0, degree, {500, 0, 0}), 0, 1e-6);
    // Only 5 beyond the second point something of the rise must be left, and less with each higher
    // degree.
    const double near = riseAt(two, lifted, 0, degree, {15, 0, 0});
    EXPECT_TRUE(near > 0 && near < before) << degree << ": " << near;
    before = near;
  }
}

// Made to meet its loose edges, the sheet would ripple. Its middle is 4 high.
TEST(Deformation, ASheetBesideItsEdgesKeepsItsShape) {
  // With the slope 0 the sheet is merely shifted; with 0.1 it is tilted too, as the rise grows
  // with x.
  for (const double slope : {0., 0.1}) {
    SCOPED_TRACE(slope);
    OneRun run;
    QORBody* const sheet = Shapes::LooseSheet(&run.factory, 0.009);
    std::vector<QORMathPoint> from, to;
    for (QOREdge* edge : sheet->GetEdges())
      for (int i = 0; i < 10; i++) {
        QORCrvLimits limits;
        edge->GetLimits(limits);
        QORCrvParam param;
        param.SetParam(i / 10., limits);
        // The new point is filled in place at the end of the list, and the next line reads it from
        // there to make its target.
        edge->GetCurve()->EvalPoint(param, from.emplace_back());
        to.push_back(from.back() + QORMathVector(1, 2, 3 + slope * from.back()[0]));
      }
    QORVectorFieldDefine map(&run.factory, run.data, 1000, sheet);
    map.AddField(int(from.size()), from.data(), to.data());
    QORBody* const moved = Deformed(run, map, sheet);
    ASSERT_TRUE(moved);
    // The middle (20, 20, 4) moves by 1, 2 and 3 plus the slope times 20. For the slope 0.1 that
    // is (21, 22, 9).
    EXPECT_LT(Measures::Distance(moved, {21, 22, 7 + 20 * slope}), 1e-4);
  }
}

TEST(Deformation, EdgesMayStillCrossEachOtherAtTheirCorner) {
  // The first pair leaves nearly all the room to the corner, the second shares it between the
  // corner and its edges.
  const std::pair<double, double> tolerances[] = {{0.0043, 1e-6}, {0.0035, 0.001}};  // of corner and edges
  for (const auto& [corner, edges] : tolerances) {
    SCOPED_TRACE(corner);
    OneRun run;
    QORBody* const square = Shapes::SquareWithCrossedEdges(&run.factory, corner, edges);
    // All four corners go up by 1, so the shape itself does not change and only the tolerances are
    // put to the test.
    const QORMathPoint from[] = {{0, 0, 0}, {10, 0, 0}, {10, 10, 0}, {0, 10, 0}},
                       to[] = {{0, 0, 1}, {10, 0, 1}, {10, 10, 1}, {0, 10, 1}};
    QORVectorFieldDefine map(&run.factory, run.data, 100, square);
    map.AddField(4, from, to);
    EXPECT_TRUE(Deformed(run, map, square));
  }
}

// The top of a box goes up by 2 and grows by 2 on each side.
TEST(Deformation, ASolidStaysOne) {
  OneRun run;
  QORBody* const box = Shapes::Box(&run.factory, 10, 10, 10);
  QORMarshDefine map(&run.factory, run.data, box);
  // Each edge is picked by its midpoint: all four of the bottom, then all four of the top.
  map.AppendFixedElement(Shapes::WireOf(box, {{5, 0, 0}, {10, 5, 0}, {5, 10, 0}, {0, 5, 0}}));
  // The target is one closed line, so its first point is given again at the end. It runs from -2
  // to 12 both ways, a square of 14 at the height 12.
  map.AppendMapping(
      Shapes::WireOf(box, {{5, 0, 10}, {10, 5, 10}, {5, 10, 10}, {0, 5, 10}}),
      Shapes::Polyline(&run.factory, {{-2, -2, 12}, {12, -2, 12}, {12, 12, 12}, {-2, 12, 12}, {-2, -2, 12}}));
  QORBody* const bucket = Deformed(run, map, box);
  ASSERT_TRUE(bucket);
  // A frustum 12 high: the bottom is 100, the top 14 * 14 = 196, and the root of their product
  // 140. That makes 1744.
  EXPECT_NEAR(Measures::Volume(bucket), 12 * (100 + 196 + 140) / 3., 1);
}

TEST(Deformation, RefusesContradictions) {
  OneRun run;
  QORBody* const plate = Shapes::Rectangle(&run.factory, 50, 100);
  QORMarshDefine map(&run.factory, run.data, plate);
  map.AppendFixedElement(Shapes::WireOf(plate, {{0, 50, 0}}));
  // At (0, 0, 0) the held edge says stay and this one says rise by 5, which no map can satisfy.
  map.AppendTranslation(Shapes::WireOf(plate, {{25, 0, 0}}), {0, 0, 5});  // they share a corner
  QORError* const error = VUXTkCompatCtx::Run([&] { map.Run(); });
  ASSERT_TRUE(error);
  QORListPtrQORVUXDiagnosis places;
  // The cast throws if the error is of another kind. The list has to be read before the error is
  // flushed below.
  dynamic_cast<QORTopOpInError&>(*error).GetDiagnosisList(places);
  EXPECT_EQ(places.Size(), 1);
  // Each diagnosis in the list is released by the caller.
  for (QORVUXDiagnosis* place : places) place->Release();
  error->Flush();
}

// Its borders stay flat, its middle is to go up by 4 and places 10 beside it stay: the map does that, a plate held at
// its borders knows nothing of it, and one cubic can only rise a little.
TEST(Deformation, TheInsideOfAFaceGoesInOneOfThreeWays) {
  double heights[4];
  for (const int type : {0, 1, 2, 3}) {
    OneRun run;
    QORBody* const plate = Shapes::Rectangle(&run.factory, 60, 60);
    // A grid of 7 by 7 points, all told to stay but the one in the middle.
    std::vector<QORMathPoint> from, to;
    for (int x = 0; x <= 60; x += 10)
      for (int y = 0; y <= 60; y += 10) {
        from.push_back({double(x), double(y), 0});
        to.push_back({double(x), double(y), x == 30 && y == 30 ? 4. : 0.});
      }
    QORVectorFieldDefine map(&run.factory, run.data, 1000, plate);
    map.AddField(int(from.size()), from.data(), to.data());
    QORBody* const bent =
        Deformed(run, map, plate, [&](QORTopDeformation& bend) { bend.SetGeometricalApplyType(type); });
    ASSERT_TRUE(bent);
    QORMathPoint image;
    // Asked only after the operator has run: the map gets the same points each time, yet its
    // answer depends on the type that was set on the operator.
    ASSERT_TRUE(map.GetEvaluator()->Eval({30, 30, 0}, image));
    EXPECT_LT(Measures::Distance(bent, image), 1e-4);
    heights[type] = image[2];
  }
  EXPECT_NEAR(heights[0], 4, 0.01);
  // Types 0 and 2 follow the map up to 4, type 3 is the plate that stays flat, and type 1 the
  // single cubic that misses the height by more than 1.
  EXPECT_EQ(heights[2], heights[0]);
  EXPECT_NEAR(heights[3], 0, 1e-4);
  EXPECT_GT(std::abs(heights[1] - heights[0]), 1);
}

// A plate whose corner goes up by 4, bent by its borders alone: with one cell a spline needs the degree 5. What cannot
// be as light as somebody wants is told.
TEST(Deformation, SurfacesAreAsLightAsAsked) {
  // The last two strategies ask for what cannot be had: one cell with a degree of at most 4, and
  // at most one cell with the same degree. Both are expected to give a warning and a surface with
  // more freedom than was asked.
  const QORApproxStrategy light{8, 64, false, false, 0.1, false}, oneCell{8, 64, false, true, 0.1, false},
      lowDegree{4, 64, false, true, 0.1, false}, tooFew{4, 1, false, false, 0.1, false};
  struct Case {
    const char* name;
    const QORApproxStrategy* strategy;
    // Bounds rather than exact values, so the approximation may choose its own way within them.
    int leastDegree, mostCells;
    size_t warnings;
  };
  for (const Case& one :
       {Case{"usual", nullptr, 3, 64, 0}, Case{"light", &light, 3, 4, 0}, Case{"one cell", &oneCell, 4, 1, 0},
        Case{"low degree", &lowDegree, 3, 64, 1}, Case{"too few cells", &tooFew, 3, 64, 1}}) {
    SCOPED_TRACE(one.name);
    OneRun run;
    QORBody* const plate = Shapes::Rectangle(&run.factory, 40, 40);
    const QORMathPoint from[] = {{0, 0, 0}, {40, 0, 0}, {40, 40, 0}, {0, 40, 0}},
                       to[] = {{0, 0, 0}, {40, 0, 0}, {40, 40, 4}, {0, 40, 0}};
    QORVectorFieldDefine map(&run.factory, run.data, 100, plate);
    map.AddField(4, from, to);
    QORBody* const bent = Deformed(run, map, plate, [&](QORTopDeformation& bend) {
      bend.SetGeometricalApplyType(QORFDFByPlateFeType), bend.SetApproxStrategy(one.strategy);
    });
    ASSERT_TRUE(bent);
    // With straight borders and one corner up by 4, the middle gets half of a half of it, which is
    // 1.
    EXPECT_LT(Measures::Distance(bent, {20, 20, 1}), 1e-3);
    EXPECT_GE(KnotsOf(bent).GetDegree(), one.leastDegree);
    // The cells lie between the knots, so there is one less of them.
    EXPECT_LE(KnotsOf(bent).GetNumberOfKnots() - 1, one.mostCells);
    // Deformed has left the operator in the run, which is why its warnings can still be read.
    EXPECT_EQ(WarningsOf(*run.operation).size(), one.warnings);
  }
}

// The sheet has the degree 2. A looser tolerance needs fewer cells, a closer one more.
TEST(Deformation, SurfacesMayKeepTheirDegreeAndFollowLooselyOrClosely) {
  const auto knots = [](const QORApproxStrategy* strategy, double tolerance) {
    OneRun run;
    QORBody* const sheet = Shapes::LooseSheet(&run.factory, 1e-5);
    // The fifth point lifts the middle from 4 to 6, while the sixth holds a place on the sheet at
    // 2.25. The corners stay.
    const QORMathPoint from[] = {{0, 0, 0}, {40, 0, 0}, {40, 40, 0}, {0, 40, 0}, {20, 20, 4}, {10, 10, 2.25}},
                       to[] = {{0, 0, 0}, {40, 0, 0}, {40, 40, 0}, {0, 40, 0}, {20, 20, 6}, {10, 10, 2.25}};
    QORVectorFieldDefine map(&run.factory, run.data, 100, sheet);
    map.AddField(6, from, to);
    QORBody* const bent = Deformed(run, map, sheet, [&](QORTopDeformation& bend) {
      bend.SetApproxTolerance(tolerance), bend.SetApproxStrategy(strategy);
    });
    // Plain numbers are returned, since the body and its run end with this call. The pair of zeros
    // for a missing result fails the checks of the degree.
    return bent ? std::pair(KnotsOf(bent).GetDegree(), KnotsOf(bent).GetNumberOfKnots()) : std::pair(0, 0);
  };
  // The two differ only in the third field, which asks to keep the degree.
  const QORApproxStrategy sameDegree{8, 64, true, false, 0.1, false}, light{8, 64, false, false, 0.1, false};
  EXPECT_EQ(knots(&sameDegree, 0.1).first, 2);
  EXPECT_EQ(knots(nullptr, 0.1).first, 3);
  EXPECT_LT(knots(&light, 0.1).second, knots(nullptr, 0.1).second);
  EXPECT_GT(knots(nullptr, 1e-6).second, knots(nullptr, 0.1).second);
}

// The sheet lies loosely beside its edges, two of which get a step of 0.1. Over 0.6 it can follow, over 0.2 it cannot.
TEST(Deformation, WiderGapsAreTold) {
  for (const bool isAsked : {false, true})
    for (const double width : {0.6, 0.2}) {
      SCOPED_TRACE(width);
      OneRun run;
      QORBody* const sheet = Shapes::LooseSheet(&run.factory, 0.009);
      std::vector<QORMathPoint> from, to;
      // The steps are on two opposite borders, six places on each. For the width 0.6 the rise of
      // 0.1 takes place between 19.7 and 20.3, for 0.2 between 19.9 and 20.1, which is three times
      // as steep.
      for (const double y : {0., 40.})
        for (const double x : {0., 10., 20 - width / 2, 20 + width / 2, 30., 40.})
          from.push_back({x, y, 0.009}), to.push_back({x, y, x > 20 ? 0.109 : 0.009});
      QORVectorFieldDefine map(&run.factory, run.data, 1000, sheet);
      map.AddField(int(from.size()), from.data(), to.data());
      // A gap is no failure: the result must be there and valid in all four cases.
      ASSERT_TRUE(Deformed(run, map, sheet, [&](auto& bend) { bend.SetWarningNewGaps(isAsked); }));
      // The condition counts as 0 or 1, so the one warning is due only when it was asked for and
      // the step is the steep one.
      EXPECT_EQ(WarningsOf(*run.operation).size(), isAsked && width < 0.5);
    }
}
