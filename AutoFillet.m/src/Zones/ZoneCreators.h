#pragma once
// Which kind of zone a bone or a joint of the skeleton becomes.
#include "AutoBase/ZoneCreators.h"
#include "Zones/CornerZones.h"

class QORAutoConstantFilletTool;

// ------------------------------------------------------------------ corners

/// The last one that is asked: it takes every joint. Others derive from it and say which joints are theirs.
class QORAutoFilletHardZoneCreator : public QORAutoBaseHardZoneCreator {
  QORVUXDeclareMetaClass(QORAutoFilletHardZoneCreator);

 public:
  using QORAutoBaseHardZoneCreator::QORAutoBaseHardZoneCreator;
  bool IsApplicable(QORAutoBaseSkeletonElement* iElement) override;
  void CreateZone(QORAutoBaseSkeletonElement* iElement, QORListPtrQORAutoBaseZone& ioZones,
                  QORListPtrQORAutoBaseTrack& ioTracks, QORListPtrQORAutoBaseBuildableObject& ioObjects) override;

 protected:
  virtual QORAutoFilletHardZone* NewHardZone(QORAutoBaseSkeletonElement*) {
    return new QORAutoFilletHardZone(GetOracle());
  }
  virtual QORAutoBaseHardZoneInit* NewInit(QORAutoFilletHardZone* iZone);
  virtual void OnZoneCreated(QORAutoBaseSkeletonElement*, QORAutoFilletHardZone*,
                             QORListPtrQORAutoBaseBuildableObject& /*ioObjects*/) {}
};

/// Three ribbons of one kind.
class QORAutoFilletTritangentZoneCreator : public QORAutoFilletHardZoneCreator {
  QORVUXDeclareMetaClass(QORAutoFilletTritangentZoneCreator);

 public:
  using QORAutoFilletHardZoneCreator::QORAutoFilletHardZoneCreator;
  bool IsApplicable(QORAutoBaseSkeletonElement* iElement) override;

 protected:
  QORAutoFilletHardZone* NewHardZone(QORAutoBaseSkeletonElement*) override {
    return new QORAutoFilletTritangentZone(GetOracle());
  }
  QORAutoBaseHardZoneInit* NewInit(QORAutoFilletHardZone* iZone) override;
  void OnZoneCreated(QORAutoBaseSkeletonElement* iElement, QORAutoFilletHardZone* iZone,
                     QORListPtrQORAutoBaseBuildableObject& ioObjects) override;
};

/// Three ribbons, one of them of the other kind; also where what lies over a low step or a thin wall is their corner.
class QORAutoFilletMultiConvexCornerZoneCreator : public QORAutoFilletHardZoneCreator {
  QORVUXDeclareMetaClass(QORAutoFilletMultiConvexCornerZoneCreator);

 public:
  using QORAutoFilletHardZoneCreator::QORAutoFilletHardZoneCreator;
  bool IsApplicable(QORAutoBaseSkeletonElement* iElement) override;

 protected:
  QORAutoFilletHardZone* NewHardZone(QORAutoBaseSkeletonElement* iElement) override;
  void OnZoneCreated(QORAutoBaseSkeletonElement* iElement, QORAutoFilletHardZone* iZone,
                     QORListPtrQORAutoBaseBuildableObject& ioObjects) override;
};

/// A ridge and a notch that come from both sides, with frontiers between them.
class QORAutoFilletTurningBackZoneCreator : public QORAutoFilletHardZoneCreator {
  QORVUXDeclareMetaClass(QORAutoFilletTurningBackZoneCreator);

 public:
  using QORAutoFilletHardZoneCreator::QORAutoFilletHardZoneCreator;
  bool IsApplicable(QORAutoBaseSkeletonElement* iElement) override;

 protected:
  QORAutoFilletHardZone* NewHardZone(QORAutoBaseSkeletonElement* iElement) override;

 private:
  bool IsTurningBackJoint(const QORAutoBaseSkeletonJoint& iJoint) const;
};

/// Ribbons between which edges stay sharp, as on a parting.
class QORAutoFilletMitreZoneCreator : public QORAutoFilletHardZoneCreator {
  QORVUXDeclareMetaClass(QORAutoFilletMitreZoneCreator);

 public:
  using QORAutoFilletHardZoneCreator::QORAutoFilletHardZoneCreator;
  bool IsApplicable(QORAutoBaseSkeletonElement* iElement) override;

 protected:
  QORAutoFilletHardZone* NewHardZone(QORAutoBaseSkeletonElement* iElement) override;
};

/// Ribbons all of which fade out.
class QORAutoFilletPointedHardZoneCreator : public QORAutoFilletHardZoneCreator {
  QORVUXDeclareMetaClass(QORAutoFilletPointedHardZoneCreator);

 public:
  using QORAutoFilletHardZoneCreator::QORAutoFilletHardZoneCreator;
  bool IsApplicable(QORAutoBaseSkeletonElement* iElement) override;

 protected:
  QORAutoFilletHardZone* NewHardZone(QORAutoBaseSkeletonElement* iElement) override;
};

/// Ribbons that leave the joint and come back to it, one between both ends of the other.
class QORAutoFilletTwistedHardZoneCreator : public QORAutoFilletHardZoneCreator {
  QORVUXDeclareMetaClass(QORAutoFilletTwistedHardZoneCreator);

 public:
  using QORAutoFilletHardZoneCreator::QORAutoFilletHardZoneCreator;
  bool IsApplicable(QORAutoBaseSkeletonElement* iElement) override;

 protected:
  QORAutoFilletHardZone* NewHardZone(QORAutoBaseSkeletonElement* iElement) override;
};

// ------------------------------------------------------------------ ribbons

class QORAutoFilletBitangentLinearZoneCreator : public QORAutoBaseLinearZoneCreator {
  QORVUXDeclareMetaClass(QORAutoFilletBitangentLinearZoneCreator);

 public:
  using QORAutoBaseLinearZoneCreator::QORAutoBaseLinearZoneCreator;
  bool IsApplicable(QORAutoBaseSkeletonElement* iElement) override;
  void CreateZoneConstructor(QORAutoBaseLinearZone* ioZone) override { ioZone->CreateConstructor(); }
};

/// The short top of a wall between two corners, in each of which it meets two ridges of one third face.
class QORAutoFilletTrimRibbonZoneCreator : public QORAutoBaseLinearZoneCreator {
  QORVUXDeclareMetaClass(QORAutoFilletTrimRibbonZoneCreator);

 public:
  QORAutoFilletTrimRibbonZoneCreator(QORTopOracle* iOracle, QORAutoBaseBuildableObjectsInstanciator* iOwner,
                                     QORAutoConstantFilletTool* iTool)
      : QORAutoBaseLinearZoneCreator(iOracle, iOwner), _tool(iTool) {}
  bool IsApplicable(QORAutoBaseSkeletonElement* iElement) override;
  void CreateZone(QORAutoBaseSkeletonElement* iElement, QORListPtrQORAutoBaseZone& ioZones,
                  QORListPtrQORAutoBaseTrack& ioTracks, QORListPtrQORAutoBaseBuildableObject& ioObjects) override;
  void CreateZoneConstructor(QORAutoBaseLinearZone* ioZone) override;
  /// One end is enough, and the top gets a fillet of its own.
  void SetTrimMode(bool iOn) { _trims = iOn; }

 private:
  bool IsTrimmableEnd(const QORAutoBaseSkeletonBone& iBone, int iEnd, QORAutoBasePolyLineSupport*& oThird) const;
  /// Ends at which the third face is the top itself.
  void GetTrimmableEnds(const QORAutoBaseSkeletonBone& iBone, bool& oAtPlus, bool& oAtMinus) const;

  QORAutoConstantFilletTool* _tool;
  bool _trims = false;
};

// ------------------------------------------------------------------ all of them

class QORAutoFilletZoneCreatorRegistry : public QORAutoBaseMultiZoneCreator, private QORAutoBaseZoneCreatorContext {
  QORVUXDeclareMetaClass(QORAutoFilletZoneCreatorRegistry);

 public:
  QORAutoFilletZoneCreatorRegistry(QORTopOracle* iOracle, QORAutoBaseBuildableObjectsInstanciator* iInstanciator,
                                   QORAutoConstantFilletTool* iTool, QORPersistentBody* iPart);
  void SetUseBlendForLinearZones(bool iOn);  // then corners are fills, of whatever kind
  void SetFitTrimRibbon(bool iOn) { _trimRibbon->SetTrimMode(iOn); }
  void SetSupportConnexion(QORAutoBasePolyLineSupportConnexion* iLinks) { _links = iLinks; }  // of the shell
  void SetTrackOption(bool iOn);  // the part is an open skin: its ribbons reach beyond its border

 private:
  QORAutoBaseLinearZoneConstructor* CreateTritangentConstructor(QORTopOracle* iOracle, bool iNewer) override;

  QORPersistentBody* _part;
  QORAutoBasePolyLineSupportConnexion* _links = nullptr;
  QORAutoFilletBitangentLinearZoneCreator* _bitangent;
  QORAutoBaseLinearZoneCreator* _linear;
  QORAutoFilletTrimRibbonZoneCreator* _trimRibbon;
  QORAutoBaseHardZoneCreator* _fill;
};
