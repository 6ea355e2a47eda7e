/*
 * Tells whether a ball of a given radius, laid into an edge, comes to rest against the border of a
 * face instead of its inside. The constructor keeps a box for each face and notes which faces go
 * over smoothly into each other. AreAllAlong then tries five places; at each, HasOne lays the ball
 * against both tangent planes, gives up if a face is in the way, and rolls it until it is a radius
 * away from both sides. Boxes and neighbours are not renewed, so the body must stay as it is while
 * the object is in use.
 */
#include "HangingBalls.h"

#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepExtrema_DistShapeShape.hxx>

#include <algorithm>
#include <cmath>

#include "../SharpEdges.h"
#include "Geometry/Factory.h"
#include "Geometry/Surfaces.h"
#include "Support/Measures.h"

namespace {

constexpr double kSame = 1e-3;  // in radii

}  // namespace

HangingBalls::HangingBalls(QORBody* iBody, double iRadius) : _body(iBody), _radius(iRadius) {
  for (QORFace* face : iBody->GetFaces()) face->GetBox(_boxes[face]);
  for (QOREdge* edge : iBody->GetEdges()) {
    QORListPtrQORFace sides;
    TopologicalBasic::GetBnddFaces(edge, iBody, sides);
    // Lists count from 1 here. A sharp edge, or one without exactly two faces, joins nothing.
    if (sides.Size() != 2 || IsSharp(edge, iBody)) continue;
    _continuations[sides[1]].push_back(sides[2]);
    _continuations[sides[2]].push_back(sides[1]);
  }
}

bool HangingBalls::AreAllAlong(QOREdge* iEdge) const {
  // Shares of the edge's range. The middle comes first, as one failure ends the search.
  const std::vector<double> places = {.5, .1, .3, .7, .9};
  return std::ranges::all_of(places, [&](double place) { return HasOne(iEdge, place); });
}

// The edge needs two faces in the body: both are used without a look at their number.
bool HangingBalls::HasOne(QOREdge* iEdge, double iShare) const {
  QORListPtrQORFace sides;
  QORTopSharpness sharpness;
  TopologicalBasic::GetBnddFaces(iEdge, _body, sides);
  TopologicalBasic::GetGlobalSharpness(nullptr, iEdge, sides[1], sides[2], sharpness);
  QORCrvLimits limits;
  iEdge->GetLimits(limits);
  QORCrvParam place;
  place.SetParam(iShare, limits.GetLow(), limits.GetHigh());
  QORMathPoint onEdge;
  iEdge->GetCurve()->EvalPoint(place, onEdge);
  QORMathVector sum;
  for (QORFace* side : sides) {
    QORMathVector normal;
    QORTopMathEvalToolKit(_body->GetFactory(), QORTopData()).EvalNormalOnEdge(side, iEdge, place, normal);
    const short inShell = QORkyvOrientationUtil::ComputeOrientationFaceVsShell(side, _body);
    // Both normals are turned together by the convexity, so that their sum points to the side on
    // which the ball lies.
    sum = sum + normal * double(sharpness.convexity >= 0 ? inShell : -inShell);
  }
  // Where the ball touches both tangent planes. From there it is rolled until it is a radius away from both faces.
  constexpr double kLeast = 0.05;  // between faces that nearly fold back it would lie at infinity
  // With unit normals, half the square of the sum is what the sum measures along either normal, so
  // this centre is a radius away from both planes. At a right angle the square is 2 and the centre
  // lies at the edge plus radius times sum. The lower bound keeps it within about 6.3 radii of the
  // edge.
  QORMathPoint centre = onEdge + sum * (_radius / std::max(sum * sum / 2, kLeast));
  if (!IsFree(centre)) return false;
  const std::vector<QORFace*> one = Continue(sides[1], sides[2], centre), other = Continue(sides[2], sides[1], centre);
  constexpr int kMostSteps = 30;
  for (int i = 0; i < kMostSteps; i++) {
    const Contact first = FindContact(one, centre), second = FindContact(other, centre);
    const double length = first.away.Norm(), otherLength = second.away.Norm();
    // So close to a face there is no reliable direction away from it, and the division below would
    // fail.
    if (std::min(length, otherLength) < kSame * _radius) return false;
    const double lack = _radius - length, otherLack = _radius - otherLength;
    // At rest on both sides. It hangs if at least one of them is touched at a border.
    if (std::max(std::abs(lack), std::abs(otherLack)) < kSame * _radius) return !first.isFlat || !second.isFlat;
    const QORMathVector way = first.away * (1 / length), otherWay = second.away * (1 / otherLength);
    const double along = way * otherWay, across = 1 - along * along;
    // The two directions are nearly parallel, within about 1.8 degrees, and no step could mend
    // both distances.
    if (across < kSame) return false;
    // Solves for the step that gains the lack along one direction and the other lack along the
    // other. At right angles these are simply two separate moves. Curved faces need several
    // rounds.
    centre = centre + way * ((lack - along * otherLack) / across) + otherWay * ((otherLack - along * lack) / across);
  }
  return false;  // not known
}

/// The face with those that continue it, as far as the ball could touch them.
std::vector<QORFace*> HangingBalls::Continue(QORFace* iFace, QORFace* iOther, const QORMathPoint& iNear) const {
  std::vector<QORFace*> faces = {iFace};
  // By index, because the list grows during the walk. Faces already in it are not added again,
  // which ends the walk on a closed ring. The face across the edge stays out, so that both sides
  // do not end up with the same contact.
  for (size_t i = 0; i < faces.size(); i++) {
    const auto next = _continuations.find(faces[i]);
    if (next == _continuations.end()) continue;
    for (QORFace* face : next->second)
      if (face != iOther && !std::ranges::count(faces, face) &&
          _boxes.at(face).SquareDistanceTo(iNear) < std::pow(2 * _radius, 2))
        faces.push_back(face);
  }
  return faces;
}

HangingBalls::Contact HangingBalls::FindContact(const std::vector<QORFace*>& iFaces,
                                                const QORMathPoint& iCentre) const {
  constexpr double kFlat = 0.02;  // rad: what it leans by on a border that it reaches but just
  const TopoDS_Shape centre = BRepBuilderAPI_MakeVertex(gp_Pnt(iCentre.GetX(), iCentre.GetY(), iCentre.GetZ())).Shape();
  // Its square overflows to infinity, so the box test does not skip the first face.
  double nearest = 1e300;
  Contact contact{{}, true};
  for (QORFace* face : iFaces) {
    // A face is no nearer than its box, which saves the costly distance for most candidates that
    // cannot win.
    if (_boxes.at(face).SquareDistanceTo(iCentre) >= nearest * nearest) continue;
    const BRepExtrema_DistShapeShape distance(centre, QOROcctBridge::ToOcct(face));
    if (!distance.IsDone() || distance.Value() >= nearest) continue;
    nearest = distance.Value();
    const gp_Pnt there = distance.PointOnShape2(1);
    const QORMathPoint foot(there.X(), there.Y(), there.Z());
    QORSurParam place;
    QORMathVector normal;
    face->GetSurface()->GetParamOf(foot, place);
    face->GetSurface()->EvalNormal(place, normal);
    contact.away = iCentre - foot;
    // The cross product gives the sine of the lean, whichever way the normal points. Inside a face
    // the shortest way is square to it; at a border it may lean, here by more than about 1.1
    // degrees.
    contact.isFlat = (contact.away ^ normal).Norm() < kFlat * contact.away.Norm();
  }
  return contact;
}

bool HangingBalls::IsFree(const QORMathPoint& iCentre) const {
  constexpr double kFree = 0.985;  // in radii: a face that bends may come as near before the ball is rolled
  // All faces count, also the two at the edge. With radius 10 a face 9.9 away is allowed, one 9.8
  // away is not.
  return std::ranges::none_of(_boxes, [&](const auto& one) {
    return one.second.SquareDistanceTo(iCentre) < std::pow(kFree * _radius, 2) &&
           Measures::Distance(one.first, iCentre) < kFree * _radius;
  });
}
