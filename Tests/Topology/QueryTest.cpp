/*
 * Checks queries about how the cells of a body hang together and lie to each other: borders,
 * neighbours, groups, chain ends, angles, orientations and sizes. Each test fills a factory of its
 * own with small bodies, picks their cells by a point that lies on them, and compares the answers
 * with counts and measures that can be worked out by hand. Answers mostly arrive in lists that the
 * caller passes in, so a list used twice is emptied first unless the results are meant to add up.
 * The lists and hash tables count from 1, plain arrays from 0.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "Geometry/Factory.h"
#include "Support/Measures.h"
#include "Support/Parts.h"
#include "Support/Shapes.h"
#include "Support/Topology/Runs.h"
#include "Topology/Queries.h"
#include "Topology/ShapeUtilities.h"
#include "Topology/Smoothness.h"

using Utilities = QORGMLumoShapeUtilities;

namespace {

const double pi = M_PI;

// Uses up the groups: each one is deleted once its size is noted, and ioGroups is left with
// pointers to deleted lists, so a list of groups can go through here only once.
template <class List>
std::vector<int> SizesOf(QORGMList<List>& ioGroups) {
  std::vector<int> sizes;
  for (List* group : ioGroups) {
    sizes.push_back(group->Size());
    delete group;
  }
  // The order in which groups are found is no part of what the tests expect, so the sizes are
  // compared in rising order.
  std::sort(sizes.begin(), sizes.end());
  return sizes;
}

/// A box 20 x 10 x 10 with its four upright edges rounded by 2.
QORBody* RoundedBox(QORGeoFactory* iFactory) {
  QORBody* box = Shapes::Box(iFactory, 20, 10, 10);
  QORListPtrQOREdge upright;
  for (double x : {0., 20.})
    for (double y : {0., 10.}) upright.Append(Shapes::EdgeAt(box, {x, y, 5}));
  // The result exists only after Run. The operator is deleted on return, while callers go on using
  // the body it gave.
  std::unique_ptr<QORTopOperator> fillet(Runs::Fillet(iFactory, QORTopData(), box, upright, 2));
  fillet->Run();
  return fillet->GetResult();
}

}  // namespace

// Errors are thrown as pointers, so the type to expect is QORError* and not QORError.
TEST(Queries, AMissingBodyIsAnErrorNoCrash) {
  QORGeoFactory factory;
  QORBody* box = Shapes::Box(&factory, 10, 10, 10);
  QORFace* top = Shapes::FaceAt(box, {5, 5, 10});
  QOREdge* edge = Shapes::EdgeAt(box, {5, 0, 10});
  QORListPtrQORFace faces;
  EXPECT_THROW(top->GetNeighbours(nullptr, faces), QORError*);
  EXPECT_THROW(edge->GetNbUses(nullptr), QORError*);
  // Here the body is given and the first argument is what is missing: the answer is null, not an
  // error.
  EXPECT_EQ(top->GetNeighbour(nullptr, box), nullptr);
}

TEST(Queries, BordersOfAPlateWithAHole) {
  QORGeoFactory factory;
  QORBody* plate = Shapes::RectangleWithHole(&factory);
  QORListPtrQOREdge border, inner;
  QORListPtrQORFace beside;
  // An edge is border if just one of the given faces uses it, and inner if several do. The last
  // list gets an entry for each border edge, so the one face of the plate stands in it five times.
  Utilities::GetBorders(plate->GetFaces(), border, &inner, 0, &beside);
  EXPECT_EQ(border.Size(), 5);  // four sides and the circle
  EXPECT_EQ(inner.Size(), 0);
  EXPECT_EQ(beside.Size(), 5);
  QORListPtrQOREdge hole, free;
  Utilities::GetEdgesFromInnerLoop(plate->GetFaces(), hole);
  ASSERT_EQ(hole.Size(), 1);
  // A whole circle of radius 5: 2 x 5 x pi.
  EXPECT_NEAR(hole[1]->GetLength(), 10 * pi, 1e-9);
  // The second argument narrows the search: the plate has five free edges, but only the one in
  // this list is looked at.
  Utilities::GetFreeBorderEdges(plate, &hole, free);
  EXPECT_EQ(free.Size(), 1);
  EXPECT_TRUE(Utilities::IsBorderVertex(hole[1]->GetStartVertex(), plate));

  // The outer wire runs counterclockwise seen from the tip of the normal, which points along z; the inner one
  // clockwise.
  QORBody* wires = QORGetBoundingWires(&factory, QORTopData(), plate);
  ASSERT_EQ(wires->GetNbDomains(), 2);
  for (int i : {1, 2}) {
    QORWire* wire = wires->GetDomain(i)->CastToWire();
    EXPECT_TRUE(wire->IsClosed());
    // Sum of half the cross products of successive points. It is positive if the wire runs
    // counterclockwise seen from the tip of z, and negative otherwise, so its sign tests the
    // direction and its size the shape.
    double area = 0;
    for (int e = 1; e <= wire->GetNbEdges(); e++) {
      short orientation = 1;
      QORCrvLimits limits;
      QOREdge* edge = wire->GetEdge(e, &orientation);
      edge->GetLimits(limits);
      QORMathPoint last;
      for (int k = 0; k <= 200; k++) {
        QORCrvParam param;
        // An edge that the wire uses backwards is walked from its end to its start. Otherwise the
        // points would jump between edges and the sum would no longer be the area enclosed.
        param.SetParam(orientation > 0 ? k / 200. : 1 - k / 200., limits);
        QORMathPoint here;
        edge->GetCurve()->EvalPoint(param, here);
        // The first point of an edge adds nothing: it is where the edge before ended.
        if (k) area += (last[0] * here[1] - last[1] * here[0]) / 2;
        last = here;
      }
    }
    // The number of edges tells the wires apart, whichever comes first. The circle needs the wider
    // tolerance because 200 chords enclose less than it does: 2500 sin(pi / 100) = 78.527 against
    // 78.540.
    if (wire->GetNbEdges() == 4)
      EXPECT_NEAR(area, 400, 1e-6);
    else
      EXPECT_NEAR(area, -25 * pi, 0.05);
  }
  // A closed solid has no free edges, and the answer is then null, not a body without wires.
  EXPECT_EQ(QORGetBoundingWires(&factory, QORTopData(), Shapes::Box(&factory, 1, 1, 1)), nullptr);
}

TEST(Queries, ThreeFacesOnOneEdge) {
  QORGeoFactory factory;
  QORBody* shell = Shapes::ThreeFacesOnOneEdge(&factory);
  QORListPtrQOREdge border, inner;
  Utilities::GetBorders(shell->GetFaces(), border, &inner);
  // Three faces of four edges make 12 uses; the common edge takes three of them and nine edges are
  // left with one face each.
  EXPECT_EQ(border.Size(), 9);
  ASSERT_EQ(inner.Size(), 1);
  QORFace* some[2];
  EXPECT_EQ(QORTopTools::GetBnddFacesOnShell(inner[1], nullptr, shell, some, 2), 3);  // more than there is room for
  EXPECT_EQ(Utilities::GetAdjacentFace(inner[1], some[0], shell), nullptr);           // there is no one face across
  QORListPtrQORFace across;
  Utilities::GetConnectedFaces(shell, some[0], across);
  EXPECT_EQ(across.Size(), 2);
  EXPECT_EQ(Utilities::GetEdgeContinuity(nullptr, shell, inner), 0);

  // Two of the faces only: their common edge is still inside, one alone has it for a border.
  QORListPtrQORFace two(some, 2), one(some, 1);
  one.Append(some[0]);  // given twice
  border.RemoveAll();
  Utilities::GetBorders(two, border);
  // Two faces of four edges, less the common edge that each of them counts: 8 - 2.
  EXPECT_EQ(border.Size(), 6);
  border.RemoveAll();
  // A face that is listed twice must count once. Otherwise each of its edges would seem to lie
  // between two faces and none would be border.
  Utilities::GetBorders(one, border);
  EXPECT_EQ(border.Size(), 4);

  // Each face has three free edges in a row; wires end where more than two of these meet.
  QORBody* wires = QORGetBoundingWires(&factory, QORTopData(), shell);
  ASSERT_EQ(wires->GetNbDomains(), 3);
  for (int i = 1; i <= 3; i++) EXPECT_EQ(wires->GetDomain(i)->GetNbCells(), 3);
}

// Over the edges of the wall between two boxes each of their shells goes on its own way.
TEST(Queries, ASharedWallHasANeighbourOnEachSide) {
  QORGeoFactory factory;
  QORBody* twins = Shapes::TwinBoxes(&factory);
  // The upper edge of the wall bounds three faces: the wall itself and the top of either box.
  QOREdge* edge = Shapes::EdgeAt(twins, {10, 5, 10});
  QORFace *wall = Shapes::FaceAt(twins, {10, 5, 5}), *left = Shapes::FaceAt(twins, {5, 5, 10}),
          *right = Shapes::FaceAt(twins, {15, 5, 10});
  EXPECT_EQ(Utilities::GetOtherFace(edge, wall, twins), nullptr);  // there are two
  QORListPtrQORCell volumes;
  twins->GetCells(3, volumes);
  ASSERT_EQ(volumes.Size(), 2);
  for (QORCell* volume : volumes) {
    QORShell* shell = volume->GetDomain(1)->CastToShell();
    // The order of the two volumes is left open, so the shell is asked which of the tops it holds.
    QORFace* top = shell->Locate(left) ? left : right;
    // Within one shell only two faces meet at the edge, so the question has one answer, and it
    // holds in both directions.
    EXPECT_EQ(Utilities::GetOtherFace(edge, wall, twins, shell), top);
    EXPECT_EQ(Utilities::GetOtherFace(edge, top, twins, shell), wall);
  }
}

TEST(Queries, TheBorderGoesOnFromEdgeToEdge) {
  QORGeoFactory factory;
  QORBody *sheet = Shapes::Rectangle(&factory, 10, 20), *box = Shapes::Box(&factory, 10, 20, 5);
  QOREdge* first = Shapes::EdgeAt(sheet, {5, 0, 0});
  EXPECT_EQ(first->GetNextBorderEdge(Shapes::VertexAt(sheet, {10, 0, 0}), sheet), Shapes::EdgeAt(sheet, {10, 10, 0}));
  QOREdge* closed = Shapes::EdgeAt(box, {5, 0, 0});
  // In a closed box two faces meet at each edge, so there is no border to go on along.
  EXPECT_EQ(closed->GetNextBorderEdge(Shapes::VertexAt(box, {10, 0, 0}), box), nullptr);
}

TEST(Queries, GroupsInTables) {
  // The rim of the top with an edge of the foot; then all faces, parted along the rim.
  QORGeoFactory factory;
  QORBody* box = Shapes::Box(&factory, 10, 10, 10);
  QORListPtrQOREdge rim;
  Utilities::GetEdgesFromFaces(Shapes::FaceAt(box, {5, 5, 10}), rim);
  QORListPtrQORCell below;
  Utilities::GetBoundingCells(box->GetFaces(), below);
  // Six faces of four edges name 24, but each edge is shared by two faces and listed once.
  EXPECT_EQ(below.Size(), 12);
  // A copy, because the rim alone is needed again below to part the faces.
  QORListPtrQOREdge some = rim;
  some.Append(Shapes::EdgeAt(box, {5, 0, 0}));
  // The caller owns both the tables and the array that holds them: the tables go with delete, the
  // array with std::free.
  const auto sizesOf = [](auto** ioGroups, int iCount) {
    std::vector<int> sizes;
    for (int i = 0; i < iCount; i++) sizes.push_back(ioGroups[i]->Size()), delete ioGroups[i];
    std::free(ioGroups);
    std::sort(sizes.begin(), sizes.end());
    return sizes;
  };
  QOREdgeHashTable** edges = nullptr;
  QORFaceHashTable** faces = nullptr;
  int count = 0;
  // The edge of the foot shares no vertex with the rim, so it makes a group of its own.
  QORGMTopoUtilities::GetGroupsOfConnectedEdges(box, some, edges, count);
  EXPECT_EQ(sizesOf(edges, count), (std::vector{1, 4}));
  QOREdgeHashTable separators;
  for (QOREdge* edge : rim) separators.Insert(edge);
  // All four edges of the top are barred, which leaves it alone; the other five faces still meet
  // along the upright edges and those of the foot.
  QORGMTopoUtilities::GetGroupsOfConnectedFaces(box->GetFaces(), faces, count, &separators);
  EXPECT_EQ(sizesOf(faces, count), (std::vector{1, 5}));
}

TEST(Queries, GroupsOfARoundedBox) {
  QORGeoFactory factory;
  QORBody* box = RoundedBox(&factory);
  const QORListPtrQORFace faces = box->GetFaces();
  // The six faces of the box and four fillets.
  ASSERT_EQ(faces.Size(), 10);
  // The eight faces round the sides go on smoothly; top and bottom stand alone.
  QORListPtrListPOfQORFace skins;
  Utilities::GetSmoothSkinsWithAnglePropagation(faces, 0.01, skins);
  EXPECT_EQ(SizesOf(skins), (std::vector{1, 1, 8}));

  QORFace* front = Shapes::FaceAt(box, {10, 0, 5});
  // The middle of a fillet of radius 2 about (2, 2): 2 - 2 / sqrt(2) = 0.586. On the far side it
  // is 20 - 0.586 = 19.414.
  QORFace* corner = Shapes::FaceAt(box, {0.586, 0.586, 5});
  QORListPtrQORFace reached, barrier;
  Utilities::GetSmoothAdjacentFaces(nullptr, front, box, reached, 0.01);
  // Eight faces form the ring, and the one that the search starts from is not among those reached.
  EXPECT_EQ(reached.Size(), 7);
  reached.RemoveAll();
  barrier.Append(corner);  // one barrier in a ring: the others are reached the other way round
  Utilities::GetSmoothAdjacentFaces(nullptr, front, box, reached, 0.01, &barrier);
  EXPECT_EQ(reached.Size(), 6);

  // Edges as barriers on both sides of the front face.
  QORListPtrQOREdge beside;
  Utilities::GetCommonEdges(front, corner, beside);
  ASSERT_EQ(beside.Size(), 1);
  // Adds to the list, which then holds both smooth edges of the front face. With one alone the
  // search below would get round the ring the other way.
  Utilities::GetCommonEdges(front, Shapes::FaceAt(box, {19.414, 0.586, 5}), beside);
  QORListPtrQORFace alone;
  Utilities::PropagateFacesAmongFaces(nullptr, nullptr, box, front, faces, alone, &beside, 1);
  // This search counts the face it starts from, and that is all it finds.
  EXPECT_EQ(alone.Size(), 1);
  // The answer is 2 if all the edges are smooth, 1 if all are sharp, and 0 if they differ or, as
  // with three faces on one edge, nothing can be said.
  EXPECT_EQ(Utilities::GetEdgeContinuity(nullptr, box, beside), 2);

  // The rim of the top: eight edges in one smooth ring.
  QORFace* top = Shapes::FaceAt(box, {10, 5, 10});
  QOREdge* start = Shapes::EdgeAt(box, {10, 0, 10});
  QORListPtrQOREdge rim, ring, ends;
  Utilities::GetEdgesFromFaces(top, rim);
  // Four straight sides and four arcs, and the starting edge is counted with them.
  Utilities::PropagateEdge(start, box, ring);
  EXPECT_TRUE(Utilities::AreSameLists(rim, ring));
  EXPECT_EQ(Utilities::GetEdgeContinuity(nullptr, box, rim), 1);
  rim.Append(beside);
  EXPECT_EQ(Utilities::GetEdgeContinuity(nullptr, box, rim), 0);  // sharp and smooth ones
  QORListPtrQORVertex stops;
  stops.Append(start->GetStartVertex());
  QORListPtrQOREdge grown;
  stops.Append(start->GetEndVertex());
  // Both ends of the starting edge are stops, so the walk cannot leave it.
  Utilities::PropagateEdgesAmongEdges(nullptr, nullptr, box, start, ring, grown, 1, &stops, 0, nullptr);
  EXPECT_EQ(grown.Size(), 1);
  grown.RemoveAll();
  // With the two flags the other way round the same stops no longer hold the walk, and it goes
  // round the whole ring.
  Utilities::PropagateEdgesAmongEdges(nullptr, nullptr, box, start, ring, grown, 0, &stops, 1, nullptr);
  EXPECT_EQ(grown.Size(), 8);
}

TEST(Queries, ChainsAndTheirEnds) {
  QORGeoFactory factory;
  QORBody* box = Shapes::Box(&factory, 10, 10, 10);
  auto at = [&](double x, double y, double z) { return Shapes::EdgeAt(box, {x, y, z}); };
  QORListPtrQOREdge chain, twoChains, ring;
  chain.Append(at(5, 0, 0));
  chain.Append(at(10, 5, 0));
  twoChains = chain;
  // An upright edge at x = 0, y = 10, which shares no vertex with the chain through (0, 0, 0),
  // (10, 0, 0) and (10, 10, 0): two pieces with two ends each. The closed ring has no ends.
  twoChains.Append(at(0, 10, 5));
  Utilities::GetEdgesFromFaces(Shapes::FaceAt(box, {5, 5, 0}), ring);
  for (auto& [edges, ends, groups] :
       {std::tuple(&chain, 2, 1), std::tuple(&twoChains, 4, 2), std::tuple(&ring, 0, 1)}) {
    QORListPtrQORVertex vertices;
    Utilities::GetExtremities(*edges, vertices);
    EXPECT_EQ(vertices.Size(), ends);
    QORListPtrListPOfQOREdge connected, smooth;
    Utilities::GetGroupsOfConnexEdges(box, *edges, connected);
    EXPECT_EQ(int(SizesOf(connected).size()), groups);
    Utilities::GetGroupsOfSmoothConnexEdges(nullptr, box, *edges, smooth);
    // Without a smooth joint each edge is a group of its own.
    EXPECT_EQ(int(SizesOf(smooth).size()), edges->Size());  // every corner is sharp
  }
  QORVertexHashTable shared, ofAll;
  // A vertex counts here if at least two of the edges share it. With the flag set, as below, all
  // the edges must: none for a ring of four, one for a chain of two.
  QORGMTopoUtilities::GetCommonVertices(ring, shared);
  EXPECT_EQ(shared.Size(), 4);
  QORGMTopoUtilities::GetCommonVertices(ring, ofAll, 1);
  EXPECT_EQ(ofAll.Size(), 0);
  // The call before found nothing, so the table is still empty and can be used again.
  QORGMTopoUtilities::GetCommonVertices(chain, ofAll, 1);
  EXPECT_EQ(ofAll.Size(), 1);
  EXPECT_TRUE(Utilities::AreConnected(chain, at(10, 10, 5)));
  EXPECT_FALSE(Utilities::AreConnected(at(5, 0, 0), at(5, 10, 10)));

  // The first edge runs to the common vertex, the second one away from it.
  QORRawCollint right;
  // Which way the edges of a box run is not fixed, so the signs are taken from their vertices.
  right.Append(chain[1]->GetEndVertex() == ofAll[1] ? 1 : -1);
  right.Append(chain[2]->GetStartVertex() == ofAll[1] ? 1 : -1);
  std::unique_ptr<WireUtilities> wire(WireUtilities::CreateWireUtilities(chain, right, 1, &factory, nullptr));
  ASSERT_TRUE(wire);
  EXPECT_NEAR(wire->GetLength(), 20, 1e-9);
  // Turned round, the first edge leads away from the common vertex and the two no longer follow
  // each other: no wire is made.
  right[1] = -right[1];
  EXPECT_EQ(WireUtilities::CreateWireUtilities(chain, right, 1, &factory, nullptr), nullptr);
}

// Of the 30 edges one is concave: the line in the corner of the bracket. The rims of the holes are convex.
TEST(Queries, AnglesOfABracketWhateverTheOrderOfFaces) {
  QORGeoFactory factory;
  QORBody* bracket = Shapes::LBracket(&factory);
  int concave = 0;
  for (QOREdge* edge : bracket->GetEdges()) {
    QORListPtrQORFace faces;
    QORRawCollint sides;
    ASSERT_EQ(QORTopTools::GetBorderedFaces(bracket, edge, faces, &sides), 2);
    QORTopSharpness one, other;
    // Asked with the faces in both orders, as neither kind nor convexity may depend on it.
    TopologicalBasic::GetGlobalSharpness(nullptr, edge, faces[1], faces[2], one);
    TopologicalBasic::GetGlobalSharpness(nullptr, edge, faces[2], faces[1], other);
    EXPECT_EQ(one.kind, other.kind);
    EXPECT_EQ(one.convexity, other.convexity);
    double local = 0;
    QORTopTools::LocalAngleComputation(edge, faces[1], faces[2], 0.3, local);
    short orientation = 0;
    QORTopTools::GetShell(bracket, faces[1], &orientation);
    // The sign takes both factors: how the face lies in its shell, and on which side of the edge
    // the face lies.
    const double mean = QORTopTools::AverageAngleComputation(edge, faces[1], faces[2], orientation * sides[1]);
    // The halves of a hole go on smoothly into each other, so their angle is pi and they are
    // neither convex nor concave.
    if (one.kind == 2) {  // the two halves of a hole
      EXPECT_EQ(mean, pi);
      continue;
    }
    concave += one.convexity < 0;
    // The mean angle carries the convexity as its sign, pi / 2 or -pi / 2. The local one is
    // measured through the matter and stays positive: a quarter turn at a convex edge, three
    // quarters at the concave one.
    EXPECT_NEAR(mean, one.convexity * pi / 2, 1e-9);
    EXPECT_NEAR(local, one.convexity > 0 ? pi / 2 : 3 * pi / 2, 1e-9);
    // Without the orientation the sign is left open, so only the size is compared.
    EXPECT_NEAR(std::abs(QORTopTools::AverageAngleComputation(edge, faces[2], faces[1])), pi / 2, 1e-9);
  }
  EXPECT_EQ(concave, 1);
}

// Each fillet has two smooth edges; its arcs and the edges of the ends are sharp.
TEST(Queries, EdgesAreSharpOrSmoothWhereTheirFacesMeet) {
  QORGeoFactory factory;
  QORBody* box = RoundedBox(&factory);
  QORFace *top = Shapes::FaceAt(box, {10, 5, 10}), *bottom = Shapes::FaceAt(box, {10, 5, 0});
  int smooth = 0, sharp = 0;
  for (QOREdge* edge : box->GetEdges()) {
    QORListPtrQORFace faces;
    TopologicalBasic::GetBnddFaces(edge, box, faces);
    ASSERT_EQ(faces.Size(), 2);
    smooth += QORIsSmooth(edge, faces[1], faces[2]), sharp += QORIsSharp(edge, faces[1], faces[2]);
    // Top and bottom do not meet at any edge, and then an edge is neither smooth nor sharp between
    // them.
    EXPECT_FALSE(QORIsSmooth(edge, top, bottom) || QORIsSharp(edge, top, bottom));
    // The last argument is the angle from which an edge counts as sharp; the right angles here
    // stay just below it.
    EXPECT_FALSE(QORIsSharp(edge, faces[1], faces[2], 0.51 * pi));
  }
  // The fillets replace four upright edges by eight smooth ones. Top and bottom keep eight sharp
  // edges each, four sides and four arcs.
  EXPECT_EQ(smooth, 8);
  EXPECT_EQ(sharp, 16);
}

TEST(Queries, WhichWayFacesLook) {
  QORGeoFactory factory;
  QORBody* box = Shapes::Box(&factory, 10, 10, 10);
  QORFace* top = Shapes::FaceAt(box, {5, 5, 10});
  QORMathVector inward, normal;
  EXPECT_EQ(QORTopTools::EvalNormalOnShell(top, inward), 0);
  // The normal on a shell points into the matter, so at the top it points down, whichever way the
  // surface itself looks.
  EXPECT_NEAR(inward[2], -1, 1e-12);
  QORSurParam place;
  top->GetInnerParam(place);
  top->EvalNormal(place, normal);
  // The normal of the face itself may point either way, so the expected sign is read from it.
  EXPECT_EQ(GetFaceOriVsOutwardBodyOri(top, box), normal[2] > 0 ? 1 : -1);
  // Compares the direction with the normal into the matter: -1 against it, 0 across it.
  EXPECT_EQ(QORTopTools::GetOrientationAlongDirection(top, {0, 0, 1}), -1);
  EXPECT_EQ(QORTopTools::GetOrientationAlongDirection(top, {1, 0, 0}), 0);

  // Corners of the face of an L: five convex ones and one re-entrant.
  QORBody* plate = Shapes::FlatFace(&factory, {{0, 0, 0}, {4, 0, 0}, {4, 2, 0}, {2, 2, 0}, {2, 4, 0}, {0, 4, 0}});
  QORFace* face = plate->GetFaces()[1];
  QORLoop* loop = face->GetDomain(1)->CastToLoop();
  int convex = 0, reentrant = 0;
  for (int i = 1; i <= 6; i++) {
    QOREdge* edge = loop->GetCell(i)->CastToEdge();
    // The last edge is followed by the first: 6 % 6 + 1 = 1.
    QOREdge* next = loop->GetCell(i % 6 + 1)->CastToEdge();
    QORListPtrQORVertex joint;
    Utilities::GetCommonVertices(edge, next, joint);
    unsigned char found = 0;
    int turn = ComputeVertexConvexityInFace(nullptr, joint[1], edge, next, loop, face, found);
    // The turn at a corner must not depend on which of its edges is named first.
    EXPECT_EQ(turn, ComputeVertexConvexityInFace(nullptr, joint[1], next, edge, loop, face, found));
    convex += turn > 0;
    reentrant += turn < 0;
  }
  EXPECT_EQ(convex, 5);
  EXPECT_EQ(reentrant, 1);
}

TEST(Queries, Sizes) {
  QORGeoFactory factory;
  QORBody* box = Shapes::Box(&factory, 2, 4, 6);
  std::unique_ptr<QORDynMassProperties3D> mass(QORDynCreateMassProperties3D(QORTopData(), box));
  // Four edges of each length: 4 x (2 + 4 + 6) = 48. The area is 2 x (8 + 12 + 24) = 88.
  EXPECT_NEAR(mass->GetLength(), 48, 1e-9);
  EXPECT_NEAR(mass->GetArea(), 88, 1e-9);
  EXPECT_NEAR(mass->GetVolume(), 48, 1e-9);
  QORMathPoint centre;
  mass->GetCenter(centre);
  EXPECT_NEAR(centre.DistanceTo({1, 2, 3}), 0, 1e-9);
  QORMath3x3Matrix inertia;
  mass->GetInertia(inertia);
  // The density is 1, so the mass equals the volume of 48, and the moment about the centre of mass
  // is 4 x 52 = 208.
  EXPECT_NEAR(inertia.GetColumn(0)[0], 48. / 12 * (16 + 36), 1e-6);  // m (b² + c²) / 12
  EXPECT_NEAR(inertia.GetColumn(1)[0], 0, 1e-9);

  // Its border leaves out a corner, two sides of 0.02 long: a straight line closes it.
  mass.reset(QORDynCreateMassProperties3D(QORTopData(), Shapes::SquareWithFatVertex(&factory)));
  EXPECT_NEAR(mass->GetArea(), 100 - 0.02 * 0.02 / 2, 1e-9);

  // z = x² / 2 from x = -10 to 10: one span that rises as 10 : 1 at its ends.
  const double across = 10 * std::sqrt(101) + std::asinh(10);
  // The slope of the curve at x is x itself, so its length is the integral of sqrt(1 + x²) from
  // -10 to 10, about 103.5. The width of 3 gives the area, whichever way the surface is turned.
  for (bool turned : {false, true})
    EXPECT_NEAR(Measures::Area(Shapes::Trough(&factory, 10, 3, turned)), 3 * across, 1e-6);

  QORSurLimits limits;
  QORFace* round = Shapes::FaceAt(Shapes::Cylinder(&factory, 5, 3), {0, 5, 1});
  EXPECT_EQ(QORTopTools::Get2DExactBoundingBox(round, limits), 0);
  double uLow, vLow, uHigh, vHigh;
  limits.GetExtremities(uLow, vLow, uHigh, vHigh);
  EXPECT_NEAR(uHigh - uLow, 5 * pi, 1e-6);  // half a turn, as a length
  EXPECT_NEAR(vHigh - vLow, 3, 1e-6);

  // The first box ends at x = 2, short of the other.
  EXPECT_FALSE(QORGeoFilterUtils::IsIntersectionPossible(nullptr, box, Shapes::Box(&factory, 1, 1, 1, {3, 0, 0})));
  EXPECT_TRUE(QORGeoFilterUtils::IsIntersectionPossible(nullptr, box, Shapes::Box(&factory, 1, 1, 1, {1, 1, 1})));
  // In the hollow of a shell: the boxes overlap, the faces are apart.
  EXPECT_FALSE(QORGeoFilterUtils::IsIntersectionPossible(nullptr, Shapes::OpenBox(&factory),
                                                         Shapes::Box(&factory, 1, 1, 1, {4, 4, 4})));
  EXPECT_FALSE(IsTwistedFace(Shapes::SplineFace(&factory)->GetFaces()[1], 1, nullptr, 0));
  // Corners in this order make two sides run along the diagonals, which cross at (2, 2).
  QORBody* crossed = Shapes::FlatFace(&factory, {{0, 0, 0}, {4, 4, 0}, {4, 0, 0}, {0, 4, 0}});
  EXPECT_TRUE(IsTwistedFace(crossed->GetFaces()[1], 1, nullptr, 0));
}

TEST(Queries, WiresAreSmoothUpToAnAngle) {
  QORGeoFactory factory;
  // Two sides that turn by 1/10.
  QORBody* bent = Shapes::Polyline(&factory, {{0, 0, 0}, {10, 0, 0}, {20, 1, 0}});
  const double turn = std::atan(0.1);
  // The limit lies 1e-6 above the turn of about 0.0997, then as much below it, so the test fixes
  // the angle itself and not just that there is a bend.
  EXPECT_EQ(QORWireAnalysis(bent->GetDomain(1)).IsG1(turn + 1e-6), 1);
  EXPECT_EQ(QORWireAnalysis(bent->GetDomain(1)).IsG1(turn - 1e-6), 0);
  // A closed wire is also judged where its end meets its start, and a circle passes there.
  EXPECT_EQ(QORWireAnalysis(Shapes::Circle(&factory, 3)->GetDomain(1)).IsG1(1e-6), 1);
  QORBody* square = Shapes::Polyline(&factory, {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 0, 0}});
  // A limit of 2 lets the right angle at (1, 0) pass, about 1.57, but not a turn of 3/4 pi, about
  // 2.36.
  EXPECT_EQ(QORWireAnalysis(square->GetDomain(1)).IsG1(2), 0);  // the last joint turns by 3/4 pi
}
