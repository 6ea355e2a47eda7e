#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Shape.hxx>

namespace cutting {

/// The unit in which a part was drawn, in mm: 25.4 where clearly more of its lengths are round numbers of inches, else
/// 1. So the same part told 25.4 times as large has a unit that is as much larger.
double FindUnit(const TopoDS_Shape& iPart);

/// How large a copy of a part is made that has one size in all units: as large as the part in the one in which it was
/// drawn, or ten times as much or as little, and so on, where that is not between the two. What is measured in it has
/// round numbers still.
double FindRoundSize(const TopoDS_Shape& iPart, double iLeast, double iMost);

}  // namespace cutting
