#include "MeshOf.h"
#include "Meshes/Sections.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

#include "Maths/Boxes.h"
#include "Meshes/Search.h"
#include "Support/Parts.h"
#include "Support/Shapes.h"
#include "Topology/Body.h"

namespace {

struct Wires {
  int open = 0, closed = 0, points = 0;
  double length = 0;

  Wires(const QORPolyPolygon2D* iPolygon, const QORPolyPolygonVertex3DPositionLayer* iPositions) {
    for (QORPolyWireIter2D wires(iPolygon); wires.Next();) {
      QORMathPoint first, last, point;
      int vertex, count = 0;
      for (QORPolyWireVertexIter2D vertices(wires); vertices.Next(vertex); count++, points++) {
        iPositions->Get(vertex, point);
        if (count) length += point.DistanceTo(last);
        if (!count) first = point;
        last = point;
      }
      (first.DistanceTo(last) == 0 ? closed : open)++;
    }
  }
};

}  // namespace

TEST(Section, PlanesInAllPositions) {
  QORGeoFactory factory;
  struct Case {
    const char* name;
    QORBody* body;
    QORMathPoint origin;
    QORMathDirection normal;
    int open, closed;
    double length;
    int touched;  // vertices that the plane only touches
  };
  QORBody* box = Shapes::Box(&factory, 10, 10, 10);
  QORBody* roof = Shapes::Bar(&factory, {{0, 0, 0}, {10, 0, 0}, {5, 0, 5}}, {0, 20, 0});
  const double root = std::sqrt(2);
  const Case cases[] = {
      {"through a box", box, {0, 0, 4}, {0, 0, 1}, 0, 1, 40, 0},
      {"through four corners of a box", box, {0, 0, 0}, {1, -1, 0}, 0, 1, 20 + 20 * root, 0},
      {"the top of a box, from above", box, {0, 0, 10}, {0, 0, 1}, 0, 1, 40, 0},
      {"the same, from below", box, {0, 0, 10}, {0, 0, -1}, 0, 0, 0, 4},
      {"a corner", box, {10, 10, 10}, {1, 1, 1}, 0, 0, 0, 1},
      {"beside a box", box, {0, 0, 11}, {0, 0, 1}, 0, 0, 0, 0},
      {"the ridge of a roof", roof, {0, 0, 5}, {0, 0, 1}, 1, 0, 20, 0},
      {"a sheet with a hole", Shapes::RectangleWithHole(&factory), {10, 10, 0}, {1, 0, 0}, 2, 0, 10, 0},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(test.name);
    const auto mesh = Mesh(test.body, 0.001, 0);
    QORMathBox box;
    mesh->GetBox(box);
    QORPolyExactArithmetic* arithmetic;
    ASSERT_EQ(QORPolyMeshNormalizeUtils::NormalizeOperand(mesh, box, arithmetic), S_OK);
    QORPolyPlanarSectionOper section(arithmetic);
    QORPolyPolygon2D* polygon;
    QORPolyPolygonVertex3DPositionLayer* positions;
    ASSERT_EQ(section.Run(mesh, 0, QORMathPlane(test.origin, test.normal), polygon, positions), S_OK);
    const Wires wires(polygon, positions);
    EXPECT_EQ(wires.open, test.open);
    EXPECT_EQ(wires.closed, test.closed);
    EXPECT_NEAR(wires.length, test.length, 0.001);
    EXPECT_EQ(wires.points, polygon->GetNbVertices());
    EXPECT_EQ(section.GetPoints().Size() - wires.points, test.touched);
    EXPECT_EQ(polygon->GetNbBranchVertices(), 0);
    polygon->Release(), positions->Release();
    delete arithmetic;
  }
}

TEST(Section, ThroughEachVertexOfRealParts) {
  if (Parts::List().empty()) GTEST_SKIP() << "no parts here";
  for (const std::string& part : Parts::List()) {
    SCOPED_TRACE(part);
    QORGeoFactory factory;
    QORBody* solid = Parts::Read(&factory, part);
    QORMathBox box;
    solid->GetBox(box);
    const auto mesh = Mesh(solid, 0.001 * box.GetDiagonal(), 0);
    QORPolyExactArithmetic* arithmetic;
    ASSERT_EQ(QORPolyMeshNormalizeUtils::NormalizeOperand(mesh, box, arithmetic), S_OK);
    QORPolyPlanarSectionOper section(arithmetic);
    section.SetOperand(mesh);
    const QORPolyMeshVertexKDTree corners(mesh);
    int torn = 0, missed = 0;
    for (int v = 1; v <= mesh->GetMaxVertex(); v += 7) {
      QORMathPoint vertex;
      mesh->GetPosition(v, vertex);
      section.SetPlane(QORMathPlane(vertex, QORMathDirection(v % 3, v % 2, 1)));
      ASSERT_EQ(section.Run(), S_OK);
      bool met = false;
      for (const QORMathPoint& each : section.GetPoints()) met |= each.DistanceTo(vertex) == 0;
      missed += !met;
      for (QORPolyWireIter2D wires(section.GetPolygon()); wires.Next();) {
        // Open ones follow a crest that lies in the plane, from vertex to vertex.
        std::vector<QORMathPoint> wire;
        int number;
        for (QORPolyWireVertexIter2D vertices(wires); vertices.Next(number);)
          wire.push_back(section.GetPoints()[number]);
        torn += wire.front().DistanceTo(wire.back()) > 0 &&
                std::any_of(wire.begin(), wire.end(), [&](auto& place) { return !corners.GetNearestVertex(place, 0); });
      }
    }
    EXPECT_EQ(missed, 0);
    EXPECT_EQ(torn, 0);
    delete arithmetic;
  }
}
