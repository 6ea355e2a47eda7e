#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/Work/FilletTarget.h"

namespace fillets {

/// A skin is mostly a solid of which some flat faces have been left out. While it is rounded, each flat free border
/// gets a lid: all of its plane but what lies within the border, as if the skin stood on a ground. So fillets end as on
/// a solid, in that plane: several round one vertex, too, and those that take all of a low wall. No lid where a face
/// beside the border goes on smoothly in the plane.
class Lids {
 public:
  explicit Lids(const TopoDS_Shape& iSkin);
  const TopoDS_Shape& GetClosed() const { return _closed; }
  /// Takes them out of what has come of the skin.
  void TakeOff(QORFilletOutcome& ioOutcome) const;

 private:
  TopoDS_Shape _closed;
  QORShapes _lids;
};

}  // namespace fillets
