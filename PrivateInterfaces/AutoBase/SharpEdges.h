#pragma once
// Rounds off edges that a zone has left sharp; those that stay sharp become a warning.
#include "AutoBase/Objects.h"

class QORExport QORAutoBaseSharpEdgeTreatment : public QOROracleObject {
  QORVUXDeclareMetaClass(QORAutoBaseSharpEdgeTreatment);

 public:
  /// The faces come in pairs that meet along one sharp edge.
  QORAutoBaseSharpEdgeTreatment(QORTopOracle* iOracle, QORPersistentCellsJournal* ioJournal, QORPersistentBody* iBody,
                                const QORListPtrQORPersistentFace& iPairs)
      : QOROracleObject(iOracle), _body(iBody), _pairs(iPairs), _journal(ioJournal) {}
  void Run();
  QORPersistentBody* GetResultBody() const { return _result; }  // the caller's; null when nothing was treated

 private:
  QORPersistentBody* TreatFacePair(QORPersistentBody* iBody, QORPersistentFace* iFirst, QORPersistentFace* iSecond);
  bool CreateRibbonWires(QORBody* iBody, QOREdge* iEdge, QORFace* iFirst, QORFace* iSecond, QORBody* oWires[2]) const;
  QORBody* CreateProjectedCurve(const QORMathPoint iPoints[3], QORBody* iBody, double iMostDistance) const;
  QORBody* SewSkin(QORBody* iSkin, QORBody* iBody, QORFace* iFirst, QORFace* iSecond,
                   QORVUXJournalList* ioJournal) const;

  QORPersistentBody *_body, *_result = nullptr;
  QORListPtrQORPersistentFace _pairs;
  QORPersistentCellsJournal* _journal;
};
