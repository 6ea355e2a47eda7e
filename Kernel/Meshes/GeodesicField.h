#pragma once
#include <map>
#include <vector>

#include "Base/Export.h"

/// Exact distances over a triangle mesh from a guide that runs along its sides. Straight ways are followed from
/// triangle to triangle as if these were laid flat; where a hole or a saddle stands in the way, they bend round its
/// corner.
///
///   const QORGeodesicField field(mesh, {4, 7, 9}, 20);  // vertices of the guide; nothing is asked beyond 20
///   if (field.GetDistance(12) <= 20) …
///
/// Everything counts from 0. Side 3 t + k leads from corner k of triangle t to its next one.
class QORExport QORGeodesicField {
 public:
  /// A surface whose neighbours run through their common side in opposite senses. It need not be connected.
  struct Mesh {
    int nbVertices = 0;
    std::vector<int> corners;     // three a triangle
    std::vector<double> lengths;  // by side; may be longer than the chords, where the sides stand for arcs
    std::vector<int> stops;       // vertices round which no way turns, though the mesh is open there
    /// Sides along the guide that stand for arcs of it: how far the middle of the arc reaches into their triangle, less
    /// than 0 where it lies beyond the side. Ways begin square to the arc.
    std::map<int, double> bows;

    /// The same side in the other triangle, −1 at a border.
    std::vector<int> FindTwins() const;
  };

  /// Where on the guide a way begins: square to it on its left or right, or beyond its start or end.
  enum Origin : char { Nowhere, Left, Right, BeforeStart, BehindEnd };

  /// The shortest way to a place, and the point or direction from which it comes, seen in the plane of the triangle:
  /// corner 0 at the origin, side 0 along x.
  struct Way {
    double distance = Endless;
    double foot = 0;  // length along the guide
    Origin origin = Nowhere;
    int corner = -1;        // vertex round which the way comes last
    bool parallel = false;  // one of many side by side; else from the point
    double x = 0, y = 0, start = 0;
    bool converges = false;  // towards the point, where ways from a hollow arc of the guide meet
    /// As long as ways come from there: the distance of another place in the plane, and its direction of growth.
    double Continue(double iX, double iY, double& oAlongX, double& oAlongY) const;
  };
  static constexpr double Endless = 1e100;

  /// The guide is closed when it ends with its first vertex. Consecutive vertices that no side joins raise an error.
  /// Triangles that hold a place at the largest distance are reached as a whole, unless that is not wanted: where some
  /// are long it means all of the mesh.
  QORGeodesicField(Mesh iMesh, const std::vector<int>& iGuide, double iMost, bool iWholeTriangles = true);

  const Mesh& GetMesh() const { return _mesh; }
  int GetTwin(int iSide) const { return _twins[iSide]; }
  double GetLengthOfGuide() const { return _lengthOfGuide; }
  bool IsGuideClosed() const { return _closed; }
  double GetDistance(int iVertex) const { return _vertices[iVertex].distance; }
  /// At a place in the plane of a triangle.
  Way GetWay(int iTriangle, double iX, double iY) const;
  /// At a share of a side, seen from its triangle.
  Way GetWayOnSide(int iSide, double iShare) const;
  void GetPlace(int iTriangle, const double iWeights[3], double& oX, double& oY) const;
  void GetWeights(int iTriangle, double iX, double iY, double oWeights[3]) const;

 private:
  /// Straight ways that enter a triangle through a stretch of one of its sides. The side lies along x, its triangle
  /// above.
  struct Window {
    int side;
    double from, to;
    bool parallel;
    double x, y,
        start;  // the point from which they come and its own distance; or their direction, and the distance at 0
    double footFrom, footTo;
    Origin origin;
    int corner;
    bool converges = false;  // they run towards the point
    double At(double iPlace) const;
    double EntryTo(double iX, double iY) const;  // where the way to a place above the side crosses it
  };
  struct Vertex {
    double distance = Endless, foot = 0;
    Origin origin = Nowhere;
    bool bends = false;  // ways may turn round it: more than flat, or a hollow corner of the border
    int side = -1;       // one that leaves it; at a border the first counter-clockwise
  };
  struct Apex {
    double x, y;
  };
  struct Event;
  struct Spreading;

  Mesh _mesh;
  std::vector<int> _twins;
  std::vector<Apex> _apexes;  // of the third corner, by side
  std::vector<Vertex> _vertices;
  std::vector<Window> _windows;
  struct Opening {
    double from, to;
    int window;
  };
  struct Holder {
    double distance = Endless, entry = 0;
  };
  std::vector<Holder> _holders;                 // by side: of the shortest way through it to the third corner
  std::vector<std::vector<Opening>> _openings;  // by side: of the windows that count
  std::vector<Origin> _aroundCorners;  // by side that leaves a vertex of the guide: of ways that begin in that vertex
  double _lengthOfGuide = 0;
  bool _closed = false;

  static int Next(int iSide) { return iSide % 3 == 2 ? iSide - 2 : iSide + 1; }
  static int Previous(int iSide) { return iSide % 3 == 0 ? iSide + 2 : iSide - 1; }
  int From(int iSide) const { return _mesh.corners[iSide]; }
  int To(int iSide) const { return _mesh.corners[Next(iSide)]; }
  double AngleAt(int iSide) const;  // of the triangle at the start of the side
  void Measure();
};
