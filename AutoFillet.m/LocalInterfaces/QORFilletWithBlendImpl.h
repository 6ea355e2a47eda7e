#pragma once
#include "Base/CellLists.h"
#include "Persistence/PersistentOperator.h"

class QORRecordFields;

/// Lays a parallel to the chain on each side, joins both by a blend, cuts the shell along both and puts the parts
/// together.
class QORFilletWithBlendImpl : public QORPersistentExtTopOperator {
  QORVUXDeclarePool(QORFilletWithBlendImpl);

 public:
  QORFilletWithBlendImpl(QORGeoFactory* iFactory, QORBody* iBody, QORSoftwareConfiguration* iConfiguration,
                         const QORListPtrQOREdge& iEdges, double iRadius)
      : QORPersistentExtTopOperator(iFactory, iBody, iConfiguration), _edges(iEdges), _radius(iRadius) {}

  int RunPersistentOperator() override;

  void Describe(QORRecordFields& ioFields);
  void RequireDefinitionOfInputAndOutputObjects() override;
  void Dump(QORVUXOutput& ioOut) override;

 private:
  QORListPtrQOREdge _edges;
  double _radius;
};
