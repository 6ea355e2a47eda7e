#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <functional>
#include <gp_Pnt.hxx>
#include <utility>
#include <vector>

#include "Topology/ShapeHistory.h"
#include "Wires/WireLeave.h"

namespace skins {

struct BlendSide {
  TopoDS_Shape wire;
  TopoDS_Shape support;  // may be null
  int order = 0;         // 0 touched, 1 tangent to the support, 2 with its curvature
  bool reversed = false;
  Leave::Heading way = Leave::Outward;
  std::function<double(double)> tension;  // by share of the wire's length; 1 when null
  bool alongBorder[2] = {false, false};   // start, end: the lateral edge leaves along the support's own border
};

struct WireBlend {
  BlendSide sides[2];
  std::vector<std::pair<gp_Pnt, gp_Pnt>> pairs;  // points that belong together, on either wire
  TopoDS_Shape reference;                        // planes square to this wire pair the points, when there is one
  bool cornersMustPair = false;
  bool edgeByEdge = false;         // the wires have as many edges, and these face each other in their order
  int facingSide = 0, facing = 0;  // normal of the blend against that of one support; 0 = goes on from it
};

/// One shell between two wires, which stay its borders in all their length. A face for each pair of facing edges;
/// planes, cylinders and the like are exact where the blend is one. Throws Standard_Failure, or names the wire's cells
/// among the faults, when no sound surface comes out.
///
/// History: wire edges and inner vertices → border cells (23), the end vertices → the lateral edge between them (21),
/// facing edges → their face (21).
QORShapeOutcome BlendWires(const WireBlend& iBlend);

/// Whether the second wire must be run backwards so that both run alike.
bool RunsAgainst(const TopoDS_Shape& iFirstWire, const TopoDS_Shape& iSecondWire);

}  // namespace skins
