// The part in the colours of its graph, for the eyes of a developer.
#include <cstdint>

#include "AutoMidSurface/Graph.h"
#include "Base/Trace.h"
#include "Ground/Debug.h"
#include "Topology/ShapeUtilities.h"

// Both skins of a wall take one mixed colour, the cells where two skins meet go white with their
// borders, and the rims go yellow, light yellow and red. The passes run from walls to rims, so a
// cell reached by several is painted last by the latest one: a vertex shared by an inner edge and
// the outline gets yellow first and red afterwards.
void QORAutoMidSurfaceDebug::ColorizeInputBody(const QORAutoMidSurfaceGraph* iGraph, const QORListPtrQORFace& iRims,
                                               const QORListPtrQORFace& iOtherRims) {
  const auto putColor = [](QORCell* cell, const short* color) {
    QORVUXDebug::PutColor(cell, color[0], color[1], color[2]);
  };
  const auto withBorder = [&](QORCell* cell, const short* color) {
    putColor(cell, color);
    // A face passes its colour to its edges and then its vertices, an edge only to its vertices.
    for (int dimension = cell->GetDimension() - 1; dimension >= 0; dimension--) {
      QORListPtrQORCell around;
      cell->GetCells(dimension, around);
      for (QORCell* part : around) putColor(part, color);
    }
  };
  // Far apart for walls that follow each other, and the same in each run.
  const auto shade = [](uint32_t number, int first, int second) {
    const uint32_t mixed = (number ^ (number >> first)) * 0x9E3779B1u;
    // The mask keeps each part of the colour between 0 and 15.
    return short((mixed ^ ((mixed + 1) >> second)) & 15);
  };
  uint32_t number = 0;
  for (const QORAutoMidSurfaceArc* arc : iGraph->ListArcs()) {
    constexpr uint32_t kStep = 0x9E3779B1u;
    number++;
    const Color color = {shade(number + kStep, 2, 3), shade(number + 2 * kStep, 3, 4), shade(number + 3 * kStep, 4, 5)};
    QORAutoMidSurfaceNode* nodes[2];
    QORListPtrQORCell meeting;
    short dimension;
    arc->GetNodes(nodes[0], nodes[1]);
    arc->GetCells(meeting, dimension);
    if (arc->GetFlag() == QORAutoMidSurfaceArc::Pair)
      for (const QORAutoMidSurfaceNode* node : nodes)
        for (QORFace* face : node->GetSmoothSkin()) putColor(face, color);
    else
      for (QORCell* cell : meeting) withBorder(cell, White);
  }
  for (QORFace* face : iRims) putColor(face, Yellow);
  for (QORFace* face : iOtherRims) putColor(face, LightYellow);
  QORListPtrQORFace rims = iRims;
  // The outline is that of both lists together, so an edge between a rim and another rim counts as
  // inner.
  rims.AppendUnique(iOtherRims);
  QORListPtrQOREdge outline, inner;
  QORGMLumoShapeUtilities::GetBorders(rims, outline, &inner);
  for (QOREdge* edge : inner) withBorder(edge, Yellow);
  for (QOREdge* edge : outline) withBorder(edge, Red);
}
