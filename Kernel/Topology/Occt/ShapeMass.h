#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <GProp_GProps.hxx>
#include <TopoDS_Shape.hxx>

#include "Base/Export.h"

/// Area or volume of the faces of a shape, with centre and inertia about the origin of the model. Right to about
/// 1e-9 of the whole on any surface: BRepGProp integrates spline faces across their knots and was found wrong by up to
/// one per cent of a face. Where faces do not quite meet, the volume depends on the point from which they are seen:
/// give the same one to compare volumes closer than the gaps allow; preset is the middle of the shape.
QORExport GProp_GProps QORAreaProperties(const TopoDS_Shape& iShape);
QORExport GProp_GProps QORVolumeProperties(const TopoDS_Shape& iClosedShape, const gp_Pnt* iSeenFrom = 0);
