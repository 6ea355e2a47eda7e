#include "Meshes/PlaneMeshing.h"

#include <Bnd_Box2d.hxx>
#include <random>
#include <vector>

void QORHullTriangulation::buildBaseTriangulation() {
  // In sizes of the face: far more than rounding leaves of a flat piece of the hull, far less than a chord is long.
  constexpr double kApart = 1e-7;
  const Handle(BRepMesh_DataStructureOfDelaun)& nodes = getStructure();
  Bnd_Box2d box;
  std::vector<BRepMesh_Vertex> given;
  for (int i = 1; i <= nodes->NbNodes(); i++) {
    given.push_back(nodes->GetNode(i));
    box.Add(gp_Pnt2d(given.back().Coord()));
  }
  const double most = box.IsVoid() ? 0 : kApart * std::sqrt(box.SquareExtent());
  std::minstd_rand random;  // the same numbers each time
  const auto apart = [&] { return most * (2 * double(random() - random.min()) / double(random.max()) - 1); };
  for (size_t i = 0; i < given.size(); i++) {
    const double x = apart(), y = apart();
    nodes->SubstituteNode(
        int(i) + 1, BRepMesh_Vertex(given[i].Coord() + gp_XY(x, y), given[i].Location3d(), given[i].Movability()));
  }
  BRepMesh_DelabellaBaseMeshAlgo::buildBaseTriangulation();
  for (size_t i = 0; i < given.size(); i++) nodes->SubstituteNode(int(i) + 1, given[i]);
}
