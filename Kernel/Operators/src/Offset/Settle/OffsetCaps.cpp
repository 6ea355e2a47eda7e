#include "Offset/Settle/OffsetCaps.h"

#include <Geom_Line.hxx>
#include <Geom_Plane.hxx>
#include <algorithm>
#include <cmath>
#include <optional>

#include "Maths/Exactness.h"
#include "Maths/Tolerance.h"
#include "Offset/Model/OffsetMeeting.h"
#include "Offset/Model/OffsetTopology.h"
#include "Offset/Settle/OffsetCorners.h"

namespace offsets {

namespace {

/// A side of a face at a vertex, seen from there.
struct Side {
  Side(const Model& iModel, const Wedge& iWedge, bool iLeaves) {
    const Use& use = iModel.UseAt(iWedge, iLeaves ? 0 : -1);
    const Edge& edge = iModel.edges[use.edge];
    if (edge.pole || edge.opens || edge.faces[1] < 0) return;
    const bool last = use.forward != iLeaves;
    edge.guide->D1(last ? edge.last : edge.first, end, way);
    if (way.Magnitude() < QORNoDirection) return;
    const double step = std::min(iModel.distance / way.Magnitude(), 0.5 * (edge.last - edge.first));
    farther = gp_Vec(end, edge.guide->Value(last ? edge.last - step : edge.first + step));
    way = way.Normalized() * (last ? -1 : 1);
    isSharp = !edge.smooth;
  }

  gp_Pnt end;
  gp_Vec way, farther;  // its direction, and the way to a place a little farther on
  bool isSharp = false;
};

// The way along which a face begins without width at a vertex.
std::optional<gp_Vec> BeginningAt(const Model& iModel, const Wedge& iWedge) {
  constexpr double kTouch = 1e-3;  // angle between its sides
  const Face& face = iModel.faces[iWedge.face];
  if (face.bevel || face.guide || face.on.distance == 0) return {};
  const Side leaving(iModel, iWedge, true), coming(iModel, iWedge, false);
  if (!leaving.isSharp || !coming.isSharp || leaving.way.Angle(coming.way) > kTouch) return {};
  // Where it lies outside of both, it goes round their end.
  const gp_Pnt& place = iModel.vertices[iModel.Start(iModel.UseAt(iWedge, 0))].from;
  const gp_Vec inward = face.on.NormalNear(place).Crossed(leaving.way);
  if ((coming.farther - leaving.farther) * inward <= 0) return {};
  return leaving.way;
}

// How far a cut across the corner of a face leads back along its border: 1 where it lies on it.
double LeadsBack(const Model& iModel, const Wedge& iWedge, const gp_Vec& iCut) {
  const gp_Vec along = iCut.Normalized();
  return std::max({0., Side(iModel, iWedge, false).way * along, -(Side(iModel, iWedge, true).way * along)});
}

// Whether a face would have to reach there beyond one of its sides and bends on the way. It goes on straight instead.
bool BendsBeyond(const Model& iModel, const Wedge& iWedge, const gp_Pnt& iPlace) {
  const Carrier& on = iModel.faces[iWedge.face].on;
  if (on.type == GeomAbs_Plane) return false;
  const gp_Pnt2d below = on.Locate(iPlace);
  const gp_Pnt foot = on.surface->Value(below.X(), below.Y());
  return std::ranges::any_of(std::array{true, false}, [&](const bool leaves) {
    const Side side(iModel, iWedge, leaves);
    const gp_Vec normal = on.NormalNear(side.end), way(side.end, foot);
    const gp_Vec inward = normal.Crossed(leaves ? side.way : -side.way);
    return way * inward < -kLoose * iModel.distance && std::abs(way * normal) > kTight * iModel.distance;
  });
}

// The three wedges between which a cap lies, each with the place of the corner from it to the next one.
struct Cut {
  std::array<int, 3> ranks;
  std::array<gp_Pnt, 3> places;
};

// The smallest cap of which all corners are where their faces meet, and whose sides lie on no other edge. The first
// wedge is that without width.
std::optional<Cut> FindCut(const Model& iModel, int iVertex, const std::vector<Wedge>& iRing, int iCap) {
  const int n = int(iRing.size());
  const gp_Vec out = iModel.faces[iCap].on.NormalNear(iModel.vertices[iVertex].from);
  std::optional<Cut> best;
  double least = HUGE_VAL;
  for (int j = 1; j < n; j++)
    for (int k = j + 1; k < n; k++) {
      if (std::set{iRing[0].face, iRing[j].face, iRing[k].face}.size() < 3) continue;
      Cut cut{{0, j, k}, {}};
      bool meets = true;
      for (int i = 0; i < 3 && meets; i++) {
        const int first = cut.ranks[i], last = i < 2 ? cut.ranks[i + 1] : n;
        Corner corner = CornerOf(iModel, iRing, first, last);
        corner.faces.insert(iCap);
        cut.places[i] = iModel.vertices[iVertex].from;
        meets = Meet(iModel, corner, iVertex, cut.places[i]) <= kTight * iModel.distance;
        for (int rank = first; rank <= last && meets; rank++)
          meets = !BendsBeyond(iModel, iRing[rank % n], cut.places[i]);
      }
      if (!meets) continue;
      const gp_Vec sides[] = {
          {cut.places[2], cut.places[0]}, {cut.places[0], cut.places[1]}, {cut.places[1], cut.places[2]}};
      if (std::ranges::any_of(sides, [](const gp_Vec& side) { return side.Magnitude() < QORResolution; })) continue;
      if (sides[1].Crossed(sides[0]) * out <= 0) continue;  // the face begins farther on instead
      if (TurnCost(iModel, iRing[j], sides[1]) > 1 || TurnCost(iModel, iRing[k], sides[2]) > 1) continue;
      const double length = sides[0].Magnitude() + sides[1].Magnitude() + sides[2].Magnitude();
      const double cost =
          length / iModel.distance + LeadsBack(iModel, iRing[j], sides[1]) + LeadsBack(iModel, iRing[k], sides[2]);
      if (cost < least) least = cost, best = cut;
    }
  return best;
}

// False when nothing has changed.
bool AddCap(Model& ioModel, int iVertex) {
  constexpr size_t kMostFaces = 8;
  std::vector<Wedge> ring = ioModel.WedgesAt(iVertex);
  if (ring.size() < 3 || ring.size() > kMostFaces) return false;
  std::optional<gp_Vec> along;
  for (size_t k = 0; k < ring.size() && !along; k++)
    if ((along = BeginningAt(ioModel, ring[k]))) std::swap(ring[0], ring[k]);
  if (!along) return false;
  if (!SortRound(ioModel, iVertex, ring)) return true;
  if (ring.back().face < 0) return false;
  const TopoDS_Shape origin = ioModel.vertices[iVertex].old;  // a copy: more vertices come below
  const int cap = int(ioModel.faces.size());
  Face face(Carrier(new Geom_Plane(ioModel.vertices[iVertex].from, *along), 1));
  if (face.on.Normal({0, 0}) * *along * ioModel.faces[ring[0].face].on.distance > 0) face.on.side = -1;
  face.bevel = true;
  face.border = origin;
  ioModel.faces.push_back(face);
  const std::optional<Cut> cut = FindCut(ioModel, iVertex, ring, cap);
  if (!cut) {
    ioModel.faces.pop_back();
    return false;
  }
  const auto& [ranks, places] = *cut;
  const int n = int(ring.size());
  const std::array<int, 3> corners{iVertex, DetachEdges(ioModel, iVertex, ring, ranks[1], ranks[2]),
                                   DetachEdges(ioModel, iVertex, ring, ranks[2], n)};
  Loop border;
  for (const int i : {0, 2, 1}) {
    const int from = (i + 2) % 3;
    Edge edge;
    edge.vertices = {corners[from], corners[i]};
    edge.faces = {ring[ranks[i]].face, cap};
    edge.origins = {origin};
    edge.guide = new Geom_Line(places[from], gp_Dir(gp_Vec(places[from], places[i])));
    edge.last = places[from].Distance(places[i]);
    border.push_back({int(ioModel.edges.size()), false});
    InsertUse(ioModel, ring[ranks[i]], {int(ioModel.edges.size()), true});
    ioModel.edges.push_back(edge);
  }
  ioModel.faces[cap].loops = {border};
  return true;
}

}  // namespace

void AddCaps(Model& ioModel) {
  if (!ioModel.steps.empty()) return;
  bool any = false;
  for (const int vertex : GetMissing(ioModel)) any |= AddCap(ioModel, vertex);
  if (any) PlaceVertices(ioModel);
}

}  // namespace offsets
