#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Face.hxx>
#include <gp_Vec.hxx>

#include "Operators/Rules/FaceSlopes.h"

namespace drafts {

using Slopes = QORFaceSlopes;
Slopes SlopesOf(const TopoDS_Face& iFace, const gp_Vec& iUp);
/// Ways to draft a part are compared by the same walls again and again: it is measured once in a run.
double AreaOf(const TopoDS_Face& iFace);
/// Known for the solids that were last asked about in a run.
double VolumeOf(const TopoDS_Shape& iSolid);

}  // namespace drafts
