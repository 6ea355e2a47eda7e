#include <gtest/gtest.h>

#include <array>
#include <memory>
#include <vector>

#include "Operators/Assemble.h"
#include "Operators/Fillet.h"
#include "Support/JournalChecker.h"
#include "Support/Measures.h"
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
