#pragma once
// From a skeleton to zones with their tracks. Each creator makes zones of one kind from the bones or joints that it
// applies to; the first one in the list that applies gets an element.
#include <memory>
#include <vector>

#include "AutoBase/Objects.h"

class QORAutoBaseLinearZoneConstructor;

/// What the creators of an operator share, and the constructors that only the operator knows.
class QORExport QORAutoBaseZoneCreatorContext {
 public:
  virtual ~QORAutoBaseZoneCreatorContext() = default;
  /// For a zone that touches a third support; newer: the one that leaves the ends of the ribbon to others.
  virtual QORAutoBaseLinearZoneConstructor* CreateTritangentConstructor(QORTopOracle* iOracle, bool iNewer) = 0;
};

class QORExport QORAutoBaseSingleZoneCreator : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseSingleZoneCreator);

 public:
  QORAutoBaseSingleZoneCreator(QORTopOracle* iOracle, QORAutoBaseBuildableObjectsInstanciator* iOwner)
      : QOROracleObject(iOracle), _owner(iOwner) {}
  virtual bool IsApplicable(QORAutoBaseSkeletonElement* iElement) = 0;
  /// Appends the new zones, tracks and inits; all the caller's.
  virtual void CreateZone(QORAutoBaseSkeletonElement* iElement, QORListPtrQORAutoBaseZone& ioZones,
                          QORListPtrQORAutoBaseTrack& ioTracks, QORListPtrQORAutoBaseBuildableObject& ioObjects) = 0;

  bool IsEnabled() const { return _enabled; }
  void SetEnabled(bool iOn) { _enabled = iOn; }
  void SetContext(QORAutoBaseZoneCreatorContext* iContext) { _context = iContext; }
  QORAutoBaseZoneCreatorContext* GetContext() const { return _context; }
  void SetSkins(const std::vector<QORPersistentSkin*>& iSkins) { _skins = iSkins; }
  QORPersistentSkin* GetSkin(int iRank) const;
  const std::vector<QORPersistentSkin*>& GetSkins() const { return _skins; }
  QORAutoBaseBuildableObjectsInstanciator* GetOwner() const { return _owner; }

 private:
  bool _enabled = true;
  QORAutoBaseZoneCreatorContext* _context = nullptr;
  std::vector<QORPersistentSkin*> _skins;
  QORAutoBaseBuildableObjectsInstanciator* _owner;
};

/// Steps for the operators' creators of hard zones.
class QORExport QORAutoBaseHardZoneCreator : public QORAutoBaseSingleZoneCreator {
  QORVUXDeclareMetaClass(QORAutoBaseHardZoneCreator);

 public:
  using QORAutoBaseSingleZoneCreator::QORAutoBaseSingleZoneCreator;
  bool IsApplicable(QORAutoBaseSkeletonElement* iElement) override;  // to joints

 protected:
  // Tracks round an element, new ones where there are none yet, and their orientations in the zone.
  void CreateTrackForCartilage(QORAutoBaseSkeletonCartilage* iCartilage, QORListPtrQORAutoBaseTrack& ioTracks,
                               QORRawCollint& ioOrientations);
  void CreateTracksForCouples(QORAutoBaseSkeletonJoint* iJoint, QORListPtrQORAutoBaseTrack& ioTracks,
                              QORRawCollint& ioOrientations);
  void CreateTracksForElement(QORAutoBaseSkeletonElement* iElement, QORListPtrQORAutoBaseTrack& ioTracks,
                              QORRawCollint& ioOrientations);
  void CreateTracksAroundBone(QORAutoBaseSkeletonBone* iBone, QORListPtrQORAutoBaseTrack& ioTracks,
                              QORRawCollint& ioOrientations);

  /// The bitangent ribbons that end at some elements.
  struct Corner {
    int count = 0;
    bool allLinked = true, oneOrientation = true;
    QORListPtrQORAutoBaseSkeletonCartilage convex, concave;  // by the orientation of their couples, +1 and -1
  };
  static Corner CollectCornerTracks(QORAutoBaseSkeletonElement* iElement);  // a bone: with the joints at its ends
  static Corner AnalyseCornerElement(QORAutoBaseSkeletonElement* iElement);
  static Corner AnalyseCornerElements(const QORListPtrQORAutoBaseSkeletonElement& iElements);
  /// Tells the init which ends of ribbons are neighbours, but for those beside one track.
  void FillHardZoneInit(QORAutoBaseSkeletonJoint* iJoint, QORAutoBaseHardZoneInit* ioInit, QORAutoBaseTrack* iExcluded);
};

/// A linear zone for each bone.
class QORExport QORAutoBaseLinearZoneCreator : public QORAutoBaseHardZoneCreator {
  QORVUXDeclareMetaClass(QORAutoBaseLinearZoneCreator);

 public:
  using QORAutoBaseHardZoneCreator::QORAutoBaseHardZoneCreator;
  bool IsApplicable(QORAutoBaseSkeletonElement* iElement) override;
  void CreateZone(QORAutoBaseSkeletonElement* iElement, QORListPtrQORAutoBaseZone& ioZones,
                  QORListPtrQORAutoBaseTrack& ioTracks, QORListPtrQORAutoBaseBuildableObject& ioObjects) override;
  virtual void CreateZoneConstructor(QORAutoBaseLinearZone* ioZone);
  virtual void OnOpenEnds(QORAutoBaseThreadContext*, QORAutoBaseLinearZone*, bool /*iAtPlus*/, bool /*iAtMinus*/) {}

  void SetTrackOption(bool iOn) { _linkEnds = iOn; }  // of an open skin: ribbons end where it does
  bool GetTrackOption() const { return _linkEnds; }

 protected:
  QORAutoBaseLinearZone* CreateTracks(QORAutoBaseSkeletonBone* iBone, QORListPtrQORAutoBaseTrack& ioTracks,
                                      QORListPtrQORAutoBaseBuildableObject& ioObjects);

 private:
  bool _linkEnds = false;
};

class QORExport QORAutoBaseMultiZoneCreator : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseMultiZoneCreator);

 public:
  QORAutoBaseMultiZoneCreator(QORTopOracle* iOracle, QORAutoBaseBuildableObjectsInstanciator* iOwner);
  ~QORAutoBaseMultiZoneCreator() override;
  virtual bool IsElementToSkip(QORAutoBaseSkeletonElement*) { return false; }

  void AddCreator(QORAutoBaseSingleZoneCreator* iCreator);  // taken over; asked in this order
  void SetSkins(const std::vector<QORPersistentSkin*>& iSkins);
  void SetSkin(QORPersistentSkin* iSkin) { SetSkins({iSkin}); }
  /// Appends the zones, tracks and inits; all the caller's. Afterwards each track knows its ends.
  void CreateZonesFromSkeleton(QORAutoBaseSkeleton& iSkeleton, QORListPtrQORAutoBaseZone& ioZones,
                               QORListPtrQORAutoBaseTrack& ioTracks, QORListPtrQORAutoBaseBuildableObject& ioObjects);

 protected:
  QORAutoBaseBuildableObjectsInstanciator* GetOwner() const { return _owner; }
  const std::vector<std::unique_ptr<QORAutoBaseSingleZoneCreator>>& GetCreators() const { return _creators; }

 private:
  std::vector<std::unique_ptr<QORAutoBaseSingleZoneCreator>> _creators;
  QORAutoBaseBuildableObjectsInstanciator* _owner;
};
