#pragma once
#include <memory>
#include <mutex>
#include <vector>

#include "Base/Collection.h"
#include "Maths/Boxes.h"
#include "QORWallThicknessStatistics.h"

class QORPolyPointMeshDistanceAccelerator;
class QORTolerance;
class QORVUXOutput;

QORDeclareListPtr(QORPGMWallThicknessPolyhedralFace);

class QORExport QORWallThicknessPolyhedralFace : public QORPGMWallThicknessPolyhedralFace {
  QORVUXDeclarePool(QORWallThicknessPolyhedralFace);

 public:
  explicit QORWallThicknessPolyhedralFace(QORIPolyMesh* iMesh);  // adds a reference; null is allowed
  ~QORWallThicknessPolyhedralFace() override;
  const QORIPolyMesh* GetMesh() const override { return _mesh; }
  QORIPolyMesh* GetPolyMesh() override { return _mesh; }
  VertexAttribute* GetVertexAttribute(int iVertex) const override;
  void SetCloseToSharpEdge(unsigned char iYes) override { _closeToSharpEdge = iYes; }
  unsigned char IsCloseToSharpEdge() const override { return _closeToSharpEdge; }
  void SetVertexAttribute(int iVertex, VertexAttribute* iAttribute) override;

 private:
  QORWallThicknessPolyhedralFace(const QORWallThicknessPolyhedralFace&) = delete;
  QORIPolyMesh* _mesh;
  QORRawCollPV _attributes;  // by vertex
  unsigned char _closeToSharpEdge = 0;
};

/// What an analysis hands over. The caller deletes it.
class QORExport QORWallThicknessPolyhedralBody : public QORPGMWallThicknessPolyhedralBody {
  QORVUXDeclarePool(QORWallThicknessPolyhedralBody);

 public:
  explicit QORWallThicknessPolyhedralBody(const QORTolerance& iTolerance);
  ~QORWallThicknessPolyhedralBody() override;
  int GetNbFaces() const override { return _faces.Size(); }
  void GetFace(int iIndex, QORPGMWallThicknessPolyhedralFace*& oFace) override { oFace = _faces[iIndex]; }
  QORWallThicknessPolyhedralFace* GetFace(int iIndex) const;
  const QORMathBox& GetBoundingBox() const override { return _box; }
  long Project(const QORMathPoint& iPoint, double, FaceTrianglePoint& oPoint) const override;
  long GetThickness(const FaceTrianglePoint& iPoint, double& oThickness) const override;
  long GetNormal(const FaceTrianglePoint& iPoint, QORMathVector& oNormal) const override;
  double GetThicknessNearPoint(const QORMathPoint& iPoint) const override;
  double GetMaxThickness() const override { return _statistics->GetMaxThickness(); }
  double GetMinThickness() const override { return _statistics->GetMinThickness(); }
  /// How thin the walls are, corners left out: towards a sharp edge every wall ends, so that the least of all values is
  /// 0 there. Where: a place on the thinnest wall. -1 when there is nothing but corners.
  double GetThinnestWall(QORMathPoint* oWhere = 0) const;
  void AddFace(QORPGMWallThicknessPolyhedralFace* iFace) override;
  long Absorb(QORPGMWallThicknessPolyhedralBody& ioOther) override;
  void DumpOutputExt(QORVUXOutput& ioOut) const;

 private:
  QORWallThicknessPolyhedralBody(const QORWallThicknessPolyhedralBody&) = delete;
  const QORPolyPointMeshDistanceAccelerator& Accelerator(int iFace) const;

  QORListPtrQORPGMWallThicknessPolyhedralFace _faces;
  QORMathBox _box;
  std::unique_ptr<QORWallThicknessStatistics> _statistics;
  double _onCorner, _onSide;  // from the tolerance, which may go before the body does
  mutable std::mutex _building;
  mutable std::vector<std::unique_ptr<QORPolyPointMeshDistanceAccelerator>> _accelerators;  // made when asked for
};
