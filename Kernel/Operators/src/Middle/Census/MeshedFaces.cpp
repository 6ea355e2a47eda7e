#include "Middle/Census/MeshedFaces.h"

#include <TopExp.hxx>
#include <utility>

#include "Ground/ShapeGroups.h"

namespace middles {

void MeshedFaces::Add(const TopoDS_Shape& iFaces, const QORShapeMeshLimits& iLimits) {
  const QORShapeMesh mesh = QORMeshShape(iFaces, iLimits);
  std::vector<Part> parts(mesh.faces.Extent(), {iLimits.sag, {}, {}});
  std::vector<std::pair<int, int>> numbers(mesh.vertices.size(), {0, 0});  // face that had it last, and its rank there
  for (QORShapeMesh::Triangle triangle : mesh.triangles) {
    Part& part = parts[triangle.face - 1];
    for (int& corner : triangle.corners) {
      auto& [face, number] = numbers[corner];
      if (face != triangle.face) {
        face = triangle.face, number = int(part.vertices.size());
        part.vertices.push_back(mesh.vertices[corner]);
      }
      corner = number;
    }
    part.triangles.push_back(triangle);
  }
  for (int i = 1; i <= mesh.faces.Extent(); i++)
    _parts.Bind(mesh.faces(i), std::make_shared<const Part>(std::move(parts[i - 1])));
}

QORShapeMesh MeshedFaces::Of(const TopoDS_Shape& iShape, const QORShapeMeshLimits& iLimits) {
  QORShapeMesh all;
  TopExp::MapShapes(iShape, TopAbs_FACE, all.faces);
  QORShapes missing;
  for (int i = 1; i <= all.faces.Extent(); i++)
    if (const auto* const part = _parts.Seek(all.faces(i)); !part || (*part)->sag != iLimits.sag)
      missing.push_back(all.faces(i).Oriented(TopAbs_FORWARD));
  if (!missing.empty()) Add(cutting::Together(missing), iLimits);
  for (int i = 1; i <= all.faces.Extent(); i++) {
    const Part& part = *_parts.Find(all.faces(i));
    const int first = int(all.vertices.size());
    all.vertices.insert(all.vertices.end(), part.vertices.begin(), part.vertices.end());
    for (QORShapeMesh::Triangle triangle : part.triangles) {
      triangle.face = i;
      for (int& corner : triangle.corners) corner += first;
      if (all.faces(i).Orientation() == TopAbs_REVERSED)
        std::swap(triangle.corners[1], triangle.corners[2]), std::swap(triangle.uv[1], triangle.uv[2]);
      all.triangles.push_back(triangle);
    }
    if (part.triangles.empty()) all.missing.push_back(i);
  }
  return all;
}

void MeshedFaces::NoteCopy(const TopoDS_Shape& iOriginal, const TopoDS_Shape& iCopy) {
  TopTools_IndexedMapOfShape originals, copies;
  TopExp::MapShapes(iOriginal, TopAbs_FACE, originals), TopExp::MapShapes(iCopy, TopAbs_FACE, copies);
  for (int i = 1; i <= originals.Extent() && originals.Extent() == copies.Extent(); i++)
    if (const auto* const part = _parts.Seek(originals(i))) _parts.Bind(copies(i), std::shared_ptr(*part));
}

double MeshedFaces::GetArea(const TopoDS_Shape& iFace) const {
  const auto* const part = _parts.Seek(iFace);
  double twice = 0;
  if (part)
    for (const QORShapeMesh::Triangle& triangle : (*part)->triangles) {
      const auto corner = [&](int i) { return (*part)->vertices[size_t(triangle.corners[i])].point; };
      twice += (corner(1) - corner(0)).CrossMagnitude(corner(2) - corner(0));
    }
  return twice / 2;
}

}  // namespace middles
