#pragma once
#include <vector>

#include "Maths/PointVector.h"

class QOREdge;

/// From the start of an edge to its end, for previews: lines from point to point keep within the sag and turn by 10
/// degrees at most.
QORExport std::vector<QORMathPoint> QORPointsAlong(QOREdge* iEdge, double iSag);
