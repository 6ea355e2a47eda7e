#pragma once
#include "Persistence/PersistentOperator.h"
#include "QORMultipleSkinOffsetMessages.h"
#include "Topology/RecordFields.h"

class QORMultipleSkinOffsetImpl;

/// Many skins that together make one shell, each offset by a value of its own or by values along its borders, and the
/// results joined again. Where they meet in an edge both offsets go to its mitre; where different values meet on a
/// smooth skin there is a step.
///
///   std::unique_ptr<QORMultipleSkinOffsetOpe> offset(QORCreateMultipleSkinOffsetOpe(factory, data));
///   offset->AppendArea(left, 2, nullptr);
///   offset->AppendArea(right, 5, nullptr);
///   offset->Run();
///
/// Values go along the normals of the base surface, which is that of the first skin unless another one is given.
/// Appending answers E_FAIL for what cannot be used: a null, a value that is no number, faces that are not of the skin,
/// or a skin that was never told. A skin told twice raises. Messages: QORMultipleSkinOffsetMessages.h.
class QORExport QORMultipleSkinOffsetOpe : public QORPersistentOperator {
  QORVUXDeclareMetaClass(QORMultipleSkinOffsetOpe);
  QORDeclareRecord();

 public:
  QORMultipleSkinOffsetOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                           QORMultipleSkinOffsetImpl* iImplementation);

  /// Its offset ends at the trim wire, if there is one. Of the variable faces only the borders have values, see below.
  long AppendArea(QORBody* iSkin, double iOffset, QORBody* iTrimWire, const QORListPtrQORFace* iVariableFaces);
  long AppendArea(QORBody* iSkin, double iOffset, const QORListPtrQORFace* iVariableFaces);
  /// A skin whose offset is known; with itself it stays where it is.
  long AppendApproxSkin(QORBody* iSkin, QORBody* iOffset, QORVUXJournalList* iJournal);
  /// Instead of the trim wire. The offset grows to it over these edges of the skin; over all when there are none.
  long AppendTrimmingBorder(QORBody* iSkin, QORBody* iBorder, const QORListPtrQOREdge& iEdges);
  long AppendDisconnectWire(QORBody* iSkin, QORBody* iWire);  // parts faces whose value varies
  // Cells of a variable skin where the offset has this value.
  long AppendVariableAreaBoundary(QORBody* iSkin, const QORCellHashTable& iCells, double iValue,
                                  const QORMathPoint* iSide = 0);
  long AppendVariableAreaBoundary(QORBody* iSkin, const QORListPtrQORCell& iCells, double iValue,
                                  const QORMathPoint* iSide = 0);
  long AppendVariableAreaBoundary(QORBody* iSkin, QORCell* iCell, double iValue, const QORMathPoint* iSide = 0);
  long AppendBorderRelimitation(QORBody*, QORBody*, const QORListPtrQOREdge&) { return E_FAIL; }  // not offered

  void SetBaseSurfaceBody(QORBody* iBase);
  void SetTolerance(double iTolerance);  // to which offsets are joined; raises above 50 times the resolution
  void SetDeformationMode(short iMode);  // 0 (preset): values run straight from border to border; else smoothly
  void SetSingleShellRequired(unsigned char iOn);
  void SetAllowPartialResult(unsigned char iOn);  // skins that fail are left out, with a warning
  void SetApproxSkinMode(unsigned char iOn);      // offsets that were given are taken; preset: not, with a warning
  void SetLayerName(const QORUnicodeString& iName);

  /// Of the skins that were left out: a body, once, the caller's. Null when none was.
  QORBody* GetTrimWiresFromFailedAreas();

  void Dump(QORVUXOutput& ioOut) override;
  void WriteOutput(QORVUXStream& ioStream) override;
  unsigned char ValidateOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) override;

 private:
  QORMultipleSkinOffsetImpl* _implementation;
};

QORExport QORMultipleSkinOffsetOpe* QORCreateMultipleSkinOffsetOpe(QORGeoFactory* iFactory, const QORTopData& iData);

struct QORExport QORkyvMSOBorderAnalysis {
  static double AnalyseGap(QORBody*, QORBody*, int) { return 0; }  // it was never measured; kept for those who ask
};
QORExport QORMultipleSkinOffsetOpe* QORCreateMultipleSkinOffsetOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                   QORPersistentCellInfra& iInfra);
