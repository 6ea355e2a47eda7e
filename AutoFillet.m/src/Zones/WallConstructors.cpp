#include "Zones/WallConstructors.h"

#include <algorithm>

#include "AutoBase/AtomicOperation.h"
#include "AutoBase/Extract.h"
#include "AutoBase/PolyLine.h"
#include "AutoBase/Support.h"
#include "AutoBase/SupportConnexion.h"
#include "Ground/NarrowFaces.h"
#include "Persistence/PersistentBody.h"
#include "Zones/CornerConstructors.h"

using Constructor = QORAutoFilletTritangentFilletLinearZoneConstructor;
using NewerConstructor = QORAutoFilletTritangentFilletLinearZoneConstructor3;

QORVUXImplementMetaClass(QORAutoFilletTritangentFilletLinearZoneConstructor, QORAutoBaseLinearZoneConstructor2);
QORVUXImplementMetaClass(QORAutoFilletTritangentFilletLinearZoneConstructor3,
                         QORAutoFilletTritangentFilletLinearZoneConstructor);

void QORAutoFilletWallLinearZone::CreateConstructor() {
  const QORAutoBaseAtomicOperation& shell =
      *GetPolyLineExtractCouple()->GetExtract(1)->GetPolyLine()->GetAtomicOperation();
  auto* const constructor = new Constructor(GetOracle(), shell.GetWorkBody());
  constructor->SetSupportConnexion(shell.GetPolyLineSupportConnexion());
  constructor->SetLinearZone(this);
  SetConstructor(constructor);
}

bool Constructor::PrepareRibbon(QORAutoBaseThreadContext* iContext, QORPersistentCellsJournal* ioJournal) {
  QORAutoFilletRibbon& ribbon = GetFilletZone().GetRibbon();
  if (!ribbon.CheckValidity(iContext, ioJournal)) return false;
  QORBody* const part = _part->GetBody(iContext);
  std::vector<SharpEdge> edges;
  std::vector<FilletRequest::Edge> asked = ribbon.GetEdges();
  for (const FilletRequest::Edge& one : asked) {
    SharpEdge edge{one.name->GetEdgeRepresentation(iContext, _part), one.radius, 0, true, {}};
    if (!edge.edge || !IsSharp(part, edge)) return false;
    edges.push_back(edge);
  }
  const std::vector<NarrowFace> narrow = FindNarrowFaces(part, edges);
  for (size_t i = 0; i < edges.size(); i++) {
    if (narrow[i].fate != QORFaceRoom::FullRound ||
        !IsTop(QORAutoBasePolyLineSupport::GetSupportOfCell(narrow[i].face)))
      return false;
    asked[i].radius = std::min(asked[i].radius, narrow[i].fullRound);
  }
  GetFilletZone().GetRequest().edges = asked;
  GetFilletZone().GetRequest().isOverWall = true;
  return true;
}

QORAutoBaseConstructor* Constructor::CreateUnleashedConstructor(QORListPtrQORAutoBaseConstructor&) {
  Trace("[!!] Degrade tritangent fillet in two", nullptr, 1);
  auto* const plain = new QORAutoFilletRibbonLinearZoneConstructor(GetOracle());
  plain->SetZone(&GetFilletZone());
  return plain;
}

bool Constructor::IsTop(QORAutoBasePolyLineSupport* iSupport) const {
  if (!iSupport || !_links) return false;
  const auto isLinked = [&](int side) {
    QORListPtrQORAutoBasePolyLineSupport linked;
    _links->GetConnectedSupports(GetFilletZone().GetPolyLineExtractCouple()->GetExtract(side)->GetSupport(), linked, 0);
    return linked.Locate(iSupport) > 0;
  };
  return isLinked(1) && isLinked(-1);
}

bool NewerConstructor::IsTop(QORAutoBasePolyLineSupport* iSupport) const {
  QORListPtrQORAutoBasePolyLineSupport tops;
  GetFilletZone().GetPolyLineExtractCouple()->GetAuxiliaryObject(tops);
  return tops.Size() == 1 && tops[1] == iSupport;
}

/// Of a corner of three.
QORListPtrQORAutoBaseZone NewerConstructor::GetOtherFilletsAtEnd(int iEnd) const {
  QORListPtrQORAutoBaseZone fillets;
  QORAutoBaseZone* const corner = GetFilletZone().GetNeighbourZone(iEnd);
  if (corner && corner->GetAsHardZone()) corner->GetNeighbourZones(fillets, false, false);
  if (fillets.Size() != 3) return {};
  fillets.RemoveValue(&GetFilletZone());
  return fillets;
}

void NewerConstructor::DeclareExpectations() {
  for (const int end : {-1, 1}) {
    if (!GetFilletZone().IsEndFlagSet(end) || GetOtherFilletsAtEnd(end).Size() != 2) continue;
    QORAutoBaseHardZone* const corner = GetFilletZone().GetNeighbourZone(end)->GetAsHardZone();
    if (corner->GetAsFilletHardZone())
      corner->SetConstructor(new QORAutoBaseDegeneratedHardZoneConstructor(corner->GetAsFilletHardZone()));
  }
}
