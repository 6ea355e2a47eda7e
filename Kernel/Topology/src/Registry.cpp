#include <array>
#include <mutex>
#include <shared_mutex>
#include <unordered_map>

#include "Access.h"
#include "Maths/Boxes.h"

namespace {

// In parts with a lock each: operators on several threads look up thousands of shapes at a time.
struct Part {
  std::shared_mutex mutex;
  std::unordered_map<const TopoDS_TShape*, QORCell*> cells;
};

Part& partOf(const TopoDS_TShape* iShape) {
  static auto* const parts = new std::array<Part, 64>;  // outlives every factory that is static itself
  return (*parts)[(reinterpret_cast<size_t>(iShape) >> 6) % parts->size()];
}

}  // namespace

void QORShapeRegistry::Add(const TopoDS_TShape* iShape, QORCell* iCell) {
  Part& part = partOf(iShape);
  std::lock_guard lock(part.mutex);
  part.cells[iShape] = iCell;
}

void QORShapeRegistry::Remove(const TopoDS_TShape* iShape, const QORCell* iCell) {
  Part& part = partOf(iShape);
  std::lock_guard lock(part.mutex);
  auto found = part.cells.find(iShape);
  if (found != part.cells.end() && found->second == iCell) part.cells.erase(found);
}

QORCell* QORShapeRegistry::Find(const TopoDS_TShape* iShape) {
  Part& part = partOf(iShape);
  std::shared_lock lock(part.mutex);
  auto found = part.cells.find(iShape);
  return found == part.cells.end() ? nullptr : found->second;
}

void QORTopoAccess::SetShape(QORCell* ioCell, const TopoDS_Shape& iShape) {
  TopoDS_TShape* shape = iShape.TShape().get();
  if (shape) shape->IncrementRefCounter();
  delete ioCell->_box.exchange(nullptr);
  TopoDS_TShape* former = ioCell->_shape.exchange(shape);
  if (former) {
    QORShapeRegistry::Remove(former, ioCell);
    if (former->DecrementRefCounter() == 0) former->Delete();
  }
  if (shape) QORShapeRegistry::Add(shape, ioCell);
}
