#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <gp_Pnt2d.hxx>

#include "Fillet/Ball/FilletPatch.h"
#include "Fillet/Ball/RollingBall.h"

namespace fillets {

/// Where a wall bends a little more tightly than the ball is round, the ball touches it before and behind the bend at
/// once, and turns there on the spot. Between both places the wall stands off the ball by a trifle.
class Bend {
 public:
  /// Of the wall: faces that go on smoothly in each other.
  struct Piece {
    int face;
    Support support;
    std::array<gp_XY, 2> ends;  // where the border of the fillet begins and ends on it
    std::array<double, 2> at = {};
  };
  Bend(const gp_Pnt& iCentre, const gp_Pnt& iTurn, const std::vector<Piece>& iPieces);

  const std::vector<Piece>& GetPieces() const { return _pieces; }
  /// A place of the border: the shares run through all pieces. Throws Standard_Failure where there is none.
  gp_Pnt2d PlaceAt(const Piece& iPiece, double iShare) const;
  gp_Pnt PointAt(const Piece& iPiece, double iShare) const;
  /// How far the wall stands off at most, in radii.
  double GetGap() const;
  Cap MakeCap(double iLift) const;

  /// Below 0 and above it on both sides of the border.
  static double Beside(const Support& iWall, const gp_XY& iPlace, const gp_Pnt& iCentre, const gp_Pnt& iTurn);

 private:
  double ShareOf(const gp_Vec& out) const;
  const Piece& PieceAt(double share) const;

  gp_Pnt _centre, _turn;
  std::vector<Piece> _pieces;
  gp_Vec _pole, _first, _square;  // a frame: to the point on which the ball turns, towards the first touch
  double _angle = 1;              // about the pole, between both touches
};

}  // namespace fillets
