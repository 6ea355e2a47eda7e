#include "Operators/Utilities.h"

#include <utility>

#include "Geometry/Factory.h"
#include "Operators/Assemble.h"
#include "Operators/Check.h"
#include "Operators/Fill.h"
#include "Operators/GeneralFuse.h"
#include "Operators/Heal.h"
#include "Operators/Intersect.h"
#include "Operators/Primitives.h"
#include "Operators/Projection.h"
#include "Operators/Simplify.h"
#include "Operators/Split.h"
#include "Persistence/PersistentBody.h"
#include "Persistence/PersistentCellInfra.h"
#include "Persistence/RunContext.h"
#include "Topology/Queries.h"

namespace {

// One operator, run in the infrastructure of a context. Make the operator on the data.
class NamedRun {
 public:
  NamedRun(QORkyvPersistentContext* iContext, QORVUXJournalList* ioJournal)
      : data(QORVUXCheck(iContext)->GetSoftwareConfiguration(), &_own), _context(iContext), _journal(ioJournal) {}

  QORTopData data;
  QORGeoFactory* GetFactory() const { return _context->GetFactory(); }

  QORPersistentBody* Run(QORTopOperator* iOperator, std::initializer_list<QORPersistentBody*> iInputs) {
    QORListPtrQORPersistentBody inputs;
    for (QORPersistentBody* input : iInputs) inputs.Append(input);
    std::unique_ptr<QORTopOperator> owner(iOperator);
    return Run(iOperator, inputs);
  }
  QORPersistentBody* Run(QORTopOperator* iOperator, const QORListPtrQORPersistentBody& iInputs) {
    QORPersistentBody* result = nullptr;
    if (!iOperator) return nullptr;
    long status = _context->GetPersistentCellInfra().RunTopOperator(iOperator, iInputs, result, _context);
    if (status < 0 && result) _context->MyRemoveBodyWithCheck(result);
    if (status >= 0 && _journal) _own.Duplicate(_journal);
    return status < 0 ? nullptr : result;
  }

 private:
  QORkyvPersistentContext* _context;
  QORVUXJournalList _own, *_journal;
};

QORBody* BodyOf(QORPersistentBody* iBody) { return QORVUXCheck(iBody)->GetBody(); }

QORListPtrQORBody BodiesOf(const QORListPtrQORPersistentBody& iBodies) {
  QORListPtrQORBody bodies;
  for (QORPersistentBody* body : iBodies)
    if (body) bodies.Append(body->GetBody());
  return bodies;
}

QORListPtrQORPersistentBody NamedBodies(const QORListPtrQORBody& iBodies, QORkyvPersistentContext* iContext) {
  QORListPtrQORPersistentBody named;
  QORPersistentCellInfra& infra = QORVUXCheck(iContext)->GetPersistentCellInfra();
  for (QORBody* body : iBodies) {
    if (!body) continue;
    QORPersistentBody* known = infra.GetPersistentBodyFromBody(body);
    named.Append(known ? known : infra.CreatePersistentBodyWithNoInfo(body));
  }
  return named;
}

QORPersistentBody* Assemble(const QORListPtrQORPersistentBody& iBodies, QORkyvPersistentContext* iContext,
                            double iTolerance) {
  NamedRun run(iContext, nullptr);
  std::unique_ptr<QORHybAssemble> assemble(QORCreateTopAssemble(run.GetFactory(), run.data, BodiesOf(iBodies)));
  if (assemble && iTolerance > 0) assemble->SetTolerance(iTolerance);
  return run.Run(assemble.get(), iBodies);
}

QORPersistentBody* Boolean(int iType, QORPersistentBody* iBody1, QORPersistentBody* iBody2,
                           QORkyvPersistentContext* iContext, QORVUXJournalList* ioJournal) {
  NamedRun run(iContext, ioJournal);
  return run.Run(QORPGMCreateDynBoolean(run.GetFactory(), run.data, iType, BodyOf(iBody1), BodyOf(iBody2)),
                 {iBody1, iBody2});
}

}  // namespace

// ---------------------------------------------------------------- cut, join, heal

QORPersistentBody* QORTopLightUtil::CallExtractCells(QORPersistentBody* iBody, const QORListPtrQORCell& iCells,
                                                     QORkyvPersistentContext* iContext, short,
                                                     QORListPtrQORDomain* ioDomains, QORVUXJournalList* ioJournal) {
  if (!iCells.Size()) return nullptr;
  QORListPtrQORCell all;
  BodyOf(iBody)->GetCells(QORVUXCheck(iCells[1])->GetDimension(), all);
  all.Remove(iCells);
  QORPersistentBody* result = iBody;
  if (all.Size()) {
    NamedRun run(iContext, ioJournal);
    result = run.Run(QORCreateExtractCellsOpe(run.GetFactory(), run.data, BodyOf(iBody), iCells), {iBody});
  }
  if (result && ioDomains) BodyOf(result)->GetDomains(*ioDomains);
  return result;
}

QORBody* QORTopLightUtil::CallExtractCells(QORSoftwareConfiguration* iConfiguration, QORBody* iBody,
                                           const QORFaceHashTable& iFaces) {
  QORListPtrQORFace faces;
  iFaces.ConvertToList(faces);
  QORListPtrQORCell cells;
  cells.Append(faces);
  std::unique_ptr<QORTopOperator> extraction(
      QORCreateExtractCellsOpe(QORVUXCheck(iBody)->GetFactory(), iConfiguration, iBody, cells));
  return extraction->Run() == 0 ? extraction->GetResult() : nullptr;
}

QORPersistentBody* QORTopLightUtil::CallAssembleShell(const QORListPtrQORPersistentBody& iBodies,
                                                      QORkyvPersistentContext* iContext, int, double iTolerance, int,
                                                      int, int, int) {
  return Assemble(iBodies, iContext, iTolerance);
}
QORPersistentBody* QORTopLightUtil::CallAssembleShell(const QORListPtrQORBody& iBodies,
                                                      QORkyvPersistentContext* iContext, int, double iTolerance, int,
                                                      int, int, int) {
  return Assemble(NamedBodies(iBodies, iContext), iContext, iTolerance);
}
QORPersistentBody* QORkyvModifyFaceUtil::CallAssembleShell(const QORListPtrQORPersistentBody& iBodies,
                                                           QORkyvPersistentContext* iContext,
                                                           const double* iTolerance) {
  return Assemble(iBodies, iContext, iTolerance ? *iTolerance : 0);
}

QORPersistentBody* QORTopLightUtil::CallHealingTopo(QORPersistentBody* iBody, QORkyvPersistentContext* iContext,
                                                    QORVUXJournalList* ioJournal, QORTopHealOperator*& oOperator) {
  NamedRun run(iContext, ioJournal);
  oOperator = QORCreateTopHealOperator(run.GetFactory(), run.data, BodyOf(iBody));
  QORListPtrQORPersistentBody inputs;
  inputs.Append(iBody);
  QORPersistentBody* result = run.Run(oOperator, inputs);
  // The journal of this run ends here, the operator lives on.
  if (oOperator) oOperator->RequireExtensible()->SetTopData(QORTopData(iContext->GetSoftwareConfiguration()));
  return result;
}

QORPersistentBody* QORTopLightUtil::CallIntersect(QORPersistentBody* iBody1, QORPersistentBody* iBody2,
                                                  QORkyvPersistentContext* iContext, QORVUXJournalList* ioJournal, int,
                                                  int) {
  NamedRun run(iContext, ioJournal);
  return run.Run(QORCreateTopIntersect(run.GetFactory(), run.data, BodyOf(iBody1), BodyOf(iBody2)), {iBody1, iBody2});
}

QORPersistentBody* QORTopLightUtil::CallHybSplit(QORPersistentBody* iShell, QORPersistentBody* iWire,
                                                 QORkyvPersistentContext* iContext, const QORListPtrQORCell& iToRemove,
                                                 const QORListPtrQORCell& iToKeep, const double* iTolerance,
                                                 QORVUXJournalList* ioJournal) {
  NamedRun run(iContext, ioJournal);
  QORHybSplit* split = QORCreateTopSplitShell(run.GetFactory(), run.data, BodyOf(iShell), BodyOf(iWire), QORHybKeepAll,
                                              QORHybNoExtrapolation, iTolerance ? *iTolerance : 0);
  if (split) split->SetSelectedCells(iToRemove, iToKeep);
  return run.Run(split, {iShell, iWire});
}

QORPersistentBody* QORTopLightUtil::CallHybProject(QORPersistentBody* iBody, QORPersistentBody* iSupport,
                                                   const QORMathDirection* iDirection,
                                                   QORkyvPersistentContext* iContext, double iTolerance,
                                                   QORVUXJournalList* ioJournal) {
  NamedRun run(iContext, ioJournal);
  QORHybProject* projection =
      QORCreateTopProject(run.GetFactory(), run.data, BodyOf(iBody), BodyOf(iSupport), iDirection);
  if (projection && iTolerance > 0) projection->SetMaxDistanceValue(iTolerance);
  return run.Run(projection, {iBody, iSupport});
}

QORBody* QORTopLightUtil::CreateBodyFromLine(QORGeoFactory* iFactory, QORSoftwareConfiguration*, QORCurve* iLine) {
  return QORVUXCheck(iFactory)->CreateWireBody(QORVUXCheck(iLine));
}

int QORTopLightUtil::CallBodyChecker_DebugMode(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                               QORBody* iBody) {
  std::unique_ptr<QORCheckerBody> checker(QORCreateBodyChecker(iFactory, iConfiguration, iBody));
  if (!checker || checker->Run() != 0) return E_FAIL;
  return checker->GetLogicalResult() ? 0 : 1;
}

QORPersistentBody* QORkyvModifyFaceUtil::CallCompatible(QORkyvPersistentContext* iContext,
                                                        const QORListPtrQORPersistentBody& iBodies,
                                                        QORVUXJournalList* ioJournal) {
  NamedRun run(iContext, ioJournal);
  std::unique_ptr<QORTopOperator> fuse(QORCreateCompatibleForHJU(run.GetFactory(), run.data, BodiesOf(iBodies)));
  return run.Run(fuse.get(), iBodies);
}

QORPersistentBody* QORkyvModifyFaceUtil::CallDisconnect(QORPersistentBody* iShell, QORPersistentBody* iWire,
                                                        QORkyvPersistentContext* iContext,
                                                        QORVUXJournalList* ioJournal) {
  NamedRun run(iContext, ioJournal);
  return run.Run(QORCreateTopDisconnect(run.GetFactory(), run.data, BodyOf(iShell), BodyOf(iWire)), {iShell, iWire});
}

QORPersistentBody* QORkyvModifyFaceUtil::CallMultiBodyMerger(QORkyvPersistentContext* iContext,
                                                             const QORListPtrQORBody& iBodies, int) {
  NamedRun run(iContext, nullptr);
  std::unique_ptr<QORTopOperator> merger(QORCreateGMMultiBodyMergerOpe(run.GetFactory(), run.data, iBodies));
  return run.Run(merger.get(), NamedBodies(iBodies, iContext));
}

QORPersistentBody* QORkyvModifyFaceUtil::CallNewBooleanUnion(QORPersistentBody* iBody1, QORPersistentBody* iBody2,
                                                             QORkyvPersistentContext* iContext, int,
                                                             QORVUXJournalList* ioJournal, int) {
  return Boolean(1, iBody1, iBody2, iContext, ioJournal);
}
QORPersistentBody* QORkyvModifyFaceUtil::CallNewBooleanDiff(QORPersistentBody* iBody1, QORPersistentBody* iBody2,
                                                            QORkyvPersistentContext* iContext, int,
                                                            QORVUXJournalList* ioJournal, int) {
  return Boolean(3, iBody1, iBody2, iContext, ioJournal);
}

QORPersistentBody* QORkyvModifyFaceUtil::CallRemoveFace(QORPersistentBody* iBody, const QORListPtrQORFace& iFaces,
                                                        QORkyvPersistentContext* iContext, int, int) {
  NamedRun run(iContext, nullptr);
  auto removal = std::make_unique<QORTopRemoveFace>(run.GetFactory(), run.data, BodyOf(iBody), iFaces);
  QORListPtrQORPersistentBody inputs;
  inputs.Append(iBody);
  QORPersistentBody* result = run.Run(removal.get(), inputs);
  QORListPtrQORFace left;
  removal->GetRemainingFaces(left);
  if (result && left.Size()) iContext->MyRemoveBodyWithCheck(result);  // all or nothing
  return result;
}

QORPersistentBody* QORkyvModifyFaceUtil::CallRemoveFacesInShell(QORPersistentBody* iBody,
                                                                const QORListPtrQORFace& iFaces,
                                                                QORkyvPersistentContext* iContext, int, int) {
  NamedRun run(iContext, nullptr);
  QORListPtrQORCell cells;
  cells.Append(iFaces);
  return run.Run(QORCreateRemoveFacesInShell(run.GetFactory(), run.data, BodyOf(iBody), cells), {iBody});
}

QORPersistentBody* QORkyvModifyFaceUtil::CallFillWire(QORPersistentBody* iClosedWire, QORkyvPersistentContext* iContext,
                                                      int) {
  NamedRun run(iContext, nullptr);
  QORListPtrQORBody wires;
  wires.Append(BodyOf(iClosedWire));
  return run.Run(QORCreatePowerFill(run.GetFactory(), run.data, wires), {iClosedWire});
}

QORBody* QORkyvModifyFaceUtil::CallCloseOperator(QORBody* iSkin, QORSoftwareConfiguration* iConfiguration,
                                                 QORGeoFactory* iFactory) {
  std::unique_ptr<QORTopOperator> close(QORCreateCloseOperator(iFactory, iConfiguration, iSkin));
  return close && close->Run() == 0 ? close->GetResult() : nullptr;
}

QORPersistentBody* QORkyvModifyFaceUtil::CallInvertShellOrientation(QORPersistentBody* iBody,
                                                                    QORkyvPersistentContext* iContext) {
  QORVUXJournalList journal;
  return QORVUXCheck(iBody)->Invert(QORVUXCheck(iContext)->GetPersistentCellInfra().GetThreadContext(), &journal);
}

// ---------------------------------------------------------------- questions

bool QORkyvModifyFaceUtil::CheckResultWithAutoCheck(QORPersistentBody* iResult, QORPersistentBody*,
                                                    QORkyvPersistentContext* iContext, QORListPtrQORCell& ioClashing,
                                                    int, int) {
  std::unique_ptr<QORCheckerBody> checker(
      QORCreateBodyChecker(QORVUXCheck(iContext)->GetFactory(), iContext->GetSoftwareConfiguration(), BodyOf(iResult)));
  if (checker->Run() != 0) return false;
  for (int i = 0; i < checker->GetNbDiagnoses(); i++) {
    QORCell *first, *second;
    checker->GetDiagnosis(i)->GetCells(first, second);
    if (!first || !second) continue;
    ioClashing.Append(first);
    ioClashing.Append(second);
  }
  return checker->GetLogicalResult();
}

short QORkyvModifyFaceUtil::ComputeOrientationSurfaceVsShell(QORFace* iFace, QORPersistentBody* iBody,
                                                             QORkyvPersistentContext*) {
  return short(QORVUXCheck(iFace)->GetOrientation() *
               QORkyvOrientationUtil::ComputeOrientationFaceVsShell(iFace, BodyOf(iBody)));
}

void QORkyvXTrimUtil::GetBorderedFaces(QORBody* iBody, QOREdge* iEdge, QORListPtrQORFace& ioFaces, int) {
  QORTopTools::GetBorderedFaces(iBody, iEdge, ioFaces);
}

void QORkyvXTrimUtil::GetExternalEdges(QORPersistentBody* iBody, QORListPtrQOREdge& ioEdges) {
  QORListPtrQORCell edges;
  BodyOf(iBody)->GetCells(1, edges);
  for (QORCell* edge : edges)
    if (edge->CastToEdge()->GetNbUses(BodyOf(iBody)) == 1) ioEdges.Append(edge->CastToEdge());
}

void QORkyvXTrimUtil::FindAdjacentFacesToListOfFaces(QORkyvPersistentContext*, QORBody* iBody,
                                                     const QORListPtrQORFace& iFaces, QORListPtrQORFace& ioAdjacent) {
  for (QORFace* face : iFaces) {
    QORListPtrQORFace beside;
    QORVUXCheck(face)->GetNeighbours(iBody, beside);
    beside.Remove(iFaces);
    ioAdjacent.AppendUnique(beside);
  }
}

void QORkyvXTrimUtil::GetResultCellsInJournal(QORVUXJournalList* iJournal, const QORRawCollint& iTypes,
                                              QORListPtrQORCell& ioCells) {
  for (QORVUXJournalItem* item : QORVUXCheck(iJournal)->GetItems()) {
    bool wanted = false;
    for (int i = 1; i <= iTypes.Size(); i++) wanted |= iTypes[i] == item->GetType();
    if (!wanted) continue;
    for (QORGeometry* object : *item->GetLastObjs())
      if (auto* cell = dynamic_cast<QORCell*>(object)) ioCells.AppendUnique(cell);
  }
}

// ---------------------------------------------------------------- domains, lay-down, healing

long QORkyvXTrimUtil::ExplodePersistentBodyByDomains(QORkyvPersistentContext* iContext, QORPersistentBody* iBody,
                                                     QORListPtrQORPersistentBody& ioBodies,
                                                     QORListPtrQORBody* ioKernelBodies, short iDimension) {
  QORListPtrQORDomain domains;
  QORBody* body = BodyOf(iBody);
  body->GetDomains(domains);
  QORListPtrQORPersistentBody parts;
  int alike = 0;
  for (QORDomain* domain : domains) alike += iDimension < 0 || domain->GetDimension() == iDimension;
  if (alike == domains.Size() && alike == 1) {
    parts.Append(iBody);
  } else {
    for (QORDomain* domain : domains) {
      if (iDimension >= 0 && domain->GetDimension() != iDimension) continue;
      QORBody* part = body->GetFactory()->CreateBody();
      part->AddDomain(domain, domain->GetLocation());
      part->Complete();
      part->Freeze();
      parts.Append(QORVUXCheck(iContext)->GetPersistentCellInfra().CreatePersistentBodyFromEmptyJournal(part, iBody));
    }
  }
  ioBodies.Append(parts);
  if (ioKernelBodies) ioKernelBodies->Append(BodiesOf(parts));
  return parts.Size() ? 0 : E_FAIL;
}

long QORkyvXTrimUtil::ExplodePBodyByDomains(QORkyvPersistentContext* iContext, QORPersistentBody* iBody,
                                            QORListPtrQORPersistentBody& ioBodies, short iDimension) {
  return ExplodePersistentBodyByDomains(iContext, iBody, ioBodies, nullptr, iDimension);
}

QORPersistentBody* QORkyvXTrimUtil::ComputeLayDown(QORkyvPersistentContext* iContext, QORPersistentBody* iBody1,
                                                   QORPersistentBody* iBody2, double iTolerance, int& oDiagnostic) {
  short dimension = -1;
  unsigned char alike = 0;
  BodyOf(iBody1)->GetDimension(dimension, alike);
  QORPersistentBody *wire = dimension < 2 ? iBody1 : iBody2, *support = dimension < 2 ? iBody2 : iBody1;
  NamedRun run(iContext, nullptr);
  std::unique_ptr<QORLayDownOperator> layDown(
      QORCreateTopLayDown(run.GetFactory(), run.data, BodyOf(wire), BodyOf(support)));
  oDiagnostic = QORLayDownNothing;
  if (!layDown) return nullptr;
  layDown->SetTolerance(iTolerance);
  QORListPtrQORPersistentBody inputs;
  inputs.Append(wire);
  inputs.Append(support);
  QORPersistentBody* result = run.Run(layDown.get(), inputs);
  oDiagnostic = layDown->GetDiagnostic();
  // Unchanged means the very wire: the caller removes what it gets, so it gets a body of its own.
  return result == wire ? iContext->GetPersistentCellInfra().DuplicatePersistentBody(wire) : result;
}

int QORkyvXTrimUtil::RunTopHealing(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, QORBody* iBody,
                                   QORBody*& oHealed, const QORListPtrQOREdge& iEdges,
                                   const QORListPtrQORVertex& iVertices, const double* iTolerance,
                                   QORVUXJournalList* ioJournal) {
  oHealed = nullptr;
  QORVUXJournalList journal(iConfiguration);
  std::unique_ptr<QORTopHealOperator> heal(
      QORCreateTopHealOperator(iFactory, QORTopData(iConfiguration, &journal), iBody));
  if (!heal) return E_FAIL;
  QORListPtrQOREdge edges = iEdges;
  for (QORVertex* vertex : iVertices) {
    QORListPtrQORCell around;
    QORVUXCheck(vertex)->GetBoundedCells(iBody, around);
    for (QORCell* cell : around)
      if (QOREdge* edge = cell->CastToEdge()) edges.AppendUnique(edge);
  }
  heal->SetEdgesToHeal(edges);
  if (iTolerance) heal->SetTolerance(*iTolerance);
  if (int status = heal->Run()) return status;
  if (heal->GetResult() == iBody) return 0;
  oHealed = heal->GetResult();
  if (ioJournal) journal.Duplicate(ioJournal);
  return 0;
}

// ---------------------------------------------------------------- plain bodies

long QORSurfacicTopoTools::CreateTopWire(QORGeoFactory* iFactory, const QORTopData& iData, int iNumber,
                                         QORCurve* const* iCurves, const QORCrvLimits* iLimits,
                                         const short* iDirections, QORBody*& oWire) {
  std::unique_ptr<QORTopWire> wire(QORCreateTopWire(iFactory, iData, iNumber, iCurves, iLimits, iDirections));
  oWire = wire && wire->Run() == 0 ? wire->GetResult() : nullptr;
  return oWire ? 0 : E_FAIL;
}

long QORSurfacicTopoTools::GetBoundary(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                       QORBody*& oBoundary) {
  oBoundary = iBody ? QORGetBoundingWires(iFactory, iData, iBody) : nullptr;
  return oBoundary ? 0 : E_FAIL;
}

long QORSurfacicTopoTools::ComputeWireLenght(QORGeoFactory*, QORSoftwareConfiguration*, QORDomain* iWire,
                                             double& oLength) {
  oLength = 0;
  if (!iWire || iWire->GetDimension() != 1) return E_FAIL;
  for (int i = 1; i <= iWire->GetNbCells(); i++) oLength += iWire->GetCell(i)->CastToEdge()->GetLength();
  return 0;
}

long QORSurfacicTopoTools::CreateLocalTopDataWithJournal(QORSoftwareConfiguration* iConfiguration, QORTopData*& oData,
                                                         QORVUXJournalList*& oJournal) {
  oJournal = new QORVUXJournalList(iConfiguration);
  oData = new QORTopData(iConfiguration, oJournal);
  return 0;
}

long QORSurfacicTopoTools::TesselateBody(QORBody* iBody, QORIPolyFactory* iMeshes,
                                         QORSoftwareConfiguration* iConfiguration, const QORTessSettings& iSettings,
                                         QORIPolyMesh*& oMesh, QORTessPolyMeshVertexAttributeLayer* ioLayer) {
  oMesh = QORVUXCheck(iMeshes)->CreateMesh();
  const long code = QORTessPolyMeshTessellator().Compute(iBody, iSettings, 6, oMesh, ioLayer, iConfiguration, "");
  if (code < 0 || code > 1) iMeshes->RemoveMesh(std::exchange(oMesh, nullptr));
  return code;
}
