#pragma once
#include "Topology/Objects.h"
#include "Topology/Operator.h"
#include "Topology/Recorder.h"

/// The common part of a recorded run, as loaders need it. The model comes in the size of the replay; lengths of the
/// operator's own block are to be multiplied by the ratio.
class RecordedRun {
 public:
  explicit RecordedRun(QORVUXStream& ioStream) {
    if (QORTopRecorder* records = QORTopRecorder::Get()) _scale = records->CreateScale(ratio);
    QORTopOperator::LoadInOutput(ioStream, factory, data, freeze, main, others, result, nullptr, _scale);
  }
  ~RecordedRun() {
    if (_scale) QORTopRecorder::Get()->Delete(_scale);
  }
  RecordedRun(const RecordedRun&) = delete;

  QORGeoFactory* factory = nullptr;
  QORTopData data;
  QORBodyFreezeMode freeze = QORBodyFreezeOn;
  QORListPtrQORIVUXObject main, others;
  QORBody* result = nullptr;
  double ratio = 1;

  /// The next objects among the others; false when there are fewer, or one is of another kind.
  template <class Cell, int Slots>
  bool TakeCells(int iCount, QORGMList<Cell, Slots>& ioCells) {
    for (int i = 0; i < iCount; i++) {
      auto* cell = _taken < others.Size() ? dynamic_cast<Cell*>(others[++_taken]) : nullptr;
      if (!cell) return false;
      ioCells.Append(cell);
    }
    return true;
  }
  void Skip() { _taken++; }

  /// Gives the operator what belongs to it, and the operator itself.
  template <class Operator>
  Operator* Complete(Operator* iOperator) {
    iOperator->SetFreezeMode(freeze);
    iOperator->DefineInputAndOutputObjects(main, others, result);
    iOperator->SetVUXQWTScaleManager(std::exchange(_scale, nullptr));
    return iOperator;
  }

 private:
  QORVUXQWTScaleManager* _scale = nullptr;
  int _taken = 0;
};
