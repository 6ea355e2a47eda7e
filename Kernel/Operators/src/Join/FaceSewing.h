#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Message_ProgressRange.hxx>

#include "Topology/ShapeHistory.h"

namespace cutting {

struct SewnFaces {
  QORShapes faces;
  std::vector<size_t> origins;  // of each one the rank in the given list
  QORShapeHistory history;      // empty when nothing had to be sewn
};

/// Faces made to share the edges along which their borders run together within the tolerance, partly common borders
/// too. They come in the given order and orientation; what touches nothing stays the same object.
SewnFaces Sewn(const QORShapes& iFaces, double iTolerance,
               const Message_ProgressRange& iProgress = Message_ProgressRange());

}  // namespace cutting
