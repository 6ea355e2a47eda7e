// The whole road: a solid comes in, a rounded one goes out.
#include <gtest/gtest.h>

#include "MinimalFillet.h"
#include "Topology/Queries.h"

TEST(Fillet, RoundsWholeSolids) {
  struct {
    const char* name;
    QORBody* (*create)(QORGeoFactory*);
    int faces;
    double volume;
  } cases[] = {
      // 100 pi 20 without two rings: squares of the radius less their quarter discs, turned about the axis.
      {"cylinder", [](QORGeoFactory* iFactory) { return Shapes::Cylinder(iFactory, 10, 20); }, 8, 6256.820},
      // The box 8 x 18 x 28 with plates 1 thick on its faces, quarter cylinders on its edges and a ball on its corners.
      {"box", [](QORGeoFactory* iFactory) { return Shapes::Box(iFactory, 10, 20, 30); }, 26,
       8 * 18 * 28 + 2 * (8 * 18 + 8 * 28 + 18 * 28) + QORPI * (8 + 18 + 28) + 4 * QORPI / 3},
  };
  for (auto& one : cases)
    for (int threads : {1, 4}) {
      SCOPED_TRACE(std::string(one.name) + ", threads: " + std::to_string(threads));
      Engine engine;
      MinimalFillet::Tool tool(&engine.oracle, 1);
      MinimalFillet::Operation operation(&engine.oracle, tool);
      operation.SetNumberOfThreads(threads);
      QORPersistentBody* const result = operation.Fillet(engine.Named(one.create(&engine.factory)));
      ASSERT_TRUE(result);
      for (const QORAutoBaseZone* zone : operation.GetZones()) EXPECT_TRUE(zone->IsSewn());
      QORListPtrQORCell faces;
      result->GetBody()->GetCells(2, faces);
      EXPECT_EQ(faces.Size(), one.faces);
      EXPECT_NEAR(Measures::Volume(result->GetBody()), one.volume, 1e-3);
      EXPECT_TRUE(Measures::IsValid(result->GetBody()));
      EXPECT_TRUE(result->DoAllQORFacesHaveAnAttachedPersistentFace(&engine.thread));
    }
}
