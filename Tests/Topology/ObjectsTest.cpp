#include <gtest/gtest.h>

#include <cmath>
#include <optional>

#include "Support/Measures.h"
#include "Support/MisledCorner.h"
#include "Support/Parts.h"
#include "Support/Shapes.h"
#include "Support/TrimmedBar.h"
#include "Topology/BodyBuilding.h"

namespace {

struct Count {
  int vertices, edges, faces, volumes;
  bool operator==(const Count&) const = default;
};
std::ostream& operator<<(std::ostream& ioOut, const Count& c) {
  return ioOut << c.vertices << " vertices, " << c.edges << " edges, " << c.faces << " faces, " << c.volumes
               << " volumes";
}
Count CountOf(QORBody* iBody) {
  Count count{};
  iBody->GetNbCells(count.vertices, count.edges, count.faces, count.volumes);
  return count;
}

int FreeEdges(QORBody* iBody) {
  QORListPtrQORCell edges;
  iBody->GetCells(1, edges);
  int count = 0;
  for (QORCell* edge : edges) count += edge->GetNbBoundedCells(iBody) == 1;
  return count;
}

}  // namespace

TEST(Objects, SolidsComeWithoutSeamsAndWithTheirVolume) {
  QORGeoFactory factory;
  const double pi = M_PI;
  struct Case {
    const char* name;
    QORBody* body;
    double volume, area;
    Count count;
  } cases[] = {
      {"box", Shapes::Box(&factory, 1, 2, 3), 6, 22, {8, 12, 6, 1}},
      // Two half turns and two discs.
      {"cylinder", Shapes::Cylinder(&factory, 2, 3), 12 * pi, 20 * pi, {4, 6, 4, 1}},
      {"cylinder with a ring", Shapes::RingedCylinder(&factory, 2, 3), 12 * pi, 20 * pi, {6, 10, 6, 1}},
      {"leaning post", Shapes::LeaningPost(&factory), 36 * pi, 0, {4, 6, 4, 1}},
      {"cone", Shapes::Cone(&factory, 3, 0, 4), 12 * pi, 24 * pi, {3, 4, 3, 1}},
      {"ball", Shapes::Sphere(&factory, 3), 36 * pi, 36 * pi, {2, 2, 2, 1}},
      // Closed both ways: 2 x 2 faces.
      {"torus", Shapes::Torus(&factory, 5, 2), 40 * pi * pi, 40 * pi * pi, {4, 8, 4, 1}},
      {"tube", Shapes::Tube(&factory, 3, 2, 4), 20 * pi, 50 * pi, {8, 12, 6, 1}},
      // 8000 - 500/3 pi; 2400 + 100 pi.
      {"hollow box", Shapes::HollowBox(&factory), 8000 - 500 * pi / 3, 2400 + 100 * pi, {10, 14, 8, 1}},
      // Section 40 x 4 + 36 x 4, 20 wide, two holes of radius 3 through 4.
      {"bracket", Shapes::LBracket(&factory), 304 * 20 - 72 * pi, 0, {20, 30, 12, 1}},
      // Section 60 + a quarter of the ring between 3 and 5 + 40.
      {"bent sheet", Shapes::BentSheet(&factory), 20 * (100 + 4 * pi), 0, {16, 24, 10, 1}},
      {"ribbed plate", Shapes::RibbedPlate(&factory, 3), 60 * 40 * 3 + 3 * 2 * 10 * 40, 0, {32, 48, 18, 1}},
      {"studded plate", Shapes::StuddedPlate(&factory, 3), 30 * 30 * 5 + 9 * 4 * 4 * 3, 0, {80, 120, 51, 1}},
      // Two segments of the bar stand out, with a quarter turn between them.
      {"block with a bar in its edge",
       Shapes::BlockWithBarInEdge(&factory),
       30 * (200 + pi / 2 - 0.96),
       0,
       {14, 27, 15, 1}},
      // Half of what such bars have in common is 8/3 of the cube of their radius. Above the axis two tips stand out, of
      // 2 and 3 faces; the lying bar has 3 and its ends, the upright one 2 and its end.
      {"tee",
       Shapes::Tee(&factory),
       216 * pi - 144 + 18 * std::asin(1. / 3) + 140 * std::sqrt(2) / 3,
       0,
       {16, 27, 13, 1}},
      // The cone is divided from corner to corner. It lowers each place by half its distance beyond the circle.
      {"hexagon head",
       Shapes::HexagonHead(&factory),
       540 * std::sqrt(3) - 144 - 108 * std::log(3) - 125 * pi / 6,
       0,
       {14, 22, 10, 1}},
      {"twins", Shapes::TwinBoxes(&factory), 2000, 1100, {12, 20, 11, 2}},
  };
  for (Case& c : cases) {
    SCOPED_TRACE(c.name);
    ASSERT_TRUE(c.body);
    EXPECT_NEAR(Measures::Volume(c.body), c.volume, 1e-6 * c.volume);
    if (c.area) {
      EXPECT_NEAR(Measures::Area(c.body), c.area, 1e-6 * c.area);
    }
    EXPECT_EQ(CountOf(c.body), c.count);
    EXPECT_EQ(FreeEdges(c.body), 0);
    EXPECT_TRUE(Measures::IsValid(c.body));
  }
}

namespace {

/// Faces whose oriented normal does not lead from their middle into the matter.
int FacesWithNormalsOut(QORBody* iBody) {
  int wrong = 0;
  QORListPtrQORCell volumes;
  iBody->GetCells(3, volumes);
  for (QORCell* volume : volumes) {
    std::vector<QORMathPoint> points;  // for each face one that should lie inside, and one that should not
    for (int i = 1; i <= volume->GetNbDomains(); i++) {
      QORDomain* shell = volume->GetDomain(i);
      for (int f = 1; f <= shell->GetNbCells(); f++) {
        short orientation = 0;
        QORFace* face = shell->GetCell(f, &orientation)->CastToFace();
        QORSurParam inside;
        QORMathPoint point;
        QORMathVector normal;
        if (face->GetInnerParam(inside) || !face->GetSurface()->EvalPoint(inside, point) ||
            face->EvalNormal(inside, normal)) {
          ADD_FAILURE() << "face " << face->GetPersistentTag() << " has no normal";
          continue;
        }
        const QORMathVector into = normal * (orientation * 1e-3);
        points.push_back(point + into);
        points.push_back(point - into);
      }
    }
    const std::vector<bool> inside = Measures::AreInside(volume, points);
    for (size_t i = 0; i < points.size(); i += 2) wrong += !inside[i] || inside[i + 1];
  }
  return wrong;
}

TEST(Objects, TheShapeOfABodyStaysAsItWas) {
  QORGeoFactory factory;
  bool staysValid = false;
  EXPECT_TRUE(Measures::IsValid(Shapes::TrimmedBar(&factory, staysValid)));
  EXPECT_TRUE(staysValid);
}

// A quarter of π∫r²dz, where r = 2 - t² and dz = (2 - 2t) dt: the integral is 17/5. Along the way its round face
// counted several times.
TEST(Objects, BordersThatRunTheLongWayRoundAreLaidAnew) {
  QORGeoFactory factory;
  QORBody* const corner = Shapes::MisledCorner(&factory);
  EXPECT_TRUE(corner->IsSound());
  EXPECT_NEAR(Measures::Volume(corner), M_PI / 4 * 17 / 5, 1e-6);
}

// Two half turns and two discs.
TEST(Objects, BordersThatAreToldInTwoTurnsAreJoined) {
  QORGeoFactory factory;
  QORBody* const cylinder = Shapes::CylinderInTwoTurns(&factory);
  EXPECT_TRUE(cylinder->IsSound());
  EXPECT_EQ(cylinder->GetFaces().Size(), 4);
  EXPECT_NEAR(Measures::Volume(cylinder), 12 * M_PI, 1e-6);
}

// Nothing tells the order of edges that all meet in one vertex: joined the wrong way round they turned it inside out.
TEST(Objects, ATorusToldInTwoTurnsIsNotTurnedInsideOut) {
  QORGeoFactory factory;
  EXPECT_NEAR(Measures::Volume(Shapes::TorusInTwoTurns(&factory)), 10 * M_PI * M_PI, 1e-6);
}

// Sets over cells of several factories run in the same order each time, wherever those lie in memory.
TEST(Objects, CellsOfTheOlderFactoryComeFirst) {
  std::optional<QORGeoFactory> factories[2];
  for (const int first : {0, 1}) {
    factories[0].reset(), factories[1].reset();
    QORFace* faces[2];
    for (const int i : {first, 1 - first}) faces[i] = Shapes::Box(&factories[i].emplace(), 1, 1, 1)->GetFaces()[1];
    ASSERT_EQ(faces[0]->GetPersistentTag(), faces[1]->GetPersistentTag());
    EXPECT_TRUE(QORCellLess()(faces[first], faces[1 - first]));
    EXPECT_FALSE(QORCellLess()(faces[1 - first], faces[first]));
  }
}

}  // namespace

TEST(Objects, NormalsPointIntoTheMatterRoundVoidsToo) {
  QORGeoFactory factory;
  for (QORBody* body : {Shapes::Box(&factory, 1, 2, 3), Shapes::Sphere(&factory, 3), Shapes::Torus(&factory, 5, 2),
                        Shapes::HollowBox(&factory), Shapes::LBracket(&factory), Shapes::TwinBoxes(&factory)})
    EXPECT_EQ(FacesWithNormalsOut(body), 0);

  QORBody* hollow = Shapes::HollowBox(&factory);
  QORListPtrQORDomain shells;
  hollow->GetDomains(shells, 2, 3);
  ASSERT_EQ(shells.Size(), 2);
  EXPECT_EQ(shells[1]->GetLocation(), 1);
  EXPECT_EQ(shells[1]->GetNbCells(), 6);
  EXPECT_EQ(shells[2]->GetLocation(), -1);
}

TEST(Objects, RealPartsKeepTheirVolumeAndAreSound) {
  if (Parts::List().empty()) GTEST_SKIP() << "no parts here";
  for (const std::string& part : Parts::List()) {
    SCOPED_TRACE(part);
    QORGeoFactory factory;
    const double volume = Parts::Volume(part);
    QORBody* body = Parts::Read(&factory, part);
    ASSERT_TRUE(body);
    EXPECT_NEAR(Measures::Volume(body), volume, 1e-6 * volume);
    EXPECT_TRUE(Measures::IsValid(body));
    EXPECT_EQ(FreeEdges(body), 0);
    EXPECT_EQ(FacesWithNormalsOut(body), 0);
  }
}

TEST(Objects, FacesOnOneSurfaceHaveOneObjectForIt) {
  QORGeoFactory factory;
  QORBody* cylinder = Shapes::Cylinder(&factory, 2, 3);
  QORFace *left = Shapes::FaceAt(cylinder, {0, 2, 1.5}), *right = Shapes::FaceAt(cylinder, {0, -2, 1.5});
  ASSERT_NE(left, right);
  EXPECT_EQ(left->GetSurface(), right->GetSurface());
  // Each half has a p-curve of its own on it where they meet, half a turn from the other border.
  QOREdge* seam = Shapes::EdgeAt(cylinder, {2, 0, 1.5});
  QORPCurve *onLeft = seam->GetPCurve(left), *onRight = seam->GetPCurve(right);
  ASSERT_TRUE(onLeft && onRight);
  EXPECT_NE(onLeft, onRight);
  QORCrvLimits limits;
  seam->GetLimits(limits);
  QORSurParam a, b;
  ASSERT_TRUE(onLeft->EvalUV(limits.GetLow(), a) && onRight->EvalUV(limits.GetLow(), b));
  EXPECT_NEAR(std::abs(a.GetU() - b.GetU()), 4 * M_PI, 1e-9);  // a whole turn round a radius of 2
  // A spline that closes.
  QORBody* spline = Shapes::ClosedSpline(&factory);
  QORListPtrQORCell faces;
  spline->GetCells(2, faces);
  ASSERT_EQ(faces.Size(), 2);
  EXPECT_EQ(faces[1]->GetGeometry(), faces[2]->GetGeometry());
}

TEST(Objects, BodiesShareCells) {
  QORGeoFactory factory;
  QORBody* twins = Shapes::TwinBoxes(&factory);
  QORFace* wall = Shapes::FaceAt(twins, {10, 5, 5});
  EXPECT_EQ(wall->GetNbBoundedCells(twins), 2);  // two volumes on one face
  QORListPtrQORCell volumes;
  QORRawCollint sides;
  wall->GetBoundedCells(twins, volumes, &sides);
  ASSERT_EQ(sides.Size(), 2);
  EXPECT_EQ(sides[1] + sides[2], 0);  // matter on both sides: the normal points into each once

  // A wire of an edge of the box holds that very edge, and outlives the box.
  QOREdge* edge = Shapes::EdgeAt(twins, {5, 0, 0});
  QORBody* wire = factory.CreateBody();
  QORDomain* domain = wire->CreateDomain(1);
  domain->AddCell(edge);
  wire->AddDomain(domain);
  EXPECT_EQ(wire->Complete(), 0);
  EXPECT_TRUE(wire->Contains(edge));
  QORVar<QORFace> kept = Shapes::FaceAt(twins, {0, 5, 5});
  factory.Remove(twins, 1);
  EXPECT_TRUE(wall->IsDead());
  EXPECT_FALSE(kept->IsDead());  // somebody refers to it
  EXPECT_NEAR(Measures::Area(kept), 100, 1e-9);
  EXPECT_FALSE(edge->IsDead());
  EXPECT_NEAR(edge->GetLength(), 10, 1e-9);
}

TEST(Objects, AShellHangsTogetherOrNot) {
  QORGeoFactory factory;
  QORBody* box = Shapes::Box(&factory, 10, 10, 10);
  QORFace *top = Shapes::FaceAt(box, {5, 5, 10}), *side = Shapes::FaceAt(box, {10, 5, 5}),
          *foot = Shapes::FaceAt(box, {5, 5, 0});
  QORRawCollint sides;
  for (int i = 0; i < 3; i++) sides.Append(1);
  for (const auto& [faces, isOne] :
       {std::pair(std::vector{top, foot}, false), {{top, side}, true}, {{top, foot, side}, true}}) {
    QORListPtrQORFace some;
    for (QORFace* face : faces) some.Append(face);
    QORBody* skin = CreateBodyMonoShellMultiFace(some, sides, &factory);
    EXPECT_EQ(skin->GetDomain(1)->CastToShell()->IsConnected(), isOne) << some.Size();
  }
}

TEST(Objects, EdgesOfSheetsTellTheirSides) {
  QORGeoFactory factory;
  QORBody* fan = Shapes::ThreeFacesOnOneEdge(&factory);
  QOREdge* middle = Shapes::EdgeAt(fan, {0, 5, 0});
  EXPECT_EQ(middle->GetNbUses(fan), 3);
  EXPECT_EQ(FreeEdges(fan), 9);

  // Seen from the tip of the normal the border runs to the left round the face: a hole to the right.
  QORBody* plate = Shapes::RectangleWithHole(&factory);
  QORFace* face = Shapes::FaceAt(plate, {1, 1, 0});
  ASSERT_EQ(face->GetNbDomains(), 2);
  EXPECT_EQ(face->GetDomain(1)->GetNbCells(), 4);
  for (int loop : {1, 2})
    for (int i = 1; i <= face->GetDomain(loop)->GetNbCells(); i++) {
      short side = 0;
      QOREdge* edge = face->GetDomain(loop)->GetCell(i, &side)->CastToEdge();
      QORCrvLimits limits;
      ASSERT_EQ(edge->GetLimits(limits), 0);
      QORCrvParam half;
      half.SetParam(0.5, limits);
      QORMathPoint point;
      QORMathVector tangent, normal;
      edge->GetCurve()->EvalPoint(half, point);
      edge->EvalTangent(half, tangent);
      face->EvalNormal(QORSurParam(), normal);
      const QORMathVector into = (normal ^ tangent) * double(side);
      EXPECT_NEAR(Measures::Distance(face, point + into * 0.1), 0, 1e-9);
      EXPECT_NEAR(Measures::Distance(face, point - into * 0.1), 0.1, 1e-3);
    }
}
