#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <array>

#include "Walls/Pairing.h"

namespace middles {

/// A board: a plate with pockets, steps and undercuts on either side. All that is flat and lies across one direction is
/// laid into one plane; the cells that come out have one thickness each.
struct BoardPlan {
  /// Read when flat walls across one direction explain at least this share of the solid. Flat: slabs that touch have
  /// one level, as far as one lies in all of them.
  BoardPlan(const walls::Pairing& iPairing, double iLeast, bool iIsFlat = false);
  bool IsBoard() const { return explained >= _least; }
  static constexpr double kAllOver = 0.9;

  /// A piece of matter above a cell.
  struct Slab {
    double low, high, level;  // level: where its middle lies
    bool isSure;              // flat below and above, and wider than thick
    bool isSloped;            // a rounding or a chamfer, and no boss
    int height = 0;           // position in `heights`
  };
  gp_XYZ up;
  TopTools_IndexedMapOfShape cells, edges, vertices;
  std::vector<std::vector<Slab>> slabs;    // by cell
  std::vector<std::array<int, 2>> beside;  // by edge, the cells on both sides; -1: none
  std::vector<double> heights;
  double thickness = 0;  // most frequent
  double explained = 0;  // share of the volume above cells between flat faces

  bool DoTouch(const Slab& iOne, const Slab& iOther) const {
    return std::min(iOne.high, iOther.high) - std::max(iOne.low, iOther.low) > kThinnest * thickness;
  }
  static constexpr double kThinnest = 0.02;  // of the thickness: less is no matter

 private:
  bool FindDirection(const walls::Pairing& iPairing);
  bool PlaceCells(const walls::Pairing& iPairing);
  bool IsBare(const walls::Pairing& iPairing, int iFace) const;
  TopoDS_Shape ShadowOf(const TopoDS_Face& iFace) const;
  void ReadSlabs(const walls::Pairing& iPairing);
  void SettleUnsure();
  std::vector<std::vector<int>> GetCellsAround() const;  // of each cell
  std::vector<int> GetCellsBySize() const;               // the largest first
  void UniteLevels();
  void Flatten();
  void NumberHeights(double iPlay);

  const double _least;
  std::vector<double> _flat;  // height of each face of the solid; NaN: it does not lie across the direction
  std::vector<double> _areas, _widths, _lengths;  // of cells and edges
};

/// The middle of a board: each slab at its height, upright faces where neighbours touch and differ. Nothing is sewn:
/// cells, edges and vertices of the plan carry their images at every height.
TopoDS_Shape BuildBoard(const BoardPlan& iPlan);

}  // namespace middles
