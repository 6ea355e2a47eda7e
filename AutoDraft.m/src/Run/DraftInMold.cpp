/*
 * Drafts a half by way of its negative. DraftInMold raises a room over the parting, takes the
 * half's solid out of it to get the mold, has DraftHalf draft that mold, and takes the result out
 * of the solid again. The steps write to one local journal, by which faces are followed from the
 * solid into the mold and the final body, so their order matters. Where a step fails or a check on
 * its result does not hold, the caller gets nothing.
 */
#include "Run/DraftInMold.h"

#include <algorithm>
#include <cmath>
#include <memory>

#include "Geometry/Factory.h"
#include "Maths/Boxes.h"
#include "Operators/Assemble.h"
#include "Operators/GeneralFuse.h"
#include "Operators/Sweep.h"
#include "Topology/BodyBuilding.h"
#include "Topology/Journal.h"
#include "Topology/Objects.h"
#include "Walls/DraftShell.h"
#include "Walls/DraftUtilities.h"

namespace {

// Owns the operator and destroys it on return, so the result is handed to ioBodies before that. A
// null operator or a failed run gives null.
QORBody* ResultOf(QORTopOperator* iOperator, Bodies& ioBodies) {
  const std::unique_ptr<QORTopOperator> made(iOperator);
  if (!made || QORTry([&] { made->Run(); })) return nullptr;
  return ioBodies.Keep(made->GetResult());
}

QORBody* Without(QORBody* iBody, QORBody* iOther, const QORTopData& iData, Bodies& ioBodies) {
  return ResultOf(QORPGMCreateDynBoolean(iBody->GetFactory(), iData, 3, iBody, iOther), ioBodies);
}

/// All that lies above the parting, as one solid: a prism has one for each of its faces.
QORBody* RoomOver(QORBody* iParting, const QORMathDirection& iPulling, double iHeight, const QORTopData& iData,
                  Bodies& ioBodies) {
  QORGeoFactory* const factory = iParting->GetFactory();
  QORBody* const prism = ResultOf(QORCreateTopPrism(factory, iData, iParting, iPulling, 0, iHeight), ioBodies);
  if (!prism || prism->GetNbDomains() == 1) return prism;
  QORListPtrQORFace skin;
  QORRawCollint orientations;
  // A wall between two adjoining prisms bounds two solids and is left out; a face with a single
  // solid belongs to the outer skin and keeps its orientation towards that solid.
  for (QORFace* face : prism->GetFaces()) {
    QORListPtrQORCell solids;
    QORRawCollint sides;
    face->GetBoundedCells(prism, solids, &sides);
    if (solids.Size() == 1) skin.Append(face), orientations.Append(sides[1]);
  }
  QORListPtrQORBody from, closed;
  from.Append(prism);
  closed.Append(ioBodies.Keep(FreezeQORBody(CreateBodyMonoShellMultiFace(skin, orientations, factory))));
  QORListPtrQORCell cells;
  // The closed body is made without a journal, so the inner walls and other cells below dimension
  // 3 that it lost are reported by hand.
  QORListPtrQORGeometry inside;
  prism->GetCells(-1, cells);
  for (QORCell* cell : cells)
    if (cell->GetDimension() < 3 && !closed[1]->Contains(cell)) inside.Append(cell);
  iData.GetJournal()->ReportDeletion(inside);
  iData.GetJournal()->ReportRun(from, closed[1]);
  return ResultOf(QORCreateGMMultiBodyMergerOpe(factory, iData, closed), ioBodies);
}

/// Whether a part ends below the lid of the room over its parting: then that is as it was.
bool EndsBelowLid(QORBody* iRoom, QORBody* iMold, QORBody* iParting, const QORMathDirection& iPulling, double iHeight) {
  return std::ranges::all_of(iRoom->GetFaces(), [&](QORFace* face) {
    QORMathPoint place;
    // A room face still in the mold was not cut and passes. With a height of 100, a cut side face
    // whose inner point is at 50 passes too, but a cut lid at 100 is over 75 and fails.
    if (iMold->Contains(face) || !QORAutoDraftUtilities::FindInnerPoint(face, place)) return true;
    const std::vector<double> heights = QORAutoDraftUtilities::HeightsOver(iParting, place, iPulling);
    return std::ranges::none_of(heights, [&](double height) { return height > .75 * iHeight; });
  });
}

}  // namespace

std::optional<DraftedHalf> DraftInMold(const DraftSettings& iSettings, const MoldHalf& iHalf, QORBody* iParting,
                                       const QORListPtrQORFace& iCuts, const QORTopData& iData, Bodies& ioBodies) {
  if (iHalf.fromBelow.Size()) return {};
  QORMathBox box;
  iHalf.solid->GetBox(box);
  const double height = 2 * (box.GetHigh() - box.GetLow()).Norm();
  const QORMathDirection pulling(iSettings.pulling);
  // Collects the steps apart from the caller's journal, which stays as it was if the attempt is
  // given up.
  QORVUXJournalList journal(iData.GetSoftwareConfiguration());
  const QORTopData data(iData.GetSoftwareConfiguration(), &journal);
  QORBody* const room = RoomOver(iParting, pulling, height, data, ioBodies);
  QORBody* const mold = room ? Without(room, iHalf.solid, data, ioBodies) : nullptr;
  if (!mold || mold->GetNbDomains() != 1 || !EndsBelowLid(room, mold, iParting, pulling, height)) return {};

  DraftSettings inMold = FromBelow(iSettings);
  inMold.adds = inMold.keepsBorders = true;
  const QORAutoDraftShell faces(mold, inMold.pulling, inMold.angle);
  QORListPtrQORFace moving = iHalf.solid->GetFaces();
  moving.Remove(iHalf.kept);
  // Only images of the half's moving faces may be drafted; the room's own faces and images of the
  // half's kept face stay.
  QORListPtrQORFace kept = mold->GetFaces();
  kept.Remove(ImagesOf(moving, journal, mold));
  double budget = iHalf.budget / 2, forWedges = iHalf.forWedges / 2;  // the part may still need all of it
  WallLedger ofMold;
  DraftedHalf drafted =
      DraftHalf(inMold, {mold, faces, kept, {}, {}, iHalf.progress, ofMold, budget, forWedges}, data, ioBodies);
  if (!drafted.body) return {};
  drafted.body = Without(iHalf.solid, drafted.body, data, ioBodies);
  if (!drafted.body || drafted.body->GetNbDomains() != 1 || !drafted.body->IsSound()) return {};
  QORListPtrQORFace left = QORAutoDraftShell(drafted.body, iSettings.pulling, iSettings.angle).GetWalls();
  left.Remove(ImagesOf(iHalf.kept, journal, drafted.body));
  if (left.Size()) return {};
  // Walls that could not hang have turned, and left the parting: ledges wider than the resolution show in its area.
  const double area = AreaOf(iCuts), ledges = area - AreaOf(ImagesOf(iCuts, journal, drafted.body));
  // The allowance grows with the side of a square of that area: at a resolution of 0.001 and an
  // area of 10000, up to 0.1 may be missing.
  if (ledges > iHalf.solid->GetFactory()->GetResolution() * std::sqrt(area)) return {};
  journal.Duplicate(iData.GetJournal());
  iHalf.ledger.AddWay("matter added to the mold round the part", 0);
  return drafted;
}
