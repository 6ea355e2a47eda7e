#pragma once
#include <map>

#include "Layers/LayerMaker.h"

/// Makes layers side by side: worker processes move their faces, and a thread waits here for each.
class QORMultiProcRunner {
 public:
  explicit QORMultiProcRunner(layers::LayerMaker& ioMaker) : _maker(ioMaker) {}
  void Append(int iLayerID) { _layers[iLayerID]; }
  void SetNumberOfProcesses(int iNumber) { _atOnce = iNumber; }
  void Run();
  layers::Layer TakeResult(int iLayerID) { return std::move(_layers[iLayerID]); }

  /// How many are worth while for so many layers.
  static int ChooseNumberOfProcesses(int iLayers);

 private:
  layers::LayerMaker& _maker;
  int _atOnce = 1;
  std::map<int, layers::Layer> _layers;
};

/// Null unless the environment variable TVD2_MLOUTPUT_MULTI_CORE asks for it.
std::unique_ptr<QORMultiProcRunner> QORCreateMultiProcRunner(layers::LayerMaker& ioMaker);
