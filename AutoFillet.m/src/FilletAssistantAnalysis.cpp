// The groups of a part, and which of their links belong together.
#include <algorithm>

#include "Lines/FilletBody.h"
#include "Lines/FilletShell.h"
#include "Persistence/PersistentBody.h"
#include "QORFilletAssistantSubSet.h"

using Group = QORVUXFilletAssistantGroup;
using GroupSet = QORVUXFilletAssistantGroupSet;
using Link = QORFilletAssistantGroupLink;
using Support = QORAutoBasePolyLineSupport;
using Supports = QORListPtrQORAutoBasePolyLineSupport;

Group* QORAutoFilletPolyLineSupport::CreateFaceGroup(const QORAutoConstantFilletTool& iTool, GroupSet& ioSet) const {
  QORListPtrQORFace faces, meant;
  QORPersistentFace::GetListPOfPersistentFacesRepresentation(GetOracle()->GetThreadContext(), GetFaces(),
                                                             GetPersistentBody(), faces);
  for (QORFace* face : faces)
    if (iTool.IsMeant(face)) meant.Append(face);
  return meant.Size() ? &ioSet.Add<QORFaceFilletAssistantGroup>(meant) : nullptr;
}

void QORAutoFilletShell::ComputeFilletAssistantGroups(GroupSet& ioSet, int& ioCouplings) {
  const int count = GetNumberOfPolyLineSupports();
  std::vector<Group*> groups;  // by skin
  for (int i = 1; i <= count; i++)
    groups.push_back(GetPolyLineSupportAt(i)->GetAsAutoFilletSupport()->CreateFaceGroup(*_tool, ioSet));
  const auto groupOf = [&](const Support* skin) { return groups[size_t(skin->GetNumber()) - 1]; };

  for (const Contact& one : GetContacts())
    if (_tool->GetRadiusOf(one.edge) > 0) groupOf(one.skins[0])->AddLink(*groupOf(one.skins[1]), one.convexity);
  const QORAutoBasePolyLineSupportConnexion* const connexion = GetPolyLineSupportConnexion();
  if (!connexion) return;
  // Skins that will meet when those between them are gone.
  for (int i = 1; i <= count; i++) {
    Supports others;
    QORRawCollint kinds;
    connexion->GetConnectedSupportsAndKeys(GetPolyLineSupportAt(i), others, kinds);
    for (int k = 1; k <= others.Size(); k++) {
      Group *const one = groups[size_t(i) - 1], *const other = groupOf(others[k]);
      if (!one || !other || others[k]->GetNumber() <= i || one->IsLinkedWith(other)) continue;
      QORListPtrQOREdge common;
      others[k]->GetCommonBorderEdges(GetPolyLineSupportAt(i), common);
      if (common.Size()) continue;  // they meet, in edges that stay
      for (const int kind : {Link::Convex, Link::Concave})
        if (!kinds[k] || kinds[k] == kind) one->AddLink(*other, kind);
    }
  }

  const auto couple = [&](const Supports& skins, const Group* middle) {
    if (QORFilletAssistantSubSet::GetDecouplingLevel() > 0) return;
    FilletAssistantGroups those;
    for (const Support* skin : skins)
      if (groupOf(skin)) those.push_back(groupOf(skin));
    FilletAssistantLinks links = FilletAssistantLinkSet(those).GetInner();
    if (middle)
      std::erase_if(links, [&](const Link* link) { return std::ranges::count(link->GetGroups(), middle) == 0; });
    Link::CoupleLinks(links, ++ioCouplings);
  };
  // Where a ball meets others between their corners, the fillets on the skin in the middle run into each other.
  const QORAutoFilletPolyLineSupportGroup& corners = connexion->GetVertexGroups();
  for (int i = 1; i <= count; i++) {
    const auto& met = GetPolyLineSupportAt(i)->GetAsAutoFilletSupport()->GetCollisionGroups();
    for (int k = 1; k <= met.GetNumberOfGroups(); k++) {
      Supports skins = met.GetGroup(k);
      if (corners.FindGroup(skins)) continue;
      skins.Append(GetPolyLineSupportAt(i));
      couple(skins, groups[size_t(i) - 1]);
    }
  }
  // Where more than three fillets meet, none can be made without the others.
  for (int k = 1; k <= corners.GetNumberOfGroups(); k++)
    if (corners.GetGroup(k).Size() > 3) couple(corners.GetGroup(k), nullptr);
}

std::unique_ptr<GroupSet> QORAutoFilletBody::CreateFilletAssistantGroupSet() {
  auto set = std::make_unique<GroupSet>();
  int couplings = 0;
  for (int i = 1; i <= GetNumberOfAtomicOperations(); i++)
    GetAtomicOperation(i)->GetAsAutoFilletShell()->ComputeFilletAssistantGroups(*set, couplings);
  return set;
}
