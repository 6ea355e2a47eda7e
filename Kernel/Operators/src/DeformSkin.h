#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "DeformMap.h"
#include "Offset/Variable/VarSkin.h"
#include "Topology/ShapeHistory.h"

/// A shape deformed by a map, corners first, then edges, then faces. So an edge does not depend on the faces beside it.
class QORDeformedSkin {
 public:
  using Vector = varoffset::Vector;
  QORDeformedSkin(const TopoDS_Shape& iShape, const std::shared_ptr<const QORSpaceMap>& iMap,
                  const varoffset::Poll& iPoll);
  QORShapeOutcome TakeOutcome() { return std::move(_outcome); }
  /// Where a place of the first shape has gone; nothing for places beside it.
  std::optional<Vector> ImageOf(const Vector& iPoint) const;

 private:
  std::shared_ptr<const QORSpaceMap> _map;
  varoffset::Skin _skin;
  QORShapeOutcome _outcome;

  void PlaceCorners();
  std::optional<Vector> KnownAt(const varoffset::Corner& iCorner) const;
  void PlaceEdge(varoffset::Border& ioBorder) const;
  void MakeWires(const TopoDS_Shape& iShape);
};
