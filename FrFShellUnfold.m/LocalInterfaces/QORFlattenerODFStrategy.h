#pragma once
#include <optional>
#include <vector>

#include "HullSections.h"
#include "QORFlattener.h"

/// As the plating of ships was developed before version level ShellExpansion_AdvancedStrategy: each place at its way
/// along the section line, counted from the distance of its start from the axis. A section may meet the plating twice
/// near the ends of the ship: the far line is counted from its other end, and joined to those that meet it once.
class QORFlattenerODFStrategy : public QORFlattener {
 public:
  /// The loops are those of the mesh, the outer one first: sections run on across the others, which are holes.
  QORFlattenerODFStrategy(const UnfoldMesh& iMesh, const HullSections::Frame& iFrame,
                          const std::vector<std::vector<int>>& iLoops);

  /// Girths that count from their upper ends, where these reach a height; there is room for all of them below.
  struct FromAbove {
    double height, whole;
  };
  void SetFromAbove(const FromAbove& iAbove) { _above = iAbove; }
  /// The room that they take: the longest girth, with what its upper end lacks to a height. After the run.
  double GetWhole(double iHeight) const;

  int Run(double* = 0) override;  // 3 when a section meets the plating more than twice
  int GetUVforVertex(int iVertex, double& oU, double& oV) override;

 private:
  using Line = HullSections::Piece;
  struct Place {
    double rest = 0;         // along its line, from here to the end
    double height = 0;       // of that end
    double gapFromAxis = 0;  // where two lines part: the middle between them
    bool isSingle = false, isDouble = false, isOnNearLine = false;
  };
  struct Hole {
    double low[3], high[3];
  };
  /// Where the sections that meet the plating once give way to the others.
  struct End {
    double u = 0, girth = 0;
    int vertex = -1;
    void Take(int iVertex, double iU, double iGirth, int iWay);
  };

  HullSections _sections;
  HullSections::Frame _frame;
  std::optional<FromAbove> _above;
  std::vector<Hole> _holes;
  std::vector<double> _v;
  std::vector<Place> _places;

  std::vector<Line> FindLines(double iStation) const;
  bool RunsAcrossHole(double iStation, const HullSections::Point& iEnd, const HullSections::Point& iStart) const;
  void Measure(int iVertex, const std::vector<Line>& iLines);
  void JoinEnds();
};
