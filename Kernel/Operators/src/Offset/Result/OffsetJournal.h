#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Offset/Result/OffsetArrange.h"

namespace offsets {

/// Of a thickened skin, the cells at the first distance are modifications with info 1, those at the second creations
/// with info 2.
struct JournalStyle {
  bool thick = false, firstIsLower = false;
};

/// What became of each cell, from the model: nothing is guessed. Moved cells are modifications, what the move opened or
/// a thickened skin added is a creation; cells without item have vanished.
std::vector<QORShapeItem> ItemsOf(const Model& iModel, const Built& iBuilt, const JournalStyle& iStyle);

/// Old cells that alone live on have one item each, for all that became of them.
std::vector<QORShapeItem> Gathered(const std::vector<QORShapeItem>& iOfEach);

/// The items of two offsets one after the other: the second one tells of cells that only the first one knows.
std::vector<QORShapeItem> ItemsThrough(const std::vector<QORShapeItem>& iFirst,
                                       const std::vector<QORShapeItem>& iSecond);

}  // namespace offsets
