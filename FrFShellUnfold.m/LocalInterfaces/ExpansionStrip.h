#pragma once
#include "QORTopShellExpansion.h"
#include "Topology/RecordFields.h"

/// The strip left out on either side of a station is as wide as the base length of the model. Records keep its width:
/// replayed in another size, the same plating gives the same drawing in that size.
QORTopShellExpansion* CreateExpansionWithStrip(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iPlating,
                                               double iStrip);
double GetExpansionStrip(QORGeoFactory* iFactory);
void DescribeExpansionStrip(QORRecordFields& ioFields, double& ioStrip);
