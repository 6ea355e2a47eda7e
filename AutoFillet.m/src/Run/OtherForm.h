#pragma once
// A part that is rounded in another form than its own: without its seams, without what is to stay as it is.
#include "Run/SeamlessRounding.h"

/// Goes on from the other form, which goes, and its journal. What is told is about the edges of the part. No body: an
/// edge is not found there, or nothing could be rounded.
void RoundOtherForm(const std::vector<SharpEdge>& iEdges, const RoundingRun& iRound, Rounding& ioForm);

/// Every edge has its fillet, whole and with its radius.
bool IsComplete(const std::vector<SharpEdge>& iEdges, Rounding& ioRounding);
/// What leaves fewer edges without theirs, of equal ones the first, which is known not to be complete. The body of the
/// other one goes.
std::unique_ptr<Rounding> TakeBetter(const std::vector<SharpEdge>& iEdges, std::unique_ptr<Rounding> iFirst,
                                     std::unique_ptr<Rounding> iSecond);
