#pragma once
// Bodies that cut each other, the kept parts joined.
#include <memory>

#include "Operators/Split.h"

/// Two shells cut each other; the kept parts become one shell along the common wire.
class QORExport QORHybTrim : public QORHybBoolean {
  QORVUXDeclareMetaClass(QORHybTrim);
  QORDeclareRecord();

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

/// A piece of a body that was cut; only the operator that made it knows more.
class QORExport QORPieceToKeep {
 public:
  QORPieceToKeep(int iBody, int iGroup) : _body(iBody), _group(iGroup) {}

 private:
  friend class QORTrimMulti;
  int _body, _group;
};
QORDeclareListPtr(QORPieceToKeep);

/// Many bodies cut at once, by shells, wires or vertices that lie on them; without cutters by each other. Run once for
/// all pieces, then with those to keep for one body of them. A body that is given twice counts once.
class QORExport QORTrimMulti : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTrimMulti);

 public:
  QORTrimMulti(QORGeoFactory* iFactory, const QORTopData& iData, const QORListPtrQORBody& iCutters,
               const QORListPtrQORBody& iTrimmed);
  ~QORTrimMulti() override;
  /// The result holds the presumable pieces only: the largest of each body, and what lies between two cuts. Else all.
  void SetTrimMode(bool iOn) { _trims = iOn; }
  /// The same, but a body also cuts off what lies beyond it where it only ends at another one: of a floor that a wall
  /// stands on the larger side stays.
  void SetFullTrimMode(short iOn) { _trims = _trimsAtFeet = iOn; }
  void SetPiecesToKeep(const QORListPtrQORPieceToKeep& iPieces);
  int RunOperator() override;  // nothing cut: no pieces and no result
  /// Pieces of trimmed body i, from 1, each with its mark and a journal. The bodies and journals are the caller's.
  void GetPieces(int iBody, QORListPtrQORBody& ioPieces, QORListPtrQORPieceToKeep& ioMarks,
                 QORListPtrQORVUXJournal& ioJournals);

  // Accepted, without effect.
  void SetPiecesMode(short) {}

 private:
  struct Cut;
  QORBody* Deliver(const std::vector<QORPieceToKeep>& iPieces, QORVUXJournalList* ioJournal);
  std::vector<QORPieceToKeep> Presumable() const;

  QORListPtrQORBody _given;              // to be trimmed
  QORListPtrQORBody _cutters, _trimmed;  // each once
  std::unique_ptr<Cut> _cut;
  std::vector<std::unique_ptr<QORPieceToKeep>> _marks;
  std::vector<QORPieceToKeep> _kept;
  bool _trims = false, _trimsAtFeet = false;
};

QORExport QORTrimMulti* QORCreateTrimMultiShellByWires(QORGeoFactory* iFactory, const QORTopData& iData,
                                                       const QORListPtrQORBody& iCutters,
                                                       const QORListPtrQORBody& iTrimmed);
QORExport QORTrimMulti* QORCreateTrimMultiWiresByVertices(QORGeoFactory* iFactory, const QORTopData& iData,
                                                          const QORListPtrQORBody& iCutters,
                                                          const QORListPtrQORBody& iTrimmed);
