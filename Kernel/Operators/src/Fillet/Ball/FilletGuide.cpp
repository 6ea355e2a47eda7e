#include "Fillet/Ball/FilletGuide.h"

#include <BRep_Tool.hxx>
#include <TopExp.hxx>
#include <algorithm>
#include <cmath>
#include <map>
#include <tuple>

#include "Base/ParallelFor.h"
#include "Base/Run.h"
#include "Maths/Exactness.h"

namespace fillets {

static TopoDS_Vertex VertexAtEnd(const TopoDS_Edge& edge, bool last) {
  return last ? TopExp::LastVertex(edge, true) : TopExp::FirstVertex(edge, true);
}

TopoDS_Vertex StartOf(const TopoDS_Edge& iEdge) { return VertexAtEnd(iEdge, false); }
TopoDS_Vertex EndOf(const TopoDS_Edge& iEdge) { return VertexAtEnd(iEdge, true); }

gp_Vec TangentAt(const TopoDS_Edge& iEdge, bool iAtEnd) {
  const BRepAdaptor_Curve curve(iEdge);
  const bool reversed = iEdge.Orientation() == TopAbs_REVERSED;
  gp_Pnt point;
  gp_Vec tangent;
  curve.D1(iAtEnd != reversed ? curve.LastParameter() : curve.FirstParameter(), point, tangent);
  return reversed ? tangent.Reversed() : tangent;
}

std::shared_ptr<const skins::ArcLength> LengthsOf(const TopoDS_Edge& iEdge) {
  struct Known {
    Handle(Geom_Curve) curve;  // keeps its address taken
    std::shared_ptr<const skins::ArcLength> lengths;
  };
  constexpr size_t kMostKnown = 4000;  // of a few kilobytes each
  const auto measure = [&] { return std::make_shared<const skins::ArcLength>(BRepAdaptor_Curve(iEdge)); };
  double first, last;
  const Handle(Geom_Curve) curve = BRep_Tool::Curve(iEdge, first, last);
  if (!curve || !QORRunOfThread()) return measure();
  auto& all = QORKeptForRun<std::map<std::tuple<const void*, double, double>, Known>>();
  if (all.size() > kMostKnown) all.clear();
  Known& known = all[{curve.get(), first, last}];
  if (!known.lengths) known = {curve, measure()};
  return known.lengths;
}

Guide::Guide(const Chain& iChain) {
  const auto line = std::make_shared<Line>();
  std::vector<Piece>& pieces = line->pieces;
  _line = line;
  pieces.reserve(iChain.edges.size());
  for (const TopoDS_Edge& edge : iChain.edges) {
    pieces.push_back({BRepAdaptor_Curve(edge), LengthsOf(edge), edge.Orientation() == TopAbs_REVERSED});
    line->starts.push_back(line->starts.back() + pieces.back().lengths->GetLength());
  }
  // Tangent edges still differ by a trifle in their direction. The planes in which the ball is looked for must not
  // jump, so each edge gives way towards its ends.
  const size_t count = iChain.edges.size();
  for (size_t i = iChain.closed ? 0 : 1; i < count; i++) {
    const size_t before = (i + count - 1) % count;
    const gp_Vec in = TangentAt(iChain.edges[before], true), out = TangentAt(iChain.edges[i], false);
    if (in.Magnitude() < QORNoDirection || out.Magnitude() < QORNoDirection) continue;
    const gp_Vec middle = (in.Normalized() + out.Normalized()) / 2;
    pieces[before].bends[1] = middle - in.Normalized();
    pieces[i].bends[0] = middle - out.Normalized();
  }
  _first = iChain.closed ? -1e300 : 0;
  _last = iChain.closed ? 1e300 : GetLength();
}

Guide Guide::Between(double iFirst, double iLast) const {
  Guide part = *this;
  part._first = iFirst, part._last = iLast;
  return part;
}

Guide Guide::Over(double iFrom, double iTo) const {
  Guide renamed = *this;
  renamed._origin = iFrom, renamed._scale = (iTo - iFrom) / GetLength();
  return renamed;
}

void Guide::At(double iPlace, gp_Pnt& oPoint, gp_Dir& oAlong) const {
  const double place = (iPlace - _origin) / _scale;
  const double inside = std::clamp(place, _first, _last), length = GetLength();
  // At the last joint the edge before it counts, not the one that follows.
  const double probe = inside == _last ? inside - 1e-9 * length : inside;
  const double rounds = std::floor(probe / length) * length;
  const std::vector<double>& starts = _line->starts;
  const size_t i = size_t(std::upper_bound(starts.begin() + 1, starts.end() - 1, probe - rounds) - starts.begin()) - 1;
  const Piece& piece = _line->pieces[i];
  const double size = starts[i + 1] - starts[i];
  double way = std::clamp(inside - rounds - starts[i], 0.0, size);
  const gp_Vec bend = piece.bends[0] * (1 - way / size) + piece.bends[1] * (way / size);
  if (piece.isReversed) way = size - way;
  gp_Vec along;
  piece.curve.D1(piece.lengths->ParameterAt(way), oPoint, along);
  if (along.Magnitude() < QORNoDirection) throw Failure("an edge without direction");
  oAlong = gp_Dir((piece.isReversed ? along.Reversed() : along).Normalized() + bend);
  oPoint.Translate(gp_Vec(oAlong) * (place - inside));
}

}  // namespace fillets
