#include "MappingComparison.h"

#include <algorithm>
#include <cstdlib>
#include <memory>

bool IsSameMapping(const QORPolyMeshMappingFunction& iNew, const QORPolyMeshMappingFunction& iRecorded,
                   double iTolerance, QORVUXOutput& ioOut) {
  const QORIPolyMesh &folded = *iNew.GetMesh0(), &recorded = *iRecorded.GetMesh0();
  if (folded.GetNbTriangles() != recorded.GetNbTriangles()) {
    ioOut << " Difference in number of triangles \n Triangles in reference folded mesh : " << recorded.GetNbTriangles()
          << " Triangles in output folded mesh : " << folded.GetNbTriangles() << "\n";
    return false;
  }
  if (folded.GetNbVertices() != recorded.GetNbVertices()) {
    ioOut << " Difference in number of vertices \n vertices in reference folded mesh : " << recorded.GetNbVertices()
          << " vertices in output folded mesh : " << folded.GetNbVertices() << "\n";
    return false;
  }
  struct Images {
    int number = 0;
    QORMathPoint* places = nullptr;
    Images(const QORPolyMeshMappingFunction& iMapping, const QORMathPoint& iPoint) {
      iMapping.Eval(iPoint, number, places);
    }
    ~Images() { std::free(places); }
  };
  bool isSame = true;
  for (int v = 1; v <= folded.GetMaxVertex(); v++) {
    QORMathPoint point;
    if (!folded.IsVertexUsed(v) || folded.GetPosition(v, point) != S_OK) continue;
    const Images now(iNew, point), before(iRecorded, point);
    for (int i = 0; i < now.number; i++) {
      double distance = HUGE_VAL;
      for (int k = 0; k < before.number; k++) distance = std::min(distance, now.places[i].DistanceTo(before.places[k]));
      if (distance <= iTolerance) continue;
      ioOut << "Difference in projected point is more than length tolerance :" << distance << " , for vertex id : " << v
            << "\n";
      isSame = false;
    }
  }
  return isSame;
}
