#pragma once
// Fillets whose radius changes along their edges.
#include "SharpEdgeRounding.h"

/// The edge that a strip lies along. Several may lie between the same two faces, and ends of the strip be as near to
/// one as to the next.
const SharpEdge* FindEdgeOf(QORFace* iStrip, const QORListPtrQORGeometry& iSupports,
                            const std::vector<SharpEdge>& iEdges);

/// Edges that have their radius along most of them, but less in places, with the least one there: at a corner, or above
/// a window in the wall below the edge, the ball has less room. Those are left out that pass into a radius which was
/// asked for beside them.
std::vector<Rounding::Reduced> FindNarrower(const std::vector<SharpEdge>& iEdges, const Rounding& iRounding);
