#include <gtest/gtest.h>

#include <algorithm>

#include <cmath>
#include <functional>
#include <memory>

#include "Base/Error.h"
#include "QORMidSurf.h"
#include "Support/Shapes.h"
#include "Topology/Body.h"

namespace {

double AreaOf(const QORIPolyMesh& iMesh) {
  double area = 0;
  for (int i = 1; i <= iMesh.GetMaxTriangle(); i++) {
    int corners[3];
    QORMathPoint places[3];
    if (iMesh.GetTriangle(i, corners) != S_OK) continue;
    for (int k = 0; k < 3; k++) iMesh.GetPosition(corners[k], places[k]);
    area += ((places[1] - places[0]) ^ (places[2] - places[0])).Norm() / 2;
  }
  return area;
}

/// Two skins, the true distance of a point from their middle, and the area there.
struct Wall {
  const char* name;
  std::function<QORBody*(QORGeoFactory*)> first, second;
  std::function<double(const QORMathPoint&)> distance;
  double area, tolerance;
};

std::function<QORBody*(QORGeoFactory*)> Plate(double iHeight, double iRise) {
  return [=](QORGeoFactory* factory) { return Shapes::Plate(factory, {0, 0, iHeight}, {100, 0, iRise}, {0, 100, 0}); };
}
std::function<QORBody*(QORGeoFactory*)> HalfCylinder(double iRadius) {
  return [=](QORGeoFactory* factory) {
    return Shapes::TurnedSheet(factory, {{iRadius, 0, 0}, {iRadius, 0, 100}}, {0, 0, 1}, M_PI);
  };
}

// The plane that halves the angle between z = 0 and z = 4 + 0.08 x goes through their common line x = -50.
const double kHalfSlope = std::tan(std::atan(0.08) / 2);
constexpr double kSteep = 40 * M_PI / 180;
const Wall kWalls[] = {
    {"plates", Plate(0, 0), Plate(4, 0), [](auto& p) { return p.GetZ() - 2; }, 10000, 1e-6},
    {"near plates", Plate(0, 0), Plate(0.5, 0), [](auto& p) { return p.GetZ() - 0.25; }, 10000, 1e-6},
    {"half cylinders", HalfCylinder(48), HalfCylinder(52), [](auto& p) { return std::hypot(p.GetX(), p.GetY()) - 50; },
     M_PI * 50 * 100, 1e-3},  // though both meshes sag by 0.02
    // The middle reaches from the foot of one border to that of the other: 0.16 shorter than a plate at x = 0.
    {"wedge", Plate(0, 0), Plate(4, 8), [](auto& p) { return p.GetZ() - kHalfSlope * (p.GetX() + 50); },
     100 * (100 - 0.16) / std::cos(std::atan(0.08) / 2), 1e-4},
    // Skins that lean by 40 degrees, as at the edges of blades. From their common line the lower one begins after
    // 4 / tan 40° = 4.767, the upper one after 4 / sin 40° = 6.223: the middle has its first feet there.
    {"steep wedge", Plate(0, 0), Plate(4, 100 * std::tan(kSteep)),
     [](auto& p) { return p.GetZ() - std::tan(kSteep / 2) * (p.GetX() + 4 / std::tan(kSteep)); },
     100 * (104.767 - 6.223) / std::cos(kSteep / 2), 1e-3},
};

TEST(MedianMesh, LiesMidwayBetweenTwoSkins) {
  for (const Wall& wall : kWalls) {
    SCOPED_TRACE(wall.name);
    QORGeoFactory factory;
    QORTopData data;
    const std::unique_ptr<QORMidSurf> middle(
        QORCreateMidSurf(&data, &factory, wall.first(&factory), wall.second(&factory)));
    middle->SetAccuracy(0);  // the preset stays
    middle->Run();
    QORIPolyMesh* const mesh = middle->GetMedianMesh();
    ASSERT_TRUE(mesh);
    for (int i = 1; i <= mesh->GetMaxVertex(); i++) {
      QORMathPoint point;
      mesh->GetPosition(i, point);
      ASSERT_NEAR(wall.distance(point), 0, wall.tolerance);
    }
    EXPECT_NEAR(AreaOf(*mesh), wall.area, 1e-3 * wall.area);
    double* distances = nullptr;
    int count = 0;
    middle->GetDistances(mesh, distances, count);
    EXPECT_EQ(count, mesh->GetNbVertices());
    EXPECT_LT(middle->GetMaxDistance(), 1e-4);
    EXPECT_EQ(middle->GetMaxDistance(), *std::max_element(distances, distances + count));
    delete[] distances;
  }
}

// Midway between 0 and 0.5 a mesh lies 0.25 from one of two plates that are 4 apart, 3.75 from the other.
TEST(MedianMesh, MeasuresOtherMeshes) {
  QORGeoFactory factory;
  QORTopData data;
  const auto between = [&](double height) {
    std::unique_ptr<QORMidSurf> middle(
        QORCreateMidSurf(&data, &factory, Plate(0, 0)(&factory), Plate(height, 0)(&factory)));
    middle->Run();
    return middle;
  };
  const std::unique_ptr<QORMidSurf> wide = between(4), narrow = between(0.5);
  double* distances = nullptr;
  int count = 0;
  wide->GetDistances(narrow->GetMedianMesh(), distances, count);
  EXPECT_EQ(count, narrow->GetMedianMesh()->GetNbVertices());
  for (int i = 0; i < count; i++) EXPECT_NEAR(distances[i], 3.5, 1e-6);
  delete[] distances;
}

TEST(MedianMesh, LeavesOutWhatHasNothingOpposite) {
  QORGeoFactory factory;
  QORTopData data;
  const std::unique_ptr<QORMidSurf> middle(QORCreateMidSurf(
      &data, &factory, Plate(0, 0)(&factory), Shapes::Plate(&factory, {50, 0, 4}, {90, 0, 0}, {0, 100, 0})));
  middle->Run();
  // The skins lie over each other from x = 50 to 100. Triangles across the border are left out: 5 % of a diagonal.
  const double area = AreaOf(*middle->GetMedianMesh());
  EXPECT_LT(area, 5100);
  EXPECT_GT(area, 4200);
}

TEST(MedianMesh, RefusesSkinsWithoutAWallBetween) {
  QORGeoFactory factory;
  QORTopData data;
  QORBody* const plate = Plate(0, 0)(&factory);
  QORBody* const twoParts = factory.CreateBody();
  for (const double x : {0., 20.})
    twoParts->AddDomain(Shapes::Plate(&factory, {x, 0, 4}, {10, 0, 0}, {0, 10, 0})->GetDomain(1), 3);
  const struct {
    const char* name;
    QORBody* other;
  } cases[] = {{"two parts", twoParts},
               {"the same skin", Plate(0, 0)(&factory)},
               {"side by side", Shapes::Plate(&factory, {110, 0, 0}, {100, 0, 0}, {0, 100, 0})}};
  for (const auto& [name, other] : cases) {
    SCOPED_TRACE(name);
    const std::unique_ptr<QORMidSurf> middle(QORCreateMidSurf(&data, &factory, other, plate));
    const auto error = QORTry([&] { middle->Run(); });
    ASSERT_TRUE(error);
    EXPECT_TRUE(QORMidSurfImpossible == error->GetKey());
    EXPECT_FALSE(middle->GetMedianMesh());
  }
}

}  // namespace
