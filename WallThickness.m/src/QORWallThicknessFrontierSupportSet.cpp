#include "QORWallThicknessFrontierSupportSet.h"

#include <algorithm>
#include <memory>
#include <vector>

#include "AutoBase/Utilities.h"
#include "Geometry/Factory.h"
#include "QORWallThicknessCollidablePolyhedron.h"
#include "QORWallThicknessVolume.h"
#include "Topology/Body.h"

QORVUXImplementMetaClass(QORWallThicknessFrontierSupportSet, QOROracleObject);

QORWallThicknessFrontierSupportSet* QORWallThicknessFrontierSupportSet::New(QORTopOracle* iOracle,
                                                                            const QORListPtrQORShell& iShells) {
  std::unique_ptr<QORWallThicknessFrontierSupportSet> set(new QORWallThicknessFrontierSupportSet(iOracle));
  set->GatherFaces(iShells);
  set->GatherContacts(iShells);
  set->MakeComponents(iShells);
  return set.release();
}

QORWallThicknessFrontierSupportSet::~QORWallThicknessFrontierSupportSet() {
  for (QORBody* body : _bodies) GetOracle()->GetThreadContext()->GetFactory()->Remove(body);
}

static uint64_t KeyOf(const QORWallThicknessFace* iA, const QORWallThicknessFace* iB) {
  const auto [low, high] = std::minmax({iA->GetSupportIndex(), iB->GetSupportIndex()});
  return uint64_t(low) << 32 | uint64_t(high);
}

bool QORWallThicknessFrontierSupportSet::AreNeighbours(const QORWallThicknessFace* iA,
                                                       const QORWallThicknessFace* iB) const {
  return _contacts.count(KeyOf(iA, iB));
}

bool QORWallThicknessFrontierSupportSet::IsSharpBetween(const QORWallThicknessFace* iA,
                                                        const QORWallThicknessFace* iB) const {
  const auto contact = _contacts.find(KeyOf(iA, iB));
  return contact != _contacts.end() && contact->second == 1;
}

bool QORWallThicknessFrontierSupportSet::IsFrontierBetween(const QORWallThicknessFace* iA,
                                                           const QORWallThicknessFace* iB) const {
  return AreNeighbours(iA, iB) && !IsSharpBetween(iA, iB);
}

// ------------------------------------------------------------------ the steps

void QORWallThicknessFrontierSupportSet::GatherFaces(const QORListPtrQORShell& iShells) {
  for (QORShell* shell : iShells) {
    QORListPtrQORCell cells;
    shell->GetCells(2, cells);
    for (QORCell* cell : cells) {
      QORWallThicknessFace* const face = QORVUXCheck(QORWallThicknessFaceAttribute::GetWallThicknessFace(cell));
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
    const auto* attribute = QORVUXCheck(QORWallThicknessEdgeAttribute::Get(edge));
    if (attribute->GetFirstFace() && attribute->GetSecondFace())
      _contacts.try_emplace(KeyOf(attribute->GetFirstFace(), attribute->GetSecondFace()), attribute->GetFrontier());
  }
  for (QORCell* vertex : vertices) {
    const auto* attribute = QORVUXCheck(QORWallThicknessVertexAttribute::Get(vertex));
    const QORWallThicknessFaceList& faces = attribute->GetSupports();
    for (int i = 1; i <= faces.Size(); i++)
      for (int j = i + 1; j <= faces.Size(); j++)
        _contacts.try_emplace(KeyOf(faces[i], faces[j]), attribute->GetValue());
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
      const auto* attribute = QORWallThicknessEdgeAttribute::Get(edge);
      QORWallThicknessFace *first = attribute->GetFirstFace(), *second = attribute->GetSecondFace();
      if (!first || !second || attribute->GetFrontier() != 0) continue;
      smooth[first->_supportIndex].push_back(second);
      smooth[second->_supportIndex].push_back(first);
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
    MakeBody(component);
  }
}

void QORWallThicknessFrontierSupportSet::MakeBody(const QORWallThicknessFaceList& iFaces) {
  QORListPtrQORCell cells;
  QORRawCollint orientations;
  for (QORWallThicknessFace* face : iFaces) cells.Append(face->GetFace()), orientations.Append(face->GetOrientation());
  QORAutoBaseUtilities utilities(GetOracle(), GetOracle()->GetThreadContext());
  _bodies.Append(QORVUXCheck(utilities.CreateBodyFromCellPack(cells, &orientations)));
}
