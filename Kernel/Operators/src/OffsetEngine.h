#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Message_ProgressRange.hxx>
#include <TopoDS_Face.hxx>

#include "Topology/ShapeHistory.h"

/// Offsets and thickening. Shapes have no seams; positive distances run along the oriented normals of the faces.
namespace offsets {

using DistanceOf = std::function<double(const TopoDS_Face&)>;

/// A solid grown or shrunk, or a skin moved: each face on its offset surface, neighbours as before. Corners stay sharp.
QORShapeOutcome Offset(const TopoDS_Shape& iShape, const DistanceOf& iDistance,
                       const Message_ProgressRange& iProgress = Message_ProgressRange());

/// The solid between two offsets of a skin, in either order. Items of its journal: face => face at the first distance
/// (23, info 1) and at the second (21, info 2), border edge => side (21).
QORShapeOutcome Thicken(const TopoDS_Shape& iSkin, const DistanceOf& iFirst, const DistanceOf& iSecond,
                        const Message_ProgressRange& iProgress = Message_ProgressRange());

}  // namespace offsets
