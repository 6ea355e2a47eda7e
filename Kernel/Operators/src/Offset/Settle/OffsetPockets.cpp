#include "Offset/Settle/OffsetPockets.h"

#include <GeomAdaptor_Curve.hxx>
#include <algorithm>
#include <cmath>

#include "Maths/Tolerance.h"
#include "Offset/Model/OffsetMeeting.h"

namespace offsets {

namespace {

/// The mouth of a pocket in the plane of its face: what lies within the first line and outside of the others.
class Mouth {
 public:
  Mouth(const Model& iModel, int iHost)
      : _model(iModel), _host(iModel.faces[iHost].on), _origin(iModel.vertices[iModel.Start(At(iHost))].from) {
    _up = _host.NormalNear(_origin);
    const gp_Ax2 axes(_origin, _up);
    _x = axes.XDirection(), _y = axes.YDirection();
  }

  void Add(const Loop& iLoop) {
    constexpr int kPieces = 32;  // of a curved edge
    std::vector<gp_Pnt2d> line;
    for (const Use& use : iLoop) {
      const Edge& edge = _model.edges[use.edge];
      const int pieces = GeomAdaptor_Curve(edge.guide).GetType() == GeomAbs_Line ? 1 : kPieces;
      for (int i = 0; i < pieces; i++) {
        const double share = double(i) / pieces;
        line.push_back(Flat(edge.guide->Value(std::lerp(edge.first, edge.last, use.forward ? share : 1 - share))));
      }
    }
    _lines.push_back(line);
  }

  double HeightOf(const gp_Pnt& iPlace) const { return gp_Vec(_origin, iPlace) * _up; }
  gp_Vec Up() const { return _up; }

  /// How far a place lies within the first line; negative outside.
  double DepthOf(const gp_Pnt& iPlace) const { return DepthOf(Flat(iPlace), 1); }

  /// Whether no place within lies farther from the lines than this.
  bool IsWithin(double iReach) const {
    constexpr double kLeast = 0.01;  // of the reach: nearer to the limit it is not told
    struct Square {
      gp_Pnt2d middle;
      double half;
    };
    gp_XY low(HUGE_VAL, HUGE_VAL), high = -low;
    for (const gp_Pnt2d& place : _lines[0]) {
      low.SetCoord(std::min(low.X(), place.X()), std::min(low.Y(), place.Y()));
      high.SetCoord(std::max(high.X(), place.X()), std::max(high.Y(), place.Y()));
    }
    std::vector<Square> left{{gp_Pnt2d((low + high) / 2), std::max(high.X() - low.X(), high.Y() - low.Y()) / 2}};
    while (!left.empty()) {
      const auto [middle, half] = left.back();
      left.pop_back();
      const double depth = DepthOf(middle, _lines.size());
      if (depth > iReach || half < kLeast * iReach) return false;
      if (depth + M_SQRT2 * half <= iReach) continue;
      for (const double x : {-0.5, 0.5})
        for (const double y : {-0.5, 0.5}) left.push_back({middle.Translated(gp_Vec2d(x * half, y * half)), half / 2});
    }
    return true;
  }

 private:
  const Use& At(int iHost) const { return _model.faces[iHost].loops[0][0]; }
  gp_Pnt2d Flat(const gp_Pnt& iPlace) const {
    const gp_Vec way(_origin, iPlace);
    return {way * _x, way * _y};
  }

  double DepthOf(const gp_Pnt2d& iPlace, size_t iLines) const {
    bool isInside = false;
    double nearest = HUGE_VAL;
    for (size_t k = 0; k < iLines; k++)
      for (size_t i = 0; i < _lines[k].size(); i++) {
        const gp_XY from = _lines[k][i].XY(), to = _lines[k][(i + 1) % _lines[k].size()].XY(), way = to - from,
                    place = iPlace.XY() - from;
        if ((from.Y() > iPlace.Y()) != (to.Y() > iPlace.Y()) && place.X() < place.Y() * way.X() / way.Y())
          isInside = !isInside;
        const double share = way.SquareModulus() > 0 ? std::clamp(place * way / way.SquareModulus(), 0., 1.) : 0;
        nearest = std::min(nearest, (place - way * share).Modulus());
      }
    return isInside ? nearest : -nearest;
  }

  const Model& _model;
  const Carrier& _host;
  const gp_Pnt _origin;
  gp_Vec _up, _x, _y;
  std::vector<std::vector<gp_Pnt2d>> _lines;
};

/// One of them: what a loop of a flat face parts from it.
class Pocket {
 public:
  Pocket(const Model& iModel, int iHost, size_t iLoop)
      : _model(iModel), _host(iHost), _border(iModel.faces[iHost].loops[iLoop]), _mouth(iModel, iHost) {
    _mouth.Add(_border);
  }

  /// Whether it is one that closes.
  bool Closes() {
    if (!FindFaces()) return false;
    double reach = ReachOf(_border);
    for (const int island : _islands)
      for (const Loop& loop : _model.faces[island].loops) {
        reach = std::min(reach, ReachOf(loop));
        _mouth.Add(loop);
      }
    return reach > 0 && _mouth.IsWithin(reach);
  }
  const std::set<int>& GetFaces() const { return _faces; }
  const std::set<int>& GetIslands() const {
    return _islands;
  }  // of them: pieces of the plane that the pocket goes round

 private:
  // False where they lead out of the pocket, as those of a hole do.
  bool FindFaces() {
    std::set<int> border;
    std::vector<int> left;
    for (const Use& use : _border) {
      const Edge& edge = _model.edges[use.edge];
      if (edge.pole || edge.opens || edge.faces[1] < 0) return false;
      border.insert(use.edge);
      const int face = _model.Across(use.edge, _host);
      if (_faces.insert(face).second) left.push_back(face);
    }
    while (!left.empty()) {
      const int face = left.back();
      left.pop_back();
      if (face == _host || !IsWithin(face)) return false;
      for (const Loop& loop : _model.faces[face].loops)
        for (const Use& use : loop) {
          const Edge& edge = _model.edges[use.edge];
          if (edge.pole || border.contains(use.edge)) continue;
          if (edge.opens || edge.faces[1] < 0) return false;
          const int next = _model.Across(use.edge, face);
          if (_faces.insert(next).second) left.push_back(next);
        }
    }
    return true;
  }

  // Below the mouth, or above it for what stands up. What is wider than the mouth may leave a hollow.
  bool IsWithin(int iFace) {
    const Face& face = _model.faces[iFace];
    const double distance = _model.faces[_host].on.distance, near = kTight * _model.distance;
    if (face.on.distance != distance || face.guide) return false;
    bool isLevel = face.on.type == GeomAbs_Plane;
    for (const Loop& loop : face.loops)
      for (const Use& use : loop) {
        const Edge& edge = _model.edges[use.edge];
        if (edge.pole) continue;
        for (const double share : {0., 0.25, 0.5, 0.75}) {
          const gp_Pnt place = edge.guide->Value(std::lerp(edge.first, edge.last, share));
          const double height = _mouth.HeightOf(place) * (distance > 0 ? 1 : -1);
          if (height > near || _mouth.DepthOf(place) < -near) return false;
          isLevel &= std::abs(height) < near;
        }
      }
    if (isLevel) _islands.insert(iFace);
    return true;
  }

  // How far the walls at a border come into the mouth.
  double ReachOf(const Loop& iLoop) const {
    double reach = HUGE_VAL;
    for (const Use& use : iLoop) {
      const Edge& edge = _model.edges[use.edge];
      for (const double share : {0.25, 0.5, 0.75}) {
        gp_Pnt place;
        gp_Vec along;
        edge.guide->D1(std::lerp(edge.first, edge.last, share), place, along);
        if (along.Magnitude() < QORResolution) return 0;
        gp_Pnt moved = place;
        if (MovePlace(_model, use.edge, moved) > kTight * _model.distance) return 0;
        const gp_Vec off = (use.forward ? along : -along).Normalized() ^ _mouth.Up();
        reach = std::min(reach, gp_Vec(place, moved) * off);
      }
    }
    return reach;
  }

  const Model& _model;
  const int _host;
  const Loop _border;
  Mouth _mouth;
  std::set<int> _faces, _islands;
};

}  // namespace

void DropClosedPockets(Model& ioModel) {
  if (!ioModel.steps.empty()) return;
  for (int host = 0; host < int(ioModel.faces.size()); host++) {
    const Face& face = ioModel.faces[host];
    if (!face.alive || face.guide || face.on.type != GeomAbs_Plane || face.on.distance == 0) continue;
    for (size_t loop = face.loops.size() - 1; loop > 0; loop--) {
      Pocket pocket(ioModel, host, loop);
      if (!pocket.Closes()) continue;
      for (const int gone : pocket.GetFaces()) {
        for (const Loop& border : ioModel.faces[gone].loops)
          for (const Use& use : border) ioModel.edges[use.edge].alive = false;
        ioModel.faces[gone].alive = false;
        if (pocket.GetIslands().contains(gone)) ioModel.faces[host].joined.push_back(ioModel.faces[gone].old);
      }
      ioModel.faces[host].loops.erase(ioModel.faces[host].loops.begin() + std::ptrdiff_t(loop));
    }
  }
}

}  // namespace offsets
