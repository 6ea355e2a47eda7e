#pragma once
// Does a face have room for the fillets of two of its edges? What becomes of it where it has not, and which radii fit?
// All of this is decided here, and nowhere else. Others find out which edges lie across from each other, and ask. The
// fate of a face, and whose work it is:
//
//   Stays      a part of it is left between the two fillets: both strips are laid as asked
//   GivesWay   a ball passes it and lies against the faces beyond: these are made longer until they meet in one edge,
//              which is rounded instead (Rewrite/FilletNarrow in the kernel's fillet)
//   FullRound  between two ridges or two notches: one smaller ball touches the face and both of those beyond it
//              (Rewrite/FilletLow)
//   Step       between a ridge and a notch: two balls touch each other where the face was (Rewrite/FilletLow and, round
//              corners of the grounds, FilletLowBends)
//
// Where that cannot be built, and where only a piece of the face is too narrow, each fillet gets its share of the room:
// Search/FilletRoom gives edges their radii before any strip is laid, Search/FilletProfile lets a strip get narrower in
// places. Where only one of the edges is rounded, its strip runs on over the face and ends on the one behind it
// (Strip/FilletStripOver). The automatic fillet asks the same before it chooses radii, and for its preview:
// Ground/NarrowFaces.h and Lines/SkinLines.cpp. How far before a corner two strips part is no matter of a face: see
// setbacks in Search/FilletNets.cpp. Rims of holes stay even, and their strips cross: Strip/FilletStripBorders.cpp.
//
//   reach   how far from its edge a fillet ends on the faces beside it
//   width   of the face at a place on one edge: across the disc that touches the edge there and reaches the other one
//   share   each gets half of the width; what one of them does not need is left to the other
//   turn    by how much the face beyond an edge turns away from this one: above 0 at a ridge, below at a notch
#include <algorithm>
#include <array>
#include <cmath>

/// The room between a place on an edge and a point of another one.
struct QORFaceRoom {
  double ahead;      // how far the point lies over the face
  double aside = 0;  // and along the edge
  std::array<double, 2> turns = {};

  static constexpr double kMostTurn = 2.8;  // rad: faces that are nearly parallel meet far away
  static constexpr double kNever = 1e300;   // no ball is as large

  /// Fillets that touch, or just reach an edge, get this much less, so that a line of the face is left between them.
  /// The larger the ball, the flatter it runs out there: how sure it is where it ends hangs on the share of its radius.
  static double GapFor(double iRadius, double iResolution) { return 1.1 * GetHair(iRadius, iResolution); }
  /// What is nearer is taken for touching.
  static double GetHair(double iRadius, double iResolution) { return std::max(iResolution, 1e-3 * iRadius); }

  static double ReachOf(double iRadius, double iTurn) {
    return iRadius * std::tan(std::min(std::abs(iTurn), kMostTurn) / 2);
  }
  /// Edges that follow each other have none between them.
  double GetWidth() const { return aside == 0 ? ahead : ahead + aside * aside / ahead; }
  /// By how much it is too narrow for both fillets; below 0 where they leave some of it.
  double GetLack(double iReach, double iOther) const { return iReach + iOther - GetWidth(); }
  /// How far a fillet may reach beside the other one.
  double GetShare(double iOther) const {
    return std::max(GetWidth() / 2, ahead - std::sqrt(std::max(0., iOther * iOther - aside * aside)));
  }
  /// The same as a part of what it needs: 1 where both just fit, more where there is room.
  double GetPart(double iReach, double iOther, double iResolution) const {
    return std::abs(GetLack(iReach, iOther)) < iResolution ? 1 : GetShare(iOther) / iReach;
  }
  /// The radius of two fillets that get such a part each. Some of that stays flat: with all of it, both would end in
  /// one line. In whole steps: edges that go on into each other must have the same radius.
  static double FitRadius(double iRadius, double iPart, double iFlat, double iStep) {
    return std::max(1., std::floor((1 - iFlat) * iPart * iRadius / iStep + 1e-6)) * iStep;
  }

  bool IsStep() const { return turns[0] * turns[1] < 0; }  // between a ridge and a notch
  enum Fate { Stays, GivesWay, FullRound, Step };
  /// For these two radii. It stays where at least so much of its width is left.
  Fate GetFate(const std::array<double, 2>& iRadii, double iLeast) const {
    if (-GetLack(ReachOf(iRadii[0], turns[0]), ReachOf(iRadii[1], turns[1])) >= iLeast) return Stays;
    const double smaller = std::min(iRadii[0], iRadii[1]);
    if (IsStep()) return GetCovering() <= smaller ? GivesWay : Step;
    return LetsPass(smaller) ? GivesWay : FullRound;
  }
  /// Of a full round: the radius of the ball that touches the face and both of those beyond it.
  double GetTouching() const { return GetWidth() / std::max(ReachOf(1, turns[0]) + ReachOf(1, turns[1]), 1e-9); }
  /// From which radius on the face gives way, where it does so for this one.
  double GetPassing(double iRadius) const {
    return IsStep() ? GetCovering() : LetsPass(iRadius) ? GetTouching() : kNever;
  }

 private:
  /// Whether a ball that lies against the faces beyond stays near: between nearly parallel ones it would cut a tooth
  /// short instead of rounding it.
  bool LetsPass(double iRadius) const {
    constexpr double kDeepest = 2;  // in radii, behind the face
    const double one = std::abs(turns[0]), other = std::abs(turns[1]);
    if (one + other > kMostTurn) return false;
    const double sinking = std::cos((one - other) / 2) / std::cos((one + other) / 2) - 1;
    return (iRadius - GetTouching()) * sinking <= kDeepest * iRadius;
  }
  /// The ball of the edge that turns more has passed both the face and the other edge, and lies against the face there.
  double GetCovering() const {
    const auto [slight, strong] = std::minmax({std::abs(turns[0]), std::abs(turns[1])});
    if (strong > kMostTurn) return kNever;
    return GetWidth() * std::sin(strong) / std::max(1 - std::cos(strong - slight), 1e-12);
  }
};
