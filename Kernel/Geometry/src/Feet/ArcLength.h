#pragma once
#include "Geometry/Objects.h"

/// Signed length from one parameter to another.
double QORArcLength(const QORCurve* iCurve, double iFrom, double iTo);
/// The parameter at a signed length from another; beyond the end of the curve it runs on at the speed found there.
double QORParamAtLength(const QORCurve* iCurve, double iFrom, double iLength);
