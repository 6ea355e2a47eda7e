// The groups of a part, and which of their links belong together.
#include <algorithm>
#include <map>
#include <set>
#include <unordered_set>

#include "BallRoom.h"
#include "Lines/FilletShell.h"
#include "Lines/FilletSketch.h"
#include "QORFilletAssistantSubSet.h"
#include "QORTopFilletAssistantImpl.h"

using Group = QORVUXFilletAssistantGroup;
using Link = QORFilletAssistantGroupLink;
using GroupSet = QORVUXFilletAssistantGroupSet;

namespace {

using Cluster = QORAutoFilletPolyLineSupportGroup::Group;

/// The smooth skins of a part by number, through all its shells.
struct Skins {
  explicit Skins(QORAutoFilletBody& iEngine) {
    for (int i = 1; i <= iEngine.GetNumberOfAtomicOperations(); i++) {
      QORAutoFilletShell& shell = *iEngine.GetAtomicOperation(i)->GetAsAutoFilletShell();
      const int before = int(faces.size()) - 1;
      for (int k = 1; k <= shell.GetNumberOfPolyLineSupports(); k++) {
        QORPersistentFace::GetListPOfPersistentFacesRepresentation(iEngine.GetOracle()->GetThreadContext(),
                                                                   shell.GetPolyLineSupportAt(k)->GetFaces(),
                                                                   shell.GetSkinRepresentation(), faces.emplace_back());
        for (QORFace* face : faces.back()) skinOf[face] = before + k;
      }
      for (const QORAutoFilletShell::Contact& one : shell.GetContacts())
        contacts.push_back(
            {one.edge, {before + one.skins[0]->GetNumber(), before + one.skins[1]->GetNumber()}, one.convexity});
    }
  }
  struct Contact {
    QOREdge* edge;
    int skins[2];
    int convexity;
  };
  std::vector<QORListPtrQORFace> faces;
  std::unordered_map<const QORFace*, int> skinOf;
  std::vector<Contact> contacts;
};

/// Skins that meet at one vertex.
std::set<Cluster> FindCorners(const Skins& iParts) {
  std::map<const QORVertex*, Cluster> around;
  for (const Skins::Contact& contact : iParts.contacts)
    for (const QORVertex* end : {contact.edge->GetStartVertex(), contact.edge->GetEndVertex()})
      around[end].insert(contact.skins, contact.skins + 2);
  std::set<Cluster> corners;
  for (const auto& [vertex, cluster] : around) corners.insert(cluster);
  return corners;
}

/// Couples the links among some groups: all, or those of one of them.
class Coupler {
 public:
  explicit Coupler(const std::vector<Group*>& iGroups) : _groups(iGroups) {}
  void Couple(const Cluster& iCluster, int iCentre = -1) {
    if (!_known.AddGroup(iCluster) || QORFilletAssistantSubSet::GetDecouplingLevel() > 0) return;
    FilletAssistantGroups groups;
    for (int skin : iCluster)
      if (_groups[size_t(skin)]) groups.push_back(_groups[size_t(skin)]);
    FilletAssistantLinks links = FilletAssistantLinkSet(groups).GetInner();
    if (iCentre >= 0)
      std::erase_if(links, [&](const Link* link) {
        return std::ranges::find(link->GetGroups(), _groups[size_t(iCentre)]) == link->GetGroups().end();
      });
    Link::CoupleLinks(links, ++_last);
  }

 private:
  const std::vector<Group*>& _groups;
  QORAutoFilletPolyLineSupportGroup _known;
  int _last = 0;
};

/// Links of faces that have no part in the rounding: faces that may go join those on their sides.
void BridgeRemoved(const Skins& iParts, const AutoFilletOptions& iOptions, const std::vector<Group*>& iGroups) {
  for (QORFace* removed : iOptions.removeFaces) {
    const auto found = iParts.skinOf.find(removed);
    Group* const across = found == iParts.skinOf.end() ? nullptr : iGroups[size_t(found->second)];
    if (!across) continue;
    const auto byNumber = [](const Group* one, const Group* other) { return one->GetNumber() < other->GetNumber(); };
    std::map<Group*, int, decltype(byNumber)> sides(byNumber);  // with the kind of their links, 0 when there are both
    for (const auto& link : across->GetLinks())
      if (Group* const side = link->GetOtherGroup(across); side != across)
        if (const auto [known, isNew] = sides.try_emplace(side, link->GetType()); !isNew) known->second = 0;
    for (const auto& [one, type] : sides)
      for (const auto& [other, otherType] : sides) {
        if (one->GetNumber() >= other->GetNumber()) continue;
        if (std::ranges::any_of(one->GetLinks(), [&](const auto& link) { return link->GetOtherGroup(one) == other; }))
          continue;
        for (const int kind : {Link::Convex, Link::Concave})
          if (type != otherType || !type || type == kind) one->AddLink(*other, kind);
      }
  }
}

}  // namespace

std::unique_ptr<GroupSet> CreateFilletAssistantGroupSet(QORBody* iBody, const AutoFilletOptions& iOptions,
                                                        const std::vector<SharpEdge>& iEdges, const BallRoom& iRoom) {
  FilletSketch sketch(iBody, iEdges, nullptr);
  const Skins parts(sketch.GetOperation());
  auto set = std::make_unique<GroupSet>();
  const MeantFaces wanted(iBody, iOptions);
  std::vector<Group*> groups;  // by skin; null where nothing is to be rounded
  for (const QORListPtrQORFace& skin : parts.faces) {
    QORListPtrQORFace meant;
    for (QORFace* face : skin)
      if (wanted.Has(face)) meant.Append(face);
    groups.push_back(meant.Size() ? &set->Add<QORFaceFilletAssistantGroup>(meant) : nullptr);
  }
  std::unordered_set<const QOREdge*> meantEdges;  // none on a parting
  for (const SharpEdge& edge : iEdges) meantEdges.insert(edge.edge);
  for (const Skins::Contact& contact : parts.contacts)
    if (meantEdges.count(contact.edge))
      groups[size_t(contact.skins[0])]->AddLink(*groups[size_t(contact.skins[1])], contact.convexity);
  BridgeRemoved(parts, iOptions, groups);

  // Balls that touch three skins at once between their corners: the fillets round the middle one run into each other.
  const std::set<Cluster> corners = FindCorners(parts);
  const auto meetAtCorner = [&](int one, int other) {
    return std::ranges::any_of(corners,
                               [&](const Cluster& corner) { return corner.count(one) && corner.count(other); });
  };
  Coupler coupler(groups);
  for (const SharpEdge& edge : iEdges)
    for (QORFace* obstacle : iRoom.FindObstacles(edge)) {
      const Cluster cluster{parts.skinOf.at(edge.sides[0]), parts.skinOf.at(edge.sides[1]), parts.skinOf.at(obstacle)};
      if (cluster.size() < 3) continue;
      for (const int centre : cluster) {
        Cluster others = cluster;
        others.erase(centre);
        if (!meetAtCorner(*others.begin(), *others.rbegin())) coupler.Couple(cluster, centre);
      }
    }
  // Where more than three fillets meet, none can be made without the others.
  for (const Cluster& corner : corners)
    if (corner.size() > 3) coupler.Couple(corner);
  return set;
}
