/*
 * Compares the open edges of the offset result with the open edges of the joined input skins and
 * treats the new ones as cracks. The input side comes first: the skins are assembled with a
 * journal of their own, and the boundary edges of that join, together with their origins, form the
 * list of edges that may be open. Open edges of the result are then traced back through the
 * result's journal and tested against that list. When multiConstantMode is 2, an edge removal
 * first tries to mend the cracks and may replace the result and extend its journal. What is left
 * goes into one warning.
 */
#include "Base/AtEnd.h"
#include "Base/Trace.h"
#include "Operators/Simplify.h"
#include "QORhvoAnomaly.h"
#include "QORhvoResultSteps.h"
#include "QORhvoSmoothZone.h"
#include "QORhvoUtil.h"
#include "QORhvoUtilOperator.h"
#include "Topology/Objects.h"

namespace {

using Context = QORhvoHybridVariableOffsetContext;

// An empty list means that there was no skin, that the assembly failed or that the join has no
// boundary body. The caller then skips the whole comparison.
QORListPtrQOREdge FreeEdgesOfInput(const Context& iContext, QORVUXJournalList* ioJoin) {
  QORListPtrQOREdge free;
  const QORListPtrQORBody skins = QORhvoGetInputSkins(iContext);
  if (!skins.Size()) return free;
  QORBody* joined = nullptr;
  const auto error = QORTry(
      [&] { joined = QORhvoUtilOperator::RunAssemble(iContext, skins, 100 * iContext.GetResolution(), ioJoin); });
  iContext.AddBodyToClean(joined);
  QORBody* const boundary = joined ? QORhvoUtilOperator::CreateBoundaryBody(iContext, joined) : nullptr;
  if (!boundary) return free;
  QORListPtrQORCell edges;
  boundary->GetCells(1, edges);
  for (QORCell* edge : edges) {
    QORListPtrQORCell origins;
    QORhvoUtilJournal::GetBeforeCellsFromJournal(edge, ioJoin, origins);
    // The joined edge is kept beside its origins, so that a later lookup succeeds whether it
    // arrives at the edge before or after joining.
    origins.AppendUnique(edge);
    for (QORCell* origin : origins)
      if (origin->CastToEdge()) free.AppendUnique(origin->CastToEdge());
  }
  return free;
}

/// What stays is left in the list.
void RemoveCrackEdges(Context& ioContext, QORBody*& ioResult, QORVUXJournalList* ioJournal,
                      QORListPtrQOREdge& ioCracks) {
  // The attempt writes to its own journal, so that dropping it leaves no trace in the result's
  // journal.
  auto journal = std::make_unique<QORVUXJournalList>(ioContext.GetConfiguration());
  const auto error = QORTry([&] {
    const std::unique_ptr<QORRemoveEdgePlusOpe> removal(
        QORCreateRemoveEdgePlusOpe(ioContext.GetFactory(), ioContext.GetData(journal.get()), ioResult));
    removal->Append(ioCracks);
    removal->SetPartialRemoveEdgeAllowed(2);
    removal->Run();
    QORBody* const mended = removal->GetResult();
    QORListPtrQOREdge left;
    removal->GetAllTrickyEdges(left);
    if (!mended || mended == ioResult) return;
    // A new body is accepted only if fewer edges are left than were given: of 4 cracks, 3 left is
    // progress, while 4 left discards the body and keeps all 4 for the warning.
    if (left.Size() >= ioCracks.Size()) return ioContext.RemoveObject(mended);
    ioContext.AddBodyToClean(std::exchange(ioResult, mended));
    QORhvoUtil::PutNameAndColor(ioResult, "ResultBodyAfterRemoveEdge");
    ioJournal->InsertJournal(journal.release());
    ioCracks = left;
  });
}

}  // namespace

void QORhvoCheckCracks(Context& ioContext, QORBody*& ioResult, QORVUXJournalList* ioJournal,
                       const QORListPtrQOREdge& iEdgesOfRemovedFaces) {
  const QORhvoTimer timer(ioContext, 3, "QORHybridVariableOffsetImp::CheckBoundaryEdgesList");
  const bool isMultiConstant = ioContext.multiConstantMode == 2;
  const std::vector<QORhvoSmoothZone*> zones = ioContext.GetSmoothZones();
  const bool wasCut = std::any_of(zones.begin(), zones.end(), [](QORhvoSmoothZone* zone) { return zone->IsCut(); });
  if (ioContext.thickSurfaceMode || (wasCut && !isMultiConstant)) return;
  QORhvoTrace() << "QORHybridVariableOffsetImp::CheckBoundaryEdgesList --> START\n";
  const QORAtEnd tell([] { QORhvoTrace() << "QORHybridVariableOffsetImp::CheckBoundaryEdgesList --> END\n"; });
  QORVUXJournalList join(ioContext.GetConfiguration());
  const QORListPtrQOREdge free = FreeEdgesOfInput(ioContext, &join);
  QORBody* const boundary = free.Size() ? QORhvoUtilOperator::CreateBoundaryBody(ioContext, ioResult) : nullptr;
  if (!boundary) return;

  QORListPtrQORCell open;
  boundary->GetCells(1, open);
  QORListPtrQOREdge cracks;
  const double small = 100 * ioContext.GetResolution();
  for (QORCell* edge : open) {
    QORListPtrQORCell origins;
    QORhvoUtilJournal::GetBeforeCellsFromJournal(edge, ioJournal, origins);
    // One matching origin is enough, and an edge without recorded origins is not counted. If the
    // join itself deleted the origin, it counts only when it is not shorter than the joining
    // tolerance. With a resolution of 0.001 that is 0.1: an origin of 0.05 that the join swallowed
    // is no crack.
    const bool isNew = std::any_of(origins.begin(), origins.end(), [&](QORCell* origin) {
      QOREdge* const old = origin->CastToEdge();
      return old && old != edge && !free.Locate(old) && !iEdgesOfRemovedFaces.Locate(old) &&
             (!QORhvoUtilJournal::SearchReportDeletedFromJournal(old, &join) ||
              !QORhvoUtil::IsEdgeShorterThan(old, small));
    });
    if (isNew && (isMultiConstant || !QORhvoUtil::IsEdgeNextToSharpEdge(edge->CastToEdge(), ioResult)))
      cracks.AppendUnique(edge->CastToEdge());
  }
  QORhvoTrace() << "QORHybridVariableOffsetImp::CheckBoundaryEdgesList --> nb BoundaryEdgesOfResultBody : "
                << open.Size()
                << "\nQORHybridVariableOffsetImp::CheckBoundaryEdgesList --> nb warnings : " << cracks.Size() << "\n";
  // The removal shortens the list, so the next test warns only about edges it could not mend.
  if (cracks.Size() && isMultiConstant) RemoveCrackEdges(ioContext, ioResult, ioJournal, cracks);
  if (cracks.Size()) new QORhvoAnomalyWarningCracks(&ioContext, cracks);
}
