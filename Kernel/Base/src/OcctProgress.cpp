#include "Base/OcctProgress.h"

QOROcctProgress::QOROcctProgress(QORVUXProgressBar* iBar) : _bar(iBar) {
  if (_bar) _bar->AddRef();
}

QOROcctProgress::~QOROcctProgress() {
  if (_bar) _bar->Release();
}

Standard_Boolean QOROcctProgress::UserBreak() { return _bar && _bar->MustInterruptExecution(); }

void QOROcctProgress::Show(const Message_ProgressScope&, const Standard_Boolean) {
  if (_bar) _bar->SetProgress(GetPosition(), 1);
}
