// What can be asked of a result, on meshes whose values are known.
#include <cmath>
#include <cstdlib>
#include <new>

#include "Maths/Tolerance.h"
#include "Walls.h"

namespace {

using Face = QORPGMWallThicknessPolyhedralFace;
using Place = QORPGMWallThicknessPolyhedralBody::FaceTrianglePoint;

/// A triangle (0 0 z) (4 0 z) (0 4 z) with these thicknesses at its corners.
QORWallThicknessPolyhedralFace* Triangle(double iZ, std::array<double, 3> iThicknesses) {
  QORIPolyMesh* mesh = QORPolyMeshImpl::New();
  const double corners[][2] = {{0, 0}, {4, 0}, {0, 4}};
  int number = 0;
  for (const double* corner : corners) mesh->AddVertex({corner[0], corner[1], iZ}, number);
  mesh->AddTriangle(1, 2, 3, number);
  auto* face = new QORWallThicknessPolyhedralFace(mesh);
  mesh->Release();
  const QORMathVector directions[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
  for (int i = 0; i < 3; i++)
    face->SetVertexAttribute(i + 1, new (std::malloc(sizeof(Face::VertexAttribute)))
                                        Face::VertexAttribute{directions[i], iThicknesses[i], 0});
  return face;
}

}  // namespace

TEST(WallThicknessResult, GivesThicknessesBetweenVertices) {
  QORWallThicknessPolyhedralBody body{QORTolerance()};
  body.AddFace(Triangle(0, {1, 2, 4}));
  const std::pair<QORMathPoint, double> places[] = {
      {{0, 0, 0}, 1},  {{4, 0, 0}, 2},    {{0, 4, 0}, 4},  {{2, 0, 0}, 1.5},
      {{2, 2, 0}, 3},  {{0, 1, 0}, 1.75}, {{1, 1, .5}, 2},  // 1/2 · 1 + 1/4 · 2 + 1/4 · 4, seen from above
      {{-3, 0, 0}, -1}                                      // too far away
  };
  for (const auto& [point, thickness] : places)
    EXPECT_NEAR(body.GetThicknessNearPoint(point), thickness, 1e-12) << point[0] << " " << point[1];

  Place place;
  ASSERT_EQ(body.Project({2, 0, 0}, 0, place), S_OK);
  QORMathVector normal;
  ASSERT_EQ(body.GetNormal(place, normal), S_OK);
  EXPECT_NEAR(normal[0], M_SQRT1_2, 1e-12);
  EXPECT_NEAR(normal[1], M_SQRT1_2, 1e-12);
  double thickness = 7;
  EXPECT_LT(body.GetThickness(Place(), thickness), 0);
  EXPECT_EQ(thickness, 7);
}

TEST(WallThicknessResult, AbsorbedFacesChangeTheirOwner) {
  QORWallThicknessPolyhedralBody body{QORTolerance()};
  {
    QORWallThicknessPolyhedralBody other{QORTolerance()};
    body.AddFace(Triangle(0, {1, 1, 1}));
    other.AddFace(Triangle(5, {3, 3, 3}));
    EXPECT_EQ(other.GetThicknessNearPoint({1, 1, 5}), 3);
    ASSERT_EQ(body.Absorb(other), S_OK);
    EXPECT_EQ(other.GetNbFaces(), 0);
  }
  EXPECT_EQ(body.GetNbFaces(), 2);
  EXPECT_EQ(body.GetThicknessNearPoint({1, 1, 5}), 3);
  EXPECT_EQ(body.GetBoundingBox().GetHigh()[2], 5);
}

TEST(WallThicknessResult, CountsInClassesOfEqualWidth) {
  QORWallThicknessPolyhedralBody body{QORTolerance()};
  body.AddFace(Triangle(0, {1, 2, 3}));
  body.AddFace(Triangle(1, {4, 4, 1}));
  body.GetFace(2)->SetCloseToSharpEdge(1);
  const QORWallThicknessStatistics statistics(body);
  EXPECT_EQ(statistics.GetNbSamples(), 6u);
  EXPECT_EQ(statistics.GetMinThickness(), 1);
  EXPECT_EQ(statistics.GetMaxThickness(), 4);
  EXPECT_DOUBLE_EQ(statistics.GetMeanThickness(), 2.5);
  // From 1 to 4 in three classes. The largest value counts in the last one. Without the face at the sharp edge the
  // classes stay where they are.
  const unsigned counts[2][3] = {{2, 1, 3}, {1, 1, 1}};
  for (unsigned char excluded : {0, 1}) {
    const std::unique_ptr<QORWallThicknessFrequencyDistribution> classes(
        statistics.ExtractFrequencyDistribution(3, excluded));
    ASSERT_EQ(classes->GetNumberOfClasses(), 3u);
    for (unsigned i = 1; i <= 3; i++) {
      EXPECT_EQ(classes->GetClassCount(i), counts[excluded][i - 1]);
      EXPECT_DOUBLE_EQ(classes->GetClassValue(i), i + .5);
    }
    EXPECT_EQ(classes->GetClassIndex(-5), 0u);
    EXPECT_EQ(classes->GetClassIndex(2.5), 1u);
    EXPECT_EQ(classes->GetClassIndex(4), 3u) << "behind the last one";
    EXPECT_EQ(classes->GetClassCount(4), 0u);
  }
  EXPECT_EQ(statistics.ExtractFrequencyDistribution(0, 0), nullptr);
}

TEST(WallThicknessResult, CountsInClassesOfEquallyManySamples) {
  QORWallThicknessPolyhedralBody body{QORTolerance()};
  const QORWallThicknessStatistics statistics(body);
  EXPECT_EQ(statistics.ComputeEqualizedFrequencyDistribution(3, 0), nullptr) << "nothing to sort";
  for (int i = 0; i < 3; i++) body.AddFace(Triangle(i, {9. - 3 * i, 8. - 3 * i, 7. - 3 * i}));
  const std::unique_ptr<QORWallThicknessFrequencyDistribution> classes(
      statistics.ComputeEqualizedFrequencyDistribution(2, 0));
  // Nine values, five in a class: from 1 and from 6.
  ASSERT_EQ(classes->GetNumberOfClasses(), 2u);
  EXPECT_EQ(classes->GetClassValue(1), 1);
  EXPECT_EQ(classes->GetClassValue(2), 6);
  EXPECT_EQ(classes->GetClassCount(1), 5u);
  EXPECT_EQ(classes->GetClassCount(2), 4u);
  const std::pair<double, unsigned> indices[] = {{0, 1}, {1, 1}, {5.9, 1}, {6, 2}, {100, 2}};
  for (const auto& [value, index] : indices) EXPECT_EQ(classes->GetClassIndex(value), index);
}
