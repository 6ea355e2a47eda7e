#include "Walls/StoodPart.h"

#include <BRep_Tool.hxx>
#include <algorithm>

#include "Ground/OwnAxes.h"
#include "Ground/ShapeGroups.h"
#include "Topology/OcctBridge.h"

namespace walls {

namespace {

cutting::StoodUp Stood(const TopoDS_Shape& iSolid) {
  constexpr double kSize = 350;  // found by trial: steps that hang on rounding lose a part or two in other sizes
  return cutting::StandUp(iSolid, cutting::FromLowest(iSolid, cutting::FindOwnAxes(iSolid, kSize)),
                          cutting::FaceOrder::AlongY);
}

}  // namespace

StoodPart::StoodPart(const TopoDS_Shape& iSolid, bool iIsStood)
    : _isStood(iIsStood),
      _copy(iIsStood ? Stood(iSolid) : cutting::StoodUp{iSolid, {}, {}}),
      _back(_copy.way.Inverted()),
      _pairing(_copy.shape) {
  std::vector<TopoDS_Shape> faces(size_t(_pairing.skin.Count()));
  for (const TopoDS_Shape& face : cutting::CellsOf(iSolid, TopAbs_FACE))
    for (const TopoDS_Shape& copy : iIsStood ? _copy.history.modified(face) : QORShapes{face})
      faces[size_t(_pairing.skin.Rank(copy))] = face;
  for (const TopoDS_Shape& face : faces) _faces.Add(face);
}

std::shared_ptr<const QORSkinMesh> StoodPart::BringBack(const std::shared_ptr<const SolidRays>& iRays,
                                                        const TopTools_IndexedMapOfShape& iFaces) const {
  std::vector<QORFace*> faces;
  for (int i = 1; i <= iFaces.Extent(); i++) faces.push_back(static_cast<QORFace*>(QOROcctBridge::FindCell(iFaces(i))));
  if (!_isStood)
    return std::make_shared<const QORSkinMesh>(std::shared_ptr<const QORShapeMesh>(iRays, &iRays->GetMesh()),
                                               std::shared_ptr<const QORTriangleTree>(iRays, &iRays->GetTree()), faces);
  auto mesh = std::make_shared<QORShapeMesh>(iRays->GetMesh());
  for (QORShapeMesh::Vertex& vertex : mesh->vertices) _back.Transforms(vertex.point);
  if (_back.IsNegative())  // a mirror turns them over
    for (QORShapeMesh::Triangle& triangle : mesh->triangles)
      std::swap(triangle.corners[1], triangle.corners[2]), std::swap(triangle.uv[1], triangle.uv[2]);
  return std::make_shared<const QORSkinMesh>(std::move(mesh), nullptr, faces);
}

}  // namespace walls
