#pragma once
#include <vector>

#include "DraftSettings.h"
#include "Topology/JournalList.h"
#include "Topology/Operator.h"

/// A part on both sides of its parting surface, as seen along the pulling direction. Without anything below, the upper
/// side is the part itself.
struct MoldHalves {
  QORBody *upper = nullptr, *lower = nullptr;
  std::vector<QORBody*> made;  // of the parting, on the way: the journal names their cells; the last one cuts
  bool isCut = false;          // else the part lies on one side, or its pieces on both
};

/// Divides a part at its parting surface.
class QORAutoDraftWorkBodyCreator {
 public:
  explicit QORAutoDraftWorkBodyCreator(const DraftSettings& iSettings) : _settings(iSettings) {}
  /// Raises an error unless the surface can be used at all, whatever the part.
  void CheckParting(QORGeoFactory* iFactory, const QORSoftwareConfiguration* iConfiguration) const;
  /// Raises an error when the surface cannot part the mold. The journal follows the cells. Of the solid, faces have
  /// been merged; where that is in the way, it is divided as it was, and the journal of the merging set inactive.
  MoldHalves BuildWorkBodiesWithPartingBody(QORBody* iSolid, QORVUXJournalList& ioMerging,
                                            const QORTopData& iData) const;

 private:
  QORBody* OrientPartingBody(QORBody* iParting) const;
  static bool BuildBothSidesWorkBodies(MoldHalves& ioHalves, QORBody* iSolid, QORBody* iParting,
                                       const QORTopData& iData);

  const DraftSettings& _settings;
};
