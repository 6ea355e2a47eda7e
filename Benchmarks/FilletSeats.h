#pragma once
// Where a fillet of a radius can lie at all.
#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "Base/Error.h"
#include "Geometry/Measure.h"
#include "Geometry/Surfaces.h"
#include "Meshes/SkinMesh.h"
#include "Meshes/TriangleTree.h"
#include "SharpEdgeRounding.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

/// A ball has a seat at a place of an edge where it touches both faces beside it and runs into nothing else. In a
/// groove narrower than itself, or on a wall lower than its radius, it leans on borders: no fillet of this radius lies
/// there.
class FilletSeats {
 public:
  FilletSeats(QORBody* iBody, double iRadius) : _body(iBody), _radius(iRadius), _tree(Mesh(iBody, iRadius, _faces)) {}

  /// Along most of the edge.
  bool HasSeat(const SharpEdge& iEdge) const {
    constexpr int kPlaces = 9;
    QORCrvLimits limits;
    iEdge.edge->GetLimits(limits);
    int seats = 0;
    for (int i = 0; i < kPlaces; i++) {
      QORCrvParam place;
      place.SetParam((i + .5) / kPlaces, limits.GetLow(), limits.GetHigh());
      const std::optional<QORMathPoint> centre = RollTo(iEdge, place);
      seats += centre && IsFree(*centre) && Touches(*centre, iEdge.sides[0]) && Touches(*centre, iEdge.sides[1]);
    }
    return 2 * seats > kPlaces;
  }

  /// The place of the ball that is nearest to the middle of the edge.
  QORMathPoint NearestOnBall(const SharpEdge& iEdge) const {
    QORCrvLimits limits;
    QORCrvParam middle;
    iEdge.edge->GetLimits(limits);
    middle.SetParam(.5, limits.GetLow(), limits.GetHigh());
    const Ball ball = PlaceBetweenTangents(iEdge, middle);
    return ball.centre + (ball.onEdge - ball.centre) * (_radius / ball.centre.DistanceTo(ball.onEdge));
  }

 private:
  struct Ball {
    QORMathPoint onEdge, centre;
    QORMathVector away[2];  // from the faces there
  };

  static constexpr double kSag = 0.01, kFree = 0.97;  // in radii: of the mesh, and what may seem to enter a ball for it

  static std::vector<QORTriangleTree::Triangle> Mesh(QORBody* iBody, double iRadius, std::vector<QORFace*>& oFaces) {
    constexpr double kAngle = 0.2;
    std::vector<QORTriangleTree::Triangle> triangles;
    for (const QORSkinTriangle& one : QORFindSkinTriangles(iBody, kSag * iRadius, kAngle)) {
      triangles.push_back({one.a, one.b, one.c, int(oFaces.size())});
      oFaces.push_back(one.face);
    }
    return triangles;
  }

  Ball PlaceBetweenTangents(const SharpEdge& iEdge, const QORCrvParam& iPlace) const {
    Ball ball;
    iEdge.edge->GetCurve()->EvalPoint(iPlace, ball.onEdge);
    for (int side : {0, 1}) {
      QORTopMathEvalToolKit(_body->GetFactory(), QORTopData())
          .EvalNormalOnEdge(iEdge.sides[side], iEdge.edge, iPlace, ball.away[side]);
      const short inShell = QORkyvOrientationUtil::ComputeOrientationFaceVsShell(iEdge.sides[side], _body);
      ball.away[side] = ball.away[side] * double(iEdge.isConvex ? inShell : -inShell);
    }
    const double opening = 1 + std::max(ball.away[0] * ball.away[1], -.95);
    ball.centre = ball.onEdge + (ball.away[0] + ball.away[1]) * (_radius / opening);
    return ball;
  }

  /// The ball's centre across a place of the edge, a radius off both surfaces.
  std::optional<QORMathPoint> RollTo(const SharpEdge& iEdge, const QORCrvParam& iPlace) const {
    std::optional<QORMathPoint> found;
    const auto noSurface = QORTry([&] {
      const Ball ball = PlaceBetweenTangents(iEdge, iPlace);
      QORMathPoint centre = ball.centre;
      QORMathVector along;
      iEdge.edge->GetCurve()->EvalTangent(iPlace, along);
      along = along * (1 / along.Norm());
      QORSurParam feet[2];
      for (int side : {0, 1}) iEdge.sides[side]->GetSurface()->GetParamOf(ball.onEdge, feet[side]);
      constexpr int kMostSteps = 12;
      for (int step = 0; step < kMostSteps; step++) {
        double gaps[2];
        QORMathVector off[2], across[2];
        for (int side : {0, 1}) {
          off[side] = centre - MoveFoot(iEdge.sides[side]->GetSurface(), centre, feet[side]);
          const double length = off[side].Norm(), towards = off[side] * ball.away[side] < -0.2 * length ? -1 : 1;
          if (length < 1e-9) return;
          gaps[side] = towards * length - _radius;
          off[side] = off[side] * (towards / length);
          across[side] = off[side] - along * (off[side] * along);
        }
        if (std::max(std::abs(gaps[0]), std::abs(gaps[1])) < 1e-3 * _radius) {
          found = centre;
          return;
        }
        const double aa = across[0] * across[0], ab = across[0] * across[1], bb = across[1] * across[1],
                     size = aa * bb - ab * ab;
        if (size < 1e-6) return;
        centre = centre + across[0] * ((gaps[1] * ab - gaps[0] * bb) / size) +
                 across[1] * ((gaps[0] * ab - gaps[1] * aa) / size);
      }
    });
    return noSurface ? std::nullopt : found;
  }

  /// To the place of a surface that is nearest to a point.
  static QORMathPoint MoveFoot(QORSurface* iSurface, const QORMathPoint& iPoint, QORSurParam& ioFoot) {
    QORMathPoint foot;
    QORMathVector u, v;
    constexpr int kMostSteps = 20;
    for (int step = 0; step < kMostSteps; step++) {
      iSurface->EvalPoint(ioFoot, foot);
      iSurface->EvalFirstDeriv(ioFoot, u, v);
      const QORMathVector off = iPoint - foot;
      const double uu = u * u, uv = u * v, vv = v * v, size = uu * vv - uv * uv;
      if (!(size > 1e-12)) break;
      const double du = ((off * u) * vv - (off * v) * uv) / size, dv = ((off * v) * uu - (off * u) * uv) / size;
      ioFoot.Set(ioFoot.GetU() + du, ioFoot.GetV() + dv);
      if (std::abs(du) + std::abs(dv) < 1e-10) break;
    }
    iSurface->EvalPoint(ioFoot, foot);
    return foot;
  }

  bool IsFree(const QORMathPoint& iCentre) const {
    QORTriangleTree::Hit hit;
    return !_tree.GetNearest(iCentre, hit, kFree * _radius);
  }

  bool Touches(const QORMathPoint& iCentre, QORFace* iFace) const {
    constexpr double kFlat = 0.98;  // cosine: a ball that only leans on the border of a face doesn't touch it
    const double far = (2 - kFree) * _radius;
    const QORMathVector reach(far, far, far);
    bool touches = false;
    _tree.ForEachInBox(iCentre - reach, iCentre + reach, [&](const QORTriangleTree::Triangle& triangle) {
      if (_faces[triangle.number] != iFace) return;
      const QORMathVector there = QORTriangleTree::GetClosest(triangle, iCentre) - iCentre;
      const QORMathVector normal = (triangle.b - triangle.a) ^ (triangle.c - triangle.a);
      touches |= there.Norm() < far && std::abs(there * normal) > kFlat * there.Norm() * normal.Norm();
    });
    return touches;
  }

  QORBody* _body;
  double _radius;
  std::vector<QORFace*> _faces;  // by triangle
  QORTriangleTree _tree;
};
