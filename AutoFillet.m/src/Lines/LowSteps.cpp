// Fillets of ridges and notches that come too near to each other across a low wall: which of them lies in its own
// place, and where the ball of the other one goes.
#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <optional>
#include <set>

#include "Lines/SkinLines.h"
#include "Maths/Boxes.h"
#include "Operators/Rules/NotchRoom.h"
#include "QORAutoConstantFilletTool.h"
#include "Topology/Objects.h"

namespace {

constexpr double kSame = 1e-3;  // of the radius: two places are one

struct Foot {
  size_t before;
  double share, distance;
  bool isBeyond;  // an end of the row
};

/// Where the edge of a row is nearest to a point.
Foot FootOn(const std::vector<FilletContact>& iRow, const QORMathPoint& iPoint) {
  Foot foot{0, 0, QORMathInfinite, false};
  for (size_t i = 0; i + 1 < iRow.size(); i++) {
    const QORMathVector way = iRow[i + 1].onEdge - iRow[i].onEdge;
    const double square = way.SquareNorm();
    if (!(square > 0)) continue;
    const double share = (iPoint - iRow[i].onEdge) * way / square, in = std::clamp(share, 0., 1.);
    const double distance = (iRow[i].onEdge + way * in).DistanceTo(iPoint);
    const bool isEnd = share < 0 ? i == 0 : i + 2 == iRow.size();
    if (distance < foot.distance)
      foot = {i, in, distance, isEnd && std::abs(share - in) * way.Norm() > kSame * iRow[i].radius};
  }
  return foot;
}

FilletContact MiddleOf(const std::vector<FilletContact>& iRow) {
  return Between(iRow[(iRow.size() - 1) / 2], iRow[iRow.size() / 2], .5);
}
QORMathVector Across(const QORMathVector& iWay, const QORMathVector& iAlong) {
  return iWay - iAlong * (iWay * iAlong / iAlong.SquareNorm());
}

}  // namespace

void SkinLines::RollOverSteps() {
  const std::set<std::pair<int, int>> steps = FindSteps();
  const std::set<int> last = RollBetween(steps);
  const std::set<const QORVertex*> nets = FindNets();
  for (const auto& [notch, ridge] : steps) {
    const QOREdge& edge = *_halves[size_t(notch)].edge;
    // In a net it gets as much as leaves the others theirs.
    if (last.count(notch) || nets.count(edge.GetStartVertex()) || nets.count(edge.GetEndVertex())) continue;
    const First first = FindFirst(notch, ridge);
    if (first == First::Ridge) RollOver(ridge, notch, false);
    if (first == First::Notch) RollOver(notch, ridge, !HasCornersOfRidges(ridge));
  }
}

std::set<std::pair<int, int>> SkinLines::FindSteps() const {
  std::unordered_map<const QOREdge*, std::vector<int>> halvesOf;
  for (size_t i = 0; i < _halves.size(); i++)
    if (_halves[i].row.size() > 1) halvesOf[_halves[i].edge].push_back(int(i));
  std::set<std::pair<int, int>> steps;
  for (size_t i = 0; i < _halves.size(); i++)
    for (const FilletContact& one : _halves[i].row) {
      if (!one.across.edge || one.across.room >= 1 || one.across.convexity * one.convexity >= 0) continue;
      for (const int other : halvesOf[one.across.edge])
        if (_supports.at(_halves[size_t(other)].face) == _supports.at(_halves[i].face))
          one.convexity < 0 ? steps.emplace(int(i), other) : steps.emplace(other, int(i));
    }
  return steps;
}

bool SkinLines::IsRing(int iHalf) const {
  int at = FindNeighbour(iHalf, &Half::next);
  while (at >= 0 && at != iHalf && !_halves[size_t(at)].row.empty() &&
         _halves[size_t(at)].row[0].convexity == _halves[size_t(iHalf)].row[0].convexity)
    at = FindNeighbour(at, &Half::next);
  return at == iHalf;
}

bool SkinLines::IsBetweenRidges(int iHalf) const {
  return std::ranges::all_of(std::array{&Half::previous, &Half::next}, [&](int Half::*way) {
    const int beside = FindNeighbour(iHalf, way);
    return beside >= 0 && !_halves[size_t(beside)].row.empty() && _halves[size_t(beside)].row[0].convexity > 0;
  });
}

SkinLines::First SkinLines::FindFirst(int iNotch, int iRidge) const {
  const Half &notch = _halves[size_t(iNotch)], &ridge = _halves[size_t(iRidge)];
  if (!MiddleOf(ridge.row).IsOnFace() && !MiddleOf(notch.row).IsOnFace() && RidgeCoversWall(iNotch, iRidge))
    return First::Ridge;
  // The rim of a hole is laid in one go, whatever lies beside it.
  if (IsRing(iRidge) && !IsRing(iNotch)) return First::Both;
  // Corners of three ridges are laid before all else, and the ball of the ridge between two of them keeps its place
  // where it finds one on the wall; but not on stairs, where the ground is the next step.
  const bool isBar = HasCornersOfRidges(iRidge) && !IsBetweenRidges(notch.twin) &&
                     std::ranges::all_of(ridge.row, &FilletContact::IsOnFace);
  return isBar ? First::Both : First::Notch;
}

bool SkinLines::RidgeCoversWall(int iNotch, int iRidge) const {
  constexpr double kAlike = 0.8;  // lengths
  const Half &notch = _halves[size_t(iNotch)], &ridge = _halves[size_t(iRidge)];
  const auto hasRoom = [&](int half) { return MiddleOf(_halves[size_t(half)].row).across.room >= 1; };
  if ((IsRing(iNotch) && !IsRing(iRidge)) || (hasRoom(ridge.twin) && !hasRoom(notch.twin))) return true;
  const auto [shorter, longer] = std::minmax({ridge.edge->GetLength(), notch.edge->GetLength()});
  return shorter < kAlike * longer &&
         (IsBetweenRidges(notch.twin) || (!IsBetweenRidges(iRidge) && !IsBetweenRidges(ridge.twin)));
}

std::set<const QORVertex*> SkinLines::FindNets() const {
  std::map<const QORVertex*, size_t> edges;
  for (const Half& half : _halves)
    if (half.isBorder && half.isForward) edges[half.edge->GetStartVertex()]++, edges[half.edge->GetEndVertex()]++;
  std::set<const QORVertex*> nets;
  for (const auto& [vertex, count] : edges)
    if (QORMeetInNet(count)) nets.insert(vertex);
  return nets;
}

namespace {

/// Adds places on both sides of an edge where that of another row begins, bends and ends.
void AddPlacesBeside(const std::vector<FilletContact>& iOther, std::vector<FilletContact>& ioRow,
                     std::vector<FilletContact>& ioTwin) {
  const double same = kSame * ioRow[0].radius;
  const auto add = [&](const QORMathPoint& point) {
    const Foot foot = FootOn(ioRow, point);
    const FilletContact made = Between(ioRow[foot.before], ioRow[foot.before + 1], foot.share);
    if (foot.isBeyond || made.onEdge.DistanceTo(ioRow[foot.before].onEdge) < same ||
        made.onEdge.DistanceTo(ioRow[foot.before + 1].onEdge) < same)
      return;
    const size_t behind = ioRow.size() - 1 - foot.before;  // the twin runs the other way
    ioTwin.insert(ioTwin.begin() + long(behind), Between(ioTwin[behind - 1], ioTwin[behind], 1 - foot.share));
    ioRow.insert(ioRow.begin() + long(foot.before) + 1, made);
  };
  for (const FilletContact& one : iOther) add(one.onEdge);
  // Just past its ends the ball lies in its own place again.
  const auto addPast = [&](const QORMathPoint& end, const QORMathPoint& before) {
    if (const QORMathVector way = end - before; way.Norm() > 0) add(end + way * (3 * same / way.Norm()));
  };
  addPast(iOther.front().onEdge, iOther[1].onEdge);
  addPast(iOther.back().onEdge, iOther[iOther.size() - 2].onEdge);
}

/// By how much a point must move on the face beyond an edge, square to this, to lie so far from a centre: the shorter
/// way. None: nowhere does it.
std::optional<QORMathVector> FindMove(const QORMathPoint& iFrom, const QORMathPoint& iCentre, double iDistance,
                                      const QORMathVector& iAlong, const FilletContact& iBeyond) {
  QORMathVector way = iAlong ^ iBeyond.at.normal;
  if (!(way.Norm() > 0)) return {};
  way = way / way.Norm();
  const QORMathVector apart = Across(iFrom - iCentre, iAlong);
  const double half = apart * way, root = half * half - apart.SquareNorm() + iDistance * iDistance;
  if (root < 0) return {};
  return way * (half > 0 ? std::sqrt(root) - half : -std::sqrt(root) - half);
}

/// Moves the ball of an edge on the face beyond until it touches another ball instead of the face between them. False
/// where that is farther away.
bool Touch(const QORMathPoint& iCentre, double iRadius, const QORMathVector& iAlong, double iFarthest,
           FilletContact& ioBetween, FilletContact& ioBeyond) {
  const double size = iRadius + ioBetween.radius;
  const std::optional<QORMathVector> move = FindMove(ioBetween.centre, iCentre, size, iAlong, ioBeyond);
  if (!move || move->Norm() > iFarthest) return false;
  ioBeyond.at.point = ioBeyond.at.point + *move;
  ioBeyond.centre = ioBetween.centre = ioBetween.centre + *move;
  ioBetween.at.point = ioBetween.centre - Across(ioBetween.centre - iCentre, iAlong) * (ioBetween.radius / size);
  return true;
}

/// Lays the ball of an edge against that of another one instead of the face between them. Where it would have to lie
/// behind its edge, that may stay sharp: the other strip covers the face and ends on the one beyond. False where they
/// do not meet.
bool LayAgainst(const FilletContact& iFirst, const QORMathVector& iAlong, bool iMayStaySharp, FilletContact& ioBetween,
                FilletContact& ioBeyond) {
  const double size = iFirst.radius + ioBetween.radius;
  const QORMathVector height = iFirst.onEdge - ioBetween.onEdge, own = ioBetween.at.point - ioBetween.onEdge,
                      other = iFirst.at.point - iFirst.onEdge;
  if (own * height <= 0 || other * height >= 0 || own.Norm() + other.Norm() < height.Norm() + kSame * size)
    return false;
  const double farthest = iMayStaySharp ? ioBetween.radius : QORMathInfinite;
  if (Touch(iFirst.centre, iFirst.radius, iAlong, farthest, ioBetween, ioBeyond)) return true;
  const std::optional<QORMathVector> move = FindMove(ioBetween.onEdge, iFirst.centre, iFirst.radius, iAlong, ioBeyond);
  if (!move || !iMayStaySharp) return false;
  ioBetween.at.point = ioBeyond.at.point = ioBetween.onEdge + *move;
  return true;
}

/// Where the ball of a notch touches those of the ridges on both sides. False where it does not reach them.
bool LayBetween(const std::array<FilletContact, 2>& iRidges, const QORMathVector& iAlong,
                const std::array<FilletContact*, 2>& ioNotch) {
  const double radius = ioNotch[0]->radius;
  const QORMathPoint centre = ioNotch[0]->centre;
  std::array<QORMathPoint, 2> centres;  // beside it
  std::array<double, 2> apart;
  for (const size_t i : {0, 1}) {
    const QORMathVector way = iRidges[i].centre - centre;
    centres[i] = centre + (way - iAlong * (way * iAlong / iAlong.SquareNorm()));
    apart[i] = radius + iRidges[i].radius;
  }
  const QORMathVector across = centres[1] - centres[0], to = centre - centres[0];
  const double square = across.SquareNorm();
  if (!(square > 0)) return false;
  const double share = (1 + (apart[0] * apart[0] - apart[1] * apart[1]) / square) / 2;
  const double height = apart[0] * apart[0] - share * share * square;
  const QORMathVector out = to - across * (to * across / square);
  if (!(height > 0 && out.Norm() > 0)) return false;
  const QORMathPoint moved = centres[0] + across * share + out * (std::sqrt(height) / out.Norm());
  for (const size_t i : {0, 1}) {
    ioNotch[i]->centre = moved;
    ioNotch[i]->at.point = moved + (centres[i] - moved) * (radius / apart[i]);
  }
  return true;
}

/// The same all along it.
bool LayBetween(const std::array<std::vector<FilletContact>*, 2>& iRidges,
                std::array<std::vector<FilletContact>, 2>& ioNotch) {
  const size_t count = ioNotch[0].size();
  for (size_t i = 0; i < count; i++) {
    std::array<FilletContact, 2> balls;
    for (const size_t side : {0, 1}) {
      const std::vector<FilletContact>& row = *iRidges[side];
      const Foot foot = FootOn(row, ioNotch[0][i].onEdge);
      balls[side] = Between(row[foot.before], row[foot.before + 1], foot.share);
      if (foot.isBeyond || !balls[side].HasBall()) return false;
    }
    const size_t next = std::max(i, size_t(1));
    if (!LayBetween(balls, ioNotch[0][next].onEdge - ioNotch[0][next - 1].onEdge,
                    {&ioNotch[0][i], &ioNotch[1][count - 1 - i]}))
      return false;
  }
  return true;
}

}  // namespace

std::set<int> SkinLines::RollBetween(const std::set<std::pair<int, int>>& iSteps) {
  const auto reachOf = [](const FilletContact& one) { return one.at.point.DistanceTo(one.onEdge); };
  std::map<int, int> ridges;  // by notch
  for (const auto& [notch, ridge] : iSteps) {
    const Row &low = _halves[size_t(notch)].row, &high = _halves[size_t(ridge)].row;
    const FilletContact& middle = high[high.size() / 2];
    const Foot foot = FootOn(low, middle.onEdge);
    if (IsBetweenRidges(notch) && QORReachesOverRidge({foot.distance}, reachOf(low[foot.before]), reachOf(middle)))
      ridges.emplace(notch, ridge);
  }
  std::set<int> moved;
  for (const auto& [notch, ridge] : ridges) {
    const int twin = _halves[size_t(notch)].twin;
    if (!_halves[size_t(notch)].isForward || !ridges.count(twin)) continue;
    const std::array<Row*, 2> beside{&_halves[size_t(ridge)].row, &_halves[size_t(ridges.at(twin))].row};
    std::array rows{_halves[size_t(notch)].row, _halves[size_t(twin)].row};  // the twin runs the other way
    if (!LayBetween(beside, rows)) continue;
    for (const size_t side : {0, 1}) {
      for (FilletContact& one : *beside[side])  // there it touches that of the notch, and no wall is left
        if (const Foot foot = FootOn(rows[side], one.onEdge); !foot.isBeyond)
          one.at.point = Between(rows[side][foot.before], rows[side][foot.before + 1], foot.share).at.point;
      const int half = side == 0 ? notch : twin;
      _halves[size_t(half)].row = rows[side], moved.insert(half);
    }
  }
  return moved;
}

void SkinLines::RollOver(int iFirst, int iSecond, bool iMayStaySharp) {
  const std::array<int, 4> halves{iFirst, _halves[size_t(iFirst)].twin, iSecond, _halves[size_t(iSecond)].twin};
  std::array<Row, 4> rows;  // of both edges: between them, and on the faces beyond
  for (size_t i = 0; i < 4; i++) rows[i] = _halves[size_t(halves[i])].row;
  auto& [first, beyondFirst, second, beyondSecond] = rows;
  for (const FilletContact* one : {&first.front(), &first.back()})  // in a corner their lines cross
    for (const FilletContact* other : {&second.front(), &second.back()})
      if (one->onEdge.DistanceTo(other->onEdge) < kSame * one->radius) return;
  if (!MiddleOf(beyondFirst).IsOnFace() || !MiddleOf(beyondSecond).IsOnFace()) return;
  if (FootOn(first, MiddleOf(second).onEdge).isBeyond && FootOn(second, MiddleOf(first).onEdge).isBeyond) return;
  AddPlacesBeside(second, first, beyondFirst);
  AddPlacesBeside(first, second, beyondSecond);

  std::vector<bool> isMoved(second.size());
  for (size_t i = 0; i < second.size(); i++) {
    const Foot foot = FootOn(first, second[i].onEdge);
    if (foot.isBeyond || !second[i].HasBall() || !first[foot.before].HasBall() || !first[foot.before + 1].HasBall())
      continue;
    const size_t next = std::max(i, size_t(1));
    isMoved[i] = LayAgainst(Between(first[foot.before], first[foot.before + 1], foot.share),
                            second[next].onEdge - second[next - 1].onEdge, iMayStaySharp, second[i],
                            beyondSecond[second.size() - 1 - i]);
    if (!isMoved[i]) return;  // the step is high enough in places
  }
  for (FilletContact& one : first) {
    const Foot foot = FootOn(second, one.onEdge);
    const size_t nearest = foot.before + (foot.share > .5);
    if (foot.isBeyond || !isMoved[nearest]) continue;
    const bool isBetween = isMoved[foot.before] && isMoved[foot.before + 1];
    one.at.point =
        (isBetween ? Between(second[foot.before], second[foot.before + 1], foot.share) : second[nearest]).at.point;
  }
  for (size_t i = 0; i < 4; i++) _halves[size_t(halves[i])].row = std::move(rows[i]);
}

namespace {

/// The nearest place of balls of the other kind across an edge.
struct Nearest {
  QORMathPoint centre = {};
  double radius = 0, gap = QORMathInfinite;
  bool IsAny() const { return radius > 0; }
};

/// A ball with the box of its way.
using Laid = std::pair<QORMathBox, const LaidBall*>;

/// None where all are farther away than this. Those behind a ball are beyond a wall that is thinner than it: only where
/// it lies against a face it can come to lie on a strip that has taken the place of that.
Nearest FindBallNear(const std::vector<Laid>& iLaid, const FilletContact& iOne, const FilletContact& iOther,
                     const QORMathVector& iAlong, double iFarthest) {
  constexpr double kAside = 0.05;  // of the radius
  constexpr double kBefore = 0.5;  // cosine between the ways to a face and to a ball in its place
  Nearest nearest;
  const auto isBefore = [&](const QORMathVector& off) {  // from the other ball
    return std::ranges::any_of(std::array{iOne.at.point, iOther.at.point}, [&](const QORMathPoint& face) {
      return off * (iOne.centre - face) > kBefore * off.Norm() * iOne.centre.DistanceTo(face);
    });
  };
  for (const auto& [box, ball] : iLaid) {
    const double far = iFarthest + iOne.radius + ball->radius;
    if (ball->convexity == iOne.convexity || box.SquareDistanceTo(iOne.centre) > far * far) continue;
    for (size_t k = 0; k + 1 < ball->centres.size(); k++) {
      const QORMathVector way = ball->centres[k + 1] - ball->centres[k], to = iOne.centre - ball->centres[k];
      const double share = way.SquareNorm() > 0 ? std::clamp(to * way / way.SquareNorm(), 0., 1.) : 0;
      const QORMathVector off = to - way * share;
      const double gap = off.Norm() - iOne.radius - ball->radius;
      if (gap < nearest.gap && std::abs(off * iAlong) < kAside * iOne.radius * iAlong.Norm() && isBefore(off))
        nearest = {ball->centres[k] + way * share, ball->radius, gap};
    }
  }
  return nearest;
}

}  // namespace

void SkinLines::LieOnLaid(const std::vector<LaidBall>& iLaid) {
  constexpr double kReach = 0.5;  // of the radius: how far a ball without a place on its face lies from the next one
  constexpr double kDeep = 0.1;   // the same of one that has its place: it grazes those whose strips end before it
  constexpr double kNear = 0.05;  // and from one place to the next
  std::vector<Laid> laid;
  for (const LaidBall& ball : iLaid) {
    laid.emplace_back(QORMathBox(), &ball);
    for (const QORMathPoint& centre : ball.centres) laid.back().first.AddPoint(centre);
  }
  for (Half& half : _halves) {
    if (laid.empty() || !half.isForward || half.row.size() < 2) continue;
    Row &row = half.row, &twin = _halves[size_t(half.twin)].row;
    const auto alongAt = [&](size_t i) {
      const size_t next = std::max(i, size_t(1));
      return row[next].onEdge - row[next - 1].onEdge;
    };
    std::vector<Nearest> balls;  // that it touches, place by place
    const auto findBall = [&](size_t i) {
      const FilletContact &one = row[i], &other = twin[row.size() - 1 - i];  // the twin runs the other way
      const QORMathVector along = alongAt(i);
      if (!one.HasBall() || one.radius == 0 || !(along.Norm() > 0)) return Nearest();
      const double farthest = (one.IsOnFace() && other.IsOnFace() ? -kDeep : kReach) * one.radius;
      const Nearest ball = FindBallNear(laid, one, other, along, farthest);
      return ball.gap > farthest ? Nearest() : ball;
    };
    for (size_t i = 0; i < row.size(); i++) balls.push_back(findBall(i));
    // A straight edge has few places: there must be some where the ball leaves its own, or comes back to it.
    for (size_t i = 0; i + 1 < row.size(); i++)
      while (balls[i].IsAny() != balls[i + 1].IsAny() &&
             row[i].onEdge.DistanceTo(row[i + 1].onEdge) > kNear * row[i].radius) {
        const size_t behind = row.size() - 1 - i;
        twin.insert(twin.begin() + long(behind), Between(twin[behind - 1], twin[behind], .5));
        row.insert(row.begin() + long(i) + 1, Between(row[i], row[i + 1], .5));
        balls.insert(balls.begin() + long(i) + 1, findBall(i + 1));
      }
    for (size_t i = 0; i < row.size(); i++) {
      FilletContact &one = row[i], &other = twin[row.size() - 1 - i];
      const QORMathVector along = alongAt(i);
      const Nearest& ball = balls[i];
      if (!ball.IsAny()) continue;
      const auto isNearer = [&] {
        return one.at.point.DistanceTo(ball.centre) < other.at.point.DistanceTo(ball.centre);
      };
      const bool isBetween = one.IsOnFace() == other.IsOnFace() ? isNearer() : !one.IsOnFace();
      isBetween ? Touch(ball.centre, ball.radius, along, one.radius, one, other)
                : Touch(ball.centre, ball.radius, along, one.radius, other, one);
    }
  }
}
