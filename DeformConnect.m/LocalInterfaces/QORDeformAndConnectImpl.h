#pragma once
#include <vector>

#include "Base/CellLists.h"
#include "Maths/PointVector.h"
#include "Persistence/PersistentOperator.h"

class QORRecordFields;
class QORSpaceDeformationMapDefine;

/// Takes the faces out of the body, deforms them with the edges that they share with the rest held fast, and puts both
/// together again.
class QORDeformAndConnectImpl : public QORPersistentExtTopOperator {
  QORVUXDeclarePool(QORDeformAndConnectImpl);

 public:
  QORDeformAndConnectImpl(QORGeoFactory* iFactory, QORBody* iBody, QORSoftwareConfiguration* iConfiguration,
                          const QORListPtrQORFace& iFaces, QORBody* iSource, QORBody* iTarget)
      : QORPersistentExtTopOperator(iFactory, iBody, iConfiguration),
        _faces(iFaces),
        _source(iSource),
        _target(iTarget) {}

  int RunPersistentOperator() override;
  void RequireDefinitionOfInputAndOutputObjects() override;
  void Describe(QORRecordFields& ioFields);
  void Dump(QORVUXOutput& ioOut) override;

  QORListPtrQORBody appended;
  std::vector<QORMathPoint> points, deformedPoints;

 private:
  QORListPtrQORFace _faces;
  QORBody *_source, *_target;

  std::unique_ptr<QORSpaceDeformationMapDefine> CreateDeformationDefinition(QORBody* iPart,
                                                                            const QORListPtrQORCell& iRim);
  QORPersistentBody* RunDeformation(QORPersistentBody* iPart, QORSpaceDeformationMapDefine& iMap);
  QORPersistentBody* ConnectDeformedBody(QORPersistentBody* iDeformed, const QORListPtrQORCell& iRest,
                                         const QORListPtrQORCell& iRim);
};
