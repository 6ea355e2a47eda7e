// Faceted bodies are measured as the exact ones that they stand for.
#include <filesystem>
#include <fstream>

#include "Base/Trace.h"
#include "BruteForce.h"
#include "Harness/Queries.h"
#include "Harness/Record.h"
#include "Operators/PolyhedralBody.h"
#include "Topology/Queries.h"
#include "Walls.h"

using enum QORTopWallThickness3D::MethodType;

namespace {

QORBody* facetsOf(QORBody* iExact, double iTolerance) {
  const std::unique_ptr<QORConverterToPolyhedralBody> convert(
      QORPGMCreateConverterToPolyhedralBody(iExact->GetFactory(), QORTopData(), iExact));
  convert->SetTolerance(iTolerance);
  EXPECT_EQ(convert->Run(), 0);
  return convert->GetResult();
}

}  // namespace

// The exact body is asked at the very places where the facets were measured.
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
        Case{"bracket with holes", Shapes::LBracket(&factory), 1}, Case{"bent sheet", Shapes::BentSheet(&factory), .5}})
    for (const auto method : {SphereMethod, NormalRayMethod}) {
      SCOPED_TRACE(std::string(c.name) + (method == SphereMethod ? " by spheres" : " by rays"));
      const BruteForce exact(c.body, sag / 10);
      const Walls walls(facetsOf(c.body, sag), method, sag, c.length);
      const std::vector<Walls::Sample> samples = walls.GetSamples(1000);
      EXPECT_GT(samples.size(), 900u);
      for (const Walls::Sample& sample : samples) {
        if (method == NormalRayMethod ? exact.IsWay(sample.thickness, sample.point, sample.inwards, sag)
                                      : sample.thickness == 0 && sample.closeToSharpEdge)
          continue;
        // Facets lie off round walls by up to the sag, to either side.
        const double least = exact.GetDiameter(sample.point, sample.inwards, .15 * sag, 1e-6, 200);
        const double most = exact.GetDiameter(sample.point, sample.inwards, 1.5 * sag, sag / 2, 200);
        EXPECT_TRUE(method == SphereMethod && sample.thickness > least - 2 * sag && sample.thickness < most + sag)
            << sample.thickness << " for " << least << " to " << most << " at " << sample.point[0] << " "
            << sample.point[1] << " " << sample.point[2];
      }
    }
}

TEST(WallThicknessOfFacets, ShowsGaps) {
  QORGeoFactory factory;
  QORBody* open = facetsOf(Shapes::OpenBox(&factory), .01);
  const std::unique_ptr<QORTopWallThickness3D> operation(QORCreateTopWallThickness3D(&factory, QORTopData(), open));
  QORError* error = VUXTkCompatCtx::Run([&] { operation->Run(); });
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
      QORCreateTopWallThickness3D(&factory, QORTopData(), facetsOf(Shapes::Cylinder(&factory, 5, 10), .01)));
  operation->SetTessellationSettings(.01, 1);
  EXPECT_EQ(QORVUXReplayRecord::Run(*operation, file.c_str()), 0);
  for (int ratio : {1, 2}) {
    std::ofstream(folder / "ScaleRatio") << ratio;
    const QORVUXScenario scenario("Test", folder.c_str());
    QORVUXOutput text("", 3);
    EXPECT_EQ(QORVUXReplayHarness::Play(file.c_str(), text), 0) << text.Get();
    EXPECT_NE(std::string(text.Get()).find("WTAResultStream::Compare all faces OK"), std::string::npos);
  }
  fs::remove_all(folder);
}
