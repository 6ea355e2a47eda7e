/*
 * Gives each appended layer its own thread, which has the shared maker write into that layer's map
 * entry, so Append and SetNumberOfProcesses must come before Run and TakeResult after it.
 */
#include "Layers/MultiProcRunner.h"

#include <algorithm>
#include <cstdlib>

#include "Base/System.h"
#include "Base/Thread.h"

namespace {

struct LayerInThread : QORVUXThread {
  LayerInThread(layers::LayerMaker& ioMaker, int iID, layers::Layer& oLayer) : maker(ioMaker), id(iID), made(oLayer) {}
  int Run() override {
    // A layer skipped here keeps its defaults, with neither body nor error.
    if (!maker.MustStop()) made = maker.Make(id);
    return 0;
  }
  layers::LayerMaker& maker;
  const int id;
  layers::Layer& made;
};

}  // namespace

void QORMultiProcRunner::Run() {
  std::vector<std::unique_ptr<LayerInThread>> threads;
  std::vector<QORVUXThread*> all;
  for (auto& [id, layer] : _layers) {
    threads.push_back(std::make_unique<LayerInThread>(_maker, id, layer));
    all.push_back(threads.back().get());
  }
  QORVUXThreadManager::MultiRun(all.data(), int(all.size()), _atOnce);
}

int QORMultiProcRunner::ChooseNumberOfProcesses(int iLayers) {
  // 9 layers want 4: 8 cores grant all 4, but 4 cores grant 2, since two are then left free.
  const int wanted = iLayers < 8 ? 1 : iLayers / 3 + 1, cores = QORVUXParallelComputing::GetNbPhysicalCores();
  return cores > wanted ? wanted : std::max(1, cores - 2);
}

std::unique_ptr<QORMultiProcRunner> QORCreateMultiProcRunner(layers::LayerMaker& ioMaker) {
  const char* const level = QORGetEnv("TVD2_MLOUTPUT_MULTI_CORE");
  return level && std::atoi(level) >= 1 ? std::make_unique<QORMultiProcRunner>(ioMaker) : nullptr;
}
