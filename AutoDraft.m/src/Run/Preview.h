#pragma once
#include <vector>

#include "Operators/Draft.h"
#include "QORAutoBaseScan.h"
#include "Run/HalfDraft.h"

/// The lines round what the draft of a half has inclined.
std::vector<QORDraftLine> FindLinesOf(const DraftedSide& iSide, QORBody* iHalf, const DraftSettings& iSettings,
                                      QORVUXJournalList& iJournal);

/// Makes a scan for each kind of line, in their order, with one row for each line that goes on without a break.
void BuildPreview(const std::vector<QORDraftLine>& iLines, double iTolerance, QORListPtrQORAutoBaseScan& ioScans);
