#include "Offset/Settle/OffsetSettle.h"

#include <algorithm>

#include "Base/OcctGuard.h"
#include "Offset/Settle/OffsetBevels.h"
#include "Offset/Settle/OffsetCaps.h"
#include "Offset/Settle/OffsetCorners.h"
#include "Offset/Settle/OffsetPockets.h"
#include "Offset/Settle/OffsetShims.h"
#include "Offset/Settle/OffsetVanish.h"
#include "Offset/Settle/OffsetWalls.h"

namespace offsets {

namespace {

// Those that came of vertices which now miss their faces.
std::set<int> FindMissed(const Model& iModel, const Model& iStart) {
  const std::vector<int> missing = GetMissing(iModel);
  std::set<int> missed;
  for (int i = 0; i < int(iStart.vertices.size()); i++)
    if (std::ranges::any_of(missing, [&](const int vertex) {
          return vertex == iModel.Root(i) || (vertex >= int(iStart.vertices.size()) &&
                                              iModel.vertices[vertex].from.Distance(iStart.vertices[i].from) == 0);
        }))
      missed.insert(i);
  return missed;
}

// True where a round wall might as well have left a plane.
bool SettleSharp(Model& ioModel, bool iCollapse, bool iLeavesPlanes = false) {
  DropTurnedEdges(ioModel);
  if (iCollapse) DropTurnedRings(ioModel);
  PlaceVertices(ioModel);
  bool mayLeave = false;
  while (DropPartingEdge(ioModel, iLeavesPlanes) ||
         (mayLeave |= !iLeavesPlanes && MayLeavePlane(ioModel), iCollapse && DropReversedEdge(ioModel)))
    PlaceVertices(ioModel);
  ioModel.isFolded = !iCollapse && FindReversedEdge(ioModel) >= 0;
  AddCaps(ioModel);
  ioModel.isFolded |= SplitVertices(ioModel, !iCollapse) && !iCollapse;  // corners may be split otherwise
  if (iCollapse)
    DropMissedFaces(ioModel);
  else
    ioModel.isFolded |= !GetMissing(ioModel).empty();  // faces may have gone there
  CloseTips(ioModel);
  return mayLeave;
}

size_t CountFaces(const Model& iModel) { return std::ranges::count_if(iModel.faces, &Face::alive); }

// Where a rounded edge leaves a crevice beside a wall, and the move uses up the round, the tops on both sides would
// meet over the crevice and come too near to its bottom. It stays, between straight walls. False where that does not
// do.
bool OpenCrevices(Model& ioModel, bool iCollapse) {
  std::set<int> ends;
  for (const int cusp : ioModel.cusps)
    for (const bool last : {false, true})
      if (ioModel.edges[cusp].alive) ends.insert(ioModel.End(cusp, last));
  if (!StraightenRounds(ioModel, ends)) return false;
  AddBevels(ioModel, FindParted(ioModel, ends));
  SettleSharp(ioModel, iCollapse);
  return GetMissing(ioModel).empty();
}

// Those that don't help go again.
void AddHelpfulBevels(Model& ioModel, const Model& iStart, const std::set<int>& iMissed, bool iCollapse) {
  constexpr int kRounds = 3;
  const size_t missing = GetMissing(ioModel).size();
  std::set<int> parted = FindParted(iStart, iMissed);
  for (int round = 0; round < kRounds && !parted.empty(); round++) {
    Model beveled = iStart;
    const std::map<int, int> below = AddBevels(beveled, parted);
    SettleSharp(beveled, iCollapse);
    const std::vector<int> left = GetMissing(beveled);
    std::set<int> useless;  // vertices
    for (const auto& [bevel, edge] : below)
      for (const Loop& loop : beveled.faces[bevel].loops)
        for (const Use& use : loop)
          if (std::ranges::count(left, beveled.Start(use)))
            for (const bool last : {false, true}) useless.insert(iStart.End(edge, last));
    if (useless.empty()) {
      if (left.size() < missing) ioModel = std::move(beveled);
      return;
    }
    // Neighbours share their corners.
    for (bool more = true; more;)
      more = std::erase_if(parted, [&](int edge) {
               const int ends[] = {iStart.End(edge, false), iStart.End(edge, true)};
               if (!useless.count(ends[0]) && !useless.count(ends[1])) return false;
               useless.insert(std::begin(ends), std::end(ends));
               return true;
             }) > 0;
  }
}

// A plane in each of their corners. False where others are missing, too.
bool CloseLostEnds(Model& ioModel) {
  try {
    Model cut = ioModel;
    if (!CutCorners(cut, FindLostEnds(cut)) || !GetMissing(cut).empty()) return false;
    ioModel = std::move(cut);
    return true;
  } catch (const Standard_Failure& failure) {  // rounds may go on straight there
    QORPassOnMishap(failure);
    return false;
  }
}

// Sharp corners are what is wanted: bevels come only where those miss their faces.
void SettleAsItIs(Model& ioModel, bool iCollapse, const std::function<void(const Model&)>& iTellOpen) {
  Model start = ioModel;
  // A bore that was taken to meet its chamfer still may have gone as a whole, or miss it.
  if (SettleSharp(ioModel, iCollapse)) try {
      Model parted = start;
      SettleSharp(parted, iCollapse, true);
      if (GetMissing(parted).empty() && (!GetMissing(ioModel).empty() || CountFaces(parted) > CountFaces(ioModel)))
        ioModel = std::move(parted);
    } catch (const Standard_Failure& failure) {  // it does meet it
      QORPassOnMishap(failure);
    }
  if (GetMissing(ioModel).empty() || CloseLostEnds(ioModel)) return;
  if (iTellOpen) iTellOpen(ioModel);
  try {
    if (Model straight = start; StraightenRounds(straight, FindMissed(ioModel, start))) {
      const Model sharp = straight;
      SettleSharp(straight, iCollapse);
      if (GetMissing(straight).size() < GetMissing(ioModel).size()) start = sharp, ioModel = std::move(straight);
    }
  } catch (const Standard_Failure& failure) {  // the rounds just go
    QORPassOnMishap(failure);
  }
  if (GetMissing(ioModel).empty()) return;
  const std::set<int> missed = FindMissed(ioModel, start);
  try {
    if (Model prolonged = start; ProlongRounds(prolonged, missed)) {
      AddBevels(prolonged, FindParted(prolonged, missed));
      SettleSharp(prolonged, iCollapse);
      if (GetMissing(prolonged).empty()) {
        ioModel = std::move(prolonged);
        return;
      }
    }
  } catch (const Standard_Failure& failure) {  // bevels alone may do
    QORPassOnMishap(failure);
  }
  try {
    AddHelpfulBevels(ioModel, start, missed, iCollapse);
  } catch (const Standard_Failure& failure) {  // without them crossings may still tell
    QORPassOnMishap(failure);
  }
  try {
    AddShims(ioModel);
  } catch (const Standard_Failure& failure) {  // the same
    QORPassOnMishap(failure);
  }
  // What misses by less is built nevertheless.
  const auto isFar = [&](const int vertex) { return ioModel.vertices[vertex].gap > kLoose * ioModel.distance; };
  if (std::ranges::none_of(GetMissing(ioModel), isFar)) return;
  // A slit in the corner of a bent sheet leaves three places there, once it is narrower than what the move fills up.
  if (Model split = ioModel; SplitVertices(split, !iCollapse, {}, true) && GetMissing(split).empty()) {
    ioModel = std::move(split);
    return;
  }
  try {
    if (Model prolonged = start; ProlongEnds(prolonged, missed)) {
      SettleSharp(prolonged, iCollapse);
      if (GetMissing(prolonged).empty()) ioModel = std::move(prolonged);
    }
  } catch (const Standard_Failure& failure) {  // without them crossings may still tell
    QORPassOnMishap(failure);
  }
}

}  // namespace

void Settle(Model& ioModel, bool iCollapse, const std::function<void(const Model&)>& iTellOpen) {
  if (iCollapse) DropClosedPockets(ioModel);
  if (!ioModel.cusps.empty()) try {
      if (Model opened = ioModel; OpenCrevices(opened, iCollapse)) {
        ioModel = std::move(opened);
        return;
      }
    } catch (const Standard_Failure& failure) {  // their rounds just go
      QORPassOnMishap(failure);
    }
  SettleAsItIs(ioModel, iCollapse, iTellOpen);
}

}  // namespace offsets
