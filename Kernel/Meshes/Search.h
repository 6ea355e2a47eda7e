#pragma once
#include <memory>
#include <vector>

#include "Maths/Numerics.h"
#include "Maths/Tolerance.h"
#include "Meshes/PolyMesh.h"

class QORMathBox;
class QORTriangleTree;

/// The triangles of a mesh as they are now, prepared for many questions.
class QORExport QORPolyPointMeshDistanceAccelerator {
 public:
  /// Those that the iterator gives; null = all.
  explicit QORPolyPointMeshDistanceAccelerator(const QORIPolyMesh* iMesh, QORIPolyMeshTriangleIterator* iTriangles = 0);
  virtual ~QORPolyPointMeshDistanceAccelerator();
  const QORTriangleTree& GetTree() const { return *_tree; }

 private:
  std::unique_ptr<QORTriangleTree> _tree;
};

/// Nearest triangle to a point. Usable as a base.
class QORExport QORPolyPointMeshDistance {
 public:
  /// Lengths up to which a foot counts as lying on a corner and on a side.
  QORPolyPointMeshDistance(double iResolution, double iEpsilon) : _resolution(iResolution), _epsilon(iEpsilon) {}
  virtual ~QORPolyPointMeshDistance() = default;
  // Negative when there is no triangle; the record stays as it was.
  long Run(const QORMathPoint& iPoint, const QORIPolyMesh* iMesh, QORIPolyMeshTriangleIterator* iTriangles,
           QORPolyPointDistance& oDistance) const;
  long Run(const QORMathPoint& iPoint, const QORPolyPointMeshDistanceAccelerator* iAccelerator,
           QORPolyPointDistance& oDistance) const;

 private:
  double _resolution, _epsilon;
};

/// Triangles near a point.
class QORExport QORPolySPMeshPointDistOptimizer {
 public:
  QORPolySPMeshPointDistOptimizer(const QORIPolyMesh* iMesh, const QORMathBox& iBox, int iDepth);
  ~QORPolySPMeshPointDistOptimizer();
  /// Appends, in ascending order, at least all those that come closer than the radius.
  void DoCubeProcess(const QORMathPoint& iPoint, double iRadius, QORRawCollint& ioTriangles) const;

 private:
  std::unique_ptr<QORTriangleTree> _tree;
};

class QORExport QORPolyMeshVertexKDTree {
 public:
  explicit QORPolyMeshVertexKDTree(const QORIPolyMesh* iMesh);
  ~QORPolyMeshVertexKDTree();
  int GetNearestVertex(const QORMathPoint& iPoint, double iRadius) const;  // 0 = none within the radius

 private:
  std::unique_ptr<QORTriangleTree> _tree;
};

class QORExport QORPolyRayTriangleIntersector {
 public:
  explicit QORPolyRayTriangleIntersector(double iSquareLengthEpsilon) : _epsilon(iSquareLengthEpsilon) {}
  /// Where the line meets the triangle, from either side: origin + t × direction. Sides and corners belong to it, and
  /// so does what lies no farther outside than the epsilon. t may be negative.
  bool Run(const QORMathPoint& iOrigin, const QORMathVector& iDirection, const QORMathPoint& iA, const QORMathPoint& iB,
           const QORMathPoint& iC, double& oT) const;

 private:
  double _epsilon;
};

// Boxes in a binary tree.

/// A box in single precision, never smaller than the one it comes from.
struct QORExport QORPolyBoxf {
  float low[3], high[3];
  QORPolyBoxf() = default;
  explicit QORPolyBoxf(const QORMathBox& iBox);
  void Add(const QORPolyBoxf& iBox);
};

class QORExport QORPolyAABBTreeNodeAttribute {
 public:
  virtual ~QORPolyAABBTreeNodeAttribute() = default;
};

class QORExport QORPolyAABBTreeNode {
 public:
  explicit QORPolyAABBTreeNode(const QORMathBox& iBox) : _box(iBox) {}
  QORPolyAABBTreeNode(QORPolyAABBTreeNode* iFirst, QORPolyAABBTreeNode* iSecond);  // round two others
  const QORPolyBoxf& GetBox() const { return _box; }
  QORPolyAABBTreeNode* GetParent() const { return _parent; }  // null at the root
  QORPolyAABBTreeNode* GetFirstChild() const { return _children[0]; }
  QORPolyAABBTreeNode* GetSecondChild() const { return _children[1]; }
  QORPolyAABBTreeNodeAttribute* GetAttribute() const { return _attribute.get(); }
  void SetAttribute(QORPolyAABBTreeNodeAttribute* iAttribute) { _attribute.reset(iAttribute); }  // takes it over

 private:
  QORPolyBoxf _box;
  QORPolyAABBTreeNode *_parent = nullptr, *_children[2] = {nullptr, nullptr};
  std::unique_ptr<QORPolyAABBTreeNodeAttribute> _attribute;
};
QORDeclareListPtr(QORPolyAABBTreeNode);

class QORExport QORPolyAABBTree {
 public:
  QORPolyAABBTree(QORPolyAABBTreeNode* iRoot, QORListPtrQORPolyAABBTreeNode& iNodes);  // takes over the nodes
  QORPolyAABBTree(const QORPolyAABBTree&) = delete;
  virtual ~QORPolyAABBTree();
  QORPolyAABBTreeNode* GetRoot() const { return _root; }

 private:
  QORPolyAABBTreeNode* _root;
  QORListPtrQORPolyAABBTreeNode _nodes;
};

class QORExport QORPolyAABBTreeBuilder {
 public:
  virtual ~QORPolyAABBTreeBuilder() = default;
  virtual QORPolyAABBTreeNode* Insert(const QORMathBox& iBox) = 0;  // a leaf of the tree to come
  virtual QORPolyAABBTree* Build() = 0;                             // the caller's; null without leaves
};

class QORExport QORPolyAABBTreeBuilderImpl : public QORPolyAABBTreeBuilder {
 public:
  explicit QORPolyAABBTreeBuilderImpl(const QORTolerance&) {}
  ~QORPolyAABBTreeBuilderImpl() override;
  QORPolyAABBTreeNode* Insert(const QORMathBox& iBox) override;
  QORPolyAABBTree* Build() override;

 private:
  std::vector<QORPolyAABBTreeNode*> _leaves;
};
