#pragma once
// The same questions, answered by asking all triangles of a mesh one after the other.
#include <algorithm>
#include <cmath>
#include <memory>
#include <vector>

#include "Geometry/Surfaces.h"
#include "Meshes/CldPolygon.h"
#include "Meshes/Tessellation.h"
#include "Meshes/TriangleTree.h"
#include "Support/Shapes.h"

class BruteForce {
 public:
  /// Triangles of plane faces are exact, those of others lie off by up to the sag.
  BruteForce(QORBody* iBody, double iSag) : _sag(iSag) {
    QORCldPolygon* polygon = QORGeoFactoryProtected(iBody->GetFactory()).CreateCldPolygon();
    const QORTessSettings settings(iSag, 0, M_PI / 4, 0, 2, 3, "test");
    TesselateInCl(iBody, settings, polygon, 1, 0, 0, nullptr, "test");
    for (int t = 1, corners[3]; t <= polygon->GetMaxTriangle(); t++) {
      double u, v;
      const std::unique_ptr<QORCldAttribute> place(polygon->GetTriangleAttribute(t));
      polygon->GetTriangle(t, corners);
      QORMathPoint p[3];
      for (int k = 0; k < 3; k++) polygon->GetPosition(corners[k], p[k]);
      const bool isPlane = dynamic_cast<QORPlane*>(place->GetFace(u, v)->GetSurface());
      const QORMathPoint middle = p[0] + ((p[1] - p[0]) + (p[2] - p[0])) / 3;
      const double size = std::max({middle.DistanceTo(p[0]), middle.DistanceTo(p[1]), middle.DistanceTo(p[2])});
      _triangles.push_back({{p[0], p[1], p[2], t}, (p[1] - p[0]) ^ (p[2] - p[0]), middle, size, isPlane});
    }
    iBody->GetFactory()->Remove(polygon);
  }

  /// Diameter of the largest sphere that touches the point on the side of the direction and that no triangle enters
  /// deeper than the slack. Such spheres lie inside each other, so halving finds where a triangle ends them.
  double GetDiameter(const QORMathPoint& iPoint, const QORMathVector& iInwards, double iSlack, double iSlackOfPlanes,
                     double iMost) const {
    double radius = iMost / 2;
    for (const Triangle& triangle : _triangles) {
      auto isFree = [&](double r) {
        const QORMathPoint centre = iPoint + iInwards * r;
        const double far = r + triangle.size;
        if (centre.SquareDistanceTo(triangle.middle) > far * far) return true;
        return QORTriangleTree::GetClosest(triangle.corners, centre).DistanceTo(centre) >=
               r - (triangle.isPlane ? iSlackOfPlanes : iSlack);
      };
      if (isFree(radius)) continue;
      double free = 0;
      for (int i = 0; i < 50; i++) {
        const double middle = (free + radius) / 2;
        (isFree(middle) ? free : radius) = middle;
      }
    }
    return 2 * radius;
  }

  /// Whether a ray may leave the matter after such a way: through the first triangle that it meets from inside, from
  /// the point or from one beside it. In edges and along faces only that can be told.
  bool IsWay(double iWay, const QORMathPoint& iPoint, const QORMathVector& iInwards, double iTolerance) const {
    const QORMathVector aside =
        QORMathDirection(std::fabs(iInwards[0]) < .6 ? iInwards ^ QORMathI : iInwards ^ QORMathJ);
    for (const QORMathVector& shift : {QORMathVector(), aside, -aside, iInwards ^ aside, aside ^ iInwards}) {
      const QORMathPoint from = iPoint + shift * (2 * iTolerance);
      double way = HUGE_VAL, slope = 1;
      for (const Triangle& triangle : _triangles) {
        if (((triangle.middle - from) ^ iInwards).SquareNorm() > 1.01 * triangle.size * triangle.size) continue;
        const QORMathPoint &a = triangle.corners.a, &b = triangle.corners.b, &c = triangle.corners.c;
        const double towards = triangle.outwards * iInwards, t = (a - from) * triangle.outwards / towards;
        if (!(towards > 1e-6 * triangle.outwards.Norm()) || !(t > 2 * _sag && t < way)) continue;
        const QORMathPoint hit = from + iInwards * t;
        auto isInside = [&](const QORMathPoint& p, const QORMathPoint& q) {
          return ((q - p) ^ (hit - p)) * triangle.outwards >= -1e-9 * triangle.outwards.SquareNorm();
        };
        if (isInside(a, b) && isInside(b, c) && isInside(c, a)) way = t, slope = towards / triangle.outwards.Norm();
      }
      if (std::fabs(iWay - way) <= 2 * iTolerance / slope) return true;
    }
    // A ray from an acute edge leaves at once.
    return iWay == 0 && std::any_of(_triangles.begin(), _triangles.end(), [&](const Triangle& triangle) {
             return triangle.outwards * iInwards > 0 &&
                    QORTriangleTree::GetClosest(triangle.corners, iPoint).DistanceTo(iPoint) <= iTolerance;
           });
  }

 private:
  struct Triangle {
    QORTriangleTree::Triangle corners;
    QORMathVector outwards;
    QORMathPoint middle;
    double size;  // largest distance from the middle
    bool isPlane;
  };
  std::vector<Triangle> _triangles;
  double _sag;
};
