#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Message_ProgressRange.hxx>
#include <TopoDS_Face.hxx>

#include "Topology/ShapeHistory.h"
#include "Walls/Pairing.h"

namespace middles {

/// Faces or shells cut by each other, as faces. Those of one argument never meet, which would take most of the time.
/// `iWider`: times FuzzOf.
QORShapes CutByEachOther(const walls::Pairing& iPairing, const QORShapes& iSheets,
                         const Message_ProgressRange& iProgress, double iWider = 1);

/// So near to each other borders touch: 1e-4 of the thinnest wall.
double FuzzOf(const walls::Pairing& iPairing);

/// What edges leave of a face: its own ones as its border uses them, and inner ones, which divide it. Nothing when they
/// go round no area.
QORShapes AreasBetween(const TopoDS_Face& iFace, const QORShapes& iEdges);

/// Edges that end inside a face, as the foot of a rib does, are led on over it, straight to the next edge. So each edge
/// has a face on either side.
QORShapes DividedAlongInner(QORShapes iFaces, double iFuzzy);

}  // namespace middles
