#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Message_ProgressRange.hxx>
#include <functional>

#include "Middle/Census.h"
#include "Walls/Sides.h"

namespace middles {

/// The middle of a solid whose walls meet in many ways: each wall is laid out wider than it is, the solid cuts it, then
/// all cut each other, and the pieces are chosen that make one skin. Corners, ribs, bosses and steps need no code of
/// their own. Free-form middles come from another result. Null when nothing came out.
TopoDS_Shape FindByPieces(const walls::Sides& iSides, const Census& iBefore, const std::function<void()>& iPoll,
                          const std::function<Message_ProgressRange()>& iProgress);

}  // namespace middles
