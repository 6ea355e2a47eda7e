#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Geom_Surface.hxx>

#include "Topology/ShapeHistory.h"

/// A shape after one of the steps by which it enters the kernel, and what became of its cells.
struct QOREnteredShape {
  TopoDS_Shape shape;
  bool changed = false;  // without change there is no history
  QORShapeHistory history;
  std::vector<std::pair<Handle(Geom_Surface), Handle(Geom_Surface)>> copies;  // of a surface, and that surface
};

/// The shape with all locations worked into its geometry: each cell stands where its own curve or surface says.
QOREnteredShape QORWithoutLocations(const TopoDS_Shape& iShape);

/// The shape with the borders of each face where its edges are. Readers of files may lay them round a surface of
/// revolution the long way, more than once round it.
QOREnteredShape QORWithoutDetours(const TopoDS_Shape& iShape);

/// The shape with every face that meets an edge twice split in two, in each closed direction.
QOREnteredShape QORWithoutSeams(const TopoDS_Shape& iShape);
