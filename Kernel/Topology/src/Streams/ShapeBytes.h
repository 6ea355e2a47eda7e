#pragma once
#include <string_view>

/// Whether bytes hold shapes in the binary form of OCCT as it writes them for cells: complete, each count as large as
/// its content, each reference to something before it, all numbers finite. OCCT itself believes what it reads: a wrong
/// count makes it take the memory of the machine, a wrong reference reads beyond its tables.
bool QORAreShapeBytes(std::string_view iBytes);
