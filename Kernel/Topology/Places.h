#pragma once
// Messages that show the cells at fault. Operators call Warn and Fail of their base; this is for steps without one.
#include "Base/Diagnosis.h"
#include "Topology/AnyCells.h"

class QORTopOperator;

/// These very cells in a frozen body of their own; null for none.
QORExport QORBody* QORCreatePlace(QORGeoFactory* iFactory, const QORAnyCells& iCells);
/// The message names these bodies, which were made to show its place: they go with the last message that names them.
QORExport void QORShowPlaces(QORVUXDiagnosis& ioMessage, const QORListPtrQORBody& iPlaces,
                             const QORListPtrQORBody& iAround);
QORExport void QORShowPlaces(QORVUXDiagnosis& ioMessage, QORBody* iPlace, QORBody* iAround = 0);  // nulls are left out
/// A message at these cells, the caller's. Without cells it names none.
QORExport QORVUXDiagnosis* QORCreateDiagnosis(const char* iKey, QORGeoFactory* iFactory, const QORAnyCells& iCells);
/// An error at these cells, the caller's.
QORExport QORTopOpInError* QORCreateError(const char* iKey, QORGeoFactory* iFactory, const QORAnyCells& iCells);
/// Raises an error at these cells.
[[noreturn]] QORExport void QORFail(const char* iKey, QORGeoFactory* iFactory, const QORAnyCells& iCells = {});
/// Raises an error with several messages, which it takes over.
[[noreturn]] QORExport void QORFail(const char* iKey, const QORListPtrQORVUXDiagnosis& iMessages);
/// What an inner run has warned of, its caller warns of, too.
QORExport void QORPassOnWarnings(const QORTopOperator& iInner, QORTopOperator& ioCaller);
