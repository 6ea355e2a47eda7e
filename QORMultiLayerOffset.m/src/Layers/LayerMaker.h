#pragma once
#include <thread>

#include "Base/Progress.h"
#include "Layers/Steps.h"

namespace layers {

/// A layer, or why there is none.
struct Layer {
  QORBody* body = nullptr;
  std::unique_ptr<QORVUXJournalList> journal = std::make_unique<QORVUXJournalList>();  // from the skin on
  std::unique_ptr<QORError> error;
};

/// Makes the layers of a laminate, in any order and on any threads: each one by itself, all on the same ground.
class LayerMaker {
 public:
  explicit LayerMaker(const Laminate& iLaminate);
  Layer Make(int iID);
  /// Its part of the skin, as it is.
  Layer Take(int iID);
  bool MustStop() const;  // the caller has said so

 private:
  const Laminate& _laminate;
  QORVUXProgressBar* const _caller;
  const std::thread::id _callersThread;
  Heights::Ground _ground;
  ZoneBorders _borders;
};

}  // namespace layers
