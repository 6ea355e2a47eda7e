#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Edge.hxx>
#include <gp_Pln.hxx>
#include <optional>
#include <vector>

#include "Walls/SolidRays.h"

namespace outlines {

/// From where bodies are looked at.
struct View {
  gp_Vec direction;           // of length 1, from the eye to the bodies
  std::optional<gp_Pnt> eye;  // in place of a direction

  gp_Vec At(const gp_Pnt& iPoint) const;  // null at the eye itself
  /// Where a point is seen on a plane. Throws Standard_Failure when it is not.
  gp_Pnt On(const gp_Pln& iPlane, const gp_Pnt& iPoint) const;
};

/// What can be seen of bodies, by rays against their triangles.
class Sight {
 public:
  Sight(const TopoDS_Shape& iBodies, const View& iView);

  /// The parts of a line, at which a body turns away, that nothing hides.
  std::vector<TopoDS_Edge> SeenOf(const TopoDS_Edge& iEdge) const;
  /// The parts of a line beside which there is nothing all the way out of the picture. They end near the places where
  /// they cross others.
  std::vector<TopoDS_Edge> OutermostOf(const TopoDS_Edge& iEdge);
  bool IsOutermost(const gp_Pnt& iPoint, const gp_Vec& iTravel, bool iOnBothSides = false);
  /// Whether nothing lies beside a line, though it may be no way out of the picture.
  bool IsBesideNothing(const gp_Pnt& iPoint, const gp_Vec& iTravel, bool iOnBothSides = false) const;
  /// Whether a line comes near to what can be reached from outside: others never hold any outermost part.
  bool RunsAtRim(const TopoDS_Edge& iEdge);

 private:
  int PlacesOn(const TopoDS_Edge& iEdge) const;
  gp_Vec BesideLine(const gp_Pnt& iPoint, const gp_Vec& iTravel) const;
  bool IsSeen(const gp_Pnt& iPoint, const gp_Vec& iTravel) const;
  void Paint();
  bool IsFree(const gp_Pnt& iPoint) const;
  bool IsAtRim(const gp_Pnt& iPoint);

  View _view;
  double _size;
  walls::SolidRays _rays;
  // The picture: what of it can be reached from its corner without crossing a body.
  gp_Pln _plane;
  double _low[2], _pixel = 0;
  int _width = 0, _height = 0;
  std::vector<char> _outside;
};

}  // namespace outlines
