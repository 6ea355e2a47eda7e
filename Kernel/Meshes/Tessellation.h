#pragma once
#include <memory>
#include <vector>

#include "Meshes/CldPolygon.h"

class QORBody;
class QORSoftwareConfiguration;

/// How fine a mesh of a body must be.
class QORExport QORTessSettings {
 public:
  /// Largest distance to the surfaces, longest side (none when infinite or not positive), largest turn between
  /// neighbours. Mode 1: as many parameter lines as given across each face.
  QORTessSettings(double iSag, double iStep, double iAngle, int iMode, int iNbU, int iNbV, const char* iCaller);
  void SetStepMin(double iStep) { leastStep = iStep; }  // no shorter side is cut
  void SetSag1D(double iSag) { sagOnEdges = iSag; }     // largest distance to the edge curves
  void TemporaryActiveNewModeWithVersionning() {}

  const double sag, step, angle;
  const int linesInU, linesInV;  // 0 = free
  double leastStep = 0, sagOnEdges = 0;

  // Accepted, without effect.
  void SetTypeSortie(int) {}
  void SetDoctor(int) {}
};

/// One conforming mesh over all faces of a body, shell after shell; triangles face out of the matter. 0 good; 1 usable,
/// but a limit is missed somewhere; 3 some face has no mesh; 4 nothing could be meshed. The last two leave no
/// triangles. Triangle records: 1 puts a QORTessCldTessTriangleInfo on each triangle; vertex records: others than 0 put
/// full chains on the vertices. The caller deletes them.
QORExport long TesselateInCl(QORBody* iBody, const QORTessSettings& iSettings, QORCldPolygon* ioPolygon,
                             int iTriangleRecords, int iVertexRecords, int, QORSoftwareConfiguration* iConfiguration,
                             const char* iCaller);
/// All records on its vertices and triangles.
QORExport void QORDeleteTessRecords(QORCldPolygon& ioPolygon);

/// Place of a mesh vertex on a face.
class QORExport QORTessPolyMeshVertexUV {
 public:
  QORTessPolyMeshVertexUV(QORFace* iFace, double iU, double iV) : u(iU), v(iV), face(iFace) {}
  long EvalPoint(QORMathPoint& oPoint) const;
  /// Unit normal of the face, before its orientation in a shell; reverse: the opposite.
  long EvalNormal(QORMathVector& oNormal, unsigned char iReverse) const;

  double u, v;
  QORFace* face;
};

struct QORTessPolyMeshVertexEdge {
  double w;  // parameter on the curve of the edge
  QOREdge* edge;
};

/// Where a mesh vertex lies: one face; two on an edge or a seam; all around a vertex.
class QORExport QORTessPolyMeshVertexAttribute {
 public:
  /// Takes over the face records, not the array.
  static QORTessPolyMeshVertexAttribute* New(QORTessPolyMeshVertexUV** iFaces, int iCount);
  int GetNbFaces() const { return int(_faces.size()); }
  const QORTessPolyMeshVertexUV* GetFace(int iRank) const;  // null out of range
  void AddFace(QORFace* iFace, double iU, double iV) { _faces.emplace_back(iFace, iU, iV); }
  int GetNbEdges() const { return int(_edges.size()); }
  QORTessPolyMeshVertexEdge* GetEdge(int iRank);  // null out of range
  void AddEdge(double iParam, QOREdge* iEdge) { _edges.push_back({iParam, iEdge}); }
  QORVertex* GetVertex() const { return _vertex; }
  void SetVertex(QORVertex* iVertex) { _vertex = iVertex; }

 private:
  std::vector<QORTessPolyMeshVertexUV> _faces;
  std::vector<QORTessPolyMeshVertexEdge> _edges;
  QORVertex* _vertex = nullptr;
};

/// Records by mesh vertex. Owns them.
class QORExport QORTessPolyMeshVertexAttributeLayer {
 public:
  QORTessPolyMeshVertexAttributeLayer() = default;
  QORTessPolyMeshVertexAttributeLayer(const QORTessPolyMeshVertexAttributeLayer&) = delete;
  QORTessPolyMeshVertexAttribute* Get(int iVertex) const;  // null when there is none
  /// Null hands the former record over to the caller, who got it before; another record replaces and deletes it.
  void Set(int iVertex, QORTessPolyMeshVertexAttribute* iAttribute);
  int GetSize() const { return int(_attributes.size()); }

 private:
  std::vector<std::unique_ptr<QORTessPolyMeshVertexAttribute>> _attributes;
};

/// The same mesher for shared meshes, with the same answers.
class QORExport QORTessPolyMeshTessellator {
 public:
  long Compute(QORBody* iBody, const QORTessSettings& iSettings, int iRecords, QORIPolyMesh* ioMesh,
               QORTessPolyMeshVertexAttributeLayer* ioLayer, QORSoftwareConfiguration* iConfiguration,
               const char* iCaller);
  long Compute(QORBody* iBody, const QORTessSettings& iSettings, QORIPolyMesh* ioMesh,
               QORSoftwareConfiguration* iConfiguration, const char* iCaller);
  long ComputeLocal(QORBody* iBody, const QORTessSettings& iSettings, QORIPolyMesh* ioMesh,
                    QORSoftwareConfiguration* iConfiguration);
};
