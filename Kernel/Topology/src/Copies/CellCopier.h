#pragma once
#include <memory>

#include "Base/CellLists.h"

class QORGeoFactory;
class QORMathTransformation;

/// Copies objects with all they are made of. Ranks and orders stay, and what is shared among the originals is shared
/// among the copies.
class QORCellCopier {
 public:
  enum Geometry {
    Shared,  // cells are new, curves and surfaces the same objects; within one factory
    Copied
  };
  QORCellCopier(QORGeoFactory* iTarget, Geometry iGeometry);
  QORCellCopier(QORGeoFactory* iTarget, const QORMathTransformation& iTransformation);
  ~QORCellCopier();

  /// What was copied before keeps its copy. Raises when an object has no shape; the factory is then as it was.
  void Copy(const QORListPtrQORGeometry& iObjects);
  QORGeometry* GetCopy(const QORGeometry* iObject) const;  // null when it was not copied

 private:
  struct Work;
  std::unique_ptr<Work> _work;
};
