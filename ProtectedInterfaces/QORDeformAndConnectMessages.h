#pragma once
// What the deformation of a part of a body tells its caller.
#include "Base/MessageTable.h"

inline const QORMessageKey QORDeformNothingThere("TopOpInDeformNothingThere", "The body to deform is empty.");
inline const QORMessageKey QORDeformNothingKnown(
    "TopOpInDeformNothingKnown", "Nothing says where the body goes: it needs a source and a target, or a fixed rim.");
inline const QORMessageKey QORDeformNotAlike("TopOpInDeformNotAlike",
                                             "The source and its target do not correspond: their cells differ.");
inline const QORMessageKey QORDeformForeignFaces("TopOpInDeformForeignFaces",
                                                 "These faces are no part of the body to deform.");
inline const QORMessageKey QORDeformNotConnected("TopOpInDeformNotConnected",
                                                 "The deformed faces do not meet the rest of the body any more.");
inline const QORMessageKey QORDeformSolidOpened("TopOpInDeformSolidOpened",
                                                "The result is the skin of the solid, no solid.");
