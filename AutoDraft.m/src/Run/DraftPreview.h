#pragma once
#include <vector>

#include "Operators/Draft.h"
#include "QORAutoBaseScan.h"
#include "Run/HalfDraft.h"

/// What the draft of a half would do, by the same reading of its walls, without a body.
struct HalfSketch {
  std::vector<QORDraftLine> lines;
  Reasons left;
};
HalfSketch SketchHalf(const DraftSettings& iSettings, const MoldHalf& iHalf);

/// One row for each line that goes on without a break. The scans are those of the kinds of lines, in their order.
void FillScans(const std::vector<QORDraftLine>& iLines, double iTolerance, const QORListPtrQORAutoBaseScan& iScans);
