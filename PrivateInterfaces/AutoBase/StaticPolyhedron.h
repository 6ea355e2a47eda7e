#pragma once
#include <memory>
#include <vector>

#include "AutoBase/VoxelGrid.h"
#include "Maths/LinePlaneFrame.h"

class QORCldAttribute;
class QORCldPolygon;
class QORTriangleTree;

/// A compact copy of the triangles of a polygon, for queries. Vertices and triangles count from 1, without holes.
class QORExport QORAutoBaseStaticPolyhedron : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseStaticPolyhedron);

 public:
  /// Records that are kept are moved here from the polygon; who asked for them deletes them. The points are stored
  /// transformed. With a tree rays can be cast, among the triangles where they were. The caller deletes it; null for a
  /// polygon without vertices.
  static QORAutoBaseStaticPolyhedron* New(QORTopOracle* iOracle, QORCldPolygon* ioPolygon, double iMargin = 0,
                                          bool iKeepVertexRecords = false, bool iKeepTriangleRecords = false,
                                          const QORMathTransformation* iTransformation = 0, bool iBuildTree = false);
  ~QORAutoBaseStaticPolyhedron() override;

  const QORMathBox& GetBox() const { return _box; }  // of the points, half the margin wider on every side
  int GetNbVertices() const { return int(_points.size()); }
  int GetNbTriangles() const { return int(_triangles.size()); }
  const QORMathPoint& GetPosition(int iVertex) const;
  const int* GetCorners(int iTriangle) const;  // three vertices, in the order of the polygon
  QORCldAttribute* GetVertexRecord(int iVertex) const;
  QORCldAttribute* GetTriangleRecord(int iTriangle) const;

  /// First triangle along a ray of unit direction. False without a tree, and when nothing is met.
  bool CastRay(const QORMathPoint& iOrigin, const QORMathVector& iDirection, double& oDistance) const;

 private:
  struct Triangle {
    int corners[3];
  };
  explicit QORAutoBaseStaticPolyhedron(QORTopOracle* iOracle);

  QORMathBox _box;
  std::vector<QORMathPoint> _points;
  std::vector<Triangle> _triangles;
  std::vector<QORCldAttribute*> _vertexRecords, _triangleRecords;  // empty when they are not kept
  std::unique_ptr<QORTriangleTree> _tree;
};

/// A static polyhedron with its triangles in a grid.
class QORExport QORAutoBasePolyhedronInGrid : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBasePolyhedronInGrid);

 public:
  /// Takes over the polyhedron, unless the answer is null: when a step is no good.
  static QORAutoBasePolyhedronInGrid* New(QORTopOracle* iOracle, QORAutoBaseStaticPolyhedron* iPolyhedron,
                                          double iStepX, double iStepY, double iStepZ);
  const QORAutoBaseStaticPolyhedron& GetPolyhedron() const { return *_polyhedron; }
  const QORAutoBaseVoxelGrid& GetGrid() const { return *_grid; }

 protected:
  explicit QORAutoBasePolyhedronInGrid(QORTopOracle* iOracle) : QOROracleObject(iOracle) {}
  bool Fill(QORAutoBaseStaticPolyhedron* iPolyhedron, const QORMathBox& iBox, const double iSteps[3],
            const QORRawCollint* iExcluded);

 private:
  std::unique_ptr<QORAutoBaseStaticPolyhedron> _polyhedron;
  std::unique_ptr<QORAutoBaseVoxelGrid> _grid;
};

/// The same for points that were stored in a frame of their own.
class QORExport QORAutoBaseOrientedPolyhedronInGrid : public QORAutoBasePolyhedronInGrid {
  QORVUXDeclareMetaClass(QORAutoBaseOrientedPolyhedronInGrid);

 public:
  /// The box is that of the polyhedron in the model. Excluded triangles are not in the grid.
  static QORAutoBaseOrientedPolyhedronInGrid* Create(QORTopOracle* iOracle, QORAutoBaseStaticPolyhedron* iPolyhedron,
                                                     const QORMathBox& iBox, const QORMathTransformation& iToFrame,
                                                     const QORMathTransformation& iToModel, double iStepX,
                                                     double iStepY, double iStepZ, const QORRawCollint* iExcluded = 0);
  const QORMathBox& GetModelBox() const { return _modelBox; }
  const QORMathTransformation& GetToFrame() const { return _toFrame; }
  const QORMathTransformation& GetToModel() const { return _toModel; }

 private:
  explicit QORAutoBaseOrientedPolyhedronInGrid(QORTopOracle* iOracle) : QORAutoBasePolyhedronInGrid(iOracle) {}
  QORMathBox _modelBox;
  QORMathTransformation _toFrame, _toModel;
};
