#include "BallRoom.h"

#include <algorithm>
#include <deque>
#include <utility>

#include "Base/ParallelFor.h"
#include "Base/Run.h"
#include "Geometry/Factory.h"
#include "Geometry/Measure.h"
#include "Ground/NearestPlaces.h"
#include "Maths/Boxes.h"
#include "Maths/Exactness.h"
#include "Operators/Domains.h"
#include "QORAutoFilletCollidable.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"
#include "Topology/ShapeUtilities.h"

namespace {

constexpr double kSag = 0.01;  // of the mesh, in radii
constexpr double kFree = QORAutoFilletCollidablePolyhedron::kFree;
constexpr double kFlat = 0.98;   // cosine between the way to a touched place and the normal there
constexpr int kPlaces = 5;       // along an edge
constexpr double kTight = 1.01;  // bends of a face that no ball touches, in bends of the ball
constexpr int kMostPushes = 50;  // off other faces, until the ball lies between them
constexpr double kMostWay = 8;   // on which it is pushed, in radii
// From an edge to what its ball may touch, in radii: it begins no farther away than at faces that nearly fold back.
constexpr double kFarthest = 6.4 + kMostWay + 1;

/// Whether a face bends more tightly towards a ball than the ball does.
bool BendsMore(QORFace* iFace, const QORSurParam& iPlace, const QORMathVector& iAway, double iRadius) {
  double least = 0, most = 0;
  const auto noNormal = QORTry([&] {
    QORMathVector normal;
    iFace->GetSurface()->EvalNormal(iPlace, normal);
    QORLocalAnalysis2D(iFace->GetSurface(), iPlace).GetMinMaxCurvature(least, most);
    if (normal * iAway < 0) most = -least;
  });
  return !noNormal && most * iRadius > kTight;
}

bool BendsMore(const QORAutoFilletStructuringElement& iBall) {
  return BendsMore(iBall.edge->sides[0], iBall.places[0], iBall.away[0], iBall.edge->radius) ||
         BendsMore(iBall.edge->sides[1], iBall.places[1], iBall.away[1], iBall.edge->radius);
}

}  // namespace

QORAutoFilletCollidablePolyhedron::QORAutoFilletCollidablePolyhedron(QORBody* iBody, double iSmallestRadius)
    : QORAutoBaseCollidable(nullptr), _grid(QORAutoFilletPolyhedron(iBody, kSag * iSmallestRadius)) {}

QORAutoFilletCollidablePolyhedron::QORAutoFilletCollidablePolyhedron(QORBody* iBody, double iSmallestRadius,
                                                                     const std::vector<QORMathBox>& iWhere)
    : QORAutoBaseCollidable(nullptr), _grid(QORAutoFilletPolyhedron(iBody, iWhere, kSag * iSmallestRadius)) {}

bool QORAutoFilletCollidablePolyhedron::CollideWith(QORAutoBaseStructuringElement* iElement,
                                                    QORListPtrQORAutoBaseCollision& ioCollisions, bool iCollectAll) {
  const auto& ball = static_cast<const QORAutoFilletStructuringElement&>(*iElement);
  const double radius = ball.edge->radius;
  const QORMathVector reach(radius, radius, radius);
  const int before = ioCollisions.Size();
  const auto isKnown = [&](QORFace* face) {
    return std::ranges::any_of(
        ioCollisions, [&](QORAutoBaseCollision* one) { return one->GetAsAutoFilletCollision()->GetFace() == face; });
  };
  if (GetTree())
    GetTree()->ForEachInBox(ball.centre - reach, ball.centre + reach, [&](const QORTriangleTree::Triangle& triangle) {
      QORFace* const face = GetFace(triangle);
      if (face != ball.edge->sides[0] && face != ball.edge->sides[1] &&
          (iCollectAll || ioCollisions.Size() == before) &&
          QORTriangleTree::GetClosest(triangle, ball.centre).DistanceTo(ball.centre) < kFree * radius && !isKnown(face))
        ioCollisions.Append(new QORAutoFilletCollision(face));
    });
  return ioCollisions.Size() > before;
}

BallRoom::BallRoom(QORBody* iBody, double iSmallestRadius) : _body(iBody), _smallestRadius(iSmallestRadius) {}

QORAutoFilletCollidablePolyhedron& BallRoom::GetWalls() const {
  if (_walls) return *_walls;
  const auto find = [&] { return std::make_shared<QORAutoFilletCollidablePolyhedron>(_body, _smallestRadius); };
  if (QORRunOfThread() == 0) return *(_walls = find());  // nobody knows how long the body stays as it is
  // One step after the other looks at the same part.
  struct Known {
    QORBody* body = nullptr;
    int tag = 0;
    double radius = 0;
    std::shared_ptr<QORAutoFilletCollidablePolyhedron> walls = {};
  };
  constexpr size_t kMost = 2;  // they are large
  std::deque<Known>& all = QORKeptForRun<std::deque<Known>>();
  const int tag = int(_body->GetPersistentTag());
  const auto known = std::ranges::find_if(
      all, [&](const Known& one) { return one.body == _body && one.tag == tag && one.radius == _smallestRadius; });
  if (known != all.end()) return *(_walls = known->walls);
  _walls = find();
  all.push_front({_body, tag, _smallestRadius, _walls});
  if (all.size() > kMost) all.pop_back();
  return *_walls;
}

BallRoom::BallRoom(QORBody* iBody, double iSmallestRadius, const std::vector<SharpEdge>& iEdges)
    : BallRoom(iBody, iSmallestRadius) {
  std::vector<QORMathBox> boxes(iEdges.size());
  for (size_t i = 0; i < iEdges.size(); i++) iEdges[i].edge->GetBox(boxes[i]);
  QORListPtrQORCell near;
  for (QORFace* face : iBody->GetFaces()) {
    QORMathBox box;
    face->GetBox(box);
    for (size_t i = 0; i < iEdges.size(); i++)
      if (const double reach = kFarthest * iEdges[i].radius; box.SquareDistanceTo(boxes[i]) < reach * reach) {
        near.Append(face);
        break;
      }
  }
  const std::unique_ptr<QORExtractCellsOpe> extract(
      QORCreateExtractCellsOpe(iBody->GetFactory(), QORTopData(), iBody, near));
  extract->Run();
  QORBody* const region = extract->GetResult();
  for (size_t i = 0; i < iEdges.size(); i++) {
    const QORMathVector reach = QORMathVector(1, 1, 1) * (kFarthest * iEdges[i].radius);
    boxes[i] = QORMathBox(boxes[i].GetLow() - reach, boxes[i].GetHigh() + reach);
  }
  _walls = std::make_shared<QORAutoFilletCollidablePolyhedron>(region, iSmallestRadius, boxes);
  iBody->GetFactory()->Remove(region, 1);
}

BallRoom::~BallRoom() = default;

/// Some along the edge, each touching the tangent planes of both faces.
std::vector<BallRoom::Ball> BallRoom::PlaceBalls(const SharpEdge& iEdge) const {
  std::vector<Ball> balls;
  QORCrvLimits limits;
  iEdge.edge->GetLimits(limits);
  for (int i = 0; i < kPlaces; i++) {
    QORCrvParam place;
    place.SetParam((i + .5) / kPlaces, limits.GetLow(), limits.GetHigh());
    QORMathPoint point;
    iEdge.edge->GetCurve()->EvalPoint(place, point);
    QORMathVector normals[2];
    Ball& ball = balls.emplace_back();
    for (int side : {0, 1}) {
      const QORTopMathEvalToolKit toolkit(_body->GetFactory(), QORTopData());
      toolkit.EvalPlaceOnEdge(iEdge.sides[side], iEdge.edge, place, ball.places[side]);
      toolkit.EvalNormalOnEdge(iEdge.sides[side], iEdge.edge, place, normals[side]);
      const short inShell = QORkyvOrientationUtil::ComputeOrientationFaceVsShell(iEdge.sides[side], _body);
      normals[side] = normals[side] * double(iEdge.isConvex ? inShell : -inShell);  // to where the ball lies
    }
    // Faces that nearly fold back would send it to infinity.
    const double opening = 1 + std::max(normals[0] * normals[1], -.95);
    ball.edge = &iEdge, ball.onEdge = point;
    ball.centre = point + (normals[0] + normals[1]) * (iEdge.radius / opening);
    for (int side : {0, 1}) ball.away[side] = normals[side];
  }
  return balls;
}

/// No surface whose face is near comes into the ball. Far from its edge it may lie beyond a thin wall.
bool BallRoom::LiesOpen(const Ball& iBall) const {
  constexpr double kNear = 2;  // in radii
  const double radius = iBall.edge->radius;
  if (iBall.centre.DistanceTo(iBall.onEdge) > kNear * radius) return false;
  if (_faces.empty())
    for (QORFace* face : _body->GetFaces()) face->GetBox(_faces.emplace_back(face, QORMathBox()).box);
  return std::ranges::none_of(_faces, [&](Face& one) {
    if (one.box.SquareDistanceTo(iBall.centre) > std::pow((2 - kFree) * radius, 2))
      return std::ranges::count(iBall.edge->sides, one.face) > 0;  // it has left its own face
    if (!one.middle) one.middle = MiddleOf(one.face);
    QORMathPoint foot;
    QORSurface* const surface = one.face->GetSurface();
    surface->EvalPoint(NearestOn(surface, iBall.centre, *one.middle), foot);
    return foot.DistanceTo(iBall.centre) < (1 + kFree) / 2 * radius;  // triangles would lie a little nearer
  });
}

bool BallRoom::IsOpen(const SharpEdge& iEdge) const {
  int blocked = 0;
  for (const Ball& ball : PlaceBalls(iEdge))
    if ((!LiesOpen(ball) || BendsMore(ball)) && ++blocked > 1) return false;  // one may lie in a corner
  return true;
}

bool BallRoom::HasRoom(const SharpEdge& iEdge) const {
  return !GetWalls().GetTree() || std::ranges::any_of(PlaceBalls(iEdge), [&](const Ball& ball) {
    return FindRest(ball, iEdge.radius).has_value();
  });
}

double BallRoom::GetFreeShare(const SharpEdge& iEdge) const {
  const std::vector<Ball> balls = PlaceBalls(iEdge);
  const auto isFree = [&](const Ball& ball) { return FindRest(ball, iEdge.radius).has_value(); };
  return GetWalls().GetTree() ? double(std::ranges::count_if(balls, isFree)) / kPlaces : 1;
}

double BallRoom::GetTouchingShare(const SharpEdge& iEdge) const {
  const std::vector<Ball> balls = PlaceBalls(iEdge);
  const auto touches = [&](const Ball& ball) {
    if (BendsMore(ball)) return false;
    const std::optional<QORMathPoint> rest = FindRest(ball, iEdge.radius);
    return rest && (rest->DistanceTo(ball.centre) == 0 || Touches(*rest, iEdge));
  };
  return GetWalls().GetTree() ? double(std::ranges::count_if(balls, touches)) / kPlaces : 1;
}

/// Flat: a ball that only leans on the border of a face makes no fillet there.
bool BallRoom::Touches(const QORMathPoint& iCentre, const SharpEdge& iEdge) const {
  const double far = (2 - kFree) * iEdge.radius;
  const QORMathVector reach(far, far, far);
  bool touches = false;
  GetWalls().GetTree()->ForEachInBox(iCentre - reach, iCentre + reach, [&](const QORTriangleTree::Triangle& triangle) {
    QORFace* const face = GetWalls().GetFace(triangle);
    if (face != iEdge.sides[0] && face != iEdge.sides[1]) return;
    const QORMathVector there = QORTriangleTree::GetClosest(triangle, iCentre) - iCentre;
    const QORMathVector normal = (triangle.b - triangle.a) ^ (triangle.c - triangle.a);
    touches |= there.Norm() < far && std::abs(there * normal) > kFlat * there.Norm() * normal.Norm();
  });
  return touches;
}

std::vector<QORFace*> BallRoom::FindObstacles(const SharpEdge& iEdge) const {
  std::vector<Ball> balls = PlaceBalls(iEdge);
  QORListPtrQORAutoBaseStructuringElement elements;
  QORListPtrQORAutoBaseCollision collisions;
  for (Ball& ball : balls) elements.Append(&ball);
  GetWalls().Collide(elements, collisions, true);
  std::vector<QORFace*> faces;
  for (QORAutoBaseCollision* one : collisions) {
    faces.push_back(one->GetAsAutoFilletCollision()->GetFace());
    delete one;
  }
  return faces;
}

/// A ball too large for a thin wall would find room beyond it.
bool BallRoom::IsOnTheSameSide(const QORMathPoint& iOnEdge, const QORMathPoint& iCentre, double iRadius) const {
  if (_size == 0) {
    QORMathBox box;
    _body->GetBox(box);
    _size = box.GetDiagonal();
  }
  // Triangles may lie as far off as this. Of balls larger than the part it would pass all of its walls.
  const double length = (iCentre - iOnEdge).Norm(), apart = (1 - kFree) * std::min(iRadius, _size);
  double last = 0;
  int crossings = 0;
  for (const QORTriangleTree::Hit& hit :
       GetWalls().GetTree()->CastThrough(iOnEdge, (iCentre - iOnEdge) * (1 / length), apart, length)) {
    crossings += hit.length > last + 1e-6 * iRadius;  // where triangles meet, each of them is hit
    last = hit.length;
  }
  return crossings % 2 == 0;
}

std::optional<QORMathPoint> BallRoom::FindRest(const Ball& iBall, double iRadius) const {
  constexpr double kSame = 1e-9;  // of the radius
  QORMathPoint centre = iBall.centre, last = centre;
  for (int i = 0; i < kMostPushes; i++) {
    QORTriangleTree::Hit nearest;
    if (!GetWalls().GetTree()->GetNearest(centre, nearest, kFree * iRadius)) {
      const bool isNear = centre.DistanceTo(iBall.centre) < kMostWay * iRadius;
      return isNear && IsOnTheSameSide(iBall.onEdge, centre, iRadius) ? std::optional(centre) : std::nullopt;
    }
    const QORMathVector away = centre - nearest.point;
    if (away.Norm() < QORNoLength) return {};
    const QORMathPoint next = nearest.point + away * (iRadius / away.Norm());
    if (i > 0 && next.DistanceTo(last) < kSame * iRadius) return {};  // to and fro between two walls
    last = std::exchange(centre, next);
  }
  return {};
}
