#include "Ground/KnownBox.h"

#include <BRep_Tool.hxx>
#include <NCollection_DataMap.hxx>
#include <TopTools_ShapeMapHasher.hxx>
#include <algorithm>

#include "Base/ParallelFor.h"
#include "Base/Run.h"
#include "Geometry/OcctBoxes.h"

namespace cutting {

Bnd_Box BoxOf(const TopoDS_Shape& iCell) {
  struct Known {
    Bnd_Box box;
    double tolerance;  // of its borders: that can grow
  };
  using All = NCollection_DataMap<TopoDS_Shape, Known, TopTools_ShapeMapHasher>;
  constexpr int kMost = 20000;
  All none, &all = QORRunOfThread() ? QORKeptForRun<All>() : none;
  const double tolerance =
      std::max(BRep_Tool::MaxTolerance(iCell, TopAbs_EDGE), BRep_Tool::MaxTolerance(iCell, TopAbs_VERTEX));
  if (const Known* const found = all.Seek(iCell); found && found->tolerance == tolerance) return found->box;
  if (all.Extent() > kMost) all.Clear();
  Bnd_Box box;
  QORAddBox(iCell, box);
  all.Bind(iCell, {box, tolerance});
  return box;
}

}  // namespace cutting
