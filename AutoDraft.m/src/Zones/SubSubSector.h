#pragma once
// One inclined surface at a corner, and what joins it to the next one. Each kind of junction has an operation that
// prepares the kernel's call for it (QORHangingWalls), which lays the faces and trims them:
//
//   inner corner                      ConcaveMerge                 both surfaces end where they cross
//   no corner                         JoinWithNext                 they share a ruling
//   outer corner                      ComputeRevolutionBody        a cone, or the sharp edge that replaces it
//   beside a face that has the angle  CloseGaps                    a sharp edge with that face
//   a round runs out at a sharp edge  BuildReflectNeutralJunction  a plane, and the round goes on to it
//   two rounds, one above the other   BuildReflectReflectJunction  the lower round goes on to the higher surface
#include <optional>
#include <vector>

#include "Operators/Rules/DraftCorners.h"
#include "Zones/SupportEdge.h"

/// All that the kernel is to make at some corners.
struct ConeEnvelope {
  QORDraftCorners orders;
  QORListPtrQORFace hanging;  // walls that must not turn in their places, as their corners get faces of their own
  void Append(const ConeEnvelope& iOther);
};

/// An inclined surface at an end of the line that it hangs from. It goes on beyond, and is cut where it meets the next
/// one.
class QORAutoDraftCutRibbon {
 public:
  struct Place {
    QORMathPoint point;
    QORMathVector normal;   // of the surface; null where the line is too steep to have one
    QORMathVector tangent;  // of the edge there
    double curvature = 0;   // of the line, seen along the pull
  };
  QORAutoDraftCutRibbon(const WallSlope& iSlope, const Place& iEnd, double iLength)
      : _slope(iSlope), _end(iEnd), _length(iLength) {}

  /// How far it and another one must go on to cross each other at their lower ends, in widths of them there.
  double WidthToMeet(const Place& iOther) const;
  /// Whether the two cross all the way down.
  bool MeetsDownTo(const Place& iOther) const;

 private:
  const WallSlope& _slope;
  const Place& _end;
  double _length;
};

/// Where the surfaces of a sub-sector end: each goes on from its line to the first one that it crosses, and the kernel
/// cuts it there.
class QORAutoDraftHardZoneSubSectorUtilities {
 public:
  using Place = QORAutoDraftCutRibbon::Place;
  QORAutoDraftHardZoneSubSectorUtilities(const WallSlope& iSlope, double iLength, ConeEnvelope& ioEnvelope)
      : _slope(iSlope), _length(iLength), _envelope(ioEnvelope) {}

  /// Whether the next surface cuts one all the way down. Else something must lie between both.
  bool SelectWire(const Place& iOwn, const Place& iNext) const {
    return QORAutoDraftCutRibbon(_slope, iOwn, _length).MeetsDownTo(iNext);
  }
  /// How far one must go on for that, in widths of it at its lower end.
  double FindFirstCrossing(const Place& iOwn, const Place& iNext) const {
    return QORAutoDraftCutRibbon(_slope, iOwn, _length).WidthToMeet(iNext);
  }
  /// It goes on for so many widths. Alone: no other line ends there.
  void CutPathAtCrossing(const Place& iOwn, double iWidth, bool iIsAlone = false) {
    _envelope.orders.ends.push_back({iOwn.point, iOwn.normal, iWidth, iIsAlone});
  }

 private:
  const WallSlope& _slope;
  double _length;  // down which both must meet
  ConeEnvelope& _envelope;
};

class QORAutoDraftHardZoneSubSubSector {
 public:
  enum Junction {
    Concave = 0,
    Convex = 1,
    Gap = 2,  // a face that has the angle already goes on from here
    ReflectNeutral = 3,
    ReflectReflect = 4,  // the two leave their rounds at different heights
    Tip = 5,             // a round runs out at so pointed a corner that the sharp line is not too steep there
    Flat = 6,
    Open = 7,    // nothing hangs beyond it
    Unknown = 8  // the kernel lets both surfaces go on until they meet something
  };
  using Place = QORAutoDraftCutRibbon::Place;
  struct End {
    Junction kind = Open;
    std::optional<Place> place = {};
    double length = 0;              // down which both must meet
    std::optional<Place> gap = {};  // the face that has the angle
    bool keepsCone = false;
  };

  QORAutoDraftHardZoneSubSubSector(const WallSlope& iSlope,
                                   std::vector<const QORAutoDraftPolyLineSupportEdge*> iStretches)
      : _slope(&iSlope), _stretches(std::move(iStretches)) {}

  QORAutoDraftPolyLineSupportEdge::Kind GetKind() const { return _stretches.front()->kind; }
  bool IsReflect() const { return GetKind() == QORAutoDraftPolyLineSupportEdge::Reflect; }
  const std::vector<const QORAutoDraftPolyLineSupportEdge*>& GetStretches() const { return _stretches; }
  // Side -1 is its start, 1 its end.
  const QORAutoDraftPolyLineSupportEdge& GetStretch(int iSide) const {
    return *(iSide < 0 ? _stretches.front() : _stretches.back());
  }
  End& GetEnd(int iSide) { return _ends[iSide > 0]; }
  const End& GetEnd(int iSide) const { return _ends[iSide > 0]; }
  void AppendRibbonFaces(QORListPtrQORFace& ioWalls) const;
  /// Whether its corners get faces that no wall which turns in its place can have.
  bool HasOwnFaces() const;

  // The three passes over a sub-sector.
  void CloseGaps(ConeEnvelope& ioEnvelope);
  void JoinWithNext(QORAutoDraftHardZoneSubSubSector& ioNext, ConeEnvelope& ioEnvelope);
  void ConcaveMerge(const QORAutoDraftHardZoneSubSubSector& iNext, ConeEnvelope& ioEnvelope) const;

 private:
  void ComputeRevolutionBody(End& ioOwn, const Place& iOther, ConeEnvelope& ioEnvelope) const;
  void BuildReflectNeutralJunction(const QORAutoDraftHardZoneSubSubSector& iNext, ConeEnvelope& ioEnvelope) const;
  void BuildReflectReflectJunction(const QORAutoDraftHardZoneSubSubSector& iNext, ConeEnvelope& ioEnvelope) const;

  void BuildFillFace(const Place& iOne, const Place& iOther, ConeEnvelope& ioEnvelope) const;
  void BuildSkinPiece(const Place& iNeutral, const Place& iReflect, ConeEnvelope& ioEnvelope) const;
  void ExtendReflectSurfaces(std::initializer_list<const Place*> iReflect, const Place& iOne, const Place& iOther,
                             ConeEnvelope& ioEnvelope) const;
  QORAutoDraftHardZoneSubSectorUtilities CutsAt(const End& iEnd, ConeEnvelope& ioEnvelope) const {
    return {*_slope, iEnd.length, ioEnvelope};
  }

  const WallSlope* _slope;
  std::vector<const QORAutoDraftPolyLineSupportEdge*> _stretches;
  End _ends[2];
};
