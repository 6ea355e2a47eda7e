#pragma once
#include "Support/Shapes.h"

namespace Shapes {

/// A quarter of a post that gets narrower towards its top, 1 high: at a share t of its profile it has the radius
/// 2 - t² and the height 2t - t². The borders of its round face run round it the long way, more than once, as
/// OpenCASCADE reads some files.
QORExport QORBody* MisledCorner(QORGeoFactory* iFactory);
/// A cylinder, radius 2 and height 3. On its side the upper circle and the line up to there from one side are told a
/// turn away from the rest, as OpenCASCADE reads some files.
QORExport QORBody* CylinderInTwoTurns(QORGeoFactory* iFactory);
/// A torus, radius 5 and tube 1, with one half of the border of its face told a turn away from the rest. All edges meet
/// in one vertex.
QORExport QORBody* TorusInTwoTurns(QORGeoFactory* iFactory);

}  // namespace Shapes
