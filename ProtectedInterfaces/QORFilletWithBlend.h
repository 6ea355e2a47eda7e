#pragma once
#include "Base/CellLists.h"
#include "Persistence/PersistentOperator.h"

class QORFilletWithBlendImpl;

/// Rounds a chain of sharp edges of a shell by a blend that is tangent to the faces on both sides. It leaves them where
/// a ball of the radius would touch them at the sharpest place of the chain.
///
///   std::unique_ptr<QORFilletWithBlend> fillet(QORCreateFilletWithBlend(factory, data, shell, edges, 2.));
///   fillet->Run();
///   QORBody* rounded = fillet->GetResult();
class QORExport QORFilletWithBlend : public QORPersistentOperator {
  QORVUXDeclareMetaClass(QORFilletWithBlend);

 public:
  QORFilletWithBlend(QORGeoFactory* iFactory, const QORTopData& iData, QORFilletWithBlendImpl* iImplementation);
  QORExtVUXReplay* IsRecordable(short& oLevel, short& oVersion) override;
};

QORExport QORFilletWithBlend* QORCreateFilletWithBlend(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                                       const QORListPtrQOREdge& iEdges, double iRadius);
