#pragma once
#include "Support/Shapes.h"

/// Machined parts with some rounded edges, which run out over others.
namespace Shapes {

/// A boss 20 high with a radius of 15, its lower edge rounded by 3. From its axis an arm 8 high runs 40 along x, as
/// wide as the flat bottom of the boss, which goes on in that of the arm.
QORExport QORBody* LeverWithRoundedBoss(QORGeoFactory* iFactory);

/// A block 50 x 40 x 20 with a pocket right through it, 30 x 15 from (10, 15) on, with corners of radius 3.5. Its lower
/// edge is rounded by 3; beside it, as far as told, begins a step 6 high that runs along x.
QORExport QORBody* BlockWithRoundBesideStep(QORGeoFactory* iFactory, double iStrip);

/// A shaft 30 long with a radius of 10 and in its middle a groove, 1 wide and 1 deep.
QORExport QORBody* ShaftWithGroove(QORGeoFactory* iFactory);

/// A plate 24 x 15 x 4 with a boss on it, radius 3 and height 3, whose foot is rounded by 2. The side of the plate
/// touches the boss: a round of 0.4 between its upper edge and that side comes to a point there, at the top of the
/// foot. It leans off the foot by an angle in degrees, as rounds in files do.
QORExport QORBody* PlateBesideBoss(QORGeoFactory* iFactory, double iLean);

}  // namespace Shapes
