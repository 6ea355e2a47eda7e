#include "Middle/Pieces/Extent.h"

#include <BRepBndLib.hxx>
#include <gp_Ax1.hxx>

namespace middles {

Extent::Extent(const walls::Pairing& iPairing, const TopoDS_Shape& iShape) {
  // Along the part itself, and half way between each two of its ways: a thin sheet that stands askew fills a wide box.
  gp_Trsf ways[4];
  const gp_Dir axes[] = {gp::DX(), gp::DY(), gp::DZ()};
  for (size_t i = 0; i < 3; i++) ways[i + 1].SetRotation(gp_Ax1(gp_Pnt(), axes[i]), M_PI / 4);
  for (size_t i = 0; i < _boxes.size(); i++)
    BRepBndLib::Add(iShape.Moved(ways[i] * iPairing.upright), _boxes[i], false);
}

bool Extent::IsNear(const Extent& iOther) const {
  for (size_t i = 0; i < _boxes.size(); i++)
    if (_boxes[i].IsOut(iOther._boxes[i])) return false;
  return true;
}

}  // namespace middles
