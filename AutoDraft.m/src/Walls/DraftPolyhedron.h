#pragma once
// The mesh of a solid, in which the draft looks for what is in the way of its walls, and of the mold.
#include <memory>
#include <unordered_map>
#include <vector>

#include "Meshes/TriangleTree.h"

class QORBody;
class QORFace;

/// What is known of a triangle.
struct QORAutoDraftPolyhedronTriangleAttribute {
  QORFace* face;
  double area;
  QORMathVector normal;  // out of the matter, of unit length
};

/// The triangles of one face.
struct QORAutoDraftCloudFaceAttribute {
  std::vector<int> triangles;
};

struct QORAutoDraftPolyhedron {
  QORAutoDraftPolyhedron(QORBody* iSolid, double iSag);
  std::vector<QORTriangleTree::Triangle> triangles;  // numbered from 1; none without an area
  std::vector<QORAutoDraftPolyhedronTriangleAttribute> attributes;
  std::unordered_map<QORFace*, QORAutoDraftCloudFaceAttribute> faces;
};

/// The same with its triangles sorted by place: what lies along a line or in a box is found without asking all of them.
class QORAutoDraftPolyhedronInRegularGrid {
 public:
  explicit QORAutoDraftPolyhedronInRegularGrid(QORBody* iSolid);

  double GetSag() const { return _sag; }
  const QORTriangleTree* GetTree() const { return _tree.get(); }  // null: nothing could be meshed
  const QORAutoDraftPolyhedronTriangleAttribute& GetAttribute(int iTriangle) const {
    return _attributes[size_t(iTriangle) - 1];
  }
  std::vector<int> GetTrianglesOf(QORFace* iFace) const;

 private:
  double _sag;
  std::unique_ptr<QORTriangleTree> _tree;
  std::vector<QORAutoDraftPolyhedronTriangleAttribute> _attributes;
  std::unordered_map<QORFace*, QORAutoDraftCloudFaceAttribute> _faces;
};
