#pragma once
// Measures of triangle meshes, by counting and by the divergence theorem.
#include <algorithm>
#include <map>

#include "Meshes/PolyMesh.h"

struct MeshChecks {
  int triangles = 0;
  int borders = 0;     // bars with one triangle
  int faults = 0;      // bars with more than two, or with two in the same sense
  double longest = 0;  // side
  double volume = 0;   // positive when the triangles face outwards
  double area = 0;

  explicit MeshChecks(const QORPolyMeshCalls& iMesh) {
    std::map<std::pair<int, int>, std::pair<int, int>> bars;  // uses in either sense
    for (int t = 1, corners[3]; t <= iMesh.GetMaxTriangle(); t++) {
      if (iMesh.GetTriangle(t, corners) != S_OK) continue;
      triangles++;
      QORMathPoint p[3];
      for (int k = 0; k < 3; k++) iMesh.GetPosition(corners[k], p[k]);
      const QORMathPoint origin;
      volume += (p[0] - origin) * ((p[1] - origin) ^ (p[2] - origin)) / 6;
      area += ((p[1] - p[0]) ^ (p[2] - p[0])).Norm() / 2;
      for (int k = 0; k < 3; k++) {
        const int a = corners[k], b = corners[(k + 1) % 3];
        auto& uses = bars[std::minmax(a, b)];
        (a < b ? uses.first : uses.second)++;
        longest = std::max(longest, p[k].DistanceTo(p[(k + 1) % 3]));
      }
    }
    for (const auto& [bar, uses] : bars) {
      borders += uses.first + uses.second == 1;
      faults += uses.first > 1 || uses.second > 1;
    }
  }
};
