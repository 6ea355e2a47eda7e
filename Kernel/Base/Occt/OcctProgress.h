#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Message_ProgressIndicator.hxx>
#include <atomic>
#include <thread>

#include "Base/Export.h"
#include "Base/Progress.h"

/// Lets an algorithm of OCCT move one of our bars and end early when the caller interrupts:
///
///   Handle(QOROcctProgress) progress = new QOROcctProgress(bar);   // the bar may be null
///   algorithm.Perform(progress->Start());
///
/// The bar is asked and moved on the thread that made this only, also when the algorithm works on several.
class QORExport QOROcctProgress : public Message_ProgressIndicator {
 public:
  explicit QOROcctProgress(QORVUXProgressBar* iBar);
  ~QOROcctProgress() override;

 protected:
  Standard_Boolean UserBreak() override;
  void Show(const Message_ProgressScope&, const Standard_Boolean) override;

 private:
  QORVUXProgressBar* const _bar;
  const std::thread::id _caller = std::this_thread::get_id();
  std::atomic<bool> _stopped{false};
};
