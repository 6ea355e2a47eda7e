#pragma once
#include <array>
#include <deque>
#include <gp_XY.hxx>
#include <utility>
#include <vector>

/// Triangles over the hull of some points, none of them within the circle about another triangle.
class QORFlatTriangles {
 public:
  using Triangle = std::array<int, 3>;  // counterclockwise

  explicit QORFlatTriangles(const std::vector<gp_XY>& iPoints);
  const std::vector<Triangle>& GetTriangles() const { return _triangles; }

  /// Leaves those that lie to the left of a border, given by its sides from point to point, and turns diagonals where
  /// they cross it. False where the border does not close, crosses itself or passes through a point: then nothing is
  /// left as it was.
  bool KeepWithin(const std::vector<std::pair<int, int>>& iBorder);

 private:
  // A side is told by 3 times the rank of its triangle + its own rank there; -1 where there is none.
  static int Next(int iSide) { return iSide % 3 == 2 ? iSide - 2 : iSide + 1; }
  static int Before(int iSide) { return iSide % 3 == 0 ? iSide + 2 : iSide - 1; }
  int From(int iSide) const { return _triangles[size_t(iSide / 3)][size_t(iSide % 3)]; }
  int To(int iSide) const { return From(Next(iSide)); }
  int Apex(int iSide) const { return From(Before(iSide)); }
  int Beside(int iSide) const { return _beside[size_t(iSide)]; }

  const gp_XY& At(int iPoint) const { return _points[size_t(iPoint)]; }
  int SideOf(int iFrom, int iTo, int iPoint) const;
  template <class Number>
  double DepthIn(const Triangle& iCircle, int iPoint) const;
  bool IsInCircle(const Triangle& iCircle, int iPoint) const;

  void Sweep();
  void Link();
  void Join(int iSide, int iOther);
  void Turn(int iSide);
  void Improve();

  void FindWays();
  int Find(int iFrom, int iTo) const;
  int FindCrossed(int iFrom, int iTo) const;
  std::deque<std::pair<int, int>> FindAllCrossed(int iFrom, int iTo) const;
  bool IsConvexAbout(int iSide) const;
  bool Force(int iFrom, int iTo);
  bool Fill(const std::vector<std::pair<int, int>>& iBorder);

  const std::vector<gp_XY> _points;
  std::vector<Triangle> _triangles;
  std::vector<int> _beside;    // by side: the same one of the triangle across
  std::vector<int> _ways;      // by point: a side that begins there
  std::vector<char> _isFixed;  // by side: belongs to the border
};
