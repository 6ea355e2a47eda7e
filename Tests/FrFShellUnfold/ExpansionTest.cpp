#include <gtest/gtest.h>

#include <algorithm>
#include <memory>

#include "QORTopShellExpansion.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/Replay.h"
#include "Support/Shapes.h"

namespace {

struct Plating {
  const char* name;
  std::vector<QORMathPoint> profile;  // turned a quarter about the ship's axis, x
  std::vector<double> areas;
};

class ExpansionTest : public testing::TestWithParam<Plating> {};

// Girths keep their length and stations their place: the area is the mean girth by the length along the ship.
const Plating platings[] = {
    {"Cylinder", {{0, 1000, 0}, {5000, 1000, 0}}, {5000 * 500 * QORPI}},
    {"Cone", {{0, 500, 0}, {3000, 1000, 0}}, {3000 * 375 * QORPI}},
    // The ring at x = 2000 is left out, with 1 on either side.
    {"Stepped",
     {{0, 1000, 0}, {2000, 1000, 0}, {2000, 800, 0}, {5000, 800, 0}},
     {1999 * 500 * QORPI, 2999 * 400 * QORPI}},
};

TEST_P(ExpansionTest, MeasuresAlongTheGirths) {
  QORGeoFactory factory;
  QORVUXJournalList journal, there, home;
  QORBody* const plating = Shapes::TurnedSheet(&factory, GetParam().profile, {1, 0, 0}, QORPI / 2);
  const std::unique_ptr<QORTopShellExpansion> expansion(
      QORCreateTopShellExpansion(&factory, {nullptr, &journal}, plating));
  expansion->SetReferenceVector({1, 0, 0});
  expansion->SetSymmetryNormal({0, 1, 0});
  EXPECT_TRUE(ReplaysAlike(*expansion));
  QORBody* const flat = expansion->GetResult();
  EXPECT_TRUE(Measures::IsValid(flat));
  EXPECT_TRUE(JournalIsComplete({plating}, flat, &journal));
  QORListPtrQORCell faces;
  flat->GetCells(2, faces);
  std::vector<double> areas;
  for (QORCell* face : faces) areas.push_back(Measures::Area(face));
  std::sort(areas.begin(), areas.end());
  ASSERT_EQ(areas.size(), GetParam().areas.size());
  for (size_t i = 0; i < areas.size(); i++) EXPECT_NEAR(areas[i] / GetParam().areas[i], 1, 1e-5);

  // A girth 500 from the end of the ship, over and back.
  const QORMathPoint a = GetParam().profile[GetParam().profile.size() - 2], b = GetParam().profile.back();
  const QORMathPoint end = b + (a - b) * (500 / (b[0] - a[0]));
  QORBody* const rest = Shapes::TurnedSheet(&factory, {end, b}, {1, 0, 0}, QORPI / 2);
  QORBody* const girth = Shapes::WireOf(rest, {{end[0], end[1] * std::sqrt(0.5), end[1] * std::sqrt(0.5)}});
  QORBody *over = nullptr, *back = nullptr;
  expansion->RunTransfer(girth, over, &there, 0);
  ASSERT_TRUE(over);
  EXPECT_NEAR(Measures::Length(over), end[1] * QORPI / 2, 0.1);
  expansion->RunTransfer(over, back, &home, 1);
  ASSERT_TRUE(back);
  EXPECT_LT(Measures::Distance(back, {end[0], end[1] * std::sqrt(0.5), end[1] * std::sqrt(0.5)}), 0.01);
}

INSTANTIATE_TEST_SUITE_P(Platings, ExpansionTest, testing::ValuesIn(platings),
                         [](const auto& info) { return std::string(info.param.name); });

}  // namespace
