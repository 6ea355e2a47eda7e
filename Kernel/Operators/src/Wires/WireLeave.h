#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <TopoDS_Face.hxx>

#include "Ground/BlendSurface.h"
#include "Wires/WireTrack.h"

namespace skins {

/// How a surface leaves a wire that runs on a skin: square to the wire and tangent to the skin, which goes on there.
class Leave {
 public:
  enum Heading {
    Outward = 0,  // off the border of the skin; inside it towards the given points
    Right = 1,    // the skin stays on the left of the wire, seen against its oriented normal
    Left = -1
  };
  /// `iTowards` gives a point on the other side for a place on the track. Throws when the wire is not on the skin.
  Leave(const Track& iTrack, const TopoDS_Shape& iSkin, Heading iHeading,
        const std::function<gp_Pnt(double)>& iTowards);

  Rung At(const Track::Place& iPlace) const;
  gp_Vec NormalAt(const Track::Place& iPlace) const;  // the skin's normal, as its faces are oriented
  const TopoDS_Face& FaceAt(const Track::Place& iPlace) const { return StretchAt(iPlace).face; }

 private:
  struct Stretch {
    double from, to;  // parameters on the edge
    TopoDS_Face face;
    SurfacePtr surface;
    double sign;    // direction = sign * (travel ^ surface normal)
    double facing;  // of the face against its surface
    gp_Pnt2d start;
  };
  const Stretch& StretchAt(const Track::Place& iPlace) const;
  gp_Pnt2d FootAt(const Track::Place& iPlace, const Stretch& iStretch) const;

  const Track& _track;
  std::vector<std::vector<Stretch>> _stretches;  // by edge
};

}  // namespace skins
