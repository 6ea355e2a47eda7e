// What belongs to a run: checks of what is built, counters, previews.
#include <gtest/gtest.h>

#include "Base/Stream.h"
#include "Engine.h"

TEST(Context, MeasuresAndRefusesTightCurves) {
  Engine engine;
  struct {
    QORBody* skin;
    // The least radius of curvature that the body must report. On the torus it is that of the
    // tube, 3, and on the sphere it is the radius itself, 5.
    double radius;
  } cases[] = {{Shapes::Torus(&engine.factory, 10, 3), 3}, {Shapes::Sphere(&engine.factory, 5), 5}};
  for (auto& one : cases) {
    QOREvalBodyExtremeCurvature extremes(&engine.factory, &engine.configuration, one.skin, .5);
    double radius = 0;
    ASSERT_TRUE(extremes.Run());
    ASSERT_TRUE(extremes.GetMinCurvatureRadius(radius));
    EXPECT_NEAR(radius, one.radius, 1e-3);
  }

  QORPersistentBody* const torus = engine.Named(cases[0].skin);
  // The torus curves with a radius of 3 at its tightest, so the limits -1 and 2 let it pass and 4
  // refuses it. A new context for each limit keeps one verdict from touching the next.
  for (const double limit : {-1., 2., 4.}) {
    QORAutoOpConstructionContext context(&engine.oracle, &engine.thread);
    context.SetCurvatureCheckFailureRadius(limit);
    EXPECT_EQ(context.ValidateBody(torus, "TEST"), limit < 3) << limit;
  }
}

TEST(CheckData, AcceptsWhatIsNotWorse) {
  QORQWTAutoBaseCheckData expected, result;
  expected.SetNumberOfSewings(5, 4);
  // Against 5 expected sewings, 5 and 3 are accepted and 7 is not: a lower count is no failure.
  // The second number stays at 4 so that it cannot decide the outcome.
  for (const auto& [sewings, accepted] : {std::pair(5, true), {3, true}, {7, false}}) {
    result.SetNumberOfSewings(sewings, 4);
    EXPECT_EQ(expected.CheckResultCheckData(result, nullptr), accepted) << sewings;
  }
}

TEST(CheckData, ComesBackFromAStream) {
  QORQWTAutoBaseCheckData data, read;
  data.SetNumberOfSewings(5, 4);
  data.SetNumberOfCreatedLinearZones(12);
  QORVUXStream written(1);
  data.Stream(written);
  // The reader below gets the address of this buffer, so the buffer is a named local that outlives
  // it.
  const QORMathStreamBuffer bytes = written.GetBuffer();
  QORVUXStream stream(66, &bytes);
  read.UnStream(stream);
  EXPECT_EQ(read.GetNumberOfSewings(), 5);
  EXPECT_EQ(read.GetNumberOfCreatedLinearZones(), 12);
  // This counter was never set in the data that was written, and -1 keeps it apart from a true
  // count of 0 after the round trip.
  EXPECT_EQ(read.GetNumberOfFailedHardZones(), -1) << "not counted";
  EXPECT_TRUE(read.CheckResultCheckData(data, nullptr));
}

TEST(CheckData, ComparesPreviews) {
  QORGeoFactory factory;
  QORAutoBaseScan row(QORAutoBaseScan::ScanType(2));
  QORListPtrQORAutoBaseScan preview;
  preview.Append(&row);
  QORQWTAutoBaseCheckData expected, same, other;
  row.AddPoint({1, 2, 3}, QORMathK);
  expected.SetCheckPreview(preview), same.SetCheckPreview(preview);
  // The list holds a pointer to this same row. The test therefore needs SetCheckPreview to have
  // kept the row as it was: one point in expected and same, two in other. Were the pointer shared,
  // all three would look equal.
  row.AddPoint({4, 5, 6}, QORMathK);
  other.SetCheckPreview(preview);
  EXPECT_TRUE(expected.CheckResultCheckData(same, &factory));
  EXPECT_FALSE(expected.CheckResultCheckData(other, &factory));
  EXPECT_TRUE(expected.CheckResultCheckData(other, nullptr)) << "without a factory they are not compared";
}

TEST(Scan, RowsBecomeWires) {
  Engine engine;
  QORAutoBaseScan scan(QORAutoBaseScan::ScanType(1));
  for (const QORMathPoint& point : {QORMathPoint(0, 0, 0), QORMathPoint(3, 4, 0)}) scan.AddPoint(point, QORMathK);
  scan.EndOfScan();
  for (double x : {0., 5., 10.}) scan.AddPoint({x, 0, 2}, QORMathK);
  scan.EndOfScan();
  // This last row is not ended, yet it counts as the third scan.
  scan.AddPoint({0, 0, 9}, QORMathK);
  EXPECT_EQ(scan.GetNumberOfScans(), 3);
  EXPECT_EQ(scan.GetNumberOfPointsInScan(2), 3);
  QORBody* const wires = scan.CreateBody(&engine.factory, QORTopData());
  ASSERT_TRUE(wires);
  EXPECT_EQ(wires->GetNbDomains(), 2) << "a point alone is no wire";
  // The first row runs from (0, 0) to (3, 4), which is 5 long, and the second from 0 to 10 along
  // x: 15 together.
  EXPECT_NEAR(Measures::Length(wires), 15, 1e-6);
  const std::unique_ptr<QORAutoBaseScan> copy(scan.Clone());
  EXPECT_TRUE(copy->IsEqualTo(&scan, 0));
  // The point goes to the copy alone, so the two can differ only if Clone shares no rows with its
  // source.
  copy->AddPoint({1, 0, 9}, QORMathK);
  EXPECT_FALSE(copy->IsEqualTo(&scan, 1));
}
