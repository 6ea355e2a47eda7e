#pragma once
#include <limits>

#include "Base/Export.h"

constexpr double QORPI = 3.14159265358979323846;
constexpr double QOR2PI = 2 * QORPI;
constexpr double QORPIBY2 = QORPI / 2;
constexpr double QORPIBY4 = QORPI / 4;
constexpr double QORINV2PI = 1 / QOR2PI;
constexpr double QORSQRT2 = 1.41421356237309504880;
constexpr double QORSQRT3 = 1.73205080756887729353;
constexpr double QORINVSQRT2 = 1 / QORSQRT2;
constexpr double QORDegreeToRadian = QORPI / 180;
constexpr double QORRadianToDegree = 180 / QORPI;

/// Marks a value as not set; test for it with x < QORdoubleMax / 2.
constexpr double QORdoubleMax = std::numeric_limits<double>::max();
/// No bound, no step, the start of a search for a minimum. Never compute with it.
constexpr double QORMathInfinite = 1e30;

/// 1 / x; false when that overflows. A result too small for a double is 0.
QORExport bool QORMathInverse(double iValue, double& oInverse);
