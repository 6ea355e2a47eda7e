#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Shell.hxx>
#include <functional>
#include <gp_Pnt.hxx>
#include <optional>

#include "Fillet/Skin/FilletSkin.h"

namespace fillets {

/// Faces that a ball rolls on, as one wall.
struct Wall {
  std::vector<TopoDS_Face> faces;
  int side = 0;  // 1: the ball lies where the oriented normals point; −1: behind; 0: where it fits
};

/// A shell that ends a strip; what lies on this side of it stays, 1 = where its normals point.
struct Limit {
  TopoDS_Shape shell;
  int side;
};

struct BetweenRequest {
  std::array<Wall, 2> walls;
  double radius = 0;
  std::vector<TopoDS_Face> ground;  // the ball touches these too, and its radius follows
  std::optional<gp_Pnt> near;       // of several places the one nearest to this
  bool toLonger = false;            // ends with the longer wall, not with the shorter
  bool alongBorders = false;        // each rail ends with its own wall
  std::vector<Limit> limits;
};

/// The strip that a ball leaves between two walls without a common edge. Its normal points away from the ball.
struct BetweenOutcome : QORShapeOutcome {
  std::vector<std::pair<TopoDS_Shape, TopoDS_Shape>> laid;  // border of the strip, face on which it lies
  std::vector<double> radii;                                // in the middle of each piece
};
BetweenOutcome BuildBetween(const BetweenRequest& iRequest);

/// The pieces of a strip on the right side of all limits.
struct CutStrip {
  TopoDS_Shell kept;
  std::function<QORShapes(const TopoDS_Shape&)> images;  // of faces and edges, as far as they are kept
  std::vector<QORShapeItem> ends;                        // faces of limits => edges made by them
};
CutStrip CutOff(const TopoDS_Shell& iStrip, const std::vector<Limit>& iLimits, const QORShapes& iAround);

}  // namespace fillets
