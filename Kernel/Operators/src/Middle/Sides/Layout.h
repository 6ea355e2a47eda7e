#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <algorithm>

#include "Middle/Sides/Meeting.h"
#include "Walls/Pairing.h"

namespace middles {

struct Census;

/// Where the middle of each face lies, as far as it has one; others keep their own surface.
class Layout {
 public:
  explicit Layout(const walls::Pairing& iPairing)
      : _pairing(&iPairing),
        _middle(iPairing.skin.Count()),
        _own(iPairing.skin.Count()),
        _depth(iPairing.skin.Count()) {}

  void Set(int iFace, const Foot& iMiddle, double iDepth) { _middle[iFace] = iMiddle, _depth[iFace] = iDepth; }
  void Forget(int iFace) { _middle[iFace] = nullptr; }
  const Foot& MiddleOf(int iFace) const { return _middle[iFace]; }  // null: it has none
  double DepthOf(int iFace) const { return _depth[iFace]; }

  /// Middles of other sides, by face of either side of their wall: borders go on to them. Must outlive the layout.
  /// Where no face tells, they find them among the sides as these were moved before.
  void SetOthers(const std::vector<Foot>* iOthers, const Census* iMoved) { _others = iOthers, _moved = iMoved; }
  const Census* GetMoved() const { return _moved; }
  /// Borders go on through what they meet, up to its far side.
  void SetFar(bool iOn) { _isFar = iOn; }
  bool IsFar() const { return _isFar; }
  bool IsOther(int iFace) const { return _others && (*_others)[iFace]; }
  bool IsOthers(const Foot& iMiddle) const { return _others && std::ranges::count(*_others, iMiddle); }

  Foot OwnOf(int iFace) const {
    if (!_own[iFace]) _own[iFace] = FootOn(_pairing->skin.Surface(iFace));
    return _own[iFace];
  }
  /// On what a border at this face ends: its middle, else the face itself.
  Foot EndAt(int iFace) const {
    if (_middle[iFace]) return _middle[iFace];
    return IsOther(iFace) ? (*_others)[iFace] : OwnOf(iFace);
  }
  const walls::Pairing& GetPairing() const { return *_pairing; }

 private:
  const walls::Pairing* _pairing;
  std::vector<Foot> _middle;
  mutable std::vector<Foot> _own;
  std::vector<double> _depth;
  const std::vector<Foot>* _others = nullptr;
  const Census* _moved = nullptr;
  bool _isFar = false;
};

}  // namespace middles
