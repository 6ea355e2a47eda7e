#pragma once
#include <vector>

#include "Base/Export.h"

class QOREdge;
class QORFace;
class QORShell;

/// A side of an edge, in the direction in which its face lies on the left as seen from outside. Others are named by
/// their numbers in the list.
struct QORShellHalf {
  QOREdge* edge = nullptr;
  QORFace* face = nullptr;
  bool isForward = true;         // it runs with the edge
  int next = -1, previous = -1;  // along the loop of the face
  int twin = -1;                 // beyond the edge; -1 where not just two sides meet
};

/// The sides of all edges of a shell, loop by loop.
QORExport std::vector<QORShellHalf> QORReadShellHalves(QORShell* iShell);
