#pragma once
// The judge of journals, for the tests of all operators:
//
//   EXPECT_TRUE(JournalIsComplete({box, cutter}, result, &journal));
//
// Complete means: each vertex, edge and face of the inputs that is not in the result was replaced or deleted; each one
// of the result that is not in the inputs was made once, with its origins; what is in both has no item of its own;
// nothing else is named; and a run that changed nothing says so.
#include <gtest/gtest.h>

#include <vector>

#include "Base/Export.h"

class QORBody;
class QORVUXJournalList;

/// Others are bodies whose cells may stand among the origins without being accounted for: tools, guides.
QORExport testing::AssertionResult JournalIsComplete(const std::vector<QORBody*>& iInputs, QORBody* iResult,
                                                     const QORVUXJournalList* iJournal,
                                                     const std::vector<QORBody*>& iOthers = {});
