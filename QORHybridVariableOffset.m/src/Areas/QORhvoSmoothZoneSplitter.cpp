/*
 * Cuts the body of one smooth zone with the assembled body of another and hands the result back
 * through the in-out pointer. The constructor stores the two zones and the cutting options; Run
 * does the cut through the split operator and Dump prints those options. What goes is told by the
 * contact edges between the zones if there are some, else by a side drawn from the convexity. A
 * failed cut becomes a warning and leaves the body as it was, while a successful one adds its
 * journal to that of the cut zone.
 */
#include "Base/Trace.h"
#include "QORhvoAnomaly.h"
#include "QORhvoSmoothZone.h"
#include "QORhvoSplitOpe.h"
#include "Topology/Journal.h"

QORhvoSmoothZoneSplitter::QORhvoSmoothZoneSplitter(QORhvoSmoothZone* iZoneToCut, const QORhvoSmoothZone* iCuttingZone,
                                                   int iConvexity, bool iNoExtrapolation)
    : QORhvoAlgoElt(iZoneToCut->GetContext(),
                    iZoneToCut->GetContext()->GetChainMaster(QORhvoHybridVariableOffsetContext::SthZSpltr)),
      _ZoneToCut(iZoneToCut),
      _CuttingZone(QORhvoNeeded(iCuttingZone)),
      _ConvexityContact(iConvexity),
      _NoExtrapolationCase(iNoExtrapolation) {}

void QORhvoSmoothZoneSplitter::Run(QORBody*& ioBody) {
  if (!_CuttingZone->GetAssembleResultBody()) return;
  const QORhvoHybridVariableOffsetContext& context = _ZoneToCut->Main();
  QORListPtrQORCell contact;
  _ZoneToCut->GetContactEdges(_CuttingZone, ioBody, contact);
  // Declared before the split operator, which works on this raw pointer, so that it outlives the
  // operator. It stays local until the cut has succeeded.
  auto journal = std::make_unique<QORVUXJournalList>(context.GetConfiguration());
  const std::unique_ptr<QORhvoSplitOpe> split(QORCreateHVOSplit(context.GetFactory(), context.GetData(journal.get()),
                                                                ioBody, _CuttingZone->GetAssembleResultBody()));
  // Contact edges and a side exclude each other: the split implementation refuses a side together
  // with cells to remove.
  if (contact.Size()) {
    split->SetCellsToRemove(contact);
    split->SetNoExtrapolationCase(_NoExtrapolationCase);
  } else {
    if (std::abs(_ConvexityContact) == 1)
      split->SetSideSelect(_ConvexityContact == 1 ? QORHybKeepPlusPlus : QORHybKeepMinusMinus);
    const bool isOfParts =
        context.multiConstantMode == 2 && (_ZoneToCut->GetChildState() || _CuttingZone->GetChildState());
    // With NulOffsetSplitter on, the flag is passed only for a cut between parts; otherwise the
    // operator keeps its own setting.
    if (!context.GetPilot().NulOffsetSplitter || isOfParts) split->SetNoExtrapolationCase(_NoExtrapolationCase);
  }
  QORBody* result = nullptr;
  const auto error = QORTry([&] {
    split->Run();
    result = split->GetResult();
  });
  if (error) {
    new QORhvoAnomalyWarningSplit(_ZoneToCut->GetContext(), *error, ioBody);
    return;
  }
  // No result, or the same body again, means that nothing was cut: the journal dies here and the
  // zone keeps its history unchanged.
  if (!result || result == ioBody) return;
  // Made at the first successful cut, so that the journals of later cuts gather in the same list.
  if (!_ZoneToCut->_SplitJournal)
    _ZoneToCut->_SplitJournal = std::make_unique<QORVUXJournalList>(context.GetConfiguration());
  _ZoneToCut->_SplitJournal->InsertJournal(journal.release());
  // The replaced body is an intermediate one, unless it is the assembled result that the zone
  // still refers to.
  if (ioBody != _ZoneToCut->GetAssembleResultBody()) _ZoneToCut->GetContext()->AddBodyToClean(ioBody);
  ioBody = result;
}

void QORhvoSmoothZoneSplitter::Dump(QORVUXOutput& ioOut, short iLevel) const {
  QORhvoAlgoElt::Dump(ioOut, iLevel);
  ioOut << "  _ZoneToCut   = " << QORhvoAlgoEltRef{_ZoneToCut, 5}
        << "\n  _CuttingZone = " << QORhvoAlgoEltRef{_CuttingZone, 5}
        << "\n  _ConvexityContact    = " << _ConvexityContact << "\n  _NoExtrapolationCase = " << _NoExtrapolationCase
        << "\n";
}
