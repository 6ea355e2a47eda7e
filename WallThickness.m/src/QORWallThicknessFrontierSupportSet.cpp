#include "QORWallThicknessFrontierSupportSet.h"

#include <algorithm>
#include <memory>
#include <vector>

#include "Geometry/Factory.h"
#include "Geometry/SurfaceMaking.h"
#include "Geometry/Surfaces.h"
#include "Persistence/PersistentBody.h"
#include "QORWallThicknessVolume.h"
#include "Topology/Body.h"

QORVUXImplementMetaClass(QORWallThicknessFrontierSupportSet, QOROracleObject);

QORWallThicknessFrontierSupportSet* QORWallThicknessFrontierSupportSet::New(QORTopOracle* iOracle,
                                                                            const QORWallThicknessCells& iCells,
                                                                            const QORListPtrQORShell& iShells) {
  std::unique_ptr<QORWallThicknessFrontierSupportSet> set(new QORWallThicknessFrontierSupportSet(iOracle, iCells));
  set->GatherFaces(iShells);
  set->GatherContacts(iShells);
  set->MakeComponents(iShells);
  return set.release();
}

QORWallThicknessFrontierSupportSet::~QORWallThicknessFrontierSupportSet() {
  for (QORBody* body : _bodies) GetOracle()->GetThreadContext()->GetFactory()->Remove(body, 1);
}

static uint64_t KeyOf(const QORWallThicknessFace* iA, const QORWallThicknessFace* iB) {
  const auto [low, high] = std::minmax({iA->GetSupportIndex(), iB->GetSupportIndex()});
  return uint64_t(low) << 32 | uint64_t(high);
}

void QORWallThicknessSupportGraph::Connect(const QORWallThicknessFace* iA, const QORWallThicknessFace* iB, int iValue) {
  _contacts.try_emplace(KeyOf(iA, iB), iValue);
}

const int* QORWallThicknessSupportGraph::FindContact(const QORWallThicknessFace* iA,
                                                     const QORWallThicknessFace* iB) const {
  const auto contact = _contacts.find(KeyOf(iA, iB));
  return contact == _contacts.end() ? nullptr : &contact->second;
}

bool QORWallThicknessFrontierSupportSet::AreNeighbours(const QORWallThicknessFace* iA,
                                                       const QORWallThicknessFace* iB) const {
  return _graph.FindContact(iA, iB);
}

bool QORWallThicknessFrontierSupportSet::IsSharpBetween(const QORWallThicknessFace* iA,
                                                        const QORWallThicknessFace* iB) const {
  const int* const contact = _graph.FindContact(iA, iB);
  return contact && *contact == 1;
}

bool QORWallThicknessFrontierSupportSet::IsFrontierBetween(const QORWallThicknessFace* iA,
                                                           const QORWallThicknessFace* iB) const {
  return AreNeighbours(iA, iB) && !IsSharpBetween(iA, iB);
}

/// At the foot of a post the face below may stop the sphere, though the post ends there in an edge of its own.
bool QORWallThicknessFrontierSupportSet::IsInCorner(const QORWallThicknessMeasureList& iMeasures, double iSag) const {
  return std::any_of(iMeasures.begin(), iMeasures.end(), [&](const QORWallThicknessMeasure& measure) {
    if (!measure.secondFace) return measure.thickness == 0;
    return IsSharpBetween(measure.firstFace, measure.secondFace) ||
           (measure.thickness <= iSag && AreNeighbours(measure.firstFace, measure.secondFace));
  });
}

// ------------------------------------------------------------------ the steps

/// Closed surfaces come in several faces.
static bool AreOnOneRoundSurface(const QORWallThicknessFaceList& iFaces) {
  const auto* const first = dynamic_cast<const QORRoundSurface*>(iFaces[1]->GetFace()->GetSurface());
  if (!first) return false;
  return std::all_of(iFaces.begin() + 1, iFaces.end(), [&](const QORWallThicknessFace* face) {
    QORSurface* const surface = face->GetFace()->GetSurface();
    if (surface == first) return true;
    const std::unique_ptr<QORIdenticalSurSur> identity(
        surface ? QORCreateIdentical(surface->GetFactory(), nullptr, iFaces[1]->GetFace()->GetSurface(), surface)
                : nullptr);
    return identity && identity->IsIdentical();
  });
}

void QORWallThicknessFrontierSupportSet::GatherFaces(const QORListPtrQORShell& iShells) {
  for (QORShell* shell : iShells) {
    QORListPtrQORCell cells;
    shell->GetCells(2, cells);
    for (QORCell* cell : cells) {
      QORWallThicknessFace* const face = QORVUXCheck(_cells.GetWallThicknessFace(cell));
      _faces.Append(face);
      face->_supportIndex = _faces.Size(), face->_component = 0;
    }
  }
}

/// How two faces meet along an edge counts more than how they meet at a vertex, so edges come first.
void QORWallThicknessFrontierSupportSet::GatherContacts(const QORListPtrQORShell& iShells) {
  QORListPtrQORCell edges, vertices;
  for (QORShell* shell : iShells) shell->GetCells(1, edges), shell->GetCells(0, vertices);
  for (QORCell* edge : edges) {
    const QORWallThicknessEdgeAttribute& contact = *QORVUXCheck(_cells.FindEdge(edge));
    if (contact.first && contact.second) _graph.Connect(contact.first, contact.second, contact.GetFrontier());
  }
  for (QORCell* vertex : vertices) {
    const auto& [faces, value] = *QORVUXCheck(_cells.FindVertex(vertex));
    for (int i = 1; i <= faces.Size(); i++)
      for (int j = i + 1; j <= faces.Size(); j++) _graph.Connect(faces[i], faces[j], value);
  }
}

/// Faces that go on smoothly across edges are measured together. Faces that touch in a vertex alone are not joined:
/// they would make no shell.
void QORWallThicknessFrontierSupportSet::MakeComponents(const QORListPtrQORShell& iShells) {
  std::vector<std::vector<QORWallThicknessFace*>> smooth(_faces.Size() + 1);
  for (QORShell* shell : iShells) {
    QORListPtrQORCell edges;
    shell->GetCells(1, edges);
    for (QORCell* edge : edges) {
      const QORWallThicknessEdgeAttribute& contact = *_cells.FindEdge(edge);
      if (!contact.first || !contact.second || contact.GetFrontier() != 0) continue;
      smooth[contact.first->_supportIndex].push_back(contact.second);
      smooth[contact.second->_supportIndex].push_back(contact.first);
    }
  }
  for (QORWallThicknessFace* seed : _faces) {
    if (seed->_component) continue;
    QORWallThicknessFaceList component;
    auto add = [&](QORWallThicknessFace* face) {
      if (face->_component) return;
      face->_component = _bodies.Size() + 1;
      component.Append(face);
    };
    add(seed);
    for (int i = 1; i <= component.Size(); i++)
      for (QORWallThicknessFace* next : smooth[component[i]->_supportIndex]) add(next);
    const bool isAlone = AreOnOneRoundSurface(component);
    for (QORWallThicknessFace* face : component) face->_isAlone = isAlone;
    MakeBody(component);
  }
}

void QORWallThicknessFrontierSupportSet::MakeBody(const QORWallThicknessFaceList& iFaces) {
  QORListPtrQORCell cells;
  QORRawCollint orientations;
  for (QORWallThicknessFace* face : iFaces) cells.Append(face->GetFace()), orientations.Append(face->GetOrientation());
  QORPersistentUtilities utilities(GetOracle()->GetThreadContext()->GetFactory(),
                                   GetOracle()->GetSoftwareConfiguration());
  _bodies.Append(QORVUXCheck(utilities.CreateBodyFromCellPack(cells, &orientations)));
}
