#include "Middle/GrownTogether.h"

#include <BRep_Tool.hxx>
#include <algorithm>

#include "Cut/SkinExtension.h"
#include "Ground/ShapeGroups.h"
#include "Meet/MeetingSkins.h"

namespace middles {

namespace {

constexpr double kDeep = 0.15;  // of the thinnest wall: borders that lie so deep end in the matter
constexpr double kMore = 1.05;  // a little farther than needed, so that they cut each other

bool EndsInMatter(const walls::Pairing& iPairing, const TopoDS_Shape& iEdge, double iDepth) {
  double first, last;
  const Handle(Geom_Curve) curve = BRep_Tool::Curve(TopoDS::Edge(iEdge), first, last);
  walls::SolidRays::Hit hit;
  return !curve.IsNull() && !iPairing.rays->FindNearest(curve->Value((first + last) / 2).XYZ(), hit, iDepth);
}

/// How far a border has to go on to cross what it meets; 0 where that is thicker than any wall, as at the steps and
/// pockets of a board. The sides of an open tube meet nothing until they have come round.
double LengthToCross(const walls::Pairing& iPairing, double iThickest, const TopoDS_Shape& iSkin,
                     const TopoDS_Shape& iEdge) {
  const std::optional<skins::Landing> landing = skins::LandingOn(iSkin, iEdge, {iPairing.solid});
  if (!landing) return iThickest;
  double thickness = 0;
  for (const TopoDS_Shape& face : landing->faces)
    for (const walls::Pair& pair : iPairing.pairs)
      if (pair.thickness <= iThickest && std::ranges::count(pair.faces, iPairing.skin.Rank(face)))
        thickness = std::max(thickness, pair.thickness);
  return landing->most < 2 * thickness ? kMore * landing->most : 0;
}

}  // namespace

TopoDS_Shape GrowTogether(const walls::Pairing& iPairing, const TopoDS_Shape& iMiddle,
                          const Message_ProgressRange& iProgress) {
  double thinnest = 1e300, thickest = 0;
  for (const walls::Pair& pair : iPairing.pairs)
    if (pair.isWall) thinnest = std::min(thinnest, pair.thickness), thickest = std::max(thickest, pair.thickness);
  const QORShapes faces = cutting::CellsOf(iMiddle, TopAbs_FACE);
  const std::vector<int> groups = cutting::Groups(faces);
  std::vector<QORShapes> pieces;
  for (size_t i = 0; i < faces.size(); i++) {
    pieces.resize(std::max(pieces.size(), size_t(groups[i]) + 1));
    pieces[groups[i]].push_back(faces[i]);
  }
  skins::SkinMeeting meeting;
  meeting.solid = iPairing.solid;
  for (const QORShapes& piece : pieces) {
    const TopoDS_Shape skin = cutting::Assembled(piece);
    meeting.skins.push_back(skin);
    for (const TopoDS_Shape& edge : cutting::BorderOf(piece))
      if (EndsInMatter(iPairing, edge, kDeep * thinnest))
        if (const double length = LengthToCross(iPairing, thickest, skin, edge); length > 0)
          meeting.growths.push_back({{edge}, length});
  }
  if (meeting.skins.size() < 2 || meeting.growths.empty()) return {};
  return skins::JoinMeeting(meeting, iProgress).shape;
}

}  // namespace middles
