#pragma once
// For the kernel's own sources: this header knows OCCT.
//
// The first step: a shape becomes a model, and is cut where the move would turn a part of a face or edge only.
#include "Offset/Model/OffsetModel.h"

namespace offsets {

struct Reading {
  double least = 0;  // surfaces are known as far beyond their faces as for this distance, even if no face moves so far
  QORShapes guides = {};  // faces that only tell where their neighbours end
  /// For callers that know the surfaces from before.
  std::function<Carrier(const TopoDS_Face& iFace, double iDistance, double iReach)> carrierOf = {};
  bool keepsCorners = false;  // see Carrier::KeepToCorner
  bool isLower = false;       // the lower skin of a layer
};

/// Of a solid or a skin whose faces have no seams.
Model ReadModel(const TopoDS_Shape& iShape, const DistanceOf& iDistance, const Reading& iReading = {});

}  // namespace offsets
