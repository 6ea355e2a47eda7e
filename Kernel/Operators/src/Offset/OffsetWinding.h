#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Bnd_Box.hxx>

#include "Offset/OffsetModel.h"

namespace offsets {

/// How often the signed outline goes round a place. `ioMargin` falls to the distance from it.
int TurnsAround(const Face& iFace, gp_Pnt2d iPlace, double& ioMargin);

/// How often the moved faces go round a point. The number counts their signed outlines, so that faces turned inside out
/// take part as they should.
class Winding {
 public:
  explicit Winding(const Model& iModel);
  int At(const gp_Pnt& iPoint) const;

 private:
  bool Along(const gp_Lin& iRay, int& oNumber) const;
  const Model& _model;
  std::vector<Bnd_Box> _boxes;
};

}  // namespace offsets
