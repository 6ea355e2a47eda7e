#pragma once
// Numbers of bodies and cells, by OCCT on their shapes and so independent of the kernel's own measures.
#include <vector>

#include "Base/Export.h"
#include "Geometry/Geometry.h"
#include "Maths/PointVector.h"

class TopoDS_Shape;

namespace Measures {

// Of a body, a domain or a cell.
/// Of its solids; negative when one is inside out. To compare parts of a solid whose faces do not quite meet, give all
/// the same point from which they are seen.
QORExport double Volume(QORGeometry* iObject, const QORMathPoint* iSeenFrom = 0);
QORExport double RoughVolume(QORGeometry* iSolid);  // as operators weigh it
QORExport double Area(QORGeometry* iObject);        // of its faces
QORExport double Length(QORGeometry* iObject);      // of its edges, each once
QORExport double Distance(QORGeometry* iObject, const QORMathPoint& iPoint);
QORExport double Distance(QORGeometry* iOne, QORGeometry* iOther);
QORExport double Volume(const TopoDS_Shape& iShape, const QORMathPoint* iSeenFrom = 0);
QORExport std::vector<bool> AreInside(QORGeometry* iSolid, const std::vector<QORMathPoint>& iPoints);
QORExport bool IsValid(QORGeometry* iObject);                   // by BRepCheck_Analyzer
QORExport bool KeepToSurfaces(QORGeometry* iObject);            // no face lies beyond the end of its surface
QORExport bool CanBeMeshed(QORGeometry* iObject, double iSag);  // no face has a border that folds or crosses itself
QORExport double AreaOfQuickMesh(QORGeometry* iObject, double iSag);  // of the triangles that operators measure with
QORExport int CurvesOfEdges(QORGeometry* iObject);  // in space and on surfaces: no run may add one to what it is given

/// The middle of the box round a shape.
QORExport QORMathPoint Middle(const TopoDS_Shape& iShape);
QORExport QORMathPoint Middle(QORGeometry* iObject);

}  // namespace Measures
