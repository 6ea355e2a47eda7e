#include "Zones/WallSupports.h"

#include <algorithm>
#include <map>
#include <unordered_map>
#include <unordered_set>

#include "Persistence/PersistentBody.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"
#include "Topology/Smoothness.h"

QORVUXImplementMetaClass(QORAutoDraftPolyLineSupport, QORAutoBasePolyLineSupport);

bool WallShell::AreSmooth(const QORShellHalf& iHalf) const {
  return !QORIsSharp(iHalf.edge, iHalf.face, _halves[size_t(iHalf.twin)].face, QORSmoothAngle,
                     GetShell(GetOracle()->GetThreadContext()));
}

const QORAutoDraftPolyLineSupportEdge* WallShell::AddSupportEdge(const QORAutoDraftPolyLineSupportEdge& iSupportEdge) {
  QORAutoDraftPolyLineSupportEdge* const before = _supportEdges.empty() ? nullptr : &_supportEdges.back();
  _supportEdges.push_back(iSupportEdge);
  if (before && before->edge == iSupportEdge.edge)
    before->next = &_supportEdges.back();
  else
    _edges.PutAttributeOnCell(new QOREdgeAutoDraftAttr(&_supportEdges.back()), iSupportEdge.edge);
  return &_supportEdges.back();
}

void WallShell::CreateSupport(const QORListPtrQORFace& iFaces, bool iIsWall) {
  QORPersistentSkin* const skin = GetSkinRepresentation();
  auto* const support =
      new QORAutoDraftPolyLineSupport(GetOracle(), skin, skin->GetShell(GetOracle()->GetThreadContext()));
  AppendPolyLineSupport(support);
  QORListPtrQORPersistentFace names;
  QORListPtrQORFace drafted;
  bool isMoldable = true;
  for (QORFace* face : iFaces) {
    names.Append(QORPersistentFace::GetUniquePersistentFaceFromQORFace(GetOracle()->GetPersistentCellFactory(), face));
    isMoldable &= _faces->ComputeFaceMoldability(face) == QORMoldable;
    if (_faces->IsExistingDraft(face)) drafted.Append(face);
    GetAttributeManager().PutAttributeOnCell(new QORFaceAutoBaseAttr(support), face);
  }
  support->SetFaces(names);
  support->SetMoldability(iIsWall ? QORNotMoldable : isMoldable ? QORMoldable : QORPartlyMoldable);
  support->SetExistingDrafts(drafted);
  if (_fromBelow.Locate(iFaces[1])) support->SetSide(-1);
}

/// A ground goes on across all its edges, a wall only where it does so smoothly.
void WallShell::OnSkinSet() {
  QORShell* const shell = QORVUXCheck(GetShell(GetOracle()->GetThreadContext()));
  _halves = QORReadShellHalves(shell);
  std::unordered_map<QORFace*, std::vector<const QORShellHalf*>> borders;
  for (const QORShellHalf& half : _halves)
    if (half.twin >= 0) borders[half.face].push_back(&half);
  const std::unordered_set<QORFace*> walls(_walls.begin(), _walls.end()),
      fromBelow(_fromBelow.begin(), _fromBelow.end());
  const auto belongs = [&](const QORShellHalf& half, QORFace* beside) {
    const bool isWall = walls.contains(half.face);
    return isWall == walls.contains(beside) &&
           (!isWall || (fromBelow.contains(half.face) == fromBelow.contains(beside) && AreSmooth(half)));
  };
  QORListPtrQORCell faces;
  shell->GetCells(2, faces);
  std::unordered_set<QORFace*> seen;
  for (QORCell* first : faces) {
    if (!seen.insert(first->CastToFace()).second) continue;
    QORListPtrQORFace reached;
    reached.Append(first->CastToFace());
    for (int i = 1; i <= reached.Size(); i++)
      for (const QORShellHalf* half : borders[reached[i]])
        if (QORFace* const beside = _halves[size_t(half->twin)].face; !seen.contains(beside) && belongs(*half, beside))
          seen.insert(beside), reached.Append(beside);
    CreateSupport(reached, walls.contains(reached[1]));
  }
  MarkVertices();
}

void WallShell::MarkVertices() {
  QORShell* const shell = GetShell(GetOracle()->GetThreadContext());
  struct Around {
    int sharp = 0;
    bool isConcave = false, isOpen = false;
  };
  std::map<QORVertex*, Around, QORCellLess> vertices;
  for (const QORShellHalf& half : _halves)
    for (const int side : {1, -1}) {
      Around& around = vertices[side > 0 ? half.edge->GetStartVertex() : half.edge->GetEndVertex()];
      around.isOpen |= half.twin < 0;
      if (half.twin < 0 || !half.isForward) continue;
      QORCrvParam end;
      half.edge->GetParam(short(side), end);
      QORTopSharpness sharpness;
      half.edge->GetSharpness(end, QORTopData(), half.face, _halves[size_t(half.twin)].face, sharpness, shell);
      around.sharp += sharpness.kind == 1, around.isConcave |= sharpness.convexity < 0;
    }
  for (const auto& [vertex, around] : vertices)
    if (!around.isOpen)
      _vertices.PutAttributeOnCell(
          new QORAutoDraftVertexAttribute({short(around.sharp > 2 ? 1 : 2), short(around.isConcave ? -1 : 1)}), vertex);
}

void WallShellCreator::Run(QORListPtrQORAutoBaseAtomicOperation& ioShells) {
  QORAutoBaseThreadContext* const context = GetOracle()->GetThreadContext();
  QORBody* const solid = GetWorkBody()->GetBody(context);
  const auto faces = std::make_shared<QORAutoDraftShell>(solid, _settings.pulling, _settings.angle);
  QORListPtrQORDomain shells;
  solid->GetDomains(shells, 2, 3);
  for (QORDomain* shell : shells) {
    QORPersistentSkin* const skin = QORVUXCheck(
        GetOracle()->GetPersistentCellFactory()->CreatePersistentSkinFromQORShell(context, shell->CastToShell()));
    skin->CreateCellsFromQORBody(context, true, false, false);
    auto* const made = new WallShell(GetOracle(), faces, _walls, _fromBelow);
    ioShells.Append(made);
    made->SetSkin(skin);
    made->SetWorkBody(GetWorkBody());
    made->SetFrontiersExtractorFactory(_tool);
  }
}
