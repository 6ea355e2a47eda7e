#include "Lines/ConfrontableFaces.h"

#include <algorithm>
#include <cmath>

#include "Geometry/Factory.h"
#include "Geometry/Surfaces.h"
#include "Ground/NearestPlaces.h"
#include "Operators/FilletResolution.h"
#include "Topology/FilletRecognition.h"
#include "Topology/Objects.h"

using Faces = QORAutoFilletConfrontableFaces;

double Faces::GetRadiusOf(QORFace* iFace) {
  QORSurface* const surface = iFace->GetSurface();
  if (const auto* const fillet = dynamic_cast<QORFilletSurface*>(surface)) return fillet->GetRadius();
  const auto* const cylinder = dynamic_cast<QORCylinder*>(surface);
  return cylinder ? cylinder->GetRadius() : 0;
}

/// Those round its end, and those behind a ledge there that its ball would touch.
std::unordered_set<QORFace*> Faces::FindFacesAt(QORVertex* iEnd) const {
  QORMathPoint point;
  iEnd->GetMathPoint(point);
  std::unordered_set<QORFace*> faces;
  const std::unique_ptr<QORCellIterator> around(iEnd->CreateNeighbourIterator(_body));
  while (QORCell* const cell = around->Next()) {
    QORFace* const face = cell->CastToFace();
    if (!face || !faces.insert(face).second || face == _edge.sides[0] || face == _edge.sides[1]) continue;
    QORListPtrQORCell edges;
    face->GetCells(1, edges);
    for (QORCell* edge : edges)
      if (NearestOn(edge->CastToEdge(), point).DistanceTo(point) < _edge.radius)
        faces.insert(face->GetNeighbour(edge->CastToEdge(), _body));
  }
  faces.erase(nullptr);
  return faces;
}

bool Faces::IsSnapping() const {
  constexpr double kNearly = 0.1;  // of the radius
  const double resolution = QORFilletResolution();
  const auto isNearly = [&](QORFace* face) {
    const double off = std::abs(GetRadiusOf(face) - _edge.radius);
    return off > resolution && off < kNearly * _edge.radius &&
           QORGMLumoFilletUtilities::GetFilletFaceConvexity(nullptr, face, _body) == (_edge.isConvex ? 1 : -1);
  };
  return std::ranges::any_of(std::array{_edge.edge->GetStartVertex(), _edge.edge->GetEndVertex()},
                             [&](QORVertex* end) { return std::ranges::count_if(FindFacesAt(end), isNearly) == 1; });
}
