#pragma once
#include "Base/Collection.h"

class QORGeoFactory;
class QORLaw;

/// Angles along a line, by the share of its length; null when the lists do not fit.
QORLaw* DefineAngleLaw(QORGeoFactory* iFactory, const QORRawColldouble& iAngles, const QORRawColldouble& iAbscissae);
