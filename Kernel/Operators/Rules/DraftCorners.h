#pragma once
#include <array>
#include <vector>

#include "Maths/PointVector.h"

/// What is to be made where the lines end from which inclined surfaces hang. Normals point out of the part; widths are
/// multiples of how far the surfaces stand out from their walls where they end. Where nothing is ordered, or the walls
/// of a corner are not inclined together, surfaces go on until they meet something.
struct QORDraftCorners {
  /// The surface with that normal goes on beyond its line, and is trimmed where it meets the next one.
  struct End {
    QORMathPoint point;
    QORMathVector normal;
    double width;          // 0: it ends on its ruling, which it shares with the next one
    bool isAlone = false;  // no other line ends there
  };
  /// Two surfaces end on their rulings, and a cone round the pulling direction joins these.
  struct Cone {
    QORMathPoint apex;
    std::array<QORMathVector, 2> normals;
  };
  /// A line gets too steep at a place: its surface goes on from there as a plane.
  struct Skin {
    QORMathPoint point;
    QORMathVector along;  // the line, towards the steep side
    double width;
  };
  /// Nothing hangs from the border between two places: the face above it goes on, out to the surfaces beside it.
  struct Fill {
    QORMathPoint high, low;
  };

  std::vector<End> ends;
  std::vector<Cone> cones;  // they hold over ends at the same place
  std::vector<Skin> skins;
  std::vector<Fill> fills;
};
