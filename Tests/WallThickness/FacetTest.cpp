// Faceted bodies are measured as the exact ones that they stand for.
#include <filesystem>
#include <fstream>

#include "Base/Trace.h"
#include "BruteForce.h"
#include "Harness/Queries.h"
#include "Harness/Record.h"
#include "Maths/Boxes.h"
#include "Operators/PolyhedralBody.h"
#include "Support/Parts.h"
#include "Walls.h"

using enum QORTopWallThickness3D::MethodType;

namespace {

// Cuts exact bodies into facets within a given sag, measures the walls of the facets, and holds
// the result against a brute-force measure of the exact body at the same places. Spheres are
// judged by IsRight, which allows for the sag, and rays by the brute force itself. The last two
// tests use the same facets to check that an open body is refused with its gaps shown, and that a
// recorded run can be replayed.
QORBody* FacetsOf(QORBody* iExact, double iTolerance) {
  const std::unique_ptr<QORConverterToPolyhedralBody> convert(
      QORPGMCreateConverterToPolyhedralBody(iExact->GetFactory(), QORTopData(), iExact));
  convert->SetTolerance(iTolerance);
  EXPECT_EQ(convert->Run(), 0);
  return convert->GetResult();
}

/// Whether the exact body is as thick at the very place where the facets were measured. These lie off round walls by up
/// to the sag, to either side.
bool IsRight(const BruteForce& iExact, const Walls::Sample& iSample, double iSag, double iMost) {
  // Right at a sharp edge a sphere has no room, so zero is a true answer there and is not
  // compared.
  if (iSample.thickness == 0 && iSample.closeToSharpEdge) return true;
  // Two measures, one with tight and one with loose settings, give the range that the place
  // allows: for a sag of .01 they are .0015 and 1e-6 here, .015 and .005 below.
  const double least = iExact.GetDiameter(iSample.point, iSample.inwards, .15 * iSag, 1e-6, iMost);
  const double most = iExact.GetDiameter(iSample.point, iSample.inwards, 1.5 * iSag, iSag / 2, iMost);
  // If both measures come to 10 with a sag of .01, anything between 9.98 and 10.02 passes.
  return iSample.thickness > least - 2 * iSag && iSample.thickness < most + 2 * iSag;
}

}  // namespace

TEST(WallThicknessOfFacets, IsThatOfTheExactBody) {
  constexpr double sag = .01;
  QORGeoFactory factory;
  struct Case {
    const char* name;
    QORBody* body;
    double length;
  };
  for (const Case& c :
       {Case{"box", Shapes::Box(&factory, 100, 60, 10), 2}, Case{"ribs", Shapes::RibbedPlate(&factory), 1},
        Case{"bracket with holes", Shapes::LBracket(&factory), 1}, Case{"bent sheet", Shapes::BentSheet(&factory), .5},
        Case{"cylinder", Shapes::Cylinder(&factory, 5, 40), 1}})
    for (const auto method : {SphereMethod, NormalRayMethod}) {
      // Ten times finer than the facets, so that the yardstick's own error hardly counts.
      const BruteForce exact(c.body, sag / 10);
      const std::vector<Walls::Sample> samples = Walls(FacetsOf(c.body, sag), method, sag, c.length).GetSamples(1000);
      // Without this the loop below would pass on an empty list.
      EXPECT_GT(samples.size(), 900u);
      for (const Walls::Sample& sample : samples)
        EXPECT_TRUE(method == SphereMethod ? IsRight(exact, sample, sag, 200)
                                           : exact.IsWay(sample.thickness, sample.point, sample.inwards, sag))
            << c.name << (method == SphereMethod ? " by spheres: " : " by rays: ") << sample.thickness << " at "
            << sample.point[0] << " " << sample.point[1] << " " << sample.point[2];
    }
}

// On round walls facets do not tell all: up to one vertex in fifteen is off by more than twice the sag where they are
// as coarse as the analysis.
TEST(WallThicknessOfFacets, IsThatOfRealParts) {
  for (const std::string& part : Parts::List()) {
    SCOPED_TRACE(part);
    QORGeoFactory factory;
    QORBody* solid = Parts::Read(&factory, part);
    QORMathBox box;
    solid->GetBox(box);
    // All lengths go with the size of the part: a diagonal of 200 gives a sag of .1 and a length
    // of 2.
    const double size = box.GetDiagonal(), sag = .0005 * size;
    const BruteForce exact(solid, sag / 10);
    const auto samples = Walls(FacetsOf(solid, sag), SphereMethod, sag, .01 * size).GetSamples(300);
    // One in fifteen of the 300 samples asked for makes 20.
    EXPECT_LE(std::count_if(samples.begin(), samples.end(),
                            [&](const Walls::Sample& sample) { return !IsRight(exact, sample, sag, 2 * size); }),
              20);
  }
  // With no parts the loop checks nothing, so the test is reported as skipped rather than passed.
  if (Parts::List().empty()) GTEST_SKIP() << "no parts here";
}

TEST(WallThicknessOfFacets, ShowsGaps) {
  QORGeoFactory factory;
  QORBody* open = FacetsOf(Shapes::OpenBox(&factory), .01);
  const std::unique_ptr<QORTopWallThickness3D> operation(QORCreateTopWallThickness3D(&factory, QORTopData(), open));
  QORError* error = VUXTkCompatCtx::Run([&] { operation->Run(); });
  // Fatal, as the error is dereferenced from here on.
  ASSERT_TRUE(error);
  EXPECT_STREQ(error->GetKey(), "TopOpInWTAVolumeContainsFreeEdge_ERR_8252");
  QORListPtrQORVUXDiagnosis diagnoses;
  dynamic_cast<QORTopOpInError&>(*error).GetDiagnosisList(diagnoses);
  ASSERT_EQ(diagnoses.Size(), 1);
  QORListPtrQORBody places, context;
  diagnoses[1]->GetLocation(places, context);
  EXPECT_EQ(places.Size(), 8);  // each of the four edges at the rim, and its face
  diagnoses[1]->Release();
  error->Flush();
}

TEST(WallThicknessOfFacets, ComesAgainFromARecord) {
  namespace fs = std::filesystem;
  const fs::path folder = fs::path(testing::TempDir()) / "WallThicknessOfFacets";
  fs::create_directories(folder);
  const std::string file = folder / "Facets.case";
  QORGeoFactory factory;
  const std::unique_ptr<QORTopWallThickness3D> operation(
      QORCreateTopWallThickness3D(&factory, QORTopData(), FacetsOf(Shapes::Cylinder(&factory, 5, 10), .01)));
  operation->SetTessellationSettings(.01, 1);
  EXPECT_EQ(QORVUXReplayRecord::Run(*operation, file.c_str()), 0);
  for (int ratio : {1, 2}) {
    // The unnamed stream closes at the end of this statement, so the ratio is on disk before the
    // scenario is made from the folder.
    std::ofstream(folder / "ScaleRatio") << ratio;
    const QORVUXScenario scenario("Test", folder.c_str());
    QORVUXOutput text("", 3);
    EXPECT_EQ(QORVUXReplayHarness::Play(file.c_str(), text), 0) << text.Get();
    // The verdict alone would not show that the faces were compared at all.
    EXPECT_NE(std::string(text.Get()).find("WTAResultStream::Compare all faces OK"), std::string::npos);
  }
  fs::remove_all(folder);
}
