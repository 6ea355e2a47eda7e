/*
 * Builds faces, borders and wires cell by cell and then questions bodies about neighbours,
 * sharpness, supports, boxes and sets of cells. Building follows one order: the body creates the
 * cells, these go into a domain, the domain goes into a face or the body, and Complete comes
 * before anything is measured. Cells of ready shapes are found by a point that lies on them. The
 * results are compared with values that follow from the dimensions of the shapes, and the lists
 * count from 1.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <set>

#include "Base/Error.h"
#include "Base/Stream.h"
#include "Base/Trace.h"
#include "Maths/Boxes.h"
#include "Maths/LinePlaneFrame.h"
#include "Support/Measures.h"
#include "Support/Outlines.h"
#include "Support/Shapes.h"

TEST(Editing, AFaceBuiltByHand) {
  QORGeoFactory factory;
  QORBody* body = factory.CreateBody();
  QORSurface* plane = factory.CreatePlane(QORMathPlane());
  // Both turns add their face, in a shell of its own, to the same body, so Complete runs a second
  // time on a body that already holds a finished face.
  for (short side : {1, -1}) {  // the face looks along the plane's normal, or against it
    SCOPED_TRACE(side);
    QORFace* face = body->CreateFace(plane, side);
    QORDomain* loop = body->CreateDomain(1, 2, 1);
    const QORMathPoint corners[] = {{0, 0, 0}, {4, 0, 0}, {4, 3, 0}, {0, 3, 0}};
    QORVertex* vertices[4];
    for (int i = 0; i < 4; i++) vertices[i] = body->CreateVertex(factory.CreatePoint(corners[i]));
    for (int i = 0; i < 4; i++) {
      // With side 1 the edges run 0-1, 1-2, 2-3, 3-0. With side -1 they run 3-2, 2-1, 1-0, 0-3,
      // because adding 3 modulo 4 is a step back. The border thus goes round the face in the sense
      // that its own normal asks for.
      const int from = side > 0 ? i : 3 - i, to = (from + (side > 0 ? 1 : 3)) % 4;
      QORCurve* line = factory.CreateLine(corners[from], corners[to]);
      QORCrvLimits limits;
      line->GetLimits(limits);
      // The two turns also try two kinds of carrier, an edge curve cut to the limits and a
      // SimCurve on the line. In both cases the end points are taken at the limits of the line.
      QOREdgeCurve* carrier =
          side > 0 ? factory.CreateEdgeCurve(line, limits.GetLow(), limits.GetHigh())
                   : QORGeoFactoryProtected::GetFactoryProtectedInterface(&factory)->CreateSimCurve(line);
      QOREdge* edge =
          CreateEdge(body, carrier, 1, factory.CreatePointOnEdgeCurve(carrier, limits.GetLow()), vertices[from],
                     factory.CreatePointOnEdgeCurve(carrier, limits.GetHigh()), vertices[to]);
      ASSERT_TRUE(edge);
      // The edges were already drawn in the direction of the loop, so all of them are added with
      // orientation 1.
      loop->AddCell(edge, 1);
    }
    face->AddDomain(loop);
    QORDomain* shell = body->CreateDomain(2);
    shell->AddCell(face);
    body->AddDomain(shell);
    ASSERT_EQ(body->Complete(), 0);
    EXPECT_NEAR(Measures::Area(face), 12, 1e-9);
    EXPECT_TRUE(Measures::IsValid(face));
    QORMathVector normal;
    face->EvalNormal(plane->CreateParam(1, 1), normal);
    // The plane is the same in both turns; only the orientation of the face turns the normal from
    // +1 to -1 in z.
    EXPECT_NEAR(normal[2], side, 1e-12);
  }
  body->Freeze();
  // Run hands back the error that is raised inside the lambda. A frozen body refuses a further
  // domain, so the freeze has to wait until both faces are in.
  QORError* error = VUXTkCompatCtx::Run([&] { body->AddDomain(body->CreateDomain(1)); });
  ASSERT_TRUE(error);
  EXPECT_TRUE(error->IsAKindOf("QORVUXInternalError"));
  error->Flush();
}

TEST(Editing, BordersAlongIsoparametricCurves) {
  QORGeoFactory factory;
  const double pi = M_PI;
  QORMathAxis axis;
  QORSurface* cylinder = factory.CreateCylinder(axis, 2, 0, 5, 0, 2 * pi);
  QORSurface* sphere = factory.CreateSphere(axis, 2);
  // The parameters are lengths on the surface, not angles. On a radius of 2 a length of pi is a
  // quarter turn and 4 * pi the whole circle. The cylinder patches therefore measure pi * 5 and 4
  // * pi * 5, and the piece of the ball an eighth of 4 * pi * 2² = 16 * pi, which is 2 * pi.
  struct Case {
    const char* name;
    QORSurface* surface;
    double u1, v1, u2, v2, area;
    int edges;
  } cases[] = {
      {"quarter of a cylinder", cylinder, 0, 0, pi, 5, 5 * pi, 4},
      {"the whole way round", cylinder, 0, 0, 4 * pi, 5, 20 * pi, 3},       // the seam is one edge, used twice
      {"quarter of the upper half ball", sphere, 0, 0, pi, pi, 2 * pi, 3},  // the fourth side is the pole
  };
  for (Case& c : cases) {
    SCOPED_TRACE(c.name);
    QORBody* body = factory.CreateBody();
    QORFace* face = body->CreateFace(c.surface);
    QORLoop* loop =
        factory.CreateFaceBorders(face, c.surface->CreateParam(c.u1, c.v1), c.surface->CreateParam(c.u2, c.v2));
    ASSERT_TRUE(loop);
    face->AddDomain(loop);
    QORDomain* shell = body->CreateDomain(2);
    shell->AddCell(face);
    body->AddDomain(shell);
    ASSERT_EQ(body->Complete(), 0);
    // The tolerance grows with the area, so that large and small patches are judged alike.
    EXPECT_NEAR(Measures::Area(body), c.area, 1e-6 * c.area);
    QORListPtrQORCell edges;
    body->GetCells(1, edges);
    EXPECT_EQ(edges.Size(), c.edges);
    EXPECT_TRUE(Measures::IsValid(body));
  }
}

TEST(Editing, WiresAreOrderedAndTurned) {
  QORGeoFactory factory;
  QORBody* source = Shapes::Polyline(&factory, {{0, 0, 0}, {1, 0, 0}, {1, 2, 0}, {4, 2, 0}});
  QORListPtrQORCell edges;
  source->GetCells(1, edges);
  ASSERT_EQ(edges.Size(), 3);
  QORBody* body = factory.CreateBody();
  QORWire* wire = body->CreateDomain(1)->CastToWire();
  // In disorder, the middle one backwards.
  QOREdge* first = Shapes::EdgeAt(source, {0.5, 0, 0});
  // The first edge goes in with its own direction, from the origin towards x, and the checks below
  // expect the whole wire to run that way.
  wire->AddCell(first);
  wire->AddCell(Shapes::EdgeAt(source, {3, 2, 0}));
  wire->AddCell(Shapes::EdgeAt(source, {1, 1, 0}), -1);
  body->AddDomain(wire);
  ASSERT_EQ(body->Complete(), 0);
  QORVertex *start, *end;
  QORMathVector out, in;
  // The two vectors are the directions of travel at the start and at the end. The first and the
  // last segment both run along +x, so both vectors have 1 in x, although the middle segment runs
  // along y.
  ASSERT_EQ(wire->GetExtremities(start, end, &out, &in), 0);
  QORMathPoint from, to;
  start->GetMathPoint(from), end->GetMathPoint(to);
  EXPECT_NEAR(from.DistanceTo({0, 0, 0}), 0, 1e-9);
  EXPECT_NEAR(to.DistanceTo({4, 2, 0}), 0, 1e-9);
  EXPECT_NEAR(out[0], 1, 1e-12);
  EXPECT_NEAR(in[0], 1, 1e-12);
  EXPECT_EQ(start->GetNbBoundedCells(body), 1);
  // An end of the wire bounds one edge, an inner vertex two. GetVertex(1) is thus the joint after
  // the first edge, not the start.
  EXPECT_EQ(wire->GetVertex(1)->GetNbBoundedCells(body), 2);

  // After the turn the wire starts at its former end and leaves it towards -x.
  wire->Invert();
  ASSERT_EQ(wire->GetExtremities(start, end, &out), 0);
  start->GetMathPoint(from);
  EXPECT_NEAR(from.DistanceTo({4, 2, 0}), 0, 1e-9);
  EXPECT_NEAR(out[0], -1, 1e-12);

  QORBody* circle = Shapes::Circle(&factory, 2);
  QORVertex* closing = Shapes::VertexAt(circle, {2, 0, 0});
  EXPECT_EQ(closing->GetNbBoundedCells(circle), 2);  // no end
  EXPECT_TRUE(circle->GetDomain(1)->IsClosed());
}

TEST(Neighbours, RoundAVertexFaceFollowsEdge) {
  QORGeoFactory factory;
  QORBody* box = Shapes::Box(&factory, 1, 1, 1);
  QORVertex* corner = Shapes::VertexAt(box, {1, 1, 1});
  // The caller owns the iterator; the later resets delete the former one before the next walk.
  std::unique_ptr<QORCellIterator> around(corner->CreateNeighbourIterator(box));
  QORCell* former = nullptr;
  int count = 0;
  for (QORCell* cell; (cell = around->Next()); former = cell, count++) {
    // The walk starts with an edge, so even counts are edges and odd ones faces. A corner of a box
    // has three of each, which makes 6. The former cell is empty on the first step, where there is
    // nothing to compare with.
    EXPECT_EQ(cell->GetDimension(), count % 2 ? 2 : 1);
    if (former) {
      EXPECT_TRUE(former->Bounds(cell) || cell->Bounds(former));
    }
  }
  EXPECT_EQ(count, 6);

  // Two cubes that touch in one corner: two fans.
  QORBody* pair = factory.CreateBody();
  QORBody* one = Shapes::ThreeFacesOnOneEdge(&factory);
  QOREdge* middle = Shapes::EdgeAt(one, {0, 5, 0});
  around.reset(middle->CreateNeighbourIterator(one));
  // A set counts different faces, so meeting one of them twice could not stand in for a missing
  // one.
  std::set<QORCell*> faces;
  for (QORCell* cell; (cell = around->Next());) faces.insert(cell);
  EXPECT_EQ(faces.size(), 3u);
  around.reset(middle->GetStartVertex()->CreateNeighbourIterator(one));
  count = 0;
  while (around->Next()) count++;
  EXPECT_EQ(count, 4 + 3);  // the edge in common, three borders, three faces
  factory.Remove(pair);
}

TEST(Sharpness, ConvexityIsThatOfTheMatter) {
  QORGeoFactory factory;
  QORBody* bracket = Shapes::LBracket(&factory);
  QORBody* sheet = Shapes::BentSheet(&factory);
  QORBody* open = Shapes::OpenBox(&factory);
  struct Case {
    const char* name;
    QORBody* body;
    QORMathPoint edge;
    // The kind is 1 where the faces meet at an angle and 2 where one runs smoothly into the other.
    // In the smooth case both the convexity and the angle are 0.
    short kind, convexity;
    double angle;
  } cases[] = {
      {"outer corner", bracket, {0, 10, 0}, 1, 1, M_PI / 2},
      {"inner corner", bracket, {4, 10, 4}, 1, -1, M_PI / 2},
      {"start of a bend", sheet, {30, 10, 0}, 2, 0, 0},
      {"rim of a hole", bracket, {20, 13, 4}, 1, 1, M_PI / 2},
      // The normals of a sheet taken from a solid's outside point outwards, apart: as seen from them it is concave.
      {"open shell", open, {0, 5, 0}, 1, -1, M_PI / 2},
  };
  for (Case& c : cases) {
    SCOPED_TRACE(c.name);
    QOREdge* edge = Shapes::EdgeAt(c.body, c.edge);
    QORListPtrQORCell faces;
    edge->GetBoundedCells(c.body, faces);
    ASSERT_EQ(faces.Size(), 2);
    for (int first : {1, 2}) {  // neither the order of the faces matters
      // With ranks 1 and 2, 3 - first is the rank of the other face, so both orders are tried.
      QORFace *one = faces[first]->CastToFace(), *other = faces[3 - first]->CastToFace();
      QORTopSharpness sharpness;
      ASSERT_EQ(edge->GetSharpness({}, one, other, sharpness), 0);
      EXPECT_EQ(sharpness.kind, c.kind);
      EXPECT_EQ(sharpness.convexity, c.convexity);
      QORCrvLimits limits;
      edge->GetLimits(limits);
      QORCrvParam half;
      // The 0.5 is a ratio between the limits, so the angle is measured in the middle of the edge
      // whatever its parameters are.
      half.SetParam(0.5, limits);
      // The angle carries the sign of the convexity: the inner corner gives -pi / 2, the outer one
      // +pi / 2.
      EXPECT_NEAR(edge->GetAngle(half, {}, one, other), c.convexity * c.angle, 1e-9);
    }
  }
}

TEST(Supports, CellsThatLieOnOthers) {
  QORGeoFactory factory;
  QORBody* box = Shapes::Box(&factory, 10, 10, 10);
  QORBody* wire = Shapes::Polyline(&factory, {{2, 3, 10}, {8, 3, 10}});
  QOREdge* edge = Shapes::EdgeAt(wire, {5, 3, 10});
  QORListPtrQORCell supports;
  // The wire was built apart from the box and shares no cell with it. The support is found from
  // the geometry alone, as the wire lies in the plane z = 10 within the top.
  edge->GetSupports(box, supports);
  ASSERT_EQ(supports.Size(), 1);
  QORFace* top = Shapes::FaceAt(box, {5, 5, 10});
  EXPECT_EQ(supports[1], top);
  // The geometry on a support is a curve in the parameters of that face, so it has to name the
  // very surface of the top.
  auto* onTop = dynamic_cast<QORPCurve*>(edge->GetGeometryOn(top));
  ASSERT_TRUE(onTop);
  EXPECT_EQ(onTop->GetSurface(), top->GetSurface());
  edge->RemoveSupports(box);
  // The wire does not lie on the side at x = 0. That this face comes back alone shows that a
  // support given by hand is taken as it is and that no new search adds the top to it.
  edge->AddSupport(Shapes::FaceAt(box, {0, 5, 5}), 1);  // whoever made the cell knows better
  supports.RemoveAll();
  edge->GetSupports(box, supports);
  ASSERT_EQ(supports.Size(), 1);
  EXPECT_EQ(supports[1], Shapes::FaceAt(box, {0, 5, 5}));
}

// One end of the wire lies on the top of the box, the other one on its edge.
TEST(Supports, VerticesKnowTheirPlaceOnThem) {
  QORGeoFactory factory;
  QORBody* box = Shapes::Box(&factory, 10, 10, 10);
  QORBody* wire = Shapes::Polyline(&factory, {{2, 3, 10}, {10, 3, 10}});
  // The end at x = 10 lies on the edge between the top and a side. The edge has to come first in
  // the list there, even if faces follow it, which is why the size is checked with at least 1.
  for (const auto& [place, dimension] : {std::pair(QORMathPoint(2, 3, 10), 2), {{10, 3, 10}, 1}}) {
    QORVertex* end = Shapes::VertexAt(wire, place);
    QORListPtrQORCell supports;
    end->GetSupports(box, supports);
    ASSERT_GE(supports.Size(), 1);
    EXPECT_EQ(supports[1]->GetDimension(), dimension);
    auto* point = dynamic_cast<QORPoint*>(end->GetGeometryOn(supports[1]));
    ASSERT_TRUE(point);
    QORMathPoint there;
    point->GetCoord(there);
    EXPECT_LT(there.DistanceTo(place), 1e-9);
  }
}

// Fillets may leave an edge of no length in a side. OpenCASCADE's quick look at a face fails there.
TEST(Supports, OnAFaceWithAnEdgeOfNoLength) {
  QORGeoFactory factory;
  QORBody* const square =
      Shapes::FaceWithin(&factory, {{{0, 0}, {10, 0}, {10, 5}, {10, 5, 1}, {10, 5, 1}, {10, 5}, {10, 10}, {0, 10}}});
  QORBody* const wires[] = {Shapes::Polyline(&factory, {{2, 3, 0}, {8, 3, 0}}),
                            Shapes::Polyline(&factory, {{12, 3, 0}, {18, 3, 0}})};
  // Both wires lie in the plane z = 0, so the plane alone cannot decide. The first one, x from 2
  // to 8, is within the square and finds 1 support; the second one, x from 12 to 18, is beside it
  // and finds 0.
  for (const int isBeside : {0, 1}) {
    QORListPtrQORCell supports;
    wires[isBeside]->GetEdges()[1]->GetSupports(square, supports);
    EXPECT_EQ(supports.Size(), 1 - isBeside);
  }
}

TEST(Bodies, MeasuresOfTheWhole) {
  QORGeoFactory factory;
  QORBody* bracket = Shapes::LBracket(&factory);
  QORMathBox box;
  ASSERT_EQ(bracket->GetBox(box), 0);
  EXPECT_NEAR(box.GetHigh().DistanceTo({40, 20, 40}), 0, 1e-6);
  EXPECT_NEAR(box.GetLow().DistanceTo({0, 0, 0}), 0, 1e-6);
  // A body without cells has no box, and this is told by a negative return value.
  EXPECT_LT(factory.CreateBody()->GetBox(box), 0);

  // A torus reaches farthest inside its faces; a free-form one somewhere: as far as a fine grid of points.
  ASSERT_EQ(Shapes::Torus(&factory, 5, 2)->GetBox(box), 0);
  // The tube of radius 2 runs at a distance of 5 round z: 5 + 2 = 7 in x and y, and 2 in z.
  EXPECT_NEAR(box.GetHigh().DistanceTo({7, 7, 2}), 0, 1e-8);
  EXPECT_NEAR(box.GetLow().DistanceTo({-7, -7, -2}), 0, 1e-8);
  QORFace* wave = Shapes::FaceAt(Shapes::SplineFace(&factory), {10, 10, 0});
  QORSurLimits limits;
  wave->GetLimits(limits);
  // The grid has 301 by 301 points. The box may never be lower than the highest of them, but may
  // be up to 0.001 higher, since the true top can lie between the points.
  double highest = -1e9;
  for (int i = 0; i <= 300; i++)
    for (int j = 0; j <= 300; j++) {
      QORSurParam place = limits.GetLow();
      place.SetParam(i / 300., j / 300., limits);
      QORMathPoint point;
      wave->GetSurface()->EvalPoint(place, point);
      highest = std::max(highest, point[2]);
    }
  ASSERT_EQ(wave->GetBox(box), 0);
  EXPECT_GE(box.GetHigh()[2], highest - 1e-12);
  EXPECT_NEAR(box.GetHigh()[2], highest, 1e-3);

  QORMathOBB slanted;  // of half a circle of radius 5
  ASSERT_EQ(Shapes::EdgeAt(Shapes::Cylinder(&factory, 5, 10), {0, 5, 0})->GetOBB(slanted), 0);
  // Half a circle of radius 5 is 10 long, 5 deep and flat. The extents are whole lengths, not
  // halves, with the longest first.
  EXPECT_LT((slanted.GetExtents() - QORMathVector(10, 5, 0)).Norm(), 1e-6);

  QORMathVector inside;
  // The bracket begins at 0 in all three directions, so from this corner the matter lies towards
  // positive x, y and z.
  ASSERT_EQ(bracket->EvalMatterSide(Shapes::VertexAt(bracket, {0, 0, 0}), inside), 0);
  EXPECT_GT(inside[0], 0);
  EXPECT_GT(inside[1], 0);
  EXPECT_GT(inside[2], 0);

  short dimension;
  unsigned char alike, manifold;
  // Three faces on one edge are not manifold, while the solid is; the dimension reported is that
  // of the highest cells.
  Shapes::ThreeFacesOnOneEdge(&factory)->GetManifoldState(dimension, alike, manifold);
  EXPECT_EQ(dimension, 2);
  EXPECT_FALSE(manifold);
  bracket->GetManifoldState(dimension, alike, manifold);
  EXPECT_EQ(dimension, 3);
  EXPECT_TRUE(manifold);

  // The point of a vertex knows its place on every edge that ends there.
  QORVertex* corner = Shapes::VertexAt(bracket, {0, 0, 0});
  auto* point = dynamic_cast<QORMacroPoint*>(corner->GetPoint());
  ASSERT_TRUE(point);
  EXPECT_EQ(point->GetNumberOfPoints(), 3);
}

TEST(CellTables, SetsByIdentityInOrder) {
  QORGeoFactory factory;
  QORListPtrQORCell faces;
  Shapes::Box(&factory, 1, 1, 1)->GetCells(2, faces);
  QORFaceHashTable table;
  for (QORCell* face : faces) EXPECT_TRUE(table.Insert(face->CastToFace()));
  EXPECT_FALSE(table.Insert(faces[1]->CastToFace()));
  // Every other one goes while the set is walked.
  int walked = 0;
  // The next face is asked for with one that may just have been removed, so the table has to find
  // the way on from there. The steps 1, 3 and 5 remove the second, fourth and sixth face; all six
  // are still visited.
  for (QORFace* face = nullptr; (face = table.Next(face)); walked++)
    if (walked % 2) table.Remove(face);
  EXPECT_EQ(walked, 6);
  QORListPtrQORFace left;
  table.ConvertToList(left);
  ASSERT_EQ(left.Size(), 3);
  // The faces with ranks 1, 3 and 5 remain, in the order of their insertion.
  for (int i = 0; i < 3; i++) EXPECT_EQ(left[i + 1], faces[2 * i + 1]);

  QORVUXStream written(11);
  table.Stream(written);
  const QORMathStreamBuffer bytes = written.GetBuffer();
  QORVUXStream read(66, &bytes);
  // The sets are compared by the faces themselves, not by their shape. The stream gets the factory
  // that holds them before anything is read.
  read.SetFactory(&factory);
  QORFaceHashTable copy;
  copy.UnStream(read);
  EXPECT_TRUE(copy == table);

  QORVUXOutput text({}, 3);
  table.Dump(text, "kept");
  EXPECT_EQ(std::string(text.Get()).substr(0, 8), "kept: 3\n");
}
