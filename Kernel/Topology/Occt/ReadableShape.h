#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <BRep_CurveRepresentation.hxx>
#include <Geom_Surface.hxx>
#include <NCollection_DataMap.hxx>
#include <TopoDS_Shape.hxx>

#include "Base/Export.h"

/// What stands for each of some surfaces; all others stand for themselves.
using QORStandIns = NCollection_DataMap<Handle(Geom_Surface), Handle(Geom_Surface)>;
QORExport Handle(Geom_Surface) QORStandInFor(const Handle(Geom_Surface) & iSurface, const QORStandIns& iStandIns);
/// A curve of an edge on what stands for its surfaces: an edge finds its p-curve by the surface's address.
QORExport Handle(BRep_CurveRepresentation)
    QOROnStandIn(const Handle(BRep_CurveRepresentation) & iCurve, const QORStandIns& iStandIns);

/// A shape as it can be written and read again; itself where nothing is in the way. OCCT writes an offset of a surface
/// that is not smooth, but refuses to read it: a spline stands for that. The edges of a bare shape know no surfaces but
/// those of its faces.
QORExport TopoDS_Shape QORReadable(const TopoDS_Shape& iShape, bool iIsBare = false);
