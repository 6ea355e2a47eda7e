// Operators as functions on bodies whose cells have names.
#include "Operators/Utilities.h"

#include <gtest/gtest.h>

#include <cmath>

#include "Geometry/Curves.h"
#include "Maths/PointSets.h"
#include "Operators/FeatureRecognition.h"
#include "Operators/Flattening.h"
#include "Operators/Intersect.h"
#include "Operators/Projection.h"
#include "Operators/Simplify.h"
#include "Persistence/PersistentBody.h"
#include "Persistence/PersistentCellInfra.h"
#include "Persistence/RunContext.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"
#include "Topology/BodyBuilding.h"

namespace {

// Factory, context and names for one test. Members are built in the order they are declared, and
// the context needs the factory as the infra needs the context, so they must not be rearranged.
struct Named {
  QORGeoFactory factory;
  QORkyvPersistentContext context{&factory};
  QORPersistentCellInfra& infra = context.GetPersistentCellInfra();
  QORPersistentBody* Name(QORBody* iBody) { return infra.CreatePersistentBodyWithNoInfo(iBody); }
  // The query works on lists, so the one cell is wrapped in a list. Callers check the size of what
  // comes back, as it tells whether the cell has a name in this body.
  QORListPtrQORPersistentCell NameOf(QORPersistentBody* iBody, QORCell* iCell) {
    QORListPtrQORCell cells;
    cells.Append(iCell);
    QORListPtrQORPersistentCell names;
    infra.GetListOfPersistentCellsInContainer(cells, iBody, names);
    return names;
  }
};

}  // namespace

// The name of the top face is taken before the cut; afterwards the same name must lead to what is
// left of that face in the new body.
TEST(Utilities, NamesGoOnThroughBooleans) {
  Named run;
  QORBody* box = Shapes::Box(&run.factory, 10, 10, 10);
  QORPersistentBody* whole = run.Name(box);
  QORPersistentBody* tool = run.Name(Shapes::Box(&run.factory, 10, 10, 10, {5, 5, 5}));
  QORListPtrQORPersistentCell top = run.NameOf(whole, Shapes::FaceAt(box, {1, 1, 10}));
  ASSERT_EQ(top.Size(), 1);
  QORPersistentBody* cut = QORkyvModifyFaceUtil::CallNewBooleanDiff(whole, tool, &run.context);
  ASSERT_TRUE(cut);
  // The tool covers the corner from 5 to 10 in each direction: 1000 - 5 * 5 * 5 = 875.
  EXPECT_NEAR(Measures::Volume(cut->GetBody()), 875, 1e-6);
  QORListPtrQORCell now;
  run.infra.GetListOfPersistentCellsRepresentation(top, cut, now);
  ASSERT_EQ(now.Size(), 1);
  // Lists count from 1. The top loses a square of 5 x 5 to the tool, so 100 - 25 = 75 is left.
  EXPECT_NEAR(Measures::Area(now[1]), 75, 1e-9);
}

TEST(Utilities, EveryResultHasNames) {
  Named run;
  const auto sheet = [&](const QORMathPoint& corner, const QORMathVector& x, const QORMathVector& y) {
    return run.Name(Shapes::Plate(&run.factory, corner, x, y));
  };
  QORPersistentBody *floor = sheet({0, 0, 0}, {10, 0, 0}, {0, 10, 0}),
                    *wall = sheet({5, 0, -5}, {0, 10, 0}, {0, 0, 10});
  // The first line runs right across the floor and so parts it in two. The second hangs 3 above it
  // and is 6 long, a length it keeps when it is laid straight down.
  QORPersistentBody *across = run.Name(Shapes::Polyline(&run.factory, {{2, 0, 0}, {2, 10, 0}})),
                    *above = run.Name(Shapes::Polyline(&run.factory, {{2, 1, 3}, {2, 7, 3}}));
  QORListPtrQORPersistentBody crossing;
  crossing.Append(floor);
  crossing.Append(wall);
  const QORMathDirection down(0, 0, -1);
  // The operations run while the table is filled, one after the other, and use the same floor
  // again and again; so each must leave its inputs fit for the next.
  struct Case {
    const char* what;
    QORPersistentBody* result;
    int dimension, cells;
    double size;  // of all these cells
  } cases[] = {
      {"where two sheets cross", QORTopLightUtil::CallIntersect(floor, wall, &run.context), 1, 1, 10},
      {"a line laid down", QORTopLightUtil::CallHybProject(above, floor, &down, &run.context, 0), 1, 1, 6},
      {"sheets that part each other", QORkyvModifyFaceUtil::CallCompatible(&run.context, crossing), 2, 4, 200},
      {"a line drawn on a sheet", QORkyvModifyFaceUtil::CallDisconnect(floor, across, &run.context), 2, 2, 100},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.what);
    ASSERT_TRUE(c.result);
    QORListPtrQORCell cells;
    c.result->GetBody()->GetCells(c.dimension, cells);
    EXPECT_EQ(cells.Size(), c.cells);
    EXPECT_NEAR(c.dimension == 1 ? Measures::Length(c.result->GetBody()) : Measures::Area(c.result->GetBody()), c.size,
                1e-6);
    // Names are looked up in the result itself, for each cell of the dimension in question and not
    // just for the first.
    for (QORCell* cell : cells) EXPECT_GE(run.NameOf(c.result, cell).Size(), 1);
  }
}

TEST(Utilities, FacesGoOnlyWhereTheGapCloses) {
  // A bar 10 x 10 x 20 without its upper edge; the chamfer can go, the top cannot.
  Named run;
  QORBody* bar = Shapes::Bar(&run.factory, {{0, 0, 0}, {10, 0, 0}, {10, 0, 9}, {9, 0, 10}, {0, 0, 10}}, {0, 20, 0});
  QORPersistentBody* whole = run.Name(bar);
  QORListPtrQORFace chamfer, top;
  chamfer.Append(Shapes::FaceAt(bar, {9.5, 10, 9.5}));
  top.Append(Shapes::FaceAt(bar, {5, 10, 10}));
  // Without the chamfer the top and the side run on until they meet in a sharp edge, which gives
  // the full 10 * 10 * 20 = 2000.
  QORPersistentBody* sharp = QORkyvModifyFaceUtil::CallRemoveFace(whole, chamfer, &run.context);
  ASSERT_TRUE(sharp);
  EXPECT_NEAR(Measures::Volume(sharp->GetBody()), 2000, 1e-6);
  // The faces round the top stand upright, parallel in pairs, and cannot close the gap however far
  // they are extended. The answer to that is a null pointer.
  QORPersistentBody* open = QORkyvModifyFaceUtil::CallRemoveFace(sharp, top, &run.context);
  EXPECT_EQ(open, nullptr);
}

TEST(Utilities, FacesGoByTheirNames) {
  // Both upper edges of a bar 10 x 10 x 20 are cut off by 1; only one of the faces may go.
  Named run;
  QORBody* bar =
      Shapes::Bar(&run.factory, {{0, 0, 0}, {10, 0, 0}, {10, 0, 9}, {9, 0, 10}, {1, 0, 10}, {0, 0, 9}}, {0, 20, 0});
  QORPersistentBody* whole = run.Name(bar);
  QORListPtrQORFace faces;
  for (const double x : {9.5, 0.5}) faces.Append(Shapes::FaceAt(bar, {x, 10, 9.5}));
  QORListPtrQORPersistentFace names, allowed;
  run.infra.GetListOfPersistentFacesInContainer(faces, whole, names);
  ASSERT_EQ(names.Size(), 2);
  allowed.Append(names[1]);
  // Both faces are asked for, but the list set next allows only the first of them to go.
  QORAutoBaseRemoveFace removal(run.infra.GetThreadContext(), nullptr, whole, names);
  removal.SetAllowedPersistentFacesToRemove(allowed);
  ASSERT_EQ(removal.Run(), 0);
  // Each cut takes a triangle of 1 * 1 / 2 = 0.5 off the section of 100. One of the two is filled
  // up again, so 20 * 99.5 = 1990 is left.
  EXPECT_NEAR(Measures::Volume(removal.GetResultBody()->GetBody()), 20 * (100 - 0.5), 1e-6);
  QORListPtrQORPersistentFace left;
  // The face that was asked for but not allowed comes back under the name it had in the input.
  removal.GetRemainingFaces(left);
  ASSERT_EQ(left.Size(), 1);
  EXPECT_EQ(left[1], names[2]);
}

TEST(Utilities, AWayIsWavyWhereItTurnsOver) {
  // Up to (1, 1), down to (3, -1) and up again: over the chord to there the first corner is 4 / sqrt(10) high.
  QORGeoFactory factory;
  QORMathSetOfPointsND zigzag(3), arc(3);
  for (const QORMathPoint& point : {QORMathPoint(0, 0, 0), {1, 1, 0}, {2, 0, 0}, {3, -1, 0}, {4, 0, 0}})
    zigzag.AddPoint(point);
  for (const QORMathPoint& point : {QORMathPoint(0, 0, 0), {1, 1, 0}, {2, 1, 0}, {3, 0, 0}}) arc.AddPoint(point);
  // The chord from (0, 0) to (3, -1) is sqrt(10) long, and (1, 1) lies |3 * 1 + 1 * 1| / sqrt(10),
  // about 1.265, away from it.
  EXPECT_NEAR(QORTopShellUnfoldUtilities::ComputeWaviness(zigzag, &factory), 4 / std::sqrt(10), 1e-12);
  // Both inner corners of the arc turn to the right, so it never turns over and the answer is
  // exactly 0.
  EXPECT_EQ(QORTopShellUnfoldUtilities::ComputeWaviness(arc, &factory), 0);
}

TEST(Utilities, FacesThatCrossAreFoundSideBySide) {
  Named run;
  QORBody *floor = Shapes::Plate(&run.factory, {0, 0, 0}, {10, 0, 0}, {0, 10, 0}),
          *wall = Shapes::Plate(&run.factory, {5, 0, -5}, {0, 10, 0}, {0, 0, 10});
  QORListPtrQORFace both = floor->GetFaces();
  both.Append(wall->GetFaces());
  QORRawCollint sides;
  for (int i = 0; i < 2; i++) sides.Append(1);
  // Both faces go into one shell as they are, not cut where they cross at x = 5, which makes a
  // body that the checks must refuse.
  QORPersistentBody* crossed = run.Name(CreateBodyMonoShellMultiFace(both, sides, &run.factory));
  QORListPtrQORCell clashing;
  EXPECT_FALSE(QORkyvModifyFaceUtil::CheckResultWithAutoCheck(crossed, nullptr, &run.context, clashing));
  ASSERT_EQ(clashing.Size(), 2);
  EXPECT_TRUE(clashing.Locate(both[1]) && clashing.Locate(both[2]));
  // Emptied first, so that the size of 0 expected below speaks for the box alone.
  clashing.RemoveAll();
  QORPersistentBody* box = run.Name(Shapes::Box(&run.factory, 10, 10, 10));
  EXPECT_TRUE(QORkyvModifyFaceUtil::CheckResultWithAutoCheck(box, nullptr, &run.context, clashing));
  EXPECT_EQ(clashing.Size(), 0);
  EXPECT_EQ(QORTopLightUtil::CallBodyChecker_DebugMode(&run.factory, nullptr, box->GetBody()), 0);
  EXPECT_EQ(QORTopLightUtil::CallBodyChecker_DebugMode(&run.factory, nullptr, crossed->GetBody()), 1);

  // Round two faces of the box that meet lie the four others.
  QORListPtrQORFace some, beside;
  // The top and the side at y = 0 share an edge. Each of the other four faces touches at least one
  // of them: the bottom meets the side, the back meets the top, and the remaining two meet both.
  for (const QORMathPoint& place : {QORMathPoint(5, 5, 10), {5, 0, 5}})
    some.Append(Shapes::FaceAt(box->GetBody(), place));
  QORkyvXTrimUtil::FindAdjacentFacesToListOfFaces(&run.context, box->GetBody(), some, beside);
  EXPECT_EQ(beside.Size(), 4);
  // The two faces are neighbours of each other, but those that were given must not be listed.
  EXPECT_FALSE(beside.Locate(some[1]) || beside.Locate(some[2]));
}

TEST(Utilities, AFailureGivesNothing) {
  Named run;
  QORPersistentBody* plate = run.Name(Shapes::Rectangle(&run.factory, 10, 10));
  QORPersistentBody* wire = run.Name(Shapes::Polyline(&run.factory, {{3, 0, 0}, {3, 5, 0}}));  // ends inside
  QORListPtrQORCell none;
  EXPECT_FALSE(QORTopLightUtil::CallHybSplit(plate, wire, &run.context, none, none));
}

TEST(Utilities, PartsOfABody) {
  Named run;
  QORBody* box = Shapes::Box(&run.factory, 10, 10, 10);
  QORPersistentBody* whole = run.Name(box);
  QORListPtrQORFace sides;
  sides.Append(Shapes::FaceAt(box, {5, 5, 0}));
  sides.Append(Shapes::FaceAt(box, {5, 5, 10}));
  QORListPtrQORCell cells;
  cells.Append(sides);
  // Bottom and top do not touch, so the extracted body falls into two domains, and splitting it by
  // domains must give two bodies.
  QORPersistentBody* both = QORTopLightUtil::CallExtractCells(whole, cells, &run.context);
  ASSERT_TRUE(both);
  QORListPtrQORPersistentBody parts;
  EXPECT_EQ(QORkyvXTrimUtil::ExplodePBodyByDomains(&run.context, both, parts), 0);
  EXPECT_EQ(parts.Size(), 2);
  EXPECT_EQ(run.NameOf(parts[1], parts[1]->GetBody()->GetDomain(1)->GetCell(1)).Size(), 1);
  QORPersistentBody* open = QORkyvModifyFaceUtil::CallRemoveFacesInShell(whole, sides, &run.context);
  ASSERT_TRUE(open);
  QORListPtrQOREdge border;
  QORkyvXTrimUtil::GetExternalEdges(open, border);
  // Without bottom and top the four sides stand in a ring, open along 4 edges below and 4 above.
  EXPECT_EQ(border.Size(), 8);
  QORListPtrQORPersistentBody pieces;
  pieces.Append(open);
  pieces.Append(both);
  QORPersistentBody* closed = QORkyvModifyFaceUtil::CallAssembleShell(pieces, &run.context);
  ASSERT_TRUE(closed);
  // The ring and the two lids fit along those 8 edges, so no border may be left once they are
  // assembled.
  EXPECT_TRUE(closed->GetBody()->GetDomain(1)->IsClosed());
}

TEST(Utilities, SamplesAndLayDown) {
  Named run;
  QORBody* plate = Shapes::RectangleWithHole(&run.factory);
  QORFace* face = Shapes::FaceAt(plate, {1, 1, 0});
  QORListValQORMathPoint points;
  QORkyvXTrimUtil::ComputeSamples(face, 5, points);
  EXPECT_GE(points.Size(), 16);  // a grid of 5 x 5 less the hole
  // A point in the hole, the only one that must be missing from the answer.
  points.Append(QORMathPoint(10, 10, 0));
  QORRawCollint on;
  QORkyvXTrimUtil::ComputePositionPtFace(&run.context, face, points, on);
  EXPECT_EQ(on.Size(), points.Size() - 1);
  int diagnostic = 0;
  QORPersistentBody* wire = run.Name(Shapes::Polyline(&run.factory, {{1, 1, 0}, {1, 18, 0}}));
  QORPersistentBody* laid = QORkyvXTrimUtil::ComputeLayDown(&run.context, run.Name(plate), wire, 1e-3, diagnostic);
  ASSERT_TRUE(laid);
  EXPECT_EQ(diagnostic, QORLayDownUnchanged);
  // The wire lies on the plate already, so the diagnostic says unchanged; even so the result is
  // another body than the one passed in.
  EXPECT_NE(laid, wire);
}

TEST(Utilities, AFaceInsideLoopsOfCurves) {
  // A square 20 x 20 with a square hole 4 x 4: 384.
  QORGeoFactory factory;
  // The builder reads curves, limits and directions side by side as plain arrays, so the three
  // must keep the same order and length. The numbers in perLoop tell where one loop ends and the
  // next begins.
  std::vector<QORCurve*> curves;
  std::vector<QORCrvLimits> limits;
  for (auto [low, high] : {std::pair(0., 20.), std::pair(8., 12.)}) {
    QORMathPoint corners[] = {{low, low, 0}, {high, low, 0}, {high, high, 0}, {low, high, 0}};
    for (int i = 0; i < 4; i++) {
      curves.push_back(factory.CreateLine(corners[i], corners[(i + 1) % 4]));
      limits.emplace_back();
      curves.back()->GetLimits(limits.back());
    }
  }
  // Both squares are drawn in the same sense and all curves go in with 1, so only order and
  // position mark the inner square as the hole.
  std::vector<short> directions(8, 1);
  QORRawCollint perLoop;
  perLoop.Append(4);
  perLoop.Append(4);
  QORPlane* plane = factory.CreatePlane(QORMathPoint(), QORMathI, QORMathJ);
  QORVUXJournalList journal;
  QORBody* body = nullptr;
  ASSERT_EQ(
      QORSurfacicTopoTools::CreateMonoFaceBodyByTopSkin(&factory, QORTopData(nullptr, &journal), plane, curves.data(),
                                                        limits.data(), directions.data(), perLoop, body),
      0);
  EXPECT_NEAR(Measures::Area(body), 384, 1e-9);
  QORListPtrQORGeometry origins;
  // The edge at (10, 8) comes from the line from (8, 8) to (12, 8), the first of the second loop.
  // It has index 4, as the vector counts from 0.
  journal.FindFirsts(Shapes::EdgeAt(body, {10, 8, 0}), origins);
  EXPECT_TRUE(origins.Locate(curves[4]));
}

TEST(Utilities, MergedVertices) {
  QORGeoFactory factory;
  QORBody* body = factory.CreateBody();
  QORVertex* vertices[4];
  // Gives x = 0, 5, 5 and 10. The two in the middle share a place but are different vertices, so
  // the edges built on them do not hang together yet.
  for (int i = 0; i < 4; i++)
    vertices[i] = body->CreateVertex(factory.CreatePoint(i < 2 ? i * 5. : 5. * (i - 1), 0, 0));
  QORDomain* wire = body->CreateDomain(1);
  for (int i : {0, 2}) {
    QORMathPoint from, to;
    vertices[i]->GetMathPoint(from);
    vertices[i + 1]->GetMathPoint(to);
    QORCurve* line = factory.CreateLine(from, to);
    QORCrvLimits limits;
    line->GetLimits(limits);
    QOREdgeCurve* curve = factory.CreateEdgeCurve(line, limits.GetLow(), limits.GetHigh());
    wire->AddCell(CreateEdge(body, curve, 1, nullptr, vertices[i], nullptr, vertices[i + 1]));
  }
  QORTopologicalOperator tools(&factory, QORTopData());
  // The first vertex stays and takes the place of the second, also in the edge that started there.
  // This comes before the wire is completed, so that it is completed as one connected way from 0
  // to 10.
  EXPECT_EQ(tools.MergeVertices(vertices[1], vertices[2]), vertices[1]);
  EXPECT_EQ(wire->GetCell(2)->CastToEdge()->GetStartVertex(), vertices[1]);
  EXPECT_EQ(wire->Complete(), 0);
  body->AddDomain(wire);
  body->Complete();
  EXPECT_NEAR(Measures::Length(body), 10, 1e-9);
}

TEST(Utilities, BodiesAsTriangles) {
  QORGeoFactory factory;
  QORIPolyFactory* meshes = QORPolyFactoryRetriever::GetPolyFactory();
  const QORTessSettings settings(0.1, 0, M_PI / 4, 0, 2, 3, "test");
  QORIPolyMesh* mesh = nullptr;
  // Six flat faces of two triangles each make 12.
  EXPECT_EQ(QORSurfacicTopoTools::TesselateBody(Shapes::Box(&factory, 1, 2, 3), meshes, nullptr, settings, mesh), 0);
  ASSERT_NE(mesh, nullptr);
  EXPECT_EQ(mesh->GetNbTriangles(), 12);
  meshes->RemoveMesh(mesh);
  // A body without cells gives the code 4, and the mesh pointer must be null afterwards, though it
  // was used for the box before.
  EXPECT_EQ(QORSurfacicTopoTools::TesselateBody(factory.CreateBody(), meshes, nullptr, settings, mesh), 4);
  EXPECT_EQ(mesh, nullptr);
  meshes->Release();
}

TEST(Utilities, EdgesBetweenFacesThatDoNotMeet) {
  // A bar 10 x 10 whose upper edge at x = 10 is cut off by a narrow strip.
  QORGeoFactory factory;
  QORBody* bar = Shapes::Bar(&factory, {{0, 0, 0}, {10, 0, 0}, {10, 0, 9}, {9, 0, 10}, {0, 0, 10}}, {0, 20, 0});
  const QORAutoFilletMacroEdgeUtilities utilities(nullptr, &factory, bar);
  QORFace *top = Shapes::FaceAt(bar, {4, 10, 10}), *side = Shapes::FaceAt(bar, {10, 10, 4}),
          *left = Shapes::FaceAt(bar, {0, 10, 5});
  const QORSurParam any;
  // The strip lies between top and side, so they have no edge in common and the place decides: (9,
  // 10, 10.1) is 0.1 from the upper edge of the strip, (10.1, 10, 9) is 0.1 from the lower one.
  EXPECT_EQ(utilities.FindEdge(top, any, side, any, {9, 10, 10.1}, 1), Shapes::EdgeAt(bar, {9, 10, 10}));
  EXPECT_EQ(utilities.FindEdge(top, any, side, any, {10.1, 10, 9}, 1), Shapes::EdgeAt(bar, {10, 10, 9}));
  // Top and left do share an edge, and it is found although the place given is 9 away from it.
  EXPECT_EQ(utilities.FindEdge(top, any, left, any, {9, 10, 10}, 1), Shapes::EdgeAt(bar, {0, 10, 10}));
  // The place lies right on an edge here, yet with -1 as the last argument nothing is found.
  EXPECT_EQ(utilities.FindEdge(top, any, side, any, {9, 10, 10}, -1), nullptr);
}
