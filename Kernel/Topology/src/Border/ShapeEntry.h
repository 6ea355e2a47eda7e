#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Topology/ShapeLocations.h"

/// The shape with the borders of each face where its edges are. Readers of files may lay them round a surface of
/// revolution the long way, more than once round it, or a part of them a turn away from the rest.
QOREnteredShape QORWithoutDetours(const TopoDS_Shape& iShape);

/// The shape with every face that meets an edge twice split in two, in each closed direction.
QOREnteredShape QORWithoutSeams(const TopoDS_Shape& iShape);
