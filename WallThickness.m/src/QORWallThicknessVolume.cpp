#include "QORWallThicknessVolume.h"

#include "Base/Trace.h"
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
  QORWallThicknessFace *const first = iCells.GetWallThicknessFace(iFaces[1]), *const second =
                                                                                  iCells.GetWallThicknessFace(
                                                                                      iFaces[2]);
  QORTopSharpness meeting;
  iEdge->GetSharpness(QORTopData(iOracle.GetSoftwareConfiguration()), iFaces[1], iFaces[2], meeting, first->GetShell());
  return {first, second, meeting.kind, meeting.convexity};
}

QORWallThicknessVertexAttribute DescribeVertex(QORVertex* iVertex, QORBody* iBody,
                                               const QORWallThicknessCells& iCells) {
  const std::unique_ptr<QORCellIterator> neighbours(QORVUXCheck(iVertex->CreateNeighbourIterator(iBody)));
  QORWallThicknessVertexAttribute vertex;
  while (QORCell* cell = neighbours->Next()) {
    if (QORWallThicknessFace* face = iCells.GetWallThicknessFace(cell)) vertex.faces.AppendUnique(face);
    const QORWallThicknessEdgeAttribute* edge = iCells.FindEdge(cell);
    if (edge && edge->kind == 1 && vertex.value != 1) vertex.value = edge->value;
  }
  return vertex;
}

/// Edges look at their faces, vertices at both.
QORWallThicknessCells DecorateCells(QORTopOracle* iOracle, const QORListPtrQORShell& iShells, QORBody* iBody) {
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
  if (QORTopOpInError* const error = CreateErrorWithInfo(volume->_shells, iBody)) QORError::Throw(error);
  volume->_cells = DecorateCells(iOracle, volume->_shells, iBody);
  return volume.release();
}

QORWallThicknessVolume::QORWallThicknessVolume(QORTopOracle* iOracle) : QOROracleObject(iOracle) {}
QORWallThicknessVolume::~QORWallThicknessVolume() = default;

QORTopOpInError* QORWallThicknessVolume::CreateErrorWithInfo(const QORListPtrQORShell& iShells, QORBody* iBody) {
  QORListPtrQOREdge free, crowded;
  ForEachCell(iShells, 1, [&](QORCell* cell) {
    QOREdge* edge = cell->CastToEdge();
    const QORListPtrQORFace faces = FacesAlong(edge, iShells, iBody);
    if (faces.Size() < 2 && !IsFull(edge, faces)) free.Append(edge);
    if (faces.Size() > 2) crowded.Append(edge);
  });
  if (!free.Size()) return nullptr;  // walls that only touch along an edge can be measured
  const auto trace = [&](const char* what, const QORGeometry* where) {
    QORVUXOutput::GetOut() << "CreateErrorWithInfo" << what << where->GetPersistentTag() << "]\n";
  };
  trace(" being called on Body[", iBody);
  for (QOREdge* edge : free) trace(" : free edge[", edge);
  for (QOREdge* edge : crowded) trace(" : non-manifold edge[", edge);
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
  auto* const error =
      new QORTopOpInError(counts[1] > counts[0] ? QORWallsNonManifold : QORWallsOpen, "QORTopologicalOperators");
  error->SetDiagnosisList(messages);
  return error;
}

long QORWallThicknessRoomCreator::CreateRoom(QORAutoBaseProgressBar& ioProgress, const QORWallThicknessVolume& iVolume,
                                             std::unique_ptr<QORWallThicknessFrontierSupportSet>& oSupports,
                                             std::unique_ptr<QORWallThicknessCollidablePolyhedron>& oCollidable) {
  oSupports.reset(QORWallThicknessFrontierSupportSet::New(GetOracle(), iVolume.GetCells(), iVolume.GetShells()));
  const int faces = oSupports->GetFaces().Size();
  ioProgress.StartStep(0, 2 * faces);
  oCollidable.reset(QORWallThicknessCollidablePolyhedronBuilder(GetOracle(), iVolume.GetCells(), _sag)
                        .Build(*oSupports, [&](int done) {
                          ioProgress.SetSubstep(faces + done);
                          GetOracle()->CheckForInterruption();
                        }));
  return oCollidable ? S_OK : E_FAIL;
}

long QORWallThicknessVolume::GetSupportsAndCollidable(QORAutoBaseProgressBar& ioProgress, double iSag,
                                                      QORWallThicknessFrontierSupportSet*& oSupports,
                                                      QORWallThicknessCollidablePolyhedron*& oCollidable) {
  const long status =
      _collidable
          ? S_OK
          : QORWallThicknessRoomCreator(GetOracle(), iSag).CreateRoom(ioProgress, *this, _supports, _collidable);
  oSupports = _supports.get();
  oCollidable = _collidable.get();
  return status;
}
