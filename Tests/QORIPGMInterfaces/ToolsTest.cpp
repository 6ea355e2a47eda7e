// The tools between folded and flat sheets, as a program reaches them that knows their builder only: each call on small
// shapes, with the number that it must give. Arguments of one type have different values, so that none can be swapped.
#include <gtest/gtest.h>

#include <cmath>
#include <memory>

#include "Calls.h"
#include "Geometry/Points.h"
#include "Geometry/Surfaces.h"
#include "Maths/Boxes.h"
#include "Maths/PointSets.h"
#include "Operators/Primitives.h"
#include "QORIPGMBuilders.h"
#include "Support/Measures.h"
#include "Support/OneRun.h"
#include "Support/Shapes.h"
#include "Topology/Queries.h"

namespace {

// Calls the tools of one builder on small shapes and compares a single number per call with the
// expected one. The fixture finds the builder and makes a plate, some lines and a circle; its
// fields from made onwards take the outputs of the calls. Each test hands ExpectAll a table of
// names, numbers and lambdas, where a lambda calls a tool and boils its output down to the number.
// The cases of a test share one fixture, so a field keeps what an earlier case left in it until it
// is set again. Places are told as x + 1000 y + 1000000 z: (30, 40, 7) gives 7040030.
struct Tools : testing::Test, OneRun {
  QORVar<QORIPGMHalvexBasicItfBldr> tools = QORFindBuilder<QORIPGMHalvexBasicItfBldr>();
  // Must stay ahead of the shapes below: members are initialised in the order of their
  // declaration, and the shapes are built with f.
  QORGeoFactory* const f = &factory;
  const QORTopData d;  // without a journal
  // A plate 100 x 80 with a line along its middle, and a post that crosses the line.
  QORBody* const plate = Shapes::Sheet(f, {0, 0, 0}, {100, 0, 0}, {0, 80, 0});
  QORBody* const line = Shapes::Polyline(f, {{0, 40, 0}, {100, 40, 0}});
  QORBody* const post = Shapes::Polyline(f, {{30, 35, 0}, {30, 45, 0}});
  QORBody* const circle = Shapes::Circle(f, 4);
  // Domains and cells count from 1, unlike the points of a set, which count from 0. The edge runs
  // the whole length of the line, from x = 0 to x = 100.
  QORCell* const edge = line->GetDomain(1)->GetCell(1);
  QORBody* made = nullptr;
  QORMathPoint place;
  QORMathVector way;
  QORMathDirection normal;
  double number = 0;
  unsigned char flag = 0;

  // With y and z left at their defaults the point lies on the line, so Point(30) is the place 30
  // along it.
  QORBody* Point(double iX, double iY = 40, double iZ = 0) { return QORCreateVertex(f, d, {iX, iY, iZ}); }
  static QORMathSetOfPointsND Points(std::initializer_list<QORMathPoint> iPoints) {
    QORMathSetOfPointsND points(3);
    for (const QORMathPoint& point : iPoints) points.AddPoint(point);
    return points;
  }
};

// The plane stands across the line at x = 30, so it meets the line at (30, 40, 0) and the plate
// along its full width of 80. Most lambdas join the call and the measure by a comma: the call ends
// first, its status is dropped, and a failure shows only through the number. CalcWireLength starts
// from 7 in both forms, which tells the one that sets the length (100) from the one that adds to
// it (107).
TEST_F(Tools, OfPointsAndWires) {
  QORBody* plane = nullptr;
  ASSERT_GE(tools->GeomTools_CreatePlaneNrmlToCrvPnt(f, line, Point(30), plane, d), 0);
  QOREdge* on = nullptr;
  QORCurve* curve = nullptr;
  QORCrvParam parameter;
  QORRawCollint twists;
  ExpectAll({
      {"IntersectPlaneWire", 40030,
       [&] { return tools->GeomTools_IntersectPlaneWire(f, plane, line, made, d), Place(made); }},
      {"IntersectPlaneShell", 80,
       [&] {
         return tools->GeomTools_IntersectPlaneShell(f, plane, plate, made, d, nullptr, 1), Measures::Length(made);
       }},
      {"IntersectPlaneShell, curved", 20,
       [&] {
         // A quarter of a cylinder of radius 35 and height 20. The plane x = 30 cuts it once, at y
         // = sqrt(35 * 35 - 30 * 30), about 18, in an upright line as long as the height. A full
         // turn would be cut twice and give 40.
         QORBody* const round = Shapes::TurnedSheet(f, {{35, 0, 0}, {35, 0, 20}}, {0, 0, 1}, QORPI / 2);
         return tools->GeomTools_IntersectPlaneShell(f, plane, round, made, d, nullptr, 1), Measures::Length(made);
       }},
      {"NoProjectionButDistanceMin", 40030,
       [&] { return tools->GeomTools_NoProjectionButDistanceMin(f, Point(30, 55), line, made, d), Place(made); }},
      {"LengthPtPtAlongWire", 50,
       [&] { return tools->GeomTools_LengthPtPtAlongWire(Point(30), Point(80), line, number), number; }},
      {"LengthWirePtAlongWire", -50,
       [&] { return tools->GeomTools_LengthWirePtAlongWire(f, line, Point(80), post, way, number, d), number; }},
      {"CreatePointOnWire", 40050,
       [&] { return tools->GeomTools_CreatePointOnWire(f, line, Point(30), made, 20, d), Place(made); }},
      {"CreatePointOnWireWithVector", 45030,
       [&] {
         // The line serves both as the cutter and as the wire here, so the point moves 5 along y
         // from (30, 40) to (30, 45).
         way = {0, 1, 0};
         tools->GeomTools_CreatePointOnWireWithVector(f, plate, line, line, Point(30), &way, 5, made, d);
         return Place(made);
       }},
      {"CreatePointOnWireWithVector, from a cutter", 55030,
       [&] {
         // The cutter lies at y = 60 and the way points back to the line, so 5 are counted from
         // the cutter: y = 55. Counted from the line it would be y = 35.
         QORBody* const cutter = Shapes::Polyline(f, {{0, 60, 0}, {100, 60, 0}});
         // Slightly slanting on purpose of the number: x is still expected to be 30, so the part
         // of the way along the line must not shift the point.
         way = {0.1, -1, 0};
         tools->GeomTools_CreatePointOnWireWithVector(f, plate, cutter, line, Point(30), &way, 5, made, d);
         return Place(made);
       }},
      {"CreatePointBodyFromVertex", 40100,
       [&] { return Place(tools->GeomTools_CreatePointBodyFromVertex(f, edge->CastToEdge()->GetEndVertex())); }},
      {"GetMathPoint", 7040030, [&] { return tools->GeomTools_GetMathPoint(Point(30, 40, 7), place), Place(place); }},
      {"GetVertex", 1,
       [&] {
         // Kept in a variable because the same body is asked afterwards whether the vertex is one
         // of its own.
         QORBody* const point = Point(3);
         QORVertex* vertex = nullptr;
         return tools->GeomTools_GetVertex(point, vertex), point->Contains(vertex);
       }},
      {"GetWire", 1,
       [&] {
         QORWire* wire = nullptr;
         return tools->GeomTools_GetWire(line, wire), wire == line->GetDomain(1);
       }},
      {"ExtractPointFromEdge", 40100,
       [&] {
         QORMathSetOfPointsND points(3), parameters(1);
         tools->GeomTools_ExtractPointFromEdge(edge->CastToEdge(), points, parameters, d, 0);
         // The last point of the set is the end of the edge, x = 100. Its index is the count less
         // one, as sets count from 0.
         points.GetPoint(points.GetNumberOfPoints() - 1, place);
         return Place(place);
       }},
      {"EvalPointLyingOnWire", 40030,
       [&] {
         tools->GeomTools_EvalPointLyingOnWire(Point(30), line, on, curve, parameter);
         return curve->EvalPoint(parameter, place), Place(place);
       }},
      {"EvalPointLyingOnWire, known", 40060,
       [&] {
         // This overload takes the point together with its wire. It lies at 60 rather than 30, so
         // the parameter left by the case before cannot pass.
         QORUnFoldedVertex known(f);
         known._Object = Point(60), known._Wire = line->GetDomain(1)->CastToWire();
         tools->GeomTools_EvalPointLyingOnWire(&known, line, on, curve, parameter);
         return curve->EvalPoint(parameter, place), Place(place);
       }},
      {"LissageNew", 10,
       [&] {
         QORMathSetOfPointsNDTwoTangents points(3);
         // Six points, 2 apart, from x = 0 to x = 10: the curve through them has length 10.
         for (int i = 0; i <= 5; i++) points.AddPoint(QORMathPoint(2 * i, 0, 0));
         return tools->GeomTools_LissageNew(f, d, points, made, twists, 0), Measures::Length(made);
       }},
      {"LissageNew, not offered", E_FAIL,
       [&] {
         // The status itself is the number here, since there is no shape to measure.
         return double(tools->GeomTools_LissageNew(Points({{0, 0, 0}, {1, 0, 0}}), made));
       }},
      {"AppendPoints, not offered", S_OK,
       [&] {
         return double(tools->GeomTools_AppendPoints(f, made, Points({{0, 0, 0}}), "points"));
       }},
      {"IsSetOfPointTwisted", 1,
       [&] {
         // LissageNew was given the same list, so it is emptied first; otherwise twists[1] could
         // be an entry of that call.
         twists.RemoveAll();
         // The first step goes back by 0.05 while the following ones go forward by 1, so the set
         // turns round at its start.
         tools->GeomTools_IsSetOfPointTwisted(f, Points({{0.05, 0, 0}, {0, 0, 0}, {1, 0, 0}, {2, 0, 0}}), twists);
         return twists[1];
       }},
      {"Bracket", 0,
       [&] {
         // The expected index is 0, so the start value has to be another one, or an index that was
         // never written would pass.
         int at = -1;
         // Coordinate 1 is y, which falls from 9 to 5 to 2. The value 6 lies between the first two
         // points, hence index 0.
         return tools->GeomTools_Bracket(Points({{0, 9, 0}, {0, 5, 0}, {0, 2, 0}}), 1, 6, at, 1e-3), at;
       }},
      {"DistanceTo of boxes", 5,
       [&] {
         // The gaps are 1 in x and 2 in y, and the boxes overlap in z. The expected 5 is 1 * 1 + 2
         // * 2, so the tool gives the square of the distance, not the distance.
         const QORMathBox one({0, 0, 0}, {2, 2, 2}), other({3, 4, 0}, {5, 6, 2});
         return tools->ToolkitUtilities_DistanceTo(one, other, number), number;
       }},
      {"CalcWireLength", 100, [&] { return tools->ToolkitUtilities_CalcWireLength(f, d, line, number = 7), number; }},
      {"CalcWireLength, added", 107, [&] { return tools->ToolkitUtilities_CalcWireLength(line, number = 7), number; }},
      {"MaxWireCurvature", 0.25, [&] { return tools->ToolkitUtilities_MaxWireCurvature(circle, number, d), number; }},
      {"SimpleCleanCrvC1, not offered", E_FAIL, [&] { return double(tools->ToolkitUtilities_SimpleCleanCrvC1(line)); }},
      {"TangentFromWirePt", 1,
       [&] { return tools->TopoEval_TangentFromWirePt(line, Point(30), way), way[0] / way.Norm(); }},
      {"ProjectPointOnWire", 40030,
       [&] { return tools->TopoEval_ProjectPointOnWire(f, Point(30, 55), line, made, d), Place(made); }},
      {"WireDuplication", 100,
       [&] { return tools->TopoEval_WireDuplication(f, line, made, d), Measures::Length(made) + (made == line); }},
      {"DistanceTo", 50, [&] { return tools->TopoEval_DistanceTo(Point(30), Point(80), way), way[0]; }},
      {"MiddlePointOnWire", 40050, [&] { return tools->TopoTools_MiddlePointOnWire(f, d, line, made), Place(made); }},
      {"GetLineCurve", 1, [&] { return tools->TopoTools_GetLineCurve(line, curve = nullptr) && curve; }},
  });
}

// The same scheme with faces and surfaces. Several lambdas return -1 when a side condition fails,
// such as a wrong face or an unset flag; no case expects -1, so such a failure cannot look like a
// good result.
TEST_F(Tools, OfShells) {
  QORFace* face = nullptr;
  QORSurface* surface = nullptr;
  QORSurParam at;
  QORMathPlane plane;
  // Parallel to the plate, 9 above it, so that a height of 9 tells which of the two sheets a
  // result lies on.
  QORBody* const beside = Shapes::Sheet(f, {0, 0, 9}, {100, 0, 0}, {0, 80, 0});
  // A quarter of a cylinder of radius 10. In its middle, at 45 degrees, the normal has an x part
  // of sqrt(0.5), apart from its sign.
  QORBody* const arc = Shapes::TurnedSheet(f, {{10, 0, 0}, {10, 0, 20}}, {0, 0, 1}, QORPI / 2);
  ExpectAll({
      {"EvalPointLyingOnWireLyingOnShell", 40030,
       [&] {
         tools->GeomTools_EvalPointLyingOnWireLyingOnShell(Point(30), line, plate, face, surface, at);
         // The face is compared by its address, so the tool must give the plate's own face and not
         // an equal one.
         return surface->EvalPoint(at, place), face == plate->GetFaces()[1] ? Place(place) : -1;
       }},
      {"EvalVectorialProductOnNewPoint", 1,
       [&] {
         way = {0, 3, 0};
         // The flag is cleared within the call and must come back set. The line runs along x and
         // the normal of the plate along z, so their product lies along y, on the side of the
         // given way.
         tools->GeomTools_EvalVectorialProductOnNewPoint(line, plate, Point(30), way, flag = 0, d);
         // Divided by its length, since only the direction is tested.
         return flag ? way[1] / way.Norm() : -1;
       }},
      // Outwards halfway along the circle, x = -4; then at y = 4.
      {"ReEvaluateMAPVector", 1,
       [&] {
         // Large enough to hold the whole circle of radius 4 around the origin.
         QORBody* const round = Shapes::Sheet(f, {-20, -20, 0}, {40, 0, 0}, {0, 40, 0});
         way = {-2, 0, 0};
         // The point (0, 9) lies off the circle; the nearest place on it is (0, 4), where outwards
         // is +y. The vector goes in with length 2 and comes back with length 1.
         return tools->GeomTools_ReEvaluateMAPVector(circle, circle, round, Point(0, 9), way), way[1];
       }},
      {"ReEvaluateMAPVector by a law", 1,
       [&] {
         QORBody* const round = Shapes::Sheet(f, {-20, -20, 0}, {40, 0, 0}, {0, 40, 0});
         // The law belongs to the test: the tool gets only the bare pointer, and the law is freed
         // at the end of the case.
         const std::unique_ptr<QORUnFoldedAeroReportLaw> law(
             QORCreateUnFoldedAeroIsotopologicalReportLaw(f, nullptr, circle, circle));
         QORMathVector slanting(-1, 0, 1), flat(-1, 0, 0);
         // The flag goes in as 1 and must come back as 0. The part of the slanting vector within
         // the sheet turns from -x to +y and keeps its length of 1.
         tools->GeomTools_ReEvaluateMAPVector(circle, circle, law.get(), round, round, Point(0, 9), slanting, flat,
                                              flag = 1, d);
         return flag ? -1 : slanting[1];
       }},
      {"GetShellMathNormal", 1,
       [&] { return tools->TopoTools_GetShellMathNormal(plate, normal), std::abs(normal[2]); }},
      {"GetShellMathNormal of a curved shell", std::sqrt(0.5),
       [&] { return tools->TopoTools_GetShellMathNormal(arc, place, normal, 0.5), std::abs(normal[0]); }},
      {"GetShellMathNormalAtVertex", 50030,
       [&] {
         // The point floats 6 above the plate. A result left at that height would add 6000000 to
         // the expected 50030.
         return tools->TopoTools_GetShellMathNormalAtVertex(plate, {30, 50, 6}, normal, place), Place(place);
       }},
      {"FindGeometricSupportFromPoint", 50030,
       [&] {
         place = {30, 50, 0};
         // The face is reset in the call, because the cases above may have left the very face that
         // is expected.
         tools->TopoTools_FindGeometricSupportFromPoint(f, d, place, plate, face = nullptr, at);
         return face == plate->GetFaces()[1] ? Place(place) : -1;
       }},
      {"FindGeometricSurfaceFromTopology", 1,
       [&] {
         tools->TopoTools_FindGeometricSurfaceFromTopology(plate->GetFaces()[1], surface, face = nullptr);
         return face == plate->GetFaces()[1] && surface == face->GetSurface();
       }},
      {"FindLyingOnSupportFromBody", 1,
       [&] {
         // The point lies in the middle of the border y = 80, away from the corners, so exactly
         // one edge carries it.
         QORListPtrQORCell edges;
         tools->TopoTools_FindLyingOnSupportFromBody(Point(50, 80)->GetDomain(1)->GetCell(1), plate, edges);
         return edges.Size();
       }},
      {"FindBorderCellsFromBody", 4,
       [&] {
         QORListPtrQORCell edges;
         return tools->TopoTools_FindBorderCellsFromBody(plate, edges), edges.Size();
       }},
      {"GetClosestProjection", 50030,
       [&] { return tools->TopoTools_GetClosestProjection(f, Point(30, 50, 6), plate, made, d, 7), Place(made); }},
      {"ClosestProjectionWithOutAddingCells", 100,
       [&] {
         tools->TopoTools_ClosestProjectionWithOutAddingCells(f, line, beside, made, d, 10, 1);
         // The length alone proves little, as the line is 100 long before it is projected too. The
         // height of 9 shows that the result lies on the other sheet.
         return Measures::Middle(made)[2] == 9 ? Measures::Length(made) : -1;
       }},
      {"LayDownOAU", 100, [&] { return tools->TopoTools_LayDownOAU(f, line, plate, made, d), Measures::Length(made); }},
      {"BuildSurfaceOffsetApproxim", 6,
       [&] {
         tools->TopoTools_BuildSurfaceOffsetApproxim(f, 6, plate, made, d);
         // The sign is dropped because the side of the offset depends on how the plate is
         // oriented.
         return std::abs(Measures::Middle(made)[2]);
       }},
      // Both ends of the line lie on the border: there the plate grows by a tenth of its size, at most by 10.
      {"ShellExtrapolationImpl", (100 + 2 * 10) * 80,
       [&] { return tools->TopoTools_ShellExtrapolationImpl(f, plate, line, made, d), Measures::Area(made); }},
      {"ShellExtrapolation", 1,  // of a plane: all of it
       [&] { return tools->TopoTools_ShellExtrapolation(f, plate, line, made, d), Measures::Area(made) > 1e5; }},
      {"ExtrapolSkin", (100 + 10) * 80,
       [&] {
         QORListPtrQOREdge edges;
         // Only the border at x = 100 is given, so the plate grows on one side: 110 * 80, against
         // 120 * 80 for the line that touches two borders.
         edges.Append(Shapes::EdgeAt(plate, {100, 40, 0}));
         return tools->TopoTools_ExtrapolSkin(f, plate, edges, made, d), Measures::Area(made);
       }},
      {"IsPlane", 9, [&] { return tools->TopoTools_IsPlane(beside, plane) ? plane.GetOrigin()[2] : -1; }},
      {"GetPlaneSurface", 1,
       [&] { return tools->TopoTools_GetPlaneSurface(plate, surface = nullptr, number) && surface; }},
      {"KeepOnlyNoTangentEdge", 2,
       [&] {
         QORListPtrQORCell edges;  // of the angle, the piece along x stays
         // Three edges go in, along y, x and y again; the number is what the list still holds
         // after the call.
         Shapes::Polyline(f, {{0, 0, 0}, {0, 9, 0}, {9, 9, 0}, {9, 20, 0}})->GetCells(1, edges);
         return tools->TopoTools_KeepOnlyNoTangentEdge({1, 0, 0}, edges), edges.Size();
       }},
  });
}

// A skin 10 x 10, its image 100 further along x, and a wire from the border of the skin to its middle.
TEST_F(Tools, OfImagesOnABorder) {
  QORBody* const start = Shapes::Sheet(f, {0, 0, 0}, {10, 0, 0}, {0, 10, 0});
  QORBody* const target = Shapes::Sheet(f, {100, 0, 0}, {10, 0, 0}, {0, 10, 0});
  // Reaches 10 beyond the target on every side, so the target's border lies inside the support.
  QORBody* const support = Shapes::Sheet(f, {90, -10, 0}, {30, 0, 0}, {0, 30, 0});
  // The second wire is 50 long, half the length of the fixture's line, which
  // FindEquivalentPointOnWire needs below.
  QORBody *const wire = Shapes::Polyline(f, {{0, 5, 0}, {5, 5, 0}}), *const half =
                                                                         Shapes::Polyline(f, {{0, 0, 0}, {50, 0, 0}});
  ExpectAll({
      {"FollowTopologicalInformations", 5100,
       [&] {
         // The first point misses the target's border x = 100 by 0.0015. The wire starts on the
         // border of the skin, so its image must start on the border as well: 5 * 1000 + 100.
         QORMathSetOfPointsND image = Points({{100.0015, 5, 0}, {103, 5, 0}, {105, 5, 0}});
         QORListPtrQORMathSetOfPointsND sets;
         // The list holds the address of the set, so the tool's change is read from image itself.
         // Each set has one orientation beside it.
         sets.Append(&image);
         QORRawCollint orientations;
         orientations.Append(1);
         tools->ToolkitUtilities_FollowTopologicalInformations(f, wire, start, target, support, sets, orientations, 1,
                                                               d);
         return image.GetPoint(0, place), Place(place);
       }},
      {"FollowTopologicalInformationsForVertex", 5100,
       [&] {
         // Goes in as the image of the vertex and comes out as the body that the tool leaves
         // there.
         made = Point(100.0015, 5);
         tools->ToolkitUtilities_FollowTopologicalInformationsForVertex(f, Point(0, 5), made, start, target, support,
                                                                        d);
         return Place(made);
       }},
      {"ExtractPointListFromMacroPoint", 3,  // the first one stands for all
       [&] {
         QORListPtrQORPoint points, found;
         // The points differ in x, so the expected 3 shows that the first of them was taken, not
         // the second or their mean.
         for (const double x : {3., 4.}) points.Append(f->CreatePoint(x, 0, 0));
         tools->ToolkitUtilities_ExtractPointListFromMacroPoint(found, f->CreateMacroPoint(points));
         return found.Size() == 1 ? (found[1]->GetCoord(place), place[0]) : -1;
       }},
      {"CreateEdgesOnSupportFromTowPointsAndTangents", 5,
       [&] {
         // Both tangents follow the straight way from (2, 3) to (7, 3), so the curve is that
         // segment, 5 long.
         tools->TopoEval_CreateEdgesOnSupportFromTowPointsAndTangents(f, Point(2, 3), Point(7, 3), {1, 0, 0}, {1, 0, 0},
                                                                      start, made, d);
         return Measures::Length(made);
       }},
      {"CreateEdgesOnSupportFromTowPointsAndTangents, rising at its start", 1,
       [&] {
         tools->TopoEval_CreateEdgesOnSupportFromTowPointsAndTangents(f, Point(2, 3), Point(7, 3), {1, 1, 0},
                                                                      {1, -1, 0}, start, made, d);
         // The ratio of y to x is the slope, which does not depend on the length of the tangent.
         // The given tangent (1, 1) makes it 1.
         return tools->TopoEval_TangentFromWirePt(made, Point(2, 3), way), way[1] / way[0];
       }},
      {"FindEquivalentPointOnWire", 25,
       [&] {
         QORUnFoldedVertex known(f), *found = nullptr;
         // At 50 of 100 the point is halfway along the line, so its equivalent on the wire of
         // length 50 is x = 25, y = 0.
         known._Object = Point(50), known._Wire = line->GetDomain(1)->CastToWire();
         tools->ToolkitUtilities_FindEquivalentPointOnWire(f, line, half, &known, made, found, d);
         // The vertex that the tool hands out is owned by the caller, so it is freed here, after
         // its place has been read.
         const std::unique_ptr<QORUnFoldedVertex> owner(found);
         return found ? Place(found->_Object) : -1;
       }},
  });
}

// The journal says that an edge became another one, with a vertex made on it, and that an edge of the support was
// replaced. Told are type, 100 for each first object on the line and 10000 for each last one.
TEST_F(Tools, OfJournals) {
  QORBody* const image = Shapes::Polyline(f, {{0, 40, 9}, {100, 40, 9}});
  QORBody* const support = Shapes::Rectangle(f, 5, 5);
  const unsigned edges = edge->GetType();
  using Journal = QORVUXJournal;
  // Wraps one call into a case. The journal is built anew whenever the case runs, so what one tool
  // does to it never reaches the next.
  const auto journal = [&](const std::function<void(QORVUXJournalList*)>& iFormat) {
    // Captures by value, since iFormat is a parameter and is gone when the case runs. The shapes
    // are only pointers and stay the same ones.
    return [=, this] {
      const auto one = [](QORGeometry* iObject) { return QORListPtrQORGeometry(&iObject, 1); };
      QORListPtrQORCell made, others;
      // Edges first, then vertices: made[1] is the edge of the image, made[2] and made[3] are its
      // ends. The reports below rely on this order. The list hides the fixture's made.
      for (const int dimension : {1, 0}) image->GetCells(dimension, made);
      support->GetCells(1, others);
      QORVUXJournalList list;
      auto* const info = new QORVUXJournalInfo(7);
      list.Report(Journal::Modification, one(edge), one(made[1]));
      // Only this item carries an info, whose value 7 shows as 7000000. The vertex made[3] is
      // reported nowhere.
      list.Report(Journal::Creation, one(edge), one(made[2]), info);
      list.Report(Journal::Modification, one(others[1]), one(others[2]));
      // Gives up the test's own reference once the list has the info; the value is still read
      // through the item further down.
      info->Release();
      iFormat(&list);
      double told = 0;
      for (QORVUXJournalItem* item : list.GetItems()) {
        // By the expected numbers a modification counts 23 and a creation 21. The three items give
        // 10123, 7010121 and 10023, the last without 100 as its edge is not on the line: 7030267
        // in all.
        told += item->GetType() + 10000 * item->GetLastObjs()->Size();
        for (QORGeometry* first : *item->GetFirstObjs()) told += 100 * line->Contains(dynamic_cast<QORCell*>(first));
        if (item->GetAssociatedInfo()) told += 1e6 * item->GetAssociatedInfo()->GetValue();
      }
      return told;
    };
  };
  ExpectAll({
      {"as it is", 7030267, journal([](auto) {})},
      {"DumpVUXJournal", 7030267, journal([&](auto list) { tools->JournalTools_DumpVUXJournal("title", list); })},
      {"FormatJournal", 2 * 10125,
       journal([&](auto list) { tools->JournalTools_FormatJournal(line, image, list, Journal::Absorption); })},
      // The other vertex has no origin.
      {"FormatJournal of many", 3 * 10023 + 2 * 100, journal([&](auto list) {
         QORListPtrQORBody results;
         results.Append(image), tools->JournalTools_FormatJournal(line, results, list);
       })},
      {"FormatJournalByHomogenization", 10124, journal([&](auto list) {
         tools->JournalTools_FormatJournalByHomogenization(line, image, list, Journal::Subdivision);
       })},
      // Both ends are told besides.
      {"FormatProjectJournal", 7e6 + 4 * 10123,
       journal([&](auto list) { tools->JournalTools_FormatProjectJournal(line, image, support, list); })},
      {"FormatProjectJournalCx2", 3 * 10123,
       journal([&](auto list) { tools->JournalTools_FormatProjectJournalCx2(line, support, image, list); })},
      {"RemoveNoPertinentItems", 7020244,
       journal([&](auto list) { tools->JournalTools_RemoveNoPertinentItems(line, list); })},
      {"RemoveInfoJournalAfterCleanCurve", 30267,
       journal([&](auto list) { tools->JournalTools_RemoveInfoJournalAfterCleanCurve(list, 1); })},
      {"RemoveInfoJournalAfterCleanCurve, of edges", 7030267,
       journal([&](auto list) { tools->JournalTools_RemoveInfoJournalAfterCleanCurve(list, 0); })},
      {"SuppresGeometricTypeFromJournalItem", 7010021,
       journal([&](auto list) { tools->JournalTools_SuppresGeometricTypeFromJournalItem(list, edges); })},
      {"SuppresItemTypeFromJournal", 10123 + 10023,
       journal([&](auto list) { tools->JournalTools_SuppresItemTypeFromJournal(list, Journal::Creation); })},
  });
}

// Joins a straight and a bent wire that meet at both ends by place but do not yet share vertices,
// and counts the vertices of the ring.
TEST_F(Tools, OfWiresThatAreJoined) {
  // The bent wire runs from (100, 40) back to (0, 40), against the direction of the line, with one
  // corner between.
  QORBody *straight = nullptr, *const given = Shapes::Polyline(f, {{100, 40, 0}, {50, 60, 0}, {0, 40, 0}});
  // A duplicate is joined, so the ring is not built on the fixture's own line.
  ASSERT_GE(tools->TopoEval_WireDuplication(f, line, straight, d), 0);
  QORBody* const ring = f->CreateBody();
  // The ring takes the very domain of the duplicate, so the vertices fetched next are also
  // vertices of the ring.
  ring->AddDomain(straight->GetDomain(1));
  QORVertex *start, *end;
  straight->GetDomain(1)->CastToWire()->GetExtremities(start, end);
  QORBody *const first = tools->GeomTools_CreatePointBodyFromVertex(f, start),
                 *const last = tools->GeomTools_CreatePointBodyFromVertex(f, end);
  // The tool may put another body into this pointer; given keeps the first one for comparison.
  QORBody* bent = given;
  ExpectAll({{"ExtremitiesWireMerger", 3, [&] {
                tools->TopoEval_ExtremitiesWireMerger(f, bent, first, last, ring, d);
                QORListPtrQORCell vertices;
                // Two shared ends and the corner make 3; wires lying side by side unjoined would
                // have 2 + 3 = 5. It is -1 if the bent wire was not replaced by a new body.
                return ring->GetCells(0, vertices), bent == given ? -1 : vertices.Size();
              }}});
}

}  // namespace
