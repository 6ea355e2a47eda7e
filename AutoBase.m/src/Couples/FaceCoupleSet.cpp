#include "AutoBase/FaceCoupleSet.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>

#include "Persistence/PersistentBody.h"
#include "Topology/Objects.h"

QORVUXImplementMetaClass(QORAutoBaseFaceCoupleSet, QOROracleObject);
QORVUXImplementMetaClass(QORAutoBasePartingContact, QOROracleObject);

// ------------------------------------------------------------------ faces by number

void QORAutoBaseFaceCoupleSet::Clear() {
  for (QORFace* face : _faces) face->Release();
  _faces.RemoveAll(QORCollec::ReleaseMemory);
  _numbers.RemoveAll(QORCollec::ReleaseMemory);
}
void QORAutoBaseFaceCoupleSet::SetFaces(const QORListPtrQORFace& iFaces, const QORRawCollint& iNumbers) {
  for (QORFace* face : iFaces) QORVUXCheck(face)->AddRef();
  Clear();
  _faces = iFaces, _numbers = iNumbers;
}
bool QORAutoBaseFaceCoupleSet::ContainsAnyFace(const QORListPtrQORFace& iFaces) const {
  return std::any_of(iFaces.begin(), iFaces.end(), [&](const QORFace* iFace) { return _faces.Locate(iFace) > 0; });
}
bool QORAutoBaseFaceCoupleSet::ContainsAnyPersistentCell(const QORListPtrQORPersistentFace& iNames) const {
  return std::any_of(_faces.begin(), _faces.end(), [&](QORFace* iFace) {
    QORListPtrQORPersistentFace names;
    QORPersistentFace::GetPersistentFaceListFromQORFace(GetOracle()->GetPersistentCellFactory(), iFace, names);
    return std::any_of(names.begin(), names.end(), [&](QORPersistentFace* iName) { return iNames.Locate(iName) > 0; });
  });
}
bool QORAutoBaseFaceCoupleSet::AreCoupled(const QORListPtrQORFace& iOnes, const QORListPtrQORFace& iOthers) const {
  std::unordered_set<int> opposite;  // a face may belong to several couples
  for (int i = 1; i <= _faces.Size(); i++)
    if (iOnes.Locate(_faces[i])) opposite.insert(-_numbers[i]);
  for (int i = 1; i <= _faces.Size() && !opposite.empty(); i++)
    if (opposite.contains(_numbers[i]) && iOthers.Locate(_faces[i])) return true;
  return false;
}

// ------------------------------------------------------------------ edges in order

using Record = QORAutoBaseEdgeReferenceData;
using Records = QORListPtrQORAutoBaseEdgeReferenceData;

static double ValueOf(const Record* iRecord) {
  if (!iRecord || iRecord->coordinate < 1 || iRecord->coordinate > 3) QORVUXnull("a record without a coordinate");
  return iRecord->point[iRecord->coordinate - 1];
}

int Record::CompareValues(Record* iFirst, Record* iSecond) {
  const double first = ValueOf(iFirst), second = ValueOf(iSecond);
  return first == second ? 0 : first < second ? -1 : 1;
}

void Record::SplitByTolerance(const Records& iSorted, Records& oBefore, Records& oRun, Records& oRest,
                              double iTolerance) {
  oBefore.RemoveAll(), oRun.RemoveAll(), oRest.RemoveAll();
  const int count = iSorted.Size();
  const auto gap = [&](int i) { return std::abs(ValueOf(iSorted[i + 1]) - ValueOf(iSorted[i])); };
  int i = 1;
  for (; i <= count && !(i < count && gap(i) < iTolerance); i++) oBefore.Append(iSorted[i]);
  for (; i <= count; i++) {
    oRun.Append(iSorted[i]);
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
  for (int i = 1; i <= iRecords.Size(); i++) QORVUXCheck(iRecords[i])->number = i;
  Records ordered;
  Order(iRecords, ordered, iTolerance);
  oPositions.RemoveAll(QORCollec::ReleaseMemory);
  for (const Record* record : ordered) oPositions.Append(record->number);
}

static QORMathPoint Mean(const std::vector<QORMathPoint>& iPoints) {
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
  if (!cells.Size()) QORVUXCheck(iBody)->GetCells(0, cells);
  std::vector<QORMathPoint> points;
  for (QORCell* cell : cells) {
    points.emplace_back();
    QORVUXCheck(cell)->GetReferencePoint(points.back());
  }
  oPoint = Mean(points);
}
