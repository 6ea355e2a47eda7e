/*
 * Divides an area with holes into pieces, by cutting it with planes through the holes. Run finds
 * the border loops, drops the outer one and passes boxes on to SplitByLoopBoxes, which collects
 * the pieces. SplitByPlaneBothSides makes one cut and lets ComplyWithVariableAreasSplittingRules
 * judge the new edges before it keeps anything, so the journal receives just the accepted cuts. An
 * empty list from Run means that no division was tried.
 */
#include "QORhvoAreaSplitter.h"

#include "Base/Trace.h"
#include "Operators/Assemble.h"
#include "QORhvoAnomaly.h"
#include "QORhvoUtilOperator.h"
#include "Topology/Journal.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

QORListPtrQORBody QORhvoAreaSplitter::Run() {
  QORBody* const boundary = QORhvoUtilOperator::CreateBoundaryBody(_context, _area);
  if (!boundary || boundary->GetNbDomains() < 2) return {};
  std::vector<QORhvoBox> holes = QORhvoUtil::CreateOrientedBoxesOfDomains(_context, boundary);
  // The loop whose box has the largest middle length is taken as the outer border, so it must come
  // last. Middle lengths of 4, 9 and 120 leave 4 and 9 as holes.
  std::sort(holes.begin(), holes.end(),
            [](const QORhvoBox& a, const QORhvoBox& b) { return a.GetMiddleLength() < b.GetMiddleLength(); });
  holes.pop_back();  // the outer border

  const bool isAsked =
      _context.compositeOptionsMode || _context.linearDeformationMode || _context.variableAreasAutomaticSplit;
  if (!isAsked) {
    QORListPtrQORCell edges;
    for (const QORhvoBox& hole : holes) hole.body->GetCells(1, edges);
    if (_context.GetPilot().WarningInternalLoop && _context.IsWarningModeOn() && edges.Size())
      new QORhvoAnomalyWarningInternalLoopInVar(&_context, edges);
    return {};
  }
  if (!_context.IsVariableAreasAutomaticSplitActive() || !_cleaned->GetNbDomains()) return {};
  // A single hole is cut along the axes of the whole area, through the centre of the area's box
  // instead of its own.
  if (holes.size() == 1) holes = {QORhvoUtil::CreateOrientedBox(_context, _area)};
  return SplitByLoopBoxes(holes);
}

// Through each hole, along one axis of it and then along the other, until no piece has a hole.
QORListPtrQORBody QORhvoAreaSplitter::SplitByLoopBoxes(std::vector<QORhvoBox> iBoxes) {
  QORListPtrQORBody done, todo;
  todo.Append(_cleaned);
  // A piece is done once its border has fewer than two loops, and is not cut again; the others
  // meet the next plane. A ring cut through its hole gives two halves with one loop each, so both
  // are done at once.
  for (int shift : {0, 1}) {
    for (const QORhvoBox& box : iBoxes) {
      QORBody* const plane = QORhvoUtil::CreatePlaneSkin(_context, box, shift);
      QORListPtrQORBody pieces;
      for (QORBody* piece : todo)
        if (!SplitByPlaneBothSides(piece, plane, pieces)) pieces.AppendUnique(piece);
      todo.RemoveAll();
      for (QORBody* piece : pieces)
        (QORhvoUtilOperator::GetNbBoundaryDomains(_context, piece) < 2 ? done : todo).Append(piece);
    }
    std::sort(iBoxes.begin(), iBoxes.end(),
              [](const QORhvoBox& a, const QORhvoBox& b) { return a.GetLargestLength() < b.GetLargestLength(); });
  }
  // Pieces that no accepted plane could open are returned with their holes, so that nothing of the
  // cleaned body is lost.
  done.Append(todo);
  return done;
}

// Pieces and journals are held back until both sides exist and comply. A refusal thus leaves
// ioPieces and _journal as they were, and the caller keeps the uncut body.
bool QORhvoAreaSplitter::SplitByPlaneBothSides(QORBody* iBody, QORBody* iPlane, QORListPtrQORBody& ioPieces) {
  QORListPtrQORBody sides[2];
  std::unique_ptr<QORVUXJournalList> cuts[2];
  for (int side : {0, 1}) {
    cuts[side] = std::make_unique<QORVUXJournalList>(_context.GetConfiguration());
    if (!QORhvoUtilOperator::RunSplitShell(_context, iBody, iPlane, side ? -1 : 1, sides[side], cuts[side].get()) ||
        !sides[side].Size() || !ComplyWithVariableAreasSplittingRules(sides[side], cuts[side].get()))
      return false;
  }
  for (int side : {0, 1}) {
    _journal->InsertJournal(cuts[side].release());
    ioPieces.Append(sides[side]);
  }
  return true;
}

// Joins the edges made by a cut into wires. Each must be open, with both ends on the constant
// boundary and off the join boundary, and at each end some piece must have a corner of at least 30
// degrees. A cut that made no edges passes.
bool QORhvoAreaSplitter::ComplyWithVariableAreasSplittingRules(const QORListPtrQORBody& iPieces,
                                                               QORVUXJournalList* iCut) {
  auto refuse = [](const char* iWhy) {
    QORhvoTrace() << "ComplyWithVariableAreasSplittingRules : KO " << iWhy << "\n";
    return false;
  };
  QORListPtrQOREdge edges;
  QORhvoUtilJournal::GetCreatedEdgeListFromJournal(iCut, edges);
  if (!edges.Size()) return true;
  QORBody* const wires = QORhvoUtil::CreateDomainsBody(_context, edges);
  for (int i = 1; i <= wires->GetNbDomains(); i++) {
    QORWire* const wire = wires->GetDomain(i)->CastToWire();
    if (!wire || wire->IsClosed()) return refuse("ComputeBoundaryMultiDomains");
    for (QORVertex* end : {wire->GetVertex(0), wire->GetVertex(wire->GetNbEdges())}) {
      if (!QORhvoUtil::IsCellOnBody(_context, end, _constantBoundary) ||
          QORhvoUtil::IsCellOnBody(_context, end, _joinBoundary))
        return refuse("IsVertexLyingOnFreeBorder");
      constexpr double leastTurn = QORPI / 6;
      const bool turns = std::any_of(iPieces.begin(), iPieces.end(), [&](QORBody* piece) {
        return end->IsIn(piece) && QORhvoUtil::CheckBoundaryTangencyAtVertex(end, piece, &leastTurn);
      });
      if (!turns) return refuse("IsSharpBorderVertexInBody");
    }
  }
  return !_context.GetPilot().AutoSplitRulesLevel || AreSplitWiresShortEnough(wires) ||
         refuse("AreSplitWiresShortEnough");
}

// Not much longer than the way across the area at their ends.
bool QORhvoAreaSplitter::AreSplitWiresShortEnough(QORBody* iWires) {
  // With 10 across at an end, a wire of 29 passes and one of 30 is refused.
  constexpr double longest = 3;
  for (int i = 1; i <= iWires->GetNbDomains(); i++) {
    QORWire* const wire = iWires->GetDomain(i)->CastToWire();
    const double length = QORhvoUtil::ComputeDomainLength(wire);
    for (QORVertex* end : {wire->GetVertex(0), wire->GetVertex(wire->GetNbEdges())}) {
      QORListPtrQORCell supports;
      end->GetSupports(_area, supports);
      QOREdge* support = nullptr;
      for (QORCell* cell : supports)
        if (!support) support = cell->CastToEdge();
      // Without an edge under the end there is no direction to measure across, and the cut is
      // refused.
      if (!support) return false;
      QORBody* const across = QORhvoUtil::CreateNormalPlaneSkin(_context, end, support);
      if (!across) return false;
      QORVUXJournalList cut(_context.GetConfiguration());
      QORListPtrQORBody parts;
      QORhvoUtilOperator::RunSplitShell(_context, _area, across, 1, parts, &cut);
      QORListPtrQOREdge made, through;
      QORhvoUtilJournal::GetCreatedEdgeListFromJournal(&cut, made);
      // The plane may cross the area in several places; the edges that touch this end measure the
      // way across here. If there are none, this end sets no limit.
      const double near = _context.GetResolution();
      for (QOREdge* edge : made)
        if (GetSquareMinDist(end, edge) < near * near) through.Append(edge);
      if (through.Size() && length >= longest * QORhvoUtil::ComputeLength(through)) return false;
    }
  }
  return true;
}
