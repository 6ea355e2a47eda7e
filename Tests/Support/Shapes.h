#pragma once
// Small real shapes to test on, with sizes that make results easy to compute by hand. All come complete and frozen.
//
//   QORGeoFactory factory;
//   QORBody* box = Shapes::Box(&factory, 10, 20, 30);
//   QORFace* top = Shapes::FaceAt(box, {5, 10, 30});
#include "Base/Export.h"
#include "Geometry/Factory.h"
#include "Topology/Objects.h"

class TopoDS_Shape;

namespace Shapes {

// Solids. A box stands on its corner, the others on the middle of their base, with the axis along z.
QORExport QORBody* Box(QORGeoFactory* iFactory, double iX, double iY, double iZ, const QORMathPoint& iCorner = {});
QORExport QORBody* Cylinder(QORGeoFactory* iFactory, double iRadius, double iHeight, const QORMathPoint& iBase = {});
/// A disc of radius 3 swept by (0, 3, 4): its side is a general swept surface.
QORExport QORBody* LeaningPost(QORGeoFactory* iFactory);
QORExport QORBody* Cone(QORGeoFactory* iFactory, double iRadius, double iTopRadius, double iHeight,
                        const QORMathPoint& iBase = {});
QORExport QORBody* Sphere(QORGeoFactory* iFactory, double iRadius, const QORMathPoint& iCentre = {});
QORExport QORBody* Torus(QORGeoFactory* iFactory, double iRadius, double iTubeRadius);
/// What a closed profile in the half plane x >= 0, y = 0 sweeps on a whole turn about the z axis.
QORExport QORBody* Turned(QORGeoFactory* iFactory, const std::vector<QORMathPoint>& iProfile);
/// A hollow cylinder, open at both ends.
QORExport QORBody* Tube(QORGeoFactory* iFactory, double iRadius, double iInnerRadius, double iHeight);
/// A circle at half its height parts the round side of this cylinder: two faces on one surface object.
QORExport QORBody* RingedCylinder(QORGeoFactory* iFactory, double iRadius, double iHeight);
/// A ball with a smaller one taken out of its middle: two shells.
QORExport QORBody* HollowBall(QORGeoFactory* iFactory, double iRadius, double iInnerRadius);
/// A box 20 x 20 x 20 with a ball of radius 5 taken out of its middle: two shells.
QORExport QORBody* HollowBox(QORGeoFactory* iFactory);
/// Two plates 40 x 20 x 4, one lying, one standing along the y axis, each with a hole of radius 3 through its middle.
QORExport QORBody* LBracket(QORGeoFactory* iFactory);
/// A sheet 2 thick and 20 wide: 30 flat, a quarter turn with an inner radius of 3, 20 upright.
QORExport QORBody* BentSheet(QORGeoFactory* iFactory);
/// Any profile, swept straight.
QORExport QORBody* Bar(QORGeoFactory* iFactory, const std::vector<QORMathPoint>& iProfile, const QORMathVector& iAlong);
/// A plate 60 x 40 x 3 with this many ribs on it, 2 thick and 10 high, evenly along x, from side to side.
QORExport QORBody* RibbedPlate(QORGeoFactory* iFactory, int iRibs = 3);
/// A plate with n x n square studs on it: 5 n² + 6 faces, for measuring growth.
QORExport QORBody* StuddedPlate(QORGeoFactory* iFactory, int iCount);
/// Boxes 10 x 10 x 10 side by side along x; the face between them is one face.
QORExport QORBody* TwinBoxes(QORGeoFactory* iFactory);
/// Boxes 10 x 10 x 10 that stand on each other by one edge only: one shell, four faces at that edge.
QORExport QORBody* BoxesOnOneEdge(QORGeoFactory* iFactory);
/// A bar 20 x 10 x 10 along x whose long faces are each in two halves.
QORExport QORBody* SplitBar(QORGeoFactory* iFactory);
/// A cylinder of radius and height 10 with a groove in its top, from radius 4 to 5 and 3 deep.
QORExport QORBody* GroovedDisc(QORGeoFactory* iFactory);
/// A box 10 x 10 x 10 on the plane z = 0 and one 4 x 5 x 10 on its side y = 0, which reaches 5 below that plane.
QORExport QORBody* BoxWithHangingBox(QORGeoFactory* iFactory);
/// A box 20 x 16 x 12 with chamfers of 2 on four edges: three corners of four edges.
QORExport QORBody* ChamferedBox(QORGeoFactory* iFactory);
/// A block 20 x 20 x 10 with a pocket 8 x 8 and 5 deep from its corner (6, 6) on; the rim has a chamfer of 0.05.
QORExport QORBody* BlockWithChamferedPocket(QORGeoFactory* iFactory);
/// A box 10 x 10 x 10. A countersink in its top, radius 3 to 1 and 2 deep, cuts the side y = 0: its axis is at y = 2.9.
QORExport QORBody* BoxWithSinkAtSide(QORGeoFactory* iFactory);
/// Half a box 10 x 10 x 10, cut from edge to edge, and a round post on its slope: radius 1, its top 6.2 high.
QORExport QORBody* RampWithPost(QORGeoFactory* iFactory);
/// A box 8 x 8 x 10 on the plane z = 0 with a straight hole through it, between y = x² and y = 10/3.
QORExport QORBody* BoxWithParabolicHole(QORGeoFactory* iFactory);
/// 40 x 30 x 20; its edge over the origin is rounded from nothing at the foot to a radius of 2 at the top.
QORExport QORBody* BoxWithGrowingRound(QORGeoFactory* iFactory);
/// 20 x 20 x 5 with a round corner of radius 4 at x = 20, y = 0 and a rounding of 0.8 on its top from there on, cut off
/// at y = 0.9: the cut runs 0.1 beside the line on which the rounding leaves the top.
QORExport QORBody* PlateCutBesideItsRound(QORGeoFactory* iFactory);
/// 20 x 20 x 10, its middle in the origin; in it a hole of 10 x 10 with corners of radius 0.5 and a chamfer of 1 on
/// top.
QORExport QORBody* PlateWithChamferedHole(QORGeoFactory* iFactory);
/// 40 x 44 x 10; three pockets, 4 deep, end at one wall, x = 20, from which a rib stands into the middle one.
QORExport QORBody* BlockWithPocketsAtOneWall(QORGeoFactory* iFactory);
/// What a plane 5 from its axis cuts off a cylinder of radius and height 10, with splines for all surfaces.
QORExport QORBody* SplineSegment(QORGeoFactory* iFactory);
/// 20 x 30 x 10 and a bar of radius 1 sunk into its upper edge. The seam of the bar parts two faces on one surface.
QORExport QORBody* BlockWithBarInEdge(QORGeoFactory* iFactory);
/// A bar of radius 3, 16 long, and another one as thick that comes up to it from 8 below its axis to 1 above. Their
/// sides touch in two places.
QORExport QORBody* Tee(QORGeoFactory* iFactory);
/// Of a bolt: 12 across its flats, 5 high, chamfered by a cone from a circle of radius 5 on its top. Its round face
/// runs from one corner to the opposite one.
QORExport QORBody* HexagonHead(QORGeoFactory* iFactory);
/// Under a chord in two pieces that lie 1e-4 beside their ends, as edges from coarse files do, and cross the arc there.
QORExport QORBody* SegmentWithLooseEdge(QORGeoFactory* iFactory);
/// 10 x 10 x 10 and a post 2 x 2 x 2 on the middle of its top, a spline whose parameter runs unevenly along x. The
/// places of the edges on it do not, and are up to 0.02 beside the edges' points, as in some files.
QORExport QORBody* BoxWithUnevenTop(QORGeoFactory* iFactory);
/// 10 high over the square from (-10, -20) to (10, 20). Half of its top leans down from the plane x = 0 by a slope of
/// ((y - 10) / 30)² / 2: the ridge between both halves runs out, and comes back.
QORExport QORBody* BlockWithFadingRidge(QORGeoFactory* iFactory);

/// An upright bar whose section is an ellipse round the z axis, wider along x. Its seam lies over the y axis.
QORExport QORBody* EllipticBar(QORGeoFactory* iFactory, double iAlongX, double iAlongY, double iHeight);

/// What lies between two planes square to the x axis of a ball round the origin.
QORExport QORBody* BallSlice(QORGeoFactory* iFactory, double iRadius, double iFrom, double iTo);

// Sheets.
/// A rectangle in the plane z = 0, its normal along z.
QORExport QORBody* Rectangle(QORGeoFactory* iFactory, double iX, double iY);
/// Four-sided, from a corner along two sides; its normal along iU x iV.
QORExport QORBody* Plate(QORGeoFactory* iFactory, const QORMathPoint& iCorner, const QORMathVector& iU,
                         const QORMathVector& iV);
/// Rectangle 20 x 20 with a round hole of radius 5 in the middle.
QORExport QORBody* RectangleWithHole(QORGeoFactory* iFactory);
/// The square 10 x 10 without the triangle (0, 0), (2, 4), (4, 2): the hole touches the outline at the corner, where it
/// has a vertex of its own, as in many files.
QORExport QORBody* SquareWithTouchingHole(QORGeoFactory* iFactory);
/// The square 10 x 10 whose border stops short of the corner at the origin by 0.02 on either side: only the tolerance
/// of the vertex there closes it.
QORExport QORBody* SquareWithFatVertex(QORGeoFactory* iFactory, double iTolerance = 0.021);
/// Two long sides as far apart as this, and nothing else: at both ends one vertex covers the way between them. One side
/// has short pieces at its ends.
QORExport QORBody* StripWithoutEnds(QORGeoFactory* iFactory, double iWidth);
/// A ball as a spline surface: in one direction, u, it goes from pole to pole.
QORExport QORBody* SplineBall(QORGeoFactory* iFactory, double iRadius);
/// A free-form face over the square 20 x 20, up to 3 high.
QORExport QORBody* SplineFace(QORGeoFactory* iFactory);
/// A block 17 x 17 x 10 whose top and bottom are free-form faces, both with a bulge of this volume in the middle: it
/// takes up four of seventeen spans either way.
QORExport QORBody* BulgedBlock(QORGeoFactory* iFactory, double iBulge);
/// z = x² / 2 from x = -iHalf to iHalf over a strip along y, as one patch; the directions of the surface may be
/// swapped.
QORExport QORBody* Trough(QORGeoFactory* iFactory, double iHalf, double iWidth, bool iTurned = false);
/// A quadratic spline with these poles, swept straight: one face, flat where three poles lie on a line.
QORExport QORBody* SplineStrip(QORGeoFactory* iFactory, const std::vector<QORMathPoint>& iPoles,
                               const QORMathVector& iAlong);
/// Ruled splines between two polylines, flat ones too.
QORExport QORBody* Loft(QORGeoFactory* iFactory, const std::vector<QORMathPoint>& iFrom,
                        const std::vector<QORMathPoint>& iTo);
/// Its border goes from x = 0 to 10 and back.
QORExport QORBody* FaceWithoutArea(QORGeoFactory* iFactory);
/// Three-sided, on a cylinder of radius 3, 0.6 long and 0.013 wide at its end. Its long edges run 0.002 beside their
/// curves on the surface, as far as their tolerance.
QORExport QORBody* SplinterOffItsEdges(QORGeoFactory* iFactory);
/// The side of a cylinder, radius 2 and height 3, as a spline surface.
QORExport QORBody* ClosedSpline(QORGeoFactory* iFactory);
/// Two pieces of one cylinder surface, radius 2, each 0.8 rad wide and 3 high, side by side. The parameters of the
/// second are those of the next turn.
QORExport QORBody* BentStripATurnApart(QORGeoFactory* iFactory);
/// A tube of radius 20 and height 10 in as many parts, each a body with edges of its own on the same surface object.
QORExport std::vector<QORBody*> TubeInSectors(QORGeoFactory* iFactory, int iCount);
/// What a polyline sweeps on its turn about an axis through the origin.
QORExport QORBody* TurnedSheet(QORGeoFactory* iFactory, const std::vector<QORMathPoint>& iProfile,
                               const QORMathDirection& iAxis, double iAngle);
/// The five faces of a box 10 x 10 x 10 without its top.
QORExport QORBody* OpenBox(QORGeoFactory* iFactory);
/// Three rectangles 10 x 10 that meet in one edge on the y axis, at 0, 90 and 180 degrees.
QORExport QORBody* ThreeFacesOnOneEdge(QORGeoFactory* iFactory);

// Wires.
/// A polyline, closed when the last point is the first one.
QORExport QORBody* Polyline(QORGeoFactory* iFactory, const std::vector<QORMathPoint>& iPoints);
QORExport QORBody* Circle(QORGeoFactory* iFactory, double iRadius, const QORMathPoint& iCentre = {});
/// A wire: a line of 3 along x from this point, and behind it an edge that is no longer than a rounding.
QORExport QORBody* LineWithEmptyEdge(QORGeoFactory* iFactory, const QORMathPoint& iStart);
/// A wire: a line of 10 along x from the origin, whose vertices lie 1e-5 beside it, more than they say themselves.
QORExport QORBody* LineBesideItsVertices(QORGeoFactory* iFactory);
/// A wire: a circle of radius 5 and a line of 4 upright on it.
QORExport QORBody* RingWithPost(QORGeoFactory* iFactory);
QORExport QORBody* HalfCircle(QORGeoFactory* iFactory, double iRadius);  // from the x axis over the y axis and back

/// A plane face with these corners.
QORExport QORBody* FlatFace(QORGeoFactory* iFactory, const std::vector<QORMathPoint>& iCorners);
/// One or more of a body's own edges, in travel order, as a wire.
QORExport QORBody* WireOf(QORBody* iBody, const std::vector<QORMathPoint>& iPointsOnEdges);
/// A rectangle anywhere: its normal is the first side × the second one.
QORExport QORBody* Sheet(QORGeoFactory* iFactory, const QORMathPoint& iCorner, const QORMathVector& iFirst,
                         const QORMathVector& iSecond);

/// A body, or one of its cells, again: nothing is shared.
QORExport QORBody* Copy(QORGeoFactory* iFactory, QORGeometry* iBodyOrCell);
/// A copy stored as in many files: its solids, shells and borders stand reversed, and all in them too. Nothing else
/// differs.
QORExport QORBody* StoredReversed(QORGeoFactory* iFactory, QORBody* iBody);
/// A copy turned about an axis.
QORExport QORBody* Moved(QORGeoFactory* iFactory, QORGeometry* iBodyOrCell, const QORMathPoint& iOrigin,
                         const QORMathDirection& iAxis, double iAngle);
/// Any shape of OCCT as a body.
QORExport QORBody* FromOcct(QORGeoFactory* iFactory, const TopoDS_Shape& iShape);

// The cell of a body that is nearest to a point.
QORExport QORFace* FaceAt(QORBody* iBody, const QORMathPoint& iPoint);
QORExport QOREdge* EdgeAt(QORBody* iBody, const QORMathPoint& iPoint);
QORExport QORVertex* VertexAt(QORBody* iBody, const QORMathPoint& iPoint);

}  // namespace Shapes
