/*
 * Names the pair of edges to be linked across a parting at a vertex, found by asking the partings
 * in turn.
 */
#include "QORAutoFilletCrossPartingLinker.h"

#include <algorithm>

#include "Topology/Objects.h"

QORAutoFilletCrossPartingLinker::QORAutoFilletCrossPartingLinker(
    QORSoftwareConfiguration* iConfiguration, QORBody* iPart,
    const std::vector<std::shared_ptr<QORAutoFilletParting>>& iPartings)
    : QORFilletCrossPartingLinker(iConfiguration), _partings(iPartings) {
  // Has to be done before GetCrossingEdges, as IsVertexOnParting reads what is stored here.
  for (const auto& parting : _partings) parting->ComputeVerticesOnParting(iPart);
}

void QORAutoFilletCrossPartingLinker::GetCrossingEdges(QORVertex* iVertex, QOREdge*, QORFace*, QORBody* iBody,
                                                       QORListPtrQOREdge& oEdges) {
  oEdges.RemoveAll();
  const auto parting =
      std::ranges::find_if(_partings, [&](const auto& one) { return one->IsVertexOnParting(iVertex); });
  if (parting == _partings.end()) return;
  const std::vector<QOREdge*> edges = (*parting)->GetEdgesAtVertex(iVertex, iBody);
  // One edge, or three and more, make no clear pair, and the list stays empty.
  if (edges.size() == 2) oEdges = QORListPtrQOREdge(edges.data(), 2);
}
