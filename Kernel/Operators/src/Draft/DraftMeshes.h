#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Shape.hxx>

namespace drafts {

/// Whether the borders of a face close as polygons of a sag, and cross nowhere: what QORCanBeMeshed tells, without the
/// triangles, which take most of its time.
bool CanBeMeshed(const TopoDS_Shape& iFace, double iSag);

/// The same for the faces of a solid that are not those of a former one. Each is looked at once in a run.
bool CanNewBeMeshed(const TopoDS_Shape& iSolid, const TopoDS_Shape& iFormer, double iSag);

/// Whether all that is new can be meshed coarsely. A part that cannot be meshed itself may keep its faults.
bool StaysMeshable(const TopoDS_Shape& iSolid, const TopoDS_Shape& iFormer);

}  // namespace drafts
