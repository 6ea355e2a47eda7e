#include <algorithm>
#include <mutex>

#include "Geometry/Factory.h"
#include "Model/Access.h"
#include "Model/BodyIndex.h"
#include "Questions/CellPlaces.h"
#include "Topology/OcctBridge.h"

// Lying-on links: cells of other bodies on which a cell lies. They are written by whoever made the cell there; without
// a link the answer is searched once and kept.

void QORCell::AddSupport(QORCell* iSupport, short iOrientation) {
  if (!iSupport || iSupport == this) return;
  std::lock_guard lock(GetFactory()->GetMutex());
  for (Support& known : _supports)
    if (known.cell == iSupport) return void(known.orientation = iOrientation);
  _supports.push_back({iSupport, iOrientation, nullptr});
}

void QORCell::RemoveSupports(QORBody* iSupport) {
  std::lock_guard lock(GetFactory()->GetMutex());
  std::erase_if(_supports, [&](const Support& known) {
    if (iSupport && !iSupport->Contains(known.cell)) return false;
    Drop(known.on);
    return true;
  });
}

void QORCell::GetSupports(QORBody* iSupport, QORListPtrQORCell& ioCells) {
  if (!iSupport || !GetFactory()) return;
  std::lock_guard lock(GetFactory()->GetMutex());
  std::vector<QORCell*> found;
  for (const Support& known : _supports)
    if (iSupport->Contains(known.cell)) found.push_back(known.cell);
  if (found.empty()) {
    QORCellPlaces places(GetFactory()->GetResolution());
    for (int dimension = GetDimension(); dimension < 3 && found.empty(); dimension++)
      for (QORCell* cell : QORTopoAccess::Index(iSupport).Cells(dimension))
        if (cell != this && places.LiesOn(this, cell)) found.push_back(cell);
    for (QORCell* cell : found) AddSupport(cell, 1);
  }
  std::stable_sort(found.begin(), found.end(),
                   [](QORCell* iOne, QORCell* iOther) { return iOne->GetDimension() < iOther->GetDimension(); });
  for (QORCell* cell : found) ioCells.AppendUnique(cell);
}

namespace {

QORGeometry* PointOn(QORVertex* iVertex, QORCell* iSupport) {
  QORGeoFactory* factory = iVertex->GetFactory();
  QORMathPoint place;
  if (iVertex->GetMathPoint(place)) return nullptr;
  if (QOREdge* edge = iSupport->CastToEdge()) {
    QORCrvParam param;
    QOREdgeCurve* curve = edge->GetCurve();
    return curve && curve->GetParamOf(place, param) ? factory->CreatePointOnEdgeCurve(curve, param) : nullptr;
  }
  QORFace* face = iSupport->CastToFace();
  QORSurParam param;
  QORSurface* surface = face ? face->GetSurface() : nullptr;
  return surface && surface->GetParamOf(place, param) ? factory->CreatePointOnSurface(surface, param) : nullptr;
}

}  // namespace

// A p-curve on the support's surface is part of the edge's curve from then on, as for the faces that the edge bounds.
QORGeometry* QORCell::GetGeometryOn(QORCell* iSupport, short* oOrientation) {
  if (!iSupport || !GetFactory()) return nullptr;
  std::lock_guard lock(GetFactory()->GetMutex());
  auto link =
      std::find_if(_supports.begin(), _supports.end(), [&](const Support& known) { return known.cell == iSupport; });
  if (link == _supports.end()) return nullptr;
  if (oOrientation) *oOrientation = link->orientation;
  if (link->on) return link->on;
  if (QORVertex* vertex = CastToVertex()) link->on = iSupport->CastToVertex() ? nullptr : PointOn(vertex, iSupport);
  if (QOREdge* edge = CastToEdge()) {
    if (iSupport->CastToEdge()) return iSupport->GetGeometry();
    link->on = QORTopoAccess::CurveOnFace(edge, iSupport->CastToFace());
  }
  if (link->on) Hold(link->on);
  return link->on;
}
