/*
 * Offers the solver as a persistent operator. The calls a user makes, from appending junctions to
 * asking for the status, the edges or a dump, go straight to the implementation object, which
 * holds the data and does the work. The factory function builds both together, and the record
 * entry at the end uses the same function to rebuild an operator for replay.
 */
#include "QORMidSurfaceJunctionSolverOpe.h"

#include "QORMidSurfaceJunctionSolverImpl.h"

using Operator = QORMidSurfaceJunctionSolverOpe;
QORVUXImplementMetaClass(QORMidSurfaceJunctionSolverOpe, QORPersistentOperator);

// The base class and _Impl get the same object, so the run started through the base fills what the
// getters here read.
Operator::QORMidSurfaceJunctionSolverOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                         QORMidSurfaceJunctionSolverImpl* iImplementation)
    : QORPersistentOperator(iFactory, iData, iImplementation), _Impl(iImplementation) {}

void Operator::AppendJunction(const QORMidSurfaceJunctionInput& iJunction) { _Impl->AppendJunction(iJunction); }
void Operator::AppendJunctions(const QORListPtrQORMidSurfaceJunctionInput& iJunctions) {
  // Null entries are skipped, so the list may have gaps.
  for (const QORMidSurfaceJunctionInput* junction : iJunctions)
    if (junction) AppendJunction(*junction);
}
void Operator::SetSimplifyMode(unsigned char iOn) { _Impl->SetSimplifyMode(iOn); }
void Operator::SetVUXMode(short iMode) { _Impl->SetVUXMode(iMode); }

QORMSJSStatus Operator::GetStatus() { return _Impl->GetStatus(); }
double Operator::GetSuccessRate() { return _Impl->GetSuccessRate(); }
void Operator::GetSuccessRateByDomains(QORKYVHashMap<QORDomain, QORMSJSSuccessRate>& ioRates) {
  _Impl->GetSuccessRateByDomains(ioRates);
}
// The edges are added to what the caller's list already holds; it is not emptied first.
void Operator::GetJunctionEdges(QORListPtrQOREdge& ioEdges) { ioEdges.Append(_Impl->GetJunctionEdges()); }
void Operator::GetLateralJunctionEdges(QORListPtrQOREdge& ioEdges) { ioEdges.Append(_Impl->GetLateralJunctionEdges()); }

void Operator::Dump(QORVUXOutput& ioOut) { _Impl->Dump(ioOut); }
void Operator::DumpOutput(QORVUXOutput& ioOut) { _Impl->DumpOutput(ioOut); }
void Operator::WriteOutput(QORVUXStream& ioStream) { _Impl->WriteOutput(ioStream); }
unsigned char Operator::ValidateOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) {
  return _Impl->ValidateOutput(ioStream, ioOut, iVersion);
}

Operator* QORCreateMidSurfaceJunctionSolverOperator(QORGeoFactory* iFactory, const QORTopData* iData,
                                                    QORBody* iMidSurface) {
  // Without a factory, data or a body there is no operator, so callers must check for null.
  if (!iFactory || !iData || !iMidSurface) return nullptr;
  return new Operator(iFactory, *iData,
                      new QORMidSurfaceJunctionSolverImpl(iFactory, iMidSurface, iData->GetSoftwareConfiguration()));
}

const QORString* Operator::GetDefaultOperatorId() {
  // Being static, the identifier outlives the call, and the pointer handed out stays valid.
  static const QORString id("QORMidSurfaceJunctionSolver");
  return &id;
}

void Operator::Describe(QORRecordFields& ioFields) { _Impl->Describe(ioFields); }
QORImplementRecord(QORMidSurfaceJunctionSolverOpe, QORMidSurfaceJunctionSolver, .header = "") {
  return QORCreateMidSurfaceJunctionSolverOperator(iFactory, &iData, iInputs.Body(1));
}
