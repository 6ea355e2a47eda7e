#pragma once
// Bodies that cut each other, the kept parts joined.
#include "Operators/Split.h"

/// Two shells cut each other; the kept parts become one shell along the common wire.
class QORExport QORHybTrim : public QORHybBoolean {
  QORVUXDeclareMetaClass(QORHybTrim);

 public:
  QORHybTrim(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iShell1, QORBody* iShell2, int iSelection,
             int iExtrapolation);
  int RunOperator() override;
};

/// Mode 4 keeps of each what lies behind the normals of the other, as the walls of a concave corner do.
QORExport QORHybTrim* QORCreateTopTrimShell(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iShell1,
                                            QORBody* iShell2, int iSelection, int iExtrapolation = 0);
QORExport QORHybTrim* QORCreateTopTrimShellWithKeepRemove(QORGeoFactory* iFactory, const QORTopData& iData,
                                                          QORBody* iShell1, QORBody* iShell2, int iExtrapolation = 0);
