#pragma once
#include <array>

#include "Support/Shapes.h"

namespace Shapes {

/// A box with its edges rounded at once, but for those of radius 0. A free-form face closes each upper corner.
QORExport QORBody* RoundedBox(QORGeoFactory* iFactory, double iUpright, double iTop, double iBottom,
                              const std::array<double, 3>& iSize = {40, 30, 20});

/// The same with two radii at the top, of the edges along x and along y, and its upright edge over the origin sharp if
/// wanted.
struct Rounds {
  double alongX, alongY, upright, bottom = 0;
  bool hasSharpEdge = false;
};
QORExport QORBody* RoundedBox(QORGeoFactory* iFactory, const Rounds& iRounds,
                              const std::array<double, 3>& iSize = {40, 30, 20});

/// A box 10 x 20 x 30 with one upright edge rounded, by a radius that grows from one end to the other.
QORExport QORBody* BoxWithWideningRound(QORGeoFactory* iFactory, double iFrom, double iTo);
/// The same with another one along the upper edge of 20. Both are widest in the corner where they meet.
QORExport QORBody* BoxWithWideningRounds(QORGeoFactory* iFactory, double iNarrow, double iWide);

/// A prism over a regular polygon round the z axis, from `iBottom` to `iTop`. Its sides are as far from the axis as
/// `iInner`, its upright and its upper edges are rounded.
QORExport QORBody* RoundedPrism(QORGeoFactory* iFactory, int iCorners, double iInner, double iBottom, double iTop,
                                double iUpright, double iUpper);

/// A block 40 x 30 x 12 without its quarter beyond x = 15 and y = 15. In the inner corner there the upright edge is
/// rounded, and so are the two upper edges beside it.
QORExport QORBody* BlockWithRoundedNotch(QORGeoFactory* iFactory, double iUpright, double iUpper);

/// A block, 20 wide on either end and 10 high. It is widest at half its height or at its foot; to there its sides lean
/// by an angle in degrees, and so do the rounds of 2 between them.
QORExport QORBody* LeaningBlock(QORGeoFactory* iFactory, bool iLeansToBothEnds, double iAngle = 1);

/// A block 15 high over the corners (0, 0), (30, 0), (30, 20) and (4, 20); its top lies 2 farther along x. Of the edges
/// that meet in the origin the first one is rounded by 1, the others by 3.
QORExport QORBody* SkewBlockWithRoundedCorner(QORGeoFactory* iFactory);

}  // namespace Shapes
