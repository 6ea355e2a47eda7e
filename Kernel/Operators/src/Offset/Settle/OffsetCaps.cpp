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
#include "Offset/Surface/OffsetLeastSquares.h"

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

constexpr double kTouch = 1e-3;  // angle between two ways that are one

// The way along which a face begins without width at a vertex.
std::optional<gp_Vec> BeginningAt(const Model& iModel, const Wedge& iWedge) {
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

// The same where all faces do so: beside a slot whose flank lies in an edge of the block, that edge runs out to a
// point.
std::optional<gp_Vec> RunsOutAt(const Model& iModel, const std::vector<Wedge>& iRing) {
  std::optional<gp_Vec> along;
  for (const Wedge& wedge : iRing)
    if (!(along = BeginningAt(iModel, wedge))) return {};
  return along;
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

// The wedges between which a cap lies, each with the place of the corner from it to the next one.
struct Cut {
  std::vector<int> ranks;
  std::vector<gp_Pnt> places;
};

// The new face has a side on each of these wedges, and their edges end there.
void InsertCap(Model& ioModel, int iVertex, const std::vector<Wedge>& iRing, int iCap, const Cut& iCut) {
  const TopoDS_Shape origin = ioModel.vertices[iVertex].old;  // a copy: more vertices come below
  const auto& [ranks, places] = iCut;
  const size_t n = ranks.size();
  std::vector<int> corners{iVertex};
  for (size_t i = 1; i < n; i++)
    corners.push_back(
        DetachEdges(ioModel, iVertex, iRing, ranks[i], i + 1 < n ? ranks[i + 1] : int(iRing.size()) + ranks[0]));
  Loop border;
  for (size_t i = n; i > 0; i--) {
    const size_t to = i % n, from = i - 1;
    Edge edge;
    edge.vertices = {corners[from], corners[to]};
    edge.faces = {iRing[ranks[to]].face, iCap};
    edge.origins = {origin};
    edge.guide = new Geom_Line(places[from], gp_Dir(gp_Vec(places[from], places[to])));
    edge.last = places[from].Distance(places[to]);
    border.push_back({int(ioModel.edges.size()), false});
    InsertUse(ioModel, iRing[ranks[to]], {int(ioModel.edges.size()), true});
    ioModel.edges.push_back(edge);
  }
  ioModel.faces[iCap].loops = {border};
}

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
      Cut cut{{0, j, k}, std::vector<gp_Pnt>(3)};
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
  if (ring.size() < 3 || ring.size() > kMostFaces || RunsOutAt(ioModel, ring)) return false;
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
  InsertCap(ioModel, iVertex, ring, cap, *cut);
  return true;
}

// The corners of a plane that cuts all edges at a vertex, if it meets them in the order in which they come.
std::optional<Cut> FindCutOfAll(const Model& iModel, int iVertex, const std::vector<Wedge>& iRing, int iCap) {
  const gp_Pnt& from = iModel.vertices[iVertex].from;
  const gp_Vec out = iModel.faces[iCap].on.NormalNear(from);
  const int n = int(iRing.size());
  Cut cut;
  for (int k = 0; k < n; k++) {
    Corner corner = CornerOf(iModel, iRing, k, k + 1);
    corner.faces.insert(iCap);
    cut.ranks.push_back(k), cut.places.push_back(from);
    if (Meet(iModel, corner, iVertex, cut.places.back()) > kTight * iModel.distance) return {};
  }
  for (int k = 0; k < n; k++) {
    const gp_Pnt &place = cut.places[k], &next = cut.places[(k + 1) % n];
    const gp_Vec side(place, next);
    if (side.Magnitude() < QORResolution || side.Crossed(gp_Vec(next, cut.places[(k + 2) % n])) * out >= 0) return {};
  }
  return cut;
}

// Ends all edges at a vertex at a plane that lies at the distance from its old place, on that side. False where they do
// not meet it in their order.
bool EndAtPlane(Model& ioModel, int iVertex, const std::vector<Wedge>& iRing, const gp_Vec& iOut, double iDistance) {
  const gp_Pnt from = ioModel.vertices[iVertex].from;
  Face face(Carrier(new Geom_Plane(from.Translated(iOut * iDistance), iOut), 1));
  face.bevel = true;
  face.border = ioModel.vertices[iVertex].old;
  const int cap = int(ioModel.faces.size());
  ioModel.faces.push_back(face);
  const auto cut = FindCutOfAll(ioModel, iVertex, iRing, cap);
  if (cut)
    InsertCap(ioModel, iVertex, iRing, cap, *cut);
  else
    ioModel.faces.pop_back();
  return cut.has_value();
}

// Lets a round go on straight beyond a line of it, as a plane between the other two faces at the vertex. The round is
// the first in the ring.
bool GoOnStraight(Model& ioModel, int iVertex, const std::vector<Wedge>& iRing, const gp_Vec& iLine,
                  const gp_Vec& iOut) {
  const gp_Pnt from = ioModel.vertices[iVertex].from;
  const Carrier on = ioModel.faces[iRing[0].face].on;
  const gp_Vec up = on.NormalNear(from) * on.distance;
  Cut cut{{0, 1, 2}, {from.Translated(up), from.Translated(up + iOut), from.Translated(up)}};
  for (const int k : {0, 2}) {  // the line ends at these faces
    const Carrier& side = ioModel.faces[iRing[k ? 2 : 1].face].on;
    gp_Pnt2d foot = side.Locate(cut.places[k]);
    gp_Vec normal;
    const double lack = side.Lack(cut.places[k], foot, normal), slope = normal * iLine;
    if (std::abs(slope) < QORNoDirection) return false;
    cut.places[k].Translate(iLine * (lack / slope));
  }
  const int flank = int(ioModel.faces.size());
  Face face(Carrier(new Geom_Plane(from, on.NormalNear(from)), 1));
  face.on.distance = on.distance;
  face.bevel = true;
  face.border = ioModel.vertices[iVertex].old;
  ioModel.faces.push_back(face);
  InsertCap(ioModel, iVertex, iRing, flank, cut);
  for (const Use& use : ioModel.faces[flank].loops[0])
    if (Edge& edge = ioModel.edges[use.edge]; ioModel.Across(use.edge, flank) == iRing[0].face) {
      edge.guide = new Geom_Line(edge.guide->Value(0).Translated(-up), edge.guide->DN(0, 1));
      edge.smooth = true;
    }
  return true;
}

// Beside a slot whose flank lies in an edge of the block, that edge runs out between the round of the slot and both of
// its faces. It ends at a plane along the slot. Before that the round would turn back: it goes on straight, as the
// flank that was no face.
bool EndBesideFlank(Model& ioModel, int iVertex, std::vector<Wedge> iRing, const gp_Vec& iAlong) {
  const gp_Pnt from = ioModel.vertices[iVertex].from;
  const auto bends = [&](const Wedge& wedge) {
    const Carrier& on = ioModel.faces[wedge.face].on;
    return (on.type == GeomAbs_Cylinder || on.type == GeomAbs_Cone) && !on.AxisNear(from).IsParallel(iAlong, kTouch);
  };
  if (iRing.size() != 3 || std::ranges::count_if(iRing, bends) != 1) return false;
  std::ranges::rotate(iRing, std::ranges::find_if(iRing, bends));
  const Carrier& round = ioModel.faces[iRing[0].face].on;
  const double distance = std::abs(round.distance);
  const gp_Vec line = round.AxisNear(from).Normalized(), out = (line * (iAlong * line) - iAlong).Normalized();
  const Use edge = LeavesBy(ioModel, iRing, 1);
  if (!GoOnStraight(ioModel, iVertex, iRing, line, out * distance)) return false;
  const int end = ioModel.Start(edge);
  std::vector<Wedge> corner = ioModel.WedgesAt(end);
  return SortRound(ioModel, end, corner) && EndAtPlane(ioModel, end, corner, out, distance);
}

// Where the edge between two faces has moved past a round that ended there, as that of a block which a narrow bore cuts
// off, nothing meets in one corner. A plane at the distance from the old one cuts all edges that came to it. It leans
// to one of the faces where it would miss another one otherwise.
bool CutCorner(Model& ioModel, int iVertex) {
  constexpr double kLeast = 0.1;  // of each normal, along that of the plane
  constexpr size_t kMostFaces = 6;
  std::vector<Wedge> ring = ioModel.WedgesAt(iVertex);
  if (ring.size() < 3 || ring.size() > kMostFaces || !SortRound(ioModel, iVertex, ring) || ring.back().face < 0)
    return false;
  const gp_Pnt from = ioModel.vertices[iVertex].from;
  const double distance = ioModel.faces[ring[0].face].on.distance;
  std::vector<Equation> sharp;  // the way to the corner of the planes that touch there
  std::set<int> faces;
  for (const Wedge& wedge : ring) {
    const Face& face = ioModel.faces[wedge.face];
    if (face.guide || face.bevel || face.on.distance != distance || ioModel.edges[ioModel.UseAt(wedge, 0).edge].pole)
      return false;
    sharp.push_back({face.on.NormalNear(from), 1});
    faces.insert(wedge.face);
  }
  if (faces.size() < ring.size()) return false;
  if (const auto along = RunsOutAt(ioModel, ring)) return EndBesideFlank(ioModel, iVertex, ring, *along);
  const gp_Vec middle = Solve(sharp);
  if (middle.Magnitude() < QORNoDirection) return false;
  std::vector<gp_Vec> ways{middle.Normalized()};
  for (const Equation& face : sharp) ways.push_back((ways[0] + face.normal).Normalized());
  return std::ranges::any_of(ways, [&](const gp_Vec& out) {
    return std::ranges::all_of(sharp, [&](const Equation& face) { return face.normal * out >= kLeast; }) &&
           EndAtPlane(ioModel, iVertex, ring, out, distance);
  });
}

}  // namespace

bool CutCorners(Model& ioModel, const std::set<int>& iVertices) {
  bool any = false;
  for (const int vertex : iVertices) any |= CutCorner(ioModel, vertex);
  if (any) PlaceVertices(ioModel);
  return any;
}

void AddCaps(Model& ioModel) {
  if (!ioModel.steps.empty()) return;
  bool any = false;
  for (const int vertex : GetMissing(ioModel)) any |= AddCap(ioModel, vertex);
  if (any) PlaceVertices(ioModel);
}

}  // namespace offsets
