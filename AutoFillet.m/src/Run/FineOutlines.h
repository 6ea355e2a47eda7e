#pragma once
#include <map>
#include <optional>
#include <set>
#include <unordered_set>
#include <utility>
#include <vector>

#include "SharpEdgeRounding.h"

/// Edges joined at their ends, or with others that are named for each of them, by number.
std::vector<std::vector<size_t>> FindConnected(const std::vector<SharpEdge>& iEdges,
                                               const std::vector<std::vector<int>>& iOthers = {});

/// Letters and other features whose strokes are narrower than the ball: what fillets of its radius leave of them has
/// steps, or another shape. Each gets a smaller radius that all its edges can have, unless it is bold.
class FineOutlines {
 public:
  /// Of a feature whose ridges keep their radius wherever they have room, or whose notches do.
  struct Bold {
    bool isConvex;
    double mostShare;  // of their radius, that its walls leave to the others
  };

  /// At a glance: only those are looked at in which an edge has another one in its way across a face, and one of each
  /// form.
  FineOutlines(QORBody* iBody, const std::vector<SharpEdge>& iEdges, bool iAtAGlance = false);
  /// The edges with the radii that they are to have.
  std::vector<SharpEdge> GetEdges() const;
  /// Those whose outlines are too fine, all of them.
  std::unordered_set<QOREdge*> FindFine() const;
  /// Those of bold outlines: each is to get what fits, from the first step on.
  std::unordered_set<QOREdge*> FindYielding() const;

 private:
  struct Feature {
    std::vector<size_t> edges;                  // by number
    std::set<std::pair<QORFace*, bool>> faces;  // beside its edges, and whether these are convex there
    bool isFine, isRib;
    std::optional<Bold> bold = {};
    bool Meets(const Feature& iOther) const;  // both stand out from one face, or are cut into it
  };
  void KeepRimsAlike(const std::vector<std::vector<size_t>>& iOutlines);
  void KeepTextsEven();
  bool IsTaken(const Feature& iFeature) const;

  QORBody* _body;
  const std::vector<SharpEdge>& _edges;
  std::vector<Feature> _features;  // at most of their edges no ball finds a face to lie on
  std::map<size_t, double> _rims;  // what rims of holes get of their radii beside others
  bool _justReach = false;         // the fillet of one just reaches another edge
};
