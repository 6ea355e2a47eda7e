/*
 * Divides groups into a tree of subsets joined by links of one kind, the kind changing with each
 * split. Decompose builds the tree and takes out decoupled levels, MoveHangingGroups shifts
 * loosely attached groups to the subset they hang on, PruneEmptyChildren removes what this has
 * emptied, and CollectLeaves reads the result. Parents own their children, while paths and queues
 * hold bare pointers into the tree. A group in a subset is also in the ancestors of that subset,
 * and moving has to preserve this.
 */
#include <algorithm>
#include <queue>
#include <unordered_set>

#include "Base/System.h"
#include "QORFilletAssistantSubSet.h"

using SubSet = QORFilletAssistantSubSet;
using Group = QORVUXFilletAssistantGroup;
using Groups = FilletAssistantGroups;
using Link = QORFilletAssistantGroupLink;

int SubSet::GetDecouplingLevel() {
  static const int level = QORMathDebug::integerGetEnv("QORAutoFilletDecouplingLevel");
  return level;
}

bool SubSet::Holds(const Group* iGroup) const { return std::ranges::find(_groups, iGroup) != _groups.end(); }
void SubSet::AddGroup(Group* iGroup) {
  if (!Holds(iGroup)) _groups.push_back(iGroup);
}

void SubSet::CollectLeaves(std::vector<Groups>& ioLeaves) const {
  if (IsLeaf()) ioLeaves.push_back(_groups);
  for (const auto& child : _children) child->CollectLeaves(ioLeaves);
}

void SubSet::PruneEmptyChildren() {
  std::erase_if(_children, [](const auto& child) { return child->_groups.empty(); });
  for (const auto& child : _children) child->PruneEmptyChildren();
}

// ------------------------------------------------------------------ dividing

std::vector<Groups> SubSet::SplitIntoComponents(int iType) const {
  std::unordered_set<const Group*> left(_groups.begin(), _groups.end());
  std::vector<Groups> components;
  for (Group* start : _groups) {
    if (!left.erase(start)) continue;
    Groups component{start};
    // The component grows while it is walked, hence the index: push_back may move its elements.
    // Erasing from left fails both for groups already taken and for neighbours outside this
    // subset.
    for (size_t i = 0; i < component.size(); i++)
      for (Group* neighbour : component[i]->CollectNeighbours(iType))
        if (left.erase(neighbour)) component.push_back(neighbour);
    if (component.size() > 1) components.push_back(std::move(component));
  }
  return components;
}

void SubSet::Split(int iType) {
  const std::unordered_set<const Group*> all(_groups.begin(), _groups.end());
  for (const Groups& component : SplitIntoComponents(iType)) {
    // Below level 0 a child must be smaller than its parent, or Decompose would split the same
    // groups by alternate kinds for ever.
    if (_level && component.size() == _groups.size()) continue;
    // Edges of this kind elsewhere that belong to those within: the component cannot go alone.
    const std::unordered_set<const Group*> own(component.begin(), component.end());
    const auto leavesIt = [&](const Group* end) { return all.count(end) && !own.count(end); };
    const FilletAssistantLinks coupled = FilletAssistantLinkSet(component).CollectCoupledLinks(true);
    if (std::ranges::any_of(coupled,
                            [&](const Link* link) { return std::ranges::any_of(link->GetGroups(), leavesIt); }))
      continue;
    _children.push_back(std::make_unique<SubSet>(component, iType));
  }
}

void SubSet::Decompose(int iType) {
  Split(iType);
  std::queue<SubSet*> rest;
  const auto addChildrenOf = [&](const SubSet& parent) {
    for (const auto& child : parent._children) rest.push(child.get());
  };
  for (addChildrenOf(*this); !rest.empty(); rest.pop()) {
    // The sign flips the kind, so the two link types have to be opposite numbers other than 0.
    rest.front()->Split(-rest.front()->_level);
    addChildrenOf(*rest.front());
  }
  // This waits until the queue is empty, since flattening destroys subsets that it pointed to.
  FlattenDecoupledChildren();
}

/// Puts the children of a decoupled child in its place. True: this one is decoupled itself.
bool SubSet::FlattenDecoupledChildren() {
  // With children X and Y, where X is decoupled and has P and Q, the result is Y, P, Q. A
  // decoupled child without children disappears, and its groups stay with the parent.
  std::vector<std::unique_ptr<SubSet>> kept, raised;
  for (auto& child : _children) {
    if (child->FlattenDecoupledChildren())
      std::ranges::move(child->_children, std::back_inserter(raised));
    else
      kept.push_back(std::move(child));
  }
  std::ranges::move(raised, std::back_inserter(kept));
  _children = std::move(kept);
  return FilletAssistantLinkSet(_groups).IsDecoupled();
}

// ------------------------------------------------------------------ hanging groups

int SubSet::GetDepth() const {
  // A step to a child with as many groups does not count: 5, 5 and 3 groups from top to bottom
  // give a depth of 1.
  int depth = 0;
  for (const auto& child : _children)
    depth = std::max(depth, child->GetDepth() + (child->_groups.size() != _groups.size()));
  return depth;
}

bool SubSet::IsChain() const { return IsLeaf() || (_children.size() == 1 && _children.front()->IsChain()); }

/// The ancestors of a subset, from its parent up to this one.
bool SubSet::FindPathTo(const SubSet* iTarget, Path& ioPath) {
  for (const auto& child : _children)
    if (child.get() == iTarget || child->FindPathTo(iTarget, ioPath)) return ioPath.push_back(this), true;
  return false;
}

/// The subsets that hold a group, the deepest one first.
bool SubSet::FindGroupPath(const Group* iGroup, Path& ioPath) {
  if (!Holds(iGroup)) return false;
  for (const auto& child : _children)
    if (child->FindGroupPath(iGroup, ioPath)) break;
  return ioPath.push_back(this), true;
}

Groups SubSet::CollectHangingGroups(const SubSet& iRoot) const {
  Groups candidates;
  if (!_level) return candidates;
  for (const Group* group : _groups)
    for (Group* neighbour : group->CollectNeighbours(_level))
      if (!Holds(neighbour) && iRoot.Holds(neighbour) && std::ranges::find(candidates, neighbour) == candidates.end())
        candidates.push_back(neighbour);
  return SelectHangingGroups(candidates);
}

/// Those with no link but to this subset.
Groups SubSet::SelectHangingGroups(const Groups& iCandidates) const {
  const std::unordered_set<const Group*> own(_groups.begin(), _groups.end());
  Groups hanging;
  std::ranges::copy_if(iCandidates, std::back_inserter(hanging), [&](const Group* group) {
    return std::ranges::all_of(group->GetLinks(), [&](const auto& link) {
      // One coupling, or one link of the other kind, is enough to keep a group where it is.
      return link->GetType() == _level && own.count(link->GetOtherGroup(group)) && link->GetCouplings().empty();
    });
  });
  return hanging;
}

void SubSet::MoveHangingGroups() { MoveHangingGroups(*this); }

void SubSet::MoveHangingGroups(SubSet& ioRoot) {
  if (_groups.size() > 1 && std::ranges::all_of(_children, [](const auto& child) { return child->IsChain(); }))
    for (Group* group : CollectHangingGroups(ioRoot)) {
      Path former, here;
      ioRoot.FindGroupPath(group, former);
      // Ancestors common to both places lose the group here and get it back below, at the end of
      // their lists. The path to this subset leaves out the subset itself, hence the last
      // AddGroup.
      for (SubSet* subset : former) std::erase(subset->_groups, group);
      ioRoot.FindPathTo(this, here);
      for (SubSet* subset : here) subset->AddGroup(group);
      AddGroup(group);
    }
  // Negated depths put the deepest child first, and the stable sort keeps equals in order: depths
  // 1, 3, 1 are visited as second, first, third.
  std::vector<std::pair<int, SubSet*>> deepest;
  for (const auto& child : _children) deepest.emplace_back(-child->GetDepth(), child.get());
  std::ranges::stable_sort(deepest, {}, &std::pair<int, SubSet*>::first);
  for (const auto& [depth, child] : deepest) child->MoveHangingGroups(ioRoot);
}
