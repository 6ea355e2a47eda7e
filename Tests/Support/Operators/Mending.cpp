/*
 * Runs single roads of the offset code on a body and gives back a body, a corner or a count.
 * OffsetBy turns the body into an OCCT shape, lets offsets::Follow take the road it is told, and
 * turns the outcome back. The two corner functions follow a road in the same way but read only the
 * faults that it reports. The rest try the carving of layers, the check of a layer and the fitting
 * of a curve on a surface directly.
 */
#include "Support/Operators/Mending.h"

#include <Geom_BezierSurface.hxx>
#include <Geom_Ellipse.hxx>

#include "Offset/Result/OffsetCheck.h"
#include "Offset/Roads/OffsetClosed.h"
#include "Offset/Roads/OffsetRoads.h"
#include "Offset/Surface/OffsetPrint.h"
#include "Support/Measures.h"
#include "Topology/OcctBridge.h"

static QORBody* OffsetBy(offsets::Road iRoad, QORGeoFactory* iFactory, QORBody* iSolid, double iInwards) {
  // All faces get the same distance with its sign changed: 0.5 inwards is handed on as -0.5.
  const auto distance = [=](const TopoDS_Face&) { return -iInwards; };
  const offsets::Part part{offsets::Part::Solid, QOROcctBridge::ToOcct(iSolid), distance, {}, 0};
  const QORShapeOutcome outcome = offsets::Follow(part, iRoad, Message_ProgressRange());
  return outcome.shape.IsNull() ? nullptr : Shapes::FromOcct(iFactory, outcome.shape);
}

QORBody* MendedOffset(QORGeoFactory* iFactory, QORBody* iSolid, double iInwards) {
  return OffsetBy(offsets::MoveAndMend, iFactory, iSolid, iInwards);
}
QORBody* MovedOffset(QORGeoFactory* iFactory, QORBody* iSolid, double iInwards) {
  return OffsetBy(offsets::MoveOnly, iFactory, iSolid, iInwards);
}
QORBody* TrimmedOffset(QORGeoFactory* iFactory, QORBody* iSolid, double iInwards) {
  return OffsetBy(offsets::MoveAndTrim, iFactory, iSolid, iInwards);
}
QORBody* ProlongedOffset(QORGeoFactory* iFactory, QORBody* iSolid, double iInwards) {
  return OffsetBy(offsets::MoveAndProlong, iFactory, iSolid, iInwards);
}
QORBody* FoldedOffset(QORGeoFactory* iFactory, QORBody* iSolid, double iInwards) {
  return OffsetBy(offsets::FoldAndTrim, iFactory, iSolid, iInwards);
}
QORBody* StagedOffset(QORGeoFactory* iFactory, QORBody* iSolid, double iInwards) {
  return OffsetBy(offsets::MoveInStages, iFactory, iSolid, iInwards);
}

// Takes the first fault that is an open corner and passes over those with other reasons. Its place
// is the middle of the box round the fault's first cell, so such a fault must have one.
static std::optional<QORMathPoint> CornerIn(const QORShapeOutcome& iFailure) {
  for (const QORShapeFault& fault : iFailure.faults)
    if (fault.reason == offsets::kOpenCorner) return Measures::Middle(fault.cells[0]);
  return {};
}

// Reads the faults of the finished outcome, and is empty when none of them is an open corner.
std::optional<QORMathPoint> CornerAtFault(QORBody* iSolid, double iInwards) {
  const auto distance = [&](const TopoDS_Face&) { return -iInwards; };
  const offsets::Part part{offsets::Part::Solid, QOROcctBridge::ToOcct(iSolid), distance, {}, 0};
  return CornerIn(offsets::Follow(part, offsets::MoveAndTrim, Message_ProgressRange()));
}

std::optional<QORMathPoint> CornerToldEarly(QORBody* iSolid, double iInwards) {
  const auto distance = [&](const TopoDS_Face&) { return -iInwards; };
  const offsets::Part part{offsets::Part::Solid, QOROcctBridge::ToOcct(iSolid), distance, {}, 0};
  std::optional<QORMathPoint> corner;
  // The outcome itself is dropped; only what the callback is told counts. Each call overwrites the
  // corner, so the last one decides, and one without an open corner empties it again.
  offsets::Follow(part, offsets::MoveOnly, Message_ProgressRange(),
                  [&](const QORShapeOutcome& failure) { corner = CornerIn(failure); });
  return corner;
}

QORBody* LayerBetween(QORGeoFactory* iFactory, QORBody* iLarger, QORBody* iSmaller) {
  const QORShapeOutcome outcome = offsets::Carve(QOROcctBridge::ToOcct(iLarger), QOROcctBridge::ToOcct(iSmaller), {});
  return outcome.shape.IsNull() ? nullptr : Shapes::FromOcct(iFactory, outcome.shape);
}

int CountMisfilled(QORBody* iSkin, double iHeight, QORBody* iLayer) {
  // The two functions give the layer's bounds over each face: 0, which is the skin itself, and
  // iHeight.
  const offsets::Layer layer{[](const TopoDS_Face&) { return 0; }, [=](const TopoDS_Face&) { return iHeight; }, false};
  return int(
      offsets::Source(QOROcctBridge::ToOcct(iSkin), layer).GetMisfilledBy(QOROcctBridge::ToOcct(iLayer), {}).size());
}

PrintOfEllipse::PrintOfEllipse(double iAlongX, double iAlongY) {
  TColgp_Array2OfPnt corners(1, 2, 1, 2);
  for (const int u : {0, 1})
    for (const int v : {0, 1}) corners(u + 1, v + 1) = gp_Pnt(10 * u, 10 * v, 0);
  // Two poles each way make the surface linear, so u = x / 10 and v = y / 10.
  const Handle(Geom_Surface) flat = new Geom_BezierSurface(corners);
  const Handle(Geom_Curve) ellipse = new Geom_Ellipse(gp_Ax2({5, 5, 0}, gp::DZ(), gp::DX()), iAlongX, iAlongY);
  // Only the first and last guess are right: with iAlongX = 2 they are (.7, .5) and (.3, .5). The
  // three between lie in the centre, though the ellipse passes (.5, .5 + iAlongY / 10) at half
  // way.
  const std::vector<gp_Pnt2d> guesses{{.5 + iAlongX / 10, .5}, {.5, .5}, {.5, .5}, {.5, .5}, {.5 - iAlongX / 10, .5}};
  const offsets::CloserPrint print(*ellipse, 0, M_PI, *flat, guesses, {0, 0}, 1e-5);
  count = print.places.size();
  // Takes 1001 places with both ends. The fitted curve has the ellipse's angle as its parameter,
  // so i = 500 belongs to π/2.
  for (int i = 0; i <= 1000; i++) {
    const gp_Pnt2d place = print.flat->Value(M_PI * i / 1000);
    places.push_back({M_PI * i / 1000, place.X(), place.Y()});
  }
}
