/*
 * Gathers persistent faces of one body into a support and sorts the edges around and inside it.
 * SetFaces does the sorting on the body of the oracle's thread context, and the border edges it
 * stores then answer the questions about common edges and convexity. GetBody builds a separate
 * body from the same faces on demand and keeps it per factory until ReleaseBodies or the
 * destructor removes it. A face finds its way back to its support through an attribute.
 */
#include "AutoBase/Support.h"

#include <algorithm>

#include "AutoBase/AtomicOperation.h"
#include "AutoBase/Utilities.h"
#include "Geometry/Factory.h"
#include "Persistence/PersistentBody.h"
#include "QORAutoBaseMessages.h"
#include "Topology/Objects.h"
#include "Topology/Places.h"
#include "Topology/Queries.h"
#include "Topology/Smoothness.h"

QORVUXImplementMetaClass(QORAutoBasePolyLineSupport, QOROracleObject);

using Support = QORAutoBasePolyLineSupport;

Support::QORAutoBasePolyLineSupport(QORTopOracle* iOracle, QORPersistentBody* iBody, QORShell* iShell)
    : QOROracleObject(iOracle), _body(iBody), _shell(iShell) {
  if (_shell) _shell->AddRef();
}

Support::~QORAutoBasePolyLineSupport() {
  ReleaseBodies();
  // The free edges need no release of their own: SetFaces puts an edge among them only after
  // taking a reference for the border list.
  for (QOREdge* edge : _borderEdges) edge->Release();
  for (QOREdge* edge : _sharpEdges) edge->Release();
  if (_shell) _shell->Release();
}

QORAutoBasePolyLineSupport* Support::GetSupportOfCell(QORFace* iFace) {
  auto* const attribute =
      static_cast<QORFaceAutoBaseAttr*>(QORVUXCheck(iFace)->GetAttribute(&QORFaceAutoBaseAttr::_UAID));
  return QORVUXCheck(QORVUXCheck(attribute)->GetOwner());
}

// ------------------------------------------------------------------ borders

void Support::SetFaces(const QORListPtrQORPersistentFace& iFaces) {
  _faces = iFaces;
  _faces.RemoveDuplicates();
  QORAutoBaseThreadContext* const context = GetOracle()->GetThreadContext();
  QORBody* const body = QORVUXCheck(QORVUXCheck(_body)->GetBody(context));

  QORListPtrQORFace shown;
  for (QORPersistentFace* face : _faces) {
    QORListPtrQORFace cells;
    face->GetFaceRepresentationInContainer(context, _body, cells);
    shown.AppendUnique(cells);
  }
  // How often the support has each edge, in the order in which they come up.
  QORListPtrQOREdge edges;
  std::unordered_map<QOREdge*, int> uses;
  for (QORFace* face : shown) {
    QORListPtrQORCell around;
    face->GetCells(1, around);
    for (QORCell* cell : around)
      if (QOREdge* const edge = cell->CastToEdge(); !uses[edge]++) edges.Append(edge);
  }

  for (QOREdge* edge : edges) {
    QORFace* faces[2];
    const int onShell = QORTopTools::GetBnddFacesOnShell(edge, _shell, body, faces, 2);
    // An edge that just one face of the support has is a border, and also a free edge if the shell
    // has no second face there. With three or more faces on the shell even such an edge goes on to
    // the error below.
    if (uses[edge] == 1 && onShell <= 2) {
      edge->AddRef();
      _borderEdges.Append(edge);
      if (onShell == 1) _freeEdges.Append(edge);
      continue;
    }
    // Inside the support exactly two faces must meet, because the sharpness test below compares
    // faces[0] with faces[1].
    if (onShell != 2) {
      QORListPtrQORCell place;
      place.Append(edge);
      QORListPtrQORVUXDiagnosis diagnoses;
      diagnoses.Append(QORCreateDiagnosis(QORAutoNonManifold, QORVUXCheck(context->GetFactory()), place));
      auto* const error = new QORTopOpInError(QORAutoNonManifold, "QORTopologicalOperators");
      error->SetDiagnosisList(diagnoses);
      GetOracle()->AttachError(error, 1);
      continue;  // those who pass over it need the others
    }
    if (!QORIsSharp(edge, faces[0], faces[1], QORSmoothAngle, _shell)) continue;
    edge->AddRef();
    _sharpEdges.Append(edge);
  }
}

// Resolves the faces in iBody and works out their border there, since the stored border edges were
// taken from _body.
void Support::ComputeBorderEdges(QORPersistentBody* iBody, QORListPtrQOREdge& oEdges) const {
  QORListPtrQORFace faces;
  QORPersistentFace::GetListPOfPersistentFacesRepresentation(GetOracle()->GetThreadContext(), _faces, iBody, faces);
  oEdges.RemoveAll();
  QORTopTools::GetBorderEdges(faces, oEdges);
}

// Intersects the lists stored by SetFaces, so both supports must have their faces set. oEnds may
// be null when the end vertices are not wanted.
void Support::GetCommonBorderEdges(const Support* iOther, QORListPtrQOREdge& oEdges, QORListPtrQORVertex* oEnds) const {
  oEdges.RemoveAll();
  QORListPtrQOREdge::Intersection(_borderEdges, iOther->_borderEdges, oEdges);
  if (!oEnds) return;
  oEnds->RemoveAll();
  QORPersistentUtilities::FindSetOfEdgesBoundingVertices(oEdges, *oEnds);
}

bool Support::HasUniformBorderConvexity() const {
  QORBody* const body = QORVUXCheck(_body)->GetBody(GetOracle()->GetThreadContext());
  int convexity = 0, edges = 0;
  for (QOREdge* edge : _borderEdges) {
    QORFace* faces[2];
    if (QORTopTools::GetBnddFacesOnShell(QORVUXCheck(edge), _shell, body, faces, 2) != 2) continue;
    QORTopSharpness sharpness;
    TopologicalBasic::GetGlobalSharpness(GetOracle()->GetSoftwareConfiguration(), edge, faces[0], faces[1], sharpness,
                                         nullptr, _shell);
    // The first edge with two faces has nothing to compare with and just sets the value.
    // Convexities 1, 1, -1 return false at the third edge; a border without any such edge gives
    // false at the end.
    if (edges++ && sharpness.convexity != convexity) return false;
    convexity = sharpness.convexity;
  }
  return edges > 0;
}

// ------------------------------------------------------------------ bodies

QORBody* Support::CreateFacesBody(QORAutoBaseThreadContext* iContext, QORPersistentBody* iBody) const {
  QORVUXCheck(iBody);
  if (!_faces.Size()) return nullptr;
  QORVUXCheck(iContext->GetFactory());
  QORListPtrQORDomain shells;
  QORVUXCheck(iBody->GetBody(iContext))->GetDomains(shells, 2, 3);
  // Orientations are read from one shell, so a body with none or several cannot be used.
  if (shells.Size() != 1) AutoFilletInternalError();
  QORShell* const shell = QORVUXCheck(shells[1]->CastToShell());
  QORListPtrQORCell cells;
  QORRawCollint orientations;
  for (QORPersistentFace* name : _faces) {
    QORListPtrQORFace faces;
    name->GetFaceRepresentationInContainer(iContext, iBody, faces);
    for (QORFace* face : faces) {
      short orientation = 0;
      if (shell->GetOrientation(face, orientation) < 0) AutoFilletInternalError();
      // Cells and orientations run in parallel: a face that two names both lead to must not add a
      // second orientation.
      if (cells.AppendUnique(face)) orientations.Append(orientation);
    }
  }
  return QORVUXCheck(QORAutoBaseUtilities(GetOracle(), iContext).CreateBodyFromCellPack(cells, &orientations));
}

QORBody* Support::GetBody(QORAutoBaseThreadContext* iContext) {
  QORGeoFactory* const factory = QORVUXCheck(iContext)->GetFactory();
  // Contexts that share a factory share the body. A null result for a support without faces is
  // kept as well. The body stays with the support, so callers must not remove it.
  for (auto& [context, body] : _bodies)
    if (context->GetFactory() == factory) return body;
  _bodies.emplace_back(iContext, CreateFacesBody(iContext, _body));
  return _bodies.back().second;
}

void Support::ReleaseBodies() {
  // The list is emptied before the bodies go, so no entry is left pointing to a removed body.
  for (auto& [context, body] : std::exchange(_bodies, {}))
    if (body) context->GetFactory()->Remove(body);
}
