#pragma once
#include "AutoMidSurface/Objects.h"

/// In which order a run looks at things. Answers are -1 when the first one comes first, 1 when the second does, else 0.
class QORExport QORAutoMidSurfaceSortUtil {
 public:
  /// The smaller total area comes first; none at all comes before any.
  static int CompareFacesByArea(QORkyvAutoMidSurfaceContext* iContext, const QORListPtrQORFace& iOnes,
                                const QORListPtrQORFace& iOthers, double iMargin);
};
