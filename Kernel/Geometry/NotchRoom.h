#pragma once
// Which comes first where a notch lies between two ridges? The notch, as long as it has room beside one of them.
#include "Geometry/FaceRoom.h"

/// Whether a notch reaches over the fillet of the ridge across a wall, which has its own place there. Where it does so
/// on both sides, it comes after the ridges, and its ball lies on their fillets. Told how far both reach.
inline bool QORReachesOverRidge(const QORFaceRoom& iWall, double iNotch, double iRidge) {
  return iWall.GetLack(iNotch, iRidge) > 0 && iRidge < iWall.GetWidth();
}
