// Ends beside faces that narrow to nothing.
#include <TopoDS.hxx>

#include "Base/OcctGuard.h"
#include "Fillet/Strip/FilletWay.h"

namespace fillets {
namespace {

// At an end of the chain, on the right and on the left: the edge beyond a face that narrows to nothing there. A ball
// outside leans on ridges, one in the material on notches.
std::array<TopoDS_Edge, 2> RimsAt(const Skin& skin, const Chain& chain, bool atEnd) {
  const TopoDS_Edge& edge = atEnd ? chain.edges.back() : chain.edges.front();
  const TopoDS_Vertex vertex = atEnd ? EndOf(edge) : StartOf(edge);
  const std::array<int, 2> sides = SidesOf(skin, edge);
  const Fan fan = FanAt(skin, vertex, sides[0], edge, sides[1], edge);
  if (!fan.whole || fan.edges.size() < 2) return {};
  const auto turn = [&](const TopoDS_Edge& one) {
    const std::vector<int>& faces = skin.FacesOf(one);
    return TurnAt(one, skin.GetFace(faces[0]), skin.GetFace(faces[1]));
  };
  const auto isRim = [&](const TopoDS_Edge& rim) {
    return skin.IsSharp(rim) && AwayFrom(vertex, rim).Angle(AwayFrom(vertex, edge)) < kSmooth &&
           turn(rim) * turn(edge) < 0;
  };
  std::array<TopoDS_Edge, 2> rims;
  if (isRim(fan.edges.front())) rims[0] = fan.edges.front();
  if (isRim(fan.edges.back())) rims[1] = fan.edges.back();
  return rims;
}

}  // namespace

bool Narrows(const Skin& iSkin, const Chain& iChain, bool iAtEnd) {
  const std::array<TopoDS_Edge, 2> rims = RimsAt(iSkin, iChain, iAtEnd);
  return !rims[0].IsNull() || !rims[1].IsNull();
}

std::vector<Way::Lean> Way::FindLeans(bool atEnd) const {
  constexpr size_t kMostRims = 8;  // tangent edges of one bore
  const TopoDS_Vertex end = Joint(atEnd ? _chain.edges.size() : 0);
  const std::array<TopoDS_Edge, 2> rims = RimsAt(_skin, _chain, atEnd);
  for (const size_t side : {0, 1}) {
    const int face = (atEnd ? _sides.back() : _sides.front())[side];
    std::vector<std::pair<TopoDS_Edge, TopoDS_Vertex>> passed;  // each with its end towards that of the chain
    TopoDS_Vertex vertex = end;
    for (TopoDS_Edge rim = rims[side]; !rim.IsNull() && passed.size() < kMostRims;) {
      if (const std::optional<Lean> lean = LeanOn(rim, vertex, side, atEnd)) {
        std::vector<Lean> leans{*lean};
        for (; !passed.empty(); passed.pop_back())
          leans.insert(leans.begin(), LeanBefore(leans.front(), passed.back().first, passed.back().second, atEnd));
        return leans;
      }
      passed.emplace_back(rim, vertex);
      vertex = StartOf(rim).IsSame(vertex) ? EndOf(rim) : StartOf(rim);
      const TopoDS_Edge next = BesideInCorner(Face(face), vertex, rim);
      const bool goesOn = !vertex.IsSame(end) && !next.IsNull() && _skin.IsSharp(next) &&
                          AwayFrom(vertex, rim).Angle(AwayFrom(vertex, next)) > M_PI - kSmooth;
      rim = goesOn ? TopoDS::Edge(next.Oriented(TopAbs_FORWARD)) : TopoDS_Edge();
    }
  }
  return {};
}

LeaningBall Way::BallOn(const Lean& lean, int face) const {
  double first, last;
  return {_around.Long(face), BRep_Tool::Curve(lean.rim, first, last), lean.side, _lift};
}

// The ball has leant on an edge up to its end, and goes on to the one before it.
Way::Lean Way::LeanBefore(const Lean& next, const TopoDS_Edge& rim, const TopoDS_Vertex& vertex, bool atEnd) const {
  const LeaningBall ball = BallOn(next, (atEnd ? _sides.back() : _sides.front())[1 - next.side]);
  double place = next.place, beyond = atEnd ? _guide.GetLength() : 0;
  Section section = next.start;
  section.touch[next.side].uv = {next.at, 0};
  while (std::abs(beyond - place) > 1e-9) {
    const double middle = (place + beyond) / 2;
    try {
      const Section tried = Follow(_guide, ball, section, place, middle);
      if ((tried.touch[next.side].uv.X() - next.tip) * (next.at - next.tip) > 0)
        section = tried, place = middle;
      else
        beyond = middle;
    } catch (const Standard_Failure& failure) {
      QORPassOnMishap(failure);
      beyond = middle;
    }
  }
  double first, last;
  BRep_Tool::Range(rim, first, last);
  const bool leaves = StartOf(rim).IsSame(vertex);
  return {next.side, rim, leaves ? last : first, place, section, leaves ? first : last, vertex, next.vertex};
}

// Where the ball, still between both faces, touches the edge that it will lean on. Near the end that edge runs along
// the chain: the search begins farther in.
std::optional<Way::Lean> Way::LeanOn(const TopoDS_Edge& rim, const TopoDS_Vertex& vertex, size_t side,
                                     bool atEnd) const {
  const size_t edge = atEnd ? _chain.edges.size() - 1 : 0;
  const double from = _guide.GetJoint(edge), to = _guide.GetJoint(edge + 1), middle = (from + to) / 2;
  const Border border(rim, Face(_sides[edge][side]));
  const bool leaves = StartOf(rim).IsSame(vertex);
  const double tip = leaves ? border.first : border.last, range = (leaves ? 1 : -1) * (border.last - border.first);
  const BRepAdaptor_Curve curve(rim);
  try {
    const RollingBall ball = BallBetween(_sides[edge], _lift);
    const Section inside = SectionInside(edge, ball);
    for (const double share : {0.1, 0.3, 0.6, 0.9}) {
      Lean lean{side, rim, tip + share * range, 0, {}, tip, vertex, {}};
      const double away = curve.Value(lean.at).Distance(BRep_Tool::Pnt(Joint(atEnd ? edge + 1 : 0)));
      lean.place = atEnd ? to - away : away;
      const auto gap = [&](double place, double at) {
        if (!(place > from - _radius && place < to + _radius)) throw Failure("the ball has left the edge");
        lean.start = Follow(_guide, ball, inside, middle, place);
        return lean.start.touch[side].uv - border.At(at);
      };
      try {
        if (!SolveTwo(gap, lean.place, lean.at, 1e-4 * _radius, 1e-5 * range)) continue;
        gap(lean.place, lean.at);
      } catch (const Standard_Failure& failure) {
        QORPassOnMishap(failure);
        continue;
      }
      const double part = (lean.at - tip) / range, least = 1e-3 * _radius;
      if (part > 1e-3 && part < 1 - 1e-3 && lean.place > from + least && lean.place < to - least) return lean;
    }
  } catch (const Refusal&) {  // no ball lies here
  }
  return {};
}

}  // namespace fillets
