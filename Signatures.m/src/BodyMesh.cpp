/*
 * Supplies the meshes of a body's vertices, edges and faces by rank. The constructor meshes the
 * body once and lists its cells; each getter then has the mesh of one cell made from that
 * tessellation, for the caller to release.
 */
#include "BodyMesh.h"

#include "Topology/Body.h"

QORSignatureBodyMesh::QORSignatureBodyMesh(QORBody* iBody, QORSoftwareConfiguration* iConfiguration)
    : _tessellation(QORTake(new TessBodyMeshData(iBody, iConfiguration))) {
  iBody->GetCells(0, _vertices), iBody->GetCells(1, _edges), iBody->GetCells(2, _faces);
  // Ranks follow the order of the list and start at 1: the third edge gets 3.
  for (QORCell* edge : _edges) _edgeRanks.Insert(edge, _edgeRanks.Size() + 1);
}

QORVertexMeshBase* QORSignatureBodyMesh::GetVertexMesh(int iRank) const {
  return _tessellation->CreateVertexMesh(_vertices[iRank]->CastToVertex());
}

QOREdgeMeshBase* QORSignatureBodyMesh::GetEdgeMesh(int iRank) const {
  return _tessellation->CreateEdgeMesh(_edges[iRank]->CastToEdge());
}

QORFaceMeshBase* QORSignatureBodyMesh::GetFaceMesh(int iRank) const {
  return _tessellation->CreateFaceMesh(GetFace(iRank));
}

QORFace* QORSignatureBodyMesh::GetFace(int iRank) const { return _faces[iRank]->CastToFace(); }
