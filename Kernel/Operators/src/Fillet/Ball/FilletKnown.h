#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <map>
#include <memory>
#include <string>
#include <unordered_map>

#include "Fillet/Ball/FilletPatch.h"
#include "Fillet/Ball/FilletSpan.h"

namespace fillets {

/// Where balls have been looked for along edges, and whether their ways cross there, as beside a wall that bends more
/// tightly than they do. The same chains come again with other ends, and so do parts of them.
class KnownCrossings {
 public:
  using Way = std::vector<double>;
  /// The ball beside an edge, this far from its start.
  struct Stop {
    double way;
    std::array<gp_XY, 2> touches;
  };
  struct Edge {
    double number;  // tells it in other ways
    std::vector<Stop> stops;
  };
  /// Where it is at one place twice, each time so far from the start of an edge.
  struct Meeting {
    std::array<double, 2> ways;
    std::array<Section, 2> sections;
  };

  const Edge* FindEdge(const Way& iWay) const { return Find(_edges, iWay); }
  const Edge& Keep(const Way& iWay, std::vector<Stop> iStops);
  /// Null when it has not been looked for; a null one where there is none.
  const std::shared_ptr<const Meeting>* FindMeeting(const Way& iWay) const { return Find(_meetings, iWay); }
  void Keep(const Way& iWay, const std::shared_ptr<const Meeting>& iMeeting);
  /// Forgets all when that is too much. It ends the life of what was found.
  void MakeRoom();

 private:
  template <class Kept>
  static const Kept* Find(const std::map<Way, Kept>& iAll, const Way& iWay) {
    const auto known = iAll.find(iWay);
    return known == iAll.end() ? nullptr : &known->second;
  }
  std::map<Way, Edge> _edges;
  std::map<Way, std::shared_ptr<const Meeting>> _meetings;
  size_t _bytes = 0;
};

/// What balls have left behind in one run of an operator. Fillets are laid step by step, each time on copies of the
/// part, and again where something beside them has changed: more than half of all balls roll just as one has before.
class KnownPatches {
 public:
  /// Those of the thread's run.
  static KnownPatches& OfRun();

  /// All that the way of a ball depends on, in numbers.
  using Way = std::vector<double>;
  void Add(const Chain& iChain, Way& ioWay);
  void Add(const Support& iSupport, Way& ioWay);
  static void Add(const Section& iSection, Way& ioWay);

  /// Null when the way is new. Each has surfaces of its own, as if it were new.
  std::unique_ptr<Patch> Find(const Way& iWay);
  void Keep(const Way& iWay, const Patch& iPatch) { _patches.emplace(iWay, iPatch); }

  KnownCrossings& GetCrossings() { return _crossings; }

  /// Corners stay as they were, too.
  KnownSpans& GetSpans() { return _spans; }

 private:
  // The same for copies of a curve or surface.
  template <class Shape>
  double NumberOf(const Handle(Shape) & shape, void (*write)(const Handle(Shape) &, std::string&));

  struct Numbered {
    Handle(Standard_Transient) shape;  // keeps its address taken
    double number;
  };
  std::unordered_map<const void*, Numbered> _numbers;
  std::map<std::pair<size_t, size_t>, double> _contents;  // by their digests
  size_t _bytes = 0;                                      // of the shapes that are kept
  size_t _alone = 0;                                      // ways that are like no other
  // What nobody has asked for since the older ones were set apart goes with them.
  std::map<Way, Patch> _patches, _older;
  KnownSpans _spans;
  KnownCrossings _crossings;
  size_t _looked = 0;  // how many there were when their bytes were last counted
  void MakeRoom();
};

}  // namespace fillets
