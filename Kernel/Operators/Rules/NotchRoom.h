#pragma once
// Which fillets come first where they are in each other's way? A run lays them in this order, and previews draw them
// so. A notch between two ridges comes first as long as it has room beside one of them.
#include "Operators/Rules/FaceRoom.h"

/// Whether a notch reaches over the fillet of the ridge across a wall, which has its own place there. Where it does so
/// on both sides, it comes after the ridges, and its ball lies on their fillets. Told how far both reach.
inline bool QORReachesOverRidge(const QORFaceRoom& iWall, double iNotch, double iRidge) {
  return iWall.GetLack(iNotch, iRidge) > 0 && iRidge < iWall.GetWidth();
}

/// Whether so many sharp edges make a net of their corner: their strips cannot end on each other there. They are laid
/// at once, before others, and get less until a patch closes the corner.
inline bool QORMeetInNet(size_t iEdges) { return iEdges >= 4; }
