#include "QORMultipleSkinOffsetOpe.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Base/Configuration.h"
#include "Geometry/Factory.h"
#include "QORMultipleSkinOffsetImpl.h"

QORVUXImplementMetaClass(QORMultipleSkinOffsetOpe, QORPersistentOperator);

QORMultipleSkinOffsetOpe::QORMultipleSkinOffsetOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                   QORMultipleSkinOffsetImpl* iImplementation)
    : QORPersistentOperator(iFactory, iData, iImplementation), _implementation(iImplementation) {}

// ------------------------------------------------------------------ skins

// Who shows how offsets grow runs them by tenths, without borders.
static int GetDemoLevel() { return std::max(0, GetKYVOnlyForTestLevel("TVDDemo")); }
static double ScaleForDemo(double iValue) { return GetDemoLevel() ? 0.1 * GetDemoLevel() * iValue : iValue; }

long QORMultipleSkinOffsetOpe::AppendArea(QORBody* iSkin, double iOffset, QORBody* iTrimWire,
                                          const QORListPtrQORFace* iVariableFaces) {
  QORBody* const trimWire = GetDemoLevel() ? nullptr : iTrimWire;
  const auto* const area = _implementation->AddArea(iSkin, ScaleForDemo(iOffset), trimWire, iVariableFaces);
  if (area && iVariableFaces) _implementation->TellSharpVertices(*area);
  return area ? S_OK : E_FAIL;
}
long QORMultipleSkinOffsetOpe::AppendArea(QORBody* iSkin, double iOffset, const QORListPtrQORFace* iVariableFaces) {
  return AppendArea(iSkin, iOffset, nullptr, iVariableFaces);
}
long QORMultipleSkinOffsetOpe::AppendApproxSkin(QORBody* iSkin, QORBody* iOffset, QORVUXJournalList* iJournal) {
  return _implementation->AddApproxSkin(iSkin, iOffset, iJournal) ? S_OK : E_FAIL;
}
long QORMultipleSkinOffsetOpe::AppendTrimmingBorder(QORBody* iSkin, QORBody* iBorder, const QORListPtrQOREdge& iEdges) {
  return _implementation->AddTrimmingBorder(iSkin, iBorder, iEdges);
}
long QORMultipleSkinOffsetOpe::AppendDisconnectWire(QORBody* iSkin, QORBody* iWire) {
  return _implementation->AddDisconnectWire(iSkin, iWire);
}

long QORMultipleSkinOffsetOpe::AppendVariableAreaBoundary(QORBody* iSkin, const QORListPtrQORCell& iCells,
                                                          double iValue, const QORMathPoint*) {
  auto* const area = _implementation->Find(iSkin);
  if (!area || !iCells.Size() || iCells.Locate(nullptr) || !std::isfinite(iValue)) return E_FAIL;
  area->AddVariableAreaBoundary(iCells, ScaleForDemo(iValue), _implementation->GetFactory()->GetResolution());
  return S_OK;
}
long QORMultipleSkinOffsetOpe::AppendVariableAreaBoundary(QORBody* iSkin, const QORCellHashTable& iCells, double iValue,
                                                          const QORMathPoint* iSide) {
  QORListPtrQORCell cells;
  for (int i = 1; i <= iCells.Size(); i++) cells.Append(iCells[i]);
  return AppendVariableAreaBoundary(iSkin, cells, iValue, iSide);
}
long QORMultipleSkinOffsetOpe::AppendVariableAreaBoundary(QORBody* iSkin, QORCell* iCell, double iValue,
                                                          const QORMathPoint* iSide) {
  QORListPtrQORCell cells;
  if (iCell) cells.Append(iCell);
  return AppendVariableAreaBoundary(iSkin, cells, iValue, iSide);
}

// ------------------------------------------------------------------ settings and results

void QORMultipleSkinOffsetOpe::SetTolerance(double iTolerance) {
  if (!(iTolerance <= 50 * _implementation->GetFactory()->GetResolution()))
    QORError::Throw(new QORTopOpIntError(QORMultipleSkinOffsetTolerance, "QORTopologicalOperators"));
  _implementation->tolerance = iTolerance;
}
void QORMultipleSkinOffsetOpe::SetBaseSurfaceBody(QORBody* iBase) {
  if (iBase) _implementation->base = iBase;
}
void QORMultipleSkinOffsetOpe::SetDeformationMode(short iMode) { _implementation->deformationMode = iMode; }
void QORMultipleSkinOffsetOpe::SetSingleShellRequired(unsigned char iOn) { _implementation->singleShell = iOn; }
void QORMultipleSkinOffsetOpe::SetAllowPartialResult(unsigned char iOn) { _implementation->allowsPartialResult = iOn; }
void QORMultipleSkinOffsetOpe::SetApproxSkinMode(unsigned char iOn) { _implementation->approxMode = iOn; }
void QORMultipleSkinOffsetOpe::SetLayerName(const QORUnicodeString& iName) { _implementation->layerName = iName; }
QORBody* QORMultipleSkinOffsetOpe::GetTrimWiresFromFailedAreas() {
  return std::exchange(_implementation->failedTrims, nullptr);
}

void QORMultipleSkinOffsetOpe::Dump(QORVUXOutput& ioOut) { _implementation->Dump(ioOut); }
void QORMultipleSkinOffsetOpe::WriteOutput(QORVUXStream& ioStream) { _implementation->WriteOutput(ioStream); }
unsigned char QORMultipleSkinOffsetOpe::ValidateOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) {
  return _implementation->ValidateOutput(ioStream, ioOut, iVersion);
}
void QORMultipleSkinOffsetOpe::Describe(QORRecordFields& ioFields) { _implementation->Describe(ioFields); }

QORImplementRecord(QORMultipleSkinOffsetOpe, QORMultipleSkinOffset, .header = "") {
  (void)iInputs;  // the skins stand with their values
  return QORCreateMultipleSkinOffsetOpe(iFactory, iData);
}

QORMultipleSkinOffsetOpe* QORCreateMultipleSkinOffsetOpe(QORGeoFactory* iFactory, const QORTopData& iData) {
  QORVUXCheck(iFactory);  // before the implementation uses it
  return new QORMultipleSkinOffsetOpe(iFactory, iData,
                                      new QORMultipleSkinOffsetImpl(iFactory, iData.GetSoftwareConfiguration()));
}
QORMultipleSkinOffsetOpe* QORCreateMultipleSkinOffsetOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                         QORPersistentCellInfra& iInfra) {
  QORVUXCheck(iFactory);
  return new QORMultipleSkinOffsetOpe(
      iFactory, iData, new QORMultipleSkinOffsetImpl(iFactory, iData.GetSoftwareConfiguration(), &iInfra));
}
