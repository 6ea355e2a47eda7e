#include "Meshes/PlaneMeshing.h"

#include <cmath>
#include <vector>

#include "Meshing/FlatTriangles.h"

void QORPlaneTriangulation::buildBaseTriangulation() {
  const Handle(BRepMesh_DataStructureOfDelaun)& mesh = getStructure();
  std::vector<gp_XY> points;
  for (int i = 1; i <= mesh->NbNodes(); i++) points.push_back(mesh->GetNode(i).Coord());
  const QORFlatTriangles triangulation(points);
  for (const auto& one : triangulation.GetTriangles()) {
    int sides[3];
    bool areForward[3];
    for (size_t k = 0; k < 3; k++) {
      const int side = mesh->AddLink(BRepMesh_Edge(one[k] + 1, one[(k + 1) % 3] + 1, BRepMesh_Free));
      sides[k] = std::abs(side), areForward[k] = side > 0;
    }
    mesh->AddElement(BRepMesh_Triangle(sides, areForward, BRepMesh_Free));
  }
}
