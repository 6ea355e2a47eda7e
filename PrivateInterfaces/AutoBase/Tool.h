#pragma once
// What makes an automatic operator a fillet or a draft: the objects of its own kind that the operation asks for.
#include "AutoBase/Objects.h"

class QORAutoConstantFilletTool;
class QORAutoOpConstructionContext;

/// What it creates is the caller's.
class QORExport QORAutoTool : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoTool);

 public:
  explicit QORAutoTool(QORTopOracle* iOracle) : QOROracleObject(iOracle) {}

  virtual QORAutoWorkBodyCreator* CreateWorkBodyCreator() = 0;
  /// Finds the frontiers of one shell; null when it has none.
  virtual QORAutoBaseFrontiersExtractor* PrepareAtomicOperation(QORAutoBaseAtomicOperation* iOperation) = 0;
  virtual QORAutoBuildableObjectsGenerator* CreateGenerator() = 0;
  /// For stretches of polylines whose points are coupled like this one.
  virtual QORAutoBasePolyLineExtractCouple* CreatePolyLineExtractCouple(QORAutoBasePolyPointCouple* iModel) = 0;
  virtual void ConfigureDressmaker(QORAutoBaseDressmaker* ioDressmaker) = 0;
  virtual QORAutoOpConstructionContext* CreateConstructionContext(QORAutoBaseThreadContext* iContext);
  virtual QORAutoConstantFilletTool* GetAsAutoConstantFilletTool() { return nullptr; }

  void SetFaces(const QORListPtrQORPersistentFace& iFaces) { _faces = iFaces; }  // that must stay as they are
  const QORListPtrQORPersistentFace& GetFaces() const { return _faces; }

 private:
  QORListPtrQORPersistentFace _faces;
};

/// Prepares the body that a run works on and makes an atomic operation for each of its shells.
class QORExport QORAutoWorkBodyCreator : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoWorkBodyCreator);

 public:
  explicit QORAutoWorkBodyCreator(QORTopOracle* iOracle) : QOROracleObject(iOracle) {}

  /// Appends the atomic operations, with their skins and supports. They are the caller's.
  virtual void Run(QORListPtrQORAutoBaseAtomicOperation& ioOperations) = 0;
  virtual QORPersistentBody* GetAuxiliaryObject() { return nullptr; }

  QORPersistentBody* GetWorkBody() const { return QORVUXCheck(_workBody); }  // at first the input
  void SetWorkBody(QORPersistentBody* iBody) { _workBody = iBody; }

 private:
  QORPersistentBody* _workBody = nullptr;
};
