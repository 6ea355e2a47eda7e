#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <Message_ProgressRange.hxx>
#include <optional>
#include <utility>
#include <vector>

#include "Grow/SkinGrowth.h"
#include "Maths/Tolerance.h"

namespace skins {

/// Border edges that grow as one strip, by a length or until they meet the first of some limits.
struct ExtensionGroup {
  QORShapes edges;
  double length = 0;
  QORShapes limits = {};
};

struct SkinExtension {
  std::vector<ExtensionGroup> groups;
  bool propagates = true;               // border edges that go on smoothly follow
  double smoothAngle = QORSmoothAngle;  // up to this angle
  bool joinsGroups = true;  // strips of neighbouring groups with the same length meet in their common corner
  SkinGrowth::Sides sides = SkinGrowth::Prolonged;
  enum Trim { Pass, Strip, Skin, SkinByLonger } trim = Pass;  // what ends on a limit, also one that is too short
  bool keepLarger = false;  // after a trim: the larger part, else that of the old border
  bool stripOnly = false;   // the old skin is taken away
  enum Holes { KeepHoles, TouchedHoles, HolesOfGrownFaces, AllHoles } closedHoles = KeepHoles;
};

/// A skin grown in several groups. Edges that cannot grow, or meet no limit, are named among the faults.
QORShapeOutcome ExtendSkin(const TopoDS_Shape& iSkin, const SkinExtension& iExtension,
                           const Message_ProgressRange& iProgress = Message_ProgressRange());

/// Faces of a grown skin and those that they come from.
struct GrownFaces {
  std::vector<std::pair<TopoDS_Shape, TopoDS_Shape>> pairs;  // grown, original
  TopoDS_Shape OriginalOf(const TopoDS_Shape& iCell) const;  // itself when it did not change
};
/// The skin grown over all its free borders, as far as they can grow: a larger ground for what is made on it.
TopoDS_Shape GrownOverAllBorders(const TopoDS_Shape& iSkin, double iLength, GrownFaces& oFaces);

/// Where the skin, prolonged over one of its border edges, would land on a body.
struct Landing {
  double least = 0, most = 0;  // distances along the prolonged skin
  QORShapes faces;             // that it reaches
};
std::optional<Landing> LandingOn(const TopoDS_Shape& iSkin, const TopoDS_Shape& iEdge, const QORShapes& iTargets);

}  // namespace skins
