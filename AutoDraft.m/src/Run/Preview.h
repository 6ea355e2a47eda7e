#pragma once
#include <vector>

#include "Operators/Draft.h"
#include "QORAutoBaseScan.h"
#include "Run/HalfDraft.h"

/// Finds the lines round the walls that a draft will incline, by the plan that the draft itself starts from. No body is
/// built: walls that turn are placed only, and surfaces that would hang from borders are followed by their rulings.
void SketchHalf(const DraftSettings& iSettings, const MoldHalf& iHalf, std::vector<QORDraftLine>& ioLines);

/// Makes a scan for each kind of line, in their order, with one row for each line that goes on without a break.
void BuildPreview(const std::vector<QORDraftLine>& iLines, double iTolerance, QORListPtrQORAutoBaseScan& ioScans);
