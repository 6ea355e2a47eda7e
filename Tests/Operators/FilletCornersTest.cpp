#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <memory>
#include <vector>

#include "Operators/Assemble.h"
#include "Operators/Fillet.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Polyhedra.h"
#include "Support/Shapes.h"

namespace {

enum { kUnite = 1, kCommon = 2 };

QORBody* Combine(QORGeoFactory* iFactory, int iType, QORBody* iFirst, QORBody* iSecond) {
  const std::unique_ptr<QORTopOperator> both(QORPGMCreateDynBoolean(iFactory, QORTopData(), iType, iFirst, iSecond));
  both->Run();
  return both->GetResult();
}

}  // namespace

// A housing with a band round it from height 2 to 3, below a ledge of 0.5. Leads as high as the band stand out: under
// each of them a notch is in line with the lower border of the band, so that no strip along one of them meets the
// other.
TEST(FilletCorners, ANotchMayGoOnInLineWithARidge) {
  QORGeoFactory factory;
  const auto side = [](double length) {
    return std::vector<std::array<double, 2>>{
        {0.32, 0}, {length - 0.32, 0}, {length, 2}, {length, 3}, {length - 0.5, 3}, {length - 1, 6},
        {1, 6},    {0.5, 3},           {0, 3},      {0, 2}};
  };
  std::vector<QORMathPoint> along, across;
  for (const auto& [at, height] : side(10)) along.emplace_back(at, 0, height);
  for (const auto& [at, height] : side(8)) across.emplace_back(0, at, height);
  QORBody* solid =
      Combine(&factory, kCommon, Shapes::Bar(&factory, along, {0, 8, 0}), Shapes::Bar(&factory, across, {10, 0, 0}));
  for (const double y : {1., 5.4})
    solid = Combine(&factory, kUnite, solid, Shapes::Box(&factory, 8, 1.6, 1, {-3, y, 2}));
  QORDynFilletRadius radius(0.3);
  QORListPtrQORDynFilletRadius radii;
  radii.Append(&radius);
  QORDynEdgeFilletRibbon ribbon(solid->GetEdges(), radii, 0, {});
  QORVUXJournalList journal(0);
  const std::unique_ptr<QORDynAdvancedFillet> fillet(
      QORCreateDynAdvancedFillet(&factory, QORTopData(0, &journal), solid));
  fillet->SetMultiRibbonSafeMode(true);
  fillet->Append(&ribbon);
  fillet->Run();
  const std::unique_ptr<QORTopOpInError> warning(fillet->GetWarning());
  EXPECT_FALSE(warning);
  EXPECT_TRUE(Measures::IsValid(fillet->GetResult()));
  EXPECT_TRUE(JournalIsComplete({solid}, fillet->GetResult(), &journal));
}

// A pyramid, 40 wide and 30 high. Its sides meet the base at 56 degrees, and four edges meet at the tip. One ball rolls
// inside all of it, so what is left is a smaller pyramid, scaled by 1 - r / (radius of the inner sphere), with the ball
// at each of its points. By Steiner's formula that has the volume V + S r + r^2 / 2 * (length * turn of each edge) +
// 4/3 pi r^3.
TEST(FilletCorners, OfPyramidsAreThoseOfOneBall) {
  const double pi = std::acos(-1.), slope = std::hypot(30, 20), sloping = std::hypot(30, 20 * std::sqrt(2));
  const double volume = 40 * 40 * 30 / 3., area = 40 * 40 + 4 * 40 * slope / 2;
  const double turnAtBase = pi - std::atan2(30, 20), turnAtSlope = std::acos(20 * 20 / (slope * slope));
  const double bends = 4 * (40 * turnAtBase + sloping * turnAtSlope) / 2;
  for (const double r : {1., 4.}) {
    SCOPED_TRACE(r);
    OneRun run;
    QORBody* const pyramid =
        Shapes::Polyhedron(&run.factory, {{-20, -20, 0}, {20, -20, 0}, {20, 20, 0}, {-20, 20, 0}, {0, 0, 30}},
                           {{{0, 3, 2, 1}}, {{0, 1, 4}}, {{1, 2, 4}}, {{2, 3, 4}}, {{3, 0, 4}}});
    QORDynFilletRadius radius(r);
    QORListPtrQORDynFilletRadius radii;
    radii.Append(&radius);
    QORDynEdgeFilletRibbon ribbon(pyramid->GetEdges(), radii, 0, {});
    auto* const fillet = QORCreateDynAdvancedFillet(&run.factory, run.data, pyramid);
    fillet->Append(&ribbon);
    QORBody* const rounded = run.Result(fillet);
    const double scale = 1 - r / (3 * volume / area);
    EXPECT_NEAR(
        Measures::Volume(rounded),
        scale * scale * scale * volume + scale * scale * area * r + scale * bends * r * r + 4. / 3 * pi * r * r * r,
        1e-2);
    EXPECT_TRUE(Measures::IsValid(rounded));
    EXPECT_TRUE(JournalIsComplete({pyramid}, rounded, &run.journal));
  }
}
