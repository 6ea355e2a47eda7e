// Thicknesses as a search over all triangles finds them, point by point.
#include "BruteForce.h"

#include <tbb/parallel_for.h>

#include <atomic>

#include "Maths/Boxes.h"
#include "Support/Parts.h"
#include "Walls.h"

using enum QORTopWallThickness3D::MethodType;

namespace {

double Diagonal(QORBody* iBody) {
  QORMathBox box;
  iBody->GetBox(box);
  return box.GetDiagonal();
}

/// How many samples are not what a search finds on a mesh ten times as fine, within the sag.
int CountOff(QORBody* iBody, QORTopWallThickness3D::MethodType iMethod, double iSag, double iStep, int iSamples) {
  const Walls walls(iBody, iMethod, iSag, iStep);
  if (!walls.body) return iSamples;
  const double size = Diagonal(iBody), fine = iSag / 10;
  const BruteForce all(iBody, fine);
  const std::vector<Walls::Sample> samples = walls.GetSamples(iSamples);
  std::atomic<int> off = 0;
  tbb::parallel_for(size_t(0), samples.size(), [&](size_t i) {
    const Walls::Sample& sample = samples[i];
    bool is;
    double least = 0, most = 0;
    if (iMethod == NormalRayMethod) {
      is = all.IsWay(sample.thickness, sample.point, sample.inwards, iSag);
    } else {
      // What triangles lie off moves the answer far where a sphere meets them at a flat angle: twice the slack tells by
      // how much. Plane faces are exact but for their round borders; a sharp edge has no thickness by definition.
      auto diameter = [&](double slack, double slackOfPlanes) {
        return all.GetDiameter(sample.point, sample.inwards, slack, slackOfPlanes, 2 * size);
      };
      least = 2 * diameter(1.5 * fine, 1e-6) - diameter(3 * fine, 1e-6);
      most = diameter(iSag, iSag / 2);
      is = (sample.thickness >= least - iSag && sample.thickness <= most + iSag) ||
           (sample.thickness == 0 && sample.closeToSharpEdge);
    }
    off += !is;
    if (std::getenv("HALVO_SHOW") && !is)
      printf("%s at %.4f %.4f %.4f along %.4f %.4f %.4f: %.5f, expected %.5f to %.5f, sharp %d, sag %g\n",
             iMethod == SphereMethod ? "sphere" : "ray", sample.point[0], sample.point[1], sample.point[2],
             sample.inwards[0], sample.inwards[1], sample.inwards[2], sample.thickness, least, most,
             sample.closeToSharpEdge, iSag);
  });
  return off;
}

}  // namespace

TEST(WallThickness, AgreesWithBruteForce) {
  QORGeoFactory factory;
  struct {
    const char* name;
    QORBody* body;
    double step;
  } cases[] = {
      {"hollow ball", Shapes::HollowBall(&factory, 10, 6), 1},
      {"torus", Shapes::Torus(&factory, 10, 3), 1},
      {"wedge", Shapes::Bar(&factory, {{0, 0, 0}, {20, 0, 0}, {0, 0, 5}}, {0, 10, 0}), .5},
      {"326 faces", Shapes::StuddedPlate(&factory, 8), 1},
  };
  for (const auto& one : cases)
    for (const auto method : {SphereMethod, NormalRayMethod}) {
      SCOPED_TRACE(std::string(one.name) + (method == SphereMethod ? ", sphere" : ", ray"));
      EXPECT_EQ(CountOff(one.body, method, .01, one.step, 1000), 0);
    }
}

// The few that are left touch walls at such flat angles, or run along them, that no mesh decides.
TEST(WallThickness, OfRealPartsAgreesWithBruteForce) {
  for (const std::string& part : Parts::List())
    for (const auto method : {SphereMethod, NormalRayMethod}) {
      SCOPED_TRACE(part + (method == SphereMethod ? ", sphere" : ", ray"));
      QORGeoFactory factory;
      QORBody* solid = Parts::Read(&factory, part);
      const double size = Diagonal(solid);
      EXPECT_LE(CountOff(solid, method, .0005 * size, .01 * size, 1000), method == SphereMethod ? 15 : 2);
    }
  if (Parts::List().empty()) GTEST_SKIP() << "no parts here";
}
