#include "PrintSupport/Pieces.h"

#include <BRepBndLib.hxx>
#include <Bnd_Box.hxx>

#include "Base/OcctGuard.h"
#include "Cut/SolidBoolean.h"
#include "Ground/ShapeGroups.h"

namespace printing {

namespace {

TopoDS_Shape Combined(BOPAlgo_Operation iType, const TopoDS_Shape& iFirst, const TopoDS_Shape& iSecond,
                      double iResolution) {
  const QORShapeOutcome outcome = cutting::Combine(iType, iFirst, iSecond, iResolution);
  if (outcome.shape.IsNull() && !outcome.faults.empty()) throw Standard_Failure(outcome.faults[0].reason.c_str());
  return outcome.shape;
}

}  // namespace

QORShapes Fused(const QORShapes& iSolids, double iResolution, const std::function<void()>& iPoll, int& ioLeftOut) {
  struct Piece {
    TopoDS_Shape shape;
    Bnd_Box box;
  };
  std::vector<Piece> pieces;
  for (const TopoDS_Shape& solid : iSolids) {
    iPoll();
    Piece next{solid, {}};
    BRepBndLib::Add(solid, next.box);
    std::vector<Piece> joined;
    try {
      for (const Piece& piece : pieces) {
        if (next.box.IsOut(piece.box)) {
          joined.push_back(piece);
          continue;
        }
        next.shape = Combined(BOPAlgo_FUSE, next.shape, piece.shape, iResolution);
        next.box.Add(piece.box);
      }
    } catch (const Standard_Failure& failure) {
      QORPassOnMishap(failure);
      ioLeftOut++;
      continue;
    }
    joined.push_back(next);
    pieces = std::move(joined);
  }
  QORShapes solids;
  for (const Piece& piece : pieces)
    for (const TopoDS_Shape& solid : cutting::CellsOf(piece.shape, TopAbs_SOLID)) solids.push_back(solid);
  return solids;
}

TopoDS_Shape Without(const TopoDS_Shape& iShape, const TopoDS_Shape& iTaken, double iResolution) {
  return Combined(BOPAlgo_CUT, iShape, iTaken, iResolution);
}

}  // namespace printing
