#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Geom2d_Curve.hxx>
#include <array>
#include <gp_XY.hxx>
#include <optional>
#include <span>
#include <vector>

/// Curves in the parameters of a face, as rows of Bezier pieces. A piece lies among its poles and runs as they do, so
/// that much can be proved of a curve without finding a single point of it. No answer here is a guess: where the poles
/// do not tell after some halvings, the answer is that they don't.
namespace flat {

struct Pole {
  gp_XY place;
  double weight;
};

/// Pieces that follow each other: the last pole of each is the first of the next.
struct Stretch {
  std::span<const Pole> poles;
  size_t degree;
  const gp_XY& Start() const { return poles.front().place; }
  const gp_XY& End() const { return poles.back().place; }
};

struct Box {
  gp_XY low{1e300, 1e300}, high{-1e300, -1e300};
  void Add(const gp_XY& iPlace);
  bool IsApartFrom(const Box& iOther, double iRoom) const;
  double GetSize() const { return high.X() - low.X() + high.Y() - low.Y(); }
};
Box BoxOf(const Stretch& iStretch);

class Curve {
 public:
  /// None for kinds other than lines, ellipses and splines.
  static std::optional<Curve> Of(Handle(Geom2d_Curve) iCurve, double iFirst, double iLast);
  Curve Reversed() const;
  operator Stretch() const { return {_poles, _degree}; }

 private:
  std::vector<Pole> _poles;
  size_t _degree = 1;
};

class Halves {
 public:
  explicit Halves(const Stretch& iWhole);
  Halves(const Halves&) = delete;
  Stretch first, second;

 private:
  std::vector<Pole> _poles;  // where a single piece is halved
};

constexpr double kRoom = 1e-7;  // between curves that are apart

bool AreApart(const Stretch& iOne, const Stretch& iOther);
/// Whether it does not meet itself.
bool IsSimple(const Stretch& iStretch);
/// Of two that follow each other, but for a gap: they meet nowhere, unless within this distance from their joint.
std::optional<double> FindOverlap(const Stretch& iBefore, const Stretch& iAfter);

/// Whether it crosses the line from a place towards greater x an odd number of times. None where it may pass nearer.
std::optional<bool> CrossesRay(const Stretch& iStretch, const gp_XY& iPlace, double iNear);

/// What the line from a place to the stretch sweeps over, counterclockwise, and by how much that may be wrong.
struct Area {
  double size = 0, doubt = 0;
};
void AddArea(const Stretch& iStretch, const gp_XY& iFrom, int iHalvings, Area& ioArea);

}  // namespace flat
