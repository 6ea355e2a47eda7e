#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <GProp_GProps.hxx>
#include <TopoDS_Shape.hxx>

#include "Base/Export.h"

/// Area or volume of the faces of a shape, with centre and inertia about the origin of the model. Right to about
/// 1e-9 of the whole on any surface: BRepGProp integrates spline faces across their knots and was found wrong by up to
/// one per cent of a face.
QORExport GProp_GProps QORAreaProperties(const TopoDS_Shape& iShape);
QORExport GProp_GProps QORVolumeProperties(const TopoDS_Shape& iClosedShape);
