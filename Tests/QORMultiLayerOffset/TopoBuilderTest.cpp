#include <gtest/gtest.h>

#include <cmath>

#include "Laminates.h"
#include "MultiLayer/DebugAttributes.h"
#include "MultiLayer/ProjectPilot.h"
#include "QORMultiLayerTopoBuilderOpe.h"
#include "Support/OneRun.h"
#include "Support/Replay.h"
#include "Topology/Objects.h"

namespace {

using Result = std::unique_ptr<QORMultiLayerTopoResultImpl>;

Result Build(const TestLaminate& laminate, const QORTopData& data, std::string* warning = nullptr) {
  const auto builder = laminate.On(QORCreateMultiLayerTopoBuilderOpe(laminate.skin->GetFactory(), data, laminate.skin));
  for (const double size : {2., 1.}) EXPECT_TRUE(ReplaysAlike(*builder, size)) << size;
  if (const std::unique_ptr<QORTopOpInError> told(builder->GetWarning()); told && warning) {
    QORListPtrQORVUXDiagnosis messages;
    told->GetDiagnosisList(messages);
    for (QORVUXDiagnosis* message : messages) *warning = message->GetKey(), message->Release();
  }
  QORMultiLayerTopoResultImpl* result;
  builder->GetTopoResult(result);
  return Result(result);
}

/// How far the corner of a layer at a place has moved; −1 when there is none.
double MoveAt(const QORMultiLayerTopoResultImpl& result, int layer, const QORMathPoint& place) {
  std::vector<int> points;
  result.GetPolygonPointsOfLayer(layer, points);
  for (int id : points) {
    QORMathPoint base, moved;
    unsigned char isCorner;
    result.GetBaseCoordinates(id, base), result.GetOffsetCoordinates(id, moved), result.IsCorner(id, isCorner);
    if (isCorner && base.DistanceTo(place) < 1e-6) return moved.DistanceTo(base);
  }
  return -1;
}

struct DividedFaces {  // zones are kept
  DividedFaces() { SetMLOProjectLevel(QORMLOProjectPilot::MLO_BORDERWAVES, 1); }
  ~DividedFaces() { SetMLOProjectToDefaultLevel(QORMLOProjectPilot::MLO_BORDERWAVES); }
};

}  // namespace

TEST(TopoBuilder, TellsWhereTheCornersOfLayersLie) {
  OneRun run;
  TestLaminate plate(Shapes::Rectangle(&run.factory, 100, 60));
  plate.Lay({1, 2}, {0, 2});
  const Result result = Build(plate, run.data);
  EXPECT_EQ(result->GetData()._polygonList.size(), 2u);
  QORFace* const face = plate.skin->GetFaces()[1];
  QORMLOTopoFace *byFace = nullptr, *byTag = nullptr;
  EXPECT_EQ(result->GetTopoFace(face, byFace), S_OK);
  EXPECT_EQ(result->GetTopoFaceOfCell(int(face->GetPersistentTag()), byTag), S_OK);
  EXPECT_EQ(byTag, byFace);
  EXPECT_EQ(result->GetTopoFaceOfCell(-1, byTag), E_FAIL);
  std::vector<QORMLOPolygonPoint*> corners;
  result->GetData().GetCornerPolygonPoints(corners);
  EXPECT_EQ(corners.size(), 8u);
  for (const QORMathPoint& place : {QORMathPoint(0, 0, 0), {100, 0, 0}, {100, 60, 0}, {0, 60, 0}}) {
    EXPECT_NEAR(MoveAt(*result, 1, place), 0, 1e-9);
    EXPECT_NEAR(MoveAt(*result, 2, place), 2, 1e-9);
  }

  TestLaminate bent(TestLaminate::Join(&run.factory, {Shapes::Sheet(&run.factory, {0, 0, 0}, {40, 0, 0}, {0, 20, 0}),
                                                      Shapes::Sheet(&run.factory, {0, 0, 0}, {0, 20, 0}, {0, 0, 30})}));
  bent.Lay({1, 2}, {0, 1});
  const Result folded = Build(bent, run.data);
  EXPECT_EQ(folded->GetData()._polygonList.size(), 4u);
  EXPECT_NEAR(MoveAt(*folded, 2, {0, 0, 0}), std::sqrt(2), 1e-6);
  EXPECT_NEAR(MoveAt(*folded, 2, {40, 20, 0}), 1, 1e-9);
}

TEST(TopoBuilder, TiesPointsOfOneLayerAndOfConnectedOnes) {
  OneRun run;
  QORBody* const skin =
      TestLaminate::Join(&run.factory, {Shapes::Sheet(&run.factory, {0, 0, 0}, {50, 0, 0}, {0, 60, 0}),
                                        Shapes::Sheet(&run.factory, {50, 0, 0}, {50, 0, 0}, {0, 60, 0})});
  const auto ringsAtEdge = [&](const std::vector<QORMLOLayerConnection>& connections, std::string* warning) {
    TestLaminate laminate(skin);
    laminate.Lay({1, 2}, {0, 1}, Shapes::FaceAt(skin, {25, 30, 0}));
    laminate.Lay({1, 3}, {0, 1}, Shapes::FaceAt(skin, {75, 30, 0}));
    laminate.connections = connections;
    const Result result = Build(laminate, run.data, warning);
    int tied = 0;  // points of layer 2 on the common edge that lie in a ring with one of layer 3
    std::vector<int> points;
    result->GetPolygonPointsOfLayer(2, points);
    for (int id : points) {
      int next = id;
      result->GetNextLinkedPolygonPointID(id, next);
      tied += result->GetData().GetPolygonPoint(next)->GetLayerID() == 3;
    }
    return tied;
  };
  std::string warning;
  EXPECT_EQ(ringsAtEdge({}, &warning), 0);
  EXPECT_GE(ringsAtEdge({{2, 3}}, &warning), 2 + 60 / 5 - 1);
  EXPECT_EQ(warning, "");
  EXPECT_EQ(ringsAtEdge({{2, 1}}, &warning), 0);
  EXPECT_EQ(warning, "TopOpInMultiLayerTopoBuilderOpe_WNG_9221");
}

TEST(TopoBuilder, KeepsTheZoneOfAPlyDropWithItsMoves) {
  OneRun run;
  const DividedFaces kept;
  QORBody* const skin =
      TestLaminate::Join(&run.factory, {Shapes::Sheet(&run.factory, {0, 0, 0}, {50, 0, 0}, {0, 60, 0}),
                                        Shapes::Sheet(&run.factory, {50, 0, 0}, {50, 0, 0}, {0, 60, 0})});
  TestLaminate laminate(skin);
  laminate.Lay({1, 2, 3}, {0, 0.5, 0.5}, Shapes::FaceAt(skin, {25, 30, 0}));
  laminate.Lay({1, 3}, {0, 0.5}, Shapes::FaceAt(skin, {75, 30, 0}));
  const Result result = Build(laminate, run.data);
  QORListPtrQORMultiLayerTransitionZone zones;
  for (int layer : {1, 2}) result->GetTransitionZones(layer, zones);
  EXPECT_EQ(zones.Size(), 0);
  result->GetTransitionZones(3, zones);
  ASSERT_EQ(zones.Size(), 1);
  ASSERT_EQ(zones[1]->GetNbLimitPoints(), 2);
  for (int i : {1, 2}) {
    QORMathPoint place;
    QORMathVector way;
    zones[1]->GetLimitPoint(i)->GetPoint(place), zones[1]->GetLimitPoint(i)->GetDeformVector(way);
    EXPECT_NEAR(place[0], 70, 1e-4);
    EXPECT_NEAR(way.Norm(), 0.5, 1e-4);
  }
}

TEST(TopoBuilder, ShowsItsPointsWhenAsked) {
  OneRun run;
  TestLaminate plate(Shapes::Rectangle(&run.factory, 100, 60));
  plate.Lay({1, 2}, {0, 2});
  SetMLOProjectLevel(QORMLOProjectPilot::TOPOBUILDER_DEBUGPANEL, 1);
  const auto builder = plate.On(QORCreateMultiLayerTopoBuilderOpe(&run.factory, run.data, plate.skin));
  builder->Run();
  SetMLOProjectToDefaultLevel(QORMLOProjectPilot::TOPOBUILDER_DEBUGPANEL);
  InitPolygonPointNVUXDebug(&run.factory);
  QORMultiLayerTopoResultImpl* made;
  builder->GetTopoResult(made);
  const Result result(made);
  for (int id = 1; id <= result->GetNbPolygonPoints(); id++) {
    auto* const vertex = dynamic_cast<QORVertex*>(run.factory.FindObjectFromTag(GetVertexTagFromPpID(id)));
    ASSERT_TRUE(vertex) << id;
    QORMathPoint shown, place;
    vertex->GetMathPoint(shown), result->GetOffsetCoordinates(id, place);
    EXPECT_LT(shown.DistanceTo(place), 1e-9);
  }
}
