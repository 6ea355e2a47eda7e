#pragma once
// What data of old version levels still expect.
#include "Base/Configuration.h"
#include "Topology/Body.h"

/// Ship shells are cut where they fold back or close across the ship, and the pieces follow one another.
inline constexpr short QORVUXVersionLevel_ShellExpansion_SplitJoinMethod = 8010;
/// Girths of a ship follow their neighbours instead of standing alone.
inline constexpr short QORVUXVersionLevel_ShellExpansion_AdvancedStrategy = 8011;

/// Before, a transom was opened in the drawing of a ship.
inline constexpr short QORVUXVersionLevel_ShellExpansion_Perpendicularity = 9006;

/// Without a configuration the newest behaviour holds.
inline bool IsLevelOn(short iLevel, const QORSoftwareConfiguration* iConfiguration) {
  return !iConfiguration || iConfiguration->GetLevel() >= iLevel;
}
/// Whether shells of planes, cylinders, cones and the like were unrolled exactly instead.
bool PrefersRuledUnfold(const QORSoftwareConfiguration* iConfiguration);
/// Faces with a side that shrinks to a point, which could not be laid flat; none in newer data.
QORListPtrQORCell GetRefusedPointedFaces(QORBody* iShell, const QORSoftwareConfiguration* iConfiguration);
