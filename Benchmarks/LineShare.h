/*
 * Copies scans into rows of points and measures what share of the length of some rows runs along
 * others. ShareOn sorts the sides of the other rows into cubic cells, then tests points along the
 * first rows against the sides in nearby cells only. A row of a single point has no side and so
 * adds no length.
 */
#pragma once
#include <gp_Pnt.hxx>
#include <gp_Vec.hxx>

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <vector>

#include "QORAutoBaseScan.h"

using Rows = std::vector<std::vector<gp_Pnt>>;

/// The lines of a preview's scan.
inline void AddRows(QORAutoBaseScan& iScan, Rows& ioRows) {
  for (int row = 1; row <= iScan.GetNumberOfScans(); row++) {
    ioRows.emplace_back();
    for (int i = 1; i <= iScan.GetNumberOfPointsInScan(row); i++) {
      QORMathPoint point;
      QORMathVector normal;
      iScan.GetPoint(row, i, point, normal);
      ioRows.back().emplace_back(point.GetX(), point.GetY(), point.GetZ());
    }
  }
}

/// How much of the length of some rows lies on others: no farther off than iNear, at places iStep apart. 1 without any.
inline double ShareOn(const Rows& iRows, const Rows& iOthers, double iNear, double iStep) {
  using Cell = std::array<long, 3>;
  const double size = std::max(iStep, 4 * iNear);
  const auto cellOf = [&](const gp_Pnt& point) {
    return Cell{long(std::floor(point.X() / size)), long(std::floor(point.Y() / size)),
                long(std::floor(point.Z() / size))};
  };
  struct Side {
    gp_Pnt start;
    gp_Vec way;
    bool Passes(const gp_Pnt& place, double near) const {
      const gp_Vec there(start, place);
      // A side of no length gets share 0, so the distance is that to its start.
      const double square = way.SquareMagnitude(), share = square > 0 ? std::clamp(there * way / square, 0., 1.) : 0;
      return (there - way * share).SquareMagnitude() <= near * near;
    }
  };
  std::map<Cell, std::vector<Side>> sides;  // in each cell those that may pass it
  for (const std::vector<gp_Pnt>& row : iOthers)
    for (size_t i = 1; i < row.size(); i++) {
      const Side side{row[i - 1], gp_Vec(row[i - 1], row[i])};
      // Samples lie less than half a cell apart, and iNear is at most a quarter cell. A place near
      // a side is thus within one cell of a sample, and isOn needs only the 27 cells around. With
      // size 0.4 and length 0.9, count is 5 and the samples are 0.18 apart.
      const int count = 1 + int(2 * side.way.Magnitude() / size);
      Cell last{};
      for (int k = 0; k <= count; k++) {
        const Cell cell = cellOf(side.start.Translated(side.way * (double(k) / count)));
        // The test of k is needed because the initial zeros of last are a real cell.
        if (k == 0 || cell != last) sides[cell].push_back(side);
        last = cell;
      }
    }
  const auto isOn = [&](const gp_Pnt& place) {
    const Cell middle = cellOf(place);
    for (long x = -1; x <= 1; x++)
      for (long y = -1; y <= 1; y++)
        for (long z = -1; z <= 1; z++) {
          const auto cell = sides.find({middle[0] + x, middle[1] + y, middle[2] + z});
          if (cell != sides.end() &&
              std::ranges::any_of(cell->second, [&](const Side& side) { return side.Passes(place, iNear); }))
            return true;
        }
    return false;
  };
  double all = 0, on = 0;
  for (const std::vector<gp_Pnt>& row : iRows)
    for (size_t i = 1; i < row.size(); i++) {
      const gp_Vec way(row[i - 1], row[i]);
      const int count = 1 + int(way.Magnitude() / iStep);
      all += way.Magnitude();
      for (int k = 0; k < count; k++)
        if (isOn(row[i - 1].Translated(way * ((k + .5) / count)))) on += way.Magnitude() / count;
    }
  return all > 0 ? on / all : 1;
}
