/*
 * Tries, vertex by vertex, to close a corner by setting a narrow plane between two almost parallel
 * walls, and keeps it only if fewer vertices miss their faces afterwards. FindSlit picks the edge
 * between the walls, AddShim doubles it and puts the new face between the twins, then
 * PlaceVertices runs again. Each trial works on a copy, so one that fails leaves the model as it
 * was.
 */
#include "Offset/Settle/OffsetShims.h"

#include <Geom_Line.hxx>
#include <Geom_Plane.hxx>

#include "Maths/Exactness.h"
#include "Offset/Model/OffsetMeeting.h"
#include "Offset/Settle/OffsetCorners.h"

namespace offsets {

namespace {

// About 5.7 degrees.
constexpr double kNearlyFlat = 0.1;  // sine of the angle between two walls

// The edge of two such walls that ends at a vertex which misses them, and whose other end they meet; or -1.
int FindSlit(const Model& iModel, int iVertex) {
  for (const Wedge& wedge : iModel.WedgesAt(iVertex)) {
    const Use& use = iModel.UseAt(wedge, 0);
    const Edge& edge = iModel.edges[use.edge];
    if (edge.pole || edge.smooth || edge.faces[1] < 0 || edge.faces[0] == edge.faces[1]) continue;
    const Vertex &missed = iModel.vertices[iVertex], &met = iModel.vertices[iModel.End(use.edge, use.forward)];
    // The moved edge must be at least twice as long as the gap: with a gap of 0.3, a length of 0.5
    // is passed over and 0.7 will do.
    if (met.gap > kTight * iModel.distance || met.to.Distance(missed.to) < 2 * missed.gap) continue;
    const gp_Vec first = iModel.faces[edge.faces[0]].on.NormalNear(missed.to),
                 second = iModel.faces[edge.faces[1]].on.NormalNear(missed.to);
    // Opposite normals have a small sine too; the product keeps those out.
    if (first * second > 0 && first.Crossed(second).Magnitude() < kNearlyFlat) return use.edge;
  }
  return -1;
}

// False when no corner comes of it.
bool AddShim(Model& ioModel, int iEdge, int iVertex) {
  const bool atEnd = ioModel.End(iEdge, true) == iVertex;
  const int first = ioModel.edges[iEdge].faces[0], second = ioModel.edges[iEdge].faces[1], shim = ioModel.faces.size(),
            added = ioModel.edges.size();
  const gp_Pnt met = ioModel.vertices[ioModel.End(iEdge, !atEnd)].to, missed = ioModel.vertices[iVertex].to;
  const gp_Vec up =
      (ioModel.faces[first].on.NormalNear(missed) + ioModel.faces[second].on.NormalNear(missed)).Normalized();
  const gp_Vec across = up.Crossed(gp_Vec(met, missed));
  if (across.Magnitude() < QORNoLength) return false;
  auto rise = [&](int face) {  // to the wall, from the vertex
    gp_Vec normal;
    gp_Pnt2d foot = ioModel.faces[face].on.Locate(missed);
    return ioModel.faces[face].on.Lack(missed, foot, normal);
  };

  Edge& edge = ioModel.edges[iEdge];
  edge.guide = new Geom_Line(atEnd ? met : missed, atEnd ? gp_Vec(met, missed) : gp_Vec(missed, met));
  edge.first = 0, edge.last = met.Distance(missed);
  Face face(Carrier(new Geom_Plane(met, across), 1));
  face.bevel = face.shim = true;
  face.border = edge.origins[0];
  for (Loop& loop : ioModel.faces[second].loops)
    for (Use& use : loop)
      if (use.edge == iEdge) {
        use.edge = added;
        // The shim takes over the second wall's use of the old edge and runs the other way along
        // the twin.
        face.loops = {{{iEdge, use.forward}, {added, !use.forward}}};
        // From the corner up to the first wall, over to the second one and back: seen from outside this turns left.
        const double turn = (rise(second) - rise(first)) * (atEnd == use.forward ? 1 : -1);
        // The product of the vectors is negative, as across is up crossed with the same vector, so
        // turn decides: rises of 0.01 and 0.03, with atEnd equal to use.forward, give 0.02 and
        // side -1.
        face.on.side = gp_Vec(met, missed).Crossed(up) * across * turn > 0 ? 1 : -1;
      }
  if (face.loops.empty()) return false;
  Edge twin = edge;
  edge.faces = {first, shim}, twin.faces = {shim, second};
  // This may move the edges in memory, so the reference edge is not to be used after it.
  ioModel.edges.push_back(twin);
  ioModel.faces.push_back(face);
  return SplitVertex(ioModel, iVertex, kTight * ioModel.distance, true);
}

}  // namespace

void AddShims(Model& ioModel) {
  for (const int vertex : GetMissing(ioModel)) {
    if (!ioModel.steps.empty()) return;
    Model closed = ioModel;
    Corner corner;
    for (const Wedge& wedge : ioModel.WedgesAt(vertex)) corner.faces.insert(wedge.face);
    Vertex& missed = closed.vertices[vertex];
    // FindSlit measures the edge against this gap, so it is set first.
    missed.gap = MissLeast(ioModel, corner, vertex, missed.gap, missed.to);
    const int slit = FindSlit(closed, vertex);
    if (slit < 0 || !AddShim(closed, slit, vertex)) continue;
    PlaceVertices(closed);
    if (GetMissing(closed).size() < GetMissing(ioModel).size()) ioModel = std::move(closed);
  }
}

}  // namespace offsets
