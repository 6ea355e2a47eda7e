#pragma once
// A skin made larger beyond some of its borders, smooth in curvature.
#include "AutoBase/Objects.h"

class QORExport QORAutoBaseG2SkinExtrapol : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseG2SkinExtrapol);

 public:
  QORAutoBaseG2SkinExtrapol(QORTopOracle* iOracle, QORPersistentBody* iSkin, const QORListPtrQORPersistentEdge& iEdges,
                            double iDistance)
      : QOROracleObject(iOracle), _skin(iSkin), _edges(iEdges), _distance(iDistance) {}
  long Run();                                               // S_OK, or E_FAIL without a result
  QORPersistentSkin* GetResult() const { return _result; }  // the caller's; it has the names of the skin

 private:
  QORPersistentBody* _skin;
  QORPersistentSkin* _result = nullptr;
  QORListPtrQORPersistentEdge _edges;
  double _distance;
};
