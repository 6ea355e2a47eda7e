#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Edge.hxx>
#include <functional>
#include <utility>
#include <vector>

#include "Walk/SlopeLines.h"
#include "Walls/Skin.h"

/// Where a body turns away from a view.
namespace outlines {

/// A stretch that divides what faces the view from the rest. A wall along the view belongs to one of them, so that it
/// has one line and not two.
struct ViewLine {
  TopoDS_Edge edge;
  TopoDS_Shape carrier;   // a face, or an edge of the body
  bool isSharp = false;   // the faces there meet at an angle, or there is but one
  bool isBorder = false;  // there is but one
};

class ViewLines {
 public:
  /// The view leads from the eye to the body, a unit vector at each place.
  ViewLines(const TopoDS_Shape& iBody, const skins::DirectionAt& iView);

  const std::vector<ViewLine>& Get() const { return _lines; }
  /// 1: the face looks at the eye, -1: away from it, 0: both or neither.
  int SideOf(int iFace) const { return _sides[iFace]; }
  const walls::Skin& GetSkin() const { return _skin; }

 private:
  double LevelAt(int iFace, const gp_XY& iPlace) const;
  /// A face along one of its borders.
  struct Beside {
    int face;
    int side;                  // 1 or -1 all along, or 0
    std::vector<double> cuts;  // shares of the edge at which the side changes
    bool isAlong = false;      // the view runs along the border itself: what counts is how the face goes on
  };
  Beside LookBeside(int iFace, const TopoDS_Edge& iEdge) const;
  double LevelBeside(const Beside& iBeside, const TopoDS_Edge& iEdge, const walls::OnBorder& iAt) const;
  bool IsSeen(const Beside& iBeside, const TopoDS_Edge& iEdge, double iShare) const;
  double SeenShare(const Beside& iBeside, const TopoDS_Edge& iEdge) const;
  double SteepnessAt(int iFace, const gp_XY& iPlace) const;
  int SideOfMost(int iFace) const;
  bool RunsBesideBorder(const ViewLine& iLine) const;
  int SideInside(int iFace) const;
  void FindOnFaces();
  void TakeSides(const std::vector<int>& iAlong, const QORShapes& iEdges);
  void FindOnEdge(const TopoDS_Edge& iEdge);

  walls::Skin _skin;
  skins::DirectionAt _view;
  std::vector<int> _sides;
  std::vector<int> _taken;  // the sides to which faces belong as a whole, walls along the view too; 0 for the others
  std::vector<ViewLine> _lines;
};

/// A part of an edge, on the same curves. Its ends are new vertices.
TopoDS_Edge StretchOf(const TopoDS_Edge& iEdge, double iFrom, double iTo);

/// The parts of an edge for which something holds, by looking at this many places and nearer where it changes.
std::vector<TopoDS_Edge> StretchesWhere(const TopoDS_Edge& iEdge, int iPlaces,
                                        const std::function<bool(const gp_Pnt&, const gp_Vec&)>& iHolds);

/// The same edges, in their order, with common vertices where their ends lie within a distance of each other. What is
/// shorter becomes null.
std::vector<TopoDS_Edge> Joined(const std::vector<TopoDS_Edge>& iEdges, double iDistance);

}  // namespace outlines
