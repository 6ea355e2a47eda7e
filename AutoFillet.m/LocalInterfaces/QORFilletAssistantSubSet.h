#pragma once
// Which groups go first: those that hang together along edges of one kind while their links depend on edges of the
// other kind.
#include <string>

#include "QORFilletAssistantGroups.h"

/// Some groups of a set, divided along edges of one kind, then of the other, and so on.
class QORExport QORFilletAssistantSubSet {
 public:
  explicit QORFilletAssistantSubSet(const FilletAssistantGroups& iGroups, int iLevel = QORFilletAssistantGroupLink::Any)
      : _groups(iGroups), _level(iLevel) {}
  void Decompose(int iType);  // begins with edges of this type
  void MoveHangingGroups();   // groups that meet one part only go with it
  void PruneEmptyChildren();
  void CollectLeaves(std::vector<FilletAssistantGroups>& ioLeaves) const;
  bool IsLeaf() const { return _children.empty(); }

  /// "QORAutoFilletDecouplingLevel", for development: from 1 on no links are coupled.
  static int GetDecouplingLevel();

 private:
  using Path = std::vector<QORFilletAssistantSubSet*>;
  bool Holds(const QORVUXFilletAssistantGroup* iGroup) const;
  void AddGroup(QORVUXFilletAssistantGroup* iGroup);
  void Split(int iType);
  std::vector<FilletAssistantGroups> SplitIntoComponents(int iType) const;
  bool FlattenDecoupledChildren();
  int GetDepth() const;
  bool IsChain() const;
  bool FindPathTo(const QORFilletAssistantSubSet* iTarget, Path& ioPath);
  bool FindGroupPath(const QORVUXFilletAssistantGroup* iGroup, Path& ioPath);
  FilletAssistantGroups CollectHangingGroups(const QORFilletAssistantSubSet& iRoot) const;
  FilletAssistantGroups SelectHangingGroups(const FilletAssistantGroups& iCandidates) const;
  void MoveHangingGroups(QORFilletAssistantSubSet& ioRoot);

  FilletAssistantGroups _groups;
  int _level;  // the type of edges along which its groups hang together
  std::vector<std::unique_ptr<QORFilletAssistantSubSet>> _children;
};

/// Turns the groups of a part into steps.
class QORExport QORFilletAssistantOperationBuilder {
 public:
  QORFilletAssistantOperationBuilder(const QORVUXFilletAssistantGroupSet& iGroups, QORBody* iBody,
                                     QORSoftwareConfiguration* iConfiguration)
      : _groups(iGroups), _body(iBody), _configuration(iConfiguration) {}
  std::unique_ptr<QORVUXFilletAssistantOperationSet> ComputeOperationSet();

 private:
  const QORVUXFilletAssistantGroupSet& Refine(const QORVUXFilletAssistantGroupSet& iGroups);
  bool IsThreeGroupCorner(const QORVUXFilletAssistantGroupSet& iMerged) const;
  bool IsSingleFeature(const FilletAssistantGroups& iGroups) const;

  const QORVUXFilletAssistantGroupSet& _groups;
  QORBody* _body;
  QORSoftwareConfiguration* _configuration;
  std::vector<std::unique_ptr<QORVUXFilletAssistantGroupSet>> _merged;  // each made of the one before
};
