#pragma once
// Where zones of walls meet. The constructor (HardZoneConstructor.h) cuts the lines round a corner into pieces and
// finds the kind of each junction; the pieces (SubSubSector.h) order from the kernel what closes it.
#include <functional>
#include <string>
#include <vector>

#include "AutoBase/HardZone.h"
#include "Zones/DraftZones.h"
#include "Zones/SubSector.h"

class QORAutoDraftHardZone : public QORAutoBaseHardZone {
  QORVUXDeclareMetaClass(QORAutoDraftHardZone);

 public:
  QORAutoDraftHardZone(QORTopOracle* iOracle, const WallSlope& iSlope) : QORAutoBaseHardZone(iOracle), _slope(iSlope) {
    SetSewWithoutShell(true);
  }
  const char* GetZoneTypeName() override { return "DraftHardZone"; }
  QORAutoDraftHardZone* GetAsDraftHardZone() override { return this; }
  void CreateConstructor() override;
  const WallSlope& GetSlope() const { return _slope; }
  std::vector<QORAutoDraftLinearZoneInit*> GetEnds() const;  // of the ribbons that meet here
  /// How long a surface must be that hangs from a place, to land where the walls of this corner do.
  double ComputeEndDraftLength(const QORMathPoint& iFrom) const;
  const std::vector<QORAutoDraftHardZoneSubSector>& GetSubSectors() const { return _subSectors; }
  void SetSubSectors(std::vector<QORAutoDraftHardZoneSubSector> iSubSectors) { _subSectors = std::move(iSubSectors); }

 private:
  double ComputeZoneHeight(const QORMathPoint& iFrom) const;  // from the lowest landing up to there

  const WallSlope& _slope;
  std::vector<QORAutoDraftHardZoneSubSector> _subSectors;
};

/// What a linear zone meets round its corners.
class ZoneMeetings {
 public:
  explicit ZoneMeetings(QORAutoBaseZone* iZone);
  /// Whether that is so for one of the ribbons there.
  bool MeetsAny(const std::function<bool(const QORAutoDraftRibbon&)>& iIsSo) const;
  /// For the ledger: each wall beside it, how they meet, and what is ordered there. The caller's part may stand
  /// elsewhere.
  std::string Describe(const QORMathTransformation& iToPart) const;

 private:
  struct Meeting {
    const QORAutoDraftRibbon& other;
    const WallPlace *own, *beyond;  // the last ones before that corner; null where none is known
  };
  const QORAutoDraftRibbon& _own;
  std::vector<Meeting> _meetings;
  std::vector<const QORAutoDraftHardZoneSubSubSector*> _pieces;  // on its walls
};
