/*
 * Orders records by their coordinates within a tolerance, and computes mean points. The records
 * are sorted by one coordinate, runs of nearly equal values are sorted again by the next one, and
 * so on down to the third. The coordinate stored in each record tells the comparison which value
 * to read, so it is shared state that must be set before sorting or splitting. The final order is
 * given as positions in the caller's list, counted from 1.
 */
#include "AutoBase/EdgeReferenceData.h"

#include <cmath>
#include <vector>

#include "Topology/Objects.h"

using Record = QORAutoBaseEdgeReferenceData;
using Records = QORListPtrQORAutoBaseEdgeReferenceData;

static double ValueOf(const Record* iRecord) {
  if (!iRecord || iRecord->coordinate < 1 || iRecord->coordinate > 3) QORVUXnull("a record without a coordinate");
  return iRecord->point[iRecord->coordinate - 1];
}

int Record::CompareValues(Record* iFirst, Record* iSecond) {
  const double first = ValueOf(iFirst), second = ValueOf(iSecond);
  // The comparison is exact. A tolerance here would not be transitive and could not serve as a
  // sort order, so it is applied afterwards, when the sorted list is split.
  return first == second ? 0 : first < second ? -1 : 1;
}

// Cuts off the first run of close values. With a tolerance of 0.01, the values 0, 5, 5.001, 9 give
// 0 before, 5 and 5.001 as the run, and 9 as the rest. Only neighbours are compared, so a long run
// may span more than the tolerance.
void Record::SplitByTolerance(const Records& iSorted, Records& oBefore, Records& oRun, Records& oRest,
                              double iTolerance) {
  oBefore.RemoveAll(), oRun.RemoveAll(), oRest.RemoveAll();
  const int count = iSorted.Size();
  // Reads the record after i, so i must be below the count; both loops test that first.
  const auto gap = [&](int i) { return std::abs(ValueOf(iSorted[i + 1]) - ValueOf(iSorted[i])); };
  int i = 1;
  for (; i <= count && !(i < count && gap(i) < iTolerance); i++) oBefore.Append(iSorted[i]);
  for (; i <= count; i++) {
    oRun.Append(iSorted[i]);
    // A gap of exactly the tolerance does not start a run, but does not end one either.
    if (i < count && gap(i) > iTolerance) {
      i++;
      break;
    }
  }
  for (; i <= count; i++) oRest.Append(iSorted[i]);
}

void Record::Order(const Records& iRecords, Records& oOrdered, double iTolerance, int iLevel) {
  Records sorted = iRecords;
  for (Record* record : sorted) QORVUXCheck(record)->coordinate = iLevel;
  sorted.QuickSort(CompareValues);
  oOrdered.RemoveAll();
  if (iLevel >= 3) {
    oOrdered = sorted;
    return;
  }
  // Each round moves at least one record into the part before or into the run, so the list shrinks
  // until it is empty.
  while (sorted.Size()) {
    Records before, run, rest, ordered;
    SplitByTolerance(sorted, before, run, rest, iTolerance);
    oOrdered.Append(before);
    if (run.Size()) Order(run, ordered, iTolerance, iLevel + 1);
    oOrdered.Append(ordered);
    sorted = rest;
    for (Record* record : sorted) record->coordinate = iLevel;
  }
}

void Record::ComputeOrder(const Records& iRecords, QORRawCollint& oPositions, double iTolerance) {
  // The numbers are set before sorting, so that each record still tells where it came from. First
  // coordinates 7, 2, 5, further apart than the tolerance, give the positions 2, 3, 1.
  for (int i = 1; i <= iRecords.Size(); i++) QORVUXCheck(iRecords[i])->number = i;
  Records ordered;
  Order(iRecords, ordered, iTolerance);
  oPositions.RemoveAll(QORCollec::ReleaseMemory);
  for (const Record* record : ordered) oPositions.Append(record->number);
}

static QORMathPoint Mean(const std::vector<QORMathPoint>& iPoints) {
  // Points are summed as vectors from the default point. An empty list gives that default point
  // and avoids a division by zero.
  QORMathVector sum;
  for (const QORMathPoint& point : iPoints) sum += point - QORMathPoint();
  return iPoints.empty() ? QORMathPoint() : QORMathPoint() + sum / double(iPoints.size());
}

void Record::ComputePointsBarycenter(QORMathPoint& oPoint, const Records& iRecords) {
  std::vector<QORMathPoint> points;
  for (const Record* record : iRecords) points.push_back(QORVUXCheck(record)->point);
  oPoint = Mean(points);
}

void Record::ComputeCellsBarycenter(QORMathPoint& oPoint, QORBody* iBody, const QORListPtrQORCell& iCells) {
  QORListPtrQORCell cells = iCells;
  // An empty list stands for all cells of dimension 0 of the body; the body is needed only in this
  // case.
  if (!cells.Size()) QORVUXCheck(iBody)->GetCells(0, cells);
  std::vector<QORMathPoint> points;
  for (QORCell* cell : cells) {
    points.emplace_back();
    QORVUXCheck(cell)->GetReferencePoint(points.back());
  }
  oPoint = Mean(points);
}
