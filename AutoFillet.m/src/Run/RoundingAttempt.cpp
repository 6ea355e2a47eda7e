/*
 * Weighs one rounding of a part against another, so that the better one can be kept. The radii
 * that edges got and the length that stays sharp are worked out from the result on first use and
 * then remembered. Scores are compared first, and the slow search for lost pieces is left to the
 * end. Comparisons read the rounding, so they must come before Take.
 */
#include "Run/RoundingAttempt.h"

#include <algorithm>
#include <cmath>
#include <unordered_set>
#include <utility>

#include "Geometry/Factory.h"
#include "Operators/FilletResolution.h"
#include "Run/LostPieces.h"
#include "Run/RoundingReview.h"
#include "Topology/Objects.h"

void RoundingAttempt::Remove() {
  // After Take there is nothing to remove, as _made is null then.
  if (_made && _made->body) _part->GetFactory()->Remove(std::exchange(_made->body, nullptr), 1);
}

const RoundingAttempt::Radii& RoundingAttempt::GetRadii() {
  if (_radii) return *_radii;
  _radii.emplace();
  const std::unordered_set<QOREdge*> exact = FindExact(_edges, *_made);
  // Edges neither exact nor reduced get no entry. GetScore counts them with radius 0, GetLack
  // leaves them out unless they are sharp.
  for (const SharpEdge& one : _edges)
    if (exact.count(one.edge)) (*_radii)[one.edge] = one.radius;
  for (const Rounding::Reduced& one : _made->reduced) {
    const auto [known, isNew] = _radii->emplace(one.edge, one.radius);
    if (!isNew) known->second = std::min(known->second, one.radius);
  }
  return *_radii;
}

double RoundingAttempt::GetSharpLength() {
  if (!_sharpLength) _sharpLength = ::GetSharpLength(_made->body);
  return *_sharpLength;
}

bool RoundingAttempt::TakesFrom(RoundingAttempt& ioOther) {
  const double resolution = QORFilletResolution();
  double taken = 0;
  for (const SharpEdge& one : ioOther._edges) {
    const auto had = ioOther.GetRadii().find(one.edge), has = GetRadii().find(one.edge);
    if (had == ioOther.GetRadii().end() || had->second < one.radius) continue;  // it had less than its radius
    // Each edge of the other way must be among _edges here, as the search is taken to succeed. One
    // that this way means to have less does not count as taken from.
    const auto meant = std::ranges::find(_edges, one.edge, &SharpEdge::edge);
    if (meant->radius >= one.radius && (has == GetRadii().end() || has->second < one.radius - resolution))
      taken += one.edge->GetLength();
  }
  constexpr double kWorth = 4;  // so many times as much must get round for it
  // With a length of 10 taken, 45 less of sharp edges makes up for it, being more than 40, but 35
  // less does not.
  return taken > 0 && kWorth * taken > ioOther.GetSharpLength() - GetSharpLength();
}

QORFilletScore RoundingAttempt::GetScore(const std::vector<SharpEdge>& iAsked) {
  const Radii& radii = GetRadii();
  std::unordered_set<const QOREdge*> sharp;
  for (const Rounding::Failure& one : _made->sharp) sharp.insert(one.edge);
  QORFilletScore score{.lost = sharp.size()};
  score.AddSharp(GetSharpLength());
  for (const SharpEdge& one : iAsked) {
    const auto got = radii.find(one.edge);
    score.AddEdge(one.edge->GetLength(), one.radius, got == radii.end() ? 0 : got->second);
  }
  return score;
}

double RoundingAttempt::GetLack(const std::vector<SharpEdge>& iAsked) {
  if (!_made->body) return QORMathInfinite;
  // A copy: the entries for sharp edges set below must not get into the remembered radii.
  std::unordered_map<QOREdge*, double> got = GetRadii();
  const double resolution = QORFilletResolution();
  // Gives sharp edges an entry, or they would be passed over as swallowed.
  for (const Rounding::Failure& one : _made->sharp) got[one.edge] = resolution;
  double lack = 0, all = 0;
  for (const SharpEdge& one : iAsked) {
    const auto own = got.find(one.edge);
    if (own == got.end()) continue;  // swallowed
    const double length = one.edge->GetLength();
    // With 5 asked for, 2.5 adds ln 2, about 0.69, times the length; more than asked earns
    // nothing. Beside an equally long edge that has its full radius, the average is about 0.35.
    all += length, lack += length * std::max(0., std::log(one.radius / std::max(own->second, resolution)));
  }
  return all > 0 ? lack / all : 0;
}

bool RoundingAttempt::CostsNobody(RoundingAttempt& ioOther, const std::vector<SharpEdge>& iAsked) {
  const double resolution = QORFilletResolution();
  const auto hasAll = [&](RoundingAttempt& way, const SharpEdge& one) {
    const auto got = way.GetRadii().find(one.edge);
    return got != way.GetRadii().end() && got->second > one.radius - resolution;
  };
  // An edge that falls short in both ways is no cost, however much less it has here.
  return std::ranges::all_of(iAsked,
                             [&](const SharpEdge& one) { return hasAll(*this, one) || !hasAll(ioOther, one); }) &&
         GetSharpLength() <= ioOther.GetSharpLength() + resolution;
}

bool RoundingAttempt::IsBetterThan(RoundingAttempt& ioOther, const std::vector<SharpEdge>& iAsked) {
  if (!_made->body) return false;
  const auto scoresMore = [&] {
    if (!ioOther._made->body) return true;
    const double resolution = QORFilletResolution();
    // Where radii differ, TakesFrom is not consulted and the score alone decides. With an empty
    // list this is not called, so iAsked[0] is not read.
    const auto isOther = [&](const SharpEdge& one) { return std::abs(one.radius - iAsked[0].radius) > resolution; };
    return (std::ranges::any_of(iAsked, isOther) || !TakesFrom(ioOther)) &&
           GetScore(iAsked).IsBetterThan(ioOther.GetScore(iAsked), resolution);
  };
  return scoresMore() && !IsDamaged(_part, *_made, _edges);
}

bool RoundingAttempt::LeavesFewerSharp(RoundingAttempt& ioOther, const std::vector<SharpEdge>& iAsked) {
  return _made->body && ioOther._made->body && GetScore(iAsked).lost < ioOther.GetScore(iAsked).lost &&
         !IsDamaged(_part, *_made, _edges);
}
