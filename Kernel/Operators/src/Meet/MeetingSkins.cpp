#include "Meet/MeetingSkins.h"

#include <Message_ProgressScope.hxx>
#include <algorithm>

#include "Cut/CutEngine.h"
#include "Ground/ShapeGroups.h"
#include "Join/ShapeSimplify.h"
#include "Meet/MeetingParts.h"

namespace skins {

using namespace meeting;
using cutting::CellsOf;

JoinedSkins JoinMeeting(const SkinMeeting& iMeeting, const Message_ProgressRange& iProgress) {
  Message_ProgressScope scope(iProgress, "Joining skins", 13);
  JoinedSkins joined;
  std::vector<Part> parts;
  for (const TopoDS_Shape& skin : iMeeting.skins) {
    if (CellsOf(skin, TopAbs_FACE).empty()) {
      joined.faults = {{{skin}, "Only skins can be joined: this body has no faces"}};
      return joined;
    }
    parts.push_back({Part::Skin, skin});
  }
  ExtrapolateConnectionSkins(iMeeting, parts, joined.left, scope.Next(3));
  AddBridges(iMeeting, parts, joined.left);
  AddStripsOfBridges(iMeeting, 0, parts, scope.Next());

  std::unique_ptr<Engine> engine = IntersectSkins(parts, iMeeting, scope.Next(3));
  if (engine && !iMeeting.hasWholeCorners && GrowOnlyWhatReaches(*engine, iMeeting, parts, scope.Next()))
    engine = IntersectSkins(parts, iMeeting, scope.Next(2));
  if (const size_t count = parts.size(); engine && AddLedBridges(*engine, iMeeting, parts, joined.left)) {
    AddStripsOfBridges(iMeeting, count, parts, scope.Next());
    engine = IntersectSkins(parts, iMeeting, scope.Next(2));
  }
  if (SkinMeeting plain = iMeeting; engine && ResetCrossingBlends(*engine, parts, plain))
    return JoinMeeting(plain, scope.Next(9));
  const size_t before = parts.size();
  if (engine) {
    AddCutsLedOn(*engine, parts);
    AddLinesInGaps(*engine, parts);
  }
  if (parts.size() > before) engine = IntersectSkins(parts, iMeeting, scope.Next(3));
  if (!engine) {
    joined.faults = {{iMeeting.skins, "These skins cannot be cut by each other"}};
    return joined;
  }

  QORShapes faces = ChoosePieces(*engine, iMeeting, parts);
  cutting::Orient(faces);  // else faces in line would not merge
  joined.shape = cutting::Assembled(faces);
  TellHistory(*engine, iMeeting, parts, faces, joined);
  CloseVainSlits(faces, joined);
  if (iMeeting.simplify) Simplify(joined);
  return joined;
}

}  // namespace skins
