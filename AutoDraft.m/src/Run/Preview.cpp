#include "Run/Preview.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <optional>
#include <span>
#include <utility>

#include "AutoBase/Debug.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Operators/HangingWalls.h"
#include "Run/HalfDraft.h"
#include "Run/WallReading.h"
#include "Topology/Objects.h"
#include "Walls/DraftShell.h"
#include "Walls/WallLedger.h"

namespace {

void Hang(const DraftSettings& iSettings, QORBody* iSolid, const QORListPtrQORFace& iWalls, double iShare,
          double iForWedges, std::vector<QORDraftLine>& ioLines) {
  if (!iWalls.Size()) return;
  QORHangingWalls hanging(iSolid->GetFactory(), QORTopData(), iSolid, iWalls, iSettings.pulling, iSettings.angle,
                          iSettings.adds);
  hanging.SetBudget(BudgetToHang(iShare));
  hanging.SetBudgetForWedges(iForWedges);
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

/// The other half of the mold, for walls that wait for it.
struct OtherHalf {
  OtherHalf(const DraftSettings& iSettings, const MoldHalf& iHalf, const QORListPtrQORFace& iWaiting)
      : settings(FromBelow(iSettings)),
        faces(iHalf.solid, settings.pulling, settings.angle),
        half{iHalf.solid,     faces, FindOthers(faces, iWaiting), {}, {}, iHalf.progress, iHalf.ledger, iHalf.budget,
             iHalf.forWedges, false} {}
  OtherHalf(const OtherHalf&) = delete;

  const DraftSettings settings;
  const QORAutoDraftShell faces;
  const MoldHalf half;
};

WallWay Choose(const DraftSettings& iSettings, const MoldHalf& iHalf, const WallPlan& iPlan,
               std::optional<WallWay>& oFromBelow) {
  const WallReading reading(iSettings, iHalf.solid, iPlan, iHalf.budget);
  if (!iPlan.fromBelow.Size() || !reading.TakesLong()) return reading.Choose();
  // What cannot turn without any others is mostly all that cannot turn with them.
  QORListPtrQORFace waiting = iPlan.unevenBelow;
  waiting.Append(iPlan.fromBelow);
  const OtherHalf other(iSettings, iHalf, waiting);
  const WallPlan below(other.settings, other.half);
  oFromBelow = WallReading(other.settings, iHalf.solid, below, iHalf.budget).Choose();
  const WallWay way = reading.Choose(reading.MayTurnFromBelow(*oFromBelow));
  if (way.takesFromBelow) oFromBelow.reset();
  return way;
}

using Moves = std::vector<std::pair<QORMathPoint, QORMathPoint>>;  // corners, with their new places

/// Lines that were found on the part as it is end at walls that have moved by then. What a corner does aside of its
/// line is no matter of that line.
void Prolong(const std::span<QORDraftLine>& ioLines, const Moves& iMoves, double iTolerance) {
  for (QORDraftLine& line : ioLines)
    for (const bool atEnd : {false, true}) {
      if (atEnd) std::ranges::reverse(line.points);
      QORMathPoint& end = line.points.front();
      const QORMathVector out = end - line.points[1];
      for (const auto& [from, to] : iMoves) {
        const QORMathVector way = to - from;
        if (std::abs(from[0] - end[0]) > iTolerance || (from - end).Norm() > iTolerance) continue;
        if ((way ^ out).Norm() > iTolerance * out.Norm() || -(way * out) >= out * out) continue;
        end = to;
        break;
      }
      if (atEnd) std::ranges::reverse(line.points);
    }
}

/// With the way of its walls, where that is known. Tells which corners move.
Moves Sketch(const DraftSettings& iSettings, const MoldHalf& iHalf, std::optional<WallWay> iWay,
             std::vector<QORDraftLine>& ioLines) {
  const WallPlan plan(iSettings, iHalf);
  std::optional<WallWay> fromBelow;
  const WallWay way = iWay ? *std::move(iWay) : Choose(iSettings, iHalf, plan, fromBelow);
  for (const QORDraftRefusal& refusal : way.refusals)
    iHalf.ledger.Add(refusal.wall, {WallLedger::Turning, refusal.why, refusal.isOfTime, refusal.inTheWay, refusal.where,
                                    refusal.keptBy});
  std::vector<QORDraftLine> lines = way.turning->FindLines(), others;
  iHalf.budget = way.turning->GetBudget();

  // Of walls that cannot turn those get wedges that can. Few hang on parts so large that they are sketched.
  QORListPtrQORFace hung = FindOpen(plan.leaning, iHalf.solid, iSettings.pulling), waiting = plan.unevenBelow;
  hung.Append(way.hanging);
  if (!way.takesFromBelow) waiting.Append(plan.fromBelow);
  QORListPtrQORFace wedged;
  if (!way.turning->MayCutColumns()) wedged = way.left;
  hung.Remove(waiting), wedged.Remove(waiting), wedged.Remove(hung);
  if (iHalf.hasRounds) {
    // Their turn comes when the walls at their ends are inclined: only those that stay keep them from it.
    QORListPtrQORFace round, staying = plan.staying;
    staying.Append(way.left);
    for (QORFace* face : FindRoundBodies(iHalf.faces, iHalf.solid, plan.staying, true))
      if (iHalf.faces.ComputeFaceMoldability(face) == QORPartlyMoldable && !IsBeside(iHalf.solid, face, staying))
        round.Append(face);
    const double walls = round.Size() ? AreaOf(iHalf.faces.GetWalls()) + AreaOf(plan.leaning) : 0;
    Hang(iSettings, iHalf.solid, FindWorthHanging(round, iHalf.solid, iSettings.pulling, walls), kMostShare, 0, others);
  }
  Hang(iSettings, iHalf.solid, hung, 1, 0, others);
  Hang(iSettings, iHalf.solid, wedged, 0, iHalf.forWedges, others);
  hung.Append(wedged);
  // Beside a wall that gets its own draft there is no line any more.
  QORListPtrQORFace inclined;
  for (const QORDraftLine& line : others)
    if (line.face && hung.Locate(line.face)) inclined.AppendUnique(line.face);
  std::erase_if(lines, [&](const QORDraftLine& line) { return line.face && inclined.Locate(line.face) > 0; });
  const double tolerance = 10 * iHalf.solid->GetFactory()->GetResolution();
  Moves moves = way.turning->FindMoved();
  Prolong(others, moves, tolerance);
  const size_t before = ioLines.size();
  for (std::vector<QORDraftLine>* found : {&lines, &others}) std::ranges::move(*found, std::back_inserter(ioLines));
  if (!waiting.Size()) return moves;
  iHalf.budget = std::max(iHalf.budget, kLeastForHalf * WorthOfWaiting(waiting, AreaOf(iHalf.faces.GetWalls())));
  const OtherHalf other(iSettings, iHalf, waiting);
  const size_t own = ioLines.size();
  const Moves below = Sketch(other.settings, other.half, std::move(fromBelow), ioLines);
  Prolong(std::span(ioLines).subspan(own), moves, tolerance);
  Prolong(std::span(ioLines).subspan(before, own - before), below, tolerance);
  std::ranges::copy(below, std::back_inserter(moves));
  return moves;
}

}  // namespace

void SketchHalf(const DraftSettings& iSettings, const MoldHalf& iHalf, std::vector<QORDraftLine>& ioLines) {
  Sketch(iSettings, iHalf, {}, ioLines);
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
