#include "QORWallThicknessVolume.h"

#include "AutoBase/Utilities.h"
#include "Base/Trace.h"
#include "QORWallThicknessCollidablePolyhedron.h"
#include "QORWallThicknessFrontierSupportSet.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"
#include "WallThicknessSwitches.h"

QORVUXImplementMetaClass(QORWallThicknessVolume, QOROracleObject);
QORVUXImplementMetaClass(QORWallThicknessVertexAttribute, QORVUXAttribute);

constinit QORVUXAttrId QORWallThicknessVertexAttribute::_UAID(&QORVUXAttribute::_UAID);

short QORWallThicknessVertexAttribute::QORVUXAttrIdSecureInit() {
  return QORVUXAttrId::SecureInit("QORWallThicknessVertexAttribute", "NoAppDef", QORVUXAttribute::_UAID, 1,
                                  []() -> QORVUXAttribute* { return new QORWallThicknessVertexAttribute; }) != nullptr;
}
[[maybe_unused]] static const short registered = QORWallThicknessVertexAttribute::QORVUXAttrIdSecureInit();

QORWallThicknessVertexAttribute* QORWallThicknessVertexAttribute::Get(const QORCell* iCell) {
  return iCell ? static_cast<QORWallThicknessVertexAttribute*>(iCell->GetAttribute(&_UAID)) : nullptr;
}

namespace {

constexpr const char* catalogue = "QORTopologicalOperators";

/// Calls the job for the cells of the shells, each once for each shell.
template <class Job>
void forEachCell(const QORListPtrQORShell& iShells, int iDimension, Job iJob) {
  for (QORShell* shell : iShells) {
    QORListPtrQORCell cells;
    QORVUXCheck(shell)->GetCells(iDimension, cells);
    for (QORCell* cell : cells) iJob(cell);
  }
}

/// A wall between two volumes has faces of both along its border: only those of these shells count.
QORListPtrQORFace facesAlong(QOREdge* iEdge, const QORListPtrQORShell& iShells, QORBody* iBody) {
  QORListPtrQORFace all, own;
  QORTopTools::GetBorderedFaces(iBody, iEdge, all);
  for (QORFace* face : all)
    if (std::any_of(iShells.begin(), iShells.end(), [face](QORShell* shell) { return shell->Locate(face); }))
      own.Append(face);
  return own;
}

/// Edges between the facets of a faceted face bound one face only, and yet the surface goes on there.
bool isFull(QOREdge* iEdge, const QORListPtrQORFace& iFaces) {
  return wallThicknessSwitches.fullEdges && iFaces.Size() == 1 && QORTopTools::IsAVUXPolyhedralTopology(iFaces[1]) &&
         iEdge->GetMeshBorderCode() == 0;
}

void addDiagnosis(const char* iKey, const QORListPtrQORBody& iPlaces, QORListPtrQORVUXDiagnosis& ioDiagnoses) {
  if (!iPlaces.Size()) return;
  auto* diagnosis = new QORVUXDiagnosis(iKey, catalogue);
  diagnosis->SetLocation(iPlaces, QORListPtrQORBody());
  ioDiagnoses.Append(diagnosis);
}

}  // namespace

// ------------------------------------------------------------------ making

QORWallThicknessVolume* QORWallThicknessVolume::New(QORTopOracle* iOracle, QORBody* iBody, QORCell* iVolume) {
  std::unique_ptr<QORWallThicknessVolume> volume(new QORWallThicknessVolume(iOracle, iBody));
  for (int i = 1; i <= iVolume->GetNbDomains(); i++)
    if (QORShell* shell = iVolume->GetDomain(i)->CastToShell()) volume->_shells.Append(shell);
  if (QORTopOpInError* error = CreateErrorWithInfo(iOracle, volume->_shells, iBody)) QORError::Throw(error);
  volume->DecorateCells();
  return volume.release();
}

QORWallThicknessVolume::QORWallThicknessVolume(QORTopOracle* iOracle, QORBody* iBody)
    : QOROracleObject(iOracle), _body(iBody) {}

QORWallThicknessVolume::~QORWallThicknessVolume() = default;

QORTopOpInError* QORWallThicknessVolume::CreateErrorWithInfo(QORTopOracle* iOracle, const QORListPtrQORShell& iShells,
                                                             QORBody* iBody) {
  QORListPtrQOREdge free, crowded;
  forEachCell(iShells, 1, [&](QORCell* cell) {
    QOREdge* edge = cell->CastToEdge();
    const QORListPtrQORFace faces = facesAlong(edge, iShells, iBody);
    if (faces.Size() < 2 && !isFull(edge, faces)) free.Append(edge);
    if (faces.Size() > 2) crowded.Append(edge);
  });
  if (!free.Size()) return nullptr;  // walls that only touch along an edge can be measured
  QORVUXOutput& out = QORVUXOutput::GetOut();
  out << "CreateErrorWithInfo being called on Body[" << iBody->GetPersistentTag() << "]\n";
  QORAutoBaseUtilities utilities(iOracle, iOracle->GetThreadContext());
  // For each edge its faces, then the edge itself.
  auto show = [&](const char* iWhat, const QORListPtrQOREdge& iEdges) {
    QORListPtrQORBody places;
    for (QOREdge* edge : iEdges) {
      out << "CreateErrorWithInfo : " << iWhat << " edge[" << edge->GetPersistentTag() << "]\n";
      QORListPtrQORCell faces, itself;
      faces.Append(facesAlong(edge, iShells, iBody));
      itself.Append(edge);
      for (const QORListPtrQORCell* cells : {&faces, &itself})
        if (QORBody* place = utilities.CreateBodyFromCellPack(*cells)) places.Append(place);
    }
    return places;
  };
  const QORListPtrQORBody freePlaces = show("free", free), crowdedPlaces = show("non-manifold", crowded);
  QORListPtrQORVUXDiagnosis diagnoses;
  addDiagnosis("TopOpInWTAVolumeContainsFreeEdge_ERR_8252", freePlaces, diagnoses);
  addDiagnosis("TopOpInWTANonManifold_ERR_8251", crowdedPlaces, diagnoses);
  auto* error =
      new QORTopOpInError(crowdedPlaces.Size() > freePlaces.Size() ? "TopOpInWTANonManifold_ERR_8251"
                                                                   : "TopOpInWTAVolumeContainsFreeEdge_ERR_8252",
                          catalogue);
  error->SetDiagnosisList(diagnoses);
  return error;
}

// ------------------------------------------------------------------ what hangs on its cells

void QORWallThicknessVolume::DecorateCells() {
  const Decoration whileMaking(*this);  // edges look at their faces, vertices at both
  for (QORShell* shell : _shells) {
    QORListPtrQORCell faces;
    shell->GetCells(2, faces);
    for (QORCell* face : faces)
      Decorate(face,
               new QORWallThicknessFaceAttribute(new QORWallThicknessFace(GetOracle(), face->CastToFace(), shell)));
  }
  forEachCell(_shells, 1, [&](QORCell* edge) {
    if (!QORWallThicknessEdgeAttribute::Get(edge)) DecorateEdge(edge->CastToEdge());
  });
  forEachCell(_shells, 0, [&](QORCell* vertex) {
    if (!QORWallThicknessVertexAttribute::Get(vertex)) DecorateVertex(vertex->CastToVertex());
  });
}

void QORWallThicknessVolume::DecorateEdge(QOREdge* iEdge) {
  const QORListPtrQORFace faces = facesAlong(iEdge, _shells, _body);
  if (faces.Size() == 2) {
    QORWallThicknessFace* first = QORWallThicknessFaceAttribute::GetWallThicknessFace(faces[1]);
    QORWallThicknessFace* second = QORWallThicknessFaceAttribute::GetWallThicknessFace(faces[2]);
    QORTopSharpness meeting;
    iEdge->GetSharpness(QORTopData(GetOracle()->GetSoftwareConfiguration()), faces[1], faces[2], meeting,
                        first->GetShell());
    Decorate(iEdge, new QORWallThicknessEdgeAttribute(first, second, meeting.kind, meeting.convexity));
  } else if (faces.Size() < 2) {
    Decorate(iEdge, new QORWallThicknessEdgeAttribute);
  } else {
    if (wallThicknessSwitches.traces)
      WallThicknessTrace("DecorateCells") << "non-manifold edge[" << iEdge->GetPersistentTag() << "]\n";
    Decorate(iEdge, new QORWallThicknessEdgeAttribute(nullptr, nullptr, 1, 1));
  }
}

void QORWallThicknessVolume::DecorateVertex(QORVertex* iVertex) {
  const std::unique_ptr<QORCellIterator> neighbours(QORVUXCheck(iVertex->CreateNeighbourIterator(_body)));
  QORWallThicknessFaceList faces;
  int value = 0;
  while (QORCell* cell = neighbours->Next()) {
    if (QORWallThicknessFace* face = QORWallThicknessFaceAttribute::GetWallThicknessFace(cell)) faces.Append(face);
    const QORWallThicknessEdgeAttribute* edge = QORWallThicknessEdgeAttribute::Get(cell);
    if (edge && edge->GetKind() == 1 && value != 1) value = edge->GetValue();
  }
  faces.RemoveDuplicates();
  Decorate(iVertex, new QORWallThicknessVertexAttribute(faces, value));
}

void QORWallThicknessVolume::Decorate(QORCell* iCell, QORVUXAttribute* iAttribute) {
  _attributes.emplace_back(iCell, iAttribute);
  iCell->PutAttribute(iAttribute);
}

QORWallThicknessVolume::Decoration::Decoration(const QORWallThicknessVolume& iVolume) : _volume(iVolume) {
  for (auto& [cell, attribute] : _volume._attributes) cell->PutAttribute(attribute);
}

QORWallThicknessVolume::Decoration::~Decoration() {
  for (auto& [cell, attribute] : _volume._attributes) cell->RemoveAttribute(attribute->GetVUXAttrId());
}

// ------------------------------------------------------------------ what all measures need

long QORWallThicknessVolume::GetSupportsAndCollidable(double iSag, QORWallThicknessFrontierSupportSet*& oSupports,
                                                      QORWallThicknessCollidablePolyhedron*& oCollidable) {
  if (!_supports) _supports.reset(QORWallThicknessFrontierSupportSet::New(GetOracle(), _shells));
  if (!_collidable && _supports)
    _collidable.reset(QORWallThicknessCollidablePolyhedron::New(GetOracle(), *_supports, iSag));
  oSupports = _supports.get();
  oCollidable = _collidable.get();
  return oSupports && oCollidable ? S_OK : E_FAIL;
}
