#pragma once
// Version levels: each names a change of behaviour and is on when the level of the caller's configuration reaches it.
// QORVUXVersionLevel_X in a configuration turns X and all before it on, QORVUXVersionLevel_X - 1 stops just below.
//
// VersionLevels.txt, beside this file, has the numbers of all levels. A level becomes a constant where it is read: in
// the source that reads it, or in a header of its module when several do. It says what it changes:
//
//   /// Closed chains of edges get one strip without a start.
//   inline constexpr short QORVUXVersionLevel_AutoFillet_ClosedBlends = 6001;
//
// A test compares all constants with the table. Only what changes in a new way needs a new line there, at the end of
// the newest release. Levels x900 and above are hot fixes, which are tested as closed ranges: no other level may stand
// among them, and the level that makes a fix permanent comes later.

/// The level of a newest configuration: all are on.
inline constexpr short QORVUXVersionLevel_Newest = 32000;

/// Four fillets in a ring of corners, each of which waits for the next one: two that face each other start.
inline constexpr short QORVUXVersionLevel_AutoFilletOnPlies_Deadlock = 19007;
/// Along a concave edge a ray goes on into the matter behind the neighbouring face, instead of ending at the edge.
inline constexpr short QORVUXVersionLevel_WTA_RestoreThicknessAlongConcaveEdges = 14012;
