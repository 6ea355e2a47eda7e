#pragma once
#include "Base/Export.h"
#include "Maths/Boxes.h"

class QORCell;

/// A box that holds a cell and may be larger than it: what is far off can be told without its exact box, which takes
/// ten times as long. Empty when the cell has no end.
QORExport QORMathBox QORRoughBoxOf(QORCell* iCell);
