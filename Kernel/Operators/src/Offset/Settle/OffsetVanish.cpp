#include "Offset/Settle/OffsetVanish.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "Base/AtEnd.h"
#include "Offset/Model/OffsetBefore.h"
#include "Offset/Model/OffsetMeeting.h"
#include "Offset/Model/OffsetTopology.h"
#include "Offset/Settle/OffsetCorners.h"

namespace offsets {

namespace {

// Faces that an offset may lose at vertices that miss them, the smallest first.
std::vector<int> FindSmallAt(const Model& iModel, const std::vector<int>& iVertices) {
  constexpr size_t kMostEdges = 5;
  const std::set<int> ends(iVertices.begin(), iVertices.end());
  std::vector<std::pair<double, int>> small;
  for (size_t i = 0; i < iModel.faces.size(); i++) {
    const Face& face = iModel.faces[i];
    if (!face.alive || face.loops.size() != 1 || face.loops[0].size() > kMostEdges) continue;
    if (std::ranges::none_of(face.loops[0], [&](const Use& use) { return ends.contains(iModel.Start(use)); })) continue;
    double length = 0;
    const bool isSmall = std::ranges::all_of(face.loops[0], [&](const Use& use) {
      const Edge& edge = iModel.edges[use.edge];
      if (edge.pole || edge.opens || edge.faces[1] < 0) return false;
      const double way = edge.guide->Value(edge.first).Distance(edge.guide->Value(edge.last));
      length += way;
      return way <= 10 * iModel.distance;
    });
    if (isSmall) small.push_back({length, i});
  }
  std::ranges::sort(small);
  std::vector<int> ranks;
  for (const auto& [length, face] : small) ranks.push_back(face);
  return ranks;
}

// Beyond the smallest of the rounds in a corner the other two meet without the patch between them: its side at the wall
// goes, too. Where that round is just used up the patch ends in a point.
void DropUsedCorners(Model& ioModel) {
  for (size_t i = 0; i < ioModel.faces.size(); i++) {
    if (!ioModel.faces[i].alive || !ioModel.faces[i].on.GoesAsWhole() || ioModel.faces[i].loops[0].size() != 4)
      continue;
    const Loop border = ioModel.faces[i].loops[0];
    const auto isAtWall = [&](const Use& use) {
      return ioModel.faces[ioModel.Across(use.edge, int(i))].on.type == GeomAbs_Plane;
    };
    const auto isUsed = [&](const Use& use) {
      return IsTurnedOn(ioModel, use.edge, 0, -kTurned) || IsTurnedOn(ioModel, use.edge, 1, -kTurned);
    };
    for (size_t k = 0; k < 4; k++) {
      const Use &used = border[k], &next = border[(k + 1) % 4], &before = border[(k + 3) % 4];
      if (!isUsed(used) || isUsed(border[(k + 2) % 4])) continue;
      if (isAtWall(next) == isAtWall(before)) continue;
      Contract(ioModel, used.edge);
      Contract(ioModel, (isAtWall(next) ? next : before).edge);
      break;
    }
  }
}

// Whether the two borders of a ring pass each other all along.
bool IsTurnedRing(const Model& iModel, int iFace) {
  const Face& face = iModel.faces[iFace];
  if (!face.alive || face.loops.size() != 2) return false;
  for (const int side : {0, 1})
    for (const Use& use : face.loops[side]) {
      const Edge& edge = iModel.edges[use.edge];
      if (edge.pole || edge.opens || edge.faces[1] < 0 || edge.faces[0] == edge.faces[1]) return false;
    }
  for (const int side : {0, 1})
    for (const Use& use : face.loops[side]) {
      const Edge& edge = iModel.edges[use.edge];
      for (const double share : {0., 0.5}) {
        gp_Pnt place = edge.guide->Value(std::lerp(edge.first, edge.last, share));
        const auto [opposite, parameter] = NearestOn(iModel, face.loops[!side], place);
        gp_Pnt other = iModel.edges[opposite].guide->Value(parameter);
        const gp_Vec old(place, other);
        MovePlace(iModel, use.edge, place), MovePlace(iModel, opposite, other);
        if (gp_Vec(place, other) * old > 0.01 * (old * old)) return false;
      }
    }
  return true;
}

// Gives each vertex of one border a partner on the other one.
bool CutOpposite(Model& ioModel, int iFace, int iLoop, std::map<int, int>& ioPairs) {
  const Loop border = ioModel.faces[iFace].loops[iLoop];
  for (const Use& use : border) {
    const int vertex = ioModel.Start(use);
    if (ioPairs.count(vertex)) continue;
    const auto [edge, place] = NearestOn(ioModel, ioModel.faces[iFace].loops[!iLoop], ioModel.vertices[vertex].from);
    const double length = ioModel.edges[edge].last - ioModel.edges[edge].first;
    int partner;
    if (place - ioModel.edges[edge].first < 1e-3 * length)
      partner = ioModel.End(edge, false);
    else if (ioModel.edges[edge].last - place < 1e-3 * length)
      partner = ioModel.End(edge, true);
    else
      CutEdge(ioModel, edge, place), partner = int(ioModel.vertices.size()) - 1;
    if (!ioPairs.insert({vertex, partner}).second || !ioPairs.insert({partner, vertex}).second) return false;
  }
  return true;
}

// The borders become one, between the faces on both sides.
bool ZipRing(Model& ioModel, int iFace) {
  std::map<int, int> pairs;
  if (!CutOpposite(ioModel, iFace, 0, pairs) || !CutOpposite(ioModel, iFace, 1, pairs)) return false;
  const Loop kept = ioModel.faces[iFace].loops[0];
  Loop gone = ioModel.faces[iFace].loops[1];
  if (kept.size() != gone.size()) return false;
  std::reverse(gone.begin(), gone.end());
  const auto end = [&](const Use& use) { return ioModel.End(use.edge, use.forward); };
  const auto first =
      std::ranges::find_if(gone, [&](const Use& use) { return end(use) == pairs[ioModel.Start(kept[0])]; });
  if (first == gone.end()) return false;
  std::rotate(gone.begin(), first, gone.end());
  for (size_t k = 0; k < kept.size(); k++)
    if (end(gone[k]) != pairs[ioModel.Start(kept[k])] || ioModel.Start(gone[k]) != pairs[end(kept[k])]) return false;

  for (const Use& use : kept) {
    const int vertex = ioModel.Start(use), partner = pairs[vertex];
    ioModel.vertices[partner].same = vertex;
    ioModel.vertices[vertex].from =
        gp_Pnt(0.5 * (ioModel.vertices[vertex].from.XYZ() + ioModel.vertices[partner].from.XYZ()));
  }
  for (size_t k = 0; k < kept.size(); k++) Zip(ioModel, iFace, kept[k], gone[k]);
  // The walls of a groove pass each other with its bottom and meet nowhere.
  return std::ranges::all_of(kept, [&](const Use& use) {
    const Edge& edge = ioModel.edges[use.edge];
    gp_Pnt place = edge.guide->Value(0.5 * (edge.first + edge.last));
    return MovePlace(ioModel, use.edge, place) < kTight * ioModel.distance;
  });
}

// Of each vertex the faces that come to it, those that come twice too.
std::vector<std::vector<int>> FacesAtVertices(const Model& iModel) {
  std::vector<std::vector<int>> at(iModel.vertices.size());
  for (size_t i = 0; i < iModel.faces.size(); i++)
    if (iModel.faces[i].alive)
      for (const Loop& loop : iModel.faces[i].loops)
        for (const Use& use : loop) at[iModel.Start(use)].push_back(i);
  return at;
}

// The other face of a smooth edge that leads from one of these faces to a vertex, or -1.
int GoesOnIn(const Model& iModel, int iVertex, const std::array<int, 2>& iFaces) {
  for (size_t i = 0; i < iModel.edges.size(); i++) {
    const Edge& edge = iModel.edges[i];
    if (!edge.alive || !edge.smooth || edge.faces[1] < 0) continue;
    if (iModel.End(i, false) != iVertex && iModel.End(i, true) != iVertex) continue;
    for (const int face : iFaces)
      if (std::ranges::count(edge.faces, face)) return iModel.Across(i, face);
  }
  return -1;
}

// Whether two faces that move together meet farther out than a third one moves.
bool MeetsBeyond(const Model& iModel, int iEdge, int iFace) {
  const Edge& edge = iModel.edges[iEdge];
  const double distance = iModel.faces[iFace].on.distance, tight = kTight * iModel.distance;
  gp_Pnt place = edge.guide->Value(0.5 * (edge.first + edge.last));
  return distance != 0 && MovePlace(iModel, iEdge, place) < tight &&
         (HeightOver(iModel, iFace, place) - distance) * (distance > 0 ? 1 : -1) > tight;
}

// The face that lies beyond both ends of an edge, or -1. The flank of a slot may go on there in its rounds.
int FaceAround(const Model& iModel, int iEdge, const std::vector<std::vector<int>>& iAtVertices) {
  std::set<int> around;
  bool goesOn = false;
  for (bool last : {false, true}) {
    const int vertex = iModel.End(iEdge, last);
    std::vector<int> beside = iAtVertices[vertex];
    if (beside.size() == 4) goesOn |= std::erase(beside, GoesOnIn(iModel, vertex, iModel.edges[iEdge].faces)) > 0;
    if (beside.size() != 3) return -1;
    around.insert(beside.begin(), beside.end());
  }
  for (int side : iModel.edges[iEdge].faces) around.erase(side);
  if (around.size() != 1 || (goesOn && !MeetsBeyond(iModel, iEdge, *around.begin()))) return -1;
  return *around.begin();
}

// Whether an edge misses a third face at its ends, or at one of them, while its own faces still cross between: a bore
// that cuts off an edge of its block may become narrower than that edge moves away from it.
bool LosesOnlyEnds(const Model& iModel, int iEdge, const std::vector<std::vector<int>>& iAtVertices) {
  const double tight = kTight * iModel.distance;
  const Edge& edge = iModel.edges[iEdge];
  if (edge.smooth || edge.pole || edge.opens || edge.faces[1] < 0) return false;
  constexpr double kTouching = 0.1;  // sine between two faces: those lie on one side of each other before and after
  std::set<int> around;
  for (const bool last : {false, true}) {
    const int end = iModel.End(iEdge, last);
    if (iModel.vertices[end].gap <= tight) continue;
    if (iAtVertices[end].size() != 3) return false;
    for (const int face : iAtVertices[end]) {
      if (face == edge.faces[0] || face == edge.faces[1]) continue;
      around.insert(face);
      const gp_Vec normal = iModel.faces[face].on.NormalNear(iModel.vertices[end].from);
      for (const int side : edge.faces)
        if (normal.Crossed(iModel.faces[side].on.NormalNear(iModel.vertices[end].from)).Magnitude() < kTouching)
          return false;
    }
  }
  const gp_Pnt middle = edge.guide->Value(0.5 * (edge.first + edge.last));
  gp_Pnt place = middle;
  if (around.empty() || MovePlace(iModel, iEdge, place) > tight) return false;
  return std::ranges::all_of(around, [&](const int face) {
    return HeightOver(iModel, face, place) * (HeightOver(iModel, face, middle) + iModel.faces[face].on.distance) > 0;
  });
}

// Whether a face still crosses all those that it does not go over into.
bool LosesOnlyCorners(const Model& iModel, const Loop& iBorder, const std::vector<std::vector<int>>& iAtVertices) {
  const auto isSmooth = [&](const Use& use) { return iModel.edges[use.edge].smooth; };
  return !std::ranges::all_of(iBorder, isSmooth) && std::ranges::all_of(iBorder, [&](const Use& use) {
    return isSmooth(use) || LosesOnlyEnds(iModel, use.edge, iAtVertices);
  });
}

// Two faces that met between two places of a third one leave each other: the ends of their edge come together and are
// no more. So this edge never turns round; its ends miss their faces then.
int FindPartingEdge(const Model& iModel) {
  const std::vector<std::vector<int>> atVertices = FacesAtVertices(iModel);
  for (size_t i = 0; i < iModel.edges.size(); i++) {
    if (!iModel.edges[i].alive || iModel.edges[i].faces[1] < 0 || iModel.End(i, false) == iModel.End(i, true) ||
        iModel.AreGuides(iModel.edges[i].faces))
      continue;
    const double gap = std::max(iModel.vertices[iModel.End(i, false)].gap, iModel.vertices[iModel.End(i, true)].gap);
    if ((gap > kTight * iModel.distance || ShareLeft(iModel, i) < 0.05) && FaceAround(iModel, i, atVertices) >= 0 &&
        !LosesOnlyEnds(iModel, i, atVertices))
      return i;
  }
  return -1;
}

// The same of two edges, where a round wall is cut along a seam that ends between the two places: the third face lies
// beyond the far ends of both. Where all three are cut so, the wall leaves that with which it had less in common.
struct PartingSeam {
  std::array<int, 2> edges;
  int around;
};
std::optional<PartingSeam> FindPartingSeam(const Model& iModel, bool iLeavesPlanes) {
  const std::vector<std::vector<int>> atVertices = FacesAtVertices(iModel);
  std::map<int, std::vector<int>> missing;  // edges with one end that misses its faces, by the other end
  for (int i = 0; i < int(iModel.edges.size()); i++) {
    const Edge& edge = iModel.edges[i];
    if (!edge.alive || edge.smooth || edge.faces[1] < 0 || iModel.AreGuides(edge.faces)) continue;
    for (const bool last : {false, true})
      if (iModel.vertices[iModel.End(i, last)].gap > kTight * iModel.distance)
        missing[iModel.End(i, !last)].push_back(i);
  }
  std::optional<PartingSeam> parting;
  double least = HUGE_VAL;
  for (const auto& [vertex, edges] : missing) {
    if (edges.size() != 2 || atVertices[vertex].size() != 3) continue;
    std::set<int> sides(atVertices[vertex].begin(), atVertices[vertex].end()), around;
    bool isCorner = sides.size() == 3;
    for (const int i : edges) {
      const int end = iModel.End(i, iModel.End(i, false) == vertex);
      isCorner &= atVertices[end].size() == 3;
      around.insert(atVertices[end].begin(), atVertices[end].end());
    }
    for (const int side : sides) around.erase(side);
    const auto isSeam = [&](const Edge& edge) {
      return edge.alive && edge.smooth && sides.contains(edge.faces[0]) && sides.contains(edge.faces[1]) &&
             (iModel.Root(edge.vertices[0]) == vertex || iModel.Root(edge.vertices[1]) == vertex);
    };
    // A wall leaves a round that goes over into the third face. A plane it mostly meets again beyond the corner.
    const auto isRound = [&](const int i) {
      const std::array<int, 2>& faces = iModel.edges[i].faces;
      return iModel.faces[faces[0]].on.type != GeomAbs_Plane && iModel.faces[faces[1]].on.type != GeomAbs_Plane;
    };
    isCorner &= iLeavesPlanes || std::ranges::all_of(edges, isRound);
    isCorner &= std::ranges::none_of(edges, [&](const int i) { return LosesOnlyEnds(iModel, i, atVertices); });
    double length = 0;
    for (const int i : edges)
      length += iModel.vertices[iModel.End(i, false)].from.Distance(iModel.vertices[iModel.End(i, true)].from);
    if (isCorner && around.size() == 1 && length < least && std::ranges::any_of(iModel.edges, isSeam))
      least = length, parting = {{edges[0], edges[1]}, *around.begin()};
  }
  return parting;
}

// The normals of a cone tell less than is left of the border of its floor: that moves to where the cone is wider.
bool IsLeftOfFloor(const Model& iModel, int iEdge) {
  const Edge& edge = iModel.edges[iEdge];
  const auto isOn = [&](GeomAbs_SurfaceType type) {
    return std::ranges::any_of(edge.faces,
                               [&](const int face) { return face >= 0 && iModel.faces[face].on.type == type; });
  };
  if (edge.smooth || !isOn(GeomAbs_Cone) || !isOn(GeomAbs_Plane)) return false;
  const double middle = 0.5 * (edge.first + edge.last), step = 1e-3 * (edge.last - edge.first);
  gp_Pnt from = edge.guide->Value(middle - step), to = edge.guide->Value(middle + step);
  const gp_Vec old(from, to);
  const double gap = std::max(MovePlace(iModel, iEdge, from), MovePlace(iModel, iEdge, to));
  return gap < kTight * iModel.distance && gp_Vec(from, to) * old > kTurned * (old * old);
}

}  // namespace

std::set<int> FindLostEnds(const Model& iModel) {
  const std::vector<std::vector<int>> atVertices = FacesAtVertices(iModel);
  std::set<int> lost;
  for (int i = 0; i < int(iModel.edges.size()); i++)
    if (iModel.edges[i].alive && LosesOnlyEnds(iModel, i, atVertices))
      for (const bool last : {false, true})
        if (const int end = iModel.End(i, last); iModel.vertices[end].gap > kTight * iModel.distance) lost.insert(end);
  return lost;
}

void DropTurnedEdges(Model& ioModel) {
  DropUsedCorners(ioModel);
  for (size_t i = 0; i < ioModel.edges.size(); i++)
    for (int side : {0, 1})
      if (IsTurnedOn(ioModel, i, side) && !IsLeftOfFloor(ioModel, i)) Contract(ioModel, i);
}

// Between a post and the fillet round it, say, when the post grows beyond the fillet.
void DropTurnedRings(Model& ioModel) {
  bool dropped = false;
  for (size_t i = 0; i < ioModel.faces.size() && ioModel.steps.empty(); i++) {
    if (!IsTurnedRing(ioModel, i)) continue;
    Model zipped = ioModel;
    if (!ZipRing(zipped, i)) continue;
    ioModel = std::move(zipped);
    dropped = true;
  }
  if (dropped) CloseGaps(ioModel);
}

double ShareLeft(const Model& iModel, int iEdge) {
  const Edge& edge = iModel.edges[iEdge];
  const gp_Vec old(edge.guide->Value(edge.first), edge.guide->Value(edge.last));
  const gp_Vec now(iModel.vertices[iModel.End(iEdge, false)].to, iModel.vertices[iModel.End(iEdge, true)].to);
  return old * now / std::max(1e-30, old * old);
}

int FindReversedEdge(const Model& iModel) {
  int worst = -1;
  double least = 0.01;
  std::vector<std::vector<int>> atVertices;  // once an edge asks for them
  for (size_t i = 0; i < iModel.edges.size(); i++) {
    if (!iModel.edges[i].alive || iModel.edges[i].pole || iModel.edges[i].opens ||
        iModel.End(i, false) == iModel.End(i, true))
      continue;
    if (iModel.AreGuides(iModel.edges[i].faces)) continue;  // they reach as far as they are needed
    const double share = ShareLeft(iModel, i);
    if (share >= least) continue;
    if (atVertices.empty()) atVertices = FacesAtVertices(iModel);
    if (!LosesOnlyEnds(iModel, i, atVertices)) least = share, worst = i;
  }
  return worst;
}

bool DropReversedEdge(Model& ioModel) {
  const int worst = FindReversedEdge(ioModel);
  if (worst >= 0) Contract(ioModel, worst);
  return worst >= 0;
}

bool MayLeavePlane(const Model& iModel) { return FindPartingSeam(iModel, true) && !FindPartingSeam(iModel, false); }

bool DropPartingEdge(Model& ioModel, bool iLeavesPlanes) {
  const int parting = FindPartingEdge(ioModel);
  if (parting >= 0) {
    const int around = FaceAround(ioModel, parting, FacesAtVertices(ioModel)), vertex = ioModel.End(parting, false);
    Contract(ioModel, parting);
    PartFace(ioModel, around, vertex);
    return true;
  }
  const std::optional<PartingSeam> seam = FindPartingSeam(ioModel, iLeavesPlanes);
  if (!seam) return false;
  for (const int edge : seam->edges) Contract(ioModel, edge);
  PartFace(ioModel, seam->around, ioModel.End(seam->edges[0], false));
  return true;
}

// A small face may lose its neighbours without turning round, as where a fillet ends at a step that sinks in. Its
// corners meet nowhere then, and those of the others do when it goes. They may also do when a larger one beside it
// goes, which is missing afterwards.
void DropMissedFaces(Model& ioModel) {
  constexpr size_t kMany = 20;
  std::vector<int> missing = GetMissing(ioModel), small = FindSmallAt(ioModel, missing);
  std::vector<std::vector<int>> atVertices = FacesAtVertices(ioModel);
  ioModel.meetings = std::make_shared<Meetings>();
  const QORAtEnd forget([&] { ioModel.meetings.reset(); });
  for (size_t k = 0; k < small.size() && ioModel.steps.empty(); k++) {
    const Loop border = ioModel.faces[small[k]].loops[0];
    if (LosesOnlyCorners(ioModel, border, atVertices)) continue;
    Model without = ioModel;
    for (const Use& use : border)
      if (without.edges[use.edge].alive) Contract(without, use.edge);
    if (without.faces[small[k]].alive) continue;
    PlaceVertices(without);
    std::set<int> around;  // where many miss, trying all of them again for each face takes the square of them
    if (missing.size() > kMany)
      for (const Use& use : border) around.insert({without.End(use.edge, false), without.End(use.edge, true)});
    SplitVertices(without, false, around);
    std::vector<int> left = GetMissing(without);
    const bool meets = std::ranges::none_of(border, [&](const Use& use) {
      return std::ranges::count(left, without.End(use.edge, false)) ||
             std::ranges::count(left, without.End(use.edge, true));
    });
    if (!meets || left.size() >= missing.size()) continue;
    ioModel = std::move(without);
    missing = std::move(left);
    small = FindSmallAt(ioModel, missing);
    atVertices = FacesAtVertices(ioModel);
    k = -1;
  }
}

}  // namespace offsets
