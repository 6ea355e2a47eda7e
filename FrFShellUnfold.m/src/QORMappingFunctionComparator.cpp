#include "QORMappingFunctionComparator.h"

#include <algorithm>
#include <cstdlib>

namespace {

struct Images {
  int number = 0;
  QORMathPoint* places = nullptr;
  Images(const QORPolyMeshMappingFunction& iMapping, const QORMathPoint& iPoint) {
    iMapping.Eval(iPoint, number, places);
  }
  ~Images() { std::free(places); }
};

struct Strain {
  double total = 0, most = 0;
  explicit Strain(const QORPolyMeshMappingFunction& iMapping) {
    for (int t = 1; t <= iMapping.GetMesh0()->GetMaxTriangle(); t++) {
      double distortion;
      if (iMapping.EvalDistortion(t, 1, 1, 1, distortion) < 0) continue;
      total += distortion, most = std::max(most, distortion);
    }
  }
};

}  // namespace

int QORMappingFunctionComparator::Compare(const QORPolyMeshMappingFunction& iNew,
                                          const QORPolyMeshMappingFunction& iRecorded) const {
  const QORIPolyMesh &folded = *iNew.GetMesh0(), &recorded = *iRecorded.GetMesh0();
  if (!IsAlike("triangles", folded.GetNbTriangles(), recorded.GetNbTriangles()) ||
      !IsAlike("vertices", folded.GetNbVertices(), recorded.GetNbVertices()))
    return 1;
  const bool isSame = ComparePlaces(iNew, iRecorded);
  CompareStrain(iNew, iRecorded);
  return isSame ? 0 : 1;
}

bool QORMappingFunctionComparator::IsAlike(const char* iWhat, int iNew, int iRecorded) const {
  if (iNew == iRecorded) return true;
  _out << " Difference in number of " << iWhat << " \n " << iWhat << " in reference folded mesh : " << iRecorded << " "
       << iWhat << " in output folded mesh : " << iNew << "\n";
  return false;
}

bool QORMappingFunctionComparator::ComparePlaces(const QORPolyMeshMappingFunction& iNew,
                                                 const QORPolyMeshMappingFunction& iRecorded) const {
  const QORIPolyMesh& folded = *iNew.GetMesh0();
  bool isSame = true;
  for (int v = 1; v <= folded.GetMaxVertex(); v++) {
    QORMathPoint point;
    if (!folded.IsVertexUsed(v) || folded.GetPosition(v, point) != S_OK) continue;
    const Images now(iNew, point), before(iRecorded, point);
    for (int i = 0; i < now.number; i++) {
      double distance = HUGE_VAL;
      for (int k = 0; k < before.number; k++) distance = std::min(distance, now.places[i].DistanceTo(before.places[k]));
      if (distance <= _tolerance) continue;
      _out << "Difference in projected point is more than length tolerance :" << distance << " , for vertex id : " << v
           << "\n";
      isSame = false;
    }
  }
  return isSame;
}

void QORMappingFunctionComparator::CompareStrain(const QORPolyMeshMappingFunction& iNew,
                                                 const QORPolyMeshMappingFunction& iRecorded) const {
  const Strain now(iNew), before(iRecorded);
  _out << "Total Distortion for reference mapping : " << before.total
       << "\nTotal Distortion for output mapping : " << now.total
       << "\nMax Distortion for reference mapping : " << before.most
       << "\nMax Distortion for output mapping : " << now.most << "\n";
  if (std::abs(now.total - before.total) > _tolerance)
    _out << "WARNING: Difference in total distortion is greater than tolerance \n";
  if (std::abs(now.most - before.most) > _tolerance)
    _out << "WARNING: Difference in Max distortion is greater than tolerance \n";
}
