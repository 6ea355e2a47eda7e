/*
 * Hands progress and requests to stop between OCCT and a bar that it holds a reference to; threads
 * other than _caller leave the bar alone and only read _stopped.
 */
#include "Base/OcctProgress.h"

QOROcctProgress::QOROcctProgress(QORVUXProgressBar* iBar) : _bar(iBar) {
  if (_bar) _bar->AddRef();
}

QOROcctProgress::~QOROcctProgress() {
  if (_bar) _bar->Release();
}

Standard_Boolean QOROcctProgress::UserBreak() {
  if (_bar && std::this_thread::get_id() == _caller && _bar->MustInterruptExecution()) _stopped = true;
  return _stopped;
}

void QOROcctProgress::Show(const Message_ProgressScope&, const Standard_Boolean) {
  if (_bar && std::this_thread::get_id() == _caller) _bar->SetProgress(GetPosition(), 1);
}
