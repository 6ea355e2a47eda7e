#pragma once
#include <memory>
#include <vector>

#include "Maths/LinePlaneFrame.h"
#include "Meshes/PolyMesh.h"

/// Puts points on a grid far finer than the model, so that a plane through one of them meets it exactly.
class QORExport QORPolyExactArithmetic {
 public:
  explicit QORPolyExactArithmetic(double iGrid) : _grid(iGrid) {}  // a power of two
  void Normalize(QORMathPoint& ioPoint) const;
  double GetGrid() const { return _grid; }

 private:
  double _grid;
};

class QORExport QORPolyMeshNormalizeUtils {
 public:
  /// Puts the vertices on a grid that fits the box. The caller deletes the arithmetic.
  static long NormalizeOperand(QORIPolyMesh* ioMesh, const QORMathBox& iBox, QORPolyExactArithmetic*& oArithmetic);
};

/// Where the vertices of a section lie. Counted.
class QORExport QORPolyPolygonVertex3DPositionLayer : public QORPolyRefCounted {
 public:
  long Get(int iVertex, QORMathPoint& oPoint) const;

 private:
  friend class QORPolyPlanarSectionOper;
  std::vector<QORMathPoint> _points;
};

/// The wires of a section. Its vertices count from 1, wire after wire; a closed wire ends with a copy of its first
/// vertex. Counted.
class QORExport QORPolyPolygon2D : public QORPolyRefCounted {
 public:
  int GetNbVertices() const { return _wires.empty() ? 0 : _wires.back().last; }
  int GetVertexIndex(int iVertex) const { return iVertex; }  // among the points of the section
  int GetNbBranchVertices() const { return _branches; }  // where more than two wires meet: the mesh is no surface there

 private:
  friend class QORPolyPlanarSectionOper;
  friend class QORPolyWireIter2D;
  friend class QORPolyWireVertexIter2D;
  struct Wire {
    int first, last;
  };
  std::vector<Wire> _wires;
  int _branches = 0;
};

/// for (QORPolyWireIter2D wires(polygon); wires.Next();)
///   for (QORPolyWireVertexIter2D vertices(wires); vertices.Next(vertex);) …
class QORExport QORPolyWireIter2D {
 public:
  explicit QORPolyWireIter2D(const QORPolyPolygon2D* iPolygon) : _polygon(const_cast<QORPolyPolygon2D*>(iPolygon)) {}
  int GetNbWires() const { return int(_polygon->_wires.size()); }
  bool Next() { return _at < GetNbWires() && ++_at > 0; }  // false at the end

 private:
  friend class QORPolyWireVertexIter2D;
  QORVar<QORPolyPolygon2D> _polygon;
  int _at = 0;
};
class QORExport QORPolyWireVertexIter2D {
 public:
  explicit QORPolyWireVertexIter2D(const QORPolyWireIter2D& iWire)
      : _next(iWire._polygon->_wires.at(iWire._at - 1).first), _last(iWire._polygon->_wires[iWire._at - 1].last) {}
  bool Next(int& oVertex) { return _next <= _last && (oVertex = _next++) > 0; }  // false at the end

 private:
  int _next, _last;
};

/// Cuts a mesh by planes, fast enough for one through each vertex. Triangles that lie in the plane count as above it:
/// the section runs round them.
class QORExport QORPolyPlanarSectionOper {
 public:
  explicit QORPolyPlanarSectionOper(const QORPolyExactArithmetic* iArithmetic);
  ~QORPolyPlanarSectionOper();
  void SetOperand(QORIPolyMesh* iMesh) { _mesh = iMesh; }
  void SetPlane(const QORMathPlane& iPlane) { _plane = iPlane; }
  /// No wire when the plane lies beside the mesh.
  long Run();
  /// Of the last run: the vertices of the polygon, then those of the mesh that the plane only touches.
  const QORListValQORMathPoint& GetPoints() const { return _points; }
  QORPolyPolygon2D* GetPolygon() const { return _polygon; }  // stays the operator's
  /// At once; polygon and positions are the caller's.
  long Run(QORIPolyMesh* iMesh, int, const QORMathPlane& iPlane, QORPolyPolygon2D*& oPolygon,
           QORPolyPolygonVertex3DPositionLayer*& oPositions);

 private:
  struct Operand;
  struct Cut;
  double _near;  // a vertex that close lies in the plane
  QORVar<QORIPolyMesh> _mesh;
  QORMathPlane _plane;
  std::unique_ptr<Operand> _operand;
  QORListValQORMathPoint _points;
  QORVar<QORPolyPolygon2D> _polygon;
  QORVar<QORPolyPolygonVertex3DPositionLayer> _positions;
};
