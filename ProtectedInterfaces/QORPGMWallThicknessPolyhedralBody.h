#pragma once
// What a wall-thickness analysis gives, as its callers see it: triangle meshes whose vertices carry the thickness of
// the wall. All counts and indices start at 1.
#include "Base/Export.h"
#include "Base/Result.h"
#include "Maths/PointVector.h"

class QORIPolyMesh;
class QORMathBox;

/// A mesh with a thickness at each vertex.
class QORExport QORPGMWallThicknessPolyhedralFace {
 public:
  struct VertexAttribute {
    QORMathVector direction;  // unit, into the matter: the wall was measured this way
    double thickness;
    bool flag;  // the wall ends here in a sharp edge: its corner limits the thickness
    /// Diameter of the sphere that touches this side, here or a little beside, and one that faces it within 30 degrees.
    /// Negative where there is none, as in corners and in the rounds along them.
    double wall = -1;
    double way = -1;        // to a side right opposite, whether or not a sphere has room between both
    QORMathVector touch{};  // unit, from the centre of a sphere to what stops it beside the other side; else zero
  };

  virtual ~QORPGMWallThicknessPolyhedralFace() = default;
  virtual const QORIPolyMesh* GetMesh() const = 0;
  virtual QORIPolyMesh* GetPolyMesh() = 0;
  virtual VertexAttribute* GetVertexAttribute(int iVertex) const = 0;  // null when there is none
  /// Sharp: the wall ends in an edge there, so the spheres in its corner say little about it.
  virtual void SetCloseToSharpEdge(unsigned char iYes) = 0;
  virtual unsigned char IsCloseToSharpEdge() const = 0;
  /// Takes over an attribute that was allocated by malloc. One that is there already is not freed.
  virtual void SetVertexAttribute(int iVertex, VertexAttribute* iAttribute) = 0;
};

class QORExport QORPGMWallThicknessPolyhedralBody {
 public:
  /// A point on a triangle. Location: 0 inside; 1, 2, 3 on the side from its first to its second corner, from the
  /// second to the third, from the first to the third; 4, 5, 6 at a corner. u and v are the shares of the second and
  /// the third corner.
  struct FaceTrianglePoint {
    QORPGMWallThicknessPolyhedralFace* face = nullptr;
    int triangle = 0;
    int location = 0;
    double u = 0, v = 0;
  };

  virtual ~QORPGMWallThicknessPolyhedralBody() = default;
  virtual int GetNbFaces() const = 0;
  virtual void GetFace(int iIndex, QORPGMWallThicknessPolyhedralFace*& oFace) = 0;
  virtual const QORMathBox& GetBoundingBox() const = 0;
  /// Nearest point of the meshes. Fails farther than 1 from the boxes of all faces; the point then stays as it was.
  virtual long Project(const QORMathPoint& iPoint, double, FaceTrianglePoint& oPoint) const = 0;
  // Between the vertices by shares; thicknesses also by the walls that stop the spheres of the vertices.
  // They fail without a face or triangle.
  virtual long GetThickness(const FaceTrianglePoint& iPoint, double& oThickness) const = 0;
  virtual long GetNormal(const FaceTrianglePoint& iPoint, QORMathVector& oNormal) const = 0;
  virtual double GetThicknessNearPoint(const QORMathPoint& iPoint) const = 0;  // −1 when there is nothing near
  virtual double GetMaxThickness() const = 0;
  virtual double GetMinThickness() const = 0;
  virtual void AddFace(QORPGMWallThicknessPolyhedralFace* iFace) = 0;   // taken over
  virtual long Absorb(QORPGMWallThicknessPolyhedralBody& ioOther) = 0;  // takes over all its faces
};

/// How often thicknesses fall into each of some classes. The caller deletes it.
class QORExport QORWallThicknessFrequencyDistribution {
 public:
  virtual ~QORWallThicknessFrequencyDistribution() = default;
  virtual unsigned int GetNumberOfClasses() const = 0;
  virtual unsigned int GetClassIndex(double iValue) const = 0;
  virtual double GetClassValue(unsigned int iClass) const = 0;
  virtual unsigned int GetClassCount(unsigned int iClass) const = 0;

 protected:
  QORWallThicknessFrequencyDistribution() = default;
};

/// A sample is a vertex of one face: where two faces meet, it counts for both.
class QORExport QORPGMWallThicknessStatistics {
 public:
  virtual ~QORPGMWallThicknessStatistics() = default;
  virtual unsigned int GetNbSamples() const = 0;
  virtual double GetMinThickness() const = 0;
  virtual double GetMaxThickness() const = 0;
  virtual double GetMeanThickness() const = 0;
  // Null when there is nothing to sort into that many classes. Faces close to sharp edges can be left out.
  virtual QORWallThicknessFrequencyDistribution* ExtractFrequencyDistribution(
      unsigned int iNbClasses, unsigned char iExcludeCloseToSharpEdge) const = 0;  // classes of equal width
  virtual QORWallThicknessFrequencyDistribution* ComputeEqualizedFrequencyDistribution(
      unsigned int iNbClasses, unsigned char iExcludeCloseToSharpEdge) const = 0;  // of equally many samples
};
