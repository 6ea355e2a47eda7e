/*
 * Orders two sets of faces by total area, settling empty sets before anything is measured.
 */
#include "Ground/SortUtil.h"

#include "Ground/Context.h"

int QORAutoMidSurfaceSortUtil::CompareFacesByArea(QORkyvAutoMidSurfaceContext* iContext, const QORListPtrQORFace& iOnes,
                                                  const QORListPtrQORFace& iOthers, double iMargin) {
  double one, other;
  if (!iOnes.Size() || !iOthers.Size()) return (iOnes.Size() > 0) - (iOthers.Size() > 0);
  if (!iContext || FAILED(iContext->_TopoUtil.ComputeArea(iOnes, one)) ||
      FAILED(iContext->_TopoUtil.ComputeArea(iOthers, other)))
    return 0;
  // Differences within the margin tie: with margin 1, areas 10 and 10.5 give 0, 10 and 12 give -1.
  return (one > other + iMargin) - (other > one + iMargin);
}
