#pragma once
#include <memory>
#include <vector>

#include "Meshes/Tessellation.h"
#include "QORWallThicknessMeasure.h"

/// What is known of a vertex of a thickness polyhedron.
class QORExport QORWallThicknessPolyhedronVertexAttribute {
 public:
  enum Kind {
    OnFrontier = -1,  // on an edge across which the surface goes on smoothly, or concave
    Ordinary = 0,
    Sharp = 1  // on a convex edge: the wall has no thickness there
  };
  /// Faces, edges and vertex of the body on which it lies; the first face rules.
  QORTessPolyMeshVertexAttribute* GetRecord() const { return _record.get(); }
  Kind GetKind() const { return _kind; }
  const QORWallThicknessMeasureList& GetMeasures() const { return _measures; }  // none before the first measure
  void SetMeasures(QORWallThicknessMeasureList iMeasures) { _measures = std::move(iMeasures); }

 private:
  friend class QORWallThicknessPolyhedron;
  std::unique_ptr<QORTessPolyMeshVertexAttribute> _record;
  Kind _kind = Ordinary;
  QORWallThicknessMeasureList _measures;
};

/// The triangles of a smooth component, on whose vertices the thickness is measured. Different vertices may be worked
/// on by different threads.
class QORExport QORWallThicknessPolyhedron {
 public:
  /// Takes over the records.
  QORWallThicknessPolyhedron(const QORWallThicknessCells& iCells, QORShell* iShell, QORIPolyMesh* iMesh,
                             QORTessPolyMeshVertexAttributeLayer& ioRecords, double iSag);
  const QORWallThicknessCells& GetCells() const { return _cells; }
  QORShell* GetShell() const { return _shell; }
  QORIPolyMesh* GetMesh() const { return _mesh; }  // its triangles face out of the matter
  double GetSag() const { return _sag; }           // how far its triangles may lie off the faces
  /// Null where the mesh has no vertex.
  QORWallThicknessPolyhedronVertexAttribute* GetVertexAttribute(int iVertex);
  const QORWallThicknessPolyhedronVertexAttribute* GetVertexAttribute(int iVertex) const;
  /// Where and along what to measure at a vertex, with no limit to the radius.
  QORWallThicknessSphereQuery GetQuery(int iVertex) const;

 private:
  void LookAround(int iVertex, QORMathVector& oOutwards, QORMathVector& oMiddle) const;

  const QORWallThicknessCells& _cells;
  QORShell* _shell;
  QORVar<QORIPolyMesh> _mesh;
  double _sag;
  std::vector<QORWallThicknessPolyhedronVertexAttribute> _vertices;
};

/// Makes thickness polyhedra of component bodies.
class QORExport QORWallThicknessPolyhedronFactory : public QOROracleObject {
  QORVUXDeclareMetaClass(QORWallThicknessPolyhedronFactory);

 public:
  QORWallThicknessPolyhedronFactory(QORTopOracle* iOracle, const QORWallThicknessCells& iCells)
      : QOROracleObject(iOracle), _cells(iCells) {}
  /// The caller deletes it. Null when the body is not one shell, or cannot be meshed. No longest side when it is not
  /// positive or infinite.
  QORWallThicknessPolyhedron* CreatePolyhedron(QORBody* iBody, double iSag, double iLongestSide);

 private:
  const QORWallThicknessCells& _cells;
};
