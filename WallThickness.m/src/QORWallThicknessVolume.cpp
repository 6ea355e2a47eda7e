#include "QORWallThicknessVolume.h"

#include "QORWallThicknessCollidablePolyhedron.h"
#include "QORWallThicknessFrontierSupportSet.h"
#include "QORWallThicknessMessages.h"
#include "Topology/Objects.h"
#include "Topology/Places.h"
#include "Topology/Queries.h"
#include "WallThicknessSwitches.h"

QORVUXImplementMetaClass(QORWallThicknessVolume, QOROracleObject);

namespace {

/// Calls the job for the cells of the shells, each once for each shell.
template <class Job>
void ForEachCell(const QORListPtrQORShell& iShells, int iDimension, Job iJob) {
  for (QORShell* shell : iShells) {
    QORListPtrQORCell cells;
    QORVUXCheck(shell)->GetCells(iDimension, cells);
    for (QORCell* cell : cells) iJob(cell);
  }
}

/// A wall between two volumes has faces of both along its border: only those of these shells count.
QORListPtrQORFace FacesAlong(QOREdge* iEdge, const QORListPtrQORShell& iShells, QORBody* iBody) {
  QORListPtrQORFace all, own;
  QORTopTools::GetBorderedFaces(iBody, iEdge, all);
  for (QORFace* face : all)
    if (std::any_of(iShells.begin(), iShells.end(), [face](QORShell* shell) { return shell->Locate(face); }))
      own.Append(face);
  return own;
}

/// Edges between the facets of a faceted face bound one face only, and yet the surface goes on there.
bool IsFull(QOREdge* iEdge, const QORListPtrQORFace& iFaces) {
  return wallThicknessSwitches.fullEdges && iFaces.Size() == 1 && QORTopTools::IsAVUXPolyhedralTopology(iFaces[1]) &&
         iEdge->GetMeshBorderCode() == 0;
}

QORWallThicknessEdgeAttribute DescribeEdge(const QORTopOracle& iOracle, QOREdge* iEdge, const QORListPtrQORFace& iFaces,
                                           const QORWallThicknessCells& iCells) {
  if (iFaces.Size() < 2) return {};
  if (iFaces.Size() > 2) return {nullptr, nullptr, 1, 1};
  QORWallThicknessFace *const first = iCells.FindFace(iFaces[1]), *const second = iCells.FindFace(iFaces[2]);
  QORTopSharpness meeting;
  iEdge->GetSharpness(QORTopData(iOracle.GetSoftwareConfiguration()), iFaces[1], iFaces[2], meeting, first->GetShell());
  return {first, second, meeting.kind, meeting.convexity};
}

QORWallThicknessVertexAttribute DescribeVertex(QORVertex* iVertex, QORBody* iBody,
                                               const QORWallThicknessCells& iCells) {
  const std::unique_ptr<QORCellIterator> neighbours(QORVUXCheck(iVertex->CreateNeighbourIterator(iBody)));
  QORWallThicknessVertexAttribute vertex;
  while (QORCell* cell = neighbours->Next()) {
    if (QORWallThicknessFace* face = iCells.FindFace(cell)) vertex.faces.AppendUnique(face);
    const QORWallThicknessEdgeAttribute* edge = iCells.FindEdge(cell);
    if (edge && edge->kind == 1 && vertex.value != 1) vertex.value = edge->value;
  }
  return vertex;
}

/// Edges look at their faces, vertices at both.
QORWallThicknessCells DescribeCells(QORTopOracle* iOracle, const QORListPtrQORShell& iShells, QORBody* iBody) {
  QORWallThicknessCells cells;
  for (QORShell* shell : iShells) {
    QORListPtrQORCell faces;
    shell->GetCells(2, faces);
    for (QORCell* face : faces)
      cells.faces[face] = std::make_unique<QORWallThicknessFace>(iOracle, face->CastToFace(), shell);
  }
  ForEachCell(iShells, 1, [&](QORCell* edge) {
    if (!cells.FindEdge(edge))
      cells.edges[edge] =
          DescribeEdge(*iOracle, edge->CastToEdge(), FacesAlong(edge->CastToEdge(), iShells, iBody), cells);
  });
  ForEachCell(iShells, 0, [&](QORCell* vertex) {
    if (!cells.FindVertex(vertex)) cells.vertices[vertex] = DescribeVertex(vertex->CastToVertex(), iBody, cells);
  });
  return cells;
}

}  // namespace

QORWallThicknessVolume* QORWallThicknessVolume::New(QORTopOracle* iOracle, QORBody* iBody, QORCell* iVolume) {
  std::unique_ptr<QORWallThicknessVolume> volume(new QORWallThicknessVolume(iOracle));
  for (int i = 1; i <= iVolume->GetNbDomains(); i++)
    if (QORShell* shell = iVolume->GetDomain(i)->CastToShell()) volume->_shells.Append(shell);
  CheckClosed(volume->_shells, iBody);
  volume->_cells = DescribeCells(iOracle, volume->_shells, iBody);
  return volume.release();
}

QORWallThicknessVolume::QORWallThicknessVolume(QORTopOracle* iOracle) : QOROracleObject(iOracle) {}
QORWallThicknessVolume::~QORWallThicknessVolume() = default;

void QORWallThicknessVolume::CheckClosed(const QORListPtrQORShell& iShells, QORBody* iBody) {
  QORListPtrQOREdge free, crowded;
  ForEachCell(iShells, 1, [&](QORCell* cell) {
    QOREdge* edge = cell->CastToEdge();
    const QORListPtrQORFace faces = FacesAlong(edge, iShells, iBody);
    if (faces.Size() < 2 && !IsFull(edge, faces)) free.Append(edge);
    if (faces.Size() > 2) crowded.Append(edge);
  });
  if (!free.Size()) return;  // walls that only touch along an edge can be measured
  QORListPtrQORVUXDiagnosis messages;
  int counts[2] = {0, 0};
  const auto show = [&](const char* iKey, const QORListPtrQOREdge& iEdges) {
    QORListPtrQORBody places;  // for each edge its faces, then the edge itself
    for (QOREdge* edge : iEdges) {
      QORListPtrQORCell faces, itself;
      faces.Append(FacesAlong(edge, iShells, iBody));
      itself.Append(edge);
      for (const QORListPtrQORCell* cells : {&faces, &itself})
        if (QORBody* place = QORCreatePlace(iBody->GetFactory(), *cells)) places.Append(place);
    }
    if (!places.Size()) return 0;
    messages.Append(new QORVUXDiagnosis(iKey, "QORTopologicalOperators"));
    QORShowPlaces(*messages[messages.Size()], places, {});
    return places.Size();
  };
  counts[0] = show(QORWallsOpen, free);
  counts[1] = show(QORWallsNonManifold, crowded);
  QORFail(counts[1] > counts[0] ? QORWallsNonManifold : QORWallsOpen, messages);
}

long QORWallThicknessVolume::GetSupportsAndCollidable(double iSag, QORWallThicknessFrontierSupportSet*& oSupports,
                                                      QORWallThicknessCollidablePolyhedron*& oCollidable) {
  if (!_supports) _supports.reset(QORWallThicknessFrontierSupportSet::New(GetOracle(), _cells, _shells));
  if (!_collidable && _supports)
    _collidable.reset(QORWallThicknessCollidablePolyhedronBuilder(GetOracle(), _cells, iSag).Build(*_supports));
  oSupports = _supports.get();
  oCollidable = _collidable.get();
  return oSupports && oCollidable ? S_OK : E_FAIL;
}
