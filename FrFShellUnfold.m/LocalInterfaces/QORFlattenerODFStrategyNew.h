#pragma once
#include <optional>
#include <vector>

#include "QORFlattener.h"
#include "UnfoldMesh.h"

/// Develops the plating of a hull girth by girth: a place comes to lie at its station along the ship and at its length
/// along the girth there, the section line across the ship. Girths keep their length, lines along the ship do not.
class QORFlattenerODFStrategyNew : public QORFlattener {
 public:
  /// The length axis and the normal of the plane of symmetry, both unit and square to each other.
  struct Frame {
    QORMathPoint origin;
    QORMathVector length, symmetry, second;
  };
  QORFlattenerODFStrategyNew(const UnfoldMesh& iMesh, const Frame& iFrame) : _mesh(iMesh), _frame(iFrame) {}

  void SetStart(double iU) { _start = iU; }  // where the flat shape begins, in place of its station
  double GetUMax() const { return _high; }   // where it ends

  int Run(double* = 0) override;  // 1 when a section cannot be measured
  void GetUVLimits(double oLimits[4]) override;
  int GetUVforVertex(int iVertex, double& oU, double& oV) override;

 private:
  struct Point {
    double y, z, distance = 0;  // along the girth, on the surface
  };
  using Girth = std::vector<Point>;

  const UnfoldMesh& _mesh;
  Frame _frame;
  std::optional<double> _start;
  double _high = 0;
  std::vector<double> _x, _y, _z;  // of each vertex, in the frame
  std::vector<double> _v;

  void MeasureVertices();
  double GetLengthIn(int iTriangle, const double iWay[3]) const;
  std::vector<std::vector<int>> GroupByStation() const;
  std::vector<Girth> Cut(double iStation, const std::vector<int>& iTriangles) const;
  Girth Chain(std::vector<Girth> iPieces) const;
  static void StartGirth(Girth& ioGirth, const Girth* iBefore);
};
