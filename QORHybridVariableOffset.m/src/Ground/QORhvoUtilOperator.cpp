/*
 * Sets up and runs the modeler's operators for offsetting, joining, extracting, cutting, growing,
 * healing and thickening. Failures take one of two ways: some methods let the error pass to the
 * caller, others catch it with QORTry and answer null, false or an empty list. For an offset,
 * RunOf wraps the operator in callbacks and RunWithoutRoundings drives them, trying a second time
 * when the faces that fail are roundings. Journals link the faces before and after a run, and the
 * searches for vanished and crossing faces rely on them. Cutting with a skin that is too small
 * alternates RunSplitBySkin with RunSkinExtrapol.
 */
#include "QORhvoUtilOperator.h"

#include "Operators/Assemble.h"
#include "Operators/Check.h"
#include "Operators/Domains.h"
#include "Operators/Heal.h"
#include "Operators/Offset.h"
#include "Operators/SkinExtrapolation.h"
#include "Operators/Split.h"
#include "Operators/VarOffset.h"
#include "Operators/Wires.h"
#include "QORHybridVariableOffsetMessages.h"
#include "QORhvoUtil.h"
#include "Topology/BodyBuilding.h"
#include "Topology/Journal.h"
#include "Topology/Objects.h"
#include "Topology/Places.h"
#include "Topology/Queries.h"
#include "Topology/ShapeUtilities.h"
#include "Topology/Smoothness.h"

// Has to come before the run. Apart from the first three settings, an option is passed on only
// when it is switched on, and otherwise the operator keeps its own default.
void QORhvoUtilOperator::SetUpOffset(QORThickPlus& ioOffset, const QORhvoHybridVariableOffsetContext& iContext) {
  ioOffset.SetSharpBorderMode(1);
  ioOffset.SetCrossingsAllowed(!iContext.hasTriedJointly);  // a second way is only worth a quick try
  ioOffset.SetJournalTypeForFaceOffset(QORVUXJournal::Creation);
  if (iContext.offsetMixte) ioOffset.SetOffsetMixte(1);
  if (iContext.g0Hermetization) {
    ioOffset.SetG0Hermetization(iContext.g0Hermetization);
    ioOffset.SetG0HermetizationTarget(iContext.g0HermetizationTarget);
  }
  if (iContext.g1Smoothing) {
    ioOffset.SetG1Smoothing(iContext.g1Smoothing);
    ioOffset.SetG1SmoothingTarget(iContext.g1SmoothingTarget);
  }
  // An allowed deviation goes to the operator only together with one of the three options that may
  // use it. Set alone it has no effect on the offset.
  if (iContext.deviationMode && (iContext.offsetMixte || iContext.g0Hermetization || iContext.g1Smoothing)) {
    ioOffset.SetDeviationMode(1);
    ioOffset.SetDeviationAllowed(iContext.deviationAllowed);
  }
}

namespace {

// A face counts as a rounding when it passes smoothly into at least two different neighbours. Two
// smooth edges shared with the same neighbour count once, which is why the faces are gathered and
// not the edges.
bool IsRounding(QORFace* iFace, QORBody* iSkin) {
  QORListPtrQORCell edges;
  QORListPtrQORFace smooth;
  iFace->GetCells(1, edges);
  for (QORCell* edge : edges) {
    QORListPtrQORFace pair;
    TopologicalBasic::GetBnddFaces(edge->CastToEdge(), iSkin, pair);
    // Border edges, and edges with more than two faces, say nothing about a smooth passage.
    if (pair.Size() != 2) continue;
    // The pair holds this face and its neighbour in either order, so the one that is not this face
    // is picked.
    if (!QORIsSharp(edge->CastToEdge(), pair[1], pair[2], QORSmoothAngle, QORTopTools::GetShell(iSkin, iFace)))
      smooth.AppendUnique(pair[pair[1] == iFace ? 2 : 1]);
  }
  return smooth.Size() >= 2;
}

}  // namespace

QORhvoOffsetRun QORhvoUtilOperator::RunOf(QORThickPlus& ioOffset, QORBody*& oResult) {
  // The callbacks hold ioOffset and oResult by reference. Both must outlive the returned run, and
  // each run overwrites oResult.
  return {[&](bool iWithout) { ioOffset.SetLocalRegularization(iWithout); },
          [&] {
            ioOffset.Run();
            oResult = ioOffset.GetResult();
            // The operator may end without an error and without a result. Turning that into a
            // failure lets RunWithoutRoundings look at errors alone.
            if (!oResult) QORFail(QORhvoInvalidOffset, ioOffset.GetFactory());
          },
          [&](QORListPtrQORFace& oFaces) { ioOffset.GetTrickyFaces(oFaces); },
          [&] { return ioOffset.GetVanishedFaces(); }};
}

std::unique_ptr<QORError> QORhvoUtilOperator::RunWithoutRoundings(QORhvoHybridVariableOffsetContext& ioContext,
                                                                  QORBody* iSkin, QORVUXJournalList* ioJournal,
                                                                  const QORhvoOffsetRun& iOffset,
                                                                  QORListPtrQORFace& oTricky) {
  // When local regularization was asked for, the first run has it already, and a second one would
  // only repeat it.
  const bool isAsked = ioContext.offsetMixte && ioContext.localRegularization;
  iOffset.setWithoutVanishing(isAsked);
  auto error = QORTry(iOffset.run);
  if (!error) return nullptr;
  // Read before another run can change what the operator reports. The list stays filled when the
  // second try succeeds, so success is to be read from the returned null and not from this list.
  iOffset.getTrickyFaces(oTricky);
  auto isRounding = [&](QORFace* face) { return IsRounding(face, iSkin); };
  if (isAsked) return error;
  if (iOffset.getVanishedFaces) {  // any other failure comes again, and takes as long
    // An offset that can name its vanished faces gets a second try only if there are some and each
    // is a rounding. The size is tested because all_of is true for an empty list. Without that
    // callback the tricky faces decide: a list without a single rounding ends it, an empty list
    // does not.
    const QORListPtrQORFace vanished = iOffset.getVanishedFaces();
    if (!vanished.Size() || !std::all_of(vanished.begin(), vanished.end(), isRounding)) return error;
  } else if (oTricky.Size() && std::none_of(oTricky.begin(), oTricky.end(), isRounding)) {
    return error;
  }
  iOffset.setWithoutVanishing(true);
  // If the second try fails too, the first error is returned, as it tells of the offset that was
  // asked for.
  if (const auto again = QORTry(iOffset.run)) return error;
  // Success is not enough: the second run may have dropped other faces too. A face of the skin
  // whose images in the journal include no face is gone, so ioJournal must be the one the offset
  // writes to. If one of these is no rounding, the first error stands although a result was made.
  QORListPtrQORCell faces, gone;
  iSkin->GetCells(2, faces);
  for (QORCell* face : faces) {
    QORListPtrQORCell images;
    QORhvoUtilJournal::GetAfterCellsFromJournal(face, ioJournal, images);
    if (std::none_of(images.begin(), images.end(), [](QORCell* image) { return image->CastToFace(); }))
      gone.Append(face);
  }
  if (!std::all_of(gone.begin(), gone.end(), [&](QORCell* face) { return isRounding(face->CastToFace()); }))
    return error;
  ioContext.GetOperator()->Warn(QORhvoRoundingsVanish, gone);
  return nullptr;
}

QORListPtrQORFace QORhvoUtilOperator::GetCrossingFaces(const QORhvoContext& iContext, QORBody* iResult,
                                                       QORVUXJournalList* iJournal) {
  // Just these two types of diagnosis count as a crossing; others are passed over.
  constexpr int crosses = 2, overlaps = 7;
  QORListPtrQORFace origins;
  const std::unique_ptr<QORShellIntersectionChecker> checker(
      QORCreateShellIntersectionChecker(iContext.GetFactory(), iContext.GetData(), iResult));
  checker->SetOnlyDisjoinFaces(1);
  // A check that fails gives an empty list, the same as a result without crossings.
  if (const auto error = QORTry([&] { checker->Run(); })) return origins;
  // Diagnoses count from 0 here, unlike the lists of the modeler.
  for (int i = 0; i < checker->GetNbDiagnoses(); i++) {
    const int type = checker->GetDiagnosis(i)->GetType();
    if (type != crosses && type != overlaps) continue;
    QORCell* pair[2];
    checker->GetDiagnosis(i)->GetCells(pair[0], pair[1]);
    for (QORCell* face : pair) {
      QORListPtrQORCell before;
      // The checker names faces of the result, while the caller needs those they were made from,
      // so the journal is read backwards. One origin can lie behind several crossings and is
      // listed once.
      QORhvoUtilJournal::GetBeforeCellsFromJournal(face, iJournal, before);
      for (QORCell* origin : before)
        if (origin->CastToFace()) origins.AppendUnique(origin->CastToFace());
    }
  }
  return origins;
}

QORListPtrQORFace QORhvoUtilOperator::GetFacesAtFault(const QORhvoHybridVariableOffsetContext& iContext, QORBody* iBody,
                                                      const QORListPtrQORFace& iNamed,
                                                      const std::function<double(QORFace*)>& iValueOf) {
  QORListPtrQORFace atFault;
  // A single name can't be narrowed down. With more, each face is offset alone: if the second of
  // three fails by itself, just that one is returned, and if none does, the trouble lies in their
  // meeting and all three are.
  if (iNamed.Size() > 1)
    for (QORFace* face : iNamed) {
      QORListPtrQORFace alone;
      alone.Append(face);
      const auto error = QORTry([&] {
        QORBody* const part = RunExtractCells(iContext, iBody, alone);
        // This offset looks for folds first, and makes nothing else of the face: a refusal comes at once.
        const std::unique_ptr<QORTopVarOffsetBridge> offset(
            QORTopVarOffsetBridge::Create(iContext.GetFactory(), iContext.GetData(), part, {}, {}));
        offset->AppendConstantFaces(part->GetFaces(), iValueOf(face));
        offset->SetNbMaxTries(0);
        offset->Run();
        // A missing result is made to throw, so that it ends up in error like other failures.
        if (!offset->GetResult()) QORhvoRefuse();
      });
      if (error) atFault.Append(face);
    }
  return atFault.Size() ? atFault : iNamed;
}

// ------------------------------------------------------------------ joining

double QORhvoUtilOperator::GetSewingTolerance(const QORhvoContext& iContext, const QORListPtrQORBody& iBodies,
                                              double iMost) {
  // Four times the most allowed, so that the quarter taken at the end can't exceed iMost. With
  // iMost 0.1 the start is 0.4; an edge of 0.2 lowers it to 0.2 and the tolerance to 0.05. Without
  // edges the tolerance is iMost itself, unless the resolution is larger.
  double shortest = 4 * iMost;
  for (QORBody* body : iBodies) {
    QORListPtrQORCell edges;
    body->GetCells(1, edges);
    // Edges no longer than the resolution are skipped, or a single degenerate one would pull the
    // tolerance down for all bodies.
    for (QORCell* edge : edges)
      if (const double length = edge->CastToEdge()->GetLength(); length > iContext.GetResolution())
        shortest = std::min(shortest, length);
  }
  return std::max(iContext.GetResolution(), shortest / 4);  // more could join the ends of an edge
}

QORBody* QORhvoUtilOperator::RunAssemble(const QORhvoContext& iContext, const QORListPtrQORBody& iBodies,
                                         double iTolerance, QORVUXJournalList* ioJournal) {
  const std::unique_ptr<QORHybAssemble> assemble(
      QORCreateNewTopAssemble(iContext.GetFactory(), iContext.GetData(ioJournal), iBodies));
  // The given tolerance is an upper limit; the shortest edge among the bodies can lower it.
  assemble->SetTolerance(GetSewingTolerance(iContext, iBodies, iTolerance));
  assemble->SetKeepSmallEdges(1);
  assemble->SetSuppressMode(1);
  assemble->Run();
  return assemble->GetResult();
}

QORBody* QORhvoUtilOperator::CreateBoundaryBody(const QORhvoContext& iContext, QORBody* iBody) {
  QORBody* const boundary =
      QORhvoUtil::RunOnce(QORCreateTopBoundary(iContext.GetFactory(), iContext.GetData(), QORhvoNeeded(iBody)));
  // The context cleans the boundary up, so callers may read it but should not remove it
  // themselves.
  iContext.AddBodyToClean(boundary);
  return boundary;
}

int QORhvoUtilOperator::GetNbBoundaryDomains(const QORhvoContext& iContext, QORBody* iBody) {
  QORBody* const boundary = CreateBoundaryBody(iContext, iBody);
  // Each separate boundary is a domain of its own, and no boundary body counts as 0.
  return boundary ? boundary->GetNbDomains() : 0;
}

// ------------------------------------------------------------------ parts

QORBody* QORhvoUtilOperator::RunExtractCells(const QORhvoContext& iContext, QORBody* iBody,
                                             const QORListPtrQORFace& iFaces) {
  // The operator takes cells, so the faces are copied into a list of that kind. A result is
  // required here, whereas RunRemoveFacesInShell hands on whatever it gets, null included.
  QORListPtrQORCell cells;
  cells.Append(iFaces);
  return QORhvoNeeded(QORhvoUtil::RunOnce(
      QORCreateExtractCellsOpe(iContext.GetFactory(), iContext.GetData(), QORhvoNeeded(iBody), cells)));
}

QORBody* QORhvoUtilOperator::RunRemoveFacesInShell(const QORhvoContext& iContext, QORBody* iBody,
                                                   const QORListPtrQORFace& iFaces) {
  QORListPtrQORCell cells;
  cells.Append(iFaces);
  return QORhvoUtil::RunOnce(
      QORCreateRemoveFacesInShell(iContext.GetFactory(), iContext.GetData(), QORhvoNeeded(iBody), cells));
}

// ------------------------------------------------------------------ cutting

bool QORhvoUtilOperator::RunSplitShell(const QORhvoContext& iContext, QORBody* iShell, QORBody* iCutter, int iSide,
                                       QORListPtrQORBody& oParts, QORVUXJournalList* ioJournal) {
  QORBody* part = nullptr;
  const auto error = QORTry([&] {
    part = QORhvoUtil::RunOnce(QORCreateTopSplitShell(iContext.GetFactory(), iContext.GetData(ioJournal), iShell,
                                                      iCutter, iSide == -1 ? QORHybKeepMinusPlus : QORHybKeepPlusPlus));
  });
  // The parts are cleared only after this test. False thus means that the cut failed and oParts is
  // unchanged; true with an empty list means that the cut ran and left no body on this side.
  if (error) return false;
  oParts.RemoveAll();
  if (part) SplitIntoShellBodies(iContext, part, oParts);
  return true;
}

void QORhvoUtilOperator::SplitIntoShellBodies(const QORhvoContext& iContext, QORBody* iBody,
                                              QORListPtrQORBody& oShells) {
  oShells.RemoveAll();
  // A body with one shell is passed on itself, without a new body around it. Callers must reckon
  // with a part being iBody when they remove one of the two.
  const int shells = iBody->GetNbDomains();
  for (int i = 1; i <= shells; i++)
    oShells.Append(shells == 1 ? iBody : QORhvoUtil::CreateBodyFromDomain(iContext, iBody->GetDomain(i)));
}

QORBody* QORhvoUtilOperator::RunSplitBySkin(const QORhvoContext& iContext, QORBody* iSolid, QORBody* iSkin, int iSide,
                                            QORVUXJournalList* ioJournal, std::unique_ptr<QORError>* oError) {
  QORBody* part = nullptr;
  auto error = QORTry([&] {
    const std::unique_ptr<QORSplitBySkin> split(
        QORCreateSplitBySkin(iContext.GetFactory(), iContext.GetData(ioJournal), iSolid, iSkin));
    // Side 1 keeps what lies behind the skin, and other values keep what lies before it.
    split->SetKeepBehind(iSide == 1);
    split->Run();
    part = split->GetResult();
  });
  // After a success this sets *oError to null, so an error from an earlier try does not linger. A
  // null part can also come without an error, when the operator simply makes no result.
  if (oError) *oError = std::move(error);
  return part;
}

namespace {

// Where a skin falls short of cutting a solid through: borders of it near what the cut names, else all.
QORListPtrQOREdge BordersAt(const QORhvoContext& iContext, const QORError* iError, QORBody* iSkin) {
  QORListPtrQOREdge borders, named;
  QORGMLumoShapeUtilities::GetBorderEdgeList(iSkin, borders);
  // Just this kind of error carries diagnoses. For another kind, or for no error, the cast gives
  // null and the search falls back to all borders.
  if (auto* const error = dynamic_cast<const QORTopOpInError*>(iError)) {
    QORListPtrQORVUXDiagnosis diagnoses;
    error->GetDiagnosisList(diagnoses);
    for (QORVUXDiagnosis* diagnosis : diagnoses) {
      QORListPtrQORBody places, around;
      diagnosis->GetLocation(places, around);
      // Places that are wires are laid down on the skin. One list takes both the edges under them
      // and the edges that their vertices touch, since either may be the border that falls short.
      for (QORBody* place : places)
        if (QORhvoUtil::GetBodyDimension(place) == 1)
          QORhvoUtil::GetEdgesUnderWire(iContext, place, iSkin, named, &named);
      diagnosis->Release();
    }
  }
  // What was named may include inner edges of the skin, and growing needs borders, so only edges
  // in both lists are chosen.
  QORListPtrQOREdge chosen;
  for (QOREdge* border : borders)
    if (named.Locate(border)) chosen.Append(border);
  return chosen.Size() ? chosen : borders;
}

}  // namespace

QORBody* QORhvoUtilOperator::RunSplitWithSkinExtrapolation(const QORhvoContext& iContext, QORBody* iSolid,
                                                           QORBody*& ioSkin, int iSide, QORVUXJournalList* ioJournal,
                                                           QORVUXJournalList* ioSkinJournal) {
  constexpr int tries = 3;
  QORBody* skin = ioSkin;
  // Three cuts with two growths between them: the skin grows by 1000 resolutions after the first
  // failure and by 10000 after the second. With a resolution of 0.001 that is 1, then 10.
  double length = 1000 * iContext.GetResolution();
  for (int turn = 1;; turn++, length *= 10) {
    std::unique_ptr<QORError> error;
    if (QORBody* const part = RunSplitBySkin(iContext, iSolid, skin, iSide, ioJournal, &error)) {
      // The caller's skin is replaced only when the cut succeeds, and then by the skin that made
      // it, which may have grown. After a null answer ioSkin is still the one passed in.
      ioSkin = skin;
      return part;
    }
    if (turn == tries) return nullptr;
    // Each growth starts from the skin grown before, so the lengths add up, and the borders are
    // searched anew on that skin.
    skin = RunSkinExtrapol(iContext, skin, BordersAt(iContext, error.get(), skin), length, ioSkinJournal);
    if (!skin) return nullptr;
  }
}

// ------------------------------------------------------------------ growing, thickening, healing

QORBody* QORhvoUtilOperator::RunExtrapolDirOnShell(const QORhvoContext& iContext, QORBody* iPoint,
                                                   const QORMathVector& iWay, QORBody* iShell) {
  QORBody* wire = nullptr;
  const auto error = QORTry([&] {
    wire =
        QORhvoUtil::RunOnce(QORCreateExtrapDirOnShell(iContext.GetFactory(), iContext.GetData(), iPoint, iWay, iShell));
  });
  return wire;
}

QORBody* QORhvoUtilOperator::RunHeal(const QORhvoContext& iContext, QORBody* iBody, QORVUXJournalList* ioJournal) {
  // No error is caught here, unlike in the methods around it: a failed healing reaches the caller.
  return QORhvoUtil::RunOnce(QORCreateTopHealOperator(iContext.GetFactory(), iContext.GetData(ioJournal), iBody));
}

QORBody* QORhvoUtilOperator::RunSkinExtrapol(const QORhvoContext& iContext, QORBody* iSkin,
                                             const QORListPtrQOREdge& iEdges, double iLength,
                                             QORVUXJournalList* ioJournal) {
  QORBody* grown = nullptr;
  const auto error = QORTry([&] {
    QORSkinExtrapolThickPlus extrapol(iSkin, iContext.GetData(ioJournal));
    extrapol.SetApproximateExtrapolationLevel(1);
    extrapol.SetPropagationMode(0);
    // Named edges grow by the length and the others are left alone. An empty list does not mean no
    // growth: the length then becomes the default for the whole skin.
    if (iEdges.Size())
      for (QOREdge* edge : iEdges) extrapol.Append(edge, iLength);
    else
      extrapol.SetDefaultExtrapolationValue(iLength);
    extrapol.Run();
    grown = extrapol.GetResult();
  });
  return grown;
}

QORBody* QORhvoUtilOperator::RunThickSurface(const QORhvoContext& iContext, QORBody* iSkin, double iOffset1,
                                             double iOffset2, QORVUXJournalList* ioJournal) {
  QORBody* solid = nullptr;
  const auto error = QORTry([&] {
    QORThickSurfacePlus thick(iContext.GetData(ioJournal), iSkin, iOffset1, iOffset2);
    // Both settings are on whatever the options of the operator say, since the plain context
    // passed here doesn't carry them. A failure gives null.
    thick.SetOffsetMixte(1);
    thick.SetLocalRegularization(1);
    thick.Run();
    solid = thick.GetResult();
  });
  return solid;
}
