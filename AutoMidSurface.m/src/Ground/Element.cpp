#include "AutoMidSurface/Element.h"

#include "AutoMidSurface/Context.h"

QORVUXImplementMetaClass(QORkyvAutoMidSurfaceAlgoElt, QORkyvAlgoElt);

QORkyvAutoMidSurfaceAlgoElt::QORkyvAutoMidSurfaceAlgoElt(QORkyvAutoMidSurfaceContext* iContext, Chain iChain)
    : QORkyvAlgoElt(iContext, iContext ? iContext->GetChain(iChain) : nullptr), _Context(iContext) {}

void QORkyvAutoMidSurfaceAlgoElt::DumpObj(QORVUXOutput& ioOut, short iFirst, short iSecond) const {
  QORkyvAlgoElt::DumpObj(ioOut, iFirst, iSecond);
  Dump(ioOut);
}

double QORkyvAutoMidSurfaceAlgoElt::ComputeRelativeWeight(double iTotal) {
  return iTotal > 0 ? ComputeAbsoluteWeight() / iTotal : 0;
}

double QORkyvAutoMidSurfaceAlgoElt::ComputeTotalWeight(const QORListPtrQORkyvAutoMidSurfaceAlgoElt& iElements) {
  double total = 0;
  for (QORkyvAutoMidSurfaceAlgoElt* element : iElements)
    if (element) total += element->ComputeAbsoluteWeight();
  return total;
}
