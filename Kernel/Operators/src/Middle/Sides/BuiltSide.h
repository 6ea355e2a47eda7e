#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Middle/Sides/MiddleStore.h"
#include "Middle/Sides/MovedSide.h"

namespace middles {

/// A side in the middle of its walls, and the surfaces on which it was laid.
struct BuiltSide {
  walls::Side side;  // faces that carry it
  Layout layout;
  MovedSide moved;
  bool hasRoundBends = false;
  bool isLevelled = false;
  bool isFlat = false;  // steps were left out
};

struct SideOptions {
  /// One depth for all that joins smoothly: bends whose rounds have not one centre, flanges a little thinner. What
  /// moves alike stays joined; it is a little off.
  bool isLevelled = false;
  double level = 0;           // that depth for the largest face; 0: as its walls ask for
  bool hasRoundBends = true;  // else bends whose sides were rounded apart get splines
  /// Splines by one field of depths for all that are walls: where the thickness changes from face to face, each by
  /// itself would miss its neighbours.
  bool isOneField = false;
  /// Borders that cross themselves are cut clean: where nothing else keeps all faces.
  bool isMended = false;
  /// A flat face by itself keeps its borders as they are: where even that does not help.
  bool isShifted = false;
  /// Corners stay near to where they were: splines that nearly touch may cross anywhere.
  bool staysNear = false;
  /// Faces between walls that come along, with their depth: steps stay where they are.
  std::map<int, double> between = {};
};
BuiltSide Build(MiddleStore& ioStore, const walls::Side& iSide, const SideOptions& iOptions = {});

}  // namespace middles
