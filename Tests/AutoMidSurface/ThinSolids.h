#pragma once
// Thin solids whose middle is easy to compute by hand.
#include <algorithm>

#include "Support/Combined.h"
#include "Support/Measures.h"
#include "Support/Shapes.h"

namespace ThinSolids {

inline QORBody* Plate(QORGeoFactory* iFactory) { return Shapes::Box(iFactory, 100, 60, 2); }
/// Legs 50 and 40 outside, 2 thick, 30 wide.
inline QORBody* Bracket(QORGeoFactory* iFactory) {
  return Shapes::Bar(iFactory, {{0, 0, 0}, {50, 0, 0}, {50, 0, 2}, {2, 0, 2}, {2, 0, 40}, {0, 0, 40}, {0, 0, 0}},
                     {0, 30, 0});
}
/// 60 x 40 x 30 outside, 2 thick, without a lid.
inline QORBody* OpenBox(QORGeoFactory* iFactory) {
  return Shapes::Combined(iFactory, 3, Shapes::Box(iFactory, 60, 40, 30), Shapes::Box(iFactory, 56, 36, 30, {2, 2, 2}));
}
/// From 2 to 4 thick, alike about the plane z = 0.
inline QORBody* Wedge(QORGeoFactory* iFactory) {
  return Shapes::Bar(iFactory, {{0, 0, -1}, {100, 0, -2}, {100, 0, 2}, {0, 0, 1}, {0, 0, -1}}, {0, 60, 0});
}
/// A plate like the first one, below the plane z = 0, and on it, along the y axis, a half-round ridge of radius 3.
inline QORBody* PlateWithRidge(QORGeoFactory* iFactory) {
  QORBody* const bar =
      Shapes::Moved(iFactory, Shapes::Cylinder(iFactory, 3, 60), {0, 0, 0}, QORMathVector(1, 0, 0), -QORPIBY2);
  QORBody* const ridge = Shapes::Combined(iFactory, 2, bar, Shapes::Box(iFactory, 20, 60, 20, {-10, 0, 0}));
  return Shapes::Combined(iFactory, 1, Shapes::Box(iFactory, 100, 60, 2, {-50, 0, -2}), ridge);
}
/// 30 x 40, flat below, on the plane z = 0; above a vault of radius 100, 3 thick in the midst, where x = 0.
inline QORBody* VaultedPlate(QORGeoFactory* iFactory) {
  QORBody* const bar = Shapes::Moved(iFactory, Shapes::Cylinder(iFactory, 100, 60, {0, 97, 0}), {0, 0, 0},
                                     QORMathVector(1, 0, 0), -QORPIBY2);
  return Shapes::Combined(iFactory, 2, bar, Shapes::Box(iFactory, 30, 40, 20, {-15, 10, 0}));
}

/// Of each face, the smallest first.
inline std::vector<double> AreasOf(QORBody* iBody) {
  std::vector<double> areas;
  for (QORFace* face : iBody->GetFaces()) areas.push_back(Measures::Area(face));
  std::ranges::sort(areas);
  return areas;
}

}  // namespace ThinSolids
