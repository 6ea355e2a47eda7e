#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Message_ProgressRange.hxx>

#include "Offset/Variable/VarSkin.h"

namespace varoffset {

/// What is to be moved, and how far.
struct Task {
  TopoDS_Shape skin;
  std::vector<Held> held;
  std::vector<std::pair<TopoDS_Shape, double>> constants;  // faces
  QORShapes guides;                                        // some of these, which only tell where their neighbours end
  bool isTangent = true;                                   // to the constants
  bool dropsFolds = false;   // faces that the move would fold may vanish, and their neighbours meet
  double mostBend = 0;       // to a corner, where more faces meet than one place can serve
  bool areCrossing = false;  // the moved faces are known to run through each other: they end where they do
  int tries = 0;             // without the faces that failed so far, to name them all
  bool hasWalls = false;     // between faces that would meet far from their common edge
};

struct Answer {
  QORShapeOutcome outcome;
  QORShapes tricky, vanished;  // faces of the task
  double seconds = 0;          // of work, when a worker has counted it
};

Answer Run(const Task& iTask, const Poll& iPoll, const std::function<Message_ProgressRange()>& iProgress);
/// The same in a process of its own, which ends after some seconds of work.
Answer RunInWorker(const Task& iTask, double iMostSeconds, const Poll& iPoll);

}  // namespace varoffset
