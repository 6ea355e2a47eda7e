// Between the surface of a face and a grid of its control points.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <memory>

#include "Base/Trace.h"
#include "Geometry/Surfaces.h"
#include "Harness/Queries.h"
#include "Harness/Record.h"
#include "Maths/PointSets.h"
#include "QORTopGridToNupbsSurOperator.h"
#include "QORTopNupbsSurToGridOperator.h"
#include "Support/CountBodies.h"
#include "Support/Shapes.h"

namespace {

/// Over the square 0 … 30 at z = 0.
QORMathGridOfPoints FlatGrid(int iU = 4, int iV = 4) {
  // The points are evenly spaced: with four in a row they are at 0, 10, 20 and 30. There must be
  // at least two each way, as the number less one is divided by.
  QORMathGridOfPoints grid(iU, iV);
  for (int i = 0; i < iU; i++)
    for (int j = 0; j < iV; j++) grid.SetPoint(i, j, {30. * i / (iU - 1), 30. * j / (iV - 1), 0});
  return grid;
}

/// One piece from 0 to 30.
QORKnotVector Knots(int iDegree) {
  // Both ends are repeated once more often than the degree. For degree 3 that makes 8 knots and 8
  // - 3 - 1 = 4 control points, so a grid fits when it has one point more than the degree in each
  // direction.
  const double knots[] = {0, 30};
  const int times[] = {iDegree + 1, iDegree + 1};
  return QORKnotVector(iDegree, 2, knots, times);
}

// The operator is made but not run, so that a test can look at what Run returns.
std::unique_ptr<QORTopGridToNupbsSurOperator> ToSurface(QORBody* iBody, QORCell* iFace,
                                                        const QORMathGridOfPoints& iGrid, int iDegreeU = 3,
                                                        int iDegreeV = 3) {
  const QORKnotVector u = Knots(iDegreeU), v = Knots(iDegreeV);
  return std::unique_ptr<QORTopGridToNupbsSurOperator>(
      QORCreateTopGridToNupbsSurOperator(iBody->GetFactory(), QORTopData(), iBody, iFace, iGrid, &u, &v));
}

std::unique_ptr<QORTopNupbsSurToGridOperator> ToGrid(QORBody* iBody, QORCell* iFace) {
  return std::unique_ptr<QORTopNupbsSurToGridOperator>(
      QORCreateTopNupbsSurToGridOperator(iBody->GetFactory(), QORTopData(), iBody, iFace));
}

// Takes the face at the origin. On a body with several faces, such as the open box below, this is
// just one of them.
QORFace* OnlyFace(QORBody* iBody) { return Shapes::FaceAt(iBody, {}); }

}  // namespace

TEST(GridOperators, ABicubicPatchGivesBackItsControlPoints) {
  QORGeoFactory factory;
  QORBody* body = Shapes::SplineFace(&factory);
  QORMathGridOfPoints grid = FlatGrid();
  // In the flat grid this point is {10, 20, 0}. Moving it in all three coordinates, at unequal
  // indices, makes a mix-up of the two directions show.
  grid.SetPoint(1, 2, {11, 19, 7});
  EXPECT_EQ(ToSurface(body, OnlyFace(body), grid)->Run(), 0);

  const auto back = ToGrid(body, OnlyFace(body));
  QORMathGridOfPoints found;
  const QORKnotVector *u, *v;
  // Before the run the grid can be asked for without an error, while the knots are refused and the
  // pointer is set to null.
  EXPECT_EQ(back->GetGridOfPoints(found), 0);
  EXPECT_EQ(back->GetKnotVectors(u, v), 1);
  EXPECT_EQ(u, nullptr);
  ASSERT_EQ(back->Run(), 0);
  // The result of this operator is its grid and its knots; there is no new body, even after a run
  // that went well.
  EXPECT_EQ(back->GetResult(), nullptr);
  back->GetGridOfPoints(found);
  int sizeU, sizeV;
  found.GetSize(sizeU, sizeV);
  // The sizes must be right before the loop below reads points by index.
  ASSERT_EQ(sizeU, 4);
  ASSERT_EQ(sizeV, 4);
  for (int i = 0; i < 4; i++)
    for (int j = 0; j < 4; j++) {
      QORMathPoint expected, point;
      grid.GetPoint(i, j, expected), found.GetPoint(i, j, point);
      EXPECT_NEAR(point.DistanceTo(expected), 0, 1e-9) << i << " " << j;
    }
  ASSERT_EQ(back->GetKnotVectors(u, v), 0);
  EXPECT_EQ(u->GetDegree(), 3);
  EXPECT_EQ(v->GetNumberOfControlPoints(), 4);
}

TEST(GridOperators, ALiftedCornerLiftsTheMiddleByASixtyFourth) {
  QORGeoFactory factory;
  QORBody* body = Shapes::SplineFace(&factory);
  QORFace* face = OnlyFace(body);
  QORMathGridOfPoints grid = FlatGrid();
  // In the middle of a cubic piece the first control point has the weight (1/2)³ = 1/8 in each
  // direction, together 1/64. A corner raised by 4 thus lifts the middle by 4 / 64 = 0.0625. The
  // even spacing keeps x and y at 15.
  grid.SetPoint(0, 0, {0, 0, 4});
  const auto operation = ToSurface(body, face, grid);
  ASSERT_EQ(operation->Run(), 0);
  QORSurface* surface = nullptr;
  operation->GetNupbsSurface(surface);
  // The operator changes the surface that the face already has, so the same object must come back.
  ASSERT_EQ(surface, face->GetSurface());
  QORSurLimits limits;
  surface->GetLimits(limits);
  QORSurParam middle = surface->CreateParam(0, 0);
  // The values are fractions of the range between the limits, so 0.5 is the middle whatever the
  // range is.
  middle.SetParam(0.5, 0.5, limits);
  QORMathPoint point;
  ASSERT_TRUE(surface->EvalPoint(middle, point));
  EXPECT_NEAR(point.DistanceTo({15, 15, 0.0625}), 0, 1e-9);
}

TEST(GridOperators, TellWhatTheyCannotTake) {
  QORGeoFactory factory;
  QORBody *spline = Shapes::SplineFace(&factory), *flat = Shapes::Rectangle(&factory, 10, 10);
  QORBody *box = Shapes::OpenBox(&factory), *weighted = Shapes::SplineFace(&factory);
  std::vector<double> weights(16, 1);
  // One weight that differs from the others makes the surface truly rational. Plain control points
  // could not describe it.
  weights[5] = 2;
  dynamic_cast<QORNupbsSurface*>(OnlyFace(weighted)->GetSurface())
      ->Redefine(Knots(3), Knots(3), 1, FlatGrid(), weights.data());
  QORMathGridOfPoints lost = FlatGrid();
  lost.SetPoint(1, 1, {NAN, 0, 0});
  // The last two numbers are what Run should return, first for writing a grid into the face and
  // then for reading one from it.
  struct Case {
    const char* what;
    QORBody* body;
    QORCell* face;
    QORMathGridOfPoints grid;
    int degreeU, degreeV, toSurface, toGrid;
  };
  // A grid that doesn't fit its degrees gives 2: three points in a direction of degree 3, which
  // needs four. The single row is made directly because FlatGrid would divide by zero. The same
  // spline serves for several rows, so a refused grid must leave it fit to be read, as the 0 at
  // the end of these rows demands.
  const Case cases[] = {
      {"four by three", spline, OnlyFace(spline), FlatGrid(4, 3), 3, 2, 0, 0},
      {"three by four", spline, OnlyFace(spline), FlatGrid(3, 4), 3, 2, 2, 0},
      {"a single row", spline, OnlyFace(spline), QORMathGridOfPoints(1, 3), 3, 2, 2, 0},
      {"a point that is no number", spline, OnlyFace(spline), lost, 3, 3, 2, 0},
      {"a plane", flat, OnlyFace(flat), FlatGrid(), 3, 3, 3, 2},
      {"five faces", box, OnlyFace(box), FlatGrid(), 3, 3, 1, 1},
      {"a face of another body", spline, OnlyFace(flat), FlatGrid(), 3, 3, 1, 1},
      {"no face", spline, nullptr, FlatGrid(), 3, 3, 1, 1},
      {"weights", weighted, OnlyFace(weighted), FlatGrid(), 3, 3, 3, 2},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.what);
    EXPECT_EQ(ToSurface(test.body, test.face, test.grid, test.degreeU, test.degreeV)->Run(), test.toSurface);
    EXPECT_EQ(ToGrid(test.body, test.face)->Run(), test.toGrid);
  }
  // Without a factory there is not even an operator that could report an error.
  EXPECT_EQ(QORCreateTopNupbsSurToGridOperator(nullptr, QORTopData(), spline, OnlyFace(spline)), nullptr);
}

TEST(GridOperators, OnlyTheSurfaceStaysInTheFactory) {
  QORGeoFactory factory;
  QORBody* body = Shapes::SplineFace(&factory);
  const auto operation = ToGrid(body, OnlyFace(body));
  const int before = CountBodies(factory);
  ASSERT_EQ(operation->Run(), 0);
  // Whatever bodies the run needs on its way must be gone again by its end.
  EXPECT_EQ(CountBodies(factory), before);
  QORSurface* surface = nullptr;
  operation->GetNupbsSurface(surface);
  ASSERT_TRUE(surface);
  EXPECT_EQ(surface->GetFactory(), &factory);
}

TEST(GridOperators, RecordedRunsAreReplayedInAnySize) {
  QORGeoFactory factory;
  QORBody* body = Shapes::SplineFace(&factory);
  QORMathGridOfPoints grid = FlatGrid();
  grid.SetPoint(2, 1, {20, 10, -3});
  // The common base class lets one loop record and replay both directions.
  const std::unique_ptr<QORTopOperator> operations[] = {ToSurface(body, OnlyFace(body), grid),
                                                        ToGrid(body, OnlyFace(body))};
  const std::filesystem::path folder = std::filesystem::path(testing::TempDir()) / "GridOperators";
  std::filesystem::create_directories(folder);
  const std::string file = folder / "Grid.case";
  for (const auto& operation : operations) {
    ASSERT_EQ(QORVUXReplayRecord::Run(*operation, file.c_str()), 0);
    for (int ratio : {1, 2}) {
      SCOPED_TRACE(ratio);
      // The temporary stream closes at once, so the ratio can be read when the scenario begins. It
      // is written anew for each size.
      std::ofstream(folder / "ScaleRatio") << ratio;
      QORVUXScenario scenario("Test", folder.c_str());
      QORVUXOutput text("", 3);
      EXPECT_EQ(QORVUXReplayHarness::Play(file.c_str(), text), 0) << text.Get();
    }
  }
  std::filesystem::remove_all(folder);
}
