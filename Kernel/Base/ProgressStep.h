#pragma once
#include "Base/ObjectModel.h"
#include "Base/Progress.h"

/// A step of the operator that runs in this thread: it covers a share of what is left of the bar, and steps within it
/// share that. At its end it counts as done, whatever was told within. Without a bar, nothing happens.
///
///   for (int i = 0; i < count; i++) {
///     const QORProgressStep step(1. / (count - i));  // all alike
///     Mend(faces[i]);                                // an operator in here moves the bar within the step
///   }
///
/// An operator without a bar of its own that runs outside of any step is silent: only who calls it knows how far it is.
class QORExport QORProgressStep {
 public:
  explicit QORProgressStep(double iShare);
  ~QORProgressStep();
  QORProgressStep(const QORProgressStep&) = delete;

  /// How far the innermost step is, or the operator. For loops in which a step of its own for each turn would be much.
  static void Reach(double iDone, double iTotal);

  /// For the frame of operators: what one without a bar of its own moves while it runs; null where there is none
  /// around.
  static QORVar<QORVUXProgressBar> CreateBarOfInner();

 private:
  const QORVar<QORVUXProgressBar> _bar;
  QORVUXProgressBar* const _formerStep;
  const QORVUXProgressBar::Running _running;
};
