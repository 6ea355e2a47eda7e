#pragma once
#include "Base/CellLists.h"
#include "Persistence/PersistentOperator.h"
#include "Topology/RecordFields.h"

class QORFilletWithBlendImpl;

/// Rounds a chain of sharp edges of a shell by a blend that is tangent to the faces on both sides. It leaves them where
/// a ball of the radius would touch them at the sharpest place of the chain. Of a solid it rounds the skin: the result
/// is a shell, which a warning tells.
///
///   std::unique_ptr<QORFilletWithBlend> fillet(QORCreateFilletWithBlend(factory, data, shell, edges, 2.));
///   fillet->Run();
///   QORBody* rounded = fillet->GetResult();
class QORExport QORFilletWithBlend : public QORPersistentOperator {
  QORVUXDeclareMetaClass(QORFilletWithBlend);
  QORDeclareRecord();

 public:
  QORFilletWithBlend(QORGeoFactory* iFactory, const QORTopData& iData, QORFilletWithBlendImpl* iImplementation);

 private:
  QORFilletWithBlendImpl* _implementation;
};

QORExport QORFilletWithBlend* QORCreateFilletWithBlend(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                                       const QORListPtrQOREdge& iEdges, double iRadius);
