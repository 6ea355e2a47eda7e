#pragma once
// A mesh that stays as it is, for questions on what lies where.
#include <memory>
#include <utility>
#include <vector>

#include "Maths/LinePlaneFrame.h"
#include "Meshes/TriangleTree.h"

/// Triangles and what is known of each. They are numbered from 1.
template <class TriangleAttribute>
struct QORAutoBaseStaticPolyhedron {
  std::vector<QORTriangleTree::Triangle> triangles;
  std::vector<TriangleAttribute> attributes;

  void AddTriangle(const QORMathPoint& iA, const QORMathPoint& iB, const QORMathPoint& iC,
                   const TriangleAttribute& iAttribute) {
    triangles.push_back({iA, iB, iC, int(triangles.size()) + 1});
    attributes.push_back(iAttribute);
  }
};

/// The same with its triangles sorted by place: what lies along a line or in a box is found without asking all of them.
template <class TriangleAttribute>
class QORAutoBasePolyhedronInGrid {
 public:
  explicit QORAutoBasePolyhedronInGrid(QORAutoBaseStaticPolyhedron<TriangleAttribute> iMesh)
      : _attributes(std::move(iMesh.attributes)) {
    if (!iMesh.triangles.empty()) _tree = std::make_unique<QORTriangleTree>(std::move(iMesh.triangles));
  }
  const QORTriangleTree* GetTree() const { return _tree.get(); }  // null: nothing could be meshed
  const TriangleAttribute& GetAttribute(int iTriangle) const { return _attributes[size_t(iTriangle) - 1]; }

 private:
  std::unique_ptr<QORTriangleTree> _tree;
  std::vector<TriangleAttribute> _attributes;
};

/// The same in a frame of its own. A box round what runs askew through the model is tight there.
template <class TriangleAttribute>
class QORAutoBaseOrientedPolyhedronInGrid : public QORAutoBasePolyhedronInGrid<TriangleAttribute> {
 public:
  /// The mesh is in that frame already.
  QORAutoBaseOrientedPolyhedronInGrid(QORAutoBaseStaticPolyhedron<TriangleAttribute> iMesh,
                                      const QORMathTransformation& iFromModel)
      : QORAutoBasePolyhedronInGrid<TriangleAttribute>(std::move(iMesh)), _fromModel(iFromModel) {}
  const QORMathTransformation& GetTransformation() const { return _fromModel; }

 private:
  QORMathTransformation _fromModel;
};
