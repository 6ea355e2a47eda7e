// One call of the fillet operator for the ribbons that were chosen.
#include "PliesAttempt.h"

#include <algorithm>
#include <list>
#include <memory>

#include "Base/Diagnosis.h"
#include "Base/Trace.h"
#include "FilletReasons.h"
#include "Geometry/Factory.h"
#include "Operators/Fillet.h"
#include "QORAutoFilletMessages.h"
#include "Run/RoundingReview.h"
#include "Topology/Journal.h"
#include "Topology/Objects.h"
#include "Topology/Places.h"

namespace {

/// Ribbons in the form of the fillet operator, which must not outlive it.
class RibbonConverter {
 public:
  // The ribbon and its radius belong to this converter; the caller gets a plain pointer that it
  // must not delete. The address of the source ribbon is the key for Find.
  QORDynEdgeFilletRibbon* ConvertRibbon(const QORFOPRibbon& iRibbon, double iRadius, double iSmallest) {
    _ribbons.push_back({&iRibbon, QORDynFilletRadius(iRadius), nullptr});
    Converted& made = _ribbons.back();
    QORListPtrQORDynFilletRadius radii;
    radii.Append(&made.radius);
    // The chain is complete. The operator's own propagation would go on along faces that are to be kept.
    made.ribbon = std::make_unique<QORDynEdgeFilletRibbon>(iRibbon.GetEdges(), radii, 0, QORListPtrQOREdge());
    made.ribbon->SetReconfigFillFunction(QORGetFreeFormFillFunction(), 1);
    made.ribbon->SetSmallestRadius(iSmallest);
    return made.ribbon.get();
  }
  QORDynEdgeFilletRibbon* Find(const QORFOPRibbon* iRibbon) const {
    for (const Converted& one : _ribbons)
      if (one.from == iRibbon) return one.ribbon.get();
    return nullptr;
  }

 private:
  struct Converted {
    const QORFOPRibbon* from;
    QORDynFilletRadius radius;
    std::unique_ptr<QORDynEdgeFilletRibbon> ribbon;
  };
  // A list, because each operator ribbon is given the address of its radius in here. A vector
  // would move its elements as it grows and leave these addresses dangling.
  std::list<Converted> _ribbons;
};

/// With one slope edge among them all take the slope range, which lies above the other.
const QORFOPRange& RangeOf(const QORFOPRibbon& iRibbon, const PliesSettings& iSettings, const PliesState& iState) {
  const bool isSlope = iState.IsSlopeRibbon(iRibbon);
  if (iRibbon.GetConvexity() == 1) return isSlope ? iSettings.slopeConvex : iSettings.convex;
  return isSlope ? iSettings.slopeConcave : iSettings.concave;
}

/// The fillets stop a little before they would overlap. A vertex with an edge too short for that gets no patch.
void AddPatches(const PliesPlace& iPlace, const QORListPtrQORFOPVertex& iVertices, const RibbonConverter& iConverter,
                QORDynAdvancedFillet& ioFillet) {
  const double resolution = iPlace.factory->GetResolution();
  QORListPtrQORDynFilletBlendVertex blends;
  for (const QORFOPVertex* vertex : iVertices) {
    QORListPtrQORFOPRibbon ribbons;
    QORListPtrQORDynFilletRibbon converted;
    QORRawColldouble relative, lengths, shares;
    QORRawCollint senses;
    QORListPtrQOREdge edges;
    vertex->GetRibbons(&ribbons);
    for (const QORFOPRibbon* ribbon : ribbons) {
      // Find gives null for a ribbon that was not converted, so all ribbons at these vertices must
      // be in the choice. SelectForPatches sees to that.
      converted.Append(iConverter.Find(ribbon));
      relative.Append(1.3);
    }
    if (ioFillet.ConvertSetbacksFromRelativeToAbsolute(converted, relative, lengths, edges, shares, senses)) continue;
    // A share is refused near 0 and near 1 alike. With a resolution of 0.001 the limit is 0.002,
    // so 0.9985 fails with only 0.0015 left, and one such edge costs the whole vertex its patch.
    if (std::ranges::any_of(shares, [&](double share) { return std::min(share, 1 - share) < 2 * resolution; }))
      continue;
    QORListPtrQORDynFilletBlendVertexSpec specs;
    for (int i = 1; i <= edges.Size(); i++)
      specs.Append(QORCreateDynFilletBlendVertexSpec(edges[i], shares[i], senses[i]));
    blends.Append(QORCreateDynFilletBlendVertex(0, specs));
    for (QORDynFilletBlendVertexSpec* spec : specs) delete spec;
  }
  ioFillet.SetBlendVertices(blends);
  for (QORDynFilletBlendVertex* blend : blends) delete blend;
}

void SetRibbonsInFillet(const PliesPlace& iPlace, const PliesSettings& iSettings, const PliesState& iState,
                        const QORFOPChoice& iChoice, RibbonConverter& ioConverter, QORDynAdvancedFillet& ioFillet) {
  for (const QORFOPRibbon* ribbon : iChoice.ribbons) {
    const QORFOPRange& range = RangeOf(*ribbon, iSettings, iState);
    // Take a range with smallest 4 and Middle() 5, and a least of 4.5: a choice that adapts gives
    // 4, any other 4.5.
    const double smallest = std::min(iChoice.least, iChoice.adapts ? range.smallest : range.Middle());
    ioFillet.Append(ioConverter.ConvertRibbon(*ribbon, range.Middle(), smallest));
  }
  // Patches look up the converted ribbons, so this has to follow the loop.
  if (iChoice.patches.Size()) AddPatches(iPlace, iChoice.patches, ioConverter, ioFillet);
}

void MarkRibbonsAsFailing(const QORListPtrQORFOPRibbon& iRibbons, PliesAttempt& ioAttempt) {
  for (const QORFOPRibbon* ribbon : iRibbons)
    for (QOREdge* edge : ribbon->GetEdges()) ioAttempt.failures.push_back({edge, ioAttempt.error});
}

/// Faces may vanish under a fillet, solids may not.
void CheckSolids(QORBody* iOld, QORBody* iNew) {
  int vertices, edges, faces, old, now;
  iOld->GetNbCells(vertices, edges, faces, old);
  QORVUXCheck(iNew)->GetNbCells(vertices, edges, faces, now);
  // Only a drop in number fails: going from 2 solids to 3 is accepted, from 2 to 1 is not.
  if (now < old) QORFail(QORFilletSwallowsSolid, iOld->GetFactory());
}

}  // namespace

// Success hands over the body, along with failures read from the warning. An error leaves the body
// in oAttempt as it was, sets the text and marks all chosen ribbons. A preview has no journal and
// does not compare solids.
void FilletRibbons(const PliesPlace& iPlace, const PliesSettings& iSettings, const PliesState& iState,
                   const QORFOPChoice& iChoice, PliesAttempt& oAttempt) {
  // Declared before the operator so that it is destroyed after it, since the operator works with
  // ribbons and radii that live in here.
  RibbonConverter converter;
  const std::unique_ptr<QORDynAdvancedFillet> fillet(QORCreateDynAdvancedFillet(
      iPlace.factory, iPlace.Data(iSettings.previewOnly ? nullptr : &oAttempt.journal), iState.body));
  fillet->SetMultiRibbonSafeMode(true);
  if (iSettings.previewOnly) fillet->SetPreviewMode();
  fillet->RequireExtensible()->SetParentProgressBar(iPlace.progress, 0, 0);
  SetRibbonsInFillet(iPlace, iSettings, iState, iChoice, converter, *fillet);

  // Kept outside the lambda: CheckSolids can fail when the result already exists, and the error
  // branch then still has to remove it.
  QORBody* result = nullptr;
  const auto error = QORTry([&] {
    fillet->Run();
    result = fillet->GetResult();
    if (!iSettings.previewOnly) CheckSolids(iState.body, result);
  });
  if (!error) {
    ReadFilletReasons(std::unique_ptr<QORTopOpInError>(fillet->GetWarning()).get(), oAttempt.failures);
    oAttempt.body = result;
    return;
  }
  if (result) iPlace.factory->Remove(result, 1);
  ReadFilletReasons(dynamic_cast<const QORTopOpInError*>(error.get()), oAttempt.failures);
  oAttempt.error = error->GetMessageText().CastToCharPtr();
  // Copies oAttempt.error into each failure, so the text has to be set first.
  MarkRibbonsAsFailing(iChoice.ribbons, oAttempt);
}

// ------------------------------------------------------------------ from one body to the next

namespace {

// A cell may have several images, one or none. Images of another kind than the cells asked for
// fall out through the dynamic cast, and two cells with the same image yield it once.
template <class Cells>
Cells TransferCells(const QORVUXCellTracker& iTracker, const Cells& iCells) {
  QORListPtrQORCell old, images;
  old.Append(iCells);
  iTracker.GetImages(old, images);
  using Cell = std::remove_pointer_t<std::decay_t<decltype(*iCells.begin())>>;
  Cells cells;
  for (QORCell* image : images)
    if (auto* cell = dynamic_cast<Cell*>(image)) cells.AppendUnique(cell);
  return cells;
}

/// Borders of new faces that turn by no more than these do in corners.
void AppendEdgesNotToFillet(QORBody* iBody, const PliesPlace& iPlace, QORVUXJournalList& ioJournal,
                            QORListPtrQOREdge& ioEdges) {
  QORListPtrQORCell created;
  QORTopJournalSpy(iPlace.configuration).GetCreatedCells(&ioJournal, 1, created);
  for (QORCell* cell : created) {
    SharpEdge one{cell->CastToEdge(), 0, 0, true, {}};
    if (cell->IsIn(iBody) && IsSharp(iBody, one) && GetTurn(one) <= kPlayInCorners) ioEdges.AppendUnique(one.edge);
  }
}

// Starts from an empty state, so whatever of the old one is not transferred here is lost.
PliesState TransferCellsToNewBody(QORBody* iBody, const PliesPlace& iPlace, const PliesState& iState,
                                  QORVUXJournalList& ioJournal) {
  const std::unique_ptr<QORVUXCellTracker> tracker(QORVUXCellTracker::CreateCellTracker(iPlace.configuration));
  tracker->SetBody(iBody, &ioJournal);
  PliesState state;
  state.body = iBody;
  state.keepFaces = TransferCells(*tracker, iState.keepFaces);
  state.slopeEdges = TransferCells(*tracker, iState.slopeEdges);
  for (const PliesPatch& patch : iState.patches) {
    QORListPtrQORVertex vertices;
    vertices.Append(patch.now);
    vertices = TransferCells(*tracker, vertices);
    // When the vertex is gone the patch stays, with null as its place. The given vertex is never
    // translated, as it is the one that gets reported.
    state.patches.push_back({patch.given, vertices.Size() ? vertices[1] : nullptr});
  }
  // An edge cut in two passes its reason on to both pieces; one without an image drops its
  // failure.
  for (const PliesFailure& failure : iState.failures) {
    QORListPtrQOREdge edges;
    edges.Append(failure.edge);
    for (QOREdge* edge : TransferCells(*tracker, edges))
      state.failures.push_back({edge, failure.reason, failure.isSetAside});
  }
  state.edgesNotToFillet = TransferCells(*tracker, iState.edgesNotToFillet);
  AppendEdgesNotToFillet(iBody, iPlace, ioJournal, state.edgesNotToFillet);
  // The analysis is given the new state, so the lists above are filled in before it.
  state.sharp = AnalyseSharpEdges(iPlace, state, false);
  return state;
}

}  // namespace

void ReportPatches(const QORFOPChoice& iChoice, QORBody* iResult, PliesState& ioState, PliesReport& ioReport) {
  for (const QORFOPVertex* vertex : iChoice.patches) {
    // There is no test for the end, as SelectForPatches takes only vertices that stand in the
    // state's patches. The lookup compares vertices of the body before the attempt, so it has to
    // run before the state is transferred.
    const auto patch = std::ranges::find(ioState.patches, vertex->GetVertex(), &PliesPatch::now);
    if (!iResult || iResult->Contains(patch->now)) ioReport.failedPatches.AppendUnique(patch->given);
    ioState.patches.erase(patch);
  }
}

// Failures name edges of the old body, so they are set aside before the transfer, which then
// carries them over to the new one.
PliesState FollowAttempt(const PliesPlace& iPlace, PliesState iState, const QORFOPChoice& iChoice,
                         PliesAttempt& ioAttempt, PliesReport& ioReport) {
  for (const PliesFailure& failure : ioAttempt.failures) {
    QORListPtrQOREdge edges;
    edges.Append(failure.edge);
    iState.SetAside(edges, failure.reason);
  }
  ReportPatches(iChoice, ioAttempt.body, iState, ioReport);
  if (ioAttempt.body) return TransferCellsToNewBody(ioAttempt.body, iPlace, iState, ioAttempt.journal);
  // This clears older failures too. The patches just tried were erased by ReportPatches, so the
  // next choice cannot take them again.
  if (iChoice.patches.Size()) iState.failures.clear();  // without patches their ribbons have another chance
  return iState;
}
