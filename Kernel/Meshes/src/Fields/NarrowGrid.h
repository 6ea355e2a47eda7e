#pragma once
#include <array>
#include <functional>
#include <unordered_map>
#include <vector>

#include "Maths/PointVector.h"

class QORIPolyMesh;
class QORMathBox;

/// The surface on which a function of space is zero. It is found in a grid whose cells are refined only round it, so
/// time and memory grow with the surface and not with its box, and by cutting each cell into six tetrahedra: so it has
/// no gaps and never branches.
class QORNarrowGrid {
 public:
  enum Result { Done, Interrupted, TooFine };
  /// Whether the surface may come within this distance of a place.
  using Nearness = std::function<bool(const QORMathPoint&, double)>;
  using Function = std::function<double(const QORMathPoint&)>;
  using Progress = std::function<bool(double)>;  // done share; false: stop

  QORNarrowGrid(const QORMathBox& iBox, double iCell);
  int GetDepth() const { return _depth; }  // the box is 2 ^ depth cells wide
  /// Both functions are called on several threads.
  Result Run(const Nearness& iIsNear, const Function& iFunction, const Progress& iGoesOn);

  std::vector<QORMathPoint> points;
  std::vector<std::array<int, 3>> triangles;  // seen from where the function is positive

  bool IsClosed() const;

  /// Appends the part of the surface on which a value, given for each point, is not negative.
  void Deliver(const std::vector<double>& iValues, bool iTurned, QORIPolyMesh& ioMesh) const;

 private:
  using Place = std::array<int, 3>;
  double _cell;
  QORMathPoint _corner;
  int _depth;
  std::vector<Place> _cells, _corners;
  std::vector<std::array<int, 8>> _cornersOf;     // by cell
  std::vector<double> _heights;                   // of the corners
  std::unordered_map<long long, int> _crossings;  // between two corners

  QORMathPoint At(const Place& iPlace, double iOffset = 0, double iScale = 1) const {
    return _corner + QORMathVector(iPlace[0] + iOffset, iPlace[1] + iOffset, iPlace[2] + iOffset) * (iScale * _cell);
  }
  Result FindCells(const Nearness& iIsNear, const Progress& iGoesOn);
  void MeasureCorners(const Function& iFunction);
  void March();
  int Crossing(int iOne, int iOther);
};
