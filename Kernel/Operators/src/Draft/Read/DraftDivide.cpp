// Walls whose neutral border lies at several heights: each part of them turns about its own.
#include <GeomAdaptor_Curve.hxx>
#include <Geom_Line.hxx>
#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "Draft/Read/DraftRead.h"
#include "Maths/Tolerance.h"
#include "Offset/Model/OffsetTopology.h"

namespace drafts {

namespace {

constexpr double kLedge = 10 * QORResolution;  // narrower ones are not worth a face

}  // namespace

/// A wall goes on beside a riser that stands on a ledge: there its neutral border jumps from the top of the riser down
/// to the ledge. Seen along the border of the wall, one of both edges comes in at the corner and the other one leaves.
std::optional<Reader::Jump> Reader::FindJump(int iWall, const std::set<int>& iTried) const {
  const gp_Vec up = UpTo(iWall);
  const offsets::Loop& loop = solid.faces[iWall].loops[0];
  for (size_t k = 0; k < loop.size(); k++) {
    const offsets::Use &in = loop[k], &out = loop[(k + 1) % loop.size()];
    const int corner = Start(out);
    if (iTried.count(corner) || in.edge == out.edge) continue;
    for (const bool risesFirst : {true, false}) {
      const offsets::Use &rises = risesFirst ? in : out, &hangs = risesFirst ? out : in;
      const offsets::Edge &rising = solid.edges[rises.edge], &hanging = solid.edges[hangs.edge];
      if (rising.pole || hanging.pole || rising.opens || hanging.opens || rising.smooth) continue;
      if (GeomAdaptor_Curve(rising.guide).GetType() != GeomAbs_Line) continue;
      const int riser = Across(rises.edge, iWall), ledge = Across(hangs.edge, iWall);
      if (riser < 0 || ledge < 0 || riser == iWall || _roles[riser].chain < 0 || _roles[ledge].chain >= 0) continue;
      if (SenseOf(riser) != SenseOf(iWall)) continue;
      const gp_Pnt foot = solid.vertices[corner].from,
                   top = solid.vertices[End(rises.edge, End(rises.edge, true) != corner)].from;
      const gp_Vec rise(foot, top);
      if (rise * up < .99 * rise.Magnitude() || rise * up * _tan < kLedge) continue;
      const double place = (hanging.first + hanging.last) / 2;
      if (Across(hangs.edge, iWall, place) * up > -.05 || !ProtrudesAt(hangs.edge, iWall) ||
          !ProtrudesAt(rises.edge, iWall))
        continue;
      return Jump{iWall, corner, rises.edge, hangs.edge, riser, risesFirst, rise * up};
    }
  }
  return {};
}

/// Where the side of the riser, once it is inclined, leaves the wall below: an edge of its border, and the place there.
std::optional<Reader::Landing> Reader::FindLanding(const Jump& iJump) const {
  constexpr int kPieces = 16, kRounds = 40;
  const gp_Vec up = UpTo(iJump.wall);
  const gp_Pnt foot = solid.vertices[iJump.corner].from;
  const gp_Vec outOfWall = Outward(iJump.wall, foot);
  const gp_Vec out = iJump.riser < 0 ? gp_Vec() : Level(Outward(iJump.riser, foot)).Normalized();
  const gp_Pnt start = foot.Translated(out * (iJump.rise * _tan));
  gp_Vec down = (out * _tan - up).Normalized();
  bool touch = false;  // below a place where one border goes over smoothly into the other
  if (iJump.riser < 0) {
    std::array<gp_Vec, 2> normals;
    for (const int next : {0, 1}) {
      const int edge = next ? iJump.hanging : iJump.rising;
      const bool isStart = End(edge, false) == iJump.corner;
      normals[next] = NormalAlong(edge, isStart ? solid.edges[edge].first : solid.edges[edge].last, iJump.wall);
      if (normals[next].Magnitude() < .5) return {};
    }
    down = normals[0].Crossed(normals[1]);
    touch = down.Magnitude() < 1e-3;
    if (touch) down = normals[0] * _sin - _up;
    if (down * up > 0) down.Reverse();
    down = (down - outOfWall * (down * outOfWall)).Normalized();
  }
  gp_Vec aside = down.Crossed(outOfWall);
  if (aside.Magnitude() < .5) return {};
  aside.Normalize();
  const auto heightAt = [&](const offsets::Edge& edge, double place) {
    return gp_Vec(start, edge.guide->Value(place)) * aside;
  };
  Landing best;
  best.depth = 1e100;
  const std::vector<offsets::Loop>& loops = solid.faces[iJump.wall].loops;
  for (size_t l = 0; l < loops.size(); l++)
    for (const offsets::Use& use : loops[l]) {
      const offsets::Edge& edge = solid.edges[use.edge];
      if (edge.pole || edge.opens) continue;
      for (int i = 0; i < kPieces; i++) {
        double from = std::lerp(edge.first, edge.last, double(i) / kPieces),
               to = std::lerp(edge.first, edge.last, (i + 1.) / kPieces);
        const double side = heightAt(edge, from);
        if ((side < 0) == (heightAt(edge, to) < 0)) continue;
        for (int round = 0; round < kRounds; round++) {
          const double middle = (from + to) / 2;
          ((heightAt(edge, middle) < 0) == (side < 0) ? from : to) = middle;
        }
        const gp_Pnt place = edge.guide->Value(from);
        const double depth = gp_Vec(start, place) * down;
        // On a round wall the line leaves it, and the far side has such places, too.
        if (depth < kLevel || depth >= best.depth || Outward(iJump.wall, place) * outOfWall < .9) continue;
        best = {use.edge, from, depth, l > 0};
      }
    }
  // Where it runs right into a corner no border crosses it.
  for (const offsets::Use& use : iJump.riser < 0 ? loops[0] : offsets::Loop()) {
    const gp_Vec way(start, solid.vertices[Start(use)].from);
    if (std::abs(way * aside) < kLevel && way * down > kLevel && way * down < best.depth)
      best = {use.edge, use.forward ? solid.edges[use.edge].first : solid.edges[use.edge].last, way * down, false};
  }
  if (best.depth > 1e99 || best.isInside) return {};
  const offsets::Edge& edge = solid.edges[best.edge];
  const int beyond = Across(best.edge, iJump.wall);
  if (edge.smooth || beyond < 0 || beyond == iJump.riser || _roles[beyond].chain >= 0) return {};
  const double share = (best.place - edge.first) / (edge.last - edge.first);
  const double length =
      std::min(share, 1 - share) * edge.guide->DN(best.place, 1).Magnitude() * (edge.last - edge.first);
  if (length < (touch ? kLedge : kLevel)) {
    if (iJump.riser >= 0) return {};
    best.vertex = End(best.edge, share > .5);
    if (best.vertex == iJump.corner) return {};
  } else if (iJump.riser >= 0 && (best.edge == iJump.hanging || best.edge == iJump.rising)) {
    return {};
  }
  return best;
}

/// Whether what lies beyond a border goes back from there: below a tab a wall meets its underside, which stands out.
bool Reader::ProtrudesAt(int iEdge, int iWall) const {
  const double middle = (solid.edges[iEdge].first + solid.edges[iEdge].last) / 2;
  return Across(iEdge, Across(iEdge, iWall), middle) * Outward(iWall, MiddleOf(iEdge)) < 0;
}

/// What hangs, of a border of a wall: no other wall goes on above it.
bool Reader::IsHung(int iEdge, int iWall) const {
  const offsets::Edge& edge = solid.edges[iEdge];
  if (!edge.alive || edge.pole || edge.opens || edge.smooth) return false;
  const int beyond = Across(iEdge, iWall);
  if (beyond < 0 || _roles[beyond].chain >= 0 || !ProtrudesAt(iEdge, iWall)) return false;
  if (Across(iEdge, iWall, (edge.first + edge.last) / 2) * UpTo(iWall) < -.05) return HangsAt(iEdge, iWall, .5);
  // One that goes round the end of a lying bar hangs on its upper half, and stands on the lower one.
  return HangsAt(iEdge, iWall, .15) || HangsAt(iEdge, iWall, .85);
}
bool Reader::HangsAt(int iEdge, int iWall, double iShare) const {
  const double place = std::lerp(solid.edges[iEdge].first, solid.edges[iEdge].last, iShare);
  if (Across(iEdge, iWall, place) * UpTo(iWall) > -.05) return false;
  const gp_Vec way = solid.edges[iEdge].guide->DN(place, 1);
  return _sin * std::abs(way * _up) < MostAside(iWall) * Level(way).Magnitude();
}

/// Whether a border lies at one height.
bool Reader::IsLevel(int iEdge) const {
  constexpr int kPlaces = 8;
  const offsets::Edge& edge = solid.edges[iEdge];
  double low = 1e100, high = -1e100;
  for (int i = 0; i <= kPlaces; i++) {
    const double height = HeightOf(edge.guide->Value(std::lerp(edge.first, edge.last, double(i) / kPlaces)));
    low = std::min(low, height), high = std::max(high, height);
  }
  return (high - low) * _tan < kLedge;
}

/// Where the neutral border of a wall bends, or goes over into a curve: both parts hang from their own piece of it.
std::optional<Reader::Jump> Reader::FindBend(int iWall, const std::set<int>& iTried) const {
  const offsets::Loop& loop = solid.faces[iWall].loops[0];
  for (size_t k = 0; k < loop.size(); k++) {
    const offsets::Use &in = loop[k], &out = loop[(k + 1) % loop.size()];
    if (iTried.count(Start(out)) || in.edge == out.edge || !IsHung(in.edge, iWall) || !IsHung(out.edge, iWall))
      continue;
    if (IsLevel(in.edge) && IsLevel(out.edge)) continue;
    if (!HangsAt(in.edge, iWall, in.forward ? 1 : 0) || !HangsAt(out.edge, iWall, out.forward ? 0 : 1)) continue;
    const auto wayOf = [&](const offsets::Use& use, double share) {
      gp_Pnt place;
      gp_Vec way;
      const offsets::Edge& edge = solid.edges[use.edge];
      edge.guide->D1(std::lerp(edge.first, edge.last, use.forward ? share : 1 - share), place, way);
      return (use.forward ? way : -way).Normalized();
    };
    const bool isStraight = std::ranges::all_of(std::array{0., .5, 1.}, [&](double share) {
      return std::max(wayOf(in, share).Crossed(wayOf(in, 1)).Magnitude(),
                      wayOf(out, share).Crossed(wayOf(in, 1)).Magnitude()) < 1e-4;
    });
    if (!isStraight) return Jump{iWall, Start(out), in.edge, out.edge, -1, false, 0};
  }
  return {};
}

/// Of a part of a border: whether walls go on smoothly beside it, which turn about a level line.
bool Reader::IsAlone(int iWall, const offsets::Loop& iLoop) const {
  return std::ranges::none_of(iLoop, [&](const offsets::Use& use) {
    const int beside = solid.edges[use.edge].pole ? -1 : Across(use.edge, iWall);
    if (beside < 0 || beside == iWall || _roles[beside].chain < 0 || _parts.count(use.edge)) return false;
    const gp_Pnt middle = MiddleOf(use.edge);
    return Level(Outward(iWall, middle)).Normalized() * Level(Outward(beside, middle)).Normalized() > .97;
  });
}

bool Reader::DivideAtBend(const Jump& iBend) {
  const std::optional<Landing> landing = FindLanding(iBend);
  if (!landing) return false;
  const gp_Pnt corner = solid.vertices[iBend.corner].from;
  offsets::Loop loop = solid.faces[iBend.wall].loops[0];
  std::ranges::rotate(loop,
                      std::ranges::find_if(loop, [&](const offsets::Use& use) { return Start(use) == iBend.corner; }));
  const auto cutAt = std::ranges::find_if(loop, [&](const offsets::Use& use) {
    return landing->vertex < 0 ? use.edge == landing->edge : Start(use) == landing->vertex;
  });
  if (cutAt == loop.begin() && landing->vertex >= 0) return false;
  // Round the end of a lying bar it may land on the lower end of the very border that it has left.
  const bool isBeside = landing->vertex < 0 && (landing->edge == iBend.rising || landing->edge == iBend.hanging);
  // A wall beside others that turn about a level line has to do the same.
  const auto mayHang = [&](const offsets::Loop& part) {
    return IsAlone(iBend.wall, part) || std::ranges::all_of(part, [&](const offsets::Use& use) {
             return !IsHung(use.edge, iBend.wall) || IsLevel(use.edge);
           });
  };
  if (!mayHang(offsets::Loop(loop.begin(), cutAt + isBeside)) ||
      !mayHang(offsets::Loop(cutAt + (landing->vertex < 0 && !isBeside), loop.end())))
    return false;

  int foot = landing->vertex;
  if (foot < 0) {
    _isCut.insert({landing->edge, offsets::CutEdge(solid, landing->edge, landing->place)});
    foot = int(solid.vertices.size()) - 1;
  }
  const int lower = int(solid.faces.size()), cut = int(solid.edges.size());
  loop = solid.faces[iBend.wall].loops[0];
  std::ranges::rotate(loop,
                      std::ranges::find_if(loop, [&](const offsets::Use& use) { return Start(use) == iBend.corner; }));
  const auto middle = std::ranges::find_if(loop, [&](const offsets::Use& use) { return Start(use) == foot; });
  offsets::Loop first(loop.begin(), middle), second(middle, loop.end());
  const gp_Pnt end = solid.vertices[foot].from;
  offsets::Edge between;
  between.vertices = {iBend.corner, foot}, between.faces = {iBend.wall, lower};
  between.guide = new Geom_Line(corner, gp_Dir(gp_Vec(corner, end))), between.last = corner.Distance(end);
  between.origins = {solid.faces[iBend.wall].old};
  solid.edges.push_back(between);
  first.push_back({cut, false}), second.push_back({cut, true});
  _parts.insert(cut);

  offsets::Face beside = solid.faces[iBend.wall];
  offsets::Face& kept = solid.faces[iBend.wall];
  const gp_Vec aside = solid.edges[cut].guide->DN(0, 1).Crossed(Outward(iBend.wall, corner));
  gp_Pnt inFirst = MiddleOf(first[0].edge);
  const bool isFirstAside = gp_Vec(corner, inFirst) * aside > 0;
  std::vector<offsets::Loop> ofFirst{first}, ofSecond{second};
  for (size_t l = 1; l < kept.loops.size(); l++)
    ((gp_Vec(corner, MiddleOf(kept.loops[l][0].edge)) * aside > 0) == isFirstAside ? ofFirst : ofSecond)
        .push_back(kept.loops[l]);
  kept.loops = ofFirst, beside.loops = ofSecond;
  kept.shrunk = beside.shrunk = true;
  for (const offsets::Loop& border : beside.loops)
    for (const offsets::Use& use : border)
      if (use.edge != cut) std::ranges::replace(solid.edges[use.edge].faces, iBend.wall, lower);
  solid.faces.push_back(beside);
  _old.push_back(_old[iBend.wall]), _roles.push_back(_roles[iBend.wall]);
  FindStars();
  return true;
}

/// The border of a wall by itself, where it is one curve that does not lie level: the wall hangs from that.
void Reader::FindOwnLines() {
  for (size_t wall = 0; wall < solid.faces.size(); wall++) {
    if (_terms.isCut || _roles[wall].chain < 0 || _roles[wall].isFromBelow || ChainAt(int(wall)).walls.size() > 1)
      continue;
    if (KeepingOf(int(wall)) == Keeping::None) continue;
    int line = -1, count = 0;
    for (const offsets::Use& use : solid.faces[wall].loops[0])
      if (IsHung(use.edge, int(wall))) line = use.edge, count++;
    if (count == 1 && !IsLevel(line) && GeomAdaptor_Curve(solid.edges[line].guide).GetType() != GeomAbs_Line)
      _roles[wall].line = line;
  }
}

/// The wall becomes two, with these outer borders.
void Reader::PartWall(const Jump& iJump, const offsets::Loop& iUpper, const offsets::Loop& iLower, int iSide) {
  const int lower = int(solid.faces.size());
  const gp_Pnt corner = solid.vertices[iJump.corner].from;
  offsets::Face below = solid.faces[iJump.wall];
  below.loops = {iLower}, below.shrunk = true;
  for (const offsets::Use& use : iLower)
    if (use.edge != iSide) std::ranges::replace(solid.edges[use.edge].faces, iJump.wall, lower);
  offsets::Face& above = solid.faces[iJump.wall];
  std::vector<offsets::Loop> upperLoops{iUpper};
  const gp_Vec out = Level(Outward(iJump.riser, corner));
  for (size_t l = 1; l < above.loops.size(); l++) {
    const bool isBelow = gp_Vec(corner, MiddleOf(above.loops[l][0].edge)) * out > 0;
    if (isBelow)
      for (const offsets::Use& use : above.loops[l])
        std::ranges::replace(solid.edges[use.edge].faces, iJump.wall, lower);
    (isBelow ? below.loops : upperLoops).push_back(above.loops[l]);
  }
  above.loops = upperLoops, above.shrunk = true;
  solid.faces.push_back(below);
  _old.push_back(_old[iJump.wall]), _roles.push_back(_roles[iJump.wall]);
}

/// A tab that is flush with the wall stands on its riser, which goes on below.
std::optional<Reader::Passage> Reader::FindPassage(const Jump& iJump, int iLanding, const gp_Pnt& iFoot) const {
  for (const bool last : {false, true}) {
    const int foot = End(iLanding, last);
    if (solid.vertices[foot].from.Distance(iFoot) > kLevel || _stars[foot].edges.size() != 3) continue;
    Passage passage{foot, iLanding, -1, -1};
    for (const int edge : _stars[foot].edges) {
      const auto& faces = solid.edges[edge].faces;
      if (edge != iLanding && std::ranges::count(faces, iJump.riser))
        (std::ranges::count(faces, iJump.wall) ? passage.below : passage.rim) = edge;
    }
    const auto isOn = [&](int edge) {
      return std::ranges::any_of(solid.faces[iJump.riser].loops[0],
                                 [&](const offsets::Use& use) { return use.edge == edge; });
    };
    if (passage.below >= 0 && passage.rim >= 0 && isOn(passage.below) && isOn(iJump.rising)) return passage;
  }
  return {};
}

/// The wall becomes two, and the riser one face round the tab: the border between both and the higher wall goes on past
/// it.
bool Reader::DivideBeside(const Jump& iJump, const Passage& iPassage) {
  const int high = iPassage.foot, low = offsets::TwinOf(solid, high), side = int(solid.edges.size());
  const gp_Pnt corner = solid.vertices[iJump.corner].from, foot = solid.vertices[high].from;
  for (const int edge : {iPassage.landing, iPassage.rim}) {
    auto& ends = solid.edges[edge].vertices;
    ends[Root(ends[1]) == high] = low;
  }
  offsets::Loop loop = solid.faces[iJump.wall].loops[0];
  std::ranges::rotate(loop,
                      std::ranges::find_if(loop, [&](const offsets::Use& use) { return Start(use) == iJump.corner; }));
  const auto middle = std::ranges::find_if(loop, [&](const offsets::Use& use) {
    return use.edge == (iJump.risesFirst ? iPassage.below : iPassage.landing);
  });
  const offsets::Loop first(loop.begin(), middle), second(middle, loop.end());
  offsets::Loop lowerLoop = iJump.risesFirst ? first : second;
  lowerLoop.push_back({side, !iJump.risesFirst});

  offsets::Edge cut;
  cut.vertices = {iJump.corner, low}, cut.faces = {iJump.riser, int(solid.faces.size())};
  cut.guide = new Geom_Line(corner, gp_Dir(gp_Vec(corner, foot))), cut.last = corner.Distance(foot);
  cut.origins = {solid.faces[iJump.wall].old};
  solid.edges.push_back(cut);
  Prolong(iJump.rising, iJump.corner, high);

  offsets::Face& riser = solid.faces[iJump.riser];
  offsets::Loop& border = riser.loops[0];
  const auto rising = std::ranges::find_if(border, [&](const offsets::Use& use) { return use.edge == iJump.rising; });
  const bool comesDown = End(rising->edge, rising->forward) == high;
  std::ranges::rotate(border, comesDown ? rising + 1 : rising);  // the rim comes first, or last
  const auto below = std::ranges::find_if(border, [&](const offsets::Use& use) { return use.edge == iPassage.below; });
  offsets::Loop rim = comesDown ? offsets::Loop(border.begin(), below) : offsets::Loop(below + 1, border.end());
  border = comesDown ? offsets::Loop(below, border.end()) : offsets::Loop(border.begin(), below + 1);
  rim.push_back({side, !comesDown});
  riser.loops.push_back(rim);
  riser.shrunk = true;
  PartWall(iJump, iJump.risesFirst ? second : first, lowerLoop, side);
  _divided.push_back({iJump.rising, side, -1, iJump.corner, high, low, foot});
  stacks = true;  // the long border is in two pieces
  FindStars();
  return true;
}

/// The border between a wall and its riser reaches down to another vertex.
void Reader::Prolong(int iRising, int iFrom, int iTo) {
  offsets::Edge& rising = solid.edges[iRising];
  const bool endsThere = End(iRising, true) == iFrom;
  const gp_Pnt& foot = solid.vertices[iTo].from;
  rising.vertices[endsThere] = iTo;
  const gp_Pnt from = endsThere ? rising.guide->Value(rising.first) : foot,
               to = endsThere ? foot : rising.guide->Value(rising.last);
  rising.guide = new Geom_Line(from, gp_Dir(gp_Vec(from, to))), rising.first = 0, rising.last = from.Distance(to);
  _isCut.insert(iRising);
}

/// The wall becomes two, and the riser goes on between them down to their lower border. As the part was that strip has
/// no width: it gets one when the higher wall moves out farther than the lower one.
bool Reader::Divide(const Jump& iJump) {
  const std::optional<Landing> landing = FindLanding(iJump);
  if (!landing) return false;
  const int beyond = Across(landing->edge, iJump.wall), lower = int(solid.faces.size());
  const gp_Pnt corner = solid.vertices[iJump.corner].from;
  const gp_Vec up = UpTo(iJump.wall);
  const gp_Pnt foot = WithHeights({Probe(*_old[iJump.wall]), Probe(*_old[iJump.riser]), Probe(*_old[beyond])}, {},
                                  corner.Translated(up * -landing->depth));
  if (const std::optional<Passage> passage = FindPassage(iJump, landing->edge, foot))
    return DivideBeside(iJump, *passage);
  gp_Vec across = Outward(iJump.riser, foot).Crossed(Outward(beyond, foot));
  if (across.Magnitude() < 1e-3 || corner.Distance(foot) < kLevel) return false;
  if (across * Outward(iJump.wall, foot) > 0) across.Reverse();

  const int rest = offsets::CutEdge(solid, landing->edge, landing->place), high = int(solid.vertices.size()) - 1;
  const int low = offsets::TwinOf(solid, high);
  for (const int end : {high, low}) solid.vertices[end].from = solid.vertices[end].to = foot;
  _isCut.insert({landing->edge, rest});

  // The border of the wall, from the corner round to it.
  offsets::Loop loop = solid.faces[iJump.wall].loops[0];
  std::ranges::rotate(loop,
                      std::ranges::find_if(loop, [&](const offsets::Use& use) { return Start(use) == iJump.corner; }));
  const auto middle = std::ranges::find_if(loop, [&](const offsets::Use& use) { return Start(use) == high; });
  const offsets::Loop first(loop.begin(), middle), second(middle, loop.end());
  const int side = int(solid.edges.size()), step = side + 1;
  offsets::Loop upperLoop = iJump.risesFirst ? second : first, lowerLoop = iJump.risesFirst ? first : second;
  // That of the lower wall ends, or begins, at a place of its own.
  const offsets::Use& ends = iJump.risesFirst ? lowerLoop.back() : lowerLoop.front();
  solid.edges[ends.edge].vertices[ends.forward == iJump.risesFirst] = low;
  lowerLoop.push_back({side, !iJump.risesFirst});

  offsets::Edge cut;
  cut.vertices = {iJump.corner, low}, cut.faces = {iJump.riser, lower};
  cut.guide = new Geom_Line(corner, gp_Dir(gp_Vec(corner, foot))), cut.last = corner.Distance(foot);
  cut.origins = {solid.faces[iJump.wall].old};
  solid.edges.push_back(cut);
  cut.vertices = {high, low}, cut.faces = {iJump.riser, beyond};
  cut.guide = new Geom_Line(foot, gp_Dir(across)), cut.last = iJump.rise* _tan;
  solid.edges.push_back(cut);

  const bool endsThere = End(iJump.rising, true) == iJump.corner;
  Prolong(iJump.rising, iJump.corner, high);

  // Between the places where the riser, and what lies below, had one corner they have two now.
  for (offsets::Loop& border : solid.faces[iJump.riser].loops)
    for (size_t k = 0; k < border.size(); k++) {
      if (border[k].edge != iJump.rising) continue;
      if (border[k].forward == endsThere)
        border.insert(border.begin() + std::ptrdiff_t(k) + 1, {{step, true}, {side, false}});
      else
        border.insert(border.begin() + std::ptrdiff_t(k), {{side, true}, {step, false}});
      break;
    }
  for (offsets::Loop& border : solid.faces[beyond].loops)
    for (size_t k = 0; k < border.size(); k++) {
      const offsets::Use &one = border[k], &next = border[(k + 1) % border.size()];
      const int end = End(one.edge, one.forward), begin = Start(next);
      if (!((end == high && begin == low) || (end == low && begin == high))) continue;
      border.insert(border.begin() + std::ptrdiff_t(k) + 1, {step, end == high});
      break;
    }

  PartWall(iJump, upperLoop, lowerLoop, side);
  _divided.push_back(
      {iJump.rising, side, step, iJump.corner, high, low, solid.edges[rest].guide->Value(solid.edges[rest].first)});
  FindStars();
  return true;
}

/// Whether the walls on both sides of an edge lie in one plane.
bool Reader::IsWithinPlane(int iEdge) const {
  constexpr double kSame = 1e-6;  // a length, and the sine of an angle
  const offsets::Edge& edge = solid.edges[iEdge];
  const auto [one, other] = edge.faces;
  if (!edge.alive || edge.pole || other < 0 || one == other || _roles[one].chain < 0 || _roles[other].chain < 0)
    return false;
  if (SenseOf(one) != SenseOf(other) || _old[one]->type != GeomAbs_Plane || _old[other]->type != GeomAbs_Plane)
    return false;
  const gp_Pnt middle = MiddleOf(iEdge);
  gp_Vec normal;
  return Outward(one, middle) * Outward(other, middle) > 0 &&
         Outward(one, middle).Crossed(Outward(other, middle)).Magnitude() < kSame &&
         std::abs(Probe(*_old[one])(MiddleOf(solid.faces[other].old), normal)) < kSame;
}

/// Whether a wall goes on in another one below, in the same plane, and a ledge ends beside it where they meet.
bool Reader::GoesOnBesideLedge(int iEdge) const {
  return IsWithinPlane(iEdge) && std::ranges::any_of(std::array{false, true}, [&](bool last) {
           const std::vector<int>& around = _stars[End(iEdge, last)].faces;
           return around.size() > 3 && std::ranges::any_of(around, [&](int face) { return _roles[face].chain < 0; });
         });
}

/// Whether two faces of one plane meet at an edge from the end of which curves lead down on both sides, as at the end
/// of a lying bar that came in two halves: each hangs from its own curve.
bool Reader::PartsBelowArcs(int iEdge) const {
  if (!IsWithinPlane(iEdge)) return false;
  const auto hangsFromArc = [&](int wall, int corner) {
    return std::ranges::any_of(solid.faces[wall].loops[0], [&](const offsets::Use& use) {
      if (use.edge == iEdge || !IsHung(use.edge, wall) || IsLevel(use.edge)) return false;
      return (End(use.edge, false) == corner && HangsAt(use.edge, wall, 0)) ||
             (End(use.edge, true) == corner && HangsAt(use.edge, wall, 1));
    });
  };
  return std::ranges::any_of(std::array{false, true}, [&](bool last) {
    return std::ranges::all_of(solid.edges[iEdge].faces,
                               [&](int wall) { return hangsFromArc(wall, End(iEdge, last)); });
  });
}

void Reader::DivideWalls() {
  if (_terms.isCut) return;
  const auto keepsAny = [&](int edge) {
    return std::ranges::none_of(solid.edges[edge].faces, [&](int wall) { return KeepingOf(wall) == Keeping::None; });
  };
  for (size_t e = 0; e < solid.edges.size(); e++)
    if (GoesOnBesideLedge(int(e)) && keepsAny(int(e))) Merge(int(e));
  for (size_t e = 0; e < solid.edges.size(); e++)
    if (PartsBelowArcs(int(e)) && keepsAny(int(e))) _parts.insert(int(e));
  for (size_t e = 0; e < solid.edges.size(); e++)  // a ring in two halves has two such edges
    if (IsWithinPlane(int(e)) && ArePartsOfOne(solid.edges[e].faces[0], solid.edges[e].faces[1])) _parts.insert(int(e));
  std::set<int> tried;
  for (size_t wall = 0; wall < solid.faces.size(); wall++) {
    if (_roles[wall].chain < 0 || _roles[wall].isFromBelow || solid.faces[wall].loops.empty()) continue;
    if (KeepingOf(int(wall)) == Keeping::None) continue;
    while (const std::optional<Jump> jump = FindJump(int(wall), tried)) {
      tried.insert(jump->corner);
      Divide(*jump);
    }
    while (const std::optional<Jump> bend = FindBend(int(wall), tried)) {
      tried.insert(bend->corner);
      DivideAtBend(*bend);
    }
  }
}

}  // namespace drafts
