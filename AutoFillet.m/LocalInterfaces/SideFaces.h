#pragma once
#include <algorithm>

#include "Topology/Objects.h"
#include "Topology/Queries.h"

/// The faces on both sides of an edge in its shell; false when there are not two.
inline bool FindSideFaces(QORBody* iBody, QOREdge* iEdge, QORFace* oFaces[2]) {
  QORShell* const shell = QORTopTools::GetShell(iBody, iEdge);
  return shell && QORTopTools::GetBnddFacesOnShell(iEdge, shell, iBody, oFaces, 2) == 2;
}

/// Edges at which more than two faces meet, some of them among those that are meant: no ball can tell between which it
/// is to lie.
template <class Faces>
QORListPtrQORCell FindNonManifold(QORBody* iBody, const Faces& iMeant) {
  QORListPtrQORCell found;
  for (QOREdge* edge : iBody->GetEdges()) {
    QORListPtrQORCell faces;
    edge->GetBoundedCells(iBody, faces);
    const auto isMeant = [&](QORCell* face) { return iMeant.Has(face->CastToFace()); };
    if (faces.Size() > 2 && std::ranges::count_if(faces, isMeant) > 1) found.Append(edge);
  }
  return found;
}
