#pragma once
#include "Geometry/Factory.h"
#include "Geometry/Geometry.h"

/// The bodies in a model, to tell what an operator leaves behind.
inline int CountBodies(QORGeoFactory& iFactory) {
  constexpr int kBody = 0x8000004;
  int count = 0;
  for (QORGeometry* body = nullptr; (body = iFactory.Next(body, kBody));) count++;
  return count;
}
