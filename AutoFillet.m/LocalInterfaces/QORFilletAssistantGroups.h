#pragma once
// What the fillet assistant knows of a part: groups of faces, and the links along which fillets will run between them.
//
//   QORVUXFilletAssistantGroupSet groups;
//   auto& top = groups.Add<QORFaceFilletAssistantGroup>(facesOfTheTop);
//   auto& wall = groups.Add<QORFaceFilletAssistantGroup>(facesOfTheWall);
//   top.AddLink(wall, QORFilletAssistantGroupLink::Convex);
//   std::unique_ptr<QORVUXFilletAssistantOperationSet> steps = groups.CreateOperationSet();
#include <algorithm>
#include <array>
#include <memory>
#include <unordered_set>
#include <utility>
#include <vector>

#include "QORTopFilletAssistant.h"

class QORFilletAssistantGroupLink;
class QORMergedFilletAssistantGroup;
class QORVUXFilletAssistantGroup;

using FilletAssistantGroups = std::vector<QORVUXFilletAssistantGroup*>;
using FilletAssistantLinks = std::vector<QORFilletAssistantGroupLink*>;

/// Two groups meet along sharp edges of one kind.
class QORExport QORFilletAssistantGroupLink {
 public:
  enum Type { Any = 0, Convex = 1, Concave = -1 };
  struct Coupling {
    QORFilletAssistantGroupLink* link;
    int identifier;
    bool operator==(const Coupling&) const = default;
  };

  QORFilletAssistantGroupLink(QORVUXFilletAssistantGroup* iA, QORVUXFilletAssistantGroup* iB, int iType)
      : _ends{iA, iB}, _type(iType) {}
  int GetType() const { return _type; }
  const std::array<QORVUXFilletAssistantGroup*, 2>& GetGroups() const { return _ends; }
  QORVUXFilletAssistantGroup* GetOtherGroup(const QORVUXFilletAssistantGroup* iGroup) const {
    return _ends[_ends[0] == iGroup];
  }
  const std::vector<Coupling>& GetCouplings() const { return _couplings; }  // links to be treated together with it

  /// These links belong together. Couplings of some of them alone are dropped.
  static void CoupleLinks(const FilletAssistantLinks& iLinks, int iIdentifier);

 private:
  friend class QORVUXFilletAssistantGroup;
  friend class FilletAssistantLinkSet;
  void PropagateCouplingsToImage() const;
  std::array<QORVUXFilletAssistantGroup*, 2> _ends;
  int _type;
  std::vector<Coupling> _couplings;
  QORFilletAssistantGroupLink* _image = nullptr;  // between the merged groups; null within one
};

/// The links of some groups: those between two of them, and those that lead out.
class FilletAssistantLinkSet {
 public:
  explicit FilletAssistantLinkSet(const FilletAssistantGroups& iGroups);
  const FilletAssistantLinks& GetInner() const { return _inner; }
  FilletAssistantLinks CollectCoupledLinks(bool iOfSameTypeOnly = false) const;  // with the inner ones, each once
  /// They can be treated without looking at the others.
  bool IsDecoupled() const;

 private:
  bool HasCouplingLeavingSet() const;
  FilletAssistantLinks _inner, _outer;
};

class QORExport QORVUXFilletAssistantOperation : public QORTopFilletAssistantOperation {
 public:
  enum Kind { LoadGroup, AutoFillet, Merge };
  explicit QORVUXFilletAssistantOperation(Kind iKind, int iFirstValue, int iSecondValue = 0)
      : _kind(iKind), _firstValue(iFirstValue), _secondValue(iSecondValue) {}
  bool IsLoadGroup(int& oGroup) const override { return oGroup = _firstValue, _kind == LoadGroup; }
  bool IsAutoFillet(int& oCount, int& oNumber) const override {
    return oCount = _firstValue, oNumber = _secondValue, _kind == AutoFillet;
  }
  bool IsMerge(int& oCount) const override { return oCount = _firstValue, _kind == Merge; }
  bool IsFinalMergedGroupFillet() const override { return _finalMergedGroupFillet; }
  bool IsFinalFillet() const override { return _finalFillet; }
  void SetFinalMergedGroupFillet() { _finalMergedGroupFillet = true; }
  void SetFinalFillet() { _finalFillet = true; }

 private:
  Kind _kind;
  int _firstValue, _secondValue;
  bool _finalMergedGroupFillet = false, _finalFillet = false;
};

class QORExport QORVUXFilletAssistantOperationSet : public QORTopFilletAssistantOperationSet {
 public:
  explicit QORVUXFilletAssistantOperationSet(std::vector<QORVUXFilletAssistantOperation> iOperations)
      : _operations(std::move(iOperations)) {}
  int GetNbOperations() const override { return int(_operations.size()); }
  const QORTopFilletAssistantOperation& GetOperation(int iRank) const override;

 private:
  std::vector<QORVUXFilletAssistantOperation> _operations;
};

class QORExport QORVUXFilletAssistantGroup {
 public:
  virtual ~QORVUXFilletAssistantGroup() = default;
  int GetNumber() const { return _number; }
  virtual void GetFaces(QORListPtrQORFace& oFaces) const = 0;
  virtual QORMergedFilletAssistantGroup* GetAsMergedGroup() { return nullptr; }

  const std::vector<std::shared_ptr<QORFilletAssistantGroupLink>>& GetLinks() const { return _links; }
  bool IsLinkedWith(const QORVUXFilletAssistantGroup* iOther) const {
    return std::ranges::any_of(_links, [&](const auto& link) { return link->GetOtherGroup(this) == iOther; });
  }
  FilletAssistantGroups CollectNeighbours(int iType) const;  // along links of this type
  /// The known one of this type, or a new one. A group has at most one link with itself.
  QORFilletAssistantGroupLink& AddLink(QORVUXFilletAssistantGroup& iOther, int iType);

  // Steps are made from the last one to the first.
  using Operations = std::vector<QORVUXFilletAssistantOperation>;
  virtual void AssignOperationNumbers(int&) {}
  virtual void CreateOperations(Operations& ioOperations, bool iIsAlone) const = 0;

 private:
  friend class QORVUXFilletAssistantGroupSet;
  QORFilletAssistantGroupLink* FindLinkTo(const QORVUXFilletAssistantGroup& iOther, int iType) const;  // or null
  void CreateMergedLinks();
  void PropagateCouplings();

  int _number = 0;  // in its set
  std::vector<std::shared_ptr<QORFilletAssistantGroupLink>> _links;
  QORMergedFilletAssistantGroup* _merged = nullptr;  // that it went into last
};

/// A smooth skin.
class QORExport QORFaceFilletAssistantGroup : public QORVUXFilletAssistantGroup {
 public:
  explicit QORFaceFilletAssistantGroup(const QORListPtrQORFace& iFaces) : _faces(iFaces) {}
  void GetFaces(QORListPtrQORFace& oFaces) const override { oFaces = _faces; }
  void CreateOperations(Operations& ioOperations, bool iIsAlone) const override;

 private:
  QORListPtrQORFace _faces;
};

/// Groups that are rounded before their neighbours, list by list.
class QORExport QORMergedFilletAssistantGroup : public QORVUXFilletAssistantGroup {
 public:
  explicit QORMergedFilletAssistantGroup(const FilletAssistantGroups& iGroups) : _lists{iGroups} {}
  void GetFaces(QORListPtrQORFace& oFaces) const override;
  QORMergedFilletAssistantGroup* GetAsMergedGroup() override { return this; }
  const std::vector<FilletAssistantGroups>& GetGroupLists() const { return _lists; }
  void AddGroupList(const FilletAssistantGroups& iGroups);  // of two lists, one within the other, the larger one stays
  void AddGroupListsOf(const QORMergedFilletAssistantGroup& iOther);
  bool ContainsGroup(const QORVUXFilletAssistantGroup* iGroup) const;
  void AssignOperationNumbers(int& ioCounter) override;
  void CreateOperations(Operations& ioOperations, bool iIsAlone) const override;

 private:
  std::vector<FilletAssistantGroups> _lists;
  int _firstOperation = 0;  // its lists have numbers from this one on
};

class QORExport QORVUXFilletAssistantGroupSet : public QORTopFilletAssistantGroupSet {
 public:
  template <class Group, class Content>
  Group& Add(const Content& iContent) {
    return Take(std::make_unique<Group>(iContent));
  }
  int GetNbGroups() const override { return int(_groups.size()); }
  void GetFacesOfGroup(int iNumber, QORListPtrQORFace& oFaces) const override;
  FilletAssistantGroups GetGroups() const;

  /// Each list becomes part of a merged group, together with those that it overlaps. The others stay alone.
  std::unique_ptr<QORVUXFilletAssistantGroupSet> CreateMergedGroupSet(
      const std::vector<FilletAssistantGroups>& iLists) const;
  std::unique_ptr<QORVUXFilletAssistantOperationSet> CreateOperationSet() const;

 private:
  template <class Group>
  Group& Take(std::unique_ptr<Group> iGroup) {
    Group& group = *iGroup;
    _groups.push_back(std::move(iGroup));
    static_cast<QORVUXFilletAssistantGroup&>(group)._number = int(_groups.size());
    return group;
  }
  std::vector<std::unique_ptr<QORVUXFilletAssistantGroup>> _groups;
};

/// The order of some sets of groups, as ranks from 0: first those with the most neighbours that depend on them, then
/// with the most planes, convex edges, couplings and faces, and of equal ones the last.
QORExport std::vector<size_t> SortByGrade(const std::vector<FilletAssistantGroups>& iSets);
