#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <optional>
#include <span>
#include <vector>

#include "Grow/SkinBorder.h"
#include "Grow/SkinSide.h"

namespace skins {

/// A stretch of one border's rail, between two shares.
struct OutlinePiece {
  int border;
  double from, to;
};

/// Neighbouring borders of a loop that grow, and those after them that stay.
struct OutlineRun {
  std::vector<Border> grown, kept;
  const Side *begin = nullptr, *end = nullptr;  // what bounds the strip; both are null when the run is the whole loop

  // What Trace finds.
  double beginLength = 0, endLength = 0;        // where the sides end
  std::vector<OutlinePiece> pieces;             // from the end of `begin`; none when both sides meet
  int goal = -1;                                // the run at the end of whose strip they arrive, mostly this one
  bool joinsBefore = false, joinsNext = false;  // the sides beside the borders between two runs meet in front of them
};

/// The outline of a loop whose borders grow by a length: it encloses all that lies within that length of them.
///
/// Rails, sides and the borders that stay form one closed line. It crosses itself in notches, and where a border is
/// bent more than the length. How often it winds round a place tells whether that is covered; the outline has covered
/// places on its left and free ones on its right. So notches fill up, short edges vanish, and a bay whose mouth closes
/// leaves a ring of its own. This is decided on chains of straight segments, which leave no doubt; only the ends of the
/// pieces found are then computed exactly.
class Outline {
 public:
  /// What lies near the side of a strip on its far side: nothing goes over a fence; else a strip that comes from
  /// elsewhere may, and the side ends at it.
  enum Sides { Fences, Lines };
  Outline(const SurfacePtr& iSurface, int iFace, double iLength, Sides iSides)
      : _surface(iSurface), _face(iFace), _length(iLength), _sides(iSides) {}

  /// Throws Standard_Failure when no outline comes out.
  void Trace(const std::vector<OutlineRun>& iLoop);

  std::vector<OutlineRun> runs;
  std::vector<Border> borders;                   // all that grow, with a pivot at each corner that is turned about
  std::vector<std::vector<OutlinePiece>> rings;  // closed outlines; a hole that closes up leaves none

  // After a failure: the borders to blame, where they are known, and the sides that may lead another way.
  std::vector<TopoDS_Edge> faulty;
  std::vector<const Side*> faultySides;

 private:
  struct Cut {
    double position;  // number of the segment and share of it
    int node;
  };
  struct Line {
    enum Kind { Rail, Begin, End, Old, Corner } kind;
    int number;  // of the border, or of the run that the side bounds
    std::vector<double> shares;
    std::vector<gp_Pnt2d> places;
    int start = -1, end = -1;  // nodes
    std::vector<Cut> cuts = {};
    bool IsNew() const { return kind == Rail || kind == Begin || kind == End; }
  };
  struct Segment {
    gp_Pnt2d from, to;
    int line, rank;
  };
  struct Stretch {  // of a line, between two nodes
    int line, start, end;
    double from, to;
  };
  struct SideEnd {  // where it leaves a rail
    double length;
    int border;
    double share;
  };
  struct Span {  // the borders of a run between its sides
    int first, last;
  };

  void AddBorders(const OutlineRun& iRun);
  void Append(const Border& iBorder, double iFrom, double iTo);
  bool AppendCorner(const Border& iBefore, const Border& iNext, double& oStart);
  double CutHooks(const Border& iBefore, const Border& iNext);
  void AppendPivot(const Border& iBorder, bool iAtLast, double iFromAngle, double iToAngle);
  double LeanOf(const Side& iSide, const Border& iBorder, bool iAtEnd) const;
  static Line LineAlong(const Path& iPath, double iFrom, double iTo, Line::Kind iKind, int iNumber = -1);
  Path WayOf(Line::Kind iKind, int iNumber) const;
  Path WayOf(const Line& iLine) const { return WayOf(iLine.kind, iLine.number); }
  Line WholeSide(Line::Kind iKind, int iRun) const;
  void SampleRail(int iBorder);
  static std::vector<Line> OldLines(const std::vector<Border>& iBorders);
  void Add(const std::vector<Line>& iLines);
  void AddRails(int iRun);
  void DrawOld();
  void DrawStripOf(int iRun);
  void DrawAll();
  void CloseLine();
  int WindingAt(gp_Pnt2d iPlace, gp_Vec2d iDirection, const Segment* iOwn) const;
  std::optional<Meeting> MeetExactly(const Line& iFirst, double iAtFirst, const Line& iSecond, double iAtSecond) const;
  double FreeLengthOf(const Line& iSide);
  bool RunsOverFace(const Line& iSide, double iLength);
  bool IsPointed() const;
  std::optional<SideEnd> EndOfSide(int iRun, bool iAtEnd);
  void BoundStrips();
  void EndSide(int iRun, bool iAtEnd, const std::optional<SideEnd>& iEnd);
  void MeetSides(int iRun, int iNext, const std::optional<SideEnd>& iEnd, const std::optional<SideEnd>& iNextBegin);
  void CutCrossings();
  void KeepOutline();
  void CutExactly(Stretch& ioBefore, Stretch& ioNext) const;
  std::vector<Stretch> Follow(int iStart, int& oGoal);
  std::vector<Stretch> Exactly(std::vector<Stretch> iChain, bool iIsRing) const;
  std::vector<OutlinePiece> PiecesOf(std::span<const Stretch> iChain) const;
  void Draw(const std::vector<Stretch>& iChain);
  bool GoesRound(const std::vector<Segment>& iOutline) const;
  void CheckResult();
  double AreaOf(const std::vector<Stretch>& iChain) const;
  void ChainRun(int iRun);
  void ChainRings();
  bool IsClosedUp(const std::vector<OutlinePiece>& iRing) const;

  SurfacePtr _surface;
  int _face;
  double _length;
  Sides _sides;
  double _oldArea = 0;                            // twice that of the old loop, negative for a hole
  int _free = 0;                                  // how often the line winds round a place that is not covered
  std::vector<double> _from, _to;                 // the stretch of each rail
  std::vector<std::optional<gp_Pnt2d>> _corners;  // the inner corner between a rail and the one before it
  std::vector<Line> _rails;
  std::vector<std::vector<Line>> _grown, _stay;  // the old borders of each run
  std::vector<Span> _spans;                      // of each run
  std::vector<Line> _lines;
  std::vector<Segment> _segments;
  std::vector<int> _firstSegments;  // of each line
  int _nodes = 0;
  std::vector<Stretch> _kept;
  std::vector<Segment> _result;
  std::vector<const Side*> _sidesOfResult;  // of each segment, null for rails
};

}  // namespace skins
