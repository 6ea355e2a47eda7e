#pragma once
#include <optional>

#include "Run/HalfDraft.h"

/// Drafts a half by taking matter away where its walls stand on a parting that is not level. In its place the mold
/// round it gets matter, and there each wall hangs from the very line in which the parting cuts it: a wall that turned
/// about one level line would leave the parting, and end beside the other half.
///
/// The cuts are the faces on the parting: they stay as they are, so that the other half meets them.
/// Nothing where there is no such mold, as round hollows that are open below, or beside a parting that ends with the
/// part.
std::optional<DraftedHalf> DraftInMold(const DraftSettings& iSettings, const MoldHalf& iHalf, QORBody* iParting,
                                       const QORListPtrQORFace& iCuts, const QORTopData& iData, Bodies& ioBodies);
