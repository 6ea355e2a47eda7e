#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <BRep_Tool.hxx>
#include <Geom2d_Curve.hxx>
#include <Geom_Plane.hxx>
#include <cmath>
#include <limits>
#include <map>
#include <memory>
#include <optional>
#include <set>

#include "Fillet/Ball/RollingBall.h"
#include "Fillet/Skin/FilletChain.h"
#include "Ground/EdgeFitting.h"
#include "Operators/Rules/FaceRoom.h"

namespace fillets {

/// Newton on two unknowns, with slopes by differences: where f vanishes near the start. Where two tangent edges of a
/// chain meet, f may jump by a trifle; then the last steps do not get shorter than that.
template <class Function>
bool SolveTwo(const Function& f, double& x, double& y, double stepX, double stepY) {
  double rest = 1e300;
  for (int i = 0; i < 20; i++) {
    const gp_XY at = f(x, y);
    const gp_XY dx = (f(x + stepX, y) - at) / stepX, dy = (f(x, y + stepY) - at) / stepY;
    const double det = dx.X() * dy.Y() - dx.Y() * dy.X();
    if (!(std::abs(det) > 1e-12 * dx.Modulus() * dy.Modulus())) return false;
    const double a = (at.X() * dy.Y() - at.Y() * dy.X()) / det, b = (dx.X() * at.Y() - dx.Y() * at.X()) / det;
    x -= a, y -= b;
    rest = std::max(std::abs(a / stepX), std::abs(b / stepY));
    if (!(rest < 1e8)) return false;  // nowhere near
    if (rest < 1e-3) break;
  }
  return rest < 0.2;
}

/// An edge as a face sees it.
struct Border {
  Border(const TopoDS_Edge& iEdge, const TopoDS_Face& iFace);
  gp_XY At(double t) const { return curve->Value(t).XY(); }
  gp_XY Start() const { return At(first); }
  gp_XY End() const { return At(last); }
  double first, last;
  Handle(Geom2d_Curve) curve;
};

/// The face on the other side of an edge.
int Beyond(const Skin& iSkin, const TopoDS_Edge& iEdge, int iFace);

/// From a point to an edge, which goes on straight beyond its ends, and the share of the edge before its foot.
double DistanceTo(const BRepAdaptor_Curve& iCurve, const gp_Pnt& iPoint, double& oShare);

/// The room over a face from a share of one of its edges to another one.
QORFaceRoom RoomAcross(const Skin& iSkin, int iFace, const TopoDS_Edge& iEdge, double iShare,
                       const TopoDS_Edge& iAcross);

/// How far from its edge a fillet ends on the faces beside it.
double ReachOf(const Skin& iSkin, const TopoDS_Edge& iEdge, double iRadius);

/// Where a face has its vertex. On a closed surface BRep_Tool::Parameters may answer a period away from the face.
gp_XY PlaceOf(const TopoDS_Vertex& iVertex, const TopoDS_Face& iFace);
/// The same without a walk along all of the border.
gp_XY PlaceOf(const Skin& iSkin, const TopoDS_Vertex& iVertex, int iFace);

/// An edge that goes on beyond its ends, where its faces would meet if they were larger.
class LongEdge {
 public:
  LongEdge(const TopoDS_Edge& iEdge, const std::vector<int>& iFaces, const std::vector<Border>& iBorders,
           const std::vector<Support>& iSupports)
      : _edge(iEdge),
        _faces(iFaces),
        _curve(BRep_Tool::Curve(iEdge, _first, _last)),
        _borders(iBorders),
        _supports(iSupports) {}
  double GetFirst() const { return _first; }
  double GetLast() const { return _last; }
  gp_Pnt At(double iParameter) const;
  gp_Pnt2d PlaceOn(int iFace, double iParameter) const;

 private:
  gp_Pnt Find(double t, std::array<gp_XY, 2>& uv) const;
  gp_Pnt Look(double t, std::array<gp_XY, 2>& uv) const;
  bool AreTangent(const std::array<gp_XY, 2>& uv) const;
  bool Onward(double t, std::array<gp_XY, 2>& uv) const;

  TopoDS_Edge _edge;
  double _first, _last;
  std::vector<int> _faces;
  Handle(Geom_Curve) _curve;
  std::vector<Border> _borders;
  std::vector<Support> _supports;
  // Searches ask for a place several times in a row, and mostly beyond one end.
  struct Found {
    double at = std::numeric_limits<double>::quiet_NaN();
    gp_Pnt point = {};
    std::array<gp_XY, 2> uv = {};
  };
  mutable Found _found;
  mutable std::array<std::optional<bool>, 2> _isSmooth;  // at its ends
};

/// The faces of a skin with as much room beyond their borders as a strip may need.
class Surroundings {
 public:
  Surroundings(const Skin& iSkin, double iReach) : _skin(iSkin), _reach(iReach) {}
  const TopoDS_Face& Face(int iNumber) const { return _skin.GetFace(iNumber); }
  const Support& Long(int iFace) const;
  LongEdge Long(const TopoDS_Edge& iEdge) const;
  /// The surface on which new edges of a face lie: the longer one when the face grows.
  Handle(Geom_Surface) SurfaceOf(int iFace) const;
  void Grow(int iFace) { _grown.insert(iFace); }
  bool Grows(int iFace) const { return _grown.count(iFace) > 0; }

 private:
  const Skin& _skin;
  double _reach;
  mutable std::map<int, Support> _long;
  std::set<int> _grown;
};

/// The edge along a way that lies on all the given surfaces, with a tolerance that stands any check.
TopoDS_Edge Fitted(const std::vector<skins::OnSurface>& iWays, double iFrom, double iTo, const TopoDS_Vertex& iStart,
                   const TopoDS_Vertex& iEnd);
/// The same where the two surfaces are tangent. EncodeRegularity does not always see that.
TopoDS_Edge FittedSmooth(const std::vector<skins::OnSurface>& iWays, double iFrom, double iTo,
                         const TopoDS_Vertex& iStart, const TopoDS_Vertex& iEnd);
/// The plane of a flat face in which a strip ends. Its normal points out of the material.
class FlatWall {
 public:
  FlatWall(const gp_Pnt& iPoint, const gp_Dir& iOut) : _plane(iPoint, iOut), _surface(new Geom_Plane(_plane)) {}
  const gp_Pln& GetPlane() const { return _plane; }
  const Handle(Geom_Surface) & GetSurface() const { return _surface; }
  gp_Pnt2d PlaceOf(const gp_Pnt& iPoint) const;
  /// The line in which it cuts a face, from one vertex with its place there to another.
  TopoDS_Edge Cut(const Surroundings& iAround, int iFace, const gp_XY& iFrom, const gp_XY& iTo,
                  const TopoDS_Vertex& iStart, const TopoDS_Vertex& iEnd) const;
  /// The same where no face stands in the plane: a border of the face alone.
  TopoDS_Edge Part(const Surroundings& iAround, int iFace, const gp_XY& iFrom, const gp_XY& iTo,
                   const TopoDS_Vertex& iStart, const TopoDS_Vertex& iEnd) const;

 private:
  std::function<gp_Pnt2d(double)> LineOn(const Handle(Geom_Surface) & iSupport, const gp_XY& iFrom, const gp_XY& iTo,
                                         const gp_Pnt& iStart, const gp_Pnt& iEnd) const;

  gp_Pln _plane;
  Handle(Geom_Surface) _surface;
};

/// Widens the tolerance to what the edge's curves really keep to on these surfaces.
void Measure(const TopoDS_Edge& iEdge, const std::vector<Handle(Geom_Surface)>& iSurfaces);

/// On an edge, as exact as that.
TopoDS_Vertex VertexOn(const TopoDS_Edge& iEdge, double iParameter);

/// A border of no length between two places of a strip: where it ends in a tip, or turns on the spot.
TopoDS_Edge PointOn(const Handle(Geom_Surface) & iStrip, const gp_Pnt2d& iFrom, const gp_Pnt2d& iTo,
                    const TopoDS_Vertex& iTip);

}  // namespace fillets
