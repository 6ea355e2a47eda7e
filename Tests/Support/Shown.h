#pragma once
#include <map>
#include <string>

#include "Geometry/Factory.h"
#include "Topology/Debug.h"
#include "Topology/Objects.h"

/// The last body of each name in a factory: operators leave them there to be looked at.
inline std::map<std::string, QORBody*> ShownIn(QORGeoFactory& iFactory) {
  std::map<std::string, QORBody*> shown;
  for (QORGeometry* next = nullptr; (next = iFactory.Next(next, 0x8000004));) {
    auto* const body = static_cast<QORBody*>(next);
    shown[QORPGMBodyGetName(body).CastToCharPtr()] = body;
  }
  return shown;
}

/// How many cells of a dimension a body of this name has; -1: there is none.
inline int CountShown(QORGeoFactory& iFactory, const std::string& iName, int iDimension) {
  QORBody* const body = ShownIn(iFactory)[iName];
  QORListPtrQORCell cells;
  if (body) body->GetCells(iDimension, cells);
  return body ? cells.Size() : -1;
}
