#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Base/Export.h"

class TopoDS_Shape;

/// Whether no face has a border that folds or crosses itself: such a one cannot be divided into triangles, although the
/// checker calls it valid.
QORExport bool QORCanBeMeshed(const TopoDS_Shape& iShape, double iSag);
