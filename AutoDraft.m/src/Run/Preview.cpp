#include "Run/Preview.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "AutoBase/Debug.h"
#include "Base/Trace.h"
#include "Topology/Objects.h"
#include "Walls/DraftShell.h"

namespace {

struct Row {
  std::vector<QORMathPoint> points;
  QORMathVector normal;
  bool IsClosed(double iTolerance) const { return (points.front() - points.back()).Norm() <= iTolerance; }
  void Reverse() { std::ranges::reverse(points); }
};

/// Rows that go on into each other become one.
void Join(std::vector<Row>& ioRows, double iTolerance) {
  const auto meet = [&](const QORMathPoint& a, const QORMathPoint& b) {
    return std::abs(a[0] - b[0]) <= iTolerance && (a - b).Norm() <= iTolerance;  // each is asked about all others
  };
  for (size_t i = 0; i < ioRows.size(); i++)
    for (size_t j = i + 1; j < ioRows.size() && !ioRows[i].IsClosed(iTolerance); j++) {
      Row &row = ioRows[i], &other = ioRows[j];
      if (other.IsClosed(iTolerance)) continue;
      if (meet(row.points.front(), other.points.front()) || meet(row.points.front(), other.points.back()))
        row.Reverse();
      if (meet(row.points.back(), other.points.back())) other.Reverse();
      if (!meet(row.points.back(), other.points.front())) continue;
      row.points.insert(row.points.end(), other.points.begin() + 1, other.points.end());
      ioRows.erase(ioRows.begin() + std::ptrdiff_t(j));
      j = i;  // those passed over may go on now
    }
}

}  // namespace

std::vector<QORDraftLine> FindLinesOf(const DraftedSide& iSide, QORBody* iHalf, const DraftSettings& iSettings,
                                      QORVUXJournalList& iJournal) {
  std::vector<QORDraftLine> lines;
  const QORListPtrQORFace walls = QORAutoDraftShell(iHalf, iSettings.pulling, iSettings.angle).GetWalls();
  for (QORBody* solid : iSide.solids) {
    // Some of what hangs from bent borders leans by a little more than the angle.
    const QORAutoDraftShell faces(solid, iSettings.pulling, iSettings.angle);
    QORListPtrQORFace inclined = iSide.inclined;
    inclined.Append(iSide.fromBelow);
    for (QORFace* wall : ImagesOf(walls, iJournal, solid))
      if (faces.ComputeFaceMoldability(wall) == QORMoldable) inclined.AppendUnique(wall);
    std::ranges::move(QORFindDraftLines(solid, inclined, QORMathDirection(iSettings.pulling),
                                        iSettings.adds ? QORWallDraft::Add : QORWallDraft::Remove),
                      std::back_inserter(lines));
  }
  return lines;
}

void BuildPreview(const std::vector<QORDraftLine>& iLines, double iTolerance, QORListPtrQORAutoBaseScan& ioScans) {
  std::vector<Row> rows[3];
  for (const QORDraftLine& line : iLines) rows[line.kind - 1].push_back({line.points, line.normal});
  for (const int kind : {QORDraftLine::Neutral, QORDraftLine::Reflect, QORDraftLine::Landing}) {
    Join(rows[kind - 1], iTolerance);
    ioScans.Append(new QORAutoBaseScan(QORAutoBaseScan::ScanType(kind)));
    for (const Row& row : rows[kind - 1]) {
      for (const QORMathPoint& point : row.points) ioScans[kind]->AddPoint(point, row.normal);
      ioScans[kind]->EndOfScan();
    }
  }
  if (!QORAUTOOPDEBUG::IsDumpPreviewEnabled()) return;
  constexpr const char* kNames[] = {"NeutralDraftWire", "ReflectDraftWire", "LimitingWire"};
  for (int i = 0; i < 3; i++) ioScans[i + 1]->GenerateCode(QORVUXOutput::GetOut(), kNames[i]);
}
