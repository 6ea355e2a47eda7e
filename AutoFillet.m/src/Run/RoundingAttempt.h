#pragma once
#include <optional>
#include <unordered_map>
#include <vector>

#include "Operators/Rules/FilletScore.h"
#include "SharpEdgeRounding.h"

/// What has come of one way to round the edges of a part. Its body goes with it, unless somebody takes the rounding.
class RoundingAttempt {
 public:
  /// The edges with the radii that this way means them to have.
  RoundingAttempt(QORBody* iPart, std::vector<SharpEdge> iEdges, std::unique_ptr<Rounding> iMade)
      : _part(iPart), _edges(std::move(iEdges)), _made(std::move(iMade)) {}
  ~RoundingAttempt() { Remove(); }

  std::unique_ptr<Rounding> Take() { return std::move(_made); }

  /// By the score that the kernel's fillet has for its attempts, too. No piece of the part may be lost. Where one
  /// radius is asked for, an edge that had it keeps it, unless this way means it to have less, or far more gets round
  /// for it.
  bool IsBetterThan(RoundingAttempt& ioOther, const std::vector<SharpEdge>& iAsked);

  /// Whether more edges get round at all, be it that some have less than their radius for it.
  bool LeavesFewerSharp(RoundingAttempt& ioOther, const std::vector<SharpEdge>& iAsked);

  /// By how much less than asked edges have got, as the logarithm, on average over their length: one that has next to
  /// nothing counts as much as many that have a little less.
  double GetLack(const std::vector<SharpEdge>& iAsked);

  /// Whether each edge that has the radius asked for in the other way has it here, too, and nothing more is sharp.
  bool CostsNobody(RoundingAttempt& ioOther, const std::vector<SharpEdge>& iAsked);

  using Radii = std::unordered_map<QOREdge*, double>;
  const Radii& GetRadii();  // that edges have got

 private:
  void Remove();
  /// Of all sharp edges of the result, those included that fillets have left between them.
  double GetSharpLength();
  bool TakesFrom(RoundingAttempt& ioOther);
  QORFilletScore GetScore(const std::vector<SharpEdge>& iAsked);

  QORBody* _part;
  std::vector<SharpEdge> _edges;
  std::unique_ptr<Rounding> _made;
  std::optional<double> _sharpLength;  // looked at once, and only where it decides
  std::optional<Radii> _radii;
};
