#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Shape.hxx>

#include "Base/Export.h"

/// OCCT's check of cells, their geometry and how they fit together, on all cores; plain faces are proved sound without
/// it (FlatWire.h). Never ask BRepCheck_Analyzer itself to run in parallel: its threads then share the curves of edges,
/// each of which keeps the stretch that it read last. Now and then a sound shape fails, and memory is damaged.
QORExport bool QORIsSoundShape(const TopoDS_Shape& iShape);
