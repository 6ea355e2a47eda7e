#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <optional>
#include <vector>

#include "Topology/ShapeHistory.h"
#include "Wires/WireTrack.h"

namespace skins {

/// Finds the places of chains of edges that face each other, while the chains run along each other.
class ChainMatcher {
 public:
  /// Edges of one chain in any order and sense. Throws Standard_Failure when they do not hang together.
  void Add(const QORShapes& iEdges, double iWeight = 1);

  struct Match {
    std::vector<Track::Place> places;  // one on each chain
    gp_Pnt mean;                       // weighted
  };
  /// The places facing one at a length on the first chain; nothing when one chain has none there.
  std::optional<Match> At(double iLength) const;
  /// Where all chains face each other, as lengths on the first one.
  std::vector<std::pair<double, double>> FacingStretches() const;
  /// Matches over these stretches, their ends included.
  std::vector<Match> Matches() const;
  /// An open wire through the means, with the corners of the chains; null when nothing faces.
  QORShapeOutcome MeanWire() const;

  const Track& GetChain(int iChain) const { return _chains[iChain].track; }

 private:
  struct Chain {
    Track track;
    double weight;
    std::vector<gp_Pnt> samples;  // evenly along it: where the search for the nearest place begins
  };
  std::vector<std::vector<double>> CornerCuts() const;
  gp_Vec MeanTangent(const Track& iTrack, double iLength) const;
  std::optional<double> Facing(const Chain& iChain, const gp_Pnt& iPoint, const gp_Vec& iTravel) const;

  std::vector<Chain> _chains;
};

}  // namespace skins
