#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Geom_Surface.hxx>
#include <utility>
#include <vector>

#include "Topology/ShapeHistory.h"

/// A shape after one of the steps by which it enters the kernel, and what became of its cells.
struct QOREnteredShape {
  TopoDS_Shape shape;
  bool changed = false;  // without change there is no history
  QORShapeHistory history;
  std::vector<std::pair<Handle(Geom_Surface), Handle(Geom_Surface)>> copies;  // of a surface, and that surface
};

/// The shape with all locations worked into its geometry: each cell stands where its own curve or surface says.
QORExport QOREnteredShape QORWithoutLocations(const TopoDS_Shape& iShape);
