#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Shape.hxx>

#include "Middle/Census/MeshedFaces.h"
#include "Walls/Pairing.h"

namespace middles {

/// The middle with a strip between each two of its borders that run side by side through the matter and look at each
/// other: a wall goes on below a bead or a low rib, which part its side into fields, and over a step that is rounded.
/// Null where there are none. Notes which faces it copied.
TopoDS_Shape WithSlitsClosed(const walls::Pairing& iPairing, const TopoDS_Shape& iMiddle, double iThickness,
                             MeshedFaces& ioMeshed);
/// The same where a border runs along a part of the other one only, as that of a narrow tab beside its plate.
TopoDS_Shape WithPartsOfSlitsClosed(const walls::Pairing& iPairing, const TopoDS_Shape& iMiddle, double iThickness,
                                    MeshedFaces& ioMeshed);
/// The same where two walls end at a bevel, which cuts off the edge that they would have in common.
TopoDS_Shape WithBevels(const walls::Pairing& iPairing, const TopoDS_Shape& iMiddle, double iThickness,
                        MeshedFaces& ioMeshed);
/// The same where flat walls end a little before the lump that they lead to. Null where none does.
TopoDS_Shape WithEndsInLumps(const walls::Pairing& iPairing, const TopoDS_Shape& iMiddle, double iThickness,
                             MeshedFaces& ioMeshed);

}  // namespace middles
