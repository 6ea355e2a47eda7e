#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Topology/ShapeHistory.h"

/// The types of the journal items that shaping algorithms hand on themselves; numbers as in QORVUXJournal::Type.
namespace skins {
enum ItemType { kCreation = 21, kModification = 23, kDeletion = 26 };
}  // namespace skins
