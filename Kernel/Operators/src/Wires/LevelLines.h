#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Vertex.hxx>
#include <map>
#include <utility>
#include <vector>

#include "Wires/GuideField.h"

namespace skins {

/// A line at one distance from the guide, which runs like the guide. It ends where the skin does, where it would come
/// nearer to another part of the guide, or square to the end of an open guide.
struct LevelLine {
  QORShapes edges;  // in travel order; each lies on one face and is smooth
  bool closed = false;
  bool isLaid = true;                // the faces carry all edges; else no curve keeps to one of them
  double footFrom = 0, footTo = 0;   // lengths along the guide
  TopoDS_Edge borderFrom, borderTo;  // on which it ends, null inside the skin
};

/// Whatever the guide is like, its corners, holes of the skin, and places where the guide bends too sharply need no
/// code of their own: no line ever runs back on itself.
class LevelLines {
 public:
  explicit LevelLines(const GuideField& iField) : _field(iField) {}

  /// Left and right as the faces are oriented in the skin. Sorted along the guide. With round ends a line goes on round
  /// the ends of an open guide.
  std::vector<LevelLine> At(double iDistance, bool iOnLeft, bool iHasRoundEnds = false);

  /// Each cell that was made, and the cell of the skin that carries it.
  const std::vector<std::pair<TopoDS_Shape, TopoDS_Shape>>& GetLyingOn() const { return _lyingOn; }

 private:
  struct End {
    gp_XY place;         // in the plane of the triangle
    int side = -1;       // of the mesh on which it lies, −1 inside the triangle
    double share = 0;    // of that side
    double foot = 0;     // length along the guide
    gp_Vec grows = {};   // in space: where the distance does
    bool turns = false;  // the line goes on in another direction
  };
  /// Straight through one triangle.
  struct Step {
    int triangle;
    End from, to;
    QORGeodesicField::Origin origin = QORGeodesicField::Nowhere;
    int corner = -1;  // of the guide, round which it runs; −1 beside a side
    gp_XY Way() const { return to.place - from.place; }
  };
  using Steps = std::vector<Step>;
  struct Walk {
    Steps steps;
    bool closed;
  };

  const GuideField& _field;
  double _distance = 0;
  struct Crossings {
    int level = 0, count = 0;
    double shares[2] = {};
  };
  std::vector<Crossings> _crossings;             // by side; of two the lower one
  int _level = 0;                                // number of the last distance
  std::map<int, GeomAdaptor_Surface> _surfaces;  // by face
  bool _inSpace = false;                         // edges get no curves on the faces
  std::vector<std::pair<TopoDS_Shape, TopoDS_Shape>> _lyingOn;

  struct Crossing {
    int side;
    double share;
    bool rises;   // the distance, along the side
    int partner;  // to which a line leads
    bool done;
  };
  struct Cell {
    int triangle;
    std::vector<Crossing> points;
  };
  double ShareBetween(int iSide, double iFrom, double iTo) const;
  const Crossings& CrossingsOn(int iSide);
  Cell MakeCell(int iTriangle);
  std::vector<Walk> TraceWhole();
  std::vector<Walk> Trace(bool& oTorn);
  gp_XY OnSide(int iSide, double iShare) const;
  void Add(const Step& iStep, Steps& ioSteps, int iHalvings = 0) const;
  bool FindMiddle(const Step& iStep, bool iInside, gp_XY& oPlace) const;
  enum Course { Straight, Bends, MayTurn, Turns };
  Course FindTurn(const Step& iStep, const QORGeodesicField::Way& iFirst, const QORGeodesicField::Way& iLast,
                  gp_XY& oPlace) const;
  bool Meet(const QORGeodesicField::Way& iOne, const QORGeodesicField::Way& iOther, double iSize, gp_XY& ioPlace) const;
  gp_XY AtLevel(int iTriangle, gp_XY iPlace) const;
  gp_XY FindChange(const Step& iStep, const QORGeodesicField::Way& iFirst) const;
  bool GoStraight(Step iStep, End iTo, gp_XY& ioCarried, Steps& ioSteps) const;
  int CornerOf(const QORGeodesicField::Way& iWay) const;

  /// Steps on one face without a turn; some may go just beside it.
  struct Stretch {
    int face;  // rank
    Steps steps;
    std::vector<double> lengths;  // up to the start of each, then the whole
    void Measure();
    gp_Pnt2d PlaceAt(const LevelLines& iLines, const GeomAdaptor_Surface& iSurface, double iLength) const;
  };
  double TurnBetween(const Step& iStep, const Step& iNext) const;
  bool TurnsBetween(const Step& iStep, const Step& iNext) const;
  std::vector<Stretch> CutAtEdges(const Walk& iWalk) const;
  void StayOnFaces(std::vector<Stretch>& ioStretches);
  const GeomAdaptor_Surface& SurfaceOf(int iFace);
  TopoDS_Edge BorderAt(const End& iEnd) const;
  LevelLine MakeLine(const Walk& iWalk);
  gp_Pnt PointOnEdge(int iTriangle, const End& iEnd) const;
  TopoDS_Vertex MakeVertex(int iTriangle, const End& iEnd);
  void MakeEdges(const Stretch& iStretch, double iFrom, double iTo, const TopoDS_Vertex& iStart,
                 const TopoDS_Vertex& iEnd, QORShapes& ioEdges);
};

}  // namespace skins
