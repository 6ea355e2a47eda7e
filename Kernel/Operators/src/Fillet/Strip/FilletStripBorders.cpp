// The borders of a strip on the faces beside the chain, and the lines across it where these faces change.
#include "Fillet/Strip/FilletStripBuilder.h"

#include <BRep_Builder.hxx>
#include <algorithm>

namespace fillets {

void StripBuilder::LookForLowFaces() {
  if (_trail && !_trail->leavesFaces) return;
  for (int side : {0, 1}) {
    std::vector<Rail> rails;
    for (size_t i = 0; i < _stretches.size(); i++) {
      const Stretch& stretch = _stretches[i];
      rails.push_back(
          {LeansOn(stretch, side) ? nullptr : stretch.patch.get(), stretch.faces[side], stretch.from, stretch.to});
      for (const Cut& cut : _crossings[i].cuts)
        if (int(cut.across) == side && Covers(cut)) rails.back().gate = cut.edge;
    }
    const auto cutAt = [&](const Ring& ring) { return (side == 0 ? ring.cuts.front() : ring.cuts.back()).place; };
    if (!_rings[0].cuts.empty()) rails.front().from = cutAt(_rings[0]);
    if (!_rings[1].cuts.empty()) rails.back().to = cutAt(_rings[1]);
    _overruns[side] = FindOverruns(_skin, _around, _chain, rails, side);
    for (const Overrun& over : _overruns[side])
      for (const Overrun::Piece& piece : over.pieces) _around.Grow(piece.beyond);
  }
}

// Whether a smooth edge beside the chain goes with the low faces on both sides.
bool StripBuilder::IsCovered(const Cut& cut) const {
  return std::ranges::any_of(_overruns[int(cut.across)], [&](const Overrun& over) { return over.HasGate(cut.edge); });
}

// The ball may pass such an edge beyond its end only where it has left the faces on both sides of it.
void StripBuilder::CheckGates() const {
  if (_trail) return;
  for (const Crossing& crossing : _crossings)
    for (const Cut& cut : crossing.cuts)
      if (Covers(cut) && !IsCovered(cut)) throw Refusal(kTooLarge, {cut.edge});
}

// Holes in a row have their seams in line: there a line across begins in the seam of the face behind.
const Overrun::Point* StripBuilder::SeamAt(size_t crossing, int side) const {
  for (const Overrun& over : _overruns[side])
    if (over.Covers(int(crossing))) return over.PointAt(_crossings[crossing].place);
  return nullptr;
}

// Where a line across the strip meets the face behind a low one.
std::optional<double> StripBuilder::EndAcross(size_t crossing, int side) const {
  if (const Overrun::Point* const seam = SeamAt(crossing, side)) return seam->across;
  for (const Overrun& over : _overruns[side]) {
    if (!over.Covers(int(crossing))) continue;
    const double place = _crossings[crossing].place;
    const Overrun::Piece& piece = over.pieces[over.PieceAt(place)];
    const gp_XY near = Border(piece.edge, Face(piece.beyond)).At((piece.at[0] + piece.at[1]) / 2);
    const FaceMeeting start{{place, double(side)}, near};
    return MeetFace(*_stretches[crossing].patch, _around.SurfaceOf(piece.beyond), start, {1, 0},
                    !_skin.IsSharp(piece.edge))
        .onStrip.Y();
  }
  return {};
}

void StripBuilder::DrawBorders() {
  for (size_t i = 0; i < _crossings.size(); i++)
    if (_crossings[i].corners[0].IsNull()) MakeCorners(i);
  for (Stretch& stretch : _stretches)
    if (stretch.turns != kRolls) MakeCap(stretch);
  for (size_t i = 0; i < _crossings.size(); i++)
    if (_chain.closed || (i > 0 && i + 1 < _crossings.size())) DrawAcross(i);
  for (size_t i = 0; i < _stretches.size(); i++)
    for (int side : {0, 1})
      if (LeansOn(_stretches[i], side))
        DrawRim(i, side);
      else if (_stretches[i].turns == kRolls)
        DrawRail(i, side);
      else if (_stretches[i].TurnsOn(side))
        DrawTurn(i, side);
}

// Where the ball passes from one edge that it leans on to the next.
TopoDS_Vertex StripBuilder::JointOfRims(size_t crossing, int side) const {
  for (const size_t stretch : {Before(crossing), crossing})
    if (LeansOn(_stretches[stretch], side) && _stretches[stretch].lean->place == _crossings[crossing].place)
      return _stretches[stretch].lean->joint;
  return {};
}

// Faces count as smooth that turn by a trifle, as a wall with a draft beside a bore without. Where the ball passes such
// an edge its centre goes on, but its touch jumps. 0 where nobody would notice that.
double StripBuilder::JumpAt(size_t i) const {
  const Stretch &before = _stretches[Before(i)], &after = _stretches[i];
  if (!before.patch || !after.patch || before.lean || after.lean) return 0;
  const double place = _crossings[i].place;
  const Section one = before.patch->At(i == 0 ? place + _guide.GetLength() : place), other = after.patch->At(place);
  const double jump =
      std::max(one.touch[0].point.Distance(other.touch[0].point), one.touch[1].point.Distance(other.touch[1].point));
  return jump > skins::kResolution / 4 && jump < 2 * kSmooth * _radius ? jump : 0;
}

// The strips' corners on a line across. Where the ball turns on one side only, both lines across begin in the same
// point on the other.
void StripBuilder::MakeCorners(size_t i) {
  Crossing& crossing = _crossings[i];
  crossing.rails = {crossing.place, crossing.place};
  const bool leaves = _stretches[i].turns != kRolls, arrives = _stretches[Before(i)].turns != kRolls;
  const Section section = leaves || arrives ? crossing.start : _stretches[i].patch->At(crossing.place);
  for (int side : {0, 1}) {
    const Crossing& last = _crossings[Before(i)];
    const Crossing& next = _crossings[After(i)];
    const auto closes = [&](const Cut& cut) { return !_trail && int(cut.across) == side && Closes(cut); };
    const auto closed = std::ranges::find_if(crossing.cuts, closes);
    if (closed != crossing.cuts.end())
      crossing.corners[side] = FarEnd(*closed);
    else if (const TopoDS_Vertex joint = JointOfRims(i, side); !joint.IsNull())
      crossing.corners[side] = joint;
    else if (_stretches[Before(i)].StaysOn(side) && !last.corners[side].IsNull())
      crossing.corners[side] = last.corners[side];
    else if (_stretches[i].StaysOn(side) && !next.corners[side].IsNull())
      crossing.corners[side] = next.corners[side];
    else if (const Overrun::Point* const seam = SeamAt(i, side))
      crossing.corners[side] = seam->vertex;
    else if (const auto across = EndAcross(i, side))
      crossing.corners[side] = skins::VertexAt(_stretches[i].patch->GetWorkSurface()->Value(crossing.place, *across));
    else
      crossing.corners[side] = skins::VertexAt(section.touch[side].point);
  }
  if (_trail) return;  // it may pass an edge several times: see GetOverruns
  if (const double jump = JumpAt(i); jump > 0)
    for (const TopoDS_Vertex& corner : crossing.corners) BRep_Builder().UpdateVertex(corner, 1.1 * jump);
  for (const Cut& cut : crossing.cuts)
    Closes(cut) || IsCovered(cut) ? _surgery.Remove(cut.edge)
                                  : _surgery.Trim(cut.edge, cut.vertex, cut.at, crossing.corners[int(cut.across)]);
  for (const TopoDS_Edge& edge : crossing.covered) _surgery.Remove(edge);
}

void StripBuilder::MakeCap(Stretch& stretch) {
  const size_t i = &stretch - _stretches.data();
  if (stretch.bend) return void(stretch.cap = std::make_unique<Cap>(stretch.bend->bend->MakeCap(_lift)));
  const Crossing &from = _crossings[i], &to = _crossings[After(i)];
  const int side = stretch.TurnsOn(0) ? 0 : 1;
  stretch.cap = std::make_unique<Cap>(from.start.centre, stretch.lift,
                                      std::array{BRep_Tool::Pnt(from.corners[side]), BRep_Tool::Pnt(to.corners[side]),
                                                 BRep_Tool::Pnt(from.corners[1 - side])});
}

// The line across belongs to the strips on both sides.
void StripBuilder::DrawAcross(size_t i) {
  const Crossing& crossing = _crossings[i];
  const size_t before = Before(i);
  const double ending = i == 0 ? crossing.place + _guide.GetLength() : crossing.place;
  const double first = EndAcross(i, 0).value_or(0), last = EndAcross(i, 1).value_or(1);
  std::vector<skins::OnSurface> ways;
  const auto add = [&](size_t number, double place, size_t other, double otherPlace) {
    const Stretch &stretch = _stretches[number], &neighbour = _stretches[other];
    if (stretch.patch)
      ways.push_back(
          {stretch.patch->GetSurface(), [&stretch, place](double v) { return stretch.patch->PlaceOn(place, v); }});
    else if (neighbour.patch)
      ways.push_back({stretch.cap->GetSurface(), [&stretch, &neighbour, otherPlace](double v) {
                        return stretch.cap->PlaceOf(neighbour.patch->GetWorkSurface()->Value(otherPlace, v));
                      }});
    else
      throw Refusal(kNoTurn, {crossing.corners[0]});
  };
  add(i, crossing.place, before, ending);
  add(before, ending, i, crossing.place);
  if (JumpAt(i) > 0)  // both strips still meet in this line, but elsewhere on the one before
    ways[1].place = [own = ways[0], other = ways[1]](double v) {
      return skins::FootOf(skins::PointAt(own.surface, own.place(v)), other.surface, other.place(v));
    };
  const TopoDS_Edge across = FittedSmooth(ways, first, last, crossing.corners[0], crossing.corners[1]);
  _stripUses.push_back({int(before), across, true});
  _stripUses.push_back({int(i), across, false});
}

// Where the ball has leant on an edge, that is the border of the strip: its end lies between other faces now.
void StripBuilder::DrawRim(size_t i, int side) {
  const Stretch& stretch = _stretches[i];
  const Patch& patch = *stretch.patch;
  const Lean& lean = *stretch.lean;
  const Crossing &from = _crossings[i], &to = _crossings[After(i)];
  const int beyond = Beyond(_skin, lean.rim, stretch.faces[size_t(side)]);
  const Border border(lean.rim, Face(beyond));
  const TopoDS_Edge end =
      Fitted({{_around.SurfaceOf(beyond), [&](double s) { return border.At(patch.At(s).touch[size_t(side)].uv.X()); }},
              {patch.GetSurface(), [&](double s) { return patch.PlaceOn(s, side); }}},
             stretch.from, stretch.to, from.corners[size_t(side)], to.corners[size_t(side)]);
  _stripUses.push_back({int(i), end, side == 0});
  _surgery.Add({beyond, end, side == 1});
  if (_trail || !lean.joint.IsNull()) return _surgery.TakeOff(lean.rim, end);
  _surgery.TakeOff(lean.rim, lean.vertex, lean.at, (lean.place == from.place ? from : to).corners[size_t(side)], end);
}

// The ball touches the next face a little beside the smooth edge that it passes, where both turn by a trifle there. On
// that face its border begins, or ends, where the ball comes over the edge: else the two would cross beside their
// corner.
double StripBuilder::PlaceOverGate(size_t i, int side, bool atEnd) const {
  constexpr double kBeside = 0.01;  // in radii
  const Stretch& stretch = _stretches[i];
  const double end = atEnd ? stretch.to : stretch.from;
  const size_t joint = atEnd ? After(i) : i;
  const auto lookAt = [&](const TopoDS_Edge& edge, double passed) -> std::optional<double> {
    if (_skin.IsSharp(edge) || std::ranges::count(_skin.FacesOf(edge), stretch.faces[side]) != 1) return {};
    if (BRepAdaptor_Curve(edge).Value(passed).Distance(stretch.patch->At(end).touch[side].point) < skins::kFit)
      return end;
    const Border border(edge, Face(stretch.faces[side]));
    const auto gap = [&](double s, double t) { return stretch.patch->At(s).touch[side].uv - border.At(t); };
    double place = end, at = passed;
    const bool isThere = SolveTwo(gap, place, at, 1e-4 * _radius, 1e-5 * (border.last - border.first));
    if (!isThere || place <= stretch.from || place >= stretch.to || std::abs(place - end) > kBeside * _radius)
      return {};
    return place;
  };
  if (_trail && joint < _trail->joints.size())
    for (const Trail::Pass& pass : _trail->joints[joint].passes)
      if (int(pass.side) == side)
        if (const auto place = lookAt(pass.edge, pass.at)) return *place;
  if (!_trail)
    for (const Cut& cut : _crossings[joint].cuts)
      if (int(cut.across) == side && !Covers(cut))
        if (const auto place = lookAt(cut.edge, cut.at)) return *place;
  return end;
}

// The border of a strip on one side: on the face that the ball has rolled on or, where that is too low, behind it.
void StripBuilder::DrawRail(size_t i, int side) {
  const Stretch& stretch = _stretches[i];
  const Crossing &from = _crossings[i], &to = _crossings[After(i)];
  const double end = to.rails[side] + (After(i) == 0 ? _guide.GetLength() : 0);
  if (end - from.rails[side] < 1e-6) throw Refusal(kTooLargeForEdge, {EdgeAt((from.rails[side] + end) / 2)});
  Overrun::Point now{from.rails[side], EndAcross(i, side).value_or(side), from.corners[side]};
  Overrun::Point last{end,
                      _chain.closed || After(i) < _stretches.size() ? EndAcross(After(i), side).value_or(side) : side,
                      to.corners[side]};
  for (const Overrun& over : _overruns[side]) {
    if (int(i) < over.rails[0] || int(i) > over.rails[1]) continue;
    const bool begins = int(i) == over.rails[0];
    if (begins) DrawOn(i, side, now, over.points[0]), now = over.points[0];
    for (size_t k = begins ? 0 : over.PieceAt(now.place); k < over.pieces.size(); k++) {
      const bool isLast = int(i) == over.rails[1];
      const bool ends = isLast || over.points[k + 1].place < last.place + skins::kResolution;
      DrawBehind(i, side, over.pieces[k], now, ends ? over.points[k + 1] : last);
      if (!ends) return;
      now = over.points[k + 1];
      if (!isLast && now.vertex.IsSame(last.vertex)) return;
    }
  }
  if (now.place == stretch.from) now.place = PlaceOverGate(i, side, false);
  if (last.place == stretch.to) last.place = PlaceOverGate(i, side, true);
  DrawOn(i, side, now, last);
}

void StripBuilder::DrawOn(size_t i, int side, const Overrun::Point& from, const Overrun::Point& to) {
  const Stretch& stretch = _stretches[i];
  const Patch& patch = *stretch.patch;
  const double middle = (from.place + to.place) / 2;
  if (_skin.IsOutside(Face(stretch.faces[side]), patch.At(middle).touch[side].uv))
    throw Refusal("the radius is too large for this face", {Face(stretch.faces[side]), EdgeAt(middle)});
  const TopoDS_Edge rail = FittedSmooth(
      {{_around.SurfaceOf(stretch.faces[side]), [&](double s) { return gp_Pnt2d(patch.At(s).touch[side].uv); }},
       {patch.GetSurface(), [&](double s) { return patch.RailOn(s, side); }}},
      from.place, to.place, from.vertex, to.vertex);
  _stripUses.push_back({int(i), rail, side == 0});
  _surgery.Add({stretch.faces[side], rail, side == 1});
}

// Whether the strip of a hole's rim, or of a post's foot, meets that of another edge in a crest where half of the room
// is missing. The rim of a second hole cannot get narrower in one place either. A straight border can, but not to
// nothing.
static bool MayMeetInCrest(const Chain& chain, const TopoDS_Edge& rail, double radius) {
  constexpr double kNothing = 0.25;  // of the radius
  const BRepAdaptor_Curve own(chain.edges[0]), other(rail);
  if (!IsRim(chain) || own.GetType() != GeomAbs_Circle) return false;
  const gp_Circ rim = own.Circle();
  if (other.GetType() == GeomAbs_Line) return other.Line().Distance(rim.Location()) - rim.Radius() < kNothing * radius;
  if (other.GetType() != GeomAbs_Circle) return false;
  const gp_Circ next = other.Circle();
  return rim.Location().Distance(next.Location()) > std::max(rim.Radius(), next.Radius());  // else one lies round it
}

void StripBuilder::DrawBehind(size_t i, int side, const Overrun::Piece& piece, const Overrun::Point& from,
                              const Overrun::Point& to) {
  const Patch& patch = *_stretches[i].patch;
  const Handle(Geom_Surface) surface = _around.SurfaceOf(piece.beyond);
  const Border border(piece.edge, Face(piece.beyond));
  const gp_XY start(from.place, from.across), way = gp_XY(to.place, to.across) - start;
  const bool isSmooth = !_skin.IsSharp(piece.edge);
  const auto meet = [&](double share) {
    const FaceMeeting near{start + way * share, border.At(piece.at[0] + share * (piece.at[1] - piece.at[0]))};
    const bool isOnBorder = (share == 0 && from.across == side) || (share == 1 && to.across == side);
    return isSmooth && isOnBorder ? near : MeetFace(patch, surface, near, way, isSmooth);
  };
  const auto onFace = [&](double share) { return gp_Pnt2d(meet(share).uv); };
  const auto onStrip = [&](double share) {
    const gp_XY place = meet(share).onStrip;
    return patch.PlaceOn(place.X(), place.Y());
  };
  // Fillets that have nearly room beside each other meet in an edge that hardly shows; others have to share it.
  constexpr double kFaint = 0.2, kCrest = 1.1;  // rad: a tenth, or half, of what both need is missing
  const double most = isSmooth && MayMeetInCrest(_chain, piece.edge, _radius) ? kCrest : kFaint;
  for (const double share : {0., 0.5, 1.}) {
    if (!isSmooth) break;
    const FaceMeeting at = meet(share);
    const gp_Vec strip = skins::FrameAt(patch.GetWorkSurface(), gp_Pnt2d(at.onStrip)).normal;
    const gp_Vec behind = skins::FrameAt(surface, gp_Pnt2d(at.uv)).normal;
    if (std::asin(std::min(1., (strip ^ behind).Magnitude())) > most)
      throw Refusal("there is no room for two fillets between this edge and the next one", {piece.edge});
  }
  const TopoDS_Edge line = Fitted({{surface, onFace}, {patch.GetSurface(), onStrip}}, 0, 1, from.vertex, to.vertex);
  _stripUses.push_back({int(i), line, side == 0});
  _surgery.Add({piece.beyond, line, side == 1});
}

// The border of a cap on the strip in which the ball has turned: an arc round its centre.
void StripBuilder::DrawTurn(size_t i, int side) {
  const Stretch& stretch = _stretches[i];
  if (stretch.bend) return DrawBend(i, side);
  const int face = stretch.faces[side];
  const Crossing &from = _crossings[i], &to = _crossings[After(i)];
  const size_t rank = stretch.turns == kOnBoth ? side : 0;
  const gp_Pnt centre = from.start.centre;
  const gp_Vec first(centre, BRep_Tool::Pnt(from.corners[side])), last(centre, BRep_Tool::Pnt(to.corners[side]));
  const double angle = first.Angle(last);
  if (angle < 1e-4) throw Refusal(kNoTurn, {_chain.edges[0]});
  const auto point = [=](double share) {
    return centre.Translated((first * std::sin((1 - share) * angle) + last * std::sin(share * angle)) /
                             std::sin(angle));
  };
  const Handle(Geom_Surface) surface = _around.SurfaceOf(face);
  const gp_XY start = Border(from.cuts[rank].edge, Face(face)).At(from.cuts[rank].at);
  const gp_XY end = Border(to.cuts[rank].edge, Face(face)).At(to.cuts[rank].at);
  const auto onFace = [=](double share) {
    return skins::FootOf(point(share), surface, gp_Pnt2d(start * (1 - share) + end * share));
  };
  const auto onCap = [=, &stretch](double share) { return stretch.cap->PlaceOf(point(share)); };
  const TopoDS_Edge turn =
      FittedSmooth({{surface, onFace}, {stretch.cap->GetSurface(), onCap}}, 0, 1, from.corners[side], to.corners[side]);
  _stripUses.push_back({int(i), turn, side == 0});
  _surgery.Add({face, turn, side == 1});
}

// The same on a wall that bends more tightly than the ball.
void StripBuilder::DrawBend(size_t i, int side) {
  const Cap& cap = *_stretches[i].cap;
  const Bend& bend = *_stretches[i].bend->bend;
  const std::vector<Cut>& cuts = _stretches[i].bend->cuts;
  TopoDS_Vertex from = _crossings[i].corners[side];
  for (size_t k = 0; k < bend.GetPieces().size(); k++) {
    const Bend::Piece& piece = bend.GetPieces()[k];
    if (_skin.IsOutside(Face(piece.face), bend.PlaceAt(piece, (piece.at[0] + piece.at[1]) / 2)))
      throw Refusal("the radius is too large for this face", {Face(piece.face), EdgeAt(_stretches[i].from)});
    TopoDS_Vertex to = _crossings[After(i)].corners[side];
    if (k < cuts.size()) {
      to = VertexOn(cuts[k].edge, cuts[k].at);
      _surgery.Trim(cuts[k].edge, cuts[k].vertex, cuts[k].at, to);
    }
    const TopoDS_Edge rail =
        FittedSmooth({{_around.SurfaceOf(piece.face), [&](double share) { return bend.PlaceAt(piece, share); }},
                      {cap.GetSurface(), [&](double share) { return cap.PlaceOf(bend.PointAt(piece, share)); }}},
                     piece.at[0], piece.at[1], from, to);
    _stripUses.push_back({int(i), rail, side == 0});
    _surgery.Add({piece.face, rail, side == 1});
    from = to;
  }
}
}  // namespace fillets
