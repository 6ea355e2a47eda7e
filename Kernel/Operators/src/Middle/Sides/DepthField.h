#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <map>
#include <set>

#include "Meshes/TriangleTree.h"
#include "Walls/Sides.h"
#include "Walls/SurfaceFoot.h"

namespace middles {

/// The triangles of some faces, to find the place nearest to another one.
class FaceTriangles {
 public:
  FaceTriangles(const walls::SolidRays& iRays, const std::set<int>& iFaces);
  struct Place {
    int face = -1;  // -1: there are no triangles
    gp_XY uv;
  };
  Place FindNearest(const gp_XYZ& iPlace) const;

 private:
  const QORShapeMesh& _mesh;
  std::unique_ptr<QORTriangleTree> _tree;
};

/// How deep the middle lies below each place of a side: as far from there as from the other side. It is one field over
/// all of the side, so that middles of faces that join smoothly meet, however the thickness changes.
class DepthField {
 public:
  DepthField(const walls::Sides& iSides, const walls::Side& iSide);
  /// Exact surfaces by face, which remember where they were asked last: each thread needs its own.
  using Feet = std::map<int, walls::SurfaceFoot>;
  double At(const gp_XYZ& iPlace, const gp_XYZ& iInward, double iGuess, Feet& ioFeet) const;

 private:
  double DistanceFrom(const gp_XYZ& iPlace, Feet& ioFeet) const;

  const walls::Skin& _skin;
  const FaceTriangles _others;  // of the other side
};

}  // namespace middles
