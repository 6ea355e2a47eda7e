/*
 * Finds faces on which the morphing left a bump or a dent, by comparing each face with its
 * deformed counterpart. Sample measures on a grid how far places moved along the normal of the
 * original face, and these heights are searched for extremes along rows and columns. Extremes are
 * followed inward from the border, and a marked inner place that stays unreached makes the face
 * bad. RunOperator keeps the grids with their marks, and GetVectorsBody draws them, so it has
 * something to show only after the run.
 */
#include "QORTopPolyMorphingDeformationCheckerImpl.h"

#include <algorithm>
#include <memory>

#include "Geometry/CurveMaking.h"
#include "Geometry/Factory.h"
#include "Geometry/Surfaces.h"
#include "Operators/Position.h"
#include "Operators/Utilities.h"
#include "Topology/BodyBuilding.h"
#include "Topology/ShapeUtilities.h"

namespace {

using Sample = QORPMDeformationSample;
using Grid = QORPMDeformationGrid;
using Line = std::vector<std::pair<int, int>>;  // places of a grid

/// Marks the highest and the lowest places of a line, unless it is flat.
void MarkExtremes(Grid& ioGrid, const Line& iLine, double iFlat) {
  double low = 0, high = 0;
  bool isFirst = true;
  for (const auto& [row, column] : iLine) {
    const double height = ioGrid.At(row, column).height;
    low = isFirst ? height : std::min(low, height), high = isFirst ? height : std::max(high, height);
    isFirst = false;
  }
  // With a limit of 0.2, heights 0, 0.1, 2.9 and 3 mark the first two as lowest and the last two
  // as highest. A line whose spread is within the limit gets no marks, and neither does an empty
  // one.
  if (high - low <= iFlat) return;
  for (const auto& [row, column] : iLine) {
    Sample& sample = ioGrid.At(row, column);
    if (high - sample.height <= iFlat) sample.isMax = true;
    if (sample.height - low <= iFlat) sample.isMin = true;
  }
}

/// All rows, then all columns, with the places that are there.
std::vector<Line> LinesOf(Grid& ioGrid) {
  std::vector<Line> lines;
  for (const bool byRow : {true, false})
    for (int i = 0; i < (byRow ? ioGrid.rows : ioGrid.columns); i++) {
      // A line without places is kept, too: BuildBorders tells rows from columns by the index
      // alone.
      Line& line = lines.emplace_back();
      for (int j = 0; j < (byRow ? ioGrid.columns : ioGrid.rows); j++) {
        const std::pair<int, int> place = byRow ? std::pair(i, j) : std::pair(j, i);
        if (ioGrid.At(place.first, place.second).isThere) line.push_back(place);
      }
    }
  return lines;
}

/// First and last places of the rows, then of the columns.
std::vector<Line> BuildBorders(const Grid& iGrid, const std::vector<Line>& iLines) {
  std::vector<Line> borders(4);
  for (size_t i = 0; i < iLines.size(); i++) {
    if (iLines[i].empty()) continue;
    // Borders 0 and 1 are the first and last places of the rows, 2 and 3 those of the columns.
    // They follow the places that are there, not the edge of the grid, so a trimmed face has its
    // border further in.
    const size_t first = int(i) < iGrid.rows ? 0 : 2;
    borders[first].push_back(iLines[i].front()), borders[first + 1].push_back(iLines[i].back());
  }
  return borders;
}

void ResetBorderFlags(Grid& ioGrid, const std::vector<Line>& iBorders) {
  for (const Line& border : iBorders)
    for (const auto& [row, column] : border) {
      Sample& sample = ioGrid.At(row, column);
      sample.isMax = sample.isMin = sample.maxReached = sample.minReached = false;
    }
}

/// From a place of the border over neighbours that are highest of their lines, too, as long as the way does not rise;
/// and over lowest ones as long as it does not fall.
void PropagateFromBorder(Grid& ioGrid, std::pair<int, int> iFrom, bool iOverHighest, double iPlay) {
  struct Step {
    int row, column;
    // Points into the samples of the grid, which must not be resized during the walk.
    const Sample* before;
  };
  // An explicit stack takes the place of recursion. Neighbours are pushed unchecked, and those
  // outside the grid are dropped when taken off.
  std::vector<Step> open{{iFrom.first, iFrom.second, nullptr}};
  while (!open.empty()) {
    const Step step = open.back();
    open.pop_back();
    if (step.row < 0 || step.column < 0 || step.row >= ioGrid.rows || step.column >= ioGrid.columns) continue;
    Sample& sample = ioGrid.At(step.row, step.column);
    bool& isReached = iOverHighest ? sample.maxReached : sample.minReached;
    if (!sample.isThere || isReached || !(iOverHighest ? sample.isMax : sample.isMin)) continue;
    // The first place has nothing before it and counts as level. For lowest places the sign is
    // turned, so going from height 3 to 1 counts as a rise of 2.
    const double rise = step.before ? sample.height - step.before->height : 0;
    isReached = (iOverHighest ? rise : -rise) <= iPlay;
    for (int i = -1; i <= 1; i++)
      for (int j = -1; j <= 1; j++)
        if (i || j) open.push_back({step.row + i, step.column + j, &sample});
  }
}

void MarkGridExtremes(Grid& ioGrid, const std::vector<Line>& iLines, const std::vector<Line>& iBorders, double iFlat) {
  for (const Line& line : iLines) MarkExtremes(ioGrid, line, iFlat);
  // The marks from rows and columns must go before the borders are marked, or a border place would
  // count as highest merely because its row ends there. If all borders are flat, no walk starts
  // and every inner extreme stays unreached.
  ResetBorderFlags(ioGrid, iBorders);  // there only the border itself counts
  for (const Line& border : iBorders) MarkExtremes(ioGrid, border, iFlat);
}

bool HasBumpOrDent(Grid& ioGrid, double iResolution) {
  const std::vector<Line> lines = LinesOf(ioGrid), borders = BuildBorders(ioGrid, lines);
  // Both limits grow with the resolution: at 0.001, lines are flat up to 0.2 and the walk
  // tolerates steps of 0.01.
  MarkGridExtremes(ioGrid, lines, borders, 200 * iResolution);
  for (const Line& border : borders)
    for (const auto& place : border)
      for (const bool overHighest : {true, false}) PropagateFromBorder(ioGrid, place, overHighest, 10 * iResolution);
  // Cleared once more after the walk, so that an extreme on the border itself never makes a face
  // bad.
  ResetBorderFlags(ioGrid, borders);
  return std::any_of(ioGrid.samples.begin(), ioGrid.samples.end(), [](const Sample& sample) {
    return (sample.isMax && !sample.maxReached) || (sample.isMin && !sample.minReached);
  });
}

}  // namespace

// False: the faces run in different directions, or have no surface.
bool QORTopPolyMorphingDeformationCheckerImpl::Sample(QORFace* iFace, QORFace* iDeformed, Grid& oGrid) const {
  QORFace* const faces[] = {iFace, iDeformed};
  QORSurLimits limits[2];
  QORMathPoint corners[2][2][2];
  // u and v are shares from 0 to 1 between the limits of the face, so equal values give matching
  // places on both faces even if their parameter ranges differ.
  auto pointOf = [&](int face, double u, double v, QORSurParam& param) {
    param.SetParam(u, v, limits[face]);
    QORMathPoint point;
    faces[face]->GetSurface()->EvalPoint(param, point);
    return point;
  };
  QORSurParam param;
  for (int face = 0; face < 2; face++) {
    if (!faces[face] || !faces[face]->GetSurface() || FAILED(faces[face]->GetLimits(limits[face]))) return false;
    for (int u = 0; u < 2; u++)
      for (int v = 0; v < 2; v++) corners[face][u][v] = pointOf(face, u, v, param);
  }
  double alongU = 0, alongV = 0;
  for (int face = 0; face < 2; face++)
    for (int i = 0; i < 2; i++) {
      // The longest distance between corners on either face counts, so the grid is fine enough for
      // the larger one.
      alongU = std::max(alongU, corners[face][0][i].DistanceTo(corners[face][1][i]));
      alongV = std::max(alongV, corners[face][i][0].DistanceTo(corners[face][i][1]));
    }
  const double resolution = GetFactory()->GetResolution(), own = corners[0][0][0].DistanceTo(corners[1][0][0]);
  // The first corner must have its own counterpart as the nearest of the four deformed corners,
  // within the resolution. If another is nearer, u and v are likely swapped or reversed, and the
  // places would not match.
  for (const QORMathPoint& other : {corners[1][0][1], corners[1][1][1], corners[1][1][0]})
    if (corners[0][0][0].DistanceTo(other) < own - resolution) return false;

  constexpr double kStep = 5, kLeast = 1. / 3;  // mm; of the way, along the normal
  // A way of 23 mm gives 4 steps and 5 rows, 5.75 mm apart; below 5 mm there are no steps and a
  // single row.
  const int stepsU = int(alongU / kStep), stepsV = int(alongV / kStep);
  oGrid.rows = stepsU + 1, oGrid.columns = stepsV + 1;
  oGrid.samples.assign(size_t(oGrid.rows) * oGrid.columns, {});
  std::vector<QORSurParam> places[2];
  for (int i = 0; i < oGrid.rows; i++)
    for (int j = 0; j < oGrid.columns; j++) {
      // With no steps the division would be 0 by 0, so the single row or column lies at 0.
      const double u = stepsU ? double(i) / stepsU : 0, v = stepsV ? double(j) / stepsV : 0;
      // Parameters are stored row by row, and the loop over the samples below uses the same index
      // for both, so At must follow that order.
      oGrid.At(i, j).from = pointOf(0, u, v, places[0].emplace_back());
      oGrid.At(i, j).to = pointOf(1, u, v, places[1].emplace_back());
    }
  std::unique_ptr<QORPositionPtFaceOperator> positions[2];
  for (int face = 0; face < 2; face++) {
    // The operator takes the address of the parameters, so it is created only when the vectors are
    // full and no longer move.
    positions[face].reset(
        QORCreatePositionPtFaceOperator(GetFactory(), int(places[face].size()), places[face].data(), faces[face]));
    positions[face]->Run();
  }
  for (size_t i = 0; i < oGrid.samples.size(); i++) {
    constexpr short kOutside = 1;
    QORPMDeformationSample& sample = oGrid.samples[i];
    // Positions count from 1, samples from 0. A place outside either face is skipped and keeps its
    // default state.
    if (positions[0]->GetPosition(int(i) + 1) == kOutside || positions[1]->GetPosition(int(i) + 1) == kOutside)
      continue;
    QORMathVector normal;
    if (FAILED(iFace->EvalNormal(places[0][i], normal))) continue;
    const QORMathVector way = sample.to - sample.from;
    sample.height = way * normal;
    // With a normal of length one, a move of 6 mm must go more than 2 mm along it. Places that
    // hardly moved or mostly slid sideways drop out.
    sample.isThere = std::abs(sample.height) > std::max(resolution, kLeast * way.Norm());
  }
  return true;
}

int QORTopPolyMorphingDeformationCheckerImpl::RunOperator() {
  const QORListPtrQORFace before = _input->GetFaces(), after = _deformed->GetFaces();
  // Faces are paired by index alone, so both bodies must list them in the same order. With
  // different counts no face is checked.
  if (before.Size() != after.Size()) return 0;
  for (int i = 1; i <= before.Size(); i++) {
    Grid grid;
    if (!Sample(before[i], after[i], grid)) continue;
    if (HasBumpOrDent(grid, GetFactory()->GetResolution())) _badFaces.Append(after[i]);
    // Good faces keep their grids as well. The check has to come before the move, since it sets
    // the marks that the drawing uses.
    _grids.push_back(std::move(grid));
  }
  return 0;
}

void QORTopPolyMorphingDeformationCheckerImpl::BuildVectorsBody(const Grid& iGrid, QORListPtrQORBody& ioWays) {
  for (const QORPMDeformationSample& sample : iGrid.samples) {
    if (!sample.isThere) continue;
    QORBody* const way = QORTopLightUtil::CreateBodyFromLine(GetFactory(), GetTopData().GetSoftwareConfiguration(),
                                                             GetFactory()->CreateLine(sample.from, sample.to));
    const bool isMarked = sample.isMax || sample.isMin;
    // This repeats the test of HasBumpOrDent, so both must change together for the colours to
    // agree with the bad faces.
    const bool isBad = (sample.isMax && !sample.maxReached) || (sample.isMin && !sample.minReached);
    isBad      ? QORkyvEdgeUtil::PutColorOnEdgeList(way->GetEdges(), 15, 0, 0)
    : isMarked ? QORkyvEdgeUtil::PutColorOnEdgeList(way->GetEdges(), 0, 15, 0)
               : QORkyvEdgeUtil::PutColorOnEdgeList(way->GetEdges(), 8, 8, 8);
    ioWays.Append(way);
  }
}

QORBody* QORTopPolyMorphingDeformationCheckerImpl::GetVectorsBody() {
  QORSoftwareConfiguration* const configuration = GetTopData().GetSoftwareConfiguration();
  QORListPtrQORBody ways;
  for (const Grid& grid : _grids) BuildVectorsBody(grid, ways);
  // Merging takes place only from two bodies on: a single one is returned as it is, and with none
  // the result is null.
  if (ways.Size() < 2) return ways.Size() ? ways[1] : nullptr;
  QORBody* const all = QORGMLumoShapeUtilities::CreateNewBodyByMergingBodyList(configuration, ways);
  // The merged body is a new one, so the single lines are removed from the factory.
  for (QORBody* way : ways) GetFactory()->Remove(way);
  return all;
}
