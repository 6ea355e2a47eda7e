#include <gtest/gtest.h>

#include <cmath>
#include <memory>
#include <tuple>
#include <vector>

#include "Maths/Boxes.h"
#include "Operators/Assemble.h"
#include "QORAutoBaseScan.h"
#include "QORAutoDraftMessages.h"
#include "QORTopAutoDraft.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"
#include "Support/Warnings.h"
#include "Topology/BodyBuilding.h"

// A plate 2 thick with a wall across its end. Two equal bars of radius 2 stand out of that, 3 above the plate, and a
// roof covers half of each. Both get sides down to the plate, and the same ones however the part stands.
TEST(AutoDraft, EqualBarsOfAPartThatStandsAskew) {
  const QORMathDirection axis(1, 2, 3), up(0, 0, 1);
  double volume = 0;
  for (const double turn : {0., .9, 2.2}) {
    SCOPED_TRACE(testing::Message() << "turned by " << turn);
    OneRun run;
    QORBody* part = Shapes::Box(&run.factory, 40, 30, 2);
    const auto add = [&](QORBody* iOther) {
      const std::unique_ptr<QORTopOperator> unite(QORPGMCreateDynBoolean(&run.factory, QORTopData(), 1, part, iOther));
      unite->Run();
      part = unite->GetResult();
    };
    add(Shapes::Box(&run.factory, 4, 30, 12));
    add(Shapes::Box(&run.factory, 9.5, 30, 2, {0, 0, 10}));
    for (const double y : {8., 22.})
      add(Shapes::Moved(&run.factory, Shapes::Cylinder(&run.factory, 2, 12, {3, y, 5}), {3, y, 5}, {0, 1, 0},
                        M_PI / 2));
    part = Shapes::Moved(&run.factory, part, {}, axis, turn);
    const QORMathDirection pull(up * std::cos(turn) + (axis ^ up) * std::sin(turn) +
                                axis * (axis * up * (1 - std::cos(turn))));
    const std::unique_ptr<QORTopAutoDraft> draft(
        QORCreateTopAutoDraft(&run.factory, &run.data, part, 3, pull, QORTopAutoDraft::Add));
    draft->Run();
    ASSERT_TRUE(draft->GetResult());
    EXPECT_TRUE(Measures::IsValid(draft->GetResult()));
    EXPECT_TRUE(JournalIsComplete({part}, draft->GetResult(), &run.journal));
    if (turn == 0) volume = Measures::Volume(draft->GetResult());
    EXPECT_NEAR(Measures::Volume(draft->GetResult()), volume, 1e-6 * volume);
    QORBody* const back = Shapes::Moved(&run.factory, draft->GetResult(), {}, axis, -turn);
    for (const bool isFilled : Measures::AreInside(back, {{7, 8, 2.5}, {7, 22, 2.5}, {13, 8, 2.5}, {13, 22, 2.5}}))
      EXPECT_TRUE(isFilled);

    const std::unique_ptr<QORTopAutoDraft> preview(
        QORCreateTopAutoDraft(&run.factory, &run.data, part, 3, pull, QORTopAutoDraft::Add));
    preview->SetPreviewOnly(1);
    preview->Run();
    QORMathBox box;
    draft->GetResult()->GetBox(box);
    QORListPtrQORAutoBaseScan scans;
    preview->GetPreviewScans(scans);
    EXPECT_GT(scans.Size(), 0);
    for (QORAutoBaseScan* scan : scans) {
      for (int row = 1; row <= scan->GetNumberOfScans(); row++)
        for (int i = 1; i <= scan->GetNumberOfPointsInScan(row); i++) {
          QORMathPoint point;
          QORMathVector normal;
          scan->GetPoint(row, i, point, normal);
          EXPECT_TRUE(box.IsContaining(point, .1));
        }
      delete scan;
    }
  }
}

// Of half a ball of radius 15 the foot is too steep, up to 15 sin 6° from the ground: it becomes a cone of 3°. Its own
// axes may mirror the part, and with it the side of the ball's surface.
TEST(AutoDraft, HalfABallGetsSidesWhereverItsAxesPoint) {
  const double slope = std::tan(3 * M_PI / 180), high = 15 * std::sin(6 * M_PI / 180), top = 15 - high * slope;
  const double cone = M_PI * high / 3 * (15 * 15 + 15 * top + top * top);
  const double cap = M_PI * (225 * (15 - high) - (std::pow(15, 3) - std::pow(high, 3)) / 3);
  OneRun run;
  const std::unique_ptr<QORTopOperator> half(
      QORPGMCreateDynBoolean(&run.factory, QORTopData(), 3, Shapes::Sphere(&run.factory, 15),
                             Shapes::Box(&run.factory, 40, 40, 20, {-20, -20, -20})));
  half->Run();
  QORBody* const drafted = run.Result(
      QORCreateTopAutoDraft(&run.factory, &run.data, half->GetResult(), 3, {0, 0, 1}, QORTopAutoDraft::Remove));
  EXPECT_TRUE(Measures::IsValid(drafted));
  EXPECT_NEAR(Measures::Volume(drafted), cone + cap, 1e-3);
}

// 100 km from the origin a coordinate has seven digits behind the point, where its neighbours have sixteen at home.
TEST(AutoDraft, PartsFarFromTheOriginAreDraftedAsAtHome) {
  const QORMathVector far(1e8, -7e7, 3e7);
  for (const bool hasParting : {false, true}) {
    SCOPED_TRACE(hasParting ? "on a parting" : "alone");
    double volume = 0;
    int faces = 0;
    for (const QORMathVector& way : {QORMathVector(), far}) {
      OneRun run;
      const auto move = [&](QORBody* iBody) {
        QORTransfoManager copies(way, &run.factory);
        copies.Add(iBody);
        copies.Run();
        return static_cast<QORBody*>(copies.ReadImage(iBody));
      };
      QORBody* const part = move(Shapes::RibbedPlate(&run.factory));
      QORTopAutoDraft* const draft =
          QORCreateTopAutoDraft(&run.factory, &run.data, part, 3, {0, 0, 1}, QORTopAutoDraft::Add);
      std::vector<QORBody*> parting;
      if (hasParting) {
        parting.push_back(move(Shapes::Plate(&run.factory, {-50, -50, 1}, {200, 0, 0}, {0, 200, 0})));
        draft->SetPartingBody(parting[0]);
      }
      QORBody* const drafted = run.Result(draft);
      EXPECT_TRUE(Measures::IsValid(drafted));
      EXPECT_TRUE(JournalIsComplete({part}, drafted, &run.journal, parting));
      if (!faces) faces = drafted->GetFaces().Size(), volume = Measures::Volume(drafted);
      EXPECT_EQ(drafted->GetFaces().Size(), faces);
      EXPECT_NEAR(Measures::Volume(drafted), volume, 1e-4 * volume);
    }
  }
}

// A post with rounded ends on a plate, 4 mm and 4 km wide: the same faces, and a volume that goes with the size.
TEST(AutoDraft, PartsOfSomeKilometresAreDraftedLikeSmallOnes) {
  for (const auto mode : {QORTopAutoDraft::Add, QORTopAutoDraft::Remove}) {
    double volume = 0;
    int faces = 0;
    for (const double size : {1., 1e6}) {
      OneRun run;
      QORBody* part = Shapes::Box(&run.factory, 4 * size, 4 * size, .5 * size);
      for (const double x : {1.5, 2.2}) {
        const std::unique_ptr<QORTopOperator> unite(QORPGMCreateDynBoolean(
            &run.factory, QORTopData(), 1, part,
            Shapes::Cylinder(&run.factory, .6 * size, 1.5 * size, {x * size, 2 * size, .5 * size})));
        unite->Run();
        part = unite->GetResult();
      }
      QORBody* const drafted = run.Result(QORCreateTopAutoDraft(&run.factory, &run.data, part, 3, {0, 0, 1}, mode));
      if (!faces) faces = drafted->GetFaces().Size(), volume = Measures::Volume(drafted);
      EXPECT_EQ(run.operation->GetWarning(), nullptr);
      EXPECT_TRUE(Measures::IsValid(drafted));
      EXPECT_EQ(drafted->GetFaces().Size(), faces);
      EXPECT_NEAR(Measures::Volume(drafted) / std::pow(size, 3), volume, 1e-6 * volume);
    }
  }
}

// A head of a bolt and a chamfered box, 14 and 20 mm wide and a tenth of that: a micrometre, below which nothing
// counts, is a larger part of the small ones. The box is drafted alike in inches, too: a sharp border that slopes there
// keeps its place down to the foot of the wall. The ends of a lying tube move by some micrometres where their rims get
// steep: that counts for as little in a large one.
TEST(AutoDraft, PartsOfAMillimetreAreDraftedLikeLargerOnes) {
  const auto tube = [](QORGeoFactory* iFactory) { return Shapes::Tube(iFactory, 10, 8, 30); };
  const std::tuple<QORBody* (*)(QORGeoFactory*), QORMathDirection, std::vector<double>> cases[] = {
      {Shapes::HexagonHead, {0, 0, 1}, {1, .1, 50.8}},
      {Shapes::ChamferedBox, {0, 0, 1}, {1, .1, 25.4}},
      {tube, {1, 0, 0}, {1, .1, 25.4}}};
  for (const auto& [make, pulling, sizes] : cases) {
    double volume = 0;
    int faces = 0;
    Warnings warnings;
    for (const double size : sizes) {
      OneRun run;
      QORTransfoManager copies(QORMathTransformation({{size, 0, 0}, {0, size, 0}, {0, 0, size}}, {}), &run.factory);
      QORBody* const part = make(&run.factory);
      copies.Add(part);
      copies.Run();
      QORBody* const copy = static_cast<QORBody*>(copies.ReadImage(part));
      QORBody* const drafted =
          run.Result(QORCreateTopAutoDraft(&run.factory, &run.data, copy, 2, pulling, QORTopAutoDraft::Add));
      EXPECT_TRUE(Measures::IsValid(drafted));
      EXPECT_TRUE(JournalIsComplete({copy}, drafted, &run.journal));
      if (!faces)
        faces = drafted->GetFaces().Size(), volume = Measures::Volume(drafted), warnings = WarningsOf(*run.operation);
      EXPECT_EQ(drafted->GetFaces().Size(), faces);
      EXPECT_EQ(WarningsOf(*run.operation), warnings);
      EXPECT_NEAR(Measures::Volume(drafted) / std::pow(size, 3), volume, 1e-6 * volume);
    }
  }
}

// A bracket 40 km wide, parted at the axis of the hole across its wall: the upper half of that stays undercut.
TEST(AutoDraft, PartsOfSomeKilometresHaveTheirUndercutsTold) {
  OneRun run;
  constexpr double kSize = 1e6;
  QORTransfoManager copies(QORMathTransformation({{kSize, 0, 0}, {0, kSize, 0}, {0, 0, kSize}}, {}), &run.factory);
  QORBody *const bracket = Shapes::LBracket(&run.factory), *const parting = Shapes::Plate(&run.factory, {-50, -50, 20},
                                                                                          {200, 0, 0}, {0, 200, 0});
  copies.Add(bracket), copies.Add(parting);
  copies.Run();
  QORTopAutoDraft* const draft = QORCreateTopAutoDraft(
      &run.factory, &run.data, static_cast<QORBody*>(copies.ReadImage(bracket)), 3, {0, 0, 1}, QORTopAutoDraft::Remove);
  draft->SetPartingBody(static_cast<QORBody*>(copies.ReadImage(parting)));
  ASSERT_TRUE(run.Result(draft));
  EXPECT_EQ(WarningsOf(*draft), Warnings{static_cast<const char*>(QORDraftFacesLeft)});
}
