// The automatic draft by zones alone. Volumes are computed by hand.
#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <memory>
#include <optional>

#include "Base/System.h"
#include "Base/Trace.h"
#include "Operators/Assemble.h"
#include "QORAutoDraftMessages.h"
#include "QORTopAutoDraft.h"
#include "Support/JournalChecker.h"
#include "Support/Ledger.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"

namespace {

class DraftByZonesAlone : public testing::Test {
 protected:
  void SetUp() override {
    QORVUXActivateDebug(nullptr);  // else the variable means nothing
    setenv("QORAutoDraftOnlyZones", "1", 1);
  }
  void TearDown() override { unsetenv("QORAutoDraftOnlyZones"); }

  QORBody* Joined(QORBody* iFirst, QORBody* iSecond) {
    const std::unique_ptr<QORTopOperator> joining(
        QORPGMCreateDynBoolean(&run.factory, QORTopData(), 1, iFirst, iSecond));
    joining->Run();
    return joining->GetResult();
  }
  void Expect(QORBody* iPart, double iDegrees, bool iAdds, int iFaces, double iVolume, QORBody* iParting = nullptr,
              bool iLeavesWalls = false) {
    const std::unique_ptr<QORTopAutoDraft> draft(QORCreateTopAutoDraft(
        &run.factory, &run.data, iPart, iDegrees, {0, 0, 1}, iAdds ? QORTopAutoDraft::Add : QORTopAutoDraft::Remove));
    if (iParting) draft->SetPartingBody(iParting);
    draft->Run();
    ASSERT_TRUE(draft->GetResult());
    const std::unique_ptr<QORTopOpInError> warning(draft->GetWarning());
    QORListPtrQORVUXDiagnosis messages;
    if (warning) warning->GetDiagnosisList(messages);
    bool leavesWalls = false;
    for (QORVUXDiagnosis* message : messages) {
      leavesWalls |= QORDraftFacesLeft == message->GetKey();
      message->Release();
    }
    EXPECT_EQ(leavesWalls, iLeavesWalls);
    QORListPtrQORCell faces;
    draft->GetResult()->GetCells(2, faces);
    EXPECT_EQ(faces.Size(), iFaces);
    EXPECT_NEAR(Measures::Volume(draft->GetResult()), iVolume, 1e-6 * iVolume);
    EXPECT_TRUE(Measures::IsValid(draft->GetResult()));
    EXPECT_TRUE(JournalIsComplete({iPart}, draft->GetResult(), &run.journal, {iParting}));
  }

  Ledger LedgerOf(QORBody* iPart, const QORMathDirection& iPulling) {
    const std::unique_ptr<QORTopAutoDraft> draft(
        QORCreateTopAutoDraft(&run.factory, &run.data, iPart, 3, iPulling, QORTopAutoDraft::Add));
    return {"QORAutoDraftLedger", *draft};
  }

  OneRun run;
};

}  // namespace

TEST_F(DraftByZonesAlone, BlockWithMatterAdded) {
  const double shift = 10 * std::tan(3 * QORPI / 180), foot = 20 + 2 * shift, middle = 20 + shift;
  Expect(Shapes::Box(&run.factory, 20, 20, 10), 3, true, 6, 10 * (400 + 4 * middle * middle + foot * foot) / 6);
}

TEST_F(DraftByZonesAlone, BlockWithMatterTakenAway) {
  const double shift = 10 * std::tan(3 * QORPI / 180), top = 20 - 2 * shift, middle = 20 - shift;
  Expect(Shapes::Box(&run.factory, 20, 20, 10), 3, false, 6, 10 * (400 + 4 * middle * middle + top * top) / 6);
}

TEST_F(DraftByZonesAlone, Cylinder) {
  const double foot = 10 + 10 * std::tan(3 * QORPI / 180);
  Expect(Shapes::Cylinder(&run.factory, 10, 10), 3, true, 4, 10 * QORPI * (100 + 10 * foot + foot * foot) / 3);
}

/// The hollow is open below: its mouth stays and its ceiling gets smaller.
TEST_F(DraftByZonesAlone, BoxHollowFromBelow) {
  const double slope = std::tan(3 * QORPI / 180), foot = 20 + 20 * slope, middle = 20 + 10 * slope;
  const std::unique_ptr<QORTopOperator> cut(QORPGMCreateDynBoolean(&run.factory, QORTopData(), 3,
                                                                   Shapes::Box(&run.factory, 20, 20, 10),
                                                                   Shapes::Box(&run.factory, 10, 10, 6, {5, 5, 0})));
  cut->Run();
  Expect(cut->GetResult(), 3, true, 11,
         10 * (400 + 4 * middle * middle + foot * foot) / 6 -
             (100 + 4 * std::pow(10 - 6 * slope, 2) + std::pow(10 - 12 * slope, 2)));
}

/// The plate hangs over nothing: its sides stay, and a warning tells so.
TEST_F(DraftByZonesAlone, PadOnAPlate) {
  const double shift = 20 * std::tan(5 * QORPI / 180);
  QORBody* const part =
      Joined(Shapes::Box(&run.factory, 100, 80, 10), Shapes::Box(&run.factory, 60, 40, 20, {20, 20, 10}));
  Expect(part, 5, true, 11,
         80000 + 20 * (60 * 40 + 4 * (60 + shift) * (40 + shift) + (60 + 2 * shift) * (40 + 2 * shift)) / 6, nullptr,
         true);
}

TEST_F(DraftByZonesAlone, BoxOnAPartingWithMatterAdded) {
  const double shift = 40 * std::tan(5 * QORPI / 180);
  Expect(Shapes::Box(&run.factory, 100, 60, 40), 5, true, 6,
         40 * (100 * 60 + 4 * (100 + shift) * (60 + shift) + (100 + 2 * shift) * (60 + 2 * shift)) / 6,
         Shapes::Plate(&run.factory, {-100, -100, 0}, {300, 0, 0}, {0, 260, 0}));
}

TEST_F(DraftByZonesAlone, BoxOnAPartingWithMatterTakenAway) {
  const double shift = 40 * std::tan(5 * QORPI / 180);
  Expect(Shapes::Box(&run.factory, 100, 60, 40), 5, false, 6,
         40 * (100 * 60 + 4 * (100 - shift) * (60 - shift) + (100 - 2 * shift) * (60 - 2 * shift)) / 6,
         Shapes::Plate(&run.factory, {-100, -100, 0}, {300, 0, 0}, {0, 260, 0}));
}

/// It has no walls, and from its reflect line to the plate it is too steep.
TEST_F(DraftByZonesAlone, BallOnAnInclinedPlate) {
  const double angle = 3 * QORPI / 180, slope = std::tan(angle), radius = 8, above = 4;
  const double rise = radius * std::sin(angle), height = above + rise, top = radius * std::cos(angle);
  const double foot = top + height * slope;
  const auto segment = [&](double t) { return QORPI * (radius * radius * t - t * t * t / 3); };
  QORBody* const part = Joined(Shapes::Cone(&run.factory, 30 + 10 * slope, 30, 10),
                               Shapes::Sphere(&run.factory, radius, {0, 0, 10 + above}));
  Expect(part, 3, true, 8,
         Measures::Volume(part) + QORPI * height * (top * top + top * foot + foot * foot) / 3 - segment(rise) +
             segment(-above));
}

/// A block 10 high along x. One of its four walls ends above in a round of 3, which runs out at both walls beside it.
/// There the inclined wall leaves it where it leans by the angle, too: at x = 7 + 3 sin 3°, y = 17 + 3 cos 3°.
TEST_F(DraftByZonesAlone, TellsHowWallsMeet) {
  QORBody* const part = Joined(Joined(Shapes::Box(&run.factory, 7, 20, 20), Shapes::Box(&run.factory, 10, 17, 20)),
                               Shapes::Cylinder(&run.factory, 3, 20, {7, 17, 0}));
  const Ledger ledger = LedgerOf(part, {1, 0, 0});
  EXPECT_EQ(ledger.Count("hangs from a round"), 1) << ledger.told;
  EXPECT_EQ(ledger.Count("hangs from a sharp line"), 3);
  EXPECT_EQ(ledger.Count("where a round runs out"), 2 * 2);  // told on both sides of the corner
  EXPECT_EQ(ledger.Count("leaves a round that runs out at (7.15701, 19.9959, 20)"), 1);
  EXPECT_EQ(ledger.Count("goes on as a plane at (7.41752, 19.9708, 20)"), 1);  // the same with 8°
  EXPECT_EQ(ledger.Count(" sharply"), 4);
  EXPECT_EQ(ledger.Count(": inclined\n"), 4);
}

TEST_F(DraftByZonesAlone, TellsInnerCornersFromOuterOnes) {
  const std::vector<QORMathPoint> angle = {{0, 0, 0}, {30, 0, 0}, {30, 10, 0}, {10, 10, 0}, {10, 30, 0}, {0, 30, 0}};
  const Ledger ledger = LedgerOf(Shapes::Bar(&run.factory, angle, {0, 0, 10}), {0, 0, 1});
  EXPECT_EQ(ledger.Count("at an outer corner"), 2 * 5) << ledger.told;
  EXPECT_EQ(ledger.Count("at an inner corner"), 2 * 1);
}

/// A slice of a cylinder, 4° above its widest place and more. Two of its walls hang from arcs there, and up to 8° no
/// surface does: that is more than half of an arc to 11°, and less of one to 15°.
TEST_F(DraftByZonesAlone, TellsOfLinesThatAreMostlyTooSteep) {
  const auto heightAt = [](double degrees) { return 50 * std::sin(degrees * QORPI / 180); };
  for (const auto& [top, walls] : {std::pair{11, 2}, {15, 0}}) {
    SCOPED_TRACE(top);
    const std::unique_ptr<QORTopOperator> slice(
        QORPGMCreateDynBoolean(&run.factory, QORTopData(), 2, Shapes::Cylinder(&run.factory, 50, 20),
                               Shapes::Box(&run.factory, 12, heightAt(top) - heightAt(4), 20, {48, heightAt(4), 0})));
    slice->Run();
    const Ledger ledger = LedgerOf(slice->GetResult(), {0, 1, 0});
    EXPECT_EQ(ledger.Count("with angle greater than stopping angle"), walls) << ledger.told;
  }
}

/// A slot from below that is open at one end. Its sides lean the other way than the wall that it opens.
TEST_F(DraftByZonesAlone, TellsWallsThatLeanTheOtherWay) {
  const std::unique_ptr<QORTopOperator> cut(QORPGMCreateDynBoolean(&run.factory, QORTopData(), 3,
                                                                   Shapes::Box(&run.factory, 20, 20, 10),
                                                                   Shapes::Box(&run.factory, 10, 15, 6, {5, -5, 0})));
  cut->Run();
  const Ledger ledger = LedgerOf(cut->GetResult(), {0, 0, 1});
  // Each side meets that wall beside the slot and above it.
  EXPECT_EQ(ledger.Count("which leans the other way, at an outer corner"), 2 * 3) << ledger.told;
  EXPECT_EQ(ledger.Count("at an inner corner"), 2 * 2);
}

/// Half of the bar ends 10 lower. Its top keeps its border, where the higher half shows as a ledge.
TEST(DraftByZones, WallsThatEndAtSeveralHeightsKeepTheirBorders) {
  OneRun run;
  QORBody* const bar =
      Shapes::Bar(&run.factory, {{0, 0, 0}, {40, 0, 0}, {40, 0, 10}, {20, 0, 10}, {20, 0, 20}, {0, 0, 20}}, {0, 20, 0});
  const std::unique_ptr<QORTopAutoDraft> draft(
      QORCreateTopAutoDraft(&run.factory, &run.data, bar, 5, {0, 0, 1}, QORTopAutoDraft::Add));
  draft->Run();
  ASSERT_TRUE(draft->GetResult());
  const double slope = std::tan(5 * QORPI / 180);
  double volume = 0;
  constexpr int kLevels = 20000;
  for (int i = 0; i < kLevels; i++) {
    const double z = 20 * (i + .5) / kLevels, high = (20 - z) * slope, low = (10 - z) * slope;
    volume += 20. / kLevels * (std::pow(20 + 2 * high, 2) + (z < 10 ? (20 + low - high) * (20 + 2 * low) : 0));
  }
  EXPECT_NEAR(Measures::Volume(draft->GetResult()), volume, 1e-6 * volume);
  QORListPtrQORCell faces;
  draft->GetResult()->GetCells(2, faces);
  EXPECT_EQ(faces.Size(), 10);
  EXPECT_TRUE(Shapes::FaceAt(draft->GetResult(), {39.99, 10, 10}));
  EXPECT_TRUE(Measures::IsValid(draft->GetResult()));
  EXPECT_TRUE(JournalIsComplete({bar}, draft->GetResult(), &run.journal));
}

TEST(AutoDraft, TellsOfUndercuts) {
  const std::vector<QORMathPoint> head = {{0, 0, 10},  {10, 0, 10}, {10, 0, 0},  {20, 0, 0},
                                          {20, 0, 10}, {30, 0, 10}, {30, 0, 15}, {0, 0, 15}};
  const std::vector<QORMathPoint> hook = {{0, 0, 0},   {30, 0, 0},  {30, 0, 5},  {10, 0, 5},
                                          {10, 0, 10}, {30, 0, 10}, {30, 0, 15}, {0, 0, 15}};
  const struct {
    const char* name;
    const std::vector<QORMathPoint>* profile;  // else a bracket with a hole of radius 3 across its wall, 4 thick
    std::optional<double> parting;             // its height
    double area;
  } cases[] = {
      {"head over a parting", &head, 0, 2 * 10 * 20},
      {"head that may part the mold itself", &head, {}, 0},
      {"hook over its own foot", &hook, {}, 20 * 20},
      {"hole across, parted at its axis", nullptr, 20, 2 * M_PI * 3 * 4},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(one.name);
    OneRun run;
    QORBody* const part =
        one.profile ? Shapes::Bar(&run.factory, *one.profile, {0, 20, 0}) : Shapes::LBracket(&run.factory);
    const std::unique_ptr<QORTopAutoDraft> draft(
        QORCreateTopAutoDraft(&run.factory, &run.data, part, 1, {0, 0, 1}, QORTopAutoDraft::Remove));
    if (one.parting)
      draft->SetPartingBody(Shapes::Plate(&run.factory, {-50, -50, *one.parting}, {200, 0, 0}, {0, 200, 0}));
    draft->Run();
    double area = 0;
    QORListPtrQORVUXDiagnosis messages;
    if (const std::unique_ptr<QORTopOpInError> warning(draft->GetWarning()); warning)
      warning->GetDiagnosisList(messages);
    for (QORVUXDiagnosis* message : messages) {
      QORListPtrQORBody places, context;
      message->GetLocation(places, context);
      if (std::string(message->GetMessageText().CastToCharPtr()).find("undercut") != std::string::npos)
        for (QORBody* place : places) area += Measures::Area(place);
      message->Release();
    }
    EXPECT_NEAR(area, one.area, .1 * one.area);  // their borders move with the walls
  }
}
