#pragma once
// A part that is rounded in another form than its own: without its seams, without what is to stay as it is.
#include <functional>

#include "SharpEdgeRounding.h"

using RoundingRun = std::function<std::unique_ptr<Rounding>(QORBody* iBody, const std::vector<SharpEdge>& iEdges)>;

/// Goes on from the other form, which goes, and its journal. What is told is about the edges of the part. No body: an
/// edge is not found there, or nothing could be rounded.
void RoundOtherForm(const std::vector<SharpEdge>& iEdges, const RoundingRun& iRound, Rounding& ioForm);
