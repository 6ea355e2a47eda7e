/*
 * Runs QORFuzzySurfaceOffsetOper on small skins and compares the results with areas, volumes and
 * distances worked out by hand. The exact type must give one face, and the Poly types give
 * triangles. Offset, deviation and type are set before the run; result, error, warning and
 * deviation are read after it. DistancesOf measures from the result to the skin only, so area and
 * a known place on the offset are checked too, to notice parts that are absent.
 */
#include <gtest/gtest.h>

#include <numbers>

#include "Meshes/Tessellation.h"
#include "Operators/Assemble.h"
#include "QORFuzzyOffsetMessages.h"
#include "QORFuzzySurfaceOffsetOper.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OlderRecord.h"
#include "Support/OneRun.h"
#include "Support/Replay.h"
#include "Support/Shapes.h"
#include "Topology/Queries.h"

namespace {

constexpr double kPi = std::numbers::pi;

/// Largest and least distance from the vertices of a mesh of one body to another body.
std::pair<double, double> DistancesOf(QORBody* iResult, QORBody* iSkin, double iStep) {
  const QORVar<QORIPolyMesh> mesh = QORPolyMeshImpl::New();
  // Gives up the reference from New; the handle holds its own, which keeps the mesh alive to the
  // end of the function.
  mesh->Release();
  const QORTessSettings settings(0.05, iStep, QORPI / 4, 0, 2, 3, "");
  EXPECT_LE(QORTessPolyMeshTessellator().Compute(iResult, settings, mesh, nullptr, ""), 1);
  double least = HUGE_VAL, most = 0;
  QORMathPoint point;
  for (int v = 1; v <= mesh->GetMaxVertex(); v++) {
    // Vertices are numbered from 1, and a number without a position is passed over.
    if (mesh->GetPosition(v, point) != S_OK) continue;
    const double distance = Measures::Distance(iSkin, point);
    least = std::min(least, distance), most = std::max(most, distance);
  }
  return {least, most};
}

}  // namespace

TEST(FuzzySurfaceOffset, OneFaceNearTheOffset) {
  QORGeoFactory factory;
  // A frame 100 x 100, 2 wide: its inner border is nearly as long as the outer one.
  const QORMathPoint corners[] = {{0, 0, 0}, {100, 0, 0}, {100, 100, 0}, {0, 100, 0}, {0, 0, 0}};
  QORListPtrQORBody bars;
  for (int i = 0; i < 4; i++) {
    // The sides are 100 long, so along has length 1, and in is along turned a quarter to the left,
    // into the frame. The ends are mitred: the first bar is (0, 0), (100, 0), (98, 2), (2, 2), and
    // its slanted ends fit the neighbours.
    const QORMathVector along = (corners[i + 1] - corners[i]) / 100, in(-along[1], along[0], 0);
    bars.Append(Shapes::FlatFace(
        &factory, {corners[i], corners[i + 1], corners[i + 1] + (in - along) * 2, corners[i] + (in + along) * 2}));
  }
  const std::unique_ptr<QORTopOperator> frame(QORCreateTopAssemble(&factory, {}, bars));
  frame->Run();
  struct Case {
    const char* name;
    QORBody* skin;
    double offset, area;
    QORMathPoint onIt;  // a place of the true offset
  };
  // The areas are those of the true offset. The half cylinder grows from radius 50 to 60. The open
  // box has five walls of 100, eight quarter cylinders of radius 2 and length 10 with 10 * pi
  // each, and four eighths of a ball with 2 * pi each. The frame is the square less its opening of
  // 96 x 96.
  const Case cases[] = {
      {"plate", Shapes::Rectangle(&factory, 100, 100), 10, 10000, {50, 50, 10}},
      {"half cylinder",
       Shapes::TurnedSheet(&factory, {{50, 0, 0}, {50, 0, 100}}, {0, 0, 1}, kPi),
       10,
       60 * kPi * 100,
       {0, 60, 50}},
      // All five walls on one face. Outside, edges and corners are round: 8 quarters of cylinders, 4 eighths of a ball.
      {"open box", Shapes::OpenBox(&factory), 2, 500 + 80 * kPi + 8 * kPi, {5, 5, -2}},
      {"a narrow frame", frame->GetResult(), 5, 10000 - 96 * 96, {50, 1, 5}},
      {"with a hole", Shapes::RectangleWithHole(&factory), 3, 400 - 25 * kPi, {2, 2, 3}},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.name);
    QORVUXJournalList journal;
    QORFuzzySurfaceOffsetOper offset({nullptr, &journal}, test.skin);
    offset.SetClientOffsetValue(test.offset);
    // A tenth of the offset, so the distances checked below must lie between 0.9 and 1.1 times it:
    // 9 to 11 for the plate.
    const double deviation = 0.1 * std::abs(test.offset);
    offset.SetDeviationAllowed(deviation);
    EXPECT_TRUE(ReplaysAlike(offset));
    QORBody* const result = offset.GetResult();
    ASSERT_TRUE(result);
    int vertices, edges, faces, volumes;
    result->GetNbCells(vertices, edges, faces, volumes);
    EXPECT_EQ(faces, 1);
    EXPECT_TRUE(Measures::IsValid(result));
    // This also shows that openings stay open: a filled frame would have 10000 instead of 784.
    EXPECT_NEAR(Measures::Area(result), test.area, 0.04 * test.area);
    EXPECT_LT(Measures::Distance(result, test.onIt), deviation);
    const auto [least, most] = DistancesOf(result, test.skin, std::abs(test.offset) / 2);
    EXPECT_GT(least, std::abs(test.offset) - deviation);
    EXPECT_LT(most, std::abs(test.offset) + deviation);
    EXPECT_TRUE(JournalIsComplete({}, result, &journal, {test.skin}));
  }
}

TEST(FuzzySurfaceOffset, SaysWhatItCannotDo) {
  QORGeoFactory factory;
  QORBody* const plate = Shapes::Rectangle(&factory, 100, 100);
  QORBody* const tube = Shapes::TurnedSheet(&factory, {{20, 0, 0}, {20, 0, 50}}, {0, 0, 1}, 2 * kPi);
  struct Case {
    const char* name;
    QORBody* skin;
    double offset, deviation;
    const QORMessageKey& key;
    // A pointer, unlike key, because it is null where the error is to carry no diagnosis.
    const QORMessageKey* place;  // the last one
    int error;
    QORFuzzySurfaceOffsetOperType type = ExactRoughOffset;
  };
  // The sign follows the orientation of the skin. For the solid box a positive offset goes
  // inwards, and 6 from both sides of a width of 10 leaves nothing. A negative one goes round the
  // box and closes on itself, so it is no sheet. The open tube fails as a sheet because it has two
  // separate borders.
  const Case cases[] = {
      {"no deviation", plate, 10, 5e-9, QORFuzzyDeviationTooSmall, nullptr, 1},
      {"any deviation", plate, 10, HUGE_VAL, QORFuzzyFailed, nullptr, 12},
      {"less than the mesh may stray", plate, 10, 0.1, QORFuzzyDeviationTooSmall, nullptr, 1},
      {"open tube", tube, 5, 1, QORFuzzySkinIsNoSheet, &QORFuzzySeveralBorders, 3},
      {"three faces on one edge", Shapes::ThreeFacesOnOneEdge(&factory), 1, 0.5, QORFuzzySkinIsNoSheet,
       &QORFuzzyBranches, 3},
      {"thinner than the grid", plate, 1e-4, 1, QORFuzzyOffsetBelow, nullptr, 11, PolyThickSurface},
      {"finer than the grid", Shapes::Rectangle(&factory, 1000, 1000), 5, 0.101, QORFuzzyDeviationBelow, nullptr, 1,
       PolyThickSurface},
      {"no such type", plate, 5, 1, QORFuzzyFailed, nullptr, 12, QORFuzzySurfaceOffsetOperType(7)},
      {"inside a box", Shapes::Box(&factory, 10, 10, 10), 6, 0.5, QORFuzzyNothingLeft, nullptr, 2},
      {"round a box", Shapes::Box(&factory, 10, 10, 10), -5, 1, QORFuzzySkinIsNoSheet, nullptr, 7},
      // In cells of the deviation this took minutes.
      {"round a hall", Shapes::Box(&factory, 2e4, 2e4, 1e4), -5, 1, QORFuzzySkinIsNoSheet, nullptr, 7},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.name);
    // Taken when all skins exist already and before the operator is made, so whatever this run
    // adds comes after it.
    const unsigned newest = factory.GetNewestTag();
    QORFuzzySurfaceOffsetOper offset(QORTopData(), test.skin);
    offset.SetClientOffsetValue(test.offset);
    offset.SetDeviationAllowed(test.deviation);
    offset.SetTypeOfOperation(test.type);
    QORError* const error = VUXTkCompatCtx::Run([&] { offset.Run(); });
    ASSERT_TRUE(error);
    EXPECT_TRUE(test.key == error->GetKey()) << error->GetKey();
    EXPECT_EQ(offset.GetError(), test.error);
    EXPECT_FALSE(offset.GetResult());
    QORListPtrQORVUXDiagnosis places;
    dynamic_cast<QORTopOpInError&>(*error).GetDiagnosisList(places);
    EXPECT_EQ(places.Size() > 0, bool(test.place));
    // The list counts from 1, so its size is the index of the last entry. A null place is tested
    // first, which keeps an empty list from being indexed.
    EXPECT_TRUE(!test.place || *test.place == places[places.Size()]->GetKey());
    for (QORVUXDiagnosis* place : places) {
      QORListPtrQORBody bodies, context;
      place->GetLocation(bodies, context);
      EXPECT_EQ(bodies.Size(), 1);
      place->Release();
    }
    error->Flush();
    // Checked while the operator still exists: a failed run has to clear away its own objects and
    // not leave that to the destructor.
    EXPECT_FALSE(factory.Next(factory.FindObjectFromTag(newest), 0)) << "the factory is as it was";
  }
}

TEST(FuzzySurfaceOffset, Triangles) {
  QORGeoFactory factory;
  QORBody* const plate = Shapes::Rectangle(&factory, 100, 100);
  struct Case {
    const char* name;
    QORFuzzySurfaceOffsetOperType type;
    double area, volume;
  };
  // All round, the plate grows by 2 on both sides. That adds four half cylinders along the edges,
  // together 800 * pi in area and in volume, and four quarter balls at the corners, which make one
  // ball of radius 2. Thick is a plain slab of 100 x 100 x 2, whose four narrow sides add 800 to
  // the area.
  const Case cases[] = {
      {"skin", PolyRoughOffset, 10000, 0},
      {"all round", PolyEnvelopOffset, 20000 + 800 * kPi + 16 * kPi, 40000 + 800 * kPi + 32 * kPi / 3},
      {"thick", PolyThickSurface, 20800, 20000},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.name);
    QORVUXJournalList journal;
    QORFuzzySurfaceOffsetOper offset({nullptr, &journal}, plate);
    offset.SetClientOffsetValue(2);
    offset.SetDeviationAllowed(0.5);
    offset.SetTypeOfOperation(test.type);
    EXPECT_TRUE(ReplaysAlike(offset));
    QORBody* const result = offset.GetResult();
    ASSERT_TRUE(result);
    EXPECT_TRUE(QORTopTools::IsAVUXPolyhedralTopology(result));
    EXPECT_TRUE(result->IsSound());
    EXPECT_NEAR(Measures::Area(result), test.area, 0.02 * test.area);
    const std::unique_ptr<QORDynMassProperties3D> mass(QORDynCreateMassProperties3D(QORTopData(), result));
    // An open skin encloses nothing, so its volume is not asked for, and 0 is compared with 0 at a
    // tolerance of 0.
    EXPECT_NEAR(test.volume ? mass->GetVolume() : 0, test.volume, 0.02 * test.volume);
    EXPECT_TRUE(JournalIsComplete({}, result, &journal, {plate}));
  }
}

TEST(FuzzySurfaceOffset, TrianglesKeepTheDeviationInCorners) {
  QORGeoFactory factory;
  for (const double allowed : {1.0, 0.5}) {  // the corners inside the box ask for finer cells than its size does
    QORFuzzySurfaceOffsetOper offset(QORTopData(), Shapes::OpenBox(&factory));
    offset.SetClientOffsetValue(2);
    offset.SetDeviationAllowed(allowed);
    offset.SetTypeOfOperation(PolyThickSurface);
    offset.Run();
    ASSERT_TRUE(offset.GetResult());
    double most;
    int points;
    QORListValQORMathPoint beyond;
    QORRawColldouble deviations;
    EXPECT_EQ(offset.GetMaxDeviation(most, points, beyond, deviations), S_OK);
    // The operator's own measure is used, and reaching the allowed deviation exactly still passes.
    EXPECT_LE(most, allowed);
    EXPECT_FALSE(std::unique_ptr<QORTopOpInError>(offset.GetWarning()));
  }
}

// The first records always hold an offset, and know no type of operation.
TEST(FuzzySurfaceOffset, FirstRecordsAreRead) {
  QORGeoFactory factory;
  // No offset is set on this operator, so the height of 10 found at the end can only come from the
  // record.
  QORFuzzySurfaceOffsetOper offset({}, Shapes::Rectangle(&factory, 100, 100));
  const OlderRecord again(offset, "", 2, [](QORVUXStream& ioStream) {
    // The order of the writes is the format: version, deviation, offset, two booleans, a double
    // and a short. The lengths are listed as integers but written as doubles.
    ioStream.WriteShort(0, "VUXRepVersion");
    for (const double length : {1, 10}) ioStream.WriteDouble(length);  // deviation and offset
    for (const bool wish : {true, false}) ioStream.WriteBoolean(wish);
    ioStream.WriteDouble(1), ioStream.WriteShort(0);
  });
  // The plate lies at z = 0, so its middle moves to the recorded offset of 10, give or take the
  // recorded deviation of 1.
  EXPECT_NEAR(Measures::Middle(again.Run())[2], 10, 1);
}
