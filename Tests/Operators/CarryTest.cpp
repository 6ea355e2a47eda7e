#include "Operators/Carry.h"

#include <gtest/gtest.h>

#include <memory>

#include "Geometry/Factory.h"
#include "Meshes/Mapping.h"
#include "Meshes/PolyMesh.h"
#include "Support/Measures.h"
#include "Support/Shapes.h"

namespace {

/// A sheet of 20 x 10 in strips of 1, cut along the x axis; what lies above it goes up by so much.
QORVar<QORIPolyMesh> CutSheet(double iApart) {
  const QORVar<QORIPolyMesh> mesh = QORPolyMeshImpl::New();
  mesh->Release();  // the handle keeps it
  for (const auto& [low, high, up] : {std::tuple(-5., 0., 0.), {0., 5., iApart}}) {
    int before[2] = {0, 0}, next[2], number;
    for (int x = 0; x <= 20; x++) {
      mesh->AddVertex(QORMathPoint(x, low + up, 0), next[0]), mesh->AddVertex(QORMathPoint(x, high + up, 0), next[1]);
      if (x)
        mesh->AddTriangle(before[0], next[0], next[1], number),
            mesh->AddTriangle(before[0], next[1], before[1], number);
      std::copy(next, next + 2, before);
    }
  }
  return mesh;
}

}  // namespace

// A wire along a bent cut lies now on this side of the straight one in the mesh, and now on the other. Its image keeps
// to one side: it does not run to and fro between them.
TEST(CarriedBody, KeepsToOneSideOfACut) {
  QORGeoFactory factory;
  QORBody* const sheet = Shapes::Sheet(&factory, {0, -5, 0}, {20, 0, 0}, {0, 10, 0});
  const QORVar<QORPolyMeshMappingFunction> mapping = new QORPolyMeshMappingFunction(CutSheet(0), CutSheet(100));
  mapping->Release();  // the handle keeps it
  const auto carry = [&](const std::vector<QORMathPoint>& iWay) {
    const std::unique_ptr<QORTopOperator> carried(
        QORCreateTopCarriedBody(&factory, {}, Shapes::Polyline(&factory, iWay), sheet, mapping, 0.01));
    carried->Run();
    return carried->GetResult();
  };
  QORBody* const along = carry({{1, 0.05, 0}, {19, -0.05, 0}});
  ASSERT_TRUE(along);
  EXPECT_NEAR(Measures::Length(along), 18, 0.05);
  QORBody* const beside = carry({{1, 2, 0}, {19, 3, 0}});
  ASSERT_TRUE(beside);
  EXPECT_LT(Measures::Distance(beside, {10, 102.5, 0}), 1e-3);
}
