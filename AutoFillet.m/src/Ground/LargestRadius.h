#pragma once
#include <algorithm>
#include <unordered_map>
#include <vector>

#include "SharpEdgeRounding.h"

/// Whether no edge has room for its own radius; then it tells the largest that one of them could have. That depends on
/// the shape alone, and all too large radii can be taken for it.
class LargestRadius {
 public:
  /// Evenly: of a face between two edges each gets half, even if the other one can't use all of that.
  LargestRadius(QORBody* iBody, const std::vector<SharpEdge>& iEdges, bool iEvenly = false);
  bool IsExceeded() const;  // on most parts the first edge tells
  double Get() const;

 private:
  /// What lies straight across a face from a place on one of its edges.
  struct Across {
    double width;
    const SharpEdge* edge;  // that has a fillet like this one; null: another one
    double reach;           // of that, towards the place, with a radius of 1
    double most;            // that it can have for the sake of its other face; it leaves the rest to this one
    bool isParallel;
    double GetRadius(double iReach) const {
      return std::max(width / (iReach + reach), (width - reach * most) / iReach);
    }
  };
  /// What an edge across can have follows from the one across from that in turn: so many of them are looked at.
  Across LookOver(const SharpEdge& iEdge, int iSide, double iShare, int iOthers = 2) const;
  double At(const SharpEdge& iEdge, double iShare, bool& oIsEven) const;
  double Of(const SharpEdge& iEdge) const;

  QORBody* _body;
  const std::vector<SharpEdge>& _edges;
  const bool _evenly;
  std::unordered_map<const QOREdge*, const SharpEdge*> _known;
};
