#pragma once
#include "AutoMidSurface/Objects.h"

/// The frameworks of walls that a run has found, and which junctions and walls they have taken in.
class QORExport QORAutoMidSurfaceStructureContext {
 public:
  void SetContext(QORkyvAutoMidSurfaceContext* iContext);
  long Reset();
  /// Whether frameworks are looked for at all.
  bool IsStructureDetectionActive() const;

 private:
  QORkyvAutoMidSurfaceContext* _context = nullptr;
};
