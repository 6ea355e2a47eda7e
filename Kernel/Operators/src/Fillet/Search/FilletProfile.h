#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Fillet/Work/FilletWork.h"

namespace fillets {

/// The radius along a chain that has room for its ball in some places and lacks it in others: beside a hole, between
/// two letters, in a tight bend. It is told from the faces before any ball rolls. A face between two edges that are
/// both to be rounded is shared by halves, unless one of them needs less.
class Profile {
 public:
  Profile(const Work& iWork, const Chain& iChain, double iRadius);

  /// Of the chain's length: where the ball lacks room.
  double GetLackingShare() const;
  /// Takes note that a strip was refused for these cells. False when they tell no place on the chain.
  bool GiveWay(const QORShapes& iCells);
  /// Lets the strip of a plan get narrower around each such place, though not below a radius. The rise tells on how
  /// many radii of way it would grow from nothing.
  void Apply(double iSmallest, double iRise, StripPlan& ioPlan) const;
  /// What a strip has then in the middle of an edge. Its plan tells the radius that most of the edge gets, if that is
  /// more.
  static double RadiusInMiddle(const std::vector<StripPlan::Knot>& iKnots);

 private:
  struct Sample {
    size_t edge;
    double at;  // along the edge; a joint comes twice
    gp_Pnt point;
    double step;  // from the one before, as far as the radius may change on the way
    double room;  // the radius that fits here
  };
  std::vector<double> GetLevels(double iSmallest) const;
  void Slope(double iRise, std::vector<double>& ioRadii) const;
  bool FillGaps(std::vector<double>& ioRadii) const;
  std::vector<size_t> FindKnots(const std::vector<double>& iRadii) const;
  bool Lower(double iSmallest, std::vector<double>& ioRadii) const;
  void Sweep(bool iBack, const std::function<void(size_t, size_t)>& iStep) const;
  size_t Next(size_t i) const { return (i + 1) % _samples.size(); }

  Chain _chain;
  double _radius;
  std::vector<Sample> _samples;
};

}  // namespace fillets
