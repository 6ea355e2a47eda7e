#include <array>

#include "Base/Mutex.h"
#include "Base/PointerMap.h"
#include "Maths/Boxes.h"
#include "Model/Access.h"

namespace {

// In parts with a lock each: operators on several threads look up thousands of shapes at a time.
struct Part {
  QORMutex mutex;
  QORPointerMap<QORCell*> cells;
};

Part& PartOf(const TopoDS_TShape* iShape) {
  static auto* const parts = new std::array<Part, 64>;  // outlives every factory that is static itself
  return (*parts)[(reinterpret_cast<size_t>(iShape) >> 6) % parts->size()];
}

}  // namespace

void QORShapeRegistry::Add(const TopoDS_TShape* iShape, QORCell* iCell) {
  Part& part = PartOf(iShape);
  std::lock_guard lock(part.mutex);
  *part.cells.Insert(iShape).first = iCell;
}

void QORShapeRegistry::Remove(const TopoDS_TShape* iShape, const QORCell* iCell) {
  Part& part = PartOf(iShape);
  std::lock_guard lock(part.mutex);
  if (QORCell** found = part.cells.Find(iShape); found && *found == iCell) part.cells.Remove(iShape);
}

QORCell* QORShapeRegistry::Find(const TopoDS_TShape* iShape) {
  Part& part = PartOf(iShape);
  std::lock_guard lock(part.mutex);
  QORCell** found = part.cells.Find(iShape);
  return found ? *found : nullptr;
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
