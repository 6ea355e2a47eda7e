// For the test of the package: an application asks where the walls of a bracket meet.
#include <iostream>
#include <memory>

#include "Geometry/Factory.h"
#include "Operators/Assemble.h"
#include "Operators/Primitives.h"
#include "QORAutoMidSurfaceOpe.h"

int main() {
  QORGeoFactory factory;
  const auto box = [&](const QORMathPoint& corner, double x, double y, double z) {
    QORSolidCuboid cuboid(&factory, QORTopData(), corner, {corner[0] + x, corner[1], corner[2]},
                          {corner[0], corner[1] + y, corner[2]}, {corner[0], corner[1], corner[2] + z});
    cuboid.Run();
    return cuboid.GetResult();
  };
  const std::unique_ptr<QORTopOperator> bracket(
      QORPGMCreateDynBoolean(&factory, QORTopData(), 1, box({0, 0, 0}, 50, 30, 2), box({0, 0, 0}, 2, 30, 40)));
  bracket->Run();
  const std::unique_ptr<QORAutoMidSurfaceOpe> middle(
      QORCreateAutoMidSurfaceOperator(&factory, QORTopData(), bracket->GetResult()));
  middle->Run();
  int walls = 0;
  for (const QORAutoMidSurfaceArc* arc : middle->GetGraph()->ListArcs())
    walls += arc->GetFlag() == QORAutoMidSurfaceArc::Pair;
  std::cout << walls << " walls, " << middle->GetPatterns(QORAutoMidSurfaceGraph::LJunction).Size() << " corner, "
            << middle->GetJunctionSets().Size() << " set, "
            << middle->GetMacroPatterns(QORAutoMidSurfaceGraph::MacroHullJunction).Size() << " hulls\n";
}
