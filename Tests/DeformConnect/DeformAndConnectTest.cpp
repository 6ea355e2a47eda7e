/*
 * Moves chosen faces of a two-part plate so that a source wire or body comes to lie on a target,
 * then checks shape, area, journal and the points carried along. SplitPlate assembles the plate in
 * the factory of a OneRun, and the operators under test take their data from the same run, whose
 * journal is compared with the result at the end. The last test goes through KeyOfFailure instead,
 * which turns a failing run into the key of its error.
 */
#include <gtest/gtest.h>

#include "Maths/Boxes.h"
#include "Operators/Assemble.h"
#include "QORDeformAndConnectMessages.h"
#include "QORDeformAndConnectOpe.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Replay.h"
#include "Support/Shapes.h"

namespace {

/// A plate 100 x 100, split at x = 50.
QORBody* SplitPlate(OneRun& ioRun) {
  // Both halves are 50 by 100 and have an edge along x = 50. The assembly makes these one, so the
  // plate has 4 + 4 - 1 = 7 edges.
  QORListPtrQORBody halves;
  for (const double x : {0., 50.}) halves.Append(Shapes::Sheet(&ioRun.factory, {x, 0, 0}, {50, 0, 0}, {0, 100, 0}));
  const std::unique_ptr<QORTopOperator> assemble(QORCreateTopAssemble(&ioRun.factory, QORTopData(), halves));
  assemble->Run();
  return assemble->GetResult();
}

// Gives an empty string when the run succeeds. The key is copied before Flush is called, so the
// answer does not depend on the error object afterwards.
std::string KeyOfFailure(QORTopOperator& ioOperator) {
  QORError* const error = VUXTkCompatCtx::Run([&] { ioOperator.Run(); });
  const std::string key = error ? error->GetKey() : "";
  if (error) error->Flush();
  return key;
}

}  // namespace

TEST(DeformAndConnect, HalfAPlateTiltsAboutItsNeighbour) {
  OneRun run;
  QORBody* const plate = SplitPlate(run);
  QORListPtrQORFace half;
  half.Append(Shapes::FaceAt(plate, {75, 50, 0}));
  QORBody* const edge = Shapes::WireOf(plate, {{100, 50, 0}});
  QORBody* const raised = Shapes::Polyline(&run.factory, {{100, 0, 10}, {100, 100, 10}});
  QORDeformAndConnectOpe* const tilt = QORCreateDeformAndConnectOpe(&run.factory, run.data, plate, half, edge, raised);
  run.operation.reset(tilt);
  // One point on the moved edge, one half way to the line that stays, one on that line: they rise
  // by 10, 5 and 0.
  QORListValQORMathPoint points;
  for (const QORMathPoint& point : {QORMathPoint(100, 50, 0), QORMathPoint(75, 20, 0), QORMathPoint(50, 100, 0)})
    points.Append(point);
  tilt->SetPointsToDeform(points);
  EXPECT_TRUE(ReplaysAlike(*tilt));

  QORBody* const result = tilt->GetResult();
  ASSERT_TRUE(result);
  int vertices, edges, faces, volumes;
  result->GetNbCells(vertices, edges, faces, volumes);
  EXPECT_EQ(result->GetNbDomains(), 1);
  EXPECT_EQ(faces, 2);
  EXPECT_EQ(edges, 7);
  EXPECT_TRUE(Measures::IsValid(result));
  // The half that stays keeps 50 x 100; the other becomes a slope hypot(50, 10) = 50.99 long, so
  // 5000 + 5099 in all.
  EXPECT_NEAR(Measures::Area(result), 5000 + std::hypot(50, 10) * 100, 1e-2);
  QOREdge* const shared = Shapes::EdgeAt(result, {50, 50, 0});
  // The sum is near zero only if the edge still reaches both of its old ends.
  EXPECT_LT(Measures::Distance(shared, {50, 0, 0}) + Measures::Distance(shared, {50, 100, 0}), 1e-6);
  EXPECT_TRUE(JournalIsComplete({plate}, result, &run.journal));

  QORListValQORMathPoint images;
  tilt->GetDeformedPoints(images);
  const QORMathPoint expected[] = {{100, 50, 10}, {75, 20, 5}, {50, 100, 0}};
  ASSERT_EQ(images.Size(), 3);
  for (int i = 1; i <= 3; i++) EXPECT_LT(images[i].DistanceTo(expected[i - 1]), 1e-3);
}

TEST(DeformAndConnect, AWholePlateGoesOntoItsCopy) {
  // An empty list of faces must have the same effect as naming both of them.
  for (const bool listed : {true, false}) {
    OneRun run;
    QORBody* const plate = SplitPlate(run);
    QORListPtrQORFace faces;
    if (listed)
      for (const double x : {25., 75.}) faces.Append(Shapes::FaceAt(plate, {x, 50, 0}));
    const std::unique_ptr<QORTopOperator> lift(QORCreateTopAssemble(&run.factory, QORTopData(), [&] {
      QORListPtrQORBody halves;
      for (const double x : {0., 50.}) halves.Append(Shapes::Sheet(&run.factory, {x, 0, 10}, {50, 0, 0}, {0, 100, 0}));
      return halves;
    }()));
    lift->Run();
    QORBody* const result =
        run.Result(QORCreateDeformAndConnectOpe(&run.factory, run.data, plate, faces, plate, lift->GetResult()));
    ASSERT_TRUE(result);
    EXPECT_EQ(result->GetNbDomains(), 1);
    EXPECT_NEAR(Measures::Area(result), 10000, 1e-3);
    QORMathBox box;
    result->GetBox(box);
    // Low and high both at 10 mean that the result is flat as well as lifted.
    EXPECT_NEAR(box.GetLow()[2], 10, 1e-3);
    EXPECT_NEAR(box.GetHigh()[2], 10, 1e-3);
    EXPECT_TRUE(JournalIsComplete({plate}, result, &run.journal));
  }
}

TEST(DeformAndConnect, SaysWhatIsMissing) {
  OneRun run;
  QORBody* const plate = SplitPlate(run);
  QORBody* const line = Shapes::Polyline(&run.factory, {{0, 0, 5}, {0, 100, 5}});
  QORListPtrQORFace foreign;
  foreign.Append(Shapes::FaceAt(Shapes::Rectangle(&run.factory, 5, 5), {1, 1, 0}));
  const auto keyOf = [&](const QORListPtrQORFace& faces, QORBody* source, QORBody* target) {
    const std::unique_ptr<QORTopOperator> deform(
        QORCreateDeformAndConnectOpe(&run.factory, run.data, plate, faces, source, target));
    return KeyOfFailure(*deform);
  };
  EXPECT_TRUE(QORDeformNothingKnown == keyOf({}, nullptr, nullptr).c_str());
  EXPECT_TRUE(QORDeformNotAlike == keyOf({}, plate, line).c_str());
  // Source and target are the same line here, which leaves only the face of another body to
  // complain of.
  EXPECT_TRUE(QORDeformForeignFaces == keyOf(foreign, line, line).c_str());
  const std::unique_ptr<QORTopOperator> ofNothing(
      QORCreateDeformAndConnectOpe(&run.factory, run.data, FreezeQORBody(run.factory.CreateBody()), line, line));
  EXPECT_TRUE(QORDeformNothingThere == KeyOfFailure(*ofNothing).c_str());
}
