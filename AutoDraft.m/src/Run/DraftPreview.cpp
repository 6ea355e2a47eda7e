/*
 * Turns the borders between staying and inclined faces of a drafted body into point scans, one set
 * for each kind of line. ScanDraft asks Border for the kind of each edge of a staying face,
 * samples the edges into rows, lets Join chain rows that touch, and then writes them out. The kind
 * is also the index: rows sit at kind - 1, scans at kind, and 0 means the edge is no line.
 */
#include "Run/DraftPreview.h"

#include <algorithm>
#include <cmath>

#include "AutoBase/EdgePoints.h"
#include "Geometry/Factory.h"
#include "Geometry/Surfaces.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

namespace {

QORMathPoint InnerPoint(QORFace* iFace) {
  QORSurParam inside;
  QORMathPoint point;
  if (iFace->GetInnerParam(inside) >= 0) iFace->GetSurface()->EvalPoint(inside, point);
  return point;
}

/// What the border of a face that stays is to the inclined faces beside it.
class Border {
 public:
  Border(QORBody* iDrafted, const QORListPtrQORFace& iInclined, const QORMathDirection& iTowardsNeutral)
      : _drafted(iDrafted), _inclined(iInclined), _up(iTowardsNeutral) {}

  int KindOf(QOREdge* iEdge, QORFace* iFace) const {  // 0: no line
    QORFace* const beside = iEdge ? iFace->GetNeighbour(iEdge, _drafted) : nullptr;
    if (!beside || !_inclined.Locate(beside) || IsUpright(iFace)) return 0;
    QORMathPoint middle;
    if (QORTopTools::EvalMiddle(iEdge, middle) < 0) return 0;
    // Sees whether the edge lies behind the inclined face, counted along _up: with _up as +z, an
    // edge at z = 0 beside an inner point at z = 5 gives -5 and is a landing line. Otherwise the
    // sharpness decides.
    if ((middle - InnerPoint(beside)) * _up < 0) return LandingLine;
    QORTopSharpness meeting;
    iEdge->GetSharpness(QORTopData(), iFace, beside, meeting, QORTopTools::GetShell(_drafted, iFace));
    constexpr short kSmooth = 2;
    return meeting.kind == kSmooth ? ReflectLine : NeutralLine;
  }

 private:
  bool IsUpright(QORFace* iFace) const {  // inclined faces end beside a wall that stays, they do not land on it
    constexpr double kUpright = 1e-3;
    QORMathVector normal;
    // For a unit normal this allows about 0.06 degrees off upright. A face whose normal cannot be
    // evaluated does not count as upright.
    return QORTopTools::EvalNormalOnShell(iFace, normal, nullptr, QORTopTools::GetShell(_drafted, iFace)) >= 0 &&
           std::abs(normal * _up) < kUpright;
  }

  QORBody* _drafted;
  // Held by reference, so the list has to outlive the Border.
  const QORListPtrQORFace& _inclined;
  const QORMathDirection _up;
};

struct Row {
  std::vector<QORMathPoint> points;
  QORMathVector normal;
  // Needs at least one point; a row of a single point counts as closed.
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
      // Rows grow at their back only, so either may be turned first. For A-B and C-A the first
      // becomes B-A, the second A-C, and the joined row is B-A-C.
      if (meet(row.points.front(), other.points.front()) || meet(row.points.front(), other.points.back()))
        row.Reverse();
      if (meet(row.points.back(), other.points.back())) other.Reverse();
      if (!meet(row.points.back(), other.points.front())) continue;
      // Skips the first point of the other row, which the two share. The joined row keeps the
      // normal of the row it started from.
      row.points.insert(row.points.end(), other.points.begin() + 1, other.points.end());
      ioRows.erase(ioRows.begin() + std::ptrdiff_t(j));
      j = i;  // those passed over may go on now
    }
}

}  // namespace

void ScanDraft(QORBody* iDrafted, const QORListPtrQORFace& iInclined, const QORMathDirection& iTowardsNeutral,
               const QORListPtrQORAutoBaseScan& iScans) {
  const double resolution = iDrafted->GetFactory()->GetResolution();
  const Border border(iDrafted, iInclined, iTowardsNeutral);
  std::vector<Row> rows[3];
  for (QORFace* face : iDrafted->GetFaces()) {
    // Edges are taken from the staying side only, so a border is not recorded again from its
    // inclined face.
    if (iInclined.Locate(face)) continue;
    QORMathVector inward;
    QORTopTools::EvalNormalOnShell(face, inward, nullptr, QORTopTools::GetShell(iDrafted, face));
    QORListPtrQOREdge edges;
    QORTopTools::GetAllEdges(face, edges);
    for (QOREdge* edge : edges)
      if (const int kind = border.KindOf(edge, face))
        rows[kind - 1].push_back({QORPointsAlong(edge, 10 * resolution), -inward});
  }
  for (int kind : {NeutralLine, ReflectLine, LandingLine}) {
    Join(rows[kind - 1], resolution);
    for (const Row& row : rows[kind - 1]) {
      for (const QORMathPoint& point : row.points) iScans[kind]->AddPoint(point, row.normal);
      // Ends the scan after each row, so that rows which do not touch are not linked.
      iScans[kind]->EndOfScan();
    }
  }
}
