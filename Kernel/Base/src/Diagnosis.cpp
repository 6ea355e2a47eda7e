#include "Base/Diagnosis.h"

QORVUXImplementMetaClass(QORVUXDiagnosis, QORVUXVirtual);
QORVUXImplementMetaClass(QORTopOpInError, QORVUXInputError);

QORVUXDiagnosis::QORVUXDiagnosis(const QORVUXDiagnosis& iOther)
    : QORVUXVirtual(iOther), _message(iOther._message), _main(iOther._main), _context(iOther._context) {}

unsigned QORVUXDiagnosis::Release() {
  const unsigned left = --_count;
  if (!left) delete this;
  return left;
}

void QORVUXDiagnosis::SetLocation(const QORListPtrQORBody& iMain, const QORListPtrQORBody& iContext, int) {
  _main = iMain;
  _context = iContext;
}

void QORVUXDiagnosis::SetLocation(QORBody* iMain, QORBody* iContext, int) {
  _main.RemoveAll();
  _context.RemoveAll();
  if (iMain) _main.Append(iMain);
  if (iContext) _context.Append(iContext);
}

void QORVUXDiagnosis::GetLocation(QORListPtrQORBody& ioMain, QORListPtrQORBody& ioContext, int) const {
  ioMain.Append(_main);
  ioContext.Append(_context);
}

QORTopOpInError::QORTopOpInError(const QORTopOpInError& iOther) : QORVUXInputError(iOther) {
  iOther.GetDiagnosisList(_diagnoses);
}

static void ReleaseAll(const QORListPtrQORVUXDiagnosis& iDiagnoses) {
  for (QORVUXDiagnosis* diagnosis : iDiagnoses)
    if (diagnosis) diagnosis->Release();
}

QORTopOpInError::~QORTopOpInError() { ReleaseAll(_diagnoses); }

void QORTopOpInError::SetDiagnosisList(const QORListPtrQORVUXDiagnosis& iDiagnoses, int) {
  const QORListPtrQORVUXDiagnosis former = _diagnoses;
  _diagnoses = iDiagnoses;
  ReleaseAll(former);
}

void QORTopOpInError::GetDiagnosisList(QORListPtrQORVUXDiagnosis& ioDiagnoses, int) const {
  for (QORVUXDiagnosis* diagnosis : _diagnoses) {
    if (diagnosis) diagnosis->AddRef();
    ioDiagnoses.Append(diagnosis);
  }
}

QORTopOpInError* QORPGMErrorStreamTools::CopyTopOpInError(const QORTopOpInError* iError) {
  if (!iError) return nullptr;
  QORListPtrQORVUXDiagnosis shared, copies;
  iError->GetDiagnosisList(shared);
  for (QORVUXDiagnosis* diagnosis : shared) copies.Append(diagnosis ? new QORVUXDiagnosis(*diagnosis) : nullptr);
  ReleaseAll(shared);
  auto* copy = new QORTopOpInError(*iError);
  copy->SetDiagnosisList(copies);
  return copy;
}
