#include "Draft/DraftSpots.h"

#include <BRepBndLib.hxx>
#include <BRep_Tool.hxx>
#include <Bnd_Box.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <cmath>
#include <gp_Trsf.hxx>
#include <tuple>
#include <utility>
#include <vector>

#include "Cut/SolidBoolean.h"
#include "Draft/DraftCosts.h"
#include "Draft/DraftMemory.h"
#include "Geometry/OcctBoxes.h"
#include "Ground/GeometryBytes.h"
#include "Ground/ShapeGroups.h"
#include "Maths/Tolerance.h"

namespace drafts {

namespace {

/// An exact box takes long on curved faces: only those are looked at whose rough one reaches beyond all others.
std::pair<double, double> HeightsOf(const TopoDS_Shape& iUpright) {
  constexpr double kSame = 1e-6;
  const QORShapes faces = cutting::CellsOf(iUpright, TopAbs_FACE);
  double ends[2] = {1e100, 1e100};  // lowest height, highest one with the opposite sign
  for (const TopoDS_Shape& vertex : cutting::CellsOf(iUpright, TopAbs_VERTEX)) {
    const double height = BRep_Tool::Pnt(TopoDS::Vertex(vertex)).Z();
    ends[0] = std::min(ends[0], height), ends[1] = std::min(ends[1], -height);
  }
  const auto endOf = [](const Bnd_Box& iBox, int iEnd) { return iEnd ? -iBox.CornerMax().Z() : iBox.CornerMin().Z(); };
  std::vector<Bnd_Box> boxes(faces.size());
  for (size_t i = 0; i < faces.size(); i++) QORAddBox(faces[i], boxes[i]);
  for (const int end : {0, 1}) {
    std::vector<std::pair<double, size_t>> reaches;
    for (size_t i = 0; i < faces.size(); i++) reaches.push_back({endOf(boxes[i], end), i});
    std::sort(reaches.begin(), reaches.end());
    for (const auto& [reach, face] : reaches) {
      if (reach > ends[end] - kSame) break;
      Bnd_Box exact;
      BRepBndLib::AddOptimal(faces[face], exact, false, false);
      ends[end] = std::min(ends[end], endOf(exact, end));
    }
  }
  return {ends[0], -ends[1]};
}

double CostOfCutting(const TopoDS_Shape& iSolid, const QORShapes& iColumns) {
  std::vector<Bnd_Box> boxes(iColumns.size());
  for (size_t i = 0; i < iColumns.size(); i++) BRepBndLib::Add(iColumns[i], boxes[i], false);
  double cost = 0;
  for (const TopoDS_Shape& face : cutting::CellsOf(iSolid, TopAbs_FACE)) {
    Bnd_Box own;
    BRepBndLib::Add(face, own, false);
    cost += kColumns.Of(IsFree(face)) *
            double(std::ranges::count_if(boxes, [&](const Bnd_Box& box) { return !box.IsOut(own); }));
  }
  return cost;
}

/// Round after round cuts the same solid.
struct KnownHeights {
  TopoDS_Shape solid;
  gp_Dir up;
  std::pair<double, double> heights;
};

/// The same places come again where some walls turn in another way.
struct KnownColumns {
  TopoDS_Shape solid;
  Columns columns;
  /// Their histories hold the whole cut, whose size nobody knows: some few of them are all that is kept.
  size_t CountBytes() const { return QORMostKeptBytes / 8; }
};

/// Where columns stand in a solid, and how wide the least of them are.
struct Ground {
  Ground(const TopoDS_Shape& iSolid, const Terms& iTerms)
      : frame(gp_Pnt(), iTerms.up), slope(1.01 * std::tan(iTerms.angle)) {
    gp_Trsf upright;
    upright.SetTransformation(frame);
    KnownHeights none, &known = QORRunOfThread() ? QORKeptForRun<KnownHeights>() : none;
    if (!known.solid.IsSame(iSolid) || !known.up.IsEqual(iTerms.up, 0))
      known = {iSolid, iTerms.up, HeightsOf(iSolid.Moved(TopLoc_Location(upright)))};
    std::tie(low, high) = known.heights;
    room = 2 * (high - low) * slope + 20 * QORResolution;
  }
  gp_Ax3 frame;
  double slope, low, high, room;
};

struct Column {
  Plot plot;  // at its foot
  double foot;
};

/// From each spot, or the lowest of those near each other, up to above the part.
std::vector<Column> ColumnsOver(const std::vector<gp_Pnt>& iSpots, const Ground& iGround, double iRoom) {
  gp_Trsf upright;
  upright.SetTransformation(iGround.frame);
  const auto [low, high] = std::pair(iGround.low, iGround.high);
  std::vector<gp_Pnt> seen;
  std::vector<Plot> plots;
  for (const gp_Pnt& spot : iSpots) {
    seen.push_back(spot.Transformed(upright));
    // Walls move the less, the nearer a place lies to the height about which they turn: the top, or the bottom.
    const double share = std::max(high - seen.back().Z(), seen.back().Z() - low) / (high - low);
    plots.emplace_back().Add(seen.back().X(), seen.back().Y(), share * iRoom);
  }
  std::vector<Column> columns;
  // Columns that are apart at their feet must not run into each other farther up.
  const double widening = (high - low + 2 * iRoom) * iGround.slope;
  for (Plot& plot : plots) plot = plot.Grown(widening);
  for (const Plot& above : Joined(plots)) {
    const Plot plot = above.Grown(-widening);
    double foot = high;
    for (const gp_Pnt& spot : seen)
      if (plot.Holds(spot.X(), spot.Y())) foot = std::min(foot, spot.Z() - iRoom);
    if (foot < low + iRoom) foot = low - iRoom;
    columns.push_back({plot, foot});
  }
  return columns;
}

Columns CutAnew(const TopoDS_Shape& iSolid, const std::vector<gp_Pnt>& iSpots, const Terms& iTerms, double iWidth,
                double iMost) {
  const Ground ground(iSolid, iTerms);
  double cost = 0;
  // Where a side of a column happens to touch the part others may do better.
  for (const double width : {1., 1.2, 1.5}) {
    if (width < iWidth) continue;
    QORShapes columns;
    const double top = ground.high + width * ground.room;
    for (const Column& column : ColumnsOver(iSpots, ground, width * ground.room))
      columns.push_back(
          SolidOn(ground.frame, column.plot.Grown((top - column.foot) * ground.slope), top, column.foot, ground.slope));
    if (std::ranges::any_of(columns, &TopoDS_Shape::IsNull)) break;
    const double next = CostOfCutting(iSolid, columns);
    if (cost + next > iMost) break;
    cost += next;
    const cutting::Halves cut = cutting::Parted(iSolid, cutting::Together(columns), QORResolution);
    if (!cut.outside.shape.IsNull()) return {cut.within, cut.outside, width, cost};
  }
  return {{}, {}, iWidth, cost};
}

}  // namespace

Columns CutRound(const TopoDS_Shape& iSolid, const std::vector<gp_Pnt>& iSpots, const Terms& iTerms, double iWidth,
                 double iMost) {
  Mark mark;
  mark << iTerms.up.XYZ() << iTerms.angle << iWidth;
  for (const gp_Pnt& spot : iSpots) mark << spot.XYZ();
  if (const KnownColumns* const known = Recall<KnownColumns>(mark); known && known->solid.IsSame(iSolid))
    return {known->columns.columns, known->columns.rest, known->columns.width, 0};
  const Columns columns = CutAnew(iSolid, iSpots, iTerms, iWidth, iMost);
  if (columns.cost > 0) Keep(mark, KnownColumns{iSolid, columns});
  return columns;
}

}  // namespace drafts
