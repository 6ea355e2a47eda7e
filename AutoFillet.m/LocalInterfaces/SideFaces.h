#pragma once
#include "Topology/Objects.h"
#include "Topology/Queries.h"

/// The faces on both sides of an edge in its shell; false when there are not two.
inline bool FindSideFaces(QORBody* iBody, QOREdge* iEdge, QORFace* oFaces[2]) {
  QORShell* const shell = QORTopTools::GetShell(iBody, iEdge);
  return shell && QORTopTools::GetBnddFacesOnShell(iEdge, shell, iBody, oFaces, 2) == 2;
}
