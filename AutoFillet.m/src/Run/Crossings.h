#pragma once
#include "SharpEdgeRounding.h"

class QORExtTopOperator;

/// Where two fillets cross they leave an edge that is not smooth. A narrow blend takes its place, pointed at both ends;
/// where none fits the edge stays, and the operator gets a warning. True: the body is another one.
bool BlendCrossings(const QORListPtrQORCell& iEdges, QORExtTopOperator& iOperator, Rounding& ioMade);
