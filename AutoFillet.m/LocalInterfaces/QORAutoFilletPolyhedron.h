#pragma once
#include <array>
#include <memory>
#include <vector>

#include "Maths/Boxes.h"
#include "Meshes/TriangleTree.h"
#include "Topology/Objects.h"

/// What a triangle is tagged with.
struct QORAutoFilletPolyhedronTriangleAttribute {
  QORFace* face;
};

/// The triangles of a body. Those of neighbours have the corners on their common edges in common.
struct QORAutoFilletPolyhedron {
  static constexpr double kAngle = 0.2;
  /// Neighbouring triangles of a bent face turn by the angle at most, whatever its radius.
  QORAutoFilletPolyhedron(QORBody* iBody, double iSag, double iAngle = kAngle);
  /// For a passing question, made sooner: only those within some boxes, or all where there are none.
  QORAutoFilletPolyhedron(QORBody* iBody, const std::vector<QORMathBox>& iWhere, double iSag, double iAngle = kAngle);
  std::vector<QORTriangleTree::Triangle> triangles;  // numbered from 1; none for faces that cannot be meshed
  std::vector<QORAutoFilletPolyhedronTriangleAttribute> attributes;  // of each of them
};

/// The same, to be found by their place.
class QORAutoFilletPolyhedronInRegularGrid {
 public:
  explicit QORAutoFilletPolyhedronInRegularGrid(const QORAutoFilletPolyhedron& iMesh);
  const QORTriangleTree* GetTree() const { return _tree.get(); }  // null: nothing could be meshed
  QORFace* GetFace(const QORTriangleTree::Triangle& iTriangle) const {
    return _attributes[size_t(iTriangle.number) - 1].face;
  }

 private:
  std::unique_ptr<QORTriangleTree> _tree;
  std::vector<QORAutoFilletPolyhedronTriangleAttribute> _attributes;  // by triangle
};

/// Two faces that cross each other, or that come nearer to each other than triangles can tell, without being
/// neighbours.
struct FaceMeeting {
  enum Kind { Apart, Near, Crossing };
  std::array<QORFace*, 2> faces;
  Kind kind;
};
/// Of each pair, one is among the given faces.
std::vector<FaceMeeting> FindMeetings(QORBody* iBody, const QORListPtrQORCell& iFaces, double iSag);
