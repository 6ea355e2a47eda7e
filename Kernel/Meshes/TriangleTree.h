#pragma once
#include <functional>
#include <limits>
#include <memory>
#include <mutex>
#include <vector>

#include "Base/Export.h"
#include "Maths/PointVector.h"

class QORPolyMeshCalls;
class QORRayFinder;

/// Triangles to search among: nearest points, rays, largest inner spheres. Everything that decides is computed in
/// double precision; equal answers go to the lowest number. Building and asking may use any number of threads.
class QORExport QORTriangleTree {
 public:
  struct Triangle {
    QORMathPoint a, b, c;
    int number;
    float sag = 0;    // spheres may enter it so deep
    int surface = 0;  // those of one smooth surface have the same number
  };
  struct Hit {
    int triangle = 0;   // its number
    double length = 0;  // along the ray, or from the point
    QORMathPoint point;
  };
  static constexpr double Endless = std::numeric_limits<double>::infinity();

  explicit QORTriangleTree(std::vector<Triangle> iTriangles);
  explicit QORTriangleTree(const QORPolyMeshCalls& iMesh);  // its live triangles
  ~QORTriangleTree();

  const Triangle& GetTriangle(int iNumber) const { return _triangles[_places[iNumber - _lowest]]; }  // of a hit
  static QORMathPoint GetClosest(const Triangle& iTriangle, const QORMathPoint& iPoint);

  /// False when no triangle is nearer than the limit.
  bool GetNearest(const QORMathPoint& iPoint, Hit& oHit, double iMost = Endless) const;

  /// First triangle that a ray of unit direction meets beyond one length and before another. Sides and corners count.
  bool CastRay(const QORMathPoint& iOrigin, const QORMathVector& iDirection, Hit& oHit, double iFrom = 0,
               double iTo = Endless) const;
  /// The same for some hundred rays. The first one of the others waits until the triangles are prepared for thousands.
  bool CastExactRay(const QORMathPoint& iOrigin, const QORMathVector& iDirection, Hit& oHit, double iFrom = 0,
                    double iTo = Endless) const;
  /// All of them, nearest first.
  std::vector<Hit> CastThrough(const QORMathPoint& iOrigin, const QORMathVector& iDirection, double iFrom = 0,
                               double iTo = Endless) const;

  /// Radius of the largest sphere that touches the point on the side of the unit direction and that no triangle enters
  /// deeper than its sag, or than the slack where that is larger. The slack must be about the sag of the mesh: on
  /// curved walls the triangles round the point would stop any sphere. With the number of the surface on which the
  /// point lies it holds for those triangles only; endless, it leaves them out. ioStop: the triangle that ended the
  /// last sphere, 0 for none; a neighbour starts well from it. Once the sphere is smaller than iLeast its size does not
  /// matter any more, and the search ends.
  double GetLargestSphere(const QORMathPoint& iPoint, const QORMathVector& iInwards, double iSlack, double iMost,
                          int& ioStop, int iSurface = 0, double iLeast = 0) const;

  /// The same for one triangle, whatever its own sag: makes the radius smaller when the triangle demands it.
  static bool Shrink(const Triangle& iTriangle, const QORMathPoint& iPoint, const QORMathVector& iInwards,
                     double iSlack, double& ioRadius);

  /// Triangles whose box meets the given one, in no order.
  void ForEachInBox(const QORMathPoint& iLow, const QORMathPoint& iHigh,
                    const std::function<void(const Triangle&)>& iJob) const;
  /// Triangles that a straight way from one point to another may run through, in no order. Most that lie along it, as
  /// those of a parallel skin do, are left out.
  void ForEachOnWay(const QORMathPoint& iFrom, const QORMathPoint& iTo,
                    const std::function<void(const Triangle&)>& iJob) const;

 private:
  struct Node;
  struct Builder;
  struct Child;
  struct Round;
  std::vector<Triangle> _triangles;  // in the order of the leaves
  std::vector<int> _places;          // by number − _lowest
  int _lowest = 0;
  std::unique_ptr<Node[]> _nodes;
  QORMathPoint _middle;  // nodes are in single precision about it, rounded outward
  double _size = 0;

  mutable std::once_flag _finderMade;  // when the first ray is cast
  mutable std::unique_ptr<QORRayFinder> _finder;

  void Build();
  template <class Bound, class Leaf>
  void Walk(Bound iBound, Leaf iLeaf) const;
};
