#pragma once
#include "Support/Shapes.h"

/// Parts with thin walls, and with places that an offset by more than their thickness leaves out.
namespace Shapes {

/// A block 40 x 20 x 10 with a rib 6 wide and 1 high along its shorter way. The rib's upper edges are rounded by 1.
QORExport QORBody* BlockWithRoundedRib(QORGeoFactory* iFactory);

/// A tube with radii of 5 and 2 and a plate 4 x 10 beside it, joined by a web 1 thick, all 10 high.
QORExport QORBody* TubeOnWeb(QORGeoFactory* iFactory);

/// A plate 80 x 60 x 2 with a hole, and over that a round hood 3 thick with radii of 15 and 12, which reaches 21 high.
/// Where it stands on the plate it is rounded by 1.
QORExport QORBody* PlateWithHood(QORGeoFactory* iFactory);

/// An open tray 100 x 60 x 30. Its walls lean outwards by 1 degree outside and 3 inside, so they get thinner upwards;
/// the floor is 2 thick. All its edges but those of the rim are round, by 5 outside and 3 inside.
QORExport QORBody* TaperedTray(QORGeoFactory* iFactory);

/// An open tray 80 x 50 x 20 with walls of 1.5 and a floor of 2, rounded by 3 outside and sharp inside. On its floor,
/// round (30, 25), stands a hollow boss, radii of 5 and 3 and 13 high, whose bore goes through; a rib 2 thick and 10
/// high leads from it to the wall at x = 80.
QORExport QORBody* TrayWithBoss(QORGeoFactory* iFactory);

/// A plate 5 thick, 20 x 20 without the quarter 10 x 10 at x < 0, y < 0. Where that one's walls meet it is rounded by
/// 1, and so are the upper edges of these walls and of the round between them.
QORExport QORBody* PlateWithRoundedInnerCorner(QORGeoFactory* iFactory);

/// A sheet 0.6 thick, 20 wide and twice 20 long, bent round (0, -1.1) with radii of 0.5 and 1.1. Its flat parts and the
/// bend keep faces of their own also at the ends. At the upper one a notch 1 wide and 2 deep ends at the bend.
QORExport QORBody* NotchedSheet(QORGeoFactory* iFactory);

/// A block 20 x 22 x 15, below which a lead 1 thick and 2.3 wide comes out: 2 straight down, 3 at a slant of 0.3 rad, 3
/// back, and 2 straight down again. Its two sides are the same line side by side, so that all bends have a radius of
/// 0.95 outside and inside.
QORExport QORBody* BlockWithBentLead(QORGeoFactory* iFactory);

/// Two plates 2 thick, whose middles are 50 long and meet where the sine between them is 7/25. The sides part at 7 from
/// there, and meet at 7 on its other side.
QORExport QORBody* SharpSlant(QORGeoFactory* iFactory);

/// A block with two latches 5 wide and 1 thick that are flush with its side. They stand from 3.2 to 11.7 high, with a
/// bump of 0.5 on the other side: a slope from 5.5 to 6, straight up to 7, and back at 7.9.
QORExport QORBody* BlockWithLatches(QORGeoFactory* iFactory);

/// A plate 60 x 30, 3 thick over one half and 2 over the other. All edges of its top and bottom that lie level are
/// rounded with 0.4, but that at the foot of the step.
QORExport QORBody* SteppedRoundPlate(QORGeoFactory* iFactory);

/// A blade 10 m long, 6 m wide at its foot and 4 m at its tip, in facets between three sections that turn by 0.2 rad
/// each. It is up to half a metre thick, and 60 mm at its edges.
QORExport QORBody* FacetedBlade(QORGeoFactory* iFactory);

}  // namespace Shapes
