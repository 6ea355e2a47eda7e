/*
 * Puts a thin operator in front of the implementation object that does the work: settings, results
 * and junction queries pass straight through to it. The creation function makes both together and
 * hands one implementation pointer to the operator, which gives it to its persistent base and
 * keeps it as well, so both address the same object. The record code takes the same way in: it
 * finds the solid among the recorded inputs and calls the creation function.
 */
#include "QORAutoMidSurfaceOpe.h"

#include "Run/Operation.h"

QORVUXImplementMetaClass(QORAutoMidSurfaceOpe, QORPersistentOperator);

QORAutoMidSurfaceOpe* QORCreateAutoMidSurfaceOperator(QORGeoFactory* iFactory, const QORTopData& iData,
                                                      QORBody* iSolid) {
  // Without a factory or a solid nothing is allocated and the caller gets null, so the return
  // value has to be tested.
  if (!iFactory || !iSolid) return nullptr;
  return new QORAutoMidSurfaceOpe(iFactory, iData,
                                  new QORAutoMidSurfaceOpeImpl(iFactory, iSolid, iData.GetSoftwareConfiguration()));
}

QORAutoMidSurfaceOpe::QORAutoMidSurfaceOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                           QORAutoMidSurfaceOpeImpl* iImplementation)
    : QORPersistentOperator(iFactory, iData, iImplementation), _implementation(iImplementation) {}

void QORAutoMidSurfaceOpe::Describe(QORRecordFields& ioFields) { _implementation->Describe(ioFields); }
QORImplementRecord(QORAutoMidSurfaceOpe, AutoMidSurfaceOpe, .header = "") {
  // If neither place yields a solid, the creation function turns that null into a null operator.
  QORBody* const solid = iInputs.main.Size() ? iInputs.Body(1) : iInputs.Other(1);  // once the journal did not cover it
  return QORCreateAutoMidSurfaceOperator(iFactory, iData, solid);
}

long QORAutoMidSurfaceOpe::SetMaxThickness(double iThickness) { return _implementation->SetMaxThickness(iThickness); }
long QORAutoMidSurfaceOpe::SetAutoMaxThickness(short iOn) { return _implementation->SetAutoMaxThickness(iOn); }
long QORAutoMidSurfaceOpe::SetOffsetMode(unsigned char iMode) { return _implementation->SetOffsetMode(iMode); }
long QORAutoMidSurfaceOpe::SetComputeNonManifoldResult(short iOn) {
  return _implementation->SetComputeNonManifoldResult(iOn);
}
long QORAutoMidSurfaceOpe::SetFlatShapeMode(short iMode) { return _implementation->SetFlatShapeMode(iMode); }
long QORAutoMidSurfaceOpe::SetExpectedAMSRunCounts(double iSuccessRate, int iNbAttributes, int iNbTrickyEdges,
                                                   int iNbTrickyBoundaries, const QORAutoMidSurfaceRunCounts& iCounts) {
  // The implementation's setter returns nothing, so the S_OK below tells no more than that the
  // values were handed over.
  _implementation->SetExpectedAMSRunCounts(iSuccessRate, iNbAttributes, iNbTrickyEdges, iNbTrickyBoundaries, iCounts);
  return S_OK;
}

double QORAutoMidSurfaceOpe::GetMaxThickness() const { return _implementation->GetMaxThickness(); }
int QORAutoMidSurfaceOpe::GetStatus() const { return _implementation->GetStatus(); }
// With no tricky edges the answer is S_FALSE and oEdges keeps what it held.
long QORAutoMidSurfaceOpe::GetTrickyEdges(QORListPtrQOREdge& oEdges) const {
  return _implementation->GetTrickyEdges(oEdges);
}
int QORAutoMidSurfaceOpe::GetNbAttributes() { return _implementation->GetNbAttributes(); }
// Not const, because the first question may have to compute the statistics. Without a result the
// rate is -1.
double QORAutoMidSurfaceOpe::GetComputedSuccessRate(short* oIsBackupResult) {
  return _implementation->GetComputedSuccessRate(oIsBackupResult);
}
void QORAutoMidSurfaceOpe::GetAMSRunCounts(double& oSuccessRate, QORAutoMidSurfaceRunCounts& oCounts) {
  _implementation->GetAMSRunCounts(oSuccessRate, oCounts);
}

QORAutoMidSurfaceGraph* QORAutoMidSurfaceOpe::GetGraph() const { return _implementation->GetGraph(); }
QORListPtrQORAutoMidSurfaceJunctionSet QORAutoMidSurfaceOpe::GetJunctionSets() const {
  return _implementation->GetJunctionSets();
}
// Type 0 gives the junctions of all types together; a cyclic or smooth Y is answered with all Y
// junctions.
QORListPtrQORAutoMidSurfaceMicroJunction QORAutoMidSurfaceOpe::GetPatterns(int iType) const {
  return _implementation->GetPatterns(iType);
}
QORListPtrQORAutoMidSurfaceMacroJunction QORAutoMidSurfaceOpe::GetMacroPatterns(int iType) const {
  return _implementation->GetMacroPatterns(iType);
}
