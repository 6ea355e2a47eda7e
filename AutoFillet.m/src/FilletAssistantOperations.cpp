/*
 * Turns a set of fillet groups into an operation set by merging groups round after round. Each
 * round builds one tree of subsets for convex links and one for concave links, and merges the
 * groups of every leaf. It stops at the last accepted set when a tree stays undivided, when
 * merging leaves the number of groups as it was, or when a merged group is a corner to be left
 * alone. The sets made on the way are kept in _merged, since the result is passed on by reference.
 */
#include <algorithm>
#include <unordered_set>

#include "AutoBase/Debug.h"
#include "Base/Configuration.h"
#include "Operators/Propagation.h"
#include "QORFilletAssistantSubSet.h"
#include "Topology/Objects.h"

/// Faces round one corner are not rounded before their neighbours.
static constexpr short QORVUXVersionLevel_Fillet_R19SP5 = 5002;

using Group = QORVUXFilletAssistantGroup;
using Groups = FilletAssistantGroups;
using GroupSet = QORVUXFilletAssistantGroupSet;
using Link = QORFilletAssistantGroupLink;
using SubSet = QORFilletAssistantSubSet;
using Builder = QORFilletAssistantOperationBuilder;

std::unique_ptr<QORVUXFilletAssistantOperationSet> Builder::ComputeOperationSet() {
  return Refine(_groups).CreateOperationSet();
}

/// Merges what goes first until nothing does any more.
const GroupSet& Builder::Refine(const GroupSet& iGroups) {
  if (QORAUTOOPDEBUG::IsOnlyOneAutoFilletEnabled())
    return *_merged.emplace_back(iGroups.CreateMergedGroupSet({iGroups.GetGroups()}));
  std::vector<Groups> first;
  for (const int type : {Link::Convex, Link::Concave}) {
    SubSet all(iGroups.GetGroups());
    all.Decompose(type);
    all.MoveHangingGroups();
    all.PruneEmptyChildren();
    // One kind that does not divide ends the refining, even if leaves of the other kind are
    // already collected.
    if (all.IsLeaf()) return iGroups;
    all.CollectLeaves(first);
  }
  auto merged = iGroups.CreateMergedGroupSet(first);
  if (merged->GetNbGroups() == iGroups.GetNbGroups()) return iGroups;
  const bool sparesCorners = !_configuration || QORTopCheckRibVersion(QORVUXVersionLevel_Fillet_R19SP5, _configuration);
  // One such corner turns down the whole round, its other merges included.
  if (sparesCorners && IsThreeGroupCorner(*merged)) return iGroups;
  return Refine(*_merged.emplace_back(std::move(merged)));
}

// ------------------------------------------------------------------ corners

/// Three groups that meet in one corner and are nearly cut off from the rest.
bool Builder::IsThreeGroupCorner(const GroupSet& iMerged) const {
  const auto isCorner = [&](const Groups& groups) {
    const auto joinsThem = [&](const auto& link) {
      return std::ranges::all_of(link->GetGroups(),
                                 [&](const Group* end) { return std::ranges::find(groups, end) != groups.end(); });
    };
    const auto hasDoubleLink = [&](const Group* group) {
      // A group with just two links may have both within the three; only one with more is turned
      // down for it.
      return group->GetLinks().size() > 2 && std::ranges::count_if(group->GetLinks(), joinsThem) > 1;
    };
    if (groups.size() != 3 || std::ranges::any_of(groups, hasDoubleLink) || !IsSingleFeature(groups)) return false;
    bool found = false;
    for (const Group* group : groups) {
      if (group->GetLinks().size() < 2) return false;
      if (group->GetLinks().size() > 2) continue;
      std::unordered_set<const Link*> coupled;
      for (const auto& link : group->GetLinks())
        for (const Link::Coupling& one : link->GetCouplings())
          if (one.link->GetType() == link->GetType()) coupled.insert(one.link);
      // Two links coupled to the same link give a set of one, and a convex with a concave one
      // fails the type check: neither counts.
      found |= coupled.size() == 2 && (*coupled.begin())->GetType() == (*std::next(coupled.begin()))->GetType();
    }
    return found;
  };
  return std::ranges::any_of(iMerged.GetGroups(), [&](Group* group) {
    QORMergedFilletAssistantGroup* const merged = group->GetAsMergedGroup();
    return merged && std::ranges::any_of(merged->GetGroupLists(), isCorner);
  });
}

bool Builder::IsSingleFeature(const Groups& iGroups) const {
  QORListPtrQORFace faces, seed;
  QORMergedFilletAssistantGroup(iGroups).GetFaces(faces);
  if (!_body || !faces.Size()) return false;
  seed.Append(faces[1]);
  const auto select = [&](int mode, QORListPtrQORFace& oSelected) {
    return QORGMLumoShapeSelectFaces(_body, seed, mode, oSelected, nullptr, 0, _configuration) >= 0;
  };
  const auto holdsAll = [&](const QORListPtrQORFace& selected) {
    return std::ranges::all_of(faces, [&](QORFace* face) { return selected.Locate(face); });
  };
  QORListPtrQORFace round, smooth;
  // A smooth selection of one face passes, as does one with every face of the groups; one with two
  // of three fails.
  return select(3, round) && holdsAll(round) && select(2, smooth) && (smooth.Size() == 1 || holdsAll(smooth));
}
