/*
 * Checks the topology that the builder derives from a skin and the layers laid on its faces:
 * polygons for each face and layer, their points with base and offset positions, links between
 * points, and transition zones where plies end. Most tests lay a laminate, run a builder through
 * Build and question the result it hands over. Others drive the builder directly, to pass records
 * that do not fit, to validate against a stream or to look at debug bodies. Debug and zone
 * settings are project levels shared by all tests, so each test that changes one sets it back.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "Base/Trace.h"
#include "Geometry/Curves.h"
#include "Geometry/Surfaces.h"
#include "Laminates.h"
#include "Maths/Boxes.h"
#include "MultiLayer/DebugAttributes.h"
#include "MultiLayer/ProjectPilot.h"
#include "Persistence/PersistentCellInfra.h"
#include "Persistence/RunContext.h"
#include "QORMultiLayerTopoBuilderOpe.h"
#include "Support/Ledger.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Replay.h"
#include "Topology/Debug.h"
#include "Topology/Objects.h"

namespace {

using Result = std::unique_ptr<QORMultiLayerTopoResultImpl>;

// Nothing but the replays runs the builder here, so the result returned comes from them, the last
// with size 1. The caller owns the result. The string behind warning is written only when there is
// a message, so a caller can tell silence by its old content.
Result Build(const TestLaminate& laminate, const QORTopData& data, std::string* warning = nullptr) {
  const auto builder = laminate.On(QORCreateMultiLayerTopoBuilderOpe(laminate.skin->GetFactory(), data, laminate.skin));
  for (const double size : {2., 1.}) EXPECT_TRUE(ReplaysAlike(*builder, size)) << size;
  if (const std::unique_ptr<QORTopOpInError> told(builder->GetWarning()); told && warning) {
    QORListPtrQORVUXDiagnosis messages;
    told->GetDiagnosisList(messages);
    // Each message is released once its key is read. With several messages the key of the last one
    // remains.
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
    // Corners are matched by their place on the skin, since their offset place is what is being
    // measured. Where faces meet, each has a corner of its own at that place, and the first one
    // found answers.
    if (isCorner && base.DistanceTo(place) < 1e-6) return moved.DistanceTo(base);
  }
  return -1;
}

// Sets the level for as long as the object lives. The destructor sets it back even when an ASSERT
// leaves the test early. It must exist before the builder runs.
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
  // These lists count from 1, so this is the first and only face.
  QORFace* const face = plate.skin->GetFaces()[1];
  QORMLOTopoFace *byFace = nullptr, *byTag = nullptr;
  EXPECT_EQ(result->GetTopoFace(face, byFace), S_OK);
  EXPECT_EQ(result->GetTopoFaceOfCell(int(face->GetPersistentTag()), byTag), S_OK);
  EXPECT_EQ(byTag, byFace);
  EXPECT_EQ(result->GetTopoFaceOfCell(-1, byTag), E_FAIL);
  std::vector<QORMLOPolygonPoint*> corners;
  result->GetData().GetCornerPolygonPoints(corners);
  // Four corners for each of the two layers.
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
  // At the bend the layer keeps 1 from the floor and 1 from the wall, so the corner moves by (1,
  // 0, 1), whose length is the root of 2. The far corner of the floor belongs to one face and
  // moves by 1.
  EXPECT_NEAR(MoveAt(*folded, 2, {0, 0, 0}), std::sqrt(2), 1e-6);
  EXPECT_NEAR(MoveAt(*folded, 2, {40, 20, 0}), 1, 1e-9);
}

TEST(TopoBuilder, TakesASkinThatHasNames) {
  OneRun run;
  QORkyvPersistentContext context(&run.factory);
  QORPersistentCellInfra& names = context.GetPersistentCellInfra();
  TestLaminate plate(Shapes::Rectangle(&run.factory, 100, 60));
  // The skin now goes in as a named body, while the layers are still laid on the faces of the
  // plain one. Both operators must bring the two together, and layer 2 must end up 2 above the
  // plate as it does without names.
  QORPersistentBody* const skin = names.CreatePersistentBodyWithNoInfo(plate.skin);
  plate.Lay({1, 2}, {0, 2});
  const auto builder = plate.On(QORCreateMultiLayerTopoBuilderOpe(&run.factory, run.data, names, skin));
  builder->Run();
  QORMultiLayerTopoResultImpl* found;
  builder->GetTopoResult(found);
  const Result result(found);
  EXPECT_NEAR(MoveAt(*result, 2, {0, 0, 0}), 2, 1e-9);
  const auto offset = plate.On(QORCreateMultiLayerOffsetOpe(&run.factory, run.data, names, skin));
  offset->Run();
  EXPECT_NEAR(Measures::Distance(MadeLayer(*offset, 2).body, plate.skin), 2, 1e-6);
}

// A floor and a wall with three layers, the upper ones 1 and 2 above the one below.
TEST(TopoBuilder, TiesEachCornerToThoseAround) {
  OneRun run;
  TestLaminate bent(TestLaminate::Join(&run.factory, {Shapes::Sheet(&run.factory, {0, 0, 0}, {40, 0, 0}, {0, 20, 0}),
                                                      Shapes::Sheet(&run.factory, {0, 0, 0}, {0, 20, 0}, {0, 0, 30})}));
  bent.Lay({1, 2, 3}, {0, 1, 2});
  const Result result = Build(bent, run.data);
  const QORMLOTopoData& data = result->GetData();
  // Offsets add up from the base: 0, then 0 + 1 = 1, then 1 + 2 = 3 for the steps given to Lay.
  for (const auto& face : data._topoFaceList)
    EXPECT_EQ(std::vector({face->ComputeOffsetFromBaseLayer(1), face->ComputeOffsetFromBaseLayer(2),
                           face->ComputeOffsetFromBaseLayer(3)}),
              std::vector({0., 1., 3.}));
  ASSERT_EQ(data._polygonList.size(), 2u * 3);
  for (const auto& polygon : data._polygonList) {
    // Both ends of the common edge lie on two faces, but each polygon lists only one of them.
    std::vector<int> shared;
    polygon->GetSharedCornerIDs(data, shared);
    EXPECT_EQ(shared.size(), 1u);  // where the common edge begins
  }
  std::vector<QORMLOPolygonPoint*> corners;
  data.GetCornerPolygonPoints(corners);
  for (QORMLOPolygonPoint* corner : corners) {
    // Holds for the corners of the lowest layer too, so the links from layer to layer close in a
    // ring.
    EXPECT_EQ(corner->GetPreviousLayerPoint()->_nextLayer, corner);
    QORSurParam end;
    QORMathPoint place;
    // Each corner keeps the curve that leaves it. Taken at its end and put on the surface of the
    // face, that curve must arrive at the next corner, or the outline would have a gap.
    corner->GetPCurve()->EvalUV(corner->GetPCurveEndParam(), end);
    corner->_pFace->GetSurface()->EvalPoint(end, place);
    EXPECT_LT(place.DistanceTo(corner->_pNextCorner->_baseCoord), 1e-6);
  }
}

// One polygon for each of two layers, the upper one 2 above the plate.
TEST(TopoBuilder, AnswersPolygonByPolygon) {
  OneRun run;
  TestLaminate plate(Shapes::Rectangle(&run.factory, 100, 60));
  plate.Lay({1, 2}, {0, 2});
  const Result result = Build(plate, run.data);
  QORMLOTopoFace* face = nullptr;
  ASSERT_EQ(result->GetTopoFace(plate.skin->GetFaces()[1], face), S_OK);
  for (const int layer : {1, 2}) {
    SCOPED_TRACE(layer);
    std::vector<int> polygons, points, same;
    std::vector<QORMathPoint> places, moved;
    // Starting from 9 shows whether the calls wrote the flags, as neither 0 nor 1 was there
    // before.
    unsigned char moves = 9, isLimit = 9;
    ASSERT_EQ(result->GetPolygonsOfTopoFaceInLayer(face, layer, polygons), S_OK);
    ASSERT_EQ(polygons.size(), 1u);
    EXPECT_EQ(result->IsTopoFaceMovingInLayer(face, layer, moves), S_OK);
    EXPECT_EQ(moves, layer == 2);
    ASSERT_EQ(result->GetPolygonPointsOfPolygon(polygons[0], points), S_OK);
    ASSERT_EQ(result->GetPolygonPointsWithCoordinates(polygons[0], same, places, moved), S_OK);
    ASSERT_EQ(points.size(), same.size());
    int corners = 0;
    for (size_t i = 0; i < same.size(); i++) {
      // The plate lies at z = 0, so the height of a moved point is the offset of its layer.
      EXPECT_NEAR(moved[i][2], layer == 2 ? 2 : 0, 1e-9);
      int polygon = 0;
      EXPECT_EQ(result->GetPolygonID(same[i], polygon), S_OK);
      EXPECT_EQ(polygon, polygons[0]);
      EXPECT_EQ(result->IsLimitPoint(same[i], isLimit), S_OK);
      EXPECT_EQ(isLimit, 0);
      QORCrvParam onEdge;
      QORSurParam onFace;
      QOREdge* edge = nullptr;
      QORFace* on = nullptr;
      QORVertex* corner = nullptr;
      ASSERT_EQ(result->GetPolygonPointTopology(same[i], onEdge, edge, onFace, on, &corner), S_OK);
      EXPECT_EQ(on, plate.skin->GetFaces()[1]);
      QORMathPoint place;
      // A point has a vertex only at a corner. Samples along the edges come without one, which is
      // why exactly four are counted however dense the sampling is.
      if (!corner) continue;  // within an edge
      corners++;
      corner->GetMathPoint(place);
      EXPECT_LT(place.DistanceTo(places[i]), 1e-9);
    }
    EXPECT_EQ(corners, 4);
  }
  std::vector<int> none;
  // No polygon has this ID; the query has to report failure instead of an empty success.
  EXPECT_EQ(result->GetPolygonPointsOfPolygon(99, none), E_FAIL);
}

TEST(TopoBuilder, LeavesOutFacesWhoseRecordsDoNotFit) {
  OneRun run;
  QORBody* const skin =
      TestLaminate::Join(&run.factory, {Shapes::Sheet(&run.factory, {0, 0, 0}, {50, 0, 0}, {0, 60, 0}),
                                        Shapes::Sheet(&run.factory, {50, 0, 0}, {50, 0, 0}, {0, 60, 0})});
  QORFace *const sound = Shapes::FaceAt(skin, {25, 30, 0}), *const other = Shapes::FaceAt(skin, {75, 30, 0}),
                 *const foreign = Shapes::Rectangle(&run.factory, 5, 5)->GetFaces()[1];
  const int ids[] = {1, 2};
  // One array serves all records; each takes as many values from its start as its count says. The
  // 5 is reached only with a count of 3.
  const double offsets[] = {0, 2, 5};
  const struct {
    const char* name;
    QORFace* face;
    int offsets, base;
    // The record that does not fit is left out in every case, but a warning is expected only where
    // this is set.
    bool isTold;
  } cases[] = {{"too few offsets", other, 1, 1, true},
               {"no such layer to lie on", other, 2, 3, true},
               {"no offsets", other, 0, 1, false},
               {"of another body", foreign, 2, 1, false},
               {"told otherwise before", sound, 2, 2, true}};
  for (const auto& test : cases) {
    SCOPED_TRACE(test.name);
    const std::unique_ptr<QORMultiLayerTopoBuilderOpe> builder(
        QORCreateMultiLayerTopoBuilderOpe(&run.factory, run.data, skin));
    // Nobody tells of the layers themselves. An offset too many has no meaning.
    builder->AppendFaceInfo({sound, QORRawCollint(ids, 2), QORRawColldouble(offsets, 3), 1, 0, 0});
    // The sound record has to come first. In the last case the same face is named again with
    // another base, and the earlier record must win.
    builder->AppendFaceInfo(
        {test.face, QORRawCollint(ids, 2), QORRawColldouble(offsets, test.offsets), test.base, 0, 0});
    builder->Run();
    QORMultiLayerTopoResultImpl* made;
    builder->GetTopoResult(made);
    const Result result(made);
    QORMLOTopoFace* face;
    EXPECT_EQ(result->GetTopoFace(sound, face), S_OK);
    // The refused face must not be known to the result, except in the last case, where it is the
    // sound face itself.
    EXPECT_EQ(result->GetTopoFace(test.face, face), test.face == sound ? S_OK : E_FAIL);
    EXPECT_EQ(result->GetData()._topoFaceList.size(), 1u);
    // Layer 2 lies at 2 from the sound record, so neither the surplus 5 nor the refused record has
    // moved it.
    EXPECT_NEAR(MoveAt(*result, 2, {0, 0, 0}), 2, 1e-9);
    const std::unique_ptr<QORTopOpInError> warning(builder->GetWarning());
    ASSERT_EQ(warning != nullptr, test.isTold);
    if (warning) {
      EXPECT_STREQ(warning->GetKey(), "TopOpInMultiLayerOffsetOpe_ERR_9196");
    }
  }
}

TEST(TopoBuilder, KeepsTheBaseThatAFaceNamesTwice) {
  OneRun run;
  // The base is a position in this list, counted from 1, not an ID. Positions 1 and 2 both hold
  // layer 1, so either base must leave layer 1 on the skin and put layer 2 at 2. Read as an ID, a
  // base of 2 would put layer 2 on the skin.
  const int ids[] = {1, 1, 2};
  const double offsets[] = {0, 0, 2};
  for (const int base : {1, 2}) {
    SCOPED_TRACE(base);
    TestLaminate plate(Shapes::Rectangle(&run.factory, 100, 60));
    plate.faces.push_back({plate.skin->GetFaces()[1], QORRawCollint(ids, 3), QORRawColldouble(offsets, 3), base, 0, 0});
    const Result result = Build(plate, run.data);
    EXPECT_EQ(result->GetData()._polygonList.size(), 2u);
    EXPECT_NEAR(MoveAt(*result, 1, {0, 0, 0}), 0, 1e-9);
    EXPECT_NEAR(MoveAt(*result, 2, {0, 0, 0}), 2, 1e-9);
  }
}

TEST(TopoBuilder, ShowsALayerThatLiesElsewhereThanInTheRecord) {
  OneRun run;
  const auto build = [&](double height) {
    TestLaminate plate(Shapes::Rectangle(&run.factory, 100, 60));
    plate.Lay({1, 2}, {0, height});
    auto builder = plate.On(QORCreateMultiLayerTopoBuilderOpe(&run.factory, run.data, plate.skin));
    builder->Run();
    return builder;
  };
  QORVUXStream written(1);
  build(2)->WriteOutput(written);
  const QORMathStreamBuffer bytes = written.GetBuffer();
  // The matching height has to come first: both rounds look through the same factory, and bodies
  // left by the failed validation would otherwise be counted in the round that expects none.
  for (const double height : {2., 3.}) {
    SCOPED_TRACE(height);
    // The stream reads into a factory of its own, so what it brings back does not mix with the
    // bodies searched below.
    QORGeoFactory recorded;
    QORVUXStream stream(66, &bytes);
    stream.SetFactory(&recorded);
    QORVUXOutput out("", 3);
    EXPECT_EQ(build(height)->ValidateOutput(stream, out, 1), height == 2);
    std::map<std::string, double> shown;  // how far up the ways in each body go
    // The walk starts from null and ends when Next returns null. Unnamed bodies, such as the
    // plates, are passed over.
    for (QORGeometry* next = nullptr; (next = run.factory.Next(next, 0x8000004));) {
      auto* const body = static_cast<QORBody*>(next);
      const QORUnicodeString name = QORPGMBodyGetName(body);
      QORMathBox box;
      if (!name.IsEmpty()) body->GetBox(box), shown[name.CastToCharPtr()] = box.GetHigh()[2];
    }
    ASSERT_EQ(shown.size(), height == 2 ? 0u : 2u);
    if (height == 2) continue;
    // The recorded layer is shown at its height of 2 and the new one at 3, so both can be looked
    // at side by side.
    EXPECT_NEAR(shown["KOLayer_Reference_InputVectorField"], 2, 1e-6);
    EXPECT_NEAR(shown["KOLayer_Result_InputVectorField"], 3, 1e-6);
  }
}

TEST(TopoBuilder, TellsOnceWhatItWasGiven) {
  OneRun run;
  QORBody* const skin =
      TestLaminate::Join(&run.factory, {Shapes::Sheet(&run.factory, {0, 0, 0}, {50, 0, 0}, {0, 60, 0}),
                                        Shapes::Sheet(&run.factory, {50, 0, 0}, {50, 0, 0}, {0, 60, 0})});
  TestLaminate laminate(skin);
  laminate.Lay({1, 2}, {0, 1}, Shapes::FaceAt(skin, {25, 30, 0})),
      laminate.Lay({1}, {0}, Shapes::FaceAt(skin, {75, 30, 0}));
  const auto builder = laminate.On(QORCreateMultiLayerTopoBuilderOpe(&run.factory, run.data, skin));
  QORVUXOutput out("", 3);
  builder->Dump(out);
  // One of the two faces carries more than one layer, hence 1 of 2, or 50%.
  const std::string text = out.Get(), stacked = " Nb stacking faces : 1 / Nb faces : 2 (50%)\n";
  ASSERT_NE(text.find(stacked), std::string::npos) << text;
  // The first and the last place found are the same only if the line occurs once.
  EXPECT_EQ(text.find(stacked), text.rfind(stacked));
}

TEST(TopoBuilder, ReadsRecordsOfItsFirstVersion) {
  QORVUXStream written(1);
  // The values are written in the order in which Unstream takes them, so none may be moved, added
  // or dropped here.
  written.WriteShort(1, "iVersion");
  for (const int count : {0, 1}) written.WriteLong(count);  // no faces, a polygon
  written.WriteShort(1, "iVersion");
  for (const int field : {2, 1, 7, 8, 1, 33, 5}) written.WriteLong(field);  // with one corner, in layer 5
  for (const int field : {0, 1, 5, 1, 1}) written.WriteLong(field);         // no points; layer 5 on face 1
  for (const int field : {1, 10, 11}) written.WriteLong(field);             // what is no longer needed
  // Stands right behind the record. Reading it back at the end proves that Unstream took every
  // value of the record, even those it discards, and not one more.
  written.WriteLong(99);
  const QORMathStreamBuffer bytes = written.GetBuffer();
  QORVUXStream stream(66, &bytes);
  QORMLOTopoData data;
  data.Unstream(stream);
  ASSERT_EQ(data._polygonList.size(), 1u);
  EXPECT_EQ(data._polygonList[0]->_cornerIDs, std::vector<int>{33});
  EXPECT_EQ(data._polygonList[0]->_layerID, 5);
  // With no usable ID in such a record the polygon is left at -1.
  EXPECT_EQ(data._polygonList[0]->_ID, -1);
  EXPECT_EQ(data.GetLayerIDs(), std::vector<int>{5});
  int next = 0;
  stream.ReadLong(next);
  EXPECT_EQ(next, 99);
}

TEST(TopoBuilder, TiesPointsOfOneLayerAndOfConnectedOnes) {
  OneRun run;
  QORBody* const skin =
      TestLaminate::Join(&run.factory, {Shapes::Sheet(&run.factory, {0, 0, 0}, {50, 0, 0}, {0, 60, 0}),
                                        Shapes::Sheet(&run.factory, {50, 0, 0}, {50, 0, 0}, {0, 60, 0})});
  // Layers 2 and 3 both lie 1 above the skin on either side of the edge at x = 50, so their points
  // there coincide. Whether they are tied depends on the connections alone.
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
      // Starting from the point itself means that one without a link stays in layer 2 and is not
      // counted.
      int next = id;
      result->GetNextLinkedPolygonPointID(id, next);
      tied += result->GetData().GetPolygonPoint(next)->GetLayerID() == 3;
    }
    return tied;
  };
  std::string warning;
  EXPECT_EQ(ringsAtEdge({}, &warning), 0);
  // The common edge is 60 long: its two ends and, with samples each 5, 12 - 1 = 11 points between
  // them make at least 13 ties.
  EXPECT_GE(ringsAtEdge({{2, 3}}, &warning), 2 + 60 / 5 - 1);
  // Build has not touched the string in either call, so neither gave a warning.
  EXPECT_EQ(warning, "");
  // Layers 1 and 2 lie one over the other on the left face. Connecting them ties nothing and is
  // answered with a warning.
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
  // Layer 3 lies at 0 + 0.5 + 0.5 = 1 on the left half and at 0.5 on the right, where layer 2 is
  // missing. It alone has a step to bridge, so only it gets a zone.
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
    // The zone reaches 20 from the edge at x = 50 into the lower half, and the layer moves by the
    // step of 0.5.
    EXPECT_NEAR(place[0], 70, 1e-4);
    EXPECT_NEAR(way.Norm(), 0.5, 1e-4);
  }
}

TEST(TopoBuilder, KeepsZonesApartThatRunDownToAFaceAndFromIt) {
  OneRun run;
  const DividedFaces kept;
  QORBody* const skin =
      TestLaminate::Join(&run.factory, {Shapes::Sheet(&run.factory, {0, 0, 0}, {50, 0, 0}, {0, 80, 0}),
                                        Shapes::Sheet(&run.factory, {50, 0, 0}, {50, 0, 0}, {0, 40, 0}),
                                        Shapes::Sheet(&run.factory, {50, 40, 0}, {50, 0, 0}, {0, 40, 0})});
  TestLaminate laminate(skin);
  // Layer 4 lies 3 above the left face, 2 above the lower right one and 1 above the upper right
  // one. All three edges between them are steps, and the lower right face is both the foot of one
  // and the top of another.
  laminate.Lay({1, 2, 3, 4}, {0, 1, 1, 1}, Shapes::FaceAt(skin, {25, 40, 0}));
  laminate.Lay({1, 2, 4}, {0, 1, 1}, Shapes::FaceAt(skin, {75, 20, 0}));
  laminate.Lay({1, 4}, {0, 1}, Shapes::FaceAt(skin, {75, 60, 0}));
  const Result result = Build(laminate, run.data);
  QORListPtrQORMultiLayerTransitionZone zones;
  result->GetTransitionZones(4, zones);
  ASSERT_EQ(zones.Size(), 2);
  // One zone runs down onto the lower right face over one edge, the other onto the upper right
  // face over two. Adding the edges up keeps the check free of the order of the zones.
  EXPECT_EQ(zones[1]->GetInputEdges().Size() + zones[2]->GetInputEdges().Size(), 3);
}

TEST(TopoBuilder, KeepsAZoneWhereALayerDrawsBackAtABend) {
  OneRun run;
  const DividedFaces kept;
  TestLaminate laminate(
      TestLaminate::Join(&run.factory, {Shapes::Sheet(&run.factory, {0, 0, 0}, {40, 0, 0}, {0, 20, 0}),
                                        Shapes::Sheet(&run.factory, {0, 0, 0}, {0, 20, 0}, {0, 0, 30})}));
  laminate.Lay({1, 2}, {0, 1}, Shapes::FaceAt(laminate.skin, {20, 10, 0}));
  laminate.Lay({3}, {0}, Shapes::FaceAt(laminate.skin, {0, 10, 15}));  // it ends above the two on the floor
  const Result result = Build(laminate, run.data);
  // The foot of the wall layer has to clear the two floor layers, whose top is at 1. At the upper
  // end nothing pushes it and it stays exactly on the skin. A missing corner would give -1 and
  // fail both checks.
  EXPECT_GT(MoveAt(*result, 3, {0, 0, 0}), 1);
  EXPECT_EQ(MoveAt(*result, 3, {0, 0, 30}), 0);
  QORListPtrQORMultiLayerTransitionZone zones;
  result->GetTransitionZones(3, zones);
  ASSERT_EQ(zones.Size(), 1);
  EXPECT_EQ(zones[1]->GetType(), QORMLHorizontalZone);
  ASSERT_EQ(zones[1]->GetNbLimitPoints(), 2);
  QORMathPoint place;
  zones[1]->GetLimitPoint(1)->GetPoint(place);
  // Only the lower part of the wall, up to z = 8 of its 30, takes part in the drawing back.
  EXPECT_NEAR(place[2], 8, 1e-4);
}

TEST(TopoBuilder, ShowsItsPointsWhenAsked) {
  OneRun run;
  TestLaminate plate(Shapes::Rectangle(&run.factory, 100, 60));
  plate.Lay({1, 2}, {0, 2});
  SetMLOProjectLevel(QORMLOProjectPilot::TOPOBUILDER_DEBUGPANEL, 1);
  const auto builder = plate.On(QORCreateMultiLayerTopoBuilderOpe(&run.factory, run.data, plate.skin));
  builder->Run();
  // The level is needed just for the run, so it is set back at once, before an ASSERT below could
  // leave the test.
  SetMLOProjectToDefaultLevel(QORMLOProjectPilot::TOPOBUILDER_DEBUGPANEL);
  InitPolygonPointNVUXDebug(&run.factory);
  QORMultiLayerTopoResultImpl* made;
  builder->GetTopoResult(made);
  const Result result(made);
  // IDs of points run from 1 without gaps, and each must lead to a vertex through its tag.
  for (int id = 1; id <= result->GetNbPolygonPoints(); id++) {
    auto* const vertex = dynamic_cast<QORVertex*>(run.factory.FindObjectFromTag(GetVertexTagFromPpID(id)));
    ASSERT_TRUE(vertex) << id;
    QORMathPoint shown, place;
    vertex->GetMathPoint(shown), result->GetOffsetCoordinates(id, place);
    EXPECT_LT(shown.DistanceTo(place), 1e-9);
    auto* const told =
        dynamic_cast<QORMLOPolygonPointAttribute*>(vertex->GetAttribute(&QORMLOPolygonPointAttribute::_UAID));
    ASSERT_TRUE(told) << id;
    // A corner is drawn with one facet, a point within an edge with two.
    ASSERT_EQ(told->GetFacets().size(), told->GetType() == QORMLODebugCorner ? 1u : 2u);
    QORVUXOutput text("", 3);
    told->Dump(text);
    EXPECT_EQ(CountWords(text.Get(), "Polygon Point: " + std::to_string(id) + "\n"), 1) << text.Get();
    EXPECT_EQ(CountWords(text.Get(), "---- Type            : Corner"), told->GetType() == QORMLODebugCorner);
    // Points well away from the corners of the plate, at least 20 along one of the sides. Their
    // facets must lie over the plate, as one drawn on the wrong side of the edge would stick out.
    // Near the corners this is not asked.
    const bool isInMiddle = (place[0] >= 20 && place[0] <= 80) || (place[1] >= 20 && place[1] <= 40);
    for (const QORMLOFacet& facet : told->GetFacets()) {
      EXPECT_NEAR(facet.size, 0.25, 1e-12);
      for (const QORMathPoint& corner : facet.corners)  // over the plate
        EXPECT_TRUE(!isInMiddle ||
                    (corner[0] > -1e-9 && corner[0] < 100 + 1e-9 && corner[1] > -1e-9 && corner[1] < 60 + 1e-9))
            << id;
    }
  }
}

// A layer 8 high in a square bend, with samples each 5; one 4 high over a chamfer 1.4 wide, which vanishes under it:
// its points lie in the mitre of floor and wall.
TEST(TopoBuilder, KeepsOutlinesInOrderInBends) {
  OneRun run;
  auto sheet = [&](const QORMathPoint& at, const QORMathVector& u, const QORMathVector& v) {
    return Shapes::Sheet(&run.factory, at, u, v);
  };
  struct Case {
    QORBody* skin;
    double height;
  };
  // The chamfer runs from (0, 0, 0) to (-1, 0, 1), so it is as wide as the root of 2, about 1.4,
  // and leans halfway between floor and wall.
  const Case cases[] = {{TestLaminate::Join(&run.factory, {sheet({0, 0, 0}, {60, 0, 0}, {0, 40, 0}),
                                                           sheet({0, 0, 0}, {0, 40, 0}, {0, 0, 60})}),
                         8},
                        {TestLaminate::Join(&run.factory, {sheet({0, 0, 0}, {40, 0, 0}, {0, 40, 0}),
                                                           sheet({0, 0, 0}, {0, 40, 0}, {-1, 0, 1}),
                                                           sheet({-1, 0, 1}, {0, 40, 0}, {0, 0, 40})}),
                         4}};
  for (const Case& test : cases) {
    SCOPED_TRACE(test.height);
    TestLaminate laminate(test.skin);
    laminate.Lay({1, 2}, {0, test.height});
    const Result result = Build(laminate, run.data);
    // The topology gives only points, so the offset operator makes the real layer from the same
    // laminate to measure them against.
    const auto offset = laminate.On(QORCreateMultiLayerOffsetOpe(&run.factory, run.data, laminate.skin));
    offset->Run();
    const MadeLayer layer(*offset, 2);
    ASSERT_TRUE(layer.body);
    for (const auto& point : result->GetData()._polygonPointList) {
      const QORMLOPolygonPoint& next = *point->_pNextPolygonPoint;
      // The dot product turns negative when a step along the offset outline runs against the same
      // step on the skin, which means the outline has folded back. Points that fall together give
      // 0 and are allowed.
      EXPECT_GE((next._offsetCoord - point->_offsetCoord) * (next._baseCoord - point->_baseCoord), -1e-6);
      // Layer 1 is the skin itself; the body measured below is that of layer 2.
      if (point->GetLayerID() != 2) continue;
      EXPECT_NEAR(Measures::Distance(layer.body, point->_offsetCoord), 0, 1e-3);
    }
  }
}

TEST(TopoBuilder, ShowsTheWaysOfItsLayersWithDebugOutput) {
  OneRun run;
  TestLaminate plate(Shapes::Rectangle(&run.factory, 100, 60));
  plate.Lay({1, 2}, {0, 2});
  const auto builder = plate.On(QORCreateMultiLayerTopoBuilderOpe(&run.factory, run.data, plate.skin));
  const auto countBodies = [&] {
    int bodies = 0;
    for (QORGeometry* next = nullptr; (next = run.factory.Next(next, 0x8000004));)
      bodies += QORPGMBodyGetName(static_cast<QORBody*>(next)) == "Layer 2_InputVectorField";
    return bodies;
  };
  // The run without debug output must come first, because bodies stay in the factory and would be
  // counted again afterwards.
  builder->Run();
  EXPECT_EQ(countBodies(), 0);
  builder->GetPersistentExtension().SetDebugOutput(true);
  builder->Run();
  EXPECT_EQ(countBodies(), 1);
}
