#include "Operators/Deformation.h"

#include <gtest/gtest.h>

#include <numbers>

#include "Geometry/Curves.h"
#include "Operators/Assemble.h"
#include "Support/JournalChecker.h"
#include "Support/LooseSheet.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"

namespace {

/// A skin deformed by a map, checked.
QORBody* Deformed(OneRun& ioRun, QORSpaceDeformationMapDefine& ioMap, QORBody* iBody) {
  EXPECT_EQ(ioMap.Run(), 0);
  QORVUXJournalList journal;
  ioRun.operation.reset(QORCreateTopDeformation(&ioRun.factory, {nullptr, &journal}, &ioMap, iBody));
  if (QORError* const error = VUXTkCompatCtx::Run([&] { ioRun.operation->Run(); })) {
    ADD_FAILURE() << error->GetMessageText().CastToCharPtr();
    error->Flush();
  }
  QORBody* const result = ioRun.operation->GetResult();
  EXPECT_TRUE(result);
  if (!result) return nullptr;
  EXPECT_TRUE(Measures::IsValid(result));
  EXPECT_TRUE(JournalIsComplete({iBody}, result, &journal));
  return result;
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
  EXPECT_NEAR(Measures::Area(tilted), std::hypot(50, 10) * 100, 1e-3);
  QORMathPoint image;
  for (const double y : {0., 30., 100.}) {
    ASSERT_TRUE(map->GetEvaluator()->Eval({50, y, 0}, image));
    EXPECT_LT(image.DistanceTo({50, y, 10}), 1e-6);
    ASSERT_TRUE(map->GetEvaluator()->Eval({20, y, 0}, image));
    EXPECT_LT(image.DistanceTo({20, y, 4}), 1e-3);
    EXPECT_LT(Measures::Distance(tilted, image), 1e-3);
  }
}

// The common edge of two faces goes onto an arc, 5.2 high. They are deformed apart, with other wishes for their far
// sides.
TEST(Deformation, NeighboursDeformedApartStillMeet) {
  OneRun run;
  QORBody* const left = Shapes::Sheet(&run.factory, {0, -50, 240}, {50, 0, 0}, {0, 100, 0});
  QORBody* const right = Shapes::Sheet(&run.factory, {50, -50, 240}, {50, 0, 0}, {0, 100, 0});
  const double radius = std::hypot(50, 240);
  QORBody* const roof =
      Shapes::TurnedSheet(&run.factory, {{50, 50, 240}, {60, 50, 240}}, {1, 0, 0}, 2 * std::atan(50. / 240));
  QORBody* const bow = Shapes::WireOf(roof, {{50, 0, radius}});
  QORListPtrQORBody halves;
  for (QORBody* half : {left, right}) {
    const std::unique_ptr<QORMarshDefine> map(QORCreateMarshDefine(&run.factory, run.data, half));
    EXPECT_GT(map->AppendMapping(Shapes::WireOf(half, {{50, 0, 240}}), bow), 0);
    if (half == left)
      map->AppendFixedElement(Shapes::WireOf(half, {{0, 0, 240}}));
    else
      map->AppendTranslation(Shapes::WireOf(half, {{100, 0, 240}}), {0, 0, -20});
    halves.Append(Deformed(run, *map, half));
    EXPECT_LT(Measures::Distance(halves[halves.Size()], {50, 0, radius}), 1e-3);
  }
  QORBody* const whole = run.Result(QORCreateTopAssemble(&run.factory, run.data, halves));
  EXPECT_EQ(whole->GetNbDomains(), 1);
  int vertices, edges, faces, volumes;
  whole->GetNbCells(vertices, edges, faces, volumes);
  EXPECT_EQ(faces, 2);
  EXPECT_EQ(edges, 7);
}

TEST(Deformation, PairsOfPoints) {
  OneRun run;
  QORBody* const cylinder = Shapes::TurnedSheet(&run.factory, {{20, 0, 0}, {20, 0, 50}}, {0, 0, 1}, std::numbers::pi);
  std::vector<QORMathPoint> from, to;
  for (const double angle : {0., 1., 2., std::numbers::pi})
    for (const double z : {0., 25., 50.}) {  // twice as wide
      from.push_back({20 * std::cos(angle), 20 * std::sin(angle), z});
      to.push_back({40 * std::cos(angle), 40 * std::sin(angle), z});
    }
  QORVectorFieldDefine map(&run.factory, run.data, 1000, cylinder);
  const int field = map.AddField(int(from.size()), from.data(), to.data());
  QORBody* const wide = Deformed(run, map, cylinder);
  EXPECT_NEAR(Measures::Area(wide), 40 * std::numbers::pi * 50, 30);
  double inBody, inData;
  EXPECT_EQ(map.GetFieldMeasure(field, inBody, inData), 0);
  EXPECT_NEAR(inData, 20, 1e-9);
  EXPECT_NEAR(inBody, 20, 0.5);
}

// Made to meet its loose edges, the sheet would ripple. Its middle is 4 high.
TEST(Deformation, ASheetBesideItsEdgesKeepsItsShape) {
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
        edge->GetCurve()->EvalPoint(param, from.emplace_back());
        to.push_back(from.back() + QORMathVector(1, 2, 3 + slope * from.back()[0]));
      }
    QORVectorFieldDefine map(&run.factory, run.data, 1000, sheet);
    map.AddField(int(from.size()), from.data(), to.data());
    QORBody* const moved = Deformed(run, map, sheet);
    ASSERT_TRUE(moved);
    EXPECT_LT(Measures::Distance(moved, {21, 22, 7 + 20 * slope}), 1e-4);
  }
}

TEST(Deformation, EdgesMayStillCrossEachOtherAtTheirCorner) {
  const std::pair<double, double> tolerances[] = {{0.0043, 1e-6}, {0.0035, 0.001}};  // of corner and edges
  for (const auto& [corner, edges] : tolerances) {
    SCOPED_TRACE(corner);
    OneRun run;
    QORBody* const square = Shapes::SquareWithCrossedEdges(&run.factory, corner, edges);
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
  map.AppendFixedElement(Shapes::WireOf(box, {{5, 0, 0}, {10, 5, 0}, {5, 10, 0}, {0, 5, 0}}));
  map.AppendMapping(
      Shapes::WireOf(box, {{5, 0, 10}, {10, 5, 10}, {5, 10, 10}, {0, 5, 10}}),
      Shapes::Polyline(&run.factory, {{-2, -2, 12}, {12, -2, 12}, {12, 12, 12}, {-2, 12, 12}, {-2, -2, 12}}));
  QORBody* const bucket = Deformed(run, map, box);
  ASSERT_TRUE(bucket);
  EXPECT_NEAR(Measures::Volume(bucket), 12 * (100 + 196 + 140) / 3., 1);
}

TEST(Deformation, RefusesContradictions) {
  OneRun run;
  QORBody* const plate = Shapes::Rectangle(&run.factory, 50, 100);
  QORMarshDefine map(&run.factory, run.data, plate);
  map.AppendFixedElement(Shapes::WireOf(plate, {{0, 50, 0}}));
  map.AppendTranslation(Shapes::WireOf(plate, {{25, 0, 0}}), {0, 0, 5});  // they share a corner
  QORError* const error = VUXTkCompatCtx::Run([&] { map.Run(); });
  ASSERT_TRUE(error);
  QORListPtrQORVUXDiagnosis places;
  dynamic_cast<QORTopOpInError&>(*error).GetDiagnosisList(places);
  EXPECT_EQ(places.Size(), 1);
  for (QORVUXDiagnosis* place : places) place->Release();
  error->Flush();
}
