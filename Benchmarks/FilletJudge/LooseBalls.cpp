/*
 * Tells whether a ball of a given radius finds no proper hold on both sides of an edge. The
 * constructor keeps a box for each face and the smooth connections between faces, which are not
 * renewed if the body changes. AreAllAlong tries five places; at each, HasOne lays the ball
 * against both tangent planes and lets PushAside move it out of whatever it runs into. A ball that
 * did not have to move is rolled by Hangs until it rests on both sides; one that was moved is
 * judged by Leans, which looks for a second face to hold it.
 */
#include "LooseBalls.h"

#include <BRepBuilderAPI_MakeVertex.hxx>
#include <BRepExtrema_DistShapeShape.hxx>

#include <algorithm>
#include <cmath>

#include "../SharpEdges.h"
#include "Geometry/Factory.h"
#include "Geometry/Surfaces.h"

namespace {

constexpr double kSame = 1e-3;  // in radii
constexpr double kFree = 0.98;  // in radii: faces that bend come as near to a ball that touches their tangent planes

}  // namespace

LooseBalls::LooseBalls(QORBody* iBody, double iRadius) : _radius(iRadius), _body(iBody) {
  for (QORFace* face : iBody->GetFaces()) face->GetBox(_boxes[face]);
  for (QOREdge* edge : iBody->GetEdges()) {
    QORListPtrQORFace sides;
    TopologicalBasic::GetBnddFaces(edge, iBody, sides);
    // Only a smooth edge between exactly two faces joins them, and in both directions, so that
    // Continue can walk either way.
    if (sides.Size() != 2 || IsSharp(edge, iBody)) continue;
    _continuations[sides[1]].push_back(sides[2]);
    _continuations[sides[2]].push_back(sides[1]);
  }
}

bool LooseBalls::AreAllAlong(QOREdge* iEdge) const {
  const std::vector<double> places = {.5, .1, .3, .7, .9};
  // Stops at the first place that fails, so an edge passes only if all five do.
  return std::ranges::all_of(places, [&](double place) { return HasOne(iEdge, place); });
}

// The edge must have two faces in the body, since both are used unchecked.
bool LooseBalls::HasOne(QOREdge* iEdge, double iShare) const {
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
    // The convexity turns both normals to the same side of the matter, the one on which the ball
    // lies.
    sum = sum + normal * double(sharpness.convexity >= 0 ? inShell : -inShell);
  }
  constexpr double kLeast = 0.05;  // between faces that nearly fold back it would lie at infinity
  // The sum has to be scaled until it measures one radius along each unit normal, and along either
  // it measures half its own square. With normals 60 degrees apart the square is 3, the factor two
  // thirds of the radius, and the centre 1.15 radii from the edge.
  const QORMathPoint centre = onEdge + sum * (_radius / std::max(sum * sum / 2, kLeast));
  const std::optional<QORMathPoint> free = PushAside(centre);
  if (!free) return false;  // it has no room, which others tell
  // An exact comparison is right here: PushAside hands back the very same point if nothing was in
  // the way.
  return free->DistanceTo(centre) == 0 ? Hangs(centre, sides[1], sides[2]) : Leans(*free);
}

/// The ball touches the tangent planes of both faces. From there it is rolled until it is a radius away from both of
/// them, or from others that continue them smoothly.
bool LooseBalls::Hangs(QORMathPoint iCentre, QORFace* iOne, QORFace* iOther) const {
  // Each side leaves out the face that the other starts from, so that the two contacts stay apart.
  const std::vector<QORFace*> one = Continue(iOne, iOther, iCentre), other = Continue(iOther, iOne, iCentre);
  constexpr int kMostSteps = 30;
  for (int i = 0; i < kMostSteps; i++) {
    const Contact first = FindContact(one, iCentre), second = FindContact(other, iCentre);
    const double length = first.away.Norm(), otherLength = second.away.Norm();
    // The directions below are divided by these lengths, which must not vanish.
    if (std::min(length, otherLength) < kSame * _radius) return false;
    const double lack = _radius - length, otherLack = _radius - otherLength;
    // Both distances are right to a thousandth of the radius. A contact that is not flat lies on a
    // border, and one such is enough.
    if (std::max(std::abs(lack), std::abs(otherLack)) < kSame * _radius) return !first.isFlat || !second.isFlat;
    const QORMathVector way = first.away * (1 / length), otherWay = second.away * (1 / otherLength);
    const double along = way * otherWay, across = 1 - along * along;
    if (across < kSame) return false;
    // The two factors solve a pair of equations: the step gains each lack along its own direction,
    // although the directions are not square to each other. If they are nearly parallel there is
    // no such step, hence the test before.
    iCentre = iCentre + way * ((lack - along * otherLack) / across) + otherWay * ((otherLack - along * lack) / across);
  }
  return false;  // not known
}

// Gives the centre after moving it away from the nearest face, again and again, until none is
// closer than 0.98 radii. Empty if the centre lies almost on a face, or if there is still no room
// after the last push, as between two faces that send the ball back and forth.
std::optional<QORMathPoint> LooseBalls::PushAside(QORMathPoint iCentre) const {
  constexpr int kMostPushes = 50;
  for (int i = 0; i < kMostPushes; i++) {
    const std::vector<QORFace*> near = FacesNear(iCentre, kFree * _radius);
    if (near.empty()) return iCentre;
    const Contact nearest = FindContact(near, iCentre);
    const double length = nearest.away.Norm();
    // FacesNear goes by boxes alone, so even the nearest face may turn out to be far enough away.
    if (length >= kFree * _radius) return iCentre;
    if (length < kSame * _radius) return {};
    // Moves it to a full radius from the foot: with radius 2 and a distance of 1.5 the factor is a
    // third, and the step 0.5.
    iCentre = iCentre + nearest.away * (_radius / length - 1);
  }
  return {};
}

/// Whether it lies against one face at most.
bool LooseBalls::Leans(const QORMathPoint& iCentre) const {
  constexpr double kApart = 0.999;  // cosine
  std::optional<QORMathVector> first;
  // Reaches as far beyond the radius as PushAside lets faces come within it: 1.02 against 0.98.
  for (QORFace* face : FacesNear(iCentre, (2 - kFree) * _radius)) {
    const Contact one = FindContact({face}, iCentre);
    const double length = one.away.Norm();
    // A face touched only at its border gives no hold and does not count.
    if (!one.isFlat || length > (2 - kFree) * _radius) continue;
    if (!first) first = one.away * (1 / length);
    // Faces touched in the same direction, within about 2.6 degrees, count as one, such as two
    // that meet smoothly under the ball. The first is compared with itself and passes.
    if (*first * one.away < kApart * length) return false;
  }
  return true;
}

/// The face with those that continue it, as far as the ball could touch them.
std::vector<QORFace*> LooseBalls::Continue(QORFace* iFace, QORFace* iOther, const QORMathPoint& iNear) const {
  std::vector<QORFace*> faces = {iFace};
  // The list grows while it is walked, so it needs an index. The first face is taken however far
  // it is; others must come within two radii, which leaves the ball a radius to roll.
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

// May return faces that are farther away than the reach, since a box is larger than its face, but
// misses none that is nearer. Callers measure again.
std::vector<QORFace*> LooseBalls::FacesNear(const QORMathPoint& iCentre, double iReach) const {
  std::vector<QORFace*> near;
  for (QORFace* face : _body->GetFaces())
    if (_boxes.at(face).SquareDistanceTo(iCentre) < iReach * iReach) near.push_back(face);
  return near;
}

/// With the nearest place of some faces.
LooseBalls::Contact LooseBalls::FindContact(const std::vector<QORFace*>& iFaces, const QORMathPoint& iCentre) const {
  constexpr double kFlat = 0.02;  // rad: what it leans by on a border that it reaches but just
  const TopoDS_Shape centre = BRepBuilderAPI_MakeVertex(gp_Pnt(iCentre.GetX(), iCentre.GetY(), iCentre.GetZ())).Shape();
  double nearest = 1e300;
  Contact contact{{}, true};
  for (QORFace* face : iFaces) {
    // The distance to the box is a lower bound, so a face that cannot beat the nearest is passed
    // over cheaply.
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
    // Compares the sine of the angle between the way to the centre and the normal. The sign of the
    // normal has no effect, so the face's orientation is not needed.
    contact.isFlat = (contact.away ^ normal).Norm() < kFlat * contact.away.Norm();
  }
  return contact;
}
