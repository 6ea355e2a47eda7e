// Sheets that leave a plate in a bend, where both share their matter for a while.
#include <algorithm>
#include <cmath>

#include "QORAutoMidSurfaceOpe.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "ThinSolids.h"

namespace {

constexpr double kWidth = 30, kLength = 40, kBefore = 25;  // of the sheet, and of the plate before it

struct Bend {
  double radius, thickness, degrees;
  double GetAngle() const { return degrees * QORPI / 180; }
};

/// From the line x = 0 in the plate on, where it leaves that upwards.
QORBody* BentUp(QORGeoFactory* iFactory, const Bend& iBend) {
  const double outer = iBend.radius + iBend.thickness, angle = iBend.GetAngle();
  const auto at = [&](double radius, double turn, double on = 0) {
    return QORMathPoint(radius * std::sin(turn) + on * std::cos(turn), 0,
                        outer - radius * std::cos(turn) + on * std::sin(turn));
  };
  const auto barThrough = [&](std::vector<QORMathPoint> corners) {
    corners.push_back(corners[0]);
    return Shapes::Bar(iFactory, corners, {0, kWidth, 0});
  };
  const auto roundOf = [&](double radius) {
    return Shapes::Moved(iFactory, Shapes::Cylinder(iFactory, radius, kWidth, {0, -outer, 0}), {}, {1, 0, 0},
                         -QORPIBY2);
  };
  const double far = 2 * outer;
  QORBody* const turn = barThrough({at(0, 0), at(far, 0), at(far, angle / 3), at(far, angle * 2 / 3), at(far, angle)});
  QORBody* const bend =
      Shapes::Combined(iFactory, 2, Shapes::Combined(iFactory, 3, roundOf(outer), roundOf(iBend.radius)), turn);
  return Shapes::Combined(iFactory, 1, bend,
                          barThrough({at(iBend.radius, angle), at(outer, angle), at(outer, angle, kLength),
                                      at(iBend.radius, angle, kLength)}));
}

struct BranchCase {
  const char* name;
  double beside[2];  // width of the plate on either side of the sheet
  bool isTongue;     // the sheet was a part of the plate
  double beyond;     // of the plate, beyond the place that a tongue has left
};
const BranchCase branchCases[] = {{"AcrossItsPlate", {0, 0}, false, 0},
                                  {"OnAWiderPlate", {20, 20}, false, 0},
                                  {"TongueInTheMiddle", {20, 20}, true, 15},
                                  {"TongueAtTheRim", {20, 20}, true, 0},
                                  {"TongueAtACorner", {0, 20}, true, 0}};

class BranchesOf : public testing::TestWithParam<BranchCase> {};

}  // namespace

TEST_P(BranchesOf, HaveTheirOwnMiddlesFromTheirCommonLineOn) {
  const BranchCase& plate = GetParam();
  for (const Bend& bend : {Bend{1, 1, 165}, {8, 2, 90}, {20, 4, 15}, {20, 2, 120}, {100, 1, 60}, {100, 4, 165}}) {
    SCOPED_TRACE(testing::Message() << bend.radius << " " << bend.thickness << " " << bend.degrees);
    OneRun run;
    QORGeoFactory* const factory = &run.factory;
    const double room = bend.radius + bend.thickness + kLength, length = kBefore + room + plate.beyond,
                 width = plate.beside[0] + kWidth + plate.beside[1];
    QORBody* part = Shapes::Box(factory, length, width, bend.thickness, QORMathPoint(-kBefore, -plate.beside[0], 0));
    if (plate.isTongue) part = Shapes::Combined(factory, 3, part, Shapes::Box(factory, room, kWidth, bend.thickness));
    part = Shapes::Combined(factory, 1, part, BentUp(factory, bend));
    const std::unique_ptr<QORAutoMidSurfaceOpe> middle(QORCreateAutoMidSurfaceOperator(factory, run.data, part));
    middle->SetAutoMaxThickness(1);
    middle->Run();
    EXPECT_EQ(middle->GetStatus(), 0);
    std::vector<double> expected{bend.GetAngle() * (bend.radius + bend.thickness / 2) * kWidth, kLength * kWidth};
    if (plate.isTongue)
      expected.push_back(length * width - room * kWidth);
    else
      expected.insert(expected.end(), {kBefore * width, room * width});
    std::ranges::sort(expected);
    const std::vector<double> areas = ThinSolids::AreasOf(middle->GetResult());
    ASSERT_EQ(areas.size(), expected.size());
    for (size_t i = 0; i < areas.size(); i++) EXPECT_NEAR(areas[i], expected[i], 1e-3);
    EXPECT_EQ(middle->GetResult()->GetNbDomains(), 1);
    EXPECT_TRUE(JournalIsComplete({part}, middle->GetResult(), &run.journal));
  }
}

INSTANTIATE_TEST_SUITE_P(Sheets, BranchesOf, testing::ValuesIn(branchCases),
                         [](const auto& info) { return info.param.name; });
