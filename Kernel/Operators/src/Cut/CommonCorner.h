#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>

namespace cutting {

bool HaveCommonCorner(const TopoDS_Face& iOne, const TopoDS_Face& iOther);

/// Whether two faces with triangles meet in a common corner and nowhere else: from there they are seen beside each
/// other. Where they come too near to each other for that, it is left open.
bool MeetOnlyInCorner(const TopoDS_Face& iOne, const TopoDS_Face& iOther);
/// The same of an edge that ends at a corner of the face, followed within this sag.
bool MeetOnlyInCorner(const TopoDS_Edge& iEdge, double iSag, const TopoDS_Face& iFace);

}  // namespace cutting
