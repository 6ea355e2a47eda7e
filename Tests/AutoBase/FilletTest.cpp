// The whole road: a solid comes in, a rounded one goes out.
#include <gtest/gtest.h>

#include "MinimalFillet.h"
#include "Support/JournalChecker.h"
#include "Topology/Journal.h"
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
    for (int threads : {1, 8}) {
      SCOPED_TRACE(std::string(one.name) + ", threads: " + std::to_string(threads));
      Engine engine;
      MinimalFillet::Tool tool(&engine.oracle, 1);
      MinimalFillet::Operation operation(&engine.oracle, tool);
      operation.SetNumberOfThreads(threads);
      QORPersistentBody* const part = engine.Named(one.create(&engine.factory));
      QORPersistentBody* const result = operation.Fillet(part);
      ASSERT_TRUE(result);
      for (const QORAutoBaseZone* zone : operation.GetZones()) EXPECT_TRUE(zone->IsSewn());
      QORListPtrQORCell faces;
      result->GetBody()->GetCells(2, faces);
      EXPECT_EQ(faces.Size(), one.faces);
      EXPECT_NEAR(Measures::Volume(result->GetBody()), one.volume, 1e-3);
      EXPECT_TRUE(Measures::IsValid(result->GetBody()));
      // Names live on, and the journal knows where each cell comes from.
      QORListPtrQORPersistentFace names;
      part->GetAllFaces(names);
      for (QORPersistentFace* name : names) {
        QORListPtrQORFace shown;
        name->GetFaceRepresentationInContainer(&engine.thread, result, shown);
        EXPECT_EQ(shown.Size(), 1);
      }
      QORVUXJournalList journal(&engine.configuration);
      operation.journal.FillVUXJournal(&journal, part, result, false, false, false);
      EXPECT_TRUE(JournalIsComplete({part->GetBody()}, result->GetBody(), &journal));
    }
}

TEST(Fillet, RibbonsCanBeBlendsBetweenTheirTracks) {
  Engine engine;
  MinimalFillet::Tool tool(&engine.oracle, 1);
  tool.blends = true;
  MinimalFillet::Operation operation(&engine.oracle, tool);
  QORPersistentBody* const result = operation.Fillet(engine.Named(Shapes::Cylinder(&engine.factory, 10, 20)));
  ASSERT_TRUE(result);
  for (const QORAutoBaseZone* zone : operation.GetZones()) EXPECT_TRUE(zone->IsSewn());
  const double volume = Measures::Volume(result->GetBody());
  EXPECT_GT(volume, 6256.820) << "a blend bulges farther out than a ball";
  EXPECT_LT(volume, 2000 * QORPI);
  EXPECT_TRUE(Measures::IsValid(result->GetBody()));
}

// A ribbon that fails leaves those out that hang together with it; others stand.
TEST(Fillet, ZonesThatFailLeaveTheirGroupOut) {
  struct {
    const char* name;
    QORBody* (*create)(QORGeoFactory*);
    int sewn;
    double volume;
  } cases[] = {
      // 100 pi 20 without one ring: the square of the radius less its quarter disc, turned about the axis.
      {"cylinder", [](QORGeoFactory* iFactory) { return Shapes::Cylinder(iFactory, 10, 20); }, 1,
       2000 * QORPI - (2000 * QORPI - 6256.820) / 2},
      {"box", [](QORGeoFactory* iFactory) { return Shapes::Box(iFactory, 20, 20, 20); }, 0, 0},
  };
  for (auto& one : cases) {
    SCOPED_TRACE(one.name);
    Engine engine;
    MinimalFillet::Tool tool(&engine.oracle, 1);
    tool.failsAt = [](int ribbon) { return ribbon == 1; };
    MinimalFillet::Operation operation(&engine.oracle, tool);
    QORPersistentBody* const result = operation.Fillet(engine.Named(one.create(&engine.factory)));
    int sewn = 0;
    for (const QORAutoBaseZone* zone : operation.GetZones()) sewn += zone->IsSewn();
    EXPECT_EQ(sewn, one.sewn);
    ASSERT_EQ(result != nullptr, one.sewn > 0);
    if (!result) continue;
    EXPECT_NEAR(Measures::Volume(result->GetBody()), one.volume, 1e-3);
    EXPECT_TRUE(Measures::IsValid(result->GetBody()));
  }
}

TEST(Fillet, WhatFollowsTheSewing) {
  // A bar 20 x 10 x 10 whose long faces are in two halves, and so are the ribbons along them.
  Engine engine;
  MinimalFillet::Tool tool(&engine.oracle, 1);
  MinimalFillet::Operation operation(&engine.oracle, tool);
  ASSERT_TRUE(operation.Fillet(engine.Named(Shapes::SplitBar(&engine.factory))));
  const auto faces = [&] {
    QORListPtrQORCell cells;
    operation.GetResultBody()->GetBody()->GetCells(2, cells);
    return cells.Size();
  };
  EXPECT_EQ(faces(), 6 + 4 + 12 + 4 + 8);
  operation.ReleaseConstructionBody();
  operation.RemoveFatVertices();
  operation.Simplify(&operation.journal, false);
  EXPECT_EQ(faces(), 6 + 4 + 12 + 8) << "what was there before stays in halves";
  operation.Simplify(&operation.journal, true);
  EXPECT_EQ(faces(), 26);
  QORPersistentBody* const result = operation.GetResultBody();
  EXPECT_NEAR(Measures::Volume(result->GetBody()),
              18 * 8 * 8 + 2 * (2 * 18 * 8 + 8 * 8) + QORPI * (18 + 8 + 8) + 4 * QORPI / 3, 1e-3);
  EXPECT_TRUE(Measures::IsValid(result->GetBody()));
  EXPECT_TRUE(result->DoAllQORFacesHaveAnAttachedPersistentFace(&engine.thread));
}
