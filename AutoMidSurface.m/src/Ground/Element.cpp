/*
 * Ties each element to its context and chain, finds what another chain built on its behalf, and
 * weighs elements. The sum from ComputeTotalWeight can serve as the divisor for
 * ComputeRelativeWeight.
 */
#include "AutoMidSurface/Element.h"

#include "Ground/Context.h"

QORVUXImplementMetaClass(QORkyvAutoMidSurfaceAlgoElt, QORkyvAlgoElt);

QORkyvAutoMidSurfaceAlgoElt::QORkyvAutoMidSurfaceAlgoElt(QORkyvAutoMidSurfaceContext* iContext, Chain iChain)
    : QORkyvAlgoElt(iContext, iContext ? iContext->GetChain(iChain) : nullptr), _Context(iContext) {}

void QORkyvAutoMidSurfaceAlgoElt::DumpObj(QORVUXOutput& ioOut, short iFirst, short iSecond) const {
  QORkyvAlgoElt::DumpObj(ioOut, iFirst, iSecond);
  Dump(ioOut);
}

// The first match in the order of the chain wins; without a context the answer is null.
QORkyvAutoMidSurfaceAlgoElt* QORkyvAutoMidSurfaceAlgoElt::FindBuiltFor(Chain iChain) const {
  if (_Context)
    for (auto* element : _Context->GetElements<QORkyvAutoMidSurfaceAlgoElt>(iChain))
      if (element->GetPurpose() == this) return element;
  return nullptr;
}

double QORkyvAutoMidSurfaceAlgoElt::ComputeRelativeWeight(double iTotal) {
  // A total of zero or less gives 0 instead of a division.
  return iTotal > 0 ? ComputeAbsoluteWeight() / iTotal : 0;
}

double QORkyvAutoMidSurfaceAlgoElt::ComputeTotalWeight(const QORListPtrQORkyvAutoMidSurfaceAlgoElt& iElements) {
  double total = 0;
  for (QORkyvAutoMidSurfaceAlgoElt* element : iElements)
    if (element) total += element->ComputeAbsoluteWeight();
  return total;
}
