#pragma once
// Parts of bodies on one side of a cutter.
#include "Topology/RecordFields.h"

/// What stays of body 1 (by the side of body 2) and of body 2 (by the side of body 1). The positive side is the one to
/// which the normals of a shell point, the left of a wire on a shell, what follows a point on a wire.
enum QORHybSelectionMode {
  QORHybKeepAll = 0,
  QORHybKeepPlusPlus = 1,
  QORHybKeepMinusPlus = 2,
  QORHybKeepPlusMinus = 3,
  QORHybKeepMinusMinus = 4
};
enum QORHybExtrapolationMode {
  QORHybNoExtrapolation = 0,
  QORHybTangentExtrapolation = 1  // a cutter that stops short is prolonged until it leaves the body
};

/// Root of splits and trims.
class QORExport QORHybBoolean : public QORTopOperator {
  QORVUXDeclareMetaClass(QORHybBoolean);

 public:
  QORHybBoolean(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody, QORBody* iCutter, int iSelection,
                int iExtrapolation);
  /// Pieces that hold a cell to remove go; with cells to keep given only pieces that hold one stay, also those that
  /// hold both kinds. Cells of any dimension; a cell that was cut stands for each of its pieces, one on the cut for
  /// none.
  void SetSelectedCells(const QORListPtrQORCell& iToRemove, const QORListPtrQORCell& iToKeep);
  void DesactiveFatEdgeTreatment() { _exact = true; }  // nearly coincident cut and old edges are not merged

 protected:
  void DescribeShared(QORRecordFields& ioFields);
  int Side(int iBody) const;  // ±1, 0 = all; body 1 or 2
  double GapTolerance() const;

  QORBody *_body, *_cutter;
  int _selection, _extrapolation;
  QORListPtrQORCell _toRemove, _toKeep;
  double _tolerance = 0;
  bool _exact = false;
};

/// Keeps a part of a shell or wire, maybe of several domains.
class QORExport QORHybSplit : public QORHybBoolean {
  QORVUXDeclareMetaClass(QORHybSplit);
  QORDeclareRecord();

 public:
  QORHybSplit(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody, QORBody* iCutter, int iSelection,
              int iExtrapolation, double iTolerance = 0);
  void SetLyingOnLinksKept(short iOn) { _links = iOn; }  // kept cells keep their links to the cells that carry them
  int RunOperator() override;

 private:
  bool _links = false;
};

/// Cutter: a shell, or a wire lying on the body within the tolerance. One that meets the body without cutting through
/// is an error that names the place; one that misses it gives no result.
QORExport QORHybSplit* QORCreateTopSplitShell(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iShell,
                                              QORBody* iCutter, int iSelection, int iExtrapolation = 0,
                                              double iTolerance = 0);
inline QORHybSplit* QORPGMCreateTopSplitShell(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iShell,
                                              QORBody* iCutter, int iSelection, int iExtrapolation = 0,
                                              double iTolerance = 0) {
  return QORCreateTopSplitShell(iFactory, iData, iShell, iCutter, iSelection, iExtrapolation, iTolerance);
}
QORExport QORHybSplit* QORCreateTopSplitShellWithKeepRemove(QORGeoFactory* iFactory, const QORTopData& iData,
                                                            QORBody* iShell, QORBody* iCutter, int iExtrapolation = 0);
/// Cutter: vertices on the wire, a wire or a shell. Pieces 1, 3 … of the wire lie on the negative side of points,
/// pieces 2, 4 … on the positive one; a point at an end of the wire counts as a cut.
QORExport QORHybSplit* QORCreateTopSplitWire(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iWire,
                                             QORBody* iCutter, int iSelection);
QORExport QORHybSplit* QORCreateTopSplitWireWithKeepRemove(QORGeoFactory* iFactory, const QORTopData& iData,
                                                           QORBody* iWire, QORBody* iCutter);
/// The part of a shell on one side (±1) of a wire; the laid wire, when given, is the same one lying on the shell.
QORExport QORHybSplit* QORCreateTopSplit(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody, int iSide,
                                         QORBody* iWire, QORBody* iLaidWire = 0);

/// Shells cut by a wire into all their pieces.
class QORExport QORSplitShellByWires : public QORTopOperator {
  QORVUXDeclareMetaClass(QORSplitShellByWires);

 public:
  QORSplitShellByWires(QORGeoFactory* iFactory, const QORTopData& iData, const QORListPtrQORBody& iShells,
                       QORBody* iWire, bool iProlong);
  ~QORSplitShellByWires() override;
  void SetJournal(QORVUXJournalList* iJournal) { _journal = iJournal; }
  int RunOperator() override;
  void GetPieces(QORListPtrQORBody& ioPieces) const { ioPieces.Append(_pieces); }  // one body each
  void GetJournalOfPiece(int iPiece, QORVUXJournalList* ioJournal) const;          // from 1
  void GetFacesWithDoubleEdges(QORListPtrQORFace& ioFaces) const {
    ioFaces.Append(_slit);
  }  // the same face on both sides

  // Accepted, without effect.
  void SetInnerWireMode(short) {}  // wires that do not cut through are imprinted in any case

 private:
  QORListPtrQORBody _shells, _pieces;
  QORBody* _wire;
  bool _prolong;
  QORVUXJournalList* _journal = nullptr;
  std::vector<QORVUXJournalList*> _journals;
  QORListPtrQORFace _slit;
};

QORExport QORSplitShellByWires* QORCreateSplitShellByWires(QORGeoFactory* iFactory, const QORTopData& iData,
                                                           const QORListPtrQORBody& iShells, QORBody* iWire);

/// With wires that are first led on over the shell to its border.
QORExport QORSplitShellByWires* QORCreateSplitShellByWiresBasicExtrapol(QORGeoFactory* iFactory,
                                                                        const QORTopData& iData,
                                                                        const QORListPtrQORBody& iShells,
                                                                        QORBody* iWire);

/// A solid cut by a skin.
class QORExport QORSplitBySkin : public QORTopOperator {
  QORVUXDeclareMetaClass(QORSplitBySkin);

 public:
  QORSplitBySkin(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid, QORBody* iSkin);
  void SetKeepAllMode(int iOn) { _all = iOn; }
  void SetKeepBehind(bool iBehind) { _behind = iBehind; }  // the part behind the normals of the skin
  int RunOperator() override;

 private:
  QORBody *_solid, *_skin;
  bool _all = false, _behind = true;
};

QORExport QORSplitBySkin* QORCreateSplitBySkin(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid,
                                               QORBody* iSkin);

/// The part of a shell or wire inside a solid, its skin included.
class QORExport QORTopRelimitByVolume : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopRelimitByVolume);

 public:
  QORTopRelimitByVolume(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody, QORBody* iSolid);
  void SetSideToKeep(int iSide) { _side = iSide; }  // 1 or 5 inside, 6 outside
  int RunOperator() override;

 private:
  QORBody *_body, *_solid;
  int _side = 1;
};

QORExport QORTopRelimitByVolume* QORCreateRelimitByVolume(QORGeoFactory* iFactory, const QORTopData& iData,
                                                          QORBody* iBody, QORBody* iSolid);

/// The closed wire, made to start and end at a vertex on it. 0 done.
QORExport int QORTopInsertClosureVertex(QORGeoFactory* iFactory, QORBody* iWire, QORBody* iVertex, QORBody*& oResult,
                                        const QORTopData& iData);
