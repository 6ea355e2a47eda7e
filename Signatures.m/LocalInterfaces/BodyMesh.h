/*
 * Gives access by rank to the vertex, edge and face meshes of one body, with the counts taken from
 * cell lists kept beside the tessellation data.
 */
#pragma once
#include "TessMeshes.h"

/// The tessellation of a body, cell by cell.
class QORExport QORSignatureBodyMesh : public QORBodyMeshBase {
 public:
  QORSignatureBodyMesh(QORBody* iBody, QORSoftwareConfiguration* iConfiguration);
  int GetNbVertices() const override { return _vertices.Size(); }
  int GetNbEdges() const override { return _edges.Size(); }
  int GetNbFaces() const override { return _faces.Size(); }
  QORVertexMeshBase* GetVertexMesh(int iRank) const override;
  QOREdgeMeshBase* GetEdgeMesh(int iRank) const override;
  QORFaceMeshBase* GetFaceMesh(int iRank) const override;
  QORFace* GetFace(int iRank) const;
  int GetEdgeIndex(QOREdge* iEdge) const { return _edgeRanks.Locate(iEdge); }  // 0 = absent

 private:
  QORListPtrQORCell _vertices, _edges, _faces;
  // Stored ranks must not be 0, or GetEdgeIndex would report a present edge as absent.
  QORMapOfPtrToInt _edgeRanks;
  QORVar<TessBodyMeshData> _tessellation;
};
