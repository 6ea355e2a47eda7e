#pragma once
// Whether a face has room for the fillets of two of its edges, and what each of them gets: this is decided here, and
// nowhere else. Others only find out which edges lie across from each other, and ask:
//
//   which radii to begin with             the kernel's fillet, ShareRoom in Search/FilletRoom.cpp
//   where a strip gets narrower           Search/FilletProfile.cpp
//   what becomes of a face without room   Rewrite/FilletWidth.h
//   which walls are thin, and ribs        the automatic fillet, Lines/SkinLines.cpp and Ground/NarrowFaces.h
//   which edges are laid together         Run/StepwiseRounding.cpp
//
// How far before a corner two strips part is no matter of a face: see setbacks in Search/FilletNets.cpp.
//
//   reach   how far from its edge a fillet ends on the faces beside it
//   width   of the face at a place on one edge: across the disc that touches the edge there and reaches the other one
//   share   each gets half of the width; what one of them does not need is left to the other
#include <algorithm>
#include <cmath>

/// The room between a place on an edge and a point of another one.
struct QORFaceRoom {
  double ahead;      // how far the point lies over the face
  double aside = 0;  // and along the edge

  static constexpr double kMostTurn = 2.8;  // rad: faces that are nearly parallel meet far away
  /// The turn is the angle between the normals of the faces beside the edge.
  static double ReachOf(double iRadius, double iTurn) {
    return iRadius * std::tan(std::min(std::abs(iTurn), kMostTurn) / 2);
  }
  /// Edges that follow each other have none between them.
  double GetWidth() const { return aside == 0 ? ahead : ahead + aside * aside / ahead; }
  /// By how much it is too narrow for both fillets; below 0 where they leave some of it.
  double GetLack(double iReach, double iOther) const { return iReach + iOther - GetWidth(); }
  /// How far a fillet may reach beside the other one.
  double GetShare(double iOther) const {
    return std::max(GetWidth() / 2, ahead - std::sqrt(std::max(0., iOther * iOther - aside * aside)));
  }
};
