#pragma once
#include <Geom_Surface.hxx>
#include <vector>

#include "Maths/PointVector.h"

/// Points of a surface with their unit normals.
struct QORSurfaceSample {
  QORMathPoint point;
  QORMathVector normal;
};

// Canonical surfaces through the samples; null when one of them lies farther away than the tolerance.
Handle(Geom_Surface) QORFitPlane(const std::vector<QORSurfaceSample>& iSamples, double iTolerance);
Handle(Geom_Surface) QORFitCylinder(const std::vector<QORSurfaceSample>& iSamples, double iTolerance);
Handle(Geom_Surface) QORFitCone(const std::vector<QORSurfaceSample>& iSamples, double iTolerance);
Handle(Geom_Surface) QORFitTorus(const std::vector<QORSurfaceSample>& iSamples, double iTolerance);

/// The direction that lies in all tangent planes; false when there is none, or more than one (a plane).
bool QORFindRuling(const std::vector<QORSurfaceSample>& iSamples, QORMathVector& oDirection);
