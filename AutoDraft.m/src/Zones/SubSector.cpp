#include "Zones/SubSector.h"

void QORAutoDraftHardZoneSubSector::ComputeConeEnvelopBody() {
  for (QORAutoDraftHardZoneSubSubSector& piece : _pieces) piece.CloseGaps(_envelope);
  for (size_t i = 1; i < _pieces.size(); i++) _pieces[i - 1].JoinWithNext(_pieces[i], _envelope);
  for (size_t i = 1; i < _pieces.size(); i++) _pieces[i - 1].ConcaveMerge(_pieces[i], _envelope);
}

void QORAutoDraftHardZoneSubSector::ComputeSupportAndConeEnvelopBody() {
  for (const QORAutoDraftHardZoneSubSubSector& piece : _pieces)
    if (piece.HasOwnFaces()) piece.AppendRibbonFaces(_envelope.hanging);
}
