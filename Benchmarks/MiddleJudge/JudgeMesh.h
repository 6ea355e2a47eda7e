#pragma once
// Triangles of a shape in a tree of boxes, for a judge that shares no code with what it judges: it knows OCCT only.
#include <BRepAdaptor_Surface.hxx>
#include <TopTools_IndexedMapOfShape.hxx>
#include <TopoDS_Shape.hxx>
#include <gp_XY.hxx>
#include <gp_XYZ.hxx>
#include <vector>

namespace judge {

class Mesh {
 public:
  Mesh(const TopoDS_Shape& iShape, double iSag);

  /// Distance of the nearest point; negative when nothing lies within the limit.
  double Nearest(const gp_XYZ& iPlace, gp_XYZ* oAt = nullptr, double iMost = 1e300) const;
  struct Hit {
    gp_XYZ normal;
    int face = -1;
    gp_XY uv;
  };
  /// Way to the first crossing beyond a length, measured on the exact surface; negative when there is none.
  double Cast(const gp_XYZ& iFrom, const gp_XYZ& iWay, double iLeast, Hit* oHit = nullptr) const;

  struct Triangle {
    gp_XYZ corners[3];
    gp_XY uvs[3];
    int face;  // rank, from 0
    bool isReversed;
    gp_XYZ Area() const { return (corners[1] - corners[0]).Crossed(corners[2] - corners[0]) / 2; }
  };
  TopTools_IndexedMapOfShape faces;
  std::vector<BRepAdaptor_Surface> surfaces;  // by face
  std::vector<Triangle> triangles;

 private:
  struct Node {
    gp_XYZ low, high;
    int first, count, right;  // right: the second half; the first one follows at once. -1: a leaf
  };
  int Build(int iFirst, int iEnd);
  double Refine(const Triangle& iTriangle, gp_XY& ioUv, const gp_XYZ& iFrom, const gp_XYZ& iWay, double iLength,
                gp_XYZ& ioNormal) const;
  std::vector<int> _order;
  std::vector<Node> _nodes;
};

/// A place on an exact face, its normal against the face's orientation: into the matter of a solid.
struct Place {
  gp_XYZ at, inward;
  double area;
  int face;
  double bends[2] = {0, 0};  // curvatures, above 0 round the matter; the lower one first
};
/// The exact place on a face. `iInward`: about where the matter is.
Place PlaceOn(const Mesh& iMesh, int iFace, const gp_XY& iUv, const gp_XYZ& iInward, double iArea);
/// About as many places as asked for, evenly spread, at least so many on each face.
/// `iCells`: by face, the most area that one place may stand for.
std::vector<Place> Spread(const Mesh& iMesh, int iMany, int iOnFace, double* oSpacing = nullptr,
                          const std::vector<double>& iCells = {});

}  // namespace judge
