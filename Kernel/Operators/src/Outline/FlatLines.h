#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Bnd_Box.hxx>
#include <TopoDS_Edge.hxx>
#include <gp_Pln.hxx>
#include <gp_Pnt2d.hxx>
#include <limits>
#include <map>
#include <set>
#include <vector>

#include "Outline/Sight.h"

namespace outlines {

/// Lines as they are seen on a plane, and the outermost of them.
class FlatLines {
 public:
  struct Line {
    TopoDS_Edge edge;
    TopoDS_Shape carrier;
    bool isBorder = false;  // of a skin
    bool isOpen = false;    // it ends at a gap
  };
  FlatLines(const gp_Pln& iPlane, double iDistance) : _plane(iPlane), _distance(iDistance) {}
  void Add(const TopoDS_Edge& iEdge, const TopoDS_Shape& iCarrier, bool iIsBorder);
  /// Parts of the lines, each place once. Closed: with all lines there none of the outermost ones can end, so where the
  /// triangles of the sight tell otherwise, the shortest way along the lines leads on. Only a skin seen edge on is a
  /// line that may end.
  std::vector<Line> GetOutermost(Sight& ioSight, bool iIsClosed);

 private:
  struct Piece {  // of a line, between places where others cross it or end
    size_t line;
    double from, to;
    double length;
    int ends[2] = {};  // pieces that meet have the same number there
    bool isOuter = false;
    bool isEdgeOn = false;  // of a skin: the outline runs there and back
    double effort = 0;      // of saying otherwise
    int Beyond(int iEnd) const { return ends[ends[0] == iEnd]; }
  };
  struct Link {  // from one loose end to another
    int from = 0, to = 0;
    std::vector<size_t> pieces = {};  // none: over a gap
    double effort = std::numeric_limits<double>::max();
  };
  void DropInner(Sight& ioSight);
  std::vector<std::vector<double>> FindCuts() const;
  std::vector<Piece> Divide() const;
  bool LieOnEachOther(const Piece& iOne, const Piece& iOther) const;
  void Judge(Piece& ioPiece, Sight& ioSight) const;
  static Link FindLink(int iStart, const std::set<int>& iLoose, const std::vector<Piece>& iPieces,
                       const std::multimap<int, size_t>& iAt);  // the pieces by their ends
  std::map<int, double> Close(std::vector<Piece>& ioPieces) const;
  void DropEnclosed(std::vector<Piece>& ioPieces, const std::map<int, double>& iGaps) const;
  std::vector<gp_Pnt2d> PointsOf(const Piece& iPiece) const;

  gp_Pln _plane;
  double _distance;
  std::vector<Line> _lines;
  std::vector<Bnd_Box> _boxes;
};

}  // namespace outlines
