#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Topology/ShapeHistory.h"

class QORGeoFactory;
class QORSurface;

/// Surfaces that tell how they were made. They are entered in the factory before a body is made of the faces on them;
/// those that no body takes leave it again.
class QORMadeSurfaces {
 public:
  explicit QORMadeSurfaces(QORGeoFactory* iFactory) : _factory(iFactory) {}
  QORMadeSurfaces(const QORMadeSurfaces&) = delete;
  ~QORMadeSurfaces();
  /// What a ball has left knows its radius, its side and where it touched. What none of the radii fits, such as the
  /// patch in a corner, stays a plain surface.
  void EnterFillets(const QORShapes& iStrips, const std::vector<double>& iRadii);
  /// Free-form surfaces that span a contour.
  void EnterPatches(const TopoDS_Shape& iFaces);

 private:
  QORGeoFactory* _factory;
  std::vector<QORSurface*> _entered;
};
