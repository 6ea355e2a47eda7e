#include "Zones/FilletRequest.h"

#include "AutoBase/Zone.h"

QORAutoFilletRequester* QORAutoFilletRequester::Of(QORAutoBaseZone* iZone) {
  return dynamic_cast<QORAutoFilletRequester*>(iZone);
}
