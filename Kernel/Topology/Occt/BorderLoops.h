#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Edge.hxx>
#include <TopoDS_Face.hxx>
#include <TopoDS_Wire.hxx>
#include <vector>

#include "Base/Export.h"

/// The edges of a wire in the order in which they run, as loops: one, or several where the wire touches itself at a
/// vertex. OCCT's explorer loses a part of such wires. Between an edge and the next one there is nothing but the face,
/// which is a forward one. Of a wire that does not close comes what the explorer finds.
QORExport std::vector<std::vector<TopoDS_Edge>> QORBorderLoops(const TopoDS_Wire& iWire, const TopoDS_Face& iFace);
