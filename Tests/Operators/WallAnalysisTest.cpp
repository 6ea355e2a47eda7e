/*
 * Runs the wall and thickness operators on small solids whose thickness is known from their
 * coordinates, and compares the reported values with it. The first test judges a given pair of
 * faces, the next two look for what lies opposite a start face, and the last one sorts whole
 * bodies by category. Limits and enabled types are set before an operator runs, and results are
 * read afterwards. Faces are picked by a point on them, so these points have to follow when a
 * solid changes.
 */
#include "Operators/WallAnalysis.h"

#include <gtest/gtest.h>

#include <memory>

#include "Support/OneRun.h"
#include "Support/Shapes.h"

namespace {

// The thickness at x is 2 + x / 50: at x = 50 it is 3, with the faces at z = 1.5 and -1.5.
QORBody* Wedge(QORGeoFactory* iFactory) {  // from 2 to 4 thick
  return Shapes::Bar(iFactory, {{0, 0, -1}, {100, 0, -2}, {100, 0, 2}, {0, 0, 1}, {0, 0, -1}}, {0, 60, 0});
}
QORBody* Plate(QORGeoFactory* iFactory) { return Shapes::Box(iFactory, 100, 60, 2); }
/// 3 thick up to x = 50, 2 from there on.
QORBody* Stepped(QORGeoFactory* iFactory) {
  // The bottom is one face below both steps, so a search that starts there has two faces to find.
  return Shapes::Bar(iFactory, {{0, 0, 0}, {100, 0, 0}, {100, 0, 2}, {50, 0, 2}, {50, 0, 3}, {0, 0, 3}, {0, 0, 0}},
                     {0, 60, 0});
}

}  // namespace

TEST(WallAnalysis, TellsHowTwoFacesFaceEachOther) {
  using Analyzer = QORFacePairingAnalyzerOpe;
  OneRun run;
  QORBody* const plate = Plate(&run.factory);
  QORFace *const top = Shapes::FaceAt(plate, {50, 30, 2}), *const below = Shapes::FaceAt(plate, {50, 30, 0});
  struct {
    QORFace* other;
    double maxDistance;
    int enabled, type;
  } const cases[] = {
      {below, 5, 7, Analyzer::Exact},
      {below, 1, 7, Analyzer::NoPairing},
      {below, 5, Analyzer::Mirror, Analyzer::NoPairing},
      {Shapes::FaceAt(plate, {50, 0, 1}), 5, 7, Analyzer::NoPairing},
  };
  for (const auto& expected : cases) {
    const std::unique_ptr<Analyzer> analyzer(
        QORCreateFacePairingAnalyzerOpe(&run.factory, run.data, plate, top, expected.other, expected.maxDistance));
    // The enabled types act as a filter: the same two faces that pair as Exact with 7 give no
    // pairing when only Mirror is enabled.
    analyzer->SetEnabledPairingTypes(expected.enabled);
    analyzer->Run();
    int type, mode, trust;
    double least, most, one, other;
    analyzer->GetRecognizedPairingType(type, mode);
    ASSERT_EQ(type, expected.type);
    // Distances, ratios and trust are read only where a pairing was recognized.
    if (!type) continue;
    analyzer->GetMinMaxDistance(least, most), analyzer->GetSideFacingRatios(one, other);
    analyzer->GetTrustLevel(trust);
    EXPECT_EQ(mode, 1);
    EXPECT_EQ(trust, 4);
    EXPECT_NEAR(least, 2, 1e-9);
    EXPECT_NEAR(most, 2, 1e-9);
    EXPECT_NEAR(one, 1, 0.01);
    EXPECT_NEAR(other, 1, 0.01);
  }
}

TEST(WallAnalysis, FindsWhatLiesOppositeAFace) {
  OneRun run;
  QORBody* const solid = Stepped(&run.factory);
  const std::unique_ptr<QORThicknessComputationOpe> search(
      QORCreateThicknessComputationOpe(&run.factory, nullptr, run.data, solid));
  search->SetStartFace(Shapes::FaceAt(solid, {50, 30, 0}));
  for (const int expected : {2, 1}) {  // the second time only the thinner wall
    QORRawColldouble least, most, mean;
    QORListPtrQORFace faces;
    search->Run();
    search->GetResult(least, most, mean, faces);
    ASSERT_EQ(faces.Size(), expected);
    for (int i = 1; i <= faces.Size(); i++)
      EXPECT_NEAR(mean[i], faces[i] == Shapes::FaceAt(solid, {25, 30, 3}) ? 3 : 2, 1e-6);
    // Counts from the next Run on: the face at 3 lies beyond 2.5 and drops out, the one at 2
    // stays.
    search->SetMaxThickness(2.5);
  }
}

TEST(WallAnalysis, FindsItAtOnceToo) {
  OneRun run;
  QORBody* const wedge = Wedge(&run.factory);
  QORFace* const top = Shapes::FaceAt(wedge, {50, 30, 1.5});
  const std::unique_ptr<QORWallAnalyzer> analyzer(QORCreateWallAnalyzer(&run.factory, nullptr));
  // The wedge is nowhere thinner than 2, so a limit of 1 reaches no face and the answer is
  // S_FALSE.
  for (const double most : {5., 1.}) {
    QORRawColldouble least, largest, mean;
    QORListPtrQORFace faces;
    const long answer = analyzer->GetOppositeFaces(wedge, wedge->GetFaces(), top, most, least, largest, mean, faces);
    EXPECT_EQ(answer, most > 2 ? S_OK : S_FALSE);
    if (answer != S_OK) continue;
    ASSERT_EQ(faces.Size(), 1);
    EXPECT_EQ(faces[1], Shapes::FaceAt(wedge, {50, 30, -1.5}));
    EXPECT_NEAR(mean[1], 3, 0.05);
  }
}

TEST(WallAnalysis, KnowsTheThicknessOfASolid) {
  // The mean of Stepped is (3 + 2) / 2 = 2.5, as both steps are equally long. Five of its faces
  // stand upright, the riser at x = 50 among them, but only four count as rims.
  struct {
    QORBody* (*make)(QORGeoFactory*);
    int category, rims;
    double thickest, mean;
  } const cases[] = {{Plate, 1, 4, 2, 2}, {Stepped, 2, 4, 3, 2.5}, {Wedge, 3, 4, 4, 3}};
  for (const auto& expected : cases) {
    QORGeoFactory factory;
    QORGlobalThicknessAnalyserOpe analyser(expected.make(&factory));
    analyser.Run();
    QORListPtrQORFace rims;
    analyser.GetLateralFaces(rims);
    EXPECT_TRUE(analyser.IsACompliantBody());
    EXPECT_EQ(analyser.GetThicknessCategory(), expected.category);
    EXPECT_EQ(rims.Size(), expected.rims);
    EXPECT_NEAR(analyser.GetResultThicknessValue(), expected.thickest, 0.05 * expected.thickest);
    EXPECT_NEAR(analyser.GetAverageThicknessValue(), expected.mean, 0.02 * expected.mean);
  }
  QORGeoFactory factory;
  double thickest;
  // A ball has no thickness to report; only the returned value is compared, not what is left in
  // thickest.
  EXPECT_EQ(QORPGMGlobalThicknessAnalyse(Shapes::Sphere(&factory, 50), nullptr, thickest), 1);
}
