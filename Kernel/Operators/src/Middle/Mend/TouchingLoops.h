#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Face.hxx>

namespace middles {

/// The face with a wire for each loop of its border. Cuts leave a hole that touches the outline in one vertex in one
/// wire with it, and whether that counts as closed depends on the way the face looks. The same face where none does.
TopoDS_Face WithLoopsApart(const TopoDS_Face& iFace);

}  // namespace middles
