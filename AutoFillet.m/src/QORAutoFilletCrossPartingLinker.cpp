#include "QORAutoFilletCrossPartingLinker.h"

#include "Geometry/Factory.h"
#include "Topology/Objects.h"

static QORMathPoint PlaceOf(QORVertex* iVertex) {
  QORMathPoint place;
  QORVUXCheck(iVertex)->GetMathPoint(place);
  return place;
}

QORAutoFilletCrossPartingLinker::QORAutoFilletCrossPartingLinker(
    QORSoftwareConfiguration* iConfiguration, QORBody* iPart,
    const std::vector<std::shared_ptr<QORAutoFilletParting>>& iPartings)
    : QORFilletCrossPartingLinker(iConfiguration) {
  for (const auto& parting : iPartings)
    for (QORVertex* vertex : parting->ComputeVerticesOnParting(iPart))
      _vertices.emplace_back(PlaceOf(vertex), parting.get());
}

void QORAutoFilletCrossPartingLinker::GetCrossingEdges(QORVertex* iVertex, QOREdge*, QORFace*, QORBody* iBody,
                                                       QORListPtrQOREdge& oEdges) {
  oEdges.RemoveAll();
  const QORMathPoint here = PlaceOf(iVertex);
  for (const auto& [place, parting] : _vertices) {
    if (place.DistanceTo(here) > iBody->GetFactory()->GetResolution()) continue;
    std::vector<QOREdge*> edges = parting->GetEdgesAtVertex(iVertex, iBody);
    if (edges.size() == 2) oEdges = QORListPtrQOREdge(edges.data(), 2);
    return;
  }
}
