#pragma once
// Where zones of walls meet. The kernel closes the corner; what stands here tells how it does, and which walls it
// should get in another way when one of them has stayed.
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "AutoBase/HardZone.h"
#include "Maths/Functions.h"
#include "Zones/DraftZones.h"

/// How steep a surface is at (u, v): the component of its normal along a direction.
class QORAutoDraftNormalToSurfaceEquation : public QOREquationNormalToSurface {
 public:
  using QOREquationNormalToSurface::QOREquationNormalToSurface;
};

/// The end of a ribbon at a corner, and how it meets the next one there.
struct QORAutoDraftHardZoneSubSubSector {
  enum Junction {
    Concave = 0,  // an inner corner of the part
    Convex = 1,   // an outer one
    Apart = 2,    // there is no edge between the walls
    Flat = 6,     // they go on into each other
    Open = 7,     // nothing is beyond it
    Unknown = 8   // an edge that tells nothing
  };
  QORAutoDraftLinearZoneInit* end;
  Junction junction = Open;
  /// Where a round runs out at a sharp edge: the place there at which the round leans by the angle, too. The inclined
  /// wall leaves it there.
  std::optional<QORMathPoint> criticalPoint = {};
  QORAutoDraftLinearZone* GetZone() const { return end->GetLinearZone()->GetAsDraftLinearZone(); }
};

/// Ends of ribbons that follow each other on one ground.
struct QORAutoDraftHardZoneSubSector {
  std::vector<QORAutoDraftHardZoneSubSubSector> ends;
};

class QORAutoDraftHardZone : public QORAutoBaseHardZone {
  QORVUXDeclareMetaClass(QORAutoDraftHardZone);

 public:
  /// The pulling direction, and the sine of the angle.
  QORAutoDraftHardZone(QORTopOracle* iOracle, const QORMathDirection& iPulling, double iSine)
      : QORAutoBaseHardZone(iOracle), _pulling(iPulling), _sine(iSine) {
    SetSewWithoutShell(true);
  }
  const char* GetZoneTypeName() override { return "DraftHardZone"; }
  QORAutoDraftHardZone* GetAsDraftHardZone() override { return this; }
  void CreateConstructor() override;
  const QORMathDirection& GetPullingDirection() const { return _pulling; }
  double GetSine() const { return _sine; }
  const std::vector<QORAutoDraftHardZoneSubSector>& GetSubSectors() const { return _subSectors; }
  void SetSubSectors(std::vector<QORAutoDraftHardZoneSubSector> iSubSectors) { _subSectors = std::move(iSubSectors); }

 private:
  const QORMathDirection _pulling;
  const double _sine;
  std::vector<QORAutoDraftHardZoneSubSector> _subSectors;
};

/// Finds out how its ribbons meet.
class QORAutoDraftHardZoneConstructor : public QORAutoBaseConstructor {
  QORVUXDeclareMetaClass(QORAutoDraftHardZoneConstructor);

 public:
  explicit QORAutoDraftHardZoneConstructor(QORAutoDraftHardZone* iZone)
      : QORAutoBaseConstructor(QORVUXCheck(iZone)->GetOracle()), _zone(iZone) {
    SetBuildableObject(iZone);
  }
  void DeclareExpectations() override;  // the ends of its ribbons
  void ConstructBuildableObject(QORAutoBaseConstructionContext*, QORPersistentCellsJournal*) override;

 private:
  std::vector<QORAutoDraftHardZoneSubSector> CreateSubSectors() const;
  void ComputeTransition(QORAutoDraftHardZoneSubSubSector& ioBefore,
                         const QORAutoDraftHardZoneSubSubSector& iAfter) const;
  std::optional<QORMathPoint> ComputeCriticalPoint(const WallPlace& iNeutral) const;

  QORAutoDraftHardZone* _zone;
};

/// What a linear zone meets round its corners, as their sub-sectors tell.
class QORAutoDraftHardZoneSubSectorUtilities {
 public:
  explicit QORAutoDraftHardZoneSubSectorUtilities(QORAutoBaseZone* iZone);
  /// Whether that is so for one of the ribbons there.
  bool MeetsAny(const std::function<bool(const QORAutoDraftRibbon&)>& iIsSo) const;
  /// For the ledger: each wall beside it, and how they meet.
  std::string Describe() const;

 private:
  struct Meeting {
    const QORAutoDraftRibbon& other;
    const WallPlace *own, *beyond;                // the last ones before that corner; null where none is known
    const QORAutoDraftHardZoneSubSubSector& how;  // the first one of both
  };
  const QORAutoDraftRibbon& _own;
  std::vector<Meeting> _meetings;
};
