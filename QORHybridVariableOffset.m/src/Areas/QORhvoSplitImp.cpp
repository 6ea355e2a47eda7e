/*
 * Splits a body by a cutting body, either keeping a chosen side or removing given cells. There are
 * two ways: one kernel split with the whole cutting body, and a robust one that cuts wire after
 * wire along the common line of the two bodies. Run picks their order from the options and falls
 * back from one to the other. Both check what comes out with IsSplitResultValid and leave the
 * body, its journal and the error in shared members. Run then throws the error or passes the
 * journal on to the caller.
 */
#include "QORhvoSplitImp.h"

#include "Base/Trace.h"
#include "Operators/Measure.h"
#include "Operators/Position.h"
#include "Operators/Primitives.h"
#include "Operators/Wires.h"
#include "QORHybridVariableOffsetMessages.h"
#include "QORhvoUtil.h"
#include "QORhvoUtilOperator.h"
#include "Topology/Debug.h"
#include "Topology/Journal.h"
#include "Topology/Objects.h"
#include "Topology/Places.h"
#include "Topology/Queries.h"

QORhvoSplitImp::QORhvoSplitImp(QORTopOperator* iOwner, QORBody* iBodyToSplit, QORBody* iCuttingBody)
    : bodyToSplit(QORhvoNeeded(iBodyToSplit)),
      cuttingBody(QORhvoNeeded(iCuttingBody)),
      _context(iBodyToSplit, iOwner) {}

int QORhvoSplitImp::Run(QORVUXJournalList* ioJournal) {
  const QORhvoPilot& pilot = _context.GetPilot();
  // One mode must be chosen: a nonzero side forbids cells to remove, while an absent side or side
  // 0 demands at least one cell.
  QORhvoRequire(sideSelect.value_or(0) ? !cellsToRemove.Size() : cellsToRemove.Size() > 0);
  // Being static, the environment variable is read once per process; changing it later has no
  // effect.
  static const int isRobustOnly = QORMathDebug::integerGetEnv("QORHybridVariableOffset_ForceRobustSplit");
  const bool isRobustFirst = isRobustOnly || (noExtrapolationCase && pilot.RobustSplit);
  // The order comes from short-circuiting. With RobustSplit on and noExtrapolationCase set, the
  // robust way goes first and the simple one is the fallback; without noExtrapolationCase it is
  // the reverse. With RobustSplit off only the simple way runs, and the forced setting excludes
  // the simple way altogether.
  const bool isDone = (!isRobustFirst && RunSimpleSplit()) || (pilot.RobustSplit && RunRobustSplit()) ||
                      (isRobustFirst && !isRobustOnly && RunSimpleSplit());
  if (!isDone && _error) QORError::Throw(_error.release());
  // Done without a result is a valid answer (0): the simple split ended without error and no
  // robust way is enabled. Otherwise 1 tells the caller that there is nothing.
  if (!_Result) return isDone ? 0 : 1;
  if (_context.modelerMode > 0) QORhvoUtil::PutNameAndColor(_Result, "HVOSplit_Result");
  if (ioJournal) ioJournal->InsertJournal(_journal.release());
  return 0;
}

// ------------------------------------------------------------------ by the kernel

bool QORhvoSplitImp::RunSimpleSplit() {
  // A local journal, moved to the member only if the result is accepted, so that a rejected cut
  // leaves no history for the robust way.
  auto journal = std::make_unique<QORVUXJournalList>(_context.GetConfiguration());
  const QORTopData data = _context.GetData(journal.get());
  _error = QORTry([&] {
    // Reading *sideSelect relies on the check in Run: without cells to remove there must be a
    // side.
    const std::unique_ptr<QORHybSplit> split(
        cellsToRemove.Size() ? QORCreateTopSplitShellWithKeepRemove(_context.GetFactory(), data, bodyToSplit,
                                                                    cuttingBody, QORHybTangentExtrapolation)
                             : QORCreateTopSplitShell(_context.GetFactory(), data, bodyToSplit, cuttingBody,
                                                      *sideSelect, QORHybTangentExtrapolation));
    if (cellsToRemove.Size()) split->SetSelectedCells(cellsToRemove, {});
    split->Run();
    _Result = split->GetResult();
  });
  // The member is cleared in the same step as the removal, so that neither Run nor GetResult meets
  // a body that is gone.
  if (_Result && !IsSplitResultValid(bodyToSplit, _Result, cellsToRemove, journal.get()))
    _context.RemoveObject(std::exchange(_Result, nullptr));
  if (_Result) _journal = std::move(journal);
  // A missing result counts as done only if nothing was thrown and the robust way is off; with it
  // on, false lets Run try the other way.
  return _Result || (!_error && !_context.GetPilot().RobustSplit);
}

// A cut that takes away most of the faces, nearly all of the area, or edges far from those to remove went wrong.
bool QORhvoSplitImp::IsSplitResultValid(QORBody* iBefore, QORBody* iResult, const QORListPtrQORCell& iRemoved,
                                        QORVUXJournalList* iJournal) const {
  constexpr int manyFaces = 10;
  constexpr double leastArea = 0.001;
  QORListPtrQORCell before, after;
  iBefore->GetCells(2, before), iResult->GetCells(2, after);
  // The halving is of integers: out of 11 faces 5 may remain, since 11 / 2 is 5, but 4 are too
  // few. Bodies with fewer than 10 faces skip this test.
  if (before.Size() >= manyFaces && after.Size() < before.Size() / 2) return false;
  // The area test serves small bodies cut without cells to remove: with an area of 2000 before, a
  // result below 2 is rejected.
  if (_context.GetPilot().FadingEdgesManagement && before.Size() < manyFaces && !iRemoved.Size() &&
      leastArea * QORhvoUtil::ComputeArea(_context, iBefore) > QORhvoUtil::ComputeArea(_context, iResult))
    return false;
  QORListPtrQOREdge deleted;
  QORhvoUtilJournal::GetDeletedEdgeListFromJournal(iJournal, deleted);
  // Losing no more edges than were asked for is accepted without looking at which they are. The
  // robust way passes an empty list and so ends here too.
  if (_context.GetPilot().RobustSplitDiagnosis < 2 || !iRemoved.Size() || deleted.Size() <= iRemoved.Size())
    return true;
  QORListPtrQORVertex near;
  for (QORCell* cell : iRemoved)
    if (QOREdge* const edge = cell->CastToEdge())
      near.AppendUnique(edge->GetStartVertex()), near.AppendUnique(edge->GetEndVertex());
  // A deleted edge is accepted if it was to be removed itself or shares an end with one that was.
  // An edge two steps away makes the cut invalid.
  return std::all_of(deleted.begin(), deleted.end(), [&](QOREdge* edge) {
    return iRemoved.Locate(edge) || near.Locate(edge->GetStartVertex()) || near.Locate(edge->GetEndVertex());
  });
}

// ------------------------------------------------------------------ by the common line

bool QORhvoSplitImp::RunRobustSplit() {
  const QORListPtrQORBody wires = CreateIntersectionWires();
  // This way needs cells to remove, so a split by side has no robust fallback.
  if (!wires.Size() || !cellsToRemove.Size()) return false;
  QORBody* const toRemove = QORhvoUtil::CreateDomainsBody(_context, cellsToRemove);
  _context.AddBodyToClean(toRemove);
  auto journal = std::make_unique<QORVUXJournalList>(_context.GetConfiguration());
  QORBody* current = bodyToSplit;
  for (QORBody* wire : wires) {
    QORListPtrQORCell left;
    // Earlier cuts may have replaced the cells. The images come from the gathered journal, and the
    // cell itself is added for the case that no cut has touched it; the test against the current
    // body then drops what is out of date.
    for (QORCell* cell : cellsToRemove) {
      QORhvoUtilJournal::GetAfterCellsFromJournal(cell, journal.get(), left);
      left.AppendUnique(cell);
    }
    QORListPtrQORCell here;
    for (QORCell* cell : left)
      if (cell->IsIn(current)) here.AppendUnique(cell);
    if (!here.Size()) break;  // all gone

    // Each cut has its own journal, merged only on success, so that a rejected cut leaves no trace
    // in the gathered one.
    auto cut = std::make_unique<QORVUXJournalList>(_context.GetConfiguration());
    QORBody* part = nullptr;
    const auto error = QORTry([&] {
      QORBody* const splitting = CreateSplitingWire(wire, toRemove);
      const std::unique_ptr<QORHybSplit> split(QORCreateTopSplitShellWithKeepRemove(
          _context.GetFactory(), _context.GetData(cut.get()), current, splitting, QORHybTangentExtrapolation));
      split->SetSelectedCells(here, {});
      split->Run();
      part = split->GetResult();
    });
    if (error) QORhvoTrace() << "HybridVariableOffset Error - QORhvoSplitImp::CreateRobustResult\n";
    // The empty list limits the check to the number of faces and the area. A wire that fails is
    // skipped and the next one cuts the same current body.
    if (!part || !IsSplitResultValid(current, part, {}, cut.get())) {
      _context.RemoveObject(part);
      continue;
    }
    journal->InsertJournal(cut.release());
    // Bodies between two cuts are ours to clean; the input body is not.
    if (current != bodyToSplit) _context.AddBodyToClean(current);
    current = part;
  }
  // No wire has cut anything. An error left by the simple split is kept; otherwise one is built
  // that shows the edges of the wires.
  if (current == bodyToSplit) {
    if (!_error) {
      QORListPtrQORCell edges;
      for (QORBody* wire : wires) wire->GetCells(1, edges);
      _error.reset(QORCreateError(QORhvoSplitFails, _context.GetFactory(), edges));
    }
    return false;
  }
  _Result = current;
  _journal = std::move(journal);
  _error.reset();
  return true;
}

// Without what only runs along the border of the body: it cuts nothing.
QORListPtrQORBody QORhvoSplitImp::CreateIntersectionWires() {
  QORBody* common = nullptr;
  const auto error = QORTry([&] { common = QORhvoUtil::Intersect(_context, bodyToSplit, cuttingBody); });
  if (error) QORhvoTrace() << "HybridVariableOffset Error - QORhvoSplitImp::CreateIntersectWireBody\n";
  QORListPtrQORBody wires;
  if (!common) return wires;
  _context.AddBodyToClean(common);
  QORListPtrQORCell edges, cutting;
  common->GetCells(1, edges);
  for (QORCell* edge : edges) {
    QORListPtrQORCell supports;
    edge->GetSupports(bodyToSplit, supports);
    // An edge of the common line is dropped if it lies on an edge that the body uses once, which
    // is a border edge.
    if (std::none_of(supports.begin(), supports.end(), [&](QORCell* support) {
          return support->CastToEdge() && support->CastToEdge()->GetNbUses(bodyToSplit) == 1;
        }))
      cutting.Append(edge);
  }
  if (!cutting.Size()) return wires;
  QORBody* const left = cutting.Size() == edges.Size() ? common : QORhvoUtil::CreateDomainsBody(_context, cutting);
  // Domains count from 1. Each wire gets a body of its own, which is why the methods below can
  // read GetDomain(1) as the whole wire.
  for (int i = 1; i <= left->GetNbDomains(); i++)
    if (left->GetDomain(i)->CastToWire()) wires.Append(QORhvoUtil::CreateBodyFromDomain(_context, left->GetDomain(i)));
  for (QORBody* wire : wires) _context.AddBodyToClean(wire);
  if (_context.GetPilot().RobustSplitDiagnosis >= 3) RemoveDanglingWire(wires);
  return wires;
}

// Where three wires meet, the shortest does not belong to the cut.
void QORhvoSplitImp::RemoveDanglingWire(QORListPtrQORBody& ioWires) const {
  if (ioWires.Size() < 3) return;
  // The loop runs over a copy because wires are taken out of ioWires meanwhile; the meeting wires
  // are sought among those that remain.
  const QORListPtrQORBody all = ioWires;
  for (QORBody* wire : all)
    for (QORVertex* end :
         {wire->GetDomain(1)->CastToWire()->GetVertex(0),
          wire->GetDomain(1)->CastToWire()->GetVertex(wire->GetDomain(1)->CastToWire()->GetNbEdges())}) {
      std::vector<QORBody*> meeting;
      for (QORBody* other : ioWires)
        if (end->IsIn(other)) meeting.push_back(other);
      // With lengths 5, 8 and 2 at one vertex the wire of 2 goes. The two others then no longer
      // count as three, so nothing more is removed there. Four wires at a vertex are left alone.
      if (meeting.size() == 3)
        ioWires.RemoveValue(*std::min_element(meeting.begin(), meeting.end(), [&](QORBody* a, QORBody* b) {
          return QORhvoUtil::ComputeBodyLength(a) < QORhvoUtil::ComputeBodyLength(b);
        }));
    }
}

// Lengthens an open wire at both ends up to the border, so that it can part the body. A closed
// wire, or one that needs no addition, is returned itself and not as a copy.
QORBody* QORhvoSplitImp::CreateSplitingWire(QORBody* iWire, QORBody* iToRemove) {
  if (QORhvoUtil::IsClosed(iWire)) return iWire;
  QORVertex* ends[2];
  QORMathVector tangents[2];
  iWire->GetDomain(1)->CastToWire()->GetExtremities(ends[0], ends[1], &tangents[0], &tangents[1]);
  QORListPtrQORBody parts;
  parts.Append(iWire);
  // Both tangents follow the wire, so the one at the start is turned round to point outwards: a
  // wire along +X is continued towards -X at its start and +X at its end.
  for (int end : {0, 1})
    if (QORBody* const way = CreateWireToBorder(ends[end], end ? tangents[1] : -tangents[0], iToRemove))
      parts.Append(way);
  if (parts.Size() == 1) return iWire;
  QORBody* const splitting = QORhvoUtilOperator::RunAssemble(_context, parts, _context.GetResolution(), nullptr);
  _context.AddBodyToClean(splitting);
  return QORhvoNeeded(splitting);
}

// Straight on, or square to the wire towards what is to go: the shorter way.
QORBody* QORhvoSplitImp::CreateWireToBorder(QORVertex* iEnd, const QORMathVector& iOutwards, QORBody* iToRemove) {
  QORMathPoint place;
  iEnd->GetMathPoint(place);
  QORBody* const point = QORCreateVertex(_context.GetFactory(), _context.GetData(), place);
  _context.AddBodyToClean(point);
  const QORListPtrQORFace all = bodyToSplit->GetFaces();
  QORSurParam at;
  QORCrvParam onEdge;
  QOREdge* edge = nullptr;
  int face = 0;
  QORListPtrQORCell vertices;
  point->GetCells(0, vertices);
  QORSearchPointOnFaces(_context.GetFactory(), _context.GetData(), all, vertices[1]->CastToVertex(), at, face, onEdge,
                        edge);
  // The face index counts from 1, so 0 means that the point was found on no face; then too there
  // is nothing to add.
  if (!face || (edge && edge->GetNbUses(bodyToSplit) == 1)) return nullptr;  // it ends on the border already

  QORMathVector normal;
  all[face]->GetSurface()->EvalNormal(at, normal);
  // The product of the normal and the outward direction lies in the surface, square to the wire,
  // but its sign is arbitrary. With normal Z and outward X it is +Y; if the nearest point to
  // remove lies at -5 along Y, the product below is negative and the direction becomes -Y.
  QORMathVector square = normal ^ iOutwards;
  const std::unique_ptr<QORDistancePointBody> nearest(QORCreateDistancePointBody(iToRemove, _context.GetData()));
  nearest->SetPoint(place);
  nearest->Run();
  QORMathPoint foot;
  nearest->GetClosestPoint(foot);
  if (square * (foot - place) < 0) square = -square;
  QORBody* shortest = nullptr;
  double least = 0;
  for (const QORMathVector& way : {iOutwards, square}) {
    QORBody* const wire = QORhvoUtilOperator::RunExtrapolDirOnShell(_context, point, way, bodyToSplit);
    if (!wire) continue;
    _context.AddBodyToClean(wire);
    const double length = QORhvoUtil::ComputeBodyLength(wire);
    // The comparison is strict, so the straight way wins a tie. If neither direction gives a wire,
    // null is returned and that end stays as it is.
    if (!shortest || length < least) shortest = wire, least = length;
  }
  return shortest;
}

void QORhvoSplitImp::Dump(QORVUXOutput& ioOut) const {
  ioOut << "# -----------------------------\n#             HVOSplit         \n# -----------------------------\n"
        << "BodyToSplit = tag" << bodyToSplit->GetPersistentTag() << "\nCuttingBody = tag"
        << cuttingBody->GetPersistentTag() << "\nSideSelectMode = ";
  // A side of 0 is printed as set, although Run treats it like no side and then demands cells to
  // remove.
  if (sideSelect)
    ioOut << "TRUE\nSideSelect = "
          << (*sideSelect == 0   ? "BOTH_SIDES"
              : *sideSelect == 1 ? "POSITIVE_POSITIVE_SIDE"
              : *sideSelect == 4 ? "NEGATIVE_NEGATIVE_SIDE"
                                 : "Wrong Input !!!");
  else
    ioOut << "FALSE";
  ioOut << "\nNoExtrapolationCase = " << (noExtrapolationCase ? "TRUE" : "FALSE")
        << "\nCellsToRemoveMode = " << (cellsToRemove.Size() ? "TRUE" : "FALSE") << "\n";
  if (cellsToRemove.Size()) QORkyvUtilDebug::DumpList(cellsToRemove, "CellsToRemoveList", ioOut);
  ioOut << "\n";
}
