#pragma once
#include "Operators/Walls.h"
#include "Zones/MinimalZone.h"

/// Faces on one side of a wall, from which its middle is offset.
struct QORAutoMidSurfaceSubPBodyToOffset : QORWallSide {
  bool SharesFacesWith(const QORAutoMidSurfaceSubPBodyToOffset& iOther) const;
  void Append(const QORAutoMidSurfaceSubPBodyToOffset& iOther);
};

/// Faces of a middle that lie midway between the same two sides, and how thick the wall is there.
struct QORAutoMidSurfaceSameOffsetFaces {
  QORListPtrQORFace faces;
  double least, most, mean;
};

/// The building of one zone. Made for each use.
class QORExport QORAutoMidSurfaceMinimalZoneUtil {
 public:
  QORAutoMidSurfaceMinimalZoneUtil(QORkyvAutoMidSurfaceContext* iContext, QORAutoMidSurfaceMinimalZone* ioZone)
      : _pContext(iContext), _pMinimalZone(ioZone) {}
  /// Finds what lies midway between the sides of a wall in the middle of the part, and tells the zone how thick the
  /// wall is there. S_FALSE: parts of the wall have no middle; E_FAIL: none has one.
  long RunMidSurfaceMinimal(QORAutoMidSurfaceFacesGroup* iWall, QORPersistentBody*& oMiddle);

  /// Where middles are to stay apart: which faces carry them, one record for each wall or more.
  using SubPBodies = std::vector<QORAutoMidSurfaceSubPBodyToOffset>;
  static long BuildSubPBodiesToOffset(QORkyvAutoMidSurfaceContext* iContext, SubPBodies& oSubPBodies);
  /// Walls that one face carries, as those on either side of a rib, have their middle together: it would lie there
  /// twice.
  static void RegroupConnectedSubBodies(SubPBodies& ioSubPBodies);

 private:
  using SameOffsets = std::vector<QORAutoMidSurfaceSameOffsetFaces>;
  long FindFaces(QORAutoMidSurfaceFacesGroup* iWall, SameOffsets& oFaces) const;
  QORkyvAutoMidSurfaceContext* const _pContext;
  QORAutoMidSurfaceMinimalZone* const _pMinimalZone;
};
