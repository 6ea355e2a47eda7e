#pragma once
// What changed for callers of the automatic draft from version to version. Walls are inclined in one way at all levels.
#include "Base/Configuration.h"

/// Voids inside a part stay as they are, with a warning. Before, each was one more piece of the part.
inline constexpr short QORVUXVersionLevel_AutoDraft_R19SP1 = 5003;
/// A parting surface may consist of several shells.
inline constexpr short QORVUXVersionLevel_AutoDraft_R19SP3 = 5007;
/// A single plane without borders, or one that is a face of the part, stands for the whole plane as a parting surface.
inline constexpr short QORVUXVersionLevel_AutoDraft_PreProcessUpgrade = 6006;
/// A preview of walls that all have to stay upright is an error, as their draft is. Before, it was empty.
inline constexpr short QORVUXVersionLevel_AutoDraft_PreviewError = 7007;

/// Without a configuration everything is new.
inline bool DraftReaches(short iLevel, const QORSoftwareConfiguration* iConfiguration) {
  return !iConfiguration || QORTopCheckRibVersion(iLevel, iConfiguration);
}
