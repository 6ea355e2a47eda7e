#pragma once
#include "Topology/CellTables.h"
#include "Topology/Operator.h"

class QORPersistentBody;
class QORPersistentCellInfra;

/// Fills a body in place with one domain for each connected set of cells: volumes to lumps, faces to shells, edges in
/// any order to wires, a ring to a closed one. Where more than two edges meet, every wire ends.
class QORExport QORTopCreateDomains : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopCreateDomains);

 public:
  QORTopCreateDomains(QORBody* iBody, const QORListPtrQORCell& iCells, const QORRawCollint& iOrientations,
                      QORListPtrQORDomain& ioDomains, const QORTopData& iData);
  int RunOperator() override;

 private:
  QORBody* _body;
  QORListPtrQORCell _cells;
  std::vector<int> _orientations;
  QORListPtrQORDomain& _domains;
};

/// Empty orientations are made consistent, the first cell rules. The domains are appended to the list by the run.
QORExport QORTopCreateDomains* QORCreateTopCreateDomains(QORBody* iBody, const QORListPtrQORCell& iCells,
                                                         const QORRawCollint& iOrientations,
                                                         QORListPtrQORDomain& ioDomains,
                                                         const QORTopData& iData = QORTopData());
inline QORTopCreateDomains* QORPGMCreateTopCreateDomains(QORBody* iBody, const QORListPtrQORCell& iCells,
                                                         const QORRawCollint& iOrientations,
                                                         QORListPtrQORDomain& ioDomains,
                                                         const QORTopData& iData = QORTopData()) {
  return QORCreateTopCreateDomains(iBody, iCells, iOrientations, ioDomains, iData);
}

/// A new body of some cells of one or several bodies, the very same ones.
class QORExport QORExtractCellsOpe : public QORTopOperator {
  QORVUXDeclareMetaClass(QORExtractCellsOpe);

 public:
  QORExtractCellsOpe(QORGeoFactory* iFactory, const QORTopData& iData) : QORTopOperator(iFactory, iData) {}
  void Append(QORBody* iBody, const QORListPtrQORCell& iCells);
  void Append(QORPersistentBody* iBody, const QORCellHashTable& iCells);
  void SetComplementaryMode(short iOn) { _complement = iOn; }  // all others of that dimension instead
  void GetInvertedCells(QORListPtrQORCell& ioCells) const { ioCells.Append(_inverted); }  // turned to fit the others
  int RunOperator() override;

 private:
  QORListPtrQORBody _bodies;
  QORListPtrQORCell _cells, _inverted;
  bool _complement = false;
};

QORExport QORExtractCellsOpe* QORCreateExtractCellsOpe(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                                       const QORListPtrQORCell& iCells);
inline QORExtractCellsOpe* QORPGMCreateExtractCellsOpe(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                                       const QORListPtrQORCell& iCells) {
  return QORCreateExtractCellsOpe(iFactory, iData, iBody, iCells);
}

/// For bodies with names: to be run by the infrastructure.
QORExport QORExtractCellsOpe* QORCreateExtractCellsOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                       QORPersistentCellInfra* iInfra);

/// The body without these faces, the gap left open. All faces removed: an empty body.
QORExport QORTopOperator* QORCreateRemoveFacesInShell(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                                      const QORListPtrQORCell& iFaces);

/// The free edges of a body, or of one of its shells, as wires with the shell on their left; of a wire its two end
/// vertices. No result when it is closed. With a cell only the loop that holds it.
QORExport QORTopOperator* QORCreateTopBoundary(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                               QORDomain* iDomain = 0, QORCell* iCell = 0, short = 0);

/// Puts the faces of a body in the order of those that they were made from.
class QORExport QORFaceOrder {
 public:
  explicit QORFaceOrder(QORSoftwareConfiguration* = 0) {}
  void SetInputBody(QORBody* iBody) { _input = iBody; }
  void SetJournal(QORVUXJournalList* iJournal) { _journal = iJournal; }
  void SetOutputBody(QORBody* iBody) { _output = iBody; }
  int Run();
  QORBody* GetResult() const { return _result; }  // the output body itself when its order is right

  // Accepted, without effect.
  void SetMode(bool) {}

 private:
  QORBody *_input = nullptr, *_output = nullptr, *_result = nullptr;
  QORVUXJournalList* _journal = nullptr;
};

class QORExport QORSurfacicTopoUtilities {
 public:
  /// Adds the shell to the target with all its faces turned.
  static QORShell* InvertShellBody(QORShell* iShell, QORBody* ioTarget, const QORTopData& iData);
};
