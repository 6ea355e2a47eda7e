#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <gp_Pnt.hxx>
#include <gp_Pnt2d.hxx>
#include <gp_Vec.hxx>

namespace cutting {

/// Unit normal of a face as it is oriented; false where it has none.
bool NormalAt(const TopoDS_Face& iFace, const gp_Pnt2d& iUv, gp_Vec& oNormal);

/// A face at a place of one of its edges.
struct Leaf {
  gp_Pnt place;
  gp_Vec normal, inward;  // unit; inward runs along the face away from the edge
};

/// The edge as the face uses it; the share runs along the edge. False where the face has no normal.
bool LeafAt(const TopoDS_Edge& iEdge, const TopoDS_Face& iFace, double iShare, Leaf& oLeaf);

/// How fast a face turns away from where it is entered: positive on a round, negative in a hollow.
double BendOf(const TopoDS_Edge& iEdge, const TopoDS_Face& iFace, double iShare);

}  // namespace cutting
