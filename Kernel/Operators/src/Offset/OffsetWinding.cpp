#include "Offset/OffsetWinding.h"

#include <GeomAPI_IntCS.hxx>
#include <Geom_Line.hxx>
#include <algorithm>
#include <cmath>
#include <gp_Lin.hxx>

namespace offsets {

int TurnsAround(const Face& iFace, gp_Pnt2d iPlace, double& ioMargin) {
  int turns = 0;
  for (auto& outline : iFace.outlines)
    for (size_t i = 0; i < outline.size(); i++) {
      const gp_XY a = outline[i].XY() - iPlace.XY(), b = outline[(i + 1) % outline.size()].XY() - iPlace.XY();
      const gp_XY way = b - a;
      const double share = std::clamp(-(a * way) / std::max(1e-300, way.SquareModulus()), 0., 1.);
      ioMargin = std::min(ioMargin, (a + way * share).Modulus());
      if (a.Y() <= 0 && b.Y() > 0 && a.Crossed(b) > 0) turns++;
      if (a.Y() > 0 && b.Y() <= 0 && a.Crossed(b) < 0) turns--;
    }
  return turns;
}

Winding::Winding(const Model& iModel) : _model(iModel), _boxes(iModel.faces.size()) {
  for (size_t i = 0; i < _boxes.size(); i++) {
    const Face& face = iModel.faces[i];
    if (!face.alive) continue;
    for (auto& outline : face.outlines)
      for (gp_Pnt2d place : outline) _boxes[i].Add(face.moved->Value(place.X(), place.Y()));
    // A ray misses flat boxes; and curved faces bulge out of their outlines.
    _boxes[i].Enlarge(0.01 + 0.05 * std::sqrt(_boxes[i].SquareExtent()));
  }
}

// False when the ray passes too near to an edge, or along a face, to count.
bool Winding::Along(const gp_Lin& iRay, int& oNumber) const {
  Handle(Geom_Line) line = new Geom_Line(iRay);
  oNumber = 0;
  for (size_t f = 0; f < _boxes.size(); f++) {
    const Face& face = _model.faces[f];
    if (!face.alive || _boxes[f].IsOut(iRay)) continue;
    GeomAPI_IntCS hits(line, face.moved);
    if (!hits.IsDone()) return false;
    for (int i = 1; i <= hits.NbPoints(); i++) {
      double u, v, along, margin = 1e300;
      hits.Parameters(i, u, v, along);
      if (along < 0) continue;
      gp_Pnt point;
      gp_Vec a, b;
      face.moved->D1(u, v, point, a, b);
      const int turns = TurnsAround(face, face.on.ToPeriod({u, v}, face.middle), margin);
      gp_Vec normal = a.Crossed(b);
      const double slope = normal.Magnitude() > 0 ? normal.Normalized() * gp_Vec(iRay.Direction()) : 0;
      if (margin * std::max(a.Magnitude(), b.Magnitude()) < 1e-4 || (turns && std::abs(slope) < 1e-3)) return false;
      oNumber += slope > 0 ? turns : -turns;
    }
  }
  return true;
}

int Winding::At(const gp_Pnt& iPoint) const {
  int number = 0;
  for (int i = 0; i < 25; i++) {  // no special directions: parts are full of walls along the axes
    gp_Dir way(std::sin(1.1 + 2.3 * i), std::cos(0.7 + 1.7 * i), std::sin(0.4 + 3.1 * i));
    if (Along(gp_Lin(iPoint, way), number)) break;
  }
  return number;
}

}  // namespace offsets
