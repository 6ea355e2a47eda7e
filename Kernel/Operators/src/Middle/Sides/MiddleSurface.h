#pragma once
// For the kernel's own sources: this header knows OCCT.
#include "Middle/Sides/DepthField.h"

namespace middles {

/// The surface of a face, moved into the matter. Null where it cannot be.
Handle(Geom_Surface) MovedInto(const walls::Skin& iSkin, int iFace, double iDepth);

/// An offset of a free-form surface as a spline of its own, with the same parameters: cuts and meshes ask for tens of
/// thousands of places on it, and each takes ten times as long on an offset. Others stay, and what a spline would miss.
Handle(Geom_Surface) AsSpline(const Handle(Geom_Surface) & iSurface, double iPlay);

/// Midway between the two faces of a pair, where that is a plane, cylinder, cone, sphere or torus. Else null. Where
/// they are the sides of a bend that were rounded apart, it has the parameters of the face oBend, which is -1 else.
Handle(Geom_Surface) SurfaceBetween(const walls::Pairing& iPairing, const walls::Pair& iPair, int& oBend);

struct MiddleSurface {
  Handle(Geom_Surface) surface;  // with the parameters of the face; null where there is none
  double depth = 0;              // about so far below the face
  bool isRoundBend = false;      // between sides of a bend that were rounded apart
  bool isSpline = false;         // no other surface will do
};
/// Midway between a face and what lies opposite. One thickness: moved. Two planes: the one between them. Else a spline
/// is needed, which this does not make.
MiddleSurface MiddleOf(const walls::Sides& iSides, int iFace, bool iWithRoundBends = true);
/// Through places that are as far from one side as from the other, for a face of any kind whose middle lies about so
/// deep.
Handle(Geom_Surface) SplineBetween(const walls::Sides& iSides, int iFace, const DepthField& iField, double iDepth);

}  // namespace middles
