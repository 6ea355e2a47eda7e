// Supports and positions for printing in layers. Numbers are computed by hand.
#include "Operators/PrintSupport.h"

#include <gtest/gtest.h>

#include <cmath>

#include "Operators/Assemble.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"

namespace {

QORBody* Joined(QORGeoFactory* iFactory, QORBody* iFirst, QORBody* iSecond) {
  return OneRun().Result(QORPGMCreateDynBoolean(iFactory, QORTopData(), 1, iFirst, iSecond));
}

/// A plate 40 x 40 x 4, 20 over the plane z = 0, on a leg 8 x 8 in its middle.
QORBody* Table(QORGeoFactory* iFactory) {
  return Joined(iFactory, Shapes::Box(iFactory, 40, 40, 4, {0, 0, 20}), Shapes::Box(iFactory, 8, 8, 20, {16, 16, 0}));
}

std::vector<QORBody*> ResultsOf(QORTopMultiResult& ioOperator) {
  std::vector<QORBody*> results;
  for (ioOperator.BeginningResult(); ioOperator.NextResult();) results.push_back(ioOperator.GetResult());
  return results;
}

/// A square hole with its middle in the origin, square to x.
QORBody* Square(QORGeoFactory* iFactory, double iSize) {
  const double half = iSize / 2;
  return Shapes::Polyline(iFactory,
                          {{0, -half, -half}, {0, half, -half}, {0, half, half}, {0, -half, half}, {0, -half, -half}});
}

}  // namespace

TEST(PrintSupport, ConesHoldUpATable) {
  QORGeoFactory factory;
  QORBody* const table = Table(&factory);
  const std::unique_ptr<QORMultiConeSupport> cones(QORCreateMultiConeSupport(&factory, {}));
  cones->AppendBody(table);
  cones->SetSpacing(8);
  cones->Run();
  // Five rows of five from 4 on; the middle one would stand in the leg. Each from radius 2 to 0.5 on a height of 20.
  const double cone = QORPI * 20 / 3 * (4 + 1 + 0.25);
  const std::vector<QORBody*> supports = ResultsOf(*cones);
  ASSERT_EQ(supports.size(), 24u);
  for (QORBody* support : supports) {
    EXPECT_NEAR(Measures::Volume(support), cone, 1e-6);
    EXPECT_NEAR(Measures::Distance(support, table), 0, 1e-7);
    QORMathBox box;
    support->GetBox(box);
    EXPECT_NEAR(box.GetLow()[2], 0, 1e-3);
  }
  cones->SetMerged(1);
  cones->SetClearance(0.5);
  cones->Run();
  ASSERT_EQ(cones->GetNumberOfResults(), 1);
  cones->BeginningResult(), cones->NextResult();
  EXPECT_EQ(cones->GetResult()->GetNbDomains(), 24);
  EXPECT_NEAR(Measures::Distance(cones->GetResult(), table), 0.5, 1e-6);
}

TEST(PrintSupport, ConesFollowLeaningAndRoundUndersides) {
  QORGeoFactory factory;
  // Posts under a plate that rises by a quarter: each is as large as if it ended level with its middle.
  QORBody* const ramp = Shapes::Bar(&factory, {{0, 0, 10}, {40, 0, 20}, {40, 0, 24}, {0, 0, 14}}, {0, 8, 0});
  // The lower side of a ball of radius 10, the lowest point 5 over the plate.
  QORBody* const ball = Shapes::Sphere(&factory, 10, {100, 0, 15});
  const std::unique_ptr<QORMultiConeSupport> posts(QORCreateMultiConeSupport(&factory, {}));
  posts->SetPlate(QORMathPlane({0, 0, 0}, QORMathK));
  posts->SetConeRadii(1, 1);
  posts->SetSpacing(8);
  posts->AppendBody(ramp);
  posts->Run();
  double volume = 0;
  for (QORBody* post : ResultsOf(*posts)) volume += Measures::Volume(post);
  EXPECT_EQ(posts->GetNumberOfResults(), 5);
  EXPECT_NEAR(volume, QORPI * (11 + 13 + 15 + 17 + 19), 1e-6);

  posts->AppendBody(ball);
  posts->SetMerged(1);
  posts->Run();
  posts->BeginningResult(), posts->NextResult();
  QORBody* const all = posts->GetResult();
  EXPECT_GT(all->GetNbDomains(), 5);
  EXPECT_NEAR(Measures::Distance(all, ball), 0, 0.05);
  // They only touch: together they are as large as one by one.
  EXPECT_NEAR(Measures::Volume(Joined(&factory, ball, all)), Measures::Volume(ball) + Measures::Volume(all), 1e-3);
}

TEST(PrintSupport, FinishedCones) {
  QORGeoFactory factory;
  const std::unique_ptr<QORMultiConeSupport> cones(QORCreateMultiConeSupport(&factory, {}));
  cones->AppendBody(Table(&factory));
  cones->SetSpacing(8);
  const std::unique_ptr<QORMultiConeSupportFillet> finished(QORCreateMultiConeSupportFillet(&factory, nullptr));
  finished->SetConeSupport(cones.get());
  finished->SetFilletRadius(1);
  finished->SetOutpuMeshSAG(0.05);
  finished->Run();
  EXPECT_EQ(finished->GetNbOfSupports(), 24);
  EXPECT_GT(finished->GetMeshResult()->GetNbTriangles(), 24 * 10);
  // Between plate and side, which meet at `outside`, the rounding fills what two tangents enclose less a sector of the
  // circle; it lies between the foot and the end of the rounding.
  const double outside = QORPIBY2 + std::atan(1.5 / 20), width = 1 / std::tan(outside / 2);
  const double section = width - (QORPI - outside) / 2, cone = QORPI * 20 / 3 * 5.25;
  const double added = Measures::Volume(finished->GetExactResult()) / 24 - cone;
  EXPECT_GT(added, section * QOR2PI * 2);
  EXPECT_LT(added, section * QOR2PI * (2 + width));

  // Pipes with walls of 0.5 and four holes 1 x 1 round each.
  cones->SetConeRadii(2, 2);
  finished->SetFilletRadius(0);
  finished->SetThickness(0.5);
  finished->SetPerforationProfile(Square(&factory, 1));
  finished->SetPerforationStart({6, 4, 10});
  finished->SetCurvilinearPerfo(QORPI);
  finished->Run();
  const auto half = [](double radius) {  // of a circle, up to 0.5 beside its middle
    return 0.5 * std::sqrt(radius * radius - 0.25) + radius * radius * std::asin(0.5 / radius);
  };
  const double pipe = QORPI * (4 - 2.25) * 20 - 4 * (half(2) - half(1.5));
  for (QORBody* support : ResultsOf(*finished)) EXPECT_NEAR(Measures::Volume(support), pipe, 1e-5);
}

TEST(PrintSupport, BlocksUnderATable) {
  const double corner = 1 - QORPI / 4;
  struct Case {
    const char* name;
    std::function<void(QORVolumeSupportFillet&, QORGeoFactory*)> set;
    double volume;
  };
  const auto pierced = [](QORVolumeSupportFillet& blocks, QORGeoFactory* factory) {
    blocks.SetPerforationProfile(Square(factory, 4));
    blocks.SetPerforationStart({0, 4, 10});
  };
  const Case cases[] = {
      {"full", [](auto&, auto) {}, (1600 - 64) * 20},
      {"with a gap", [](auto& blocks, auto) { blocks.SetClearance(1); }, (38 * 38 - 10 * 10) * 19},
      {"round", [](auto& blocks, auto) { blocks.SetFilletRadius(3); }, (1600 - 64 - 4 * 9 * corner) * 20},
      {"hollow", [](auto& blocks, auto) { blocks.SetThickness(2); }, (1600 - 36 * 36 + 12 * 12 - 64) * 20},
      // Frusta of 40 to 36 and of 8 to 12.
      {"leaning", [](auto& blocks, auto) { blocks.SetDraftAngle(std::atan(0.1)); },
       20. / 3 * (1600 + 1296 + 1440 - 64 - 144 - 96)},
      {"one hole", pierced, (1600 - 64) * 20 - 16 * 40},
      {"a short hole", [&](auto& blocks, auto factory) { pierced(blocks, factory), blocks.SetPerforationDepth(1, 5); },
       (1600 - 64) * 20 - 16 * 5},
      // Five of them, the middle one through the room of the leg.
      {"a row",
       [&](auto& blocks, auto factory) {
         pierced(blocks, factory), blocks.SetOneAxisPerfo({0, 1, 0}, 8);
       },
       (1600 - 64) * 20 - 16 * (4 * 40 + 32)},
  };
  for (const Case& one : cases) {
    SCOPED_TRACE(one.name);
    QORGeoFactory factory;
    QORBody* const table = Table(&factory);
    const std::unique_ptr<QORVolumeSupportFillet> blocks(QORCreateVolumeSupportFillet(&factory, nullptr));
    blocks->AppendBody(table);
    one.set(*blocks, &factory);
    blocks->Run();
    EXPECT_TRUE(Measures::IsValid(blocks->GetExactResult()));
    EXPECT_NEAR(Measures::Volume(blocks->GetExactResult()), one.volume, 1e-5);
    EXPECT_NEAR(blocks->GetVolume(), one.volume, 1e-5);
  }
}

TEST(PrintSupport, BlocksFillWhatLiesBelow) {
  QORGeoFactory factory;
  // A bridge over a slope: a wedge 30 long and up to 10 high, and a plate 2 thick that leans over it the other way.
  QORBody* const wedge = Shapes::Bar(&factory, {{0, 0, 0}, {30, 0, 0}, {30, 0, 10}}, {0, 10, 0});
  QORBody* const roof = Shapes::Bar(&factory, {{0, 0, 20}, {30, 0, 14}, {30, 0, 16}, {0, 0, 22}}, {0, 10, 0});
  const std::unique_ptr<QORVolumeSupportFillet> blocks(QORCreateVolumeSupportFillet(&factory, nullptr));
  blocks->AppendBody(wedge);
  blocks->AppendBody(roof);
  blocks->Run();
  // Below what leans, blocks stand off from the outline by a thousandth of the size: here by less than 0.05.
  EXPECT_LT(blocks->GetVolume(), (30 * 17 - 150) * 10);
  EXPECT_GT(blocks->GetVolume(), (30 - 0.1) * (10 - 0.1) * (17 - 5));
  blocks->SetMinArea(400);
  EXPECT_TRUE(QORPrintNoRoom == QORTry([&] { blocks->Run(); })->GetKey());
}

// A block 10 high beside the table, with a ledge 0.4 wide on its side: neither a post of radius 0.5 nor a block with a
// gap of 1 has room below that.
TEST(PrintSupport, NamesWhatHasNoRoomBelow) {
  QORGeoFactory factory;
  QORBody* const table = Table(&factory);
  QORBody* const block =
      Joined(&factory, Shapes::Box(&factory, 10, 10, 10, {60, 0, 0}), Shapes::Box(&factory, 0.4, 10, 2, {70, 0, 5}));
  QORFace* const ledge = Shapes::FaceAt(block, {70.2, 5, 5});
  const std::unique_ptr<QORMultiConeSupport> cones(QORCreateMultiConeSupport(&factory, {}));
  const std::unique_ptr<QORVolumeSupportFillet> blocks(QORCreateVolumeSupportFillet(&factory, nullptr));
  for (QORBody* part : {table, block}) cones->AppendBody(part), blocks->AppendBody(part);
  cones->SetSpacing(8);
  cones->Run();
  EXPECT_EQ(cones->GetNumberOfResults(), 24);
  blocks->SetClearance(1);
  blocks->Run();
  EXPECT_NEAR(blocks->GetVolume(), (38 * 38 - 10 * 10) * 19, 1e-5);
  const std::unique_ptr<QORTopOpInError> unheld(cones->GetWarning()), unfilled(blocks->GetWarning());
  for (const QORTopOpInError* warning : {unheld.get(), unfilled.get()}) {
    ASSERT_TRUE(warning);
    QORListPtrQORVUXDiagnosis messages;
    QORListPtrQORBody places, around;
    warning->GetDiagnosisList(messages);
    ASSERT_EQ(messages.Size(), 1);
    EXPECT_TRUE(QORPrintNoRoom == messages[1]->GetKey());
    messages[1]->GetLocation(places, around), messages[1]->Release();
    ASSERT_EQ(places.Size(), 1);
    EXPECT_EQ(places[1]->GetFaces().Size(), 1);
    EXPECT_TRUE(places[1]->Contains(ledge));
  }
}

TEST(PrintSupport, PositionOfAnAngle) {
  // A profile like an L, 40 and 30 long, 4 thick, 20 wide.
  struct Case {
    const char* name;
    std::function<void(QORPrintSetup&, QORBody*)> set;
    double height;  // 0: no position
  };
  const auto sides = [](QORBody* angle) {
    QORListPtrQORFace faces;
    for (const double y : {0, 20}) faces.Append(Shapes::FaceAt(angle, {2, y, 2}));
    return faces;
  };
  const auto faceAt = [](QORBody* angle, const QORMathPoint& point) {
    QORListPtrQORFace faces;
    faces.Append(Shapes::FaceAt(angle, point));
    return faces;
  };
  // On its tips it stands as high as its corner lies from the line through (40, 4) and (4, 30).
  const double onTips = (26 * 40 + 36 * 4) / std::hypot(26, 36);
  const Case cases[] = {
      {"free: on a side, where nothing hangs", [](auto&, auto) {}, 20},
      {"sides kept clean", [&](auto& setup, auto angle) { setup.SetForbiddenFaces(sides(angle)); }, 30},
      {"low as well", [&](auto& setup, auto angle) { setup.SetForbiddenFaces(sides(angle)), setup.SetMaxHeight(28); },
       onTips},
      {"too low", [&](auto& setup, auto angle) { setup.SetForbiddenFaces(sides(angle)), setup.SetMaxHeight(25); }, 0},
      {"turned about its length only", [](auto& setup, auto) { setup.SetFixedAxis(QORMathJ); }, 30},
      {"on the shorter leg",
       [&](auto& setup, auto angle) {
         setup.SetFixedFaces(faceAt(angle, {0, 10, 15}));
       },
       40},
      {"no room for it to lie",
       [](auto& setup, auto) {
         setup.SetVolume({{0, 0, 0}, {45, 25, 100}});
       },
       30},
      {"no room at all",
       [](auto& setup, auto) {
         setup.SetVolume({{0, 0, 0}, {15, 25, 100}});
       },
       0},
  };
  for (const Case& one : cases) {
    SCOPED_TRACE(one.name);
    QORGeoFactory factory;
    QORBody* const angle =
        Shapes::Bar(&factory, {{0, 0, 0}, {40, 0, 0}, {40, 0, 4}, {4, 0, 4}, {4, 0, 30}, {0, 0, 30}}, {0, 20, 0});
    const std::unique_ptr<QORPrintSetup> setup(QORCreatePrintSetup(&factory, nullptr));
    // It comes upside down and askew.
    if (one.height != 30 || one.name[0] != 't')
      setup->SetTransformation(QORMathTransformation(QORMathLine({5, 5, 5}, QORMathDirection(3, 1, 0)), 2.5));
    one.set(*setup, angle);
    ASSERT_EQ(setup->ComputePosition(), one.height > 0);
    EXPECT_EQ(setup->GetStatus(), one.height > 0 ? 0 : 1);
    if (!one.height) continue;
    QORMathBox box;
    for (const double x : {0., 4., 40.})
      for (const double y : {0., 20.})
        for (const double z : {0., 4., 30.})
          if (x <= 4 || z <= 4) box.AddPoint(setup->GetTransformation() * QORMathPoint(x, y, z));
    EXPECT_NEAR(box.GetLow()[2], 0, 1e-6);
    EXPECT_NEAR(box.GetHigh()[2], one.height, 1e-4);
    if (!setup->GetVolume().IsEmpty()) {
      EXPECT_TRUE(setup->GetVolume().IsContaining(box.GetBoxCenter()));
    }
  }
}

TEST(PrintSupport, UselessInputIsRefused) {
  QORGeoFactory factory;
  QORBody* const table = Table(&factory);
  QORBody* const box = Shapes::Box(&factory, 10, 10, 10);
  const auto cones = [&](QORBody* part, const std::function<void(QORMultiConeSupport&)>& set) {
    const std::unique_ptr<QORMultiConeSupport> support(QORCreateMultiConeSupport(&factory, {}));
    support->AppendBody(part);
    set(*support);
    const auto error = QORTry([&] { support->Run(); });
    return std::string(error ? error->GetKey() : "none");
  };
  const auto nothing = [](auto&) {};
  EXPECT_EQ(cones(nullptr, nothing), std::string(QORPrintNoPart));
  EXPECT_EQ(cones(Shapes::Circle(&factory, 5), nothing), std::string(QORPrintNoPart));
  EXPECT_EQ(cones(box, nothing), std::string(QORPrintNothingHangs));
  EXPECT_EQ(cones(table, [](auto& support) { support.SetSpacing(0); }), std::string(QORPrintBadCones));
  EXPECT_EQ(cones(table, [](auto& support) { support.SetOverhangAngle(0); }), std::string(QORPrintBadAngle));
  EXPECT_EQ(cones(table,
                  [](auto& support) {
                    support.SetPlate(QORMathPlane({0, 0, 5}, QORMathK));
                  }),
            std::string(QORPrintUnderPlate));
  EXPECT_EQ(cones(table,
                  [](auto& support) {
                    support.SetPlate(QORMathPlane({0, 0, 0}, QORMathK));
                    support.SetDirection(QORMathI);
                  }),
            std::string(QORPrintPlateAslant));

  const std::unique_ptr<QORMultiConeSupportFillet> fillet(QORCreateMultiConeSupportFillet(&factory, nullptr));
  EXPECT_TRUE(QORPrintNoConeSupport == QORTry([&] { fillet->Run(); })->GetKey());

  const std::unique_ptr<QORVolumeSupportFillet> blocks(QORCreateVolumeSupportFillet(&factory, nullptr));
  blocks->AppendBody(table);
  blocks->SetPerforationProfile(box);
  EXPECT_TRUE(QORPrintBadProfile == QORTry([&] { blocks->Run(); })->GetKey());
  blocks->SetPerforationProfile(Square(&factory, 4));
  blocks->SetPerforationStart({0, 60, 10});
  EXPECT_TRUE(QORPrintNoHole == QORTry([&] { blocks->Run(); })->GetKey());

  QORGeoFactory empty;
  const std::unique_ptr<QORPrintSetup> setup(QORCreatePrintSetup(&empty, nullptr));
  EXPECT_TRUE(QORPrintNoPart == QORTry([&] { setup->ComputePosition(); })->GetKey());
  EXPECT_EQ(QORCreatePrintSetup(nullptr, nullptr), nullptr);
}
