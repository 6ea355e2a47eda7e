// Fillets of ridges and notches that come too near to each other across a low wall: which of them lies in its own
// place, and where the ball of the other one goes.
#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <set>

#include "Geometry/NotchRoom.h"
#include "Lines/SkinLines.h"
#include "QORAutoConstantFilletTool.h"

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

}  // namespace

void SkinLines::RollOverSteps() {
  std::unordered_map<const QOREdge*, std::vector<int>> halvesOf;
  for (size_t i = 0; i < _halves.size(); i++)
    if (_halves[i].row.size() > 1) halvesOf[_halves[i].edge].push_back(int(i));
  std::set<std::pair<int, int>> steps;  // notch and ridge
  for (size_t i = 0; i < _halves.size(); i++)
    for (const FilletContact& one : _halves[i].row) {
      if (!one.across.edge || one.across.room >= 1 || one.across.convexity * one.convexity >= 0) continue;
      for (const int other : halvesOf[one.across.edge])
        if (_supports.at(_halves[size_t(other)].face) == _supports.at(_halves[i].face))
          one.convexity < 0 ? steps.emplace(int(i), other) : steps.emplace(other, int(i));
    }
  const auto isRing = [&](int half) {
    int at = FindNeighbour(half, &Half::next);
    while (at >= 0 && at != half && !_halves[size_t(at)].row.empty() &&
           _halves[size_t(at)].row[0].convexity == _halves[size_t(half)].row[0].convexity)
      at = FindNeighbour(at, &Half::next);
    return at == half;
  };
  const auto isBetweenRidges = [&](int half) {
    return std::ranges::all_of(std::array{&Half::previous, &Half::next}, [&](int Half::*way) {
      const int beside = FindNeighbour(half, way);
      return beside >= 0 && !_halves[size_t(beside)].row.empty() && _halves[size_t(beside)].row[0].convexity > 0;
    });
  };
  // Corners of three ridges are laid before all else, and the ball of the ridge between two of them keeps its place
  // where it finds one on the wall; but not on stairs, where the ground is the next step.
  const auto goesFirst = [&](int ridge, int notch) {
    return isBetweenRidges(ridge) && isBetweenRidges(_halves[size_t(ridge)].twin) &&
           !isBetweenRidges(_halves[size_t(notch)].twin) &&
           std::ranges::all_of(_halves[size_t(ridge)].row, &FilletContact::IsOnFace);
  };
  const std::set<int> last = RollBetween(steps, isBetweenRidges);
  // The rim of a hole is laid in one go, whatever lies beside it.
  for (const auto& [notch, ridge] : steps)
    if ((!isRing(ridge) || isRing(notch)) && !goesFirst(ridge, notch) && !last.count(notch)) RollOver(notch, ridge);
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

/// Moves the ball of an edge on the face beyond until it touches another ball instead of the face between them. False
/// where that is too far away.
bool Touch(const QORMathPoint& iCentre, double iRadius, const QORMathVector& iAlong, FilletContact& ioBetween,
           FilletContact& ioBeyond) {
  const double size = iRadius + ioBetween.radius;
  // It moves on the face beyond, across its edge.
  QORMathVector way = iAlong ^ ioBeyond.at.normal;
  if (!(way.Norm() > 0)) return false;
  way = way / way.Norm();
  QORMathVector apart = ioBetween.centre - iCentre;
  apart = apart - iAlong * (apart * iAlong / iAlong.SquareNorm());
  const double half = apart * way, root = half * half - apart.SquareNorm() + size * size;
  if (root < 0) return false;
  const double move = half > 0 ? std::sqrt(root) - half : -std::sqrt(root) - half;  // the shorter way
  if (std::abs(move) > ioBetween.radius) return false;  // it would have to lie behind its edge
  ioBeyond.at.point = ioBeyond.at.point + way * move;
  ioBeyond.centre = ioBetween.centre = ioBetween.centre + way * move;
  ioBetween.at.point = ioBetween.centre - (apart + way * move) * (ioBetween.radius / size);
  return true;
}

/// Lays the ball of an edge against that of another one instead of the face between them. False where they do not meet.
bool LayAgainst(const FilletContact& iFirst, const QORMathVector& iAlong, FilletContact& ioBetween,
                FilletContact& ioBeyond) {
  const double size = iFirst.radius + ioBetween.radius;
  const QORMathVector height = iFirst.onEdge - ioBetween.onEdge, own = ioBetween.at.point - ioBetween.onEdge,
                      other = iFirst.at.point - iFirst.onEdge;
  if (own * height <= 0 || other * height >= 0 || own.Norm() + other.Norm() < height.Norm() + kSame * size)
    return false;
  return Touch(iFirst.centre, iFirst.radius, iAlong, ioBetween, ioBeyond);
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

std::set<int> SkinLines::RollBetween(const std::set<std::pair<int, int>>& iSteps,
                                     const std::function<bool(int)>& iIsBetweenRidges) {
  const auto reachOf = [](const FilletContact& one) { return one.at.point.DistanceTo(one.onEdge); };
  std::map<int, int> ridges;  // by notch
  for (const auto& [notch, ridge] : iSteps) {
    const Row &low = _halves[size_t(notch)].row, &high = _halves[size_t(ridge)].row;
    const FilletContact& middle = high[high.size() / 2];
    const Foot foot = FootOn(low, middle.onEdge);
    if (iIsBetweenRidges(notch) && QORReachesOverRidge({foot.distance}, reachOf(low[foot.before]), reachOf(middle)))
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

void SkinLines::RollOver(int iNotch, int iRidge) {
  const int across = _halves[size_t(iNotch)].twin, beyond = _halves[size_t(iRidge)].twin;
  std::array<Row, 4> rows;  // of the notch and of the ridge: between them, and on the faces beyond
  for (size_t i = 0; i < 4; i++) rows[i] = _halves[size_t(std::array{iNotch, across, iRidge, beyond}[i])].row;
  auto& [notch, ground, ridge, top] = rows;
  for (const FilletContact* one : {&notch.front(), &notch.back()})  // in a corner their lines cross
    for (const FilletContact* other : {&ridge.front(), &ridge.back()})
      if (one->onEdge.DistanceTo(other->onEdge) < kSame * one->radius) return;
  if (std::ranges::none_of(ground, &FilletContact::IsOnFace) || std::ranges::none_of(top, &FilletContact::IsOnFace))
    return;
  AddPlacesBeside(ridge, notch, ground);
  AddPlacesBeside(notch, ridge, top);

  std::vector<bool> isMoved(ridge.size());
  for (size_t i = 0; i < ridge.size(); i++) {
    const Foot foot = FootOn(notch, ridge[i].onEdge);
    if (foot.isBeyond || !ridge[i].HasBall() || !notch[foot.before].HasBall() || !notch[foot.before + 1].HasBall())
      continue;
    const size_t next = std::max(i, size_t(1));
    isMoved[i] = LayAgainst(Between(notch[foot.before], notch[foot.before + 1], foot.share),
                            ridge[next].onEdge - ridge[next - 1].onEdge, ridge[i], top[ridge.size() - 1 - i]);
    if (!isMoved[i]) return;  // the step is high enough in places
  }
  for (FilletContact& one : notch) {
    const Foot foot = FootOn(ridge, one.onEdge);
    const size_t nearest = foot.before + (foot.share > .5);
    if (foot.isBeyond || !isMoved[nearest]) continue;
    const bool isBetween = isMoved[foot.before] && isMoved[foot.before + 1];
    one.at.point =
        (isBetween ? Between(ridge[foot.before], ridge[foot.before + 1], foot.share) : ridge[nearest]).at.point;
  }
  for (size_t i = 0; i < 4; i++)
    _halves[size_t(std::array{iNotch, across, iRidge, beyond}[i])].row = std::move(rows[i]);
}

namespace {

/// The nearest place of balls of the other kind across an edge.
struct Nearest {
  QORMathPoint centre = {};
  double radius = 0, gap = QORMathInfinite;
};

Nearest FindBallNear(const std::vector<LaidBall>& iLaid, const FilletContact& iOne, const QORMathVector& iAlong) {
  constexpr double kAside = 0.05;  // of the radius
  Nearest nearest;
  for (const LaidBall& ball : iLaid)
    for (size_t k = 0; ball.convexity != iOne.convexity && k + 1 < ball.centres.size(); k++) {
      const QORMathVector way = ball.centres[k + 1] - ball.centres[k], to = iOne.centre - ball.centres[k];
      const double share = way.SquareNorm() > 0 ? std::clamp(to * way / way.SquareNorm(), 0., 1.) : 0;
      const QORMathVector off = to - way * share;
      const double gap = off.Norm() - iOne.radius - ball.radius;
      if (gap < nearest.gap && std::abs(off * iAlong) < kAside * iOne.radius * iAlong.Norm())
        nearest = {ball.centres[k] + way * share, ball.radius, gap};
    }
  return nearest;
}

}  // namespace

void SkinLines::LieOnLaid(const std::vector<LaidBall>& iLaid) {
  constexpr double kReach = 0.5;  // of the radius: how far a ball without a place on its face lies from the next one
  constexpr double kDeep = 0.1;   // the same of one that has its place: it grazes those whose strips end before it
  for (Half& half : _halves) {
    if (iLaid.empty() || !half.isForward || half.row.size() < 2) continue;
    Row &row = half.row, &twin = _halves[size_t(half.twin)].row;
    for (size_t i = 0; i < row.size(); i++) {
      FilletContact &one = row[i], &other = twin[row.size() - 1 - i];  // the twin runs the other way
      const size_t next = std::max(i, size_t(1));
      const QORMathVector along = row[next].onEdge - row[next - 1].onEdge;
      if (!one.HasBall() || one.radius == 0 || !(along.Norm() > 0)) continue;
      const Nearest ball = FindBallNear(iLaid, one, along);
      if (ball.gap > (one.IsOnFace() && other.IsOnFace() ? -kDeep : kReach) * one.radius) continue;
      const auto isNearer = [&] {
        return one.at.point.DistanceTo(ball.centre) < other.at.point.DistanceTo(ball.centre);
      };
      const bool isBetween = one.IsOnFace() == other.IsOnFace() ? isNearer() : !one.IsOnFace();
      isBetween ? Touch(ball.centre, ball.radius, along, one, other)
                : Touch(ball.centre, ball.radius, along, other, one);
    }
  }
}
