#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Message_ProgressRange.hxx>
#include <functional>
#include <optional>

#include "Middle/Census/Census.h"
#include "Walls/Sides.h"

namespace middles {

/// What was found for the same walls before. Without free-form middles the pieces do not depend on anything else.
struct KnownPieces {
  std::optional<TopoDS_Shape> plain;
  bool isBest = false;  // the middle was made of them: other sides of the same walls would end there again
};

/// The middle of a solid whose walls meet in many ways: each wall is laid out wider than it is, the solid cuts it, then
/// all cut each other, and the pieces are chosen that make one skin. Corners, ribs, bosses and steps need no code of
/// their own. Free-form middles come from another result. Null when nothing came out.
TopoDS_Shape FindByPieces(const walls::Sides& iSides, const Census& iBefore, KnownPieces& ioKnown,
                          const std::function<void()>& iPoll, const std::function<Message_ProgressRange()>& iProgress);

}  // namespace middles
