#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "DeformMap.h"
#include "Offset/Variable/VarSkin.h"
#include "Topology/ShapeHistory.h"

/// What may be said about how a shape is deformed.
struct QORDeformationWay {
  int applyType = 0;  // QORFDFGeometricalApplyType
  varoffset::Fit fit;
  bool tellsNewGaps = false;
};

/// A shape deformed by a map, corners first, then edges, then faces. So an edge does not depend on the faces beside it.
class QORDeformedSkin {
 public:
  using Vector = varoffset::Vector;
  QORDeformedSkin(const TopoDS_Shape& iShape, const std::shared_ptr<const QORSpaceMap>& iMap,
                  const varoffset::Poll& iPoll, const QORDeformationWay& iWay = {});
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
  /// Where places of a face go before it is made to meet its borders.
  std::function<Vector(double, double)> GoalOf(const varoffset::Patch& iPatch, int iApplyType) const;
  void TellWhatWasMissed(bool iTellsNewGaps);
  void MakeWires(const TopoDS_Shape& iShape);
};
