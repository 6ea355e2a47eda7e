#include "MiddleJudge.h"

#include <BRepAdaptor_Curve.hxx>
#include <BRepCheck_Analyzer.hxx>
#include <BRepGProp.hxx>
#include <BRepLProp_SLProps.hxx>
#include <BRep_Tool.hxx>
#include <GProp_GProps.hxx>
#include <TopExp.hxx>
#include <TopTools_IndexedDataMapOfShapeListOfShape.hxx>
#include <TopoDS.hxx>
#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <set>

namespace judge {

namespace {

/// A place on a border of the result.
struct AtBorder {
  gp_XYZ place, up, out;  // up: normal of the face; out: away from it, along it
};

class Judgement {
 public:
  Judgement(const Walls& iWalls, const TopoDS_Shape& iResult)
      : _isValid(BRepCheck_Analyzer(iResult).IsValid()),
        _walls(iWalls),
        _solid(iWalls.GetMesh()),
        _thickness(iWalls.GetThickness()),
        _thickest(iWalls.GetThickness(0.99)),
        _sag(std::max(1e-4, 0.004 * _thickness)),
        _result(iResult, _sag),
        _root(_result.faces.Extent()) {
    std::iota(_root.begin(), _root.end(), 0);
  }

  Verdict Run(const TopoDS_Shape& iShape) {
    _verdict.faces = _result.faces.Extent(), _verdict.explained = _walls.GetExplained();
    if (_result.triangles.empty()) return _verdict;
    _verdict.isValid = _isValid;
    FindMiddles();
    LookAtFaces();
    LookAtBorders(iShape);
    JoinThroughLumps();
    std::set<int> groups;
    for (int i = 0; i < _verdict.faces; i++) groups.insert(Root(i));
    _verdict.groups = int(groups.size());
    return _verdict;
  }

 private:
  int Root(int i) const { return _root[i] == i ? i : Root(_root[i]); }
  void Unite(int i, int k) { _root[Root(i)] = Root(k); }

  /// Does the result reach the middles of the walls?
  void FindMiddles() {
    std::vector<std::pair<double, double>> offs;
    double all = 0;
    const bool areSpots = _walls.AreSpots();  // then what has a middle has to have the right one
    for (const Walls::Wall& wall : _walls.GetWalls()) {
      if (wall.isBar && !areSpots) continue;
      const double off = wall.OffFrom(_result, _sag);
      if (areSpots && off > 0.5) continue;
      offs.push_back({off, wall.place.area}), all += wall.place.area;
      if (off <= 0.05) _verdict.covered += wall.place.area;
    }
    _verdict.covered = all > 0 ? _verdict.covered / all : 1;
    if (offs.empty()) _verdict.farthest = 0;
    std::sort(offs.begin(), offs.end());
    double sum = 0;
    for (const auto& [off, area] : offs)
      if ((sum += area) >= 0.99 * all) {
        _verdict.farthest = off;
        return;
      }
  }

  /// Does it lie in the matter, and once?
  void LookAtFaces() {
    double all = 0;
    for (const Place& place : Spread(_result, 6000, 10)) {
      all += place.area;
      if (!_walls.IsBesideMiddle(place.at)) _verdict.idle += place.area;
      Mesh::Hit up, down;
      const double above = _solid.Cast(place.at, place.inward, 0, &up);
      const double below = _solid.Cast(place.at, place.inward.Reversed(), 0, &down);
      if (above < 0 || below < 0 || up.normal.Dot(place.inward) <= 0 || down.normal.Dot(place.inward) >= 0) {
        // Through the edge of an inner corner a ray may tell of the face behind that.
        if (_solid.Nearest(place.at) > 0.01 * _thickness && !IsInMatter(place.at) && !IsInBore(place, above, below))
          _verdict.outside += place.area;
        continue;
      }
      if (IsFolded(place, above, below)) _verdict.folded += place.area;
    }
    _verdict.outside /= all, _verdict.folded /= all, _verdict.idle /= all;
  }
  /// A bore along the inside of a plate, with matter of the same wall above and below, does not part it.
  bool IsInBore(const Place& iPlace, double iAbove, double iBelow) const {
    if (iAbove < 0 || iBelow < 0) return false;
    const double up = _solid.Cast(iPlace.at, iPlace.inward, iAbove + _sag),
                 down = _solid.Cast(iPlace.at, iPlace.inward.Reversed(), iBelow + _sag);
    return up > 0 && down > 0 && up + down < 1.5 * _thickest;
  }
  /// Triangles may miss a face by more than they should: then a ray from a place on it meets those of that very place.
  bool IsItself(const Place& iPlace, const Mesh::Hit& iHit, double iLength) const {
    const gp_Pnt there = _result.surfaces[iHit.face].Value(iHit.uv.X(), iHit.uv.Y());
    return iHit.face == iPlace.face && (there.XYZ() - iPlace.at).Modulus() < iLength / 2;
  }
  bool IsFolded(const Place& iPlace, double iAbove, double iBelow) {
    // At the foot of a rib the way leads along the plate that it stands on, to the next rib: that is another wall.
    const double within = iAbove + iBelow > 1.5 * _thickest ? 0 : 0.3 * (iAbove + iBelow);
    const auto isAlong = [&](const Mesh::Hit& hit) {  // else a wall that branches off
      const double cosine = std::abs(hit.normal.Dot(iPlace.inward));
      return cosine > 0.8 && (cosine > 0.995 || !_walls.IsInCorner(iPlace.at));
    };
    for (const auto& [way, most] : {std::pair{iPlace.inward, iAbove}, {iPlace.inward.Reversed(), iBelow}}) {
      Mesh::Hit hit;
      double length = _result.Cast(iPlace.at, way, 5 * _sag, &hit);
      if (length > 0 && IsItself(iPlace, hit, length)) length = _result.Cast(iPlace.at, way, length + _sag, &hit);
      if (length <= 0 || length >= most) continue;
      if (length > 1.5 * _thickness) _throughLumps.push_back({iPlace.face, hit.face});
      if (length < within && isAlong(hit)) return true;
    }
    // Nearer than the rays see.
    const double height = std::min(6 * _sag, 0.4 * std::min(iAbove, iBelow));
    Mesh::Hit hit;
    const double length = _result.Cast(iPlace.at - iPlace.inward * height, iPlace.inward, 0, &hit);
    return length > 0 && length < 2 * height && hit.face != iPlace.face && isAlong(hit);
  }

  void LookAtBorders(const TopoDS_Shape& iShape) {
    TopTools_IndexedDataMapOfShapeListOfShape atEdge;
    TopExp::MapShapesAndAncestors(iShape, TopAbs_EDGE, TopAbs_FACE, atEdge);
    double all = 0;
    for (int i = 1; i <= atEdge.Extent(); i++) {
      const TopoDS_Edge& edge = TopoDS::Edge(atEdge.FindKey(i));
      if (BRep_Tool::Degenerated(edge)) continue;
      TopTools_IndexedMapOfShape faces;
      for (const TopoDS_Shape& face : atEdge(i)) faces.Add(face);
      const int first = _result.faces.FindIndex(faces(1)) - 1;
      for (int k = 2; k <= faces.Extent(); k++) Unite(_result.faces.FindIndex(faces(k)) - 1, first);
      if (faces.Extent() > 1 || BRep_Tool::IsClosed(edge, TopoDS::Face(faces(1)))) continue;
      GProp_GProps length;
      BRepGProp::LinearProperties(edge, length);
      all += length.Mass();
      const int many = std::clamp(int(length.Mass() / std::max(_thickness, 1e-3)), 4, 40);
      for (int k = 0; k < many; k++) LookAtBorder(edge, first, (k + 0.5) / many, length.Mass(), length.Mass() / many);
    }
    if (all > 0) _verdict.openInside /= all, _verdict.pierced /= all;
  }

  bool FindFrame(const TopoDS_Edge& iEdge, int iFace, double iShare, AtBorder& oAt) const {
    const BRepAdaptor_Curve curve(iEdge);
    gp_Pnt place;
    gp_Vec along;
    curve.D1(curve.FirstParameter() + iShare * (curve.LastParameter() - curve.FirstParameter()), place, along);
    oAt.place = place.XYZ();
    double first, last;
    const Handle(Geom2d_Curve) way =
        BRep_Tool::CurveOnSurface(iEdge, TopoDS::Face(_result.faces(iFace + 1)), first, last);
    if (way.IsNull() || along.Magnitude() < 1e-12) return false;
    const gp_Pnt2d uv = way->Value(first + iShare * (last - first));
    BRepLProp_SLProps local(_result.surfaces[iFace], uv.X(), uv.Y(), 1, 1e-9);
    if (!local.IsNormalDefined()) return false;
    oAt.up = local.Normal().XYZ(), oAt.out = along.XYZ().Crossed(oAt.up).Normalized();
    const gp_XYZ step = oAt.out * (0.1 * _thickness);
    if (_result.Nearest(oAt.place + step) < _result.Nearest(oAt.place - step)) oAt.out.Reverse();
    return true;
  }

  void LookAtBorder(const TopoDS_Edge& iEdge, int iFace, double iShare, double iWhole, double iLength) {
    AtBorder at;
    const bool hasFrame = FindFrame(iEdge, iFace, iShare, at);
    // The sloped edge of a gusset goes down into the wall that it stands on, and so crosses the skin of that.
    const BRepAdaptor_Curve curve(iEdge);
    const auto isAtSkin = [&](double way) {
      const double share = iShare + way * _thickness / iWhole;
      const gp_Pnt place = curve.Value(std::lerp(curve.FirstParameter(), curve.LastParameter(), share));
      return share > 0 && share < 1 && _solid.Nearest(place.XYZ()) <= 0.1 * _thickness + _sag;
    };
    const gp_XYZ behind = at.place + at.out * (0.25 * _thickness);
    if (isAtSkin(0)) {
      if (hasFrame && ComesOutOfSide(at) && isAtSkin(0.3) && isAtSkin(-0.3)) _verdict.pierced += iLength;
      if (hasFrame && IsInMatter(behind) && EndsInLump(at)) _inLumps.push_back({behind, iFace});  // at its foot
      return;
    }
    if (!IsInMatter(at.place)) return;
    if (hasFrame && EndsShort(at, iFace)) {
      _verdict.openInside += iLength;
      return;
    }
    if (hasFrame && EndsInLump(at)) {
      _inLumps.push_back({behind, iFace});
      return;
    }
    // A rib higher than the middle of the wall it meets ends in its corner.
    const double reach = _thickness / iWhole;
    if ((iShare < reach && isAtSkin(1)) || (iShare > 1 - reach && isAtSkin(-1))) return;
    if (iWhole >= 0.75 * _thickness) _verdict.openInside += iLength;
  }

  bool IsInMatter(const gp_XYZ& iPlace) const {
    Mesh::Hit hit;
    const gp_XYZ any = gp_XYZ(0.1234, 0.7345, 0.6673).Normalized();
    return _solid.Cast(iPlace, any, 0, &hit) > 0 && hit.normal.Dot(any) > 0;
  }

  /// At a rim the matter ends, too; at the side of a wall it goes on above and below.
  bool ComesOutOfSide(const AtBorder& iAt) const {
    const gp_XYZ within = iAt.place - iAt.out * (0.1 * _thickness);
    const double above = _solid.Cast(within, iAt.up, 0), below = _solid.Cast(within, iAt.up.Reversed(), 0);
    if (above > 0 && below > 0 && above + below < std::max(2 * _thickness, 1.5 * _thickest))
      return false;  // of a thick wall
    int sides = 0;
    const double beyond = _thickest / 2 + 0.3 * _thickness;  // where the rim of no wall is
    for (const double height : {-beyond, beyond}) {
      const gp_XYZ from = iAt.place + iAt.up * height + iAt.out * (0.3 * _thickness);
      const double in = _solid.Cast(from, iAt.out.Reversed(), 0);
      if (in < 0 || std::abs(in - 0.3 * _thickness) > 0.15 * _thickness) continue;
      const double through = _solid.Cast(from, iAt.out.Reversed(), in + 0.05 * _thickness);
      sides += through > 0 && through - in < 2 * _thickness;
    }
    return sides == 2;
  }

  /// Just before another face of the result, which it should meet, or on it without a joint: the meshes of the two
  /// would not hold together. An edge that slopes to it meets it at its end.
  bool EndsShort(const AtBorder& iAt, int iFace) const {
    Mesh::Hit hit;
    const double step = 4 * _sag;  // back, to see what touches
    const double gap = _result.Cast(iAt.place - iAt.out * step, iAt.out, step / 2, &hit);
    return gap > 0 && gap < step + 0.25 * _thickness && hit.face != iFace && std::abs(hit.normal.Dot(iAt.out)) > 0.97;
  }

  /// A lead may be much thinner than the walls of the body that it ends in. No more than the usual thickness.
  double ThicknessOfNearest(const gp_XYZ& iPlace) const {
    double least = std::numeric_limits<double>::max(), thickness = _thickness;
    for (const Walls::Wall& wall : _walls.GetWalls())
      if (const double way = (wall.middle - iPlace).SquareModulus(); !wall.isBar && way < least)
        least = way, thickness = wall.thickness;
    return std::min(thickness, _thickness);
  }

  /// Where no wall goes on behind, or the matter there is thicker than a wall, across and straight on.
  bool EndsInLump(const AtBorder& iAt) const {
    const double own = ThicknessOfNearest(iAt.place);
    const bool goesOn = std::any_of(_walls.GetWalls().begin(), _walls.GetWalls().end(), [&](const Walls::Wall& wall) {
      const gp_XYZ way = wall.middle - iAt.place;
      const double reach = 0.75 * (wall.thickness + own);
      return !wall.isBar && way.SquareModulus() < reach * reach && way.Dot(iAt.out) > 0.1 * _thickness;
    });
    if (!goesOn) return true;
    const gp_XYZ behind = iAt.place + iAt.out * (0.25 * _thickness);
    const double across =
        std::max(0., _solid.Cast(behind, iAt.up, 0)) + std::max(0., _solid.Cast(behind, iAt.up.Reversed(), 0));
    return std::min(across, _solid.Cast(iAt.place, iAt.out, 0)) > 1.5 * _thickness;
  }

  /// Walls that end in the same lump need no other joint, also where its matter goes round a recess.
  void JoinThroughLumps() {
    for (const auto& [one, other] : _throughLumps) Unite(one, other);
    std::vector<gp_XYZ> places = _walls.GetLumps();
    std::vector<int> faces(places.size());
    for (int& face : faces) face = int(_root.size()), _root.push_back(face);
    for (const auto& [place, face] : _inLumps) places.push_back(place), faces.push_back(face);
    for (size_t i = 0; i < _walls.GetLumps().size(); i++) {  // or they go on through it
      gp_XYZ at;
      if (_result.Nearest(places[i], &at, _thickest) < 0) continue;
      const gp_XYZ way = at - places[i];
      const double length = way.Modulus();
      Mesh::Hit hit;
      if (length < 1e-9 || _result.Cast(places[i], way / length, length - _sag, &hit) > length + _sag || hit.face < 0)
        continue;
      const double free = _solid.Cast(places[i], way / length, 0);
      if (free < 0 || free > length) Unite(faces[i], hit.face);
    }
    for (size_t i = places.size(); i-- > 0;)
      for (size_t k = 0; k < i; k++) {
        if (Root(faces[i]) == Root(faces[k])) continue;
        const gp_XYZ way = places[k] - places[i];
        const double length = way.Modulus();
        if (length < 1e-9) continue;
        const double free = _solid.Cast(places[i], way / length, 0);
        if (free < 0 || free > length) Unite(faces[i], faces[k]);
      }
  }

  const bool _isValid;  // asked before it gets triangles: where two edges nearly meet these may stray from one
  const Walls& _walls;
  const Mesh& _solid;
  const double _thickness, _thickest, _sag;
  const Mesh _result;
  std::vector<int> _root;                          // of the group of each face, then of places in lumps
  std::vector<std::pair<int, int>> _throughLumps;  // faces that see each other through something thick
  std::vector<std::pair<gp_XYZ, int>> _inLumps;    // where borders end in something thick
  Verdict _verdict;
};

}  // namespace

Verdict Judge(const Walls& iWalls, const TopoDS_Shape& iResult) {
  return iResult.IsNull() ? Verdict() : Judgement(iWalls, iResult).Run(iResult);
}

}  // namespace judge
