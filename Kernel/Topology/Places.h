#pragma once
// Messages that show the cells at fault. Operators call Warn and Fail of their base; this is for steps without one.
#include "Base/Diagnosis.h"
#include "Topology/AnyCells.h"

/// These very cells in a frozen body of their own; null for none.
QORExport QORBody* QORCreatePlace(QORGeoFactory* iFactory, const QORAnyCells& iCells);
/// A message at these cells, the caller's. Without cells it names none.
QORExport QORVUXDiagnosis* QORCreateDiagnosis(const char* iKey, QORGeoFactory* iFactory, const QORAnyCells& iCells);
/// An error at these cells, the caller's.
QORExport QORTopOpInError* QORCreateError(const char* iKey, QORGeoFactory* iFactory, const QORAnyCells& iCells);
/// Raises an error at these cells.
[[noreturn]] QORExport void QORFail(const char* iKey, QORGeoFactory* iFactory, const QORAnyCells& iCells = {});
/// Raises an error with several messages, which it takes over.
[[noreturn]] QORExport void QORFail(const char* iKey, const QORListPtrQORVUXDiagnosis& iMessages);
