#pragma once
// Which ribbons are rounded next. First all of them: the fillet operator plans their order and shares the room between
// them. What fails there goes again by the rules. Where ribbons meet, the order decides: one that is rounded first lets
// its neighbours run on smoothly, the wrong one leaves them nowhere to end. The rules go from the easiest ends to the
// hardest; the first one that selects something decides.
#include "PliesRibbons.h"

enum class PliesPass { Together, ByRules };

/// What is rounded next, and how.
struct QORFOPChoice {
  QORListPtrQORFOPRibbon ribbons;  // none: the pass is over
  bool adapts = true;              // a smaller radius is taken where the nominal one does not fit
  double least = QORMathInfinite;  // and one below the range, down to this
  QORListPtrQORFOPVertex patches;  // where they stop early
  std::string rule;                // that chose them
};

QORFOPChoice SelectRibbonsToFillet(const PliesPlace& iPlace, const PliesSettings& iSettings, const PliesState& iState,
                                   const QORFOPNet& iNet, PliesPass iPass);
