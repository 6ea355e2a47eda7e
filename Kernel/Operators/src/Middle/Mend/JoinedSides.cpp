#include "Middle/Mend/JoinedSides.h"

#include <cmath>

#include "Ground/ShapeGroups.h"
#include "Middle/Pieces/SheetCuts.h"

namespace middles {

namespace {

constexpr double kSame = 0.02;     // between thicknesses
constexpr double kStep = 0.3;      // the same of even walls beside a step: beyond a higher one lies another middle
constexpr double kFitted = 10;     // times the fuzz of exact sheets: no nearer do fitted edges keep to their surfaces
constexpr double kBlock = 1 / 3.;  // share of the volume between walls: with less a solid is made of lumps

/// The middle of each face, also of those on the other side of its wall.
std::vector<Foot> MiddlesOfAll(const walls::Sides& iSides, const std::vector<BuiltSide>& iBuilt) {
  std::vector<Foot> middles(iSides.GetPairing().skin.Count());
  for (const BuiltSide& side : iBuilt)
    for (const int face : side.side) middles[face] = side.layout.MiddleOf(face);
  std::vector<double> offs(middles.size(), kStep);
  for (const BuiltSide& side : iBuilt)
    for (const int face : side.side)
      for (const walls::Sides::Opposite& opposite : iSides.OppositesOf(face)) {
        const double off = std::abs(1 - 2 * side.layout.DepthOf(face) / opposite.pair->thickness);
        const bool isOwn = middles[opposite.face] && offs[opposite.face] == kStep;
        if (isOwn || off >= offs[opposite.face] || (off > kSame && !opposite.pair->IsEven(kSame))) continue;
        offs[opposite.face] = off, middles[opposite.face] = side.layout.MiddleOf(face);
      }
  return middles;
}

TopoDS_Shape MoveOnToOthers(const walls::Sides& iSides, const BuiltSide& iBuilt, const std::vector<Foot>& iMiddles,
                            const Census& iMoved, bool iIsFar) {
  if (iBuilt.moved.faces.empty()) return iBuilt.moved.shell;  // it was cut out of both sides
  Layout layout = iBuilt.layout;
  walls::Side side;
  for (int face = 0; face < iSides.GetPairing().skin.Count(); face++)
    if (iBuilt.moved.faces.count(face))
      side.push_back(face);
    else
      layout.Forget(face);
  struct Reach {
    const Census* moved;
    bool isFar;
  };
  // Borders that go farther may cross each other: then they go less far, but still up to what they meet. In a block
  // that is mostly a lump.
  const bool isInBlock = iSides.GetPairing().explained < kBlock;
  for (const Reach& reach : {Reach{&iMoved, true}, {&iMoved, false}, {nullptr, false}}) {
    if (reach.isFar ? !iIsFar : isInBlock && iIsFar) continue;
    layout.SetOthers(&iMiddles, reach.moved);
    layout.SetFar(reach.isFar);
    if (const MovedSide moved = Move(iSides, layout, side); moved.lost.empty()) return moved.shell;
  }
  return iBuilt.moved.shell;
}

}  // namespace

TopoDS_Shape Join(const walls::Sides& iSides, const std::vector<BuiltSide>& iBuilt, const Census& iMoved, bool iIsFar,
                  const std::function<Message_ProgressRange()>& iProgress) {
  const std::vector<Foot> middles = MiddlesOfAll(iSides, iBuilt);
  QORShapes sheets;
  for (const BuiltSide& side : iBuilt) sheets.push_back(MoveOnToOthers(iSides, side, middles, iMoved, iIsFar));
  if (sheets.size() < 2) return {};
  return cutting::Together(CutByEachOther(iSides.GetPairing(), sheets, iProgress(), kFitted));
}

}  // namespace middles
