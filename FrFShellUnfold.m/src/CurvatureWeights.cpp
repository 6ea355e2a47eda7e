#include "CurvatureWeights.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "Base/System.h"
#include "Geometry/Surfaces.h"
#include "Topology/Body.h"

/// The larger principal curvature of a surface, squared.
static double BendOf(QORSurface& iSurface, double iU, double iV) {
  QORMathVector u, v, uu, uv, vv;
  iSurface.EvalFirstDeriv(iSurface.CreateParam(iU, iV), u, v);
  iSurface.EvalSecondDeriv(iSurface.CreateParam(iU, iV), uu, uv, vv);
  QORMathVector n = u ^ v;
  if (n.Norm() <= 0) return 0;
  n = n / n.Norm();
  const double e = u * u, f = u * v, g = v * v, l = uu * n, m = uv * n, k = vv * n;
  const double area = e * g - f * f, mean = (e * k - 2 * f * m + g * l) / (2 * area), gauss = (l * k - m * m) / area;
  return std::pow(std::abs(mean) + std::sqrt(std::max(mean * mean - gauss, 0.0)), 2);
}

double GetFlatLimit() {
  const char* const limit = QORGetEnv("MORVA_SHIP_T37PX_VUX_UNFOLD_MIXED_PLATE_FLAT_LIMIT_MM");
  return limit ? std::atof(limit) : 50000;
}

std::vector<double> GetCurvatureWeights(const UnfoldMesh& iMesh, const double iLimits[2], double iScale) {
  if (!QORGetEnv("MORVA_SHIP_T37PX_VUX_UNFOLD_MIXED_PLATE")) return {};
  std::vector<double> weights;
  for (int t = 0; t < iMesh.GetNbTriangles(); t++) {
    QORFace* const face = iMesh.GetFace(t);
    for (const int corner : iMesh.triangles[size_t(t)]) {
      double bend = 0, u, v;
      for (QORCldAttribute* record = iMesh.GetRecords(corner); record && face; record = record->GetNext())
        if (record->GetFace(u, v) == face) {
          bend = BendOf(*face->GetSurface(), u, v);
          break;
        }
      weights.push_back(bend);
    }
  }
  const double curved = 1 / (iLimits[0] * iLimits[0]), flat = 1 / (iLimits[1] * iLimits[1]);
  const auto [least, most] = std::minmax_element(weights.begin(), weights.end());
  if (weights.empty() || *least >= flat || *most <= curved) return {};
  for (double& weight : weights)
    weight = weight < curved ? 10 * iScale + 1
             : weight > flat ? 1
                             : 1 + 10 * iScale * (flat - weight) / (flat - curved);
  return weights;
}
