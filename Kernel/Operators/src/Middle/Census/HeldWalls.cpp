#include "Middle/Census/HeldWalls.h"

#include <algorithm>
#include <cmath>

namespace middles {

HeldWalls::HeldWalls(const walls::Pairing& iPairing, const Census& iCensus)
    : _pairing(iPairing), _census(iCensus), _thicknesses(size_t(iCensus.faces.Extent()), 0) {
  std::vector<double> areas(_thicknesses.size(), 0);
  for (size_t i = 0; i < iCensus.on.size(); i++)
    if (const int face = iCensus.on[i]; face >= 0) {
      const walls::Sample& sample = iPairing.samples[i];
      _thicknesses[size_t(face)] += sample.area * sample.length, areas[size_t(face)] += sample.area;
    }
  for (size_t i = 0; i < areas.size(); i++)
    if (areas[i] > 0) _thicknesses[i] /= areas[i];
}

bool HeldWalls::Contain(const walls::Sample& iSample) const {
  constexpr double kAcross = 0.5;  // cosine: else the sample belongs to the same wall
  constexpr double kAbove = 0.9;   // the same: else it lies beside the border of a middle
  constexpr double kPlate = 0.9;   // share of the volume between walls: what slots leave of a block are walls
  const walls::Pair* const pair = _pairing.Find(iSample.face, iSample.opposite);
  if (!pair || std::ranges::min(pair->bulges) >= walls::kHollow) return false;  // bars between slots are walls
  const gp_XYZ place = iSample.GetMiddle();
  walls::SolidRays::Hit nearest;
  if (_pairing.explained < kPlate || !_census.skin || !_census.skin->FindNearest(place, nearest)) return false;
  return nearest.length < _thicknesses[size_t(nearest.face)] / 2 && std::abs(iSample.inward * nearest.out) < kAcross &&
         std::abs((place - nearest.place) * nearest.out) >= kAbove * nearest.length;
}

bool HeldWalls::Contain(const walls::Pair& iPair) const {
  double all = 0, held = 0;
  for (size_t i = 0; i < _census.on.size(); i++) {
    const walls::Sample& sample = _pairing.samples[i];
    if (!sample.IsFacing() || std::minmax(sample.face, sample.opposite) != std::minmax(iPair.faces[0], iPair.faces[1]))
      continue;
    all += sample.area;
    if (_census.on[i] < 0 && Contain(sample)) held += sample.area;
  }
  return held > all / 2;
}

}  // namespace middles
