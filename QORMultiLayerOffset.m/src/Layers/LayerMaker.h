#pragma once
#include <cmath>
#include <thread>

#include "Base/Progress.h"
#include "Layers/PolyMorphingInput.h"
#include "Layers/Steps.h"
#include "MultiLayer/DebugData.h"

namespace layers {

/// A layer, or why there is none.
struct Layer {
  QORBody* body = nullptr;
  std::unique_ptr<QORVUXJournalList> journal = std::make_unique<QORVUXJournalList>();  // from the skin on
  std::unique_ptr<QORError> error;
  std::unique_ptr<QORSkinMesh> mesh;       // where making it has needed one
  std::vector<QORMLODebugAreaData> areas;  // that moved by one height each, and those between
  bool isEarlier = false;                  // an earlier run made it
};

/// Makes the layers of a laminate, in any order and on any threads: each one by itself, all on the same ground.
class LayerMaker {
 public:
  explicit LayerMaker(const Laminate& iLaminate);
  const QORMLOPolyMorphingInput* GetInput(int iID) const;  // null when no face carries the layer, or none is wanted
  Layer Make(int iID);
  bool MustStop() const;  // the caller has said so
  /// Of the meshes on which layers are compared: two of them come nearer to each other by twice as much. Infinite when
  /// no ply has a thickness.
  double GetSag() const { return _sag; }

 private:
  Layer Take(const QORMLOPolyMorphingInput& iInput) const;

  const Laminate& _laminate;
  QORVUXProgressBar* const _caller;
  const std::thread::id _callersThread;
  Heights::Ground _ground;
  ZoneBorders _borders;
  std::map<int, std::unique_ptr<QORMLOPolyMorphingInput>> _inputs;  // by layer
  double _sag = HUGE_VAL;
};

}  // namespace layers
