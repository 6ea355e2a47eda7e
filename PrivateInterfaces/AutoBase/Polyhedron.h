#pragma once
#include "Base/Export.h"

class QORCldPolygon;

class QORExport QORAutoBasePolyhedron {
 public:
  /// Deletes all records on the triangles and vertices of a polygon, with those chained to them, before it is removed.
  static void DeleteAttributes(QORCldPolygon* ioPolygon);
};
