/*
 * Frees the attributes hung on the triangles and vertices of a polygon and clears their slots, so
 * that it keeps no pointer to a deleted record.
 */
#include "AutoBase/Polyhedron.h"

#include "Base/Error.h"
#include "Meshes/CldPolygon.h"

void QORAutoBasePolyhedron::DeleteAttributes(QORCldPolygon* ioPolygon) {
  QORVUXCheck(ioPolygon);
  for (int t = 1; t <= ioPolygon->GetMaxTriangle(); t++) {
    delete ioPolygon->GetTriangleAttribute(t);
    ioPolygon->SetTriangleAttribute(t, nullptr);
  }
  for (int v = 1; v <= ioPolygon->GetMaxVertex(); v++) {
    // Records at a vertex form a chain: the successor is read before its record goes.
    for (QORCldAttribute *record = ioPolygon->GetVertexAttribute(v), *next; record; record = next) {
      next = record->GetNext();
      delete record;
    }
    ioPolygon->SetVertexAttribute(v, nullptr);
  }
}
