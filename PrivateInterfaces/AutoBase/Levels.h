#pragma once
// Version levels that the engine and the operators on it read in several places.
#include "Base/Configuration.h"
#include "Persistence/Oracle.h"

/// Whether the data that a run works on have reached a level.
inline bool QORAutoBaseReaches(const QORTopOracle* iOracle, short iLevel) {
  return QORTopCheckRibVersion(iLevel, iOracle->GetSoftwareConfiguration());
}

/// The journal follows skins: faces and edges of ribbons have origins.
inline constexpr short QORVUXVersionLevel_AutoFillet_SkinJournal = 4004;
/// Each edge may have a radius of its own.
inline constexpr short QORVUXVersionLevel_AutoFillet_MultiRadius = 4005;
/// Ribbons that were cut back keep their distance by themselves.
inline constexpr short QORVUXVersionLevel_AutoFillet_AutomaticSetback = 5011;
/// Ribbons may run out in a point, and corners where all do have nothing to fill.
inline constexpr short QORVUXVersionLevel_AutoFillet_PointedShapeFillet = 5012;
/// Sharp edges may lie within a smooth skin.
inline constexpr short QORVUXVersionLevel_AutoFillet_SharpEdgeInSmoothSkin = 5013;
/// Closed tracks are built like open ones.
inline constexpr short QORVUXVersionLevel_AutoFillet_ClosedBlends = 6001;

inline bool QORAutoBaseIsSharpEdgeInSmoothSkinActive(const QORTopOracle* iOracle) {
  return QORAutoBaseReaches(iOracle, QORVUXVersionLevel_AutoFillet_SharpEdgeInSmoothSkin);
}
