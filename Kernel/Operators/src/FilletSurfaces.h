#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Topology/ShapeHistory.h"

class QORGeoFactory;
class QORSurface;

/// The surfaces that a ball leaves know its radius, its side and where it touched. They are entered in the factory
/// before a body is made of the strips, and those that no body takes leave it again.
class QORFilletSurfaces {
 public:
  explicit QORFilletSurfaces(QORGeoFactory* iFactory) : _factory(iFactory) {}
  QORFilletSurfaces(const QORFilletSurfaces&) = delete;
  ~QORFilletSurfaces();
  /// What none of the radii fits, such as the patch in a corner, stays a plain surface.
  void Enter(const QORShapes& iStrips, const std::vector<double>& iRadii);

 private:
  QORGeoFactory* _factory;
  std::vector<QORSurface*> _entered;
};
