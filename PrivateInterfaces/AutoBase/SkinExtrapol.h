#pragma once
#include "AutoBase/Objects.h"

/// A skin led on past some of its borders, as curved as it is there.
class QORExport QORAutoBaseG2SkinExtrapol : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseG2SkinExtrapol);

 public:
  QORAutoBaseG2SkinExtrapol(QORTopOracle* iOracle, QORPersistentBody* iSkin, const QORListPtrQORPersistentEdge& iEdges,
                            double iDistance)
      : QOROracleObject(iOracle), _skin(iSkin), _edges(iEdges), _distance(iDistance) {}
  long Run();                                               // S_OK, or E_FAIL: no single skin came of it
  QORPersistentSkin* GetResult() const { return _result; }  // the caller's; its borders and faces have kept their names

 private:
  QORPersistentBody* _skin;
  QORPersistentSkin* _result = nullptr;
  QORListPtrQORPersistentEdge _edges;
  double _distance;
};
