#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopTools_IndexedDataMapOfShapeShape.hxx>
#include <memory>

#include "Topology/ShapeHistory.h"

namespace cutting {

/// Cells put in the place of others. What holds one of them is made anew on the same geometry, the rest stays the same
/// object, and nothing that was given is modified.
class Exchange {
 public:
  /// The new cell stands as it is: nothing in it is exchanged any more.
  void Put(const TopoDS_Shape& iOld, const TopoDS_Shape& iNew);
  TopoDS_Shape ImageOf(const TopoDS_Shape& iShape);
  TopoDS_Shape NewImageOf(const TopoDS_Shape& iShape);  // a new object in any case: the caller may complete it
  /// Tells all of the cells asked for, and nothing else has to be looked for in them.
  QORShapeHistory GetHistory() const;

 private:
  TopoDS_Shape Remade(const TopoDS_Shape& iShape, bool iAnyway);
  std::shared_ptr<TopTools_IndexedDataMapOfShapeShape> _images =
      std::make_shared<TopTools_IndexedDataMapOfShapeShape>();
};

/// The journal of vertices, edges and faces whose images a history tells without a gap: nothing else has to be looked
/// for in their place, which takes far longer.
std::vector<QORShapeItem> ItemsOf(const QORShapes& iCells, const QORShapeHistory& iHistory);

}  // namespace cutting
