#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <map>
#include <string>
#include <unordered_map>

#include "Fillet/Ball/FilletPatch.h"
#include "Fillet/Ball/FilletSpan.h"

namespace fillets {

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
  std::unordered_map<std::string, double> _contents;
  size_t _bytes = 0;  // of these contents, and of the shapes that are kept
  size_t _alone = 0;  // ways that are like no other
  // What nobody has asked for since the older ones were set apart goes with them.
  std::map<Way, Patch> _patches, _older;
  KnownSpans _spans;
  size_t _looked = 0;  // how many there were when their bytes were last counted
  void MakeRoom();
};

}  // namespace fillets
