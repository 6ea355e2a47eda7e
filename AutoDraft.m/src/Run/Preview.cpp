#include "Run/Preview.h"

#include <algorithm>

#include "Operators/HangingWalls.h"
#include "Operators/Measure.h"
#include "Run/Sight.h"
#include "Topology/Objects.h"
#include "Walls/DraftShell.h"
#include "Walls/WallLedger.h"

namespace {

/// Walls that turn in their places, as far as they can.
struct Turned {
  std::vector<QORDraftLine> lines;
  QORListPtrQORFace left;
  double areaLeft = 0;
};

Turned Turn(const QORAutoDraftTool& iSettings, const MoldHalf& iHalf, const QORListPtrQORFace& iFromBelow,
            const QORListPtrQORFace& iResting) {
  QORWallDraft draft(iHalf.solid->GetFactory(), QORTopData(), iHalf.solid, iSettings.pulling, iSettings.angle,
                     iSettings.adds ? QORWallDraft::Add : QORWallDraft::Remove);
  draft.KeepFaces(iResting);
  draft.SetFromBelow(iFromBelow);
  draft.SetPatience(iHalf.patience);
  Turned turned{draft.Sketch(), {}};
  iHalf.patience = draft.GetPatience();
  for (const QORDraftRefusal& refusal : draft.GetRefusals())
    iHalf.ledger.Add(refusal.wall, {WallLedger::Turning, refusal.why, refusal.isOfTime});
  for (const QORDraftRefusal& left : draft.GetLeft()) turned.left.AppendUnique(left.wall);
  turned.areaLeft = AreaOf(turned.left);
  return turned;
}

void Hang(const QORAutoDraftTool& iSettings, QORBody* iSolid, const QORListPtrQORFace& iWalls,
          std::vector<QORDraftLine>& ioLines) {
  if (!iWalls.Size()) return;
  const QORHangingWalls hanging(iSolid->GetFactory(), QORTopData(), iSolid, iWalls, iSettings.pulling, iSettings.angle,
                                iSettings.adds);
  for (QORDraftLine& line : hanging.Sketch()) ioLines.push_back(std::move(line));
}

struct Row {
  std::vector<QORMathPoint> points;
  QORMathVector normal;
  bool IsClosed(double iTolerance) const { return (points.front() - points.back()).Norm() <= iTolerance; }
  void Reverse() { std::ranges::reverse(points); }
};

/// Rows that go on into each other become one.
void Join(std::vector<Row>& ioRows, double iTolerance) {
  const auto meet = [&](const QORMathPoint& a, const QORMathPoint& b) { return (a - b).Norm() <= iTolerance; };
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

void SketchHalf(const QORAutoDraftTool& iTool, const MoldHalf& iHalf, std::vector<QORDraftLine>& ioLines) {
  const WallPlan plan(iTool, iHalf);
  const double worth = 1e-4 * (AreaOf(iHalf.faces.GetWalls()) + AreaOf(plan.leaning));
  QORListPtrQORFace uneven = FindUnevenWalls(iTool, iHalf.solid, plan.turning), held = plan.staying;
  held.Append(uneven);
  // In the order in which the draft tries them.
  bool hangs = SavesMatterFirst(iHalf.solid) && uneven.Size();
  Turned turned = Turn(iTool, iHalf, plan.fromBelow, hangs ? held : plan.staying);
  if (uneven.Size() && turned.areaLeft > worth)
    if (Turned other = Turn(iTool, iHalf, plan.fromBelow, hangs ? plan.staying : held);
        other.areaLeft < turned.areaLeft - worth)
      turned = std::move(other), hangs = !hangs;
  if (!hangs) uneven.RemoveAll();
  QORListPtrQORFace hung = plan.leaning, hungBelow = plan.unevenBelow;
  hung.Append(uneven);
  // Of walls that cannot turn few can hang: they are shown only where nothing else is.
  if (turned.lines.empty())
    for (QORFace* left : turned.left) (iHalf.fromBelow.Locate(left) ? hungBelow : hung).AppendUnique(left);
  if (iHalf.hasRounds) {
    const QORListPtrQORFace round = FindRoundBodies(iHalf.faces, iHalf.solid, plan.staying, false);
    if (round.Size())
      for (const Sight sight(iHalf.solid, iTool.pulling); QORFace * face : round)
        if (!sight.IsCovered(face)) hung.Append(face);
  }
  ioLines.insert(ioLines.end(), turned.lines.begin(), turned.lines.end());
  Hang(iTool, iHalf.solid, hung, ioLines);
  Hang(FromBelow(iTool), iHalf.solid, hungBelow, ioLines);
}

void FillScans(const std::vector<QORDraftLine>& iLines, double iTolerance, const QORListPtrQORAutoBaseScan& iScans) {
  std::vector<Row> rows[3];
  for (const QORDraftLine& line : iLines) rows[line.kind - 1].push_back({line.points, line.normal});
  for (const int kind : {QORDraftLine::Neutral, QORDraftLine::Reflect, QORDraftLine::Landing}) {
    Join(rows[kind - 1], iTolerance);
    for (const Row& row : rows[kind - 1]) {
      for (const QORMathPoint& point : row.points) iScans[kind]->AddPoint(point, row.normal);
      iScans[kind]->EndOfScan();
    }
  }
}
