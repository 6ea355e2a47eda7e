#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <gp_XY.hxx>
#include <gp_XYZ.hxx>
#include <limits>
#include <memory>
#include <vector>

#include "Meshes/ShapeMesh.h"
#include "Meshes/TriangleTree.h"

namespace walls {

inline QORMathPoint PointOf(const gp_XYZ& i) { return {i.X(), i.Y(), i.Z()}; }
inline QORMathVector VectorOf(const gp_XYZ& i) { return {i.X(), i.Y(), i.Z()}; }
inline gp_XYZ ToXYZ(const QORMathPoint& i) { return {i.GetX(), i.GetY(), i.GetZ()}; }

/// The parameters of a place on a triangle, by the shares that its corners have in it.
gp_XY ParametersOn(const QORShapeMesh& iMesh, const QORShapeMesh::Triangle& iTriangle, const gp_XYZ& iPlace);

/// The skin of a solid as triangles that know their faces: what a ray through the matter meets, and what is near.
class SolidRays {
 public:
  static constexpr double Endless = std::numeric_limits<double>::infinity();
  struct Hit {
    int face = -1;  // its rank, from 0
    double length = 0;
    gp_XYZ place, out;  // out: normal of the triangle, away from the matter
    gp_XY uv;           // about there on the face
  };

  /// Sides of triangles are at most so long; those shorter than the last length are not cut any more.
  SolidRays(const TopoDS_Shape& iSolid, double iSag, double iLongest, double iShortest = 0);
  SolidRays(QORShapeMesh iMesh, double iSag);

  bool Cast(const gp_XYZ& iFrom, const gp_XYZ& iWay, Hit& oHit, double iLeast = 0, double iMost = Endless) const;
  std::vector<Hit> CastThrough(const gp_XYZ& iFrom, const gp_XYZ& iWay) const;
  bool FindNearest(const gp_XYZ& iPlace, Hit& oHit, double iMost = Endless) const;
  bool IsInside(const gp_XYZ& iPlace) const;  // in the matter
  /// Whether a ball of that diameter, which touches the skin there, fits into the matter.
  bool HasRoom(const gp_XYZ& iPlace, const gp_XYZ& iInward, int iFace, double iDiameter) const;

  const QORShapeMesh& GetMesh() const { return _mesh; }
  const QORTriangleTree& GetTree() const { return *_tree; }  // its triangles by their ranks, from 1
  const gp_XYZ& GetOut(size_t iTriangle) const { return _outs[iTriangle]; }
  double GetSag() const { return _sag; }

 private:
  Hit HitOf(const QORTriangleTree::Hit& iHit) const;

  double _sag;
  QORShapeMesh _mesh;
  std::vector<gp_XYZ> _outs;  // by triangle; null where it has no area
  std::unique_ptr<QORTriangleTree> _tree;
};

}  // namespace walls
