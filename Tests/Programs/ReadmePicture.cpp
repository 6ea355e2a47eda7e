// The picture in the README: halvo-readme-picture [path without ending, preset: pictures/MidSurface]. A tray with ribs,
// and beside it the surface in the middle of its walls, in a colour for each thickness.
#include <cmath>
#include <cstdio>
#include <filesystem>
#include <memory>

#include "../AutoMidSurface/ThinSolids.h"
#include "Base/Trace.h"
#include "Meshes/BodyPicture.h"
#include "QORAutoMidSurfaceOpe.h"
#include "Topology/Attributes.h"
#include "Topology/BodyBuilding.h"
#include "Topology/ShapeUtilities.h"

namespace {

// The floor and the walls are 3 thick, the two ribs 2, so that the picture shows both colours. The
// numbers 1 and 3 given to Combined() stand for adding and cutting, as the two helpers use them.
QORBody* Tray(QORGeoFactory* iFactory) {
  const auto add = [&](QORBody* iTo, QORBody* iPart) { return Shapes::Combined(iFactory, 1, iTo, iPart); };
  const auto cut = [&](QORBody* iFrom, QORBody* iPart) { return Shapes::Combined(iFactory, 3, iFrom, iPart); };
  // The inner box starts 3 above the bottom and reaches up to 33, past the rim at 30, which leaves
  // the tray open at the top.
  QORBody* tray = cut(Shapes::Box(iFactory, 120, 80, 30), Shapes::Box(iFactory, 114, 74, 30, {3, 3, 3}));
  // The ribs stand on the floor and reach from wall to wall, from 3 to 77; their tops are at 18.
  for (const double x : {40.0, 78.0}) tray = add(tray, Shapes::Box(iFactory, 2, 74, 15, {x, 3, 3}));
  // Goes from -2 to 8 and so right through the floor. With the radius 12 round 60 it stays between
  // the ribs.
  tray = cut(tray, Shapes::Cylinder(iFactory, 12, 10, {60, 40, -2}));
  // A notch in the front wall only. It begins at 20, above the ribs.
  return cut(tray, Shapes::Box(iFactory, 40, 10, 20, {40, -2, 20}));
}

/// Grey-blue where it is 3 thick, orange where it is 2.
void ColorByThickness(QORBody* ioMiddle) {
  for (QORFace* face : ioMiddle->GetFaces()) {
    double least = 0, most = 0, mean = 0;
    // A face without the attribute keeps the mean 0 and is coloured as a thin one.
    if (auto* const known = static_cast<QORMidSurfaceAttr*>(face->GetAttribute(&QORMidSurfaceAttr::_UAID)))
      known->GetThicknesses(least, most, mean);
    mean > 2.5 ? QORVUXDebug::PutColor(face, 5, 9, 13) : QORVUXDebug::PutColor(face, 15, 9, 3);
  }
}

}  // namespace

int main(int iCount, char** iArguments) {
  const std::string path = iCount > 1 ? iArguments[1] : "pictures/MidSurface";
  QORGeoFactory factory;
  QORBody* const solid = Tray(&factory);
  const std::unique_ptr<QORAutoMidSurfaceOpe> middle(QORCreateAutoMidSurfaceOperator(&factory, QORTopData(), solid));
  middle->SetAutoMaxThickness(1);
  middle->Run();
  // Ends before anything is written when the surface has gaps or failed.
  if (middle->GetStatus() != 0) return std::fprintf(stderr, "the middle is not whole\n"), 1;

  QORTransfoManager aside(QORMathVector(100, 100, 0), &factory);
  aside.Add(middle->GetResult());
  aside.Run();
  auto* const moved = static_cast<QORBody*>(aside.ReadImage(middle->GetResult()));
  for (QORFace* face : solid->GetFaces()) QORVUXDebug::PutColor(face, 12, 12, 12);
  // The faces are paired by position, which needs both bodies to list them in the same order. The
  // thicknesses must be on the moved faces before they are coloured by them.
  for (int i = 1; i <= moved->GetFaces().Size(); i++)
    middle->GetResult()->GetFaces()[i]->CopyAttributesTo(moved->GetFaces()[i]);
  ColorByThickness(moved);
  QORListPtrQORBody both;
  both.Append(solid), both.Append(moved);
  const bool done = QORBodyWritePicture(QORGMLumoShapeUtilities::CreateNewBodyByMergingBodyList(nullptr, both), path);
  // Only the picture is kept, not the shape file beside it.
  std::filesystem::remove(path + ".brep");
  return done ? 0 : 1;
}
