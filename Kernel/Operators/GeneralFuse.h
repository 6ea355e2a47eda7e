#pragma once
// Bodies that come to share their cells.
#include "Operators/SplitSets.h"
#include "Persistence/PersistentCell.h"
#include "Topology/Operator.h"

class QORPersistentCellInfra;

/// One body in which the inputs share cells: what crosses is cut, what lies on each other is there once, volumes are
/// divided by skins. What touches is one domain.
class QORExport QORTopCompatible : public QORTopMultiResult {
  QORVUXDeclareMetaClass(QORTopCompatible);

 public:
  QORTopCompatible(QORGeoFactory* iFactory, const QORTopData& iData, const QORListPtrQORBody& iBodies);
  int RunOperator() override;  // always one result

 private:
  QORListPtrQORBody _bodies;
};

/// Implementation of QORTopCompatible, for callers that set options through it.
class QORExport QORTopCompatibleVUX : public QORExtTopMultiResult {
 public:
  using QORExtTopMultiResult::QORExtTopMultiResult;

  // Accepted, without effect.
  void SetAllCellsJournalExpected(int) {}  // the journal always tells of all cells
};

QORExport QORTopCompatible* QORCreateCompatibleForVUX(QORGeoFactory* iFactory, const QORTopData& iData,
                                                      const QORListPtrQORBody& iBodies);
QORExport QORTopCompatible* QORCreateCompatibleForVUX(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody1,
                                                      QORBody* iBody2);
/// The same with a plain result.
QORExport QORTopOperator* QORCreateCompatibleForHJU(QORGeoFactory* iFactory, const QORTopData& iData,
                                                    const QORListPtrQORBody& iBodies);

/// One body of all: coincident faces once, shells joined where they touch, edges cut where a vertex lies on them.
/// Closed shells become volumes.
class QORExport QORGMMultiBodyMergerOpe : public QORTopOperator {
  QORVUXDeclareMetaClass(QORGMMultiBodyMergerOpe);

 public:
  QORGMMultiBodyMergerOpe(QORGeoFactory* iFactory, const QORTopData& iData, const QORListPtrQORBody& iBodies);
  void SetDontCreateVolumesForClosedShells(short iOn) { _shellsStay = iOn; }
  int RunOperator() override;

 private:
  QORListPtrQORBody _bodies;
  bool _shellsStay = false;
};

QORExport QORGMMultiBodyMergerOpe* QORCreateGMMultiBodyMergerOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                 const QORListPtrQORBody& iBodies);

QORExport QORGMMultiBodyMergerOpe* QORCreateGMMultiBodyMergerOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                 const QORListPtrQORPersistentBody& iBodies,
                                                                 QORPersistentCellInfra* iInfra);

/// Faces and edges cut along a wire lying on the body, or along a shell; nothing goes. Ends of a wire near a border or
/// near each other count as on it; a wire that ends inside a face cuts nothing there.
class QORExport QORHybDisconnect : public QORTopOperator {
  QORVUXDeclareMetaClass(QORHybDisconnect);

 public:
  QORHybDisconnect(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody, QORBody* iCutter);
  void SetResultCleaning(short iOn, double iWidth) { _sliver = iOn ? iWidth : 0; }  // narrower pieces are merged away
  int RunOperator() override;

  // Accepted, without effect.
  void SetQueryMode(int) {}
  void SetWireMode(int = 1) {}
  void SetImprintMode(int) {}
  void SetSelectionMode(int) {}
  void SetExtrapolationMode(int) {}

 private:
  QORBody *_body, *_cutter;
  double _sliver = 0;
};

QORExport QORHybDisconnect* QORCreateTopDisconnect(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                                   QORBody* iCutter);
inline QORHybDisconnect* QORPGMCreateTopDisconnect(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                                   QORBody* iCutter) {
  return QORCreateTopDisconnect(iFactory, iData, iBody, iCutter);
}

/// The older face of the same algorithms.
class QORExport QORTopBooleanOperator {
 public:
  QORTopBooleanOperator(QORGeoFactory* iFactory, const QORTopData& iData) : _factory(iFactory), _data(iData) {}
  /// The wire with a vertex at every point and crossing; the wire itself when the second body is empty.
  QORBody* Compatible(QORBody* iWire, QORBody* iPointsAndWires);

  // Accepted, without effect.
  void SetCleanMode(unsigned char) {}
  void SetKeepAllMode(unsigned char) {}

 private:
  QORGeoFactory* _factory;
  QORTopData _data;
};
