#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Shape.hxx>

namespace cutting {

/// How large a copy of a part is made that has one size in all units: as large as the part in the one in which it was
/// drawn, or ten times as much or as little, and so on, until it is at least as large as this and not ten times so.
/// What is measured in it has round numbers still. A part that has none gets the least size.
double FindRoundSize(const TopoDS_Shape& iPart, double iLeast);

}  // namespace cutting
