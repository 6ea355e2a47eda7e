#include <algorithm>
#include <functional>
#include <map>

#include "Geometry/Surfaces.h"
#include "QORFilletAssistantGroups.h"
#include "Topology/Objects.h"

using Group = QORVUXFilletAssistantGroup;
using Groups = FilletAssistantGroups;
using Link = QORFilletAssistantGroupLink;
using Links = FilletAssistantLinks;
using Operation = QORVUXFilletAssistantOperation;

// ------------------------------------------------------------------ links

void Link::CoupleLinks(const Links& iLinks, int iIdentifier) {
  const std::unordered_set<const Link*> links(iLinks.begin(), iLinks.end());
  std::unordered_set<int> superseded;
  for (const Link* link : iLinks) {
    std::map<int, bool> isWithin;
    for (const Coupling& one : link->_couplings)
      isWithin.try_emplace(one.identifier, true).first->second &= links.count(one.link) > 0;
    for (const auto& [identifier, within] : isWithin)
      if (within) superseded.insert(identifier);
  }
  for (Link* link : iLinks) {
    std::erase_if(link->_couplings, [&](const Coupling& one) { return superseded.count(one.identifier); });
    for (Link* other : iLinks)
      if (other != link) link->_couplings.push_back({other, iIdentifier});
  }
}

FilletAssistantLinkSet::FilletAssistantLinkSet(const Groups& iGroups) {
  const std::unordered_set<const Group*> groups(iGroups.begin(), iGroups.end());
  std::unordered_set<const Link*> known;
  for (const Group* group : iGroups)
    for (const auto& link : group->GetLinks())
      if (known.insert(link.get()).second)
        (groups.count(link->GetOtherGroup(group)) ? _inner : _outer).push_back(link.get());
}

Links FilletAssistantLinkSet::CollectCoupledLinks(bool iOfSameTypeOnly) const {
  Links coupled;
  std::unordered_set<const Link*> known;
  for (const Link* link : _inner)
    for (const Link::Coupling& one : link->GetCouplings())
      if ((!iOfSameTypeOnly || one.link->GetType() == link->GetType()) && known.insert(one.link).second)
        coupled.push_back(one.link);
  return coupled;
}

bool FilletAssistantLinkSet::HasCouplingLeavingSet() const {
  const std::unordered_set<const Link*> inner(_inner.begin(), _inner.end());
  return std::ranges::any_of(CollectCoupledLinks(), [&](const Link* link) { return !inner.count(link); });
}

static bool HasAnyCoupling(const Links& iLinks) {
  return std::ranges::any_of(iLinks, [](const Link* link) { return !link->GetCouplings().empty(); });
}

bool FilletAssistantLinkSet::IsDecoupled() const { return !HasCouplingLeavingSet() && !HasAnyCoupling(_outer); }

// ------------------------------------------------------------------ groups

Link* Group::FindLinkTo(const Group& iOther, int iType) const {
  for (const auto& link : _links)
    if (link->GetOtherGroup(this) == &iOther && (&iOther == this || link->_type == Link::Any || link->_type == iType))
      return link.get();
  return nullptr;
}

Groups Group::CollectNeighbours(int iType) const {
  Groups neighbours;
  for (const auto& link : _links)
    if (link->_type == iType) neighbours.push_back(link->GetOtherGroup(this));
  return neighbours;
}

Link& Group::AddLink(Group& iOther, int iType) {
  if (Link* const known = FindLinkTo(iOther, iType)) return *known;
  _links.push_back(std::make_shared<Link>(this, &iOther, iType));
  if (&iOther != this) iOther._links.push_back(_links.back());
  return *_links.back();
}

void Group::CreateMergedLinks() {
  for (const auto& link : _links) {
    QORMergedFilletAssistantGroup* const other = link->GetOtherGroup(this)->_merged;
    if (other != _merged) link->_image = &_merged->AddLink(*other, link->_type);
  }
}

void Link::PropagateCouplingsToImage() const {
  for (const Coupling& one : _couplings) {
    if (!_image || !one.link->_image || one.link->_image == _image) continue;
    const Coupling image{one.link->_image, one.identifier};
    if (std::ranges::find(_image->_couplings, image) == _image->_couplings.end()) _image->_couplings.push_back(image);
  }
}

void Group::PropagateCouplings() {
  for (const auto& link : _links) link->PropagateCouplingsToImage();
}

void QORMergedFilletAssistantGroup::GetFaces(QORListPtrQORFace& oFaces) const {
  oFaces.RemoveAll();
  std::unordered_set<const QORFace*> known;
  for (const Groups& groups : _lists)
    for (const Group* group : groups) {
      QORListPtrQORFace faces;
      group->GetFaces(faces);
      for (QORFace* face : faces)
        if (known.insert(face).second) oFaces.Append(face);
    }
}

void QORMergedFilletAssistantGroup::AddGroupList(const Groups& iGroups) {
  const auto isWithin = [](const Groups& part, const Groups& whole) {
    const std::unordered_set<const Group*> groups(whole.begin(), whole.end());
    return std::ranges::all_of(part, [&](const Group* group) { return groups.count(group); });
  };
  if (std::ranges::any_of(_lists, [&](const Groups& held) { return isWithin(iGroups, held); })) return;
  std::erase_if(_lists, [&](const Groups& held) { return isWithin(held, iGroups); });
  _lists.push_back(iGroups);
}

void QORMergedFilletAssistantGroup::AddGroupListsOf(const QORMergedFilletAssistantGroup& iOther) {
  for (const Groups& groups : iOther._lists) AddGroupList(groups);
}

bool QORMergedFilletAssistantGroup::ContainsGroup(const Group* iGroup) const {
  return std::ranges::any_of(_lists,
                             [&](const Groups& groups) { return std::ranges::find(groups, iGroup) != groups.end(); });
}

// ------------------------------------------------------------------ grades

static bool IsPlanar(QORFace* iFace) { return dynamic_cast<QORPlane*>(iFace->GetSurface()); }

/// In ten-thousandths, so that nearly equal ones are equal.
static int ShareOf(long iCount, size_t iAll) { return iAll ? int(10000 * iCount / long(iAll)) : 0; }

namespace {

/// What decides the order of some groups, the weightiest first.
struct QORFilletAssistantGroupGrade {
  QORFilletAssistantGroupGrade(const Groups& iGroups, size_t iRank);
  auto operator<=>(const QORFilletAssistantGroupGrade&) const = default;
  int coupledNeighbours, planes, convexLinks, coupledLinks, faces;
  size_t rank;
};

QORFilletAssistantGroupGrade::QORFilletAssistantGroupGrade(const Groups& iGroups, size_t iRank) : rank(iRank) {
  const FilletAssistantLinkSet links(iGroups);
  const Links coupled = links.CollectCoupledLinks();
  std::unordered_set<const Group*> neighbours;
  for (const Link* link : coupled)
    for (const Group* end : link->GetGroups())
      if (std::ranges::find(iGroups, end) == iGroups.end()) neighbours.insert(end);
  std::unordered_set<QORFace*> all;
  for (const Group* group : iGroups) {
    QORListPtrQORFace own;
    group->GetFaces(own);
    all.insert(own.begin(), own.end());
  }
  const auto isConvex = [](const Link* link) { return link->GetType() == Link::Convex; };
  coupledNeighbours = int(neighbours.size()), coupledLinks = int(coupled.size()), faces = int(all.size());
  planes = ShareOf(std::ranges::count_if(all, IsPlanar), all.size());
  convexLinks = ShareOf(std::ranges::count_if(links.GetInner(), isConvex), links.GetInner().size());
}

}  // namespace

std::vector<size_t> SortByGrade(const std::vector<Groups>& iSets) {
  std::vector<QORFilletAssistantGroupGrade> grades;
  for (const Groups& groups : iSets) grades.emplace_back(groups, grades.size());
  std::ranges::sort(grades, std::greater());
  std::vector<size_t> ranks;
  for (const QORFilletAssistantGroupGrade& grade : grades) ranks.push_back(grade.rank);
  return ranks;
}

static Groups SortedByGrade(const Groups& iGroups) {
  std::vector<Groups> single;
  for (Group* group : iGroups) single.push_back({group});
  Groups sorted;
  for (size_t rank : SortByGrade(single)) sorted.push_back(iGroups[rank]);
  return sorted;
}

// ------------------------------------------------------------------ operations, the last one first

const QORTopFilletAssistantOperation& QORVUXFilletAssistantOperationSet::GetOperation(int iRank) const {
  if (iRank < 1 || iRank > GetNbOperations()) QORVUXnull("there is no such operation");
  return _operations[size_t(iRank) - 1];
}

void QORFaceFilletAssistantGroup::CreateOperations(Operations& ioOperations, bool iIsAlone) const {
  if (iIsAlone) ioOperations.emplace_back(Operation::AutoFillet, 1).SetFinalFillet();
  ioOperations.emplace_back(Operation::LoadGroup, GetNumber());
}

void QORMergedFilletAssistantGroup::AssignOperationNumbers(int& ioCounter) {
  if (_firstOperation) return;
  _firstOperation = ioCounter + 1;
  ioCounter += int(_lists.size());
  for (const Groups& groups : _lists)
    for (Group* group : groups) group->AssignOperationNumbers(ioCounter);
}

void QORMergedFilletAssistantGroup::CreateOperations(Operations& ioOperations, bool iIsAlone) const {
  if (_lists.size() > 1) {
    if (iIsAlone) ioOperations.emplace_back(Operation::AutoFillet, 1).SetFinalMergedGroupFillet();
    ioOperations.emplace_back(Operation::Merge, int(_lists.size()));
  }
  std::vector<size_t> order = SortByGrade(_lists);
  std::ranges::reverse(order);
  for (size_t rank : order) {
    const Groups& groups = _lists[rank];
    if (groups.size() > 1) {
      ioOperations.emplace_back(Operation::AutoFillet, int(groups.size()), _firstOperation + int(rank));
      if (_lists.size() == 1 && iIsAlone) ioOperations.back().SetFinalMergedGroupFillet();
    }
    for (const Group* group : SortedByGrade(groups)) group->CreateOperations(ioOperations, false);
  }
}

// ------------------------------------------------------------------ the set

void QORVUXFilletAssistantGroupSet::GetFacesOfGroup(int iNumber, QORListPtrQORFace& oFaces) const {
  if (iNumber < 1 || iNumber > GetNbGroups()) QORVUXnull("there is no such group");
  _groups[size_t(iNumber) - 1]->GetFaces(oFaces);
}

Groups QORVUXFilletAssistantGroupSet::GetGroups() const {
  Groups groups;
  for (const auto& group : _groups) groups.push_back(group.get());
  return groups;
}

std::unique_ptr<QORVUXFilletAssistantGroupSet> QORVUXFilletAssistantGroupSet::CreateMergedGroupSet(
    const std::vector<Groups>& iLists) const {
  std::vector<std::unique_ptr<QORMergedFilletAssistantGroup>> merged;
  for (const Groups& list : iLists) {
    const auto overlaps = [&](const std::unique_ptr<QORMergedFilletAssistantGroup>& other) {
      return std::ranges::any_of(list, [&](const Group* group) { return other->ContainsGroup(group); });
    };
    const auto first = std::ranges::find_if(merged, overlaps);
    if (first == merged.end()) {
      merged.push_back(std::make_unique<QORMergedFilletAssistantGroup>(list));
      continue;
    }
    const auto others = std::stable_partition(first + 1, merged.end(), std::not_fn(overlaps));
    (*first)->AddGroupList(list);
    for (auto other = others; other != merged.end(); ++other) (*first)->AddGroupListsOf(**other);
    merged.erase(others, merged.end());
  }

  auto set = std::make_unique<QORVUXFilletAssistantGroupSet>();
  for (const auto& group : _groups) group->_merged = nullptr;
  for (auto& one : merged) {
    QORMergedFilletAssistantGroup& taken = set->Take(std::move(one));
    for (const Groups& groups : taken.GetGroupLists())
      for (Group* group : groups) group->_merged = &taken;
  }
  for (const auto& group : _groups)
    if (!group->_merged) group->_merged = &set->Add<QORMergedFilletAssistantGroup>(Groups{group.get()});
  for (const auto& group : _groups) group->CreateMergedLinks();
  for (const auto& group : _groups) group->PropagateCouplings();
  return set;
}

std::unique_ptr<QORVUXFilletAssistantOperationSet> QORVUXFilletAssistantGroupSet::CreateOperationSet() const {
  int counter = 0;
  for (const auto& group : _groups) group->AssignOperationNumbers(counter);
  Group::Operations operations;
  if (GetNbGroups() > 1) operations.emplace_back(Operation::AutoFillet, GetNbGroups()).SetFinalFillet();
  for (const Group* group : SortedByGrade(GetGroups())) group->CreateOperations(operations, GetNbGroups() == 1);
  std::ranges::reverse(operations);
  return std::make_unique<QORVUXFilletAssistantOperationSet>(std::move(operations));
}
