#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Geom_Curve.hxx>
#include <Geom_Surface.hxx>
#include <TopoDS_Face.hxx>
#include <array>
#include <gp_Dir.hxx>
#include <gp_Pnt.hxx>
#include <gp_XY.hxx>
#include <optional>

namespace fillets {

/// A surface that the ball rolls on. It may be longer than the face it comes from.
struct Support {
  Handle(Geom_Surface) surface;
  double outward;  // 1 where Su x Sv points out of the material, else −1
};
Support SupportOf(const TopoDS_Face& iFace);

/// Brings the place that a search has found on a closed surface back beside its start: where two faces only touch, a
/// step may lead round a cylinder, and where a lifted one has shrunk to its axis, even a billion times.
void UndoTurns(const Geom_Surface& iSurface, const gp_XY& iStart, gp_XY& ioPlace);

struct Touch {
  gp_XY uv;
  gp_Pnt point;
  gp_Vec normal;  // outward, length 1
};

/// The ball at one place of its way.
struct Section {
  gp_Pnt centre;
  std::array<Touch, 2> touch;
  gp_XY ground = {0, 0};           // where a wedged ball touches the third surface
  std::optional<gp_Pnt> top = {};  // the same in space: the arc from touch to touch goes through it
};

/// Finds the ball at any place of its way.
class Roller {
 public:
  virtual ~Roller() = default;
  /// Moves the ball until its centre lies in the plane through the point, square to the direction. The touches' places
  /// are the start of the search. False when there is no such ball near.
  virtual bool Settle(const gp_Pnt& iPoint, const gp_Dir& iAlong, Section& ioSection) const = 0;
  /// The same at a place of the guide, for balls that are not of one size everywhere.
  virtual bool SettleAt(double, const gp_Pnt& iPoint, const gp_Dir& iAlong, Section& ioSection) const {
    return Settle(iPoint, iAlong, ioSection);
  }
  /// Below 0 when the ball lies inside the material; in size its radius. Where that changes from end to end of its
  /// way, the mean of both; 1 where it follows from the gap that the ball fills.
  virtual double GetLift() const = 0;
};

/// A ball that lies against two surfaces.
class RollingBall : public Roller {
 public:
  /// `iLift` is the way from the surfaces to the centre along the outward normals: −radius where the ball rolls inside
  /// the material (it rounds an edge that stands out), +radius where it rolls outside. With 0 the ball is a point on
  /// the common line of both surfaces. Near their tips strips have faint creases, over which no ball lies quite against
  /// both: it may stand off by the play there.
  RollingBall(const Support& iFirst, const Support& iSecond, double iLift, double iPlay = 0)
      : _supports{iFirst, iSecond}, _lift(iLift), _play(iPlay) {}

  bool Settle(const gp_Pnt& iPoint, const gp_Dir& iAlong, Section& ioSection) const override;

  /// The same, starting from a point common to both surfaces: the ball grows there from nothing.
  bool Grow(const gp_Pnt& iPoint, const gp_Dir& iAlong, Section& ioSection) const;

  double GetLift() const override { return _lift; }

 protected:
  bool SettleWith(double iLift, const gp_Pnt& iPoint, const gp_Dir& iAlong, Section& ioSection) const;

 private:
  bool LeanOnCrease(double iLift, const gp_Pnt& iPoint, const gp_Dir& iAlong,
                    const std::array<std::array<gp_XY, 2>, 2>& iToAndFro, Section& ioSection) const;

  std::array<Support, 2> _supports;
  double _lift, _play;
};

/// Between two places of a guide the radius of one edge passes into that of the next.
struct RadiusChange {
  double from, to;             // places on the guide
  std::array<double, 2> lift;  // there, as of a rolling ball
  /// Slope and bend of the radius are 0 at both ends, so that the strips before and after go on smoothly. But where a
  /// strip runs out, it leaves the smaller one with this share of the steepest slope that needs no hump.
  std::optional<double> bluntness = {};
  double LiftAt(double iPlace) const;
};

/// A ball that grows or shrinks on its way. The arc between its touches stays square to both surfaces' normals, and so
/// its strip is tangent to them, however fast the radius changes.
class ChangingBall : public RollingBall {
 public:
  ChangingBall(const Support& iFirst, const Support& iSecond, const RadiusChange& iChange)
      : RollingBall(iFirst, iSecond, (iChange.lift[0] + iChange.lift[1]) / 2), _change(iChange) {}
  bool SettleAt(double iPlace, const gp_Pnt& iPoint, const gp_Dir& iAlong, Section& ioSection) const override;

 private:
  RadiusChange _change;
};

/// A ball that lies against a surface and leans on an edge, where the face on its other side has become too narrow. Its
/// place on the edge stands in the section as (parameter, 0).
class LeaningBall : public Roller {
 public:
  /// `iSide` is the one of the edge. The lift is that of a rolling ball.
  LeaningBall(const Support& iSupport, const Handle(Geom_Curve) & iEdge, size_t iSide, double iLift)
      : _support(iSupport), _edge(iEdge), _side(iSide), _lift(iLift) {}
  bool Settle(const gp_Pnt& iPoint, const gp_Dir& iAlong, Section& ioSection) const override;
  double GetLift() const override { return _lift; }

 private:
  Support _support;
  Handle(Geom_Curve) _edge;
  size_t _side;
  double _lift;
};

/// A ball that fills the gap between three surfaces: its radius follows. Their outward normals point to its centre.
class WedgedBall : public Roller {
 public:
  WedgedBall(const Support& iFirst, const Support& iSecond, const Support& iGround)
      : _supports{iFirst, iSecond, iGround} {}
  bool Settle(const gp_Pnt& iPoint, const gp_Dir& iAlong, Section& ioSection) const override;
  double GetLift() const override { return 1; }

 private:
  std::array<Support, 3> _supports;
};

/// The same ball by halves, over the top of a thin wall or in a groove: it leaves the arc from its own surface to the
/// middle one. The ground of a section is the place beyond.
class FullRoundBall : public WedgedBall {
 public:
  /// The lift is about that of a rolling ball of its size. Normals are those of a wedged one.
  FullRoundBall(const Support& iOwn, const Support& iMiddle, const Support& iBeyond, double iLift)
      : WedgedBall(iOwn, iMiddle, iBeyond), _lift(iLift) {}
  bool Settle(const gp_Pnt& iPoint, const gp_Dir& iAlong, Section& ioSection) const override;
  double GetLift() const override { return _lift; }

 private:
  double _lift;
};

/// Two balls over a low step: the first lies against its surface on one side of it, inside the material if its lift is
/// negative, the other one against the surface beyond. They touch each other on the step. This is the first of them.
class StepBall : public Roller {
 public:
  /// Where the step goes round corners of what lies beside it, its height changes. There one ball keeps a distance from
  /// the step, wherever both touch each other: else it would swing to and fro, and leave no smooth strip. It may lie in
  /// a corner as round as itself.
  struct Lead {
    bool isOwn;  // it is the first one
    double distance;
  };
  /// Lifts as of a rolling ball, of opposite signs. The ground of a section is the place beyond.
  StepBall(const Support& iOwn, double iLift, const Support& iStep, const Support& iBeyond, double iLiftBeyond,
           const std::optional<Lead>& iLead = {})
      : _supports{iOwn, iBeyond, iStep}, _lifts{iLift, iLiftBeyond}, _lead(iLead) {}
  bool Settle(const gp_Pnt& iPoint, const gp_Dir& iAlong, Section& ioSection) const override;
  double GetLift() const override { return _lifts[0]; }

 private:
  std::array<Support, 3> _supports;
  std::array<double, 2> _lifts;
  std::optional<Lead> _lead;
};

/// Whether the surface bends as tightly as the ball is round, so that the ball lies in it without room to roll: the
/// strip that a ball of the same size has left.
bool IsNested(const Support& iSupport, const gp_XY& iPlace, double iLift);

/// Solves N linear equations in place; false when they have no single solution.
template <size_t N>
bool SolveLinear(std::array<std::array<double, N>, N>& ioRows, std::array<double, N>& ioRight) {
  for (size_t i = 0; i < N; i++) {
    size_t best = i;
    for (size_t j = i + 1; j < N; j++)
      if (std::abs(ioRows[j][i]) > std::abs(ioRows[best][i])) best = j;
    if (!(std::abs(ioRows[best][i]) > 1e-14)) return false;
    std::swap(ioRows[i], ioRows[best]), std::swap(ioRight[i], ioRight[best]);
    ioRows[i][i] = 1 / ioRows[i][i];
    for (size_t j = i + 1; j < N; j++) {
      const double share = ioRows[j][i] * ioRows[i][i];
      for (size_t k = i + 1; k < N; k++) ioRows[j][k] -= share * ioRows[i][k];
      ioRight[j] -= share * ioRight[i];
    }
  }
  for (size_t i = N; i-- > 0;) {
    for (size_t k = i + 1; k < N; k++) ioRight[i] -= ioRows[i][k] * ioRight[k];
    ioRight[i] *= ioRows[i][i];
  }
  return true;
}

}  // namespace fillets
