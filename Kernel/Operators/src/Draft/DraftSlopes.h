#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Face.hxx>
#include <gp_Vec.hxx>

namespace drafts {

/// Cosines of the angles between the outward normals of a face and a direction: 1 where it faces that way, 0 where it
/// stands upright.
struct Slopes {
  double least = 1, most = -1;
};
Slopes SlopesOf(const TopoDS_Face& iFace, const gp_Vec& iUp);

}  // namespace drafts
