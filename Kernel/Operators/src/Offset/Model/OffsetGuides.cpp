// Faces that only tell where their neighbours end, as a layer does that keeps clear of what lies beside it.
#include "Offset/Model/OffsetModel.h"

namespace offsets {

// Where more faces meet than one place can serve, guides are heard as far as the others leave it free.
void Model::PlaceByOwnFaces(int iVertex) {
  Corner own;
  for (const Wedge& wedge : WedgesAt(iVertex)) {
    if (faces[wedge.face].guide) continue;
    own.faces.insert(wedge.face);
    for (const int step : {-1, 0})
      if (const int edge = UseAt(wedge, step).edge; edges[edge].smooth && !edges[edge].pole) own.smooth.insert(edge);
  }
  if (own.faces.empty()) return;
  gp_Pnt place = vertices[iVertex].to;
  const double gap = Meet(own, iVertex, place);
  if (gap < vertices[iVertex].gap) vertices[iVertex].to = place, vertices[iVertex].gap = gap;
}

void Model::LeaveGuides() {
  if (std::ranges::none_of(faces, &Face::guide)) return;
  for (const int vertex : GetMissing()) PlaceByOwnFaces(vertex);
  for (size_t i = 0; i < edges.size(); i++) {
    Edge& edge = edges[i];
    if (!edge.alive) continue;
    if (AreGuides(edge.faces)) {
      edge.alive = false;
      continue;
    }
    if (edge.faces[1] < 0 || (!faces[edge.faces[0]].guide && !faces[edge.faces[1]].guide)) continue;
    PlaceEdge(int(i));
    edge.placed = true;
    edge.faces = {edge.faces[faces[edge.faces[0]].guide], -1};
  }
  for (Face& face : faces) face.alive = face.alive && !face.guide;
}

}  // namespace offsets
