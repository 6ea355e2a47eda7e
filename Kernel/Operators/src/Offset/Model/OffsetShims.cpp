// Walls that lean a little to either side of the line where they touch, as drafts do beside a parting line. Where the
// move takes the end of their edge beyond that line, they pass each other by a hair, and no corner exists.
//
// A face across the gap closes it, a shim as wide as the walls are apart there.
#include <Geom_Line.hxx>
#include <Geom_Plane.hxx>
#include <algorithm>

#include "Offset/Model/OffsetModel.h"

namespace offsets {

namespace {

constexpr double kNearlyFlat = 0.1;  // sine of the angle between two walls

}  // namespace

// The edge of two such walls that ends at a vertex which misses them, and whose other end they meet; or -1.
int Model::FindSlit(int iVertex) const {
  for (const Wedge& wedge : WedgesAt(iVertex)) {
    const Use& use = UseAt(wedge, 0);
    const Edge& edge = edges[use.edge];
    if (edge.pole || edge.smooth || edge.faces[1] < 0 || edge.faces[0] == edge.faces[1]) continue;
    const Vertex &missed = vertices[iVertex], &met = vertices[End(use.edge, use.forward)];
    if (met.gap > kTight * _most || met.to.Distance(missed.to) < 2 * missed.gap) continue;
    const gp_Vec first = faces[edge.faces[0]].on.NormalNear(missed.to),
                 second = faces[edge.faces[1]].on.NormalNear(missed.to);
    if (first * second > 0 && first.Crossed(second).Magnitude() < kNearlyFlat) return use.edge;
  }
  return -1;
}

// False when no corner comes of it.
bool Model::AddShim(int iEdge, int iVertex) {
  const bool atEnd = End(iEdge, true) == iVertex;
  const int first = edges[iEdge].faces[0], second = edges[iEdge].faces[1], shim = faces.size(), added = edges.size();
  const gp_Pnt met = vertices[End(iEdge, !atEnd)].to, missed = vertices[iVertex].to;
  const gp_Vec up = (faces[first].on.NormalNear(missed) + faces[second].on.NormalNear(missed)).Normalized();
  const gp_Vec across = up.Crossed(gp_Vec(met, missed));
  if (across.Magnitude() < 1e-9) return false;
  auto rise = [&](int face) {  // to the wall, from the vertex
    gp_Vec normal;
    gp_Pnt2d foot = faces[face].on.Locate(missed);
    return faces[face].on.Lack(missed, foot, normal);
  };

  Edge& edge = edges[iEdge];
  edge.guide = new Geom_Line(atEnd ? met : missed, atEnd ? gp_Vec(met, missed) : gp_Vec(missed, met));
  edge.first = 0, edge.last = met.Distance(missed);
  Face face(Carrier(new Geom_Plane(met, across), 1));
  face.bevel = face.shim = true;
  face.border = edge.origins[0];
  for (Loop& loop : faces[second].loops)
    for (Use& use : loop)
      if (use.edge == iEdge) {
        use.edge = added;
        face.loops = {{{iEdge, use.forward}, {added, !use.forward}}};
        // From the corner up to the first wall, over to the second one and back: seen from outside this turns left.
        const double turn = (rise(second) - rise(first)) * (atEnd == use.forward ? 1 : -1);
        face.on.side = gp_Vec(met, missed).Crossed(up) * across * turn > 0 ? 1 : -1;
      }
  if (face.loops.empty()) return false;
  Edge twin = edge;
  edge.faces = {first, shim}, twin.faces = {shim, second};
  edges.push_back(twin);
  faces.push_back(face);
  return SplitVertex(iVertex, kTight * _most, true);
}

void Model::AddShims() {
  for (const int vertex : GetMissing()) {
    if (!_steps.empty()) return;
    Model closed = *this;
    Corner corner;
    for (const Wedge& wedge : WedgesAt(vertex)) corner.faces.insert(wedge.face);
    Vertex& missed = closed.vertices[vertex];
    missed.gap = MissLeast(corner, vertex, missed.gap, missed.to);
    const int slit = closed.FindSlit(vertex);
    if (slit < 0 || !closed.AddShim(slit, vertex)) continue;
    closed.PlaceVertices();
    if (closed.GetMissing().size() < GetMissing().size()) *this = std::move(closed);
  }
}

}  // namespace offsets
