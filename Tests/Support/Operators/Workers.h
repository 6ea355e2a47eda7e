#pragma once
// Rounds one edge of some boxes, each in a worker process of the kernel.
#include <functional>
#include <string>
#include <vector>

#include "Base/Export.h"

namespace Workers {

struct Answer {
  std::string state;  // "done", "failed", "crashed", "too slow", "not needed", "interrupted"
  int newFaces = 0;
  int ownFaces = 0;  // faces of the box that came back as the very same objects
  double work = 0;   // seconds, counted
};

struct Limits {
  double cpuSeconds = 30;
  int enough = 0;  // so many answers suffice, 0 = all
  std::function<bool()> interrupted = {};
  bool meanwhile = false;  // as an errand
};

/// A radius of 0 makes a task that fails.
QORExport std::vector<Answer> RoundBoxes(const std::vector<double>& iRadii, const Limits& iLimits = {});

/// A task that ends its worker by itself.
QORExport Answer Crash();

/// State of a task that fails, and has asked for memory before: for more than its thread had left, or for more than
/// there is.
QORExport std::string FailAfterAllocations(bool iSucceed);

/// What came back of a task that had found 7 when its work was used up, or 0.
QORExport int FoundInTime();

QORExport std::vector<int> Processes();  // of the workers that live now

}  // namespace Workers
