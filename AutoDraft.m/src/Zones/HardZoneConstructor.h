#pragma once
#include <optional>
#include <vector>

#include "Maths/Functions.h"
#include "Zones/HardZones.h"

/// How steep a surface is at (u, v): the component of its normal along a direction.
class QORAutoDraftNormalToSurfaceEquation : public QOREquationNormalToSurface {
 public:
  using QOREquationNormalToSurface::QOREquationNormalToSurface;
};

/// Cuts the lines round a corner into pieces, each with one inclined surface, and finds out how these meet.
class QORAutoDraftHardZoneConstructor : public QORAutoBaseConstructor {
  QORVUXDeclareMetaClass(QORAutoDraftHardZoneConstructor);

 public:
  explicit QORAutoDraftHardZoneConstructor(QORAutoDraftHardZone* iZone)
      : QORAutoBaseConstructor(QORVUXCheck(iZone)->GetOracle()), _zone(iZone), _slope(iZone->GetSlope()) {
    SetBuildableObject(iZone);
  }
  void DeclareExpectations() override;  // the ends of its ribbons
  void ConstructBuildableObject(QORAutoBaseConstructionContext*, QORPersistentCellsJournal*) override;

  /// Of the places on an edge where a face beside it leans by an angle the nearest to a point, with the face's normal.
  std::optional<QORAutoDraftCutRibbon::Place> ComputeCriticalPoint(QOREdge* iEdge, QORFace* iFace, QORShell* iShell,
                                                                   double iAngle, const QORMathPoint& iNear) const;

 private:
  using Piece = QORAutoDraftHardZoneSubSubSector;
  using Place = Piece::Place;

  void CreateSubSectors(const QORAutoBasePolyLineExtractTrack& iTrack,
                        std::vector<QORAutoDraftHardZoneSubSector>& ioSubSectors) const;
  QORAutoBasePolyPoint* ComputeSubSectorOriginData(QORAutoBasePolyPoint* iEnd, int iSide) const;
  std::vector<Piece> SegmentExtractTrack(const QORAutoBasePolyLineExtractTrack& iTrack) const;

  /// Where a piece ends on a side that hangs from no round.
  Place ComputeSubSubSectorEnds(const Piece& iPiece, int iSide) const;

  void ComputeTransition(Piece& ioBefore, Piece& ioAfter) const;
  Piece::Junction FindJunction(Piece& ioBefore, Piece& ioAfter) const;
  double ComputeTurn(const Place& iBefore, const Place& iAfter) const;
  bool CheckTangentDeviation(const Place& iOne, const Place& iOther) const;
  bool MoveToCriticalPoint(Piece& ioNeutral, int iSide) const;

  QORAutoDraftHardZone* _zone;
  const WallSlope& _slope;
};
