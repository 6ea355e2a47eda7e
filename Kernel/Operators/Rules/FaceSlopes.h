#pragma once

/// Between which slopes a face lies: cosines of the angles of its outward normals to a direction, 1 where it faces that
/// way, 0 where it stands upright. With the sine of the angle by which walls are to lean, these are the rules by which
/// all that drafts tells walls from other faces.
struct QORFaceSlopes {
  static constexpr double kSame = 1e-4;  // of an angle: drafts made elsewhere are no better

  double least = 1, most = -1;
  bool IsInclined(double iSine) const { return least >= iSine - kSame; }                    // enough, all over
  bool HasDraft(double iSine) const { return IsInclined(iSine) && most <= iSine + kSame; }  // by this very angle
  bool IsSteep(double iSine) const { return most < iSine - kSame; }                         // nowhere inclined enough
  /// It is steep, and overhangs nowhere by more than the angle.
  bool IsWall(double iSine) const { return least <= most && IsSteep(iSine) && least >= -iSine - kSame; }
  QORFaceSlopes FromBelow() const { return {-most, -least}; }  // as the other half of the mold sees it
};
