#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <functional>
#include <map>

#include "Middle/Census/Census.h"
#include "Topology/ShapeHistory.h"

namespace middles {

/// The middle with some of its faces, by rank, divided by edges. `iKept` says which of the parts of a face stay.
/// Neighbours get the same borders. All are cut at once: the halves of a rib lose theirs at the same seam. Null where
/// it fails.
TopoDS_Shape WithFacesCut(const TopoDS_Shape& iMiddle, const Census& iCensus, const std::map<int, QORShapes>& iEdges,
                          double iFuzzy, const std::function<QORShapes(int face, const QORShapes& parts)>& iKept);

/// Faces of a middle, with those that go on in one plane made one.
TopoDS_Shape WithWholePlanes(const QORShapes& iFaces);

}  // namespace middles
