// Skins that are made larger.
#include <gtest/gtest.h>

#include <cmath>

#include "AutoBase/SkinExtension.h"
#include "Engine.h"
#include "Geometry/Surfaces.h"
#include "Maths/LinePlaneFrame.h"
#include "Operators/Primitives.h"
#include "Topology/Queries.h"

TEST(SkinExtension, GoesOnAsTheSkinCurves) {
  Engine engine;
  QORSurface* const cylinder = engine.factory.CreateCylinder(QORMathAxis(), 10, 0, 20, 0, QORPIBY2);
  QORSurLimits limits;
  cylinder->GetLimits(limits);
  // The rectangle grows by 2 along an edge 10 long: 200 + 20 = 220. The quarter cylinder has an
  // area of 10 * pi/2 * 20 = 200 * QORPIBY2 and grows by 1 along a straight edge 20 long, which
  // adds 20.
  struct {
    QORBody* skin;
    QORMathPoint border;  // the middle of the edge over which it grows
    double distance, area;
  } cases[] = {
      {Shapes::Rectangle(&engine.factory, 10, 20), {5, 20, 0}, 2, 220},
      {QORCreateSkin(&engine.factory, QORTopData(), cylinder, limits), {10, 0, 10}, 1, 200 * QORPIBY2 + 20},
  };
  for (auto& one : cases) {
    QORPersistentBody* const skin = engine.Named(one.skin);
    QORListPtrQORPersistentEdge edges;
    edges.Append(
        QORPersistentEdge::GetUniquePersistentEdgeFromQOREdge(&engine.names, Shapes::EdgeAt(one.skin, one.border)));
    QORAutoBaseG2SkinExtrapol extension(&engine.oracle, skin, edges, one.distance);
    ASSERT_EQ(extension.Run(), S_OK);
    EXPECT_NEAR(Measures::Area(extension.GetResult()->GetBody()), one.area, .01);
    QORListPtrQORPersistentFace faces;
    skin->GetAllFaces(faces);
    // The larger skin must still hold the persistent faces of the one it grew from, so that
    // whatever refers to them finds them in the result.
    for (QORPersistentFace* face : faces) EXPECT_TRUE(extension.GetResult()->IsPersistentInside(face));
  }
}
