#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Draft/DraftModel.h"

namespace drafts {

/// Faces that cross each other, which checkers overlook. Pairs that did so before the draft do not count.
class Crossings {
 public:
  Crossings(const TopoDS_Shape& iBefore, double iSize, double& ioBudget)
      : _before(iBefore), _sag(1e-3 * iSize), _budget(ioBudget) {}
  /// Chains of walls that run into others: of each pair the smaller one, with the face that it runs into.
  std::map<int, int> FindNew(const Model& iModel, const offsets::Built& iBuilt);

 private:
  bool CrossedBefore(const Model& iModel, int iOne, int iOther, double& ioBudget) const;

  TopoDS_Shape _before;
  double _sag;      // of a rough mesh
  double& _budget;  // pays for the meshes
  std::map<std::pair<int, int>, bool> _former;
};

/// Where inclined walls cross, they end at each other. No shape when that comes to nothing sound, or when the work, in
/// seconds of a usual core, is used up.
offsets::Built Unite(const Model& iModel, Crossings& ioCrossings, double& ioWork);

}  // namespace drafts
