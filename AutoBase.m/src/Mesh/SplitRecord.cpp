#include "Mesh/SplitRecord.h"

#include <algorithm>

int QORAutoBaseSplitRecord::Register(int iTriangle) {
  QORAutoBasePolyhedronTriangleAttribute& attribute = _polyhedron.GetTriangleAttributes()[iTriangle];
  if (!attribute.GetSplitMark()) {
    _entries.push_back({iTriangle, {}});
    attribute.SetSplitMark(int(_entries.size()));
  }
  return attribute.GetSplitMark();
}

bool QORAutoBaseSplitRecord::IsSplit(int iEntry, int iFrom, int iTo) const {
  const std::vector<SplitPoint>& points = (*this)[iEntry].points;
  return std::any_of(points.begin(), points.end(), [&](const SplitPoint& iPoint) {
    return (iPoint.from == iFrom && iPoint.to == iTo) || (iPoint.from == iTo && iPoint.to == iFrom);
  });
}

QORAutoBaseSplitRecord::~QORAutoBaseSplitRecord() {
  for (const Entry& entry : _entries)
    if (auto* attribute = _polyhedron.GetTriangleAttributes().Read(entry.triangle)) attribute->SetSplitMark(0);
}
