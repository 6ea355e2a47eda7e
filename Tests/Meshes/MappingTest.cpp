/*
 * Checks the function that carries points and edges from a folded mesh to its flat counterpart.
 * The two meshes hold the same triangles under the same numbers and differ in their positions, so
 * a point found in a folded triangle has its image in the flat one. Rolled builds such a pair from
 * a real face, whose flat positions follow from a formula; the cut squares are written out by
 * hand. GetMesh0 is the folded mesh, GetMesh1 the flat one.
 */
#include "Meshes/Mapping.h"

#include <gtest/gtest.h>

#include <cmath>

#include "Base/Stream.h"
#include "Geometry/Factory.h"
#include "Maths/PointSets.h"
#include "Meshes/Tessellation.h"
#include "Support/Shapes.h"
#include "Topology/Body.h"
#include "Topology/Model.h"

namespace {

/// Half the side of a cylinder, radius 5 and height 10, and its vertices rolled off into a plane: x is the way round.
struct Rolled {
  QORGeoFactory factory;
  QORBody* side;
  QORVar<QORPolyMeshMappingFunction> function;

  // Builds everything with EXPECT, since the ASSERT macros return and cannot stand in a
  // constructor. A failure here is reported, but the test goes on.
  Rolled() {
    QORBody* cylinder = Shapes::Cylinder(&factory, 5, 10);
    side = Shapes::Copy(&factory, Shapes::FaceAt(cylinder, {0, 5, 5}));
    const QORVar<QORIPolyMesh> folded = QORPolyMeshImpl::New(), flat = QORPolyMeshImpl::New();
    folded->Release(), flat->Release();
    const QORTessSettings settings(0.0001, 0, M_PI / 4, 0, 2, 3, "test");
    EXPECT_EQ(QORTessPolyMeshTessellator().Compute(side, settings, folded, nullptr, "test"), 0);
    EXPECT_EQ(QORPolyMeshCopier::Copy(folded, flat), S_OK);
    for (int v = 1; v <= flat->GetMaxVertex(); v++) {
      QORMathPoint point;
      flat->GetPosition(v, point);
      // The angle times the radius is the way round. On this half it goes from 0 to 5 * pi without
      // a jump, so no triangle is torn; (0, 5, 3) goes to (7.854, 3, 0).
      flat->SetPosition(v, {5 * std::atan2(point[1], point[0]), point[2], 0});
    }
    function = new QORPolyMeshMappingFunction(folded, flat);
    function->Release();
  }
};

// Compares number and order of the images as well as their places. The array comes from Eval and
// is the caller's to free.
void ExpectImage(const QORPolyMeshMappingFunction& iFunction, const QORMathPoint& iPoint,
                 const std::vector<QORMathPoint>& iExpected) {
  int number;
  QORMathPoint* images;
  ASSERT_EQ(iFunction.Eval(iPoint, number, images), S_OK);
  ASSERT_EQ(number, int(iExpected.size()));
  for (int i = 0; i < number; i++) EXPECT_LT(images[i].DistanceTo(iExpected[i]), 0.001);
  std::free(images);
}

}  // namespace

TEST(Mapping, PointsAndLengths) {
  Rolled rolled;
  QORPolyMeshMappingFunction& function = *rolled.function;
  function.Lock();
  ExpectImage(function, {0, 5, 3}, {{5 * M_PI / 2, 3, 0}});
  ExpectImage(function, {0, 8, 3}, {{5 * M_PI / 2, 3, 0}});  // above it
  double distortion;
  ASSERT_EQ(function.EvalDistortion(1, 1, 1, 1, distortion), S_OK);
  EXPECT_NEAR(distortion, 1, 1e-4);
  QORMathPoint point;
  // Done while the function is locked: positions it may have kept from before must not be used.
  // Lengths double in the flat mesh only, so the distortion goes from 1 to 2.
  for (int v = 1; v <= function.GetMesh1()->GetMaxVertex(); v++) {  // the answers follow the flat mesh
    function.GetMesh1()->GetPosition(v, point);
    function.GetMesh1()->SetPosition(v, {2 * point[0], 2 * point[1], 7});
  }
  ExpectImage(function, {0, 5, 3}, {{5 * M_PI, 6, 7}});
  ASSERT_EQ(function.EvalDistortion(1, 1, 0, 0, distortion), S_OK);
  EXPECT_NEAR(distortion, 2, 1e-4);
  function.UnLock();
}

TEST(Mapping, CutsHaveTwoImages) {
  // Two squares side by side whose common side is cut, and laid apart.
  const QORVar<QORIPolyMesh> folded = QORPolyMeshImpl::New(), flat = QORPolyMeshImpl::New();
  folded->Release(), flat->Release();
  const double square[] = {0, 0, 0, 1, 0, 0, 1, 1, 0, 0, 1, 0}, right[] = {1, 0, 0, 2, 0, 0, 2, 1, 0, 1, 1, 0},
               apart[] = {5, 0, 0, 6, 0, 0, 6, 1, 0, 5, 1, 0};
  const int corners[] = {0, 1, 2, 0, 2, 3};
  // The second Import adds to the first, so (1, 0) and (1, 1) exist twice under different numbers.
  // That makes the common side a cut, though the places coincide.
  folded->Import(4, square, 2, corners), folded->Import(4, right, 2, corners);
  flat->Import(4, square, 2, corners), flat->Import(4, apart, 2, corners);
  const QORVar<QORPolyMeshMappingFunction> function = new QORPolyMeshMappingFunction(folded, flat);
  function->Release();
  // This point lies on the diagonal, in two triangles of one square. Their images agree and count
  // once.
  ExpectImage(*function, {0.5, 0.5, 0}, {{0.5, 0.5, 0}});
  ExpectImage(*function, {1, 0.25, 0}, {{1, 0.25, 0}, {5, 0.25, 0}});
}

TEST(Mapping, EdgesGoFlat) {
  Rolled rolled;
  const QORPolyMeshMappingFunctionTopoTools tools(rolled.function, nullptr, 1e-3);
  QORMathSetOfPointsND *images, *sources;
  ASSERT_EQ(tools.Eval(Shapes::EdgeAt(rolled.side, {0, 5, 10}), 0.001, images, sources), S_OK);  // a half circle
  ASSERT_EQ(images->GetNumberOfPoints(), sources->GetNumberOfPoints());
  double length = 0;
  QORMathPoint last, point, source;
  // The step keeps the previous image in last; the first round has none and adds no length.
  for (int i = 0; i < images->GetNumberOfPoints(); i++, last = point) {
    images->GetPoint(i, point), sources->GetPoint(i, source);
    EXPECT_NEAR(point[0], 5 * std::atan2(source[1], source[0]), 0.002);
    EXPECT_NEAR(point[1], 10, 1e-6);
    if (i) length += point.DistanceTo(last);
  }
  EXPECT_NEAR(length, 5 * M_PI, 0.002);
  delete images, delete sources;
  EXPECT_NE(tools.Eval(nullptr, 0.001, images, sources), S_OK);
  EXPECT_EQ(images, nullptr);
}

TEST(Mapping, IsSavedWithItsBody) {
  Rolled rolled;
  // Taken from both meshes, to keep them in step and to leave a gap at number 1 that saving must
  // not close.
  rolled.function->GetMesh0()->RemoveTriangle(1), rolled.function->GetMesh1()->RemoveTriangle(1);
  QORPGMSetPolyMeshMappingFunction(rolled.side, rolled.function);
  EXPECT_EQ(QORPGMGetPolyMeshMappingFunction(rolled.side), rolled.function);
  // Gives back the reference that the getter handed out in the line before, as the Release at the
  // end does for the one read.
  rolled.function->Release();
  QORVUXStream out(1);
  QORStreamedModel::Of(out).EnterAll(&rolled.factory);
  const QORMathStreamBuffer buffer = out.GetBuffer();

  QORGeoFactory factory;
  QORVUXStream in(66, &buffer);
  in.SetFactory(&factory);
  QORListPtrQORGeometry objects;
  QORStreamedModel::Of(in).GetAll(objects);
  auto* side = dynamic_cast<QORBody*>(factory.FindObjectFromTag(rolled.side->GetPersistentTag()));
  QORPolyMeshMappingFunction* const read = QORPGMGetPolyMeshMappingFunction(side);
  ASSERT_NE(read, nullptr);
  EXPECT_EQ(read->GetMesh0()->GetNbTriangles(), rolled.function->GetMesh0()->GetNbTriangles());
  EXPECT_FALSE(read->GetMesh1()->IsTriangle(1));  // numbers stay
  ExpectImage(*read, {0, 5, 3}, {{5 * M_PI / 2, 3, 0}});
  read->Release();
}
