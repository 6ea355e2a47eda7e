#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Bnd_Box.hxx>
#include <array>
#include <vector>

#include "Grow/SkinBorder.h"
#include "Grow/SkinSide.h"

namespace skins {

/// A stretch of one border's rail, between two shares; the ends are numbers of nodes.
struct OutlinePiece {
  int border;
  double from, to;
  int start, end;
};

/// The outline of all that lies within a length of a run of neighbouring border edges.
///
/// All rails are cut where they cross, pieces nearer than the length to an old border are dropped, the rest is chained.
/// So notches fill up, short edges vanish, and a bay whose mouth closes leaves a loop of its own.
/// Throws Standard_Failure when no outline comes out.
class Outline {
 public:
  Outline(const SurfacePtr& iSurface, double iLength) : _surface(iSurface), _length(iLength) {}

  /// The sides bound a run that is a part of its loop; both are null when it is the whole loop.
  void Trace(const std::vector<Border>& iRun, int iFace, const Side* iBegin, const Side* iEnd);

  std::vector<Border> borders;  // the run, with a pivot at each corner that is turned about
  std::vector<OutlinePiece> pieces;
  std::vector<std::vector<OutlinePiece>> bays;
  double beginLength = 0, endLength = 0;  // where the outline meets the sides

 private:
  struct Rail {
    std::vector<double> shares, cuts;
    std::vector<gp_Pnt2d> places;
    Bnd_Box box;
    bool turnsBack = false;
  };
  struct Corner {
    int first, next;
    Meeting meeting;
  };
  struct Fence {  // beyond its side the border next to it covers nothing
    int border = -1;
    gp_Pnt2d foot, tip;
    double sign = 1;
    bool Excludes(int iBorder, gp_Pnt2d iPlace) const;
  };

  void Append(const Border& iBorder, double iFrom);
  void JoinCorners(const std::vector<Border>& iRun);
  double StopAt(const Side& iSide, int iFace, bool iAtEnd);
  double DistanceToBorder(int iBorder, gp_Pnt2d iPlace) const;
  bool IsFar(gp_Pnt2d iPlace) const;
  void SampleRails();
  std::vector<double> CuspsOf(int iBorder) const;
  void CutCrossings();
  void CutSegments(int iFirst, size_t iFirstSegment, int iSecond, size_t iSecondSegment);
  int NodeAt(gp_Pnt2d iPlace);
  void KeepFarPieces();
  void PruneDeadEnds();
  gp_Vec Heading(const OutlinePiece& iPiece, bool iAtEnd) const;
  std::vector<OutlinePiece> Chain(int iFirst, int iGoal, std::vector<bool>& ioUsed) const;
  void ChainPieces();
  void JoinStretches();

  SurfacePtr _surface;
  double _length;
  bool _closed = false;
  int _first = 0, _last = 0;                // the borders between both sides
  std::vector<double> _from, _to;           // the stretch of each rail
  std::vector<std::vector<gp_Pnt2d>> _old;  // places on each border
  std::vector<Corner> _innerCorners;
  std::array<Fence, 2> _fences;
  std::vector<Rail> _rails;
  int _crossings = 0;
  std::vector<gp_Pnt> _nodes;
  std::vector<OutlinePiece> _kept;
};

}  // namespace skins
