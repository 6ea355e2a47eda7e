#pragma once
#include <vector>

#include "UnfoldMesh.h"

/// The mesh of a ship's plating, cut by planes across the ship.
class HullSections {
 public:
  /// The length axis, the normal of the plane of symmetry and the way up, all unit and square to each other.
  struct Frame {
    QORMathPoint origin;
    QORMathVector length, symmetry, second;
  };
  struct Point {
    double y, z, distance = 0;  // along the girth, on the surface
  };
  using Piece = std::vector<Point>;

  HullSections(const UnfoldMesh& iMesh, const Frame& iFrame);
  /// The lines in which the plane at a station cuts the plating; distances count from the start of each.
  std::vector<Piece> Cut(double iStation) const;
  double GetFirst() const { return _first; }
  double GetLast() const { return _last; }
  double GetResolution() const { return _mesh.GetResolution(); }
  const UnfoldMesh& GetMesh() const { return _mesh; }

  std::vector<double> x, y, z;  // of each vertex of the mesh, in the frame

 private:
  const UnfoldMesh& _mesh;
  double _first, _last;
  std::vector<std::vector<int>> _slices;  // triangles that reach into each slice of the ship

  size_t SliceAt(double iStation) const;
  double GetLengthIn(int iTriangle, const double iWay[3]) const;
};
