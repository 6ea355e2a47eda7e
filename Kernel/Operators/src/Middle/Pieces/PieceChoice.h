#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Middle/Pieces/SheetPieces.h"

namespace middles {

/// A size to be compared with others: equal ones stay so, whatever the last digits are.
inline float Rounded(double iSize) { return float(iSize); }

/// Which of many pieces make the middle. Those midway in their walls do. Others cost the area that does not, and a
/// border that ends in the matter costs its length: so those stay that close a gap between walls, and what overshoots
/// goes.
class PieceChoice {
 public:
  PieceChoice(const WallSheets& iSheets, const std::vector<SheetPiece>& iPieces);

  const std::vector<bool>& GetKept() const { return _kept; }
  double GetCost() const { return CostOf(_kept); }
  /// Borders of kept pieces that end in the matter, each with its piece.
  struct Open {
    TopoDS_Shape edge;
    int piece;
    double price;  // what closing it is worth, as an area
  };
  std::vector<Open> FindOpen() const;

 private:
  using Set = std::vector<bool>;
  void Shrink();
  bool ShrinkGroups();
  void Grow(bool iWithJoining);
  bool GrowFrom(int iEdge, bool iWithJoining);
  int CountUses(int iEdge) const;
  double PriceOf(const std::vector<int>& iPieces) const;
  bool IsOpenWith(int iEdge, const std::vector<int>& iMore) const;
  double GainOf(const std::vector<int>& iMore, int& oLongest) const;
  int CountSeams(int iPiece) const;
  bool HoldsTogether(int iPiece);
  bool LeadsNowhere(int iPiece) const;
  void ReplaceDeadEnds();
  double CostOf(const Set& iKept) const;

  const std::vector<SheetPiece>& _pieces;
  struct Edge {
    TopoDS_Shape shape;
    std::vector<int> pieces;  // one that it ends in stands there twice
    double length, price;     // price: when it ends in the matter
    int ends[2];
  };
  std::vector<Edge> _edges;
  std::vector<std::vector<int>> _edgesOf;
  Set _isCore, _isForeign, _kept;
  std::vector<double> _prices;  // of the pieces, as areas: none of what lies midway in its walls
  double _usual;
};

}  // namespace middles
