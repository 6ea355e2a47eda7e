#include "Offset/Cells/OffsetGuides.h"

#include <algorithm>

#include "Offset/Cells/OffsetEdges.h"
#include "Offset/Model/OffsetMeeting.h"
#include "Offset/Settle/OffsetCorners.h"

namespace offsets {

namespace {

// Where more faces meet than one place can serve, guides are heard as far as the others leave it free.
void PlaceByOwnFaces(Model& ioModel, int iVertex) {
  Corner own;
  for (const Wedge& wedge : ioModel.WedgesAt(iVertex)) {
    if (ioModel.faces[wedge.face].guide) continue;
    own.faces.insert(wedge.face);
    for (const int step : {-1, 0})
      if (const int edge = ioModel.UseAt(wedge, step).edge; ioModel.edges[edge].smooth && !ioModel.edges[edge].pole)
        own.smooth.insert(edge);
  }
  if (own.faces.empty()) return;
  gp_Pnt place = ioModel.vertices[iVertex].to;
  const double gap = Meet(ioModel, own, iVertex, place);
  if (gap < ioModel.vertices[iVertex].gap) ioModel.vertices[iVertex].to = place, ioModel.vertices[iVertex].gap = gap;
}

}  // namespace

void LeaveGuides(Model& ioModel) {
  if (std::ranges::none_of(ioModel.faces, &Face::guide)) return;
  for (const int vertex : GetMissing(ioModel)) PlaceByOwnFaces(ioModel, vertex);
  for (size_t i = 0; i < ioModel.edges.size(); i++) {
    Edge& edge = ioModel.edges[i];
    if (!edge.alive) continue;
    if (ioModel.AreGuides(edge.faces)) {
      edge.alive = false;
      continue;
    }
    if (edge.faces[1] < 0 || (!ioModel.faces[edge.faces[0]].guide && !ioModel.faces[edge.faces[1]].guide)) continue;
    PlaceEdge(ioModel, int(i));
    edge.placed = true;
    edge.faces = {edge.faces[ioModel.faces[edge.faces[0]].guide], -1};
  }
  for (Face& face : ioModel.faces) face.alive = face.alive && !face.guide;
}

}  // namespace offsets
