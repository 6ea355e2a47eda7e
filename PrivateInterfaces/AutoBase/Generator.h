#pragma once
// From the polylines of all shells to zones and tracks that can be built. Fillet and draft derive from it: the base has
// the steps that they share.
#include "AutoBase/Objects.h"

class QORExport QORAutoBuildableObjectsGenerator : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBuildableObjectsGenerator);

 public:
  explicit QORAutoBuildableObjectsGenerator(QORTopOracle* iOracle) : QOROracleObject(iOracle) {}
  ~QORAutoBuildableObjectsGenerator() override;

  /// The tool that makes the extract couples.
  virtual QORAutoTool* GetCoupleBuilderContext() = 0;
  /// One segmentation for each polyline, or its pieces.
  virtual void CreateSegmentations(QORAutoBaseAtomicOperation* iOperation,
                                   QORListPtrQORAutoBasePolyLineSegmentation& oSegmentations, bool iCollectPieces);
  /// Appends what is to be built on one shell.
  virtual void GenerateForAtomicOperation(QORAutoBaseAtomicOperation* iOperation, QORListPtrQORAutoBaseZone& ioZones,
                                          QORListPtrQORAutoBaseBuildableObject& ioObjects, QORAutoBaseProgressBar* iBar,
                                          int iStep) = 0;
  void SetAtomicOperations(const QORAutoBaseOperation* iOperation);
  void SetAtomicOperationList(const QORListPtrQORAutoBaseAtomicOperation& iOperations) { _operations = iOperations; }
  void SetHasFreeEdges(bool iOn) { _hasFreeEdges = iOn; }
  /// Zones and all other objects are the caller's; one group of objects for each shell.
  void GenerateBuildableObjects(QORListPtrQORAutoBaseZone& oZones, QORListPtrQORAutoBaseBuildableObject& oObjects,
                                QORRawCollint& oGroupSizes);

 protected:
  const QORListPtrQORAutoBaseAtomicOperation& GetAtomicOperations() const { return _operations; }
  bool HasFreeEdges() const { return _hasFreeEdges; }
  QORListPtrQORAutoBasePolyLineSegmentation& GetSegmentations() { return _segmentations; }  // deleted with it

  // Steps.
  void CreatePolyLineExtractCouples(QORAutoBaseAtomicOperation* iOperation,
                                    const QORListPtrQORAutoBasePolyLineSegmentation& iSegmentations,
                                    const QORListPtrQORAutoBasePolyPointCouple& iCouples,
                                    QORListPtrQORAutoBasePolyLineExtractCouple& oExtractCouples);
  /// The containers of extracts of their polylines, for the skeleton.
  static void CollectSegmentationExtracts(const QORListPtrQORAutoBasePolyLineSegmentation& iSegmentations,
                                          QORListPtrQORAutoBasePolyLineExtractContainer& oContainers);

 private:
  QORListPtrQORAutoBaseAtomicOperation _operations;
  bool _hasFreeEdges = false;
  QORListPtrQORAutoBasePolyLineSegmentation _segmentations;
};

class QORExport QORAutoBaseBuildableObjectsInstanciator : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseBuildableObjectsInstanciator);

 public:
  explicit QORAutoBaseBuildableObjectsInstanciator(QORTopOracle* iOracle) : QOROracleObject(iOracle) {}
  virtual QORAutoBaseHardZoneInit* CreateHardZoneInit(QORAutoBaseHardZone* iZone);
};
