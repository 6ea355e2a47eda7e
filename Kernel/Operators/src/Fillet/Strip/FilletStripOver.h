#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/Ball/FilletPatch.h"
#include "Fillet/Skin/FilletLines.h"
#include "Fillet/Skin/FilletSurgery.h"
#include "Fillet/Strip/FilletStrip.h"

namespace fillets {

/// A face that is lower than the ball in places, or several in a row: there the ball leaves them over their border and
/// comes back. As long the strip ends on the faces behind that border.
struct Overrun {
  std::vector<int> faces;
  std::vector<TopoDS_Edge> gates = {};  // between them: the strip covers these
  /// The edges that are covered, in the order of the ball, at least in part.
  struct Piece {
    TopoDS_Edge edge;
    int beyond;
    std::array<double, 2> at;  // on the edge
  };
  std::vector<Piece> pieces;
  /// Where the strip ends on the face behind each piece: between a point and the next one.
  struct Point {
    double place, across;  // on the strip
    TopoDS_Vertex vertex;
  };
  std::vector<Point> points;
  std::array<int, 2> rails;  // in which the ball leaves the face and comes back
  struct Cut {
    TopoDS_Edge edge;  // between two faces behind the border
    TopoDS_Vertex vertex;
    double at;
    TopoDS_Vertex corner;  // where it ends now
  };
  std::vector<Cut> cuts;

  bool HasGate(const TopoDS_Edge& iEdge) const;

  bool Covers(int iJoint) const { return rails[0] < iJoint && iJoint <= rails[1]; }  // the start of that rail
  size_t PieceAt(double iPlace) const;
  const Point* PointAt(double iPlace) const;  // between two pieces, null = there is none
};

/// One border of a strip while the ball lies against the same face. Without a patch it turns there.
struct Rail {
  const Patch* patch;
  int face;
  double from, to;
  TopoDS_Edge gate = {};  // from the face before, if the ball passes it beyond its end
  double round = 0;       // how much farther the places are than on the patch: the ball has come round a ring
};

/// Where the border of a strip crosses an edge of its face.
struct Passage {
  TopoDS_Edge edge;
  double place, at;
  int rail;
};
/// In the order of the ball. Edges at the ends of the chain do not count: they are for the ends of the strip.
std::vector<Passage> FindPassages(const Skin& iSkin, const Chain& iChain, const std::vector<Rail>& iRails, int iSide);

/// All such places of one border. None where the strip begins or ends beyond its face: other faces cut it off there. On
/// a ring, one over its start comes twice: as it ends, with a first rail below 0, and as it begins.
std::vector<Overrun> FindOverruns(const Skin& iSkin, const Surroundings& iAround, const Chain& iChain,
                                  const std::vector<Rail>& iRails, int iSide);

/// Where a line runs through a strip: place, across, parameter. It is looked for from a start near it.
bool MeetLine(const Patch& iPatch, const LongEdge& iLine, std::array<double, 3>& ioAt);

/// Where a strip meets a face: place and across, and on the face. It is looked for square to a way over the strip.
/// Where both end in the same plane and bend away from each other, it lies half way between their borders.
struct FaceMeeting {
  gp_XY onStrip, uv;
};
FaceMeeting MeetFace(const Patch& iPatch, const Handle(Geom_Surface) & iSurface, const FaceMeeting& iNear,
                     const gp_XY& iWay, bool iIsSmooth = false);

/// Takes the covered parts out of the edges. The faces that lie between strip and edge may fall into several.
class Parting {
 public:
  Parting(const Skin& iSkin, const std::vector<Overrun>& iOverruns) : _skin(iSkin), _overruns(iOverruns) {}
  void Cut(Surgery& ioSurgery);
  void Finish(Change& ioChange) const;  // after the surgery

 private:
  void CutEdge(const TopoDS_Edge& edge, Surgery& surgery);

  const Skin& _skin;
  const std::vector<Overrun> _overruns;
  struct Parted {
    TopoDS_Edge edge;
    std::vector<TopoDS_Edge> parts;
  };
  std::vector<Parted> _parted;
};

}  // namespace fillets
