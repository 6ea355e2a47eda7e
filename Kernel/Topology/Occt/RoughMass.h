#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Shape.hxx>
#include <gp_Pnt.hxx>

#include "Base/Export.h"

/// Area and volume as QORAreaProperties and QORVolumeProperties have them, right to about 1e-7 of the whole and in a
/// fraction of the time: for weighing and comparing.
QORExport double QORRoughArea(const TopoDS_Shape& iShape);
/// The area to about a thousandth, sooner still on splines.
QORExport double QORVeryRoughArea(const TopoDS_Shape& iShape);
/// What the borders of a face enclose, seen from where that is most: no face is smaller. To find it takes next to no
/// time.
QORExport double QORLeastArea(const TopoDS_Shape& iFace);
QORExport double QORRoughVolume(const TopoDS_Shape& iClosedShape, const gp_Pnt* iSeenFrom = 0);
/// Whether a closed shell may be inside out. This costs next to nothing; only the volume tells for sure.
QORExport bool QORLooksInsideOut(const TopoDS_Shape& iShell);
