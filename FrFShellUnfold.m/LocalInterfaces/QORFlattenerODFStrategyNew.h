#pragma once
#include <algorithm>
#include <optional>
#include <vector>

#include "HullSections.h"
#include "QORFlattener.h"

/// Develops the plating of a hull girth by girth: a place comes to lie at its station along the ship and at its length
/// along the girth there, the section line across the ship. Girths keep their length, lines along the ship do not.
///
/// Where the plating reaches out in tongues, such as bulb and bow, a girth falls into pieces. The lowest one starts at
/// its distance from the axis; the others go on where the girth before them, towards the middle of the ship, has the
/// same place.
class QORFlattenerODFStrategyNew : public QORFlattener {
 public:
  using Frame = HullSections::Frame;
  enum Mode {
    Apart = -1,     // each girth starts at its distance from the axis: for plating with holes
    Plain = 0,      // but where its start jumps aside it follows the girth before it
    Predicted = 1,  // also the lowest pieces follow the girth before them
    Corrected = 2   // and the first and last girth start at their distances from the axis again
  };
  QORFlattenerODFStrategyNew(const UnfoldMesh& iMesh, const Frame& iFrame, int iMode)
      : _sections(iMesh, iFrame), _mode(iMode) {}

  /// A transom lies across the ship, so that all of it has one station. Opened, it takes one unit there.
  void SetOpensTransoms(bool iOn) { _opensTransoms = iOn; }
  void SetStart(double iU) { _start = iU; }  // where the flat shape begins, in place of its station
  double GetUMax() const { return *std::max_element(_u.begin(), _u.end()); }  // where it ends

  int Run(double* = 0) override;  // 1 when a section cannot be measured
  void GetUVLimits(double oLimits[4]) override;
  int GetUVforVertex(int iVertex, double& oU, double& oV) override;

 private:
  using Point = HullSections::Point;
  struct Piece {
    HullSections::Piece points;  // from the keel upwards
    bool isLowest = true;        // or goes on from a lowest one
  };
  struct Girth {
    double station;
    std::vector<int> vertices;
    std::vector<Piece> pieces;
  };
  struct Foot {
    const Piece* piece = nullptr;
    Point point;
    double off = HUGE_VAL;
  };

  HullSections _sections;
  int _mode;
  std::optional<double> _start;
  bool _opensTransoms = false;
  std::vector<double> _u, _v;

  double GetOneStation() const { return 300 * _sections.GetResolution(); }  // nearer places belong to one section
  std::vector<Girth> MeshAlignment() const;
  std::vector<Girth> MeshIntersection(std::vector<Girth> iSections) const;
  void PutInOrder(std::vector<Piece>& ioPieces) const;
  static void MergeExcessGirthPieces(std::vector<Girth>& ioGirths);
  void ComputeGirthDistances(std::vector<Girth>& ioGirths) const;
  double GetStart(const Piece& iPiece, const Girth& iBefore, const Girth& iOwn, const Girth* iNext) const;
  void CorrectEnds(std::vector<Girth>& ioGirths, size_t iMiddle) const;
  std::vector<char> FindTransoms(const std::vector<Girth>& iGirths) const;
  bool LengthComputation(const std::vector<Girth>& iGirths, const std::vector<char>& iAreTransoms);
  void SpreadFlatSections(const std::vector<Girth>& iGirths, const std::vector<char>& iAreTransoms);
  static Foot GetFoot(const Girth& iGirth, double iY, double iZ);
};
