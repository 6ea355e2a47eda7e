#pragma once
// How the couples of one shell hang together: a bone is a couple, a joint the ring of bone ends and free stretches
// where bones meet. From bones come linear zones, from joints hard ones.
#include "AutoBase/Objects.h"

class QORExport QORAutoBaseSkeletonElement : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseSkeletonElement);

 public:
  explicit QORAutoBaseSkeletonElement(QORTopOracle* iOracle) : QOROracleObject(iOracle) {}
  virtual QORAutoBaseSkeletonBone* GetAsBone() { return nullptr; }
  virtual QORAutoBaseSkeletonJoint* GetAsJoint() { return nullptr; }
  virtual QORAutoBaseZone* GetAssociatedObject() const = 0;  // the zone made for it, or null
  bool IsHandled() const { return _handled; }                // a zone creator has used it
  void SetHandled(bool iOn) { _handled = iOn; }

 private:
  bool _handled = false;
};

class QORExport QORAutoBaseSkeletonBone : public QORAutoBaseSkeletonElement {
  QORVUXDeclareMetaClass(QORAutoBaseSkeletonBone);

 public:
  QORAutoBaseSkeletonBone(QORTopOracle* iOracle, QORAutoBasePolyLineExtractCouple* iCouple);
  QORAutoBaseSkeletonBone* GetAsBone() override { return this; }
  QORAutoBaseZone* GetAssociatedObject() const override { return _zone; }
  void SetAssociatedObject(QORAutoBaseZone* iZone) { _zone = iZone; }
  QORAutoBasePolyLineExtractCouple* GetCouple() const { return QORVUXCheck(_couple); }
  QORAutoBaseSkeletonCartilage* GetCartilage(int iSide) const { return _cartilages[iSide < 0]; }  // null: a free end
  void SetCartilage(int iSide, QORAutoBaseSkeletonCartilage* iCartilage) { _cartilages[iSide < 0] = iCartilage; }
  QORAutoBaseSkeletonCartilage* GetOtherCartilage(const QORAutoBaseSkeletonCartilage* iCartilage) const;

 private:
  QORAutoBasePolyLineExtractCouple* _couple;
  QORAutoBaseSkeletonCartilage* _cartilages[2] = {};
  QORAutoBaseZone* _zone = nullptr;
};

/// A piece of the ring round a joint: the end of a bone, a gap between couples, or, with neither, the opening of a
/// joint that is not closed.
class QORExport QORAutoBaseSkeletonCartilage : public QORAutoBaseSkeletonElement {
  QORVUXDeclareMetaClass(QORAutoBaseSkeletonCartilage);

 public:
  QORAutoBaseSkeletonCartilage(QORTopOracle* iOracle, QORAutoBaseSkeletonBone* iBone, int iSide)
      : QORAutoBaseSkeletonElement(iOracle), _bone(iBone), _side(iSide) {}
  QORAutoBaseSkeletonCartilage(QORTopOracle* iOracle, QORAutoBasePolyLineExtract* iGap)
      : QORAutoBaseSkeletonElement(iOracle), _extract(iGap) {}
  QORAutoBaseZone* GetAssociatedObject() const override { return nullptr; }
  QORAutoBaseSkeletonJoint* GetJoint() const { return _joint; }
  void SetJoint(QORAutoBaseSkeletonJoint* iJoint) { _joint = iJoint; }
  QORAutoBaseSkeletonBone* GetBone() const { return _bone; }
  int GetSide() const { return _side; }  // which end of the bone; 0 without a bone
  QORAutoBasePolyLineExtract* GetExtract() const { return _extract; }
  QORAutoBaseTrack* GetTrack() const { return _track; }  // made for it by a zone creator
  void SetTrack(QORAutoBaseTrack* iTrack) { _track = iTrack; }

 private:
  QORAutoBaseSkeletonJoint* _joint = nullptr;
  QORAutoBaseSkeletonBone* _bone = nullptr;
  int _side = 0;
  QORAutoBasePolyLineExtract* _extract = nullptr;
  QORAutoBaseTrack* _track = nullptr;
};

class QORExport QORAutoBaseSkeletonJoint : public QORAutoBaseSkeletonElement {
  QORVUXDeclareMetaClass(QORAutoBaseSkeletonJoint);

 public:
  QORAutoBaseSkeletonJoint(QORTopOracle* iOracle, const QORListPtrQORAutoBaseSkeletonCartilage& iRing);  // taken over
  ~QORAutoBaseSkeletonJoint() override;
  QORAutoBaseSkeletonJoint* GetAsJoint() override { return this; }
  QORAutoBaseZone* GetAssociatedObject() const override { return _zone; }
  void SetAssociatedObject(QORAutoBaseZone* iZone) { _zone = iZone; }
  const QORListPtrQORAutoBaseSkeletonCartilage& GetCartilages() const { return _ring; }
  QORAutoBaseSkeletonCartilage* GetNeighbourCartilage(const QORAutoBaseSkeletonCartilage* iCartilage,
                                                      int iDirection) const;  // round the ring

 private:
  QORListPtrQORAutoBaseSkeletonCartilage _ring;
  QORAutoBaseZone* _zone = nullptr;
};

/// Owns its bones and joints.
class QORExport QORAutoBaseSkeleton : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseSkeleton);

 public:
  explicit QORAutoBaseSkeleton(QORTopOracle* iOracle) : QOROracleObject(iOracle) {}
  ~QORAutoBaseSkeleton() override;
  void GetElements(QORListPtrQORAutoBaseSkeletonElement& oElements) const;  // bones, then joints
  const QORListPtrQORAutoBaseSkeletonBone& GetBones() const { return _bones; }
  const QORListPtrQORAutoBaseSkeletonJoint& GetJoints() const { return _joints; }

 private:
  friend class QORAutoBaseSkeletonCreator;
  QORListPtrQORAutoBaseSkeletonBone _bones;
  QORListPtrQORAutoBaseSkeletonJoint _joints;
};

class QORExport QORAutoBaseSkeletonCreator : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseSkeletonCreator);

 public:
  explicit QORAutoBaseSkeletonCreator(QORTopOracle* iOracle) : QOROracleObject(iOracle) {}
  void CreateSkeleton(const QORListPtrQORAutoBasePolyLineExtractContainer& iContainers,
                      const QORListPtrQORAutoBasePolyLineExtractCouple& iCouples, QORAutoBaseSkeleton& ioSkeleton);
  /// Each bone starts one joint at most. Once more, where bones may end in joints of their own.
  void CreateJoints(const QORListPtrQORAutoBasePolyLineExtractCouple& iCouples, QORAutoBaseSkeleton& ioSkeleton);

 private:
  void CreateJoint(QORAutoBasePolyLineExtractCouple* iStart, QORAutoBaseSkeleton& ioSkeleton);
};
