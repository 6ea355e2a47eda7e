#include "QORFilletWithBlendImpl.h"

#include <algorithm>
#include <cmath>
#include <memory>

#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Operators/Assemble.h"
#include "Operators/Blend.h"
#include "Operators/Domains.h"
#include "Operators/Parallel.h"
#include "Operators/Split.h"
#include "QORAutoFilletMessages.h"
#include "SideFaces.h"
#include "Topology/Journal.h"
#include "Topology/Places.h"

namespace {

/// Runs the steps, and removes the bodies between them at the end.
class Steps {
 public:
  explicit Steps(QORFilletWithBlendImpl& ioOperator)
      : infra(ioOperator.GetPersistentCellInfra()),
        factory(ioOperator.GetInputBodyWithCheck()->GetFactory()),
        // They report to journals of their own: the caller hears of the whole.
        data(ioOperator.GetTopData().GetSoftwareConfiguration()),
        shell(ioOperator.GetInputBodyWithCheck()),
        given(ioOperator.GetInputPersistentBody()),
        _context(ioOperator.GetRunContext()) {}
  Steps(const Steps&) = delete;
  ~Steps() {
    for (auto body = _bodies.rbegin(); body != _bodies.rend(); ++body) infra.RemoveBody(*body);
  }

  /// The result of a step, which takes its share of the progress.
  QORPersistentBody* Run(QORTopOperator* iStep, const std::vector<QORPersistentBody*>& iInputs, double iFrom,
                         double iTo) {
    const std::unique_ptr<QORTopOperator> step(iStep);
    QORListPtrQORPersistentBody inputs;
    for (QORPersistentBody* input : iInputs) inputs.Append(input);
    _context->CreateAChildProgressBar(iFrom, iTo, iStep)->Release();
    QORPersistentBody* result = nullptr;
    const long status = infra.RunTopOperatorRethrowingError(iStep, inputs, result, _context);
    Keep(result);
    if (status != 0 || !result) QORFail(QORFilletNoBlend, factory);
    return result;
  }
  QORPersistentBody* Keep(QORPersistentBody* iBody) {
    if (iBody) _bodies.push_back(iBody);
    return iBody;
  }
  QORPersistentBody* Release(QORPersistentBody* iBody) {
    std::erase(_bodies, iBody);
    return iBody;
  }

  QORPersistentCellInfra& infra;
  QORGeoFactory* const factory;  // of the body, which may be another than that of the result
  const QORTopData data;
  QORBody* const shell;
  QORPersistentBody* const given;

 private:
  QORkyvContext* const _context;
  std::vector<QORPersistentBody*> _bodies;
};

// The side of the chain as the kernel's tools count it.
short SignOf(int iSide) { return iSide ? -1 : 1; }

/// Removed from its factory at the end of the block, unless somebody takes it.
struct Remove {
  QORGeoFactory* factory;
  void operator()(QORGeometry* iObject) const { factory->Remove(iObject); }
};
template <class Object>
using Temporary = std::unique_ptr<Object, Remove>;

QORPersistentBody* MakeWire(Steps& ioSteps, const QORListPtrQOREdge& iEdges) {
  QORListPtrQORCell cells;
  cells.Append(iEdges);
  cells.RemoveDuplicates();
  QORListPtrQORDomain domains;
  Temporary<QORBody> wire(ioSteps.factory->CreateBody(), Remove{ioSteps.factory});
  const std::unique_ptr<QORTopOperator> create(
      QORCreateTopCreateDomains(wire.get(), cells, QORRawCollint(), domains, ioSteps.data));
  create->Run();
  if (domains.Size() != 1) QORFail(QORFilletEdgesNotOneWire, ioSteps.factory, iEdges);
  return ioSteps.Keep(ioSteps.infra.CreatePersistentBodyWithNoInfo(wire.release()));
}

/// How far from the edges a ball of the radius touches the faces where they meet most sharply. One distance for the
/// whole chain: the blend stays even where the angle changes.
double FindSetback(const Steps& iSteps, const QORListPtrQOREdge& iEdges, double iRadius) {
  double turn = 0;
  for (QOREdge* edge : iEdges) {
    QORFace* faces[2];
    if (!FindSideFaces(iSteps.shell, edge, faces)) QORFail(QORFilletNotBetweenFaces, iSteps.factory, edge);
    turn = std::max(turn, QORPI - std::fabs(QORTopTools::AverageAngleComputation(edge, faces[0], faces[1])));
  }
  return std::max(iSteps.factory->GetResolution(), std::tan(turn / 2) * iRadius);
}

QORPersistentBody* LayParallel(Steps& ioSteps, QORPersistentBody* iWire, double iDistance, int iSide) {
  const std::unique_ptr<QORLawUtilities> laws(
      QORPGMCreateLawUtilities(ioSteps.factory, ioSteps.data.GetSoftwareConfiguration()));
  const Temporary<QORLaw> law(laws->CreateConstantLaw(iDistance, -QORMathInfinite, QORMathInfinite),
                              Remove{ioSteps.factory});
  const std::unique_ptr<QORDistanceTool> distance(
      QORCreateTopEuclidianDistanceTool(ioSteps.factory, ioSteps.data, SignOf(iSide), law.get()));
  const std::unique_ptr<QORExtrapolParallelTool> tool(
      CreateExtrapolParallelTool(ioSteps.factory, ioSteps.data, distance.get(), ioSteps.shell, 1));
  return ioSteps.Run(QORCreateTopParallel(tool.get(), iWire->GetBody()), {iWire}, 10 * iSide, 10 * iSide + 10);
}

QORPersistentBody* MakeBlend(Steps& ioSteps, QORPersistentBody* const iParallels[2]) {
  QORTopBlend* const blend = QORPGMCreateTopBlend(ioSteps.factory, ioSteps.data, iParallels[0]->GetBody(),
                                                  iParallels[1]->GetBody(), ioSteps.shell, ioSteps.shell);
  blend->SetMode(1);
  for (int side : {0, 1}) {
    blend->SetBorderMode(side + 1, 1, 1);
    blend->SetSupportSide(side + 1, SignOf(side));
  }
  return ioSteps.Run(blend, {iParallels[0], iParallels[1], ioSteps.given}, 20, 60);
}

/// What fails on the way to the blend names wires that the caller has never seen: he hears that the radius is the
/// cause.
template <class Way>
void LayOrName(const Steps& iSteps, const QORListPtrQOREdge& iEdges, Way iWay) {
  if (QORTry(iWay)) QORFail(QORFilletNoBlend, iSteps.factory, iEdges);
}

QORPersistentBody* Assemble(QORGeoFactory* iFactory, Steps& ioSteps, const std::vector<QORPersistentBody*>& iParts,
                            double iFrom, double iTo) {
  QORListPtrQORBody bodies;
  for (QORPersistentBody* part : iParts) bodies.Append(part->GetBody());
  return ioSteps.Run(QORCreateTopAssemble(iFactory, ioSteps.data, bodies), iParts, iFrom, iTo);
}

/// What lies left of the left parallel, or right of the right one.
QORPersistentBody* CutShell(Steps& ioSteps, QORPersistentBody* iParallel, int iSide) {
  return ioSteps.Run(QORCreateTopSplitShell(ioSteps.factory, ioSteps.data, ioSteps.shell, iParallel->GetBody(),
                                            iSide ? QORHybKeepMinusMinus : QORHybKeepPlusPlus, 1),
                     {ioSteps.given, iParallel}, 60 + 10 * iSide, 70 + 10 * iSide);
}

/// The shell without the ring between both parallels. One of them alone does not divide it round a through hole.
QORPersistentBody* CutOutRing(Steps& ioSteps, const QORListPtrQOREdge& iEdges, QORPersistentBody* const iParallels[2]) {
  QORPersistentBody* const both = Assemble(ioSteps.factory, ioSteps, {iParallels[0], iParallels[1]}, 60, 65);
  QORHybSplit* const split =
      QORCreateTopSplitShellWithKeepRemove(ioSteps.factory, ioSteps.data, ioSteps.shell, both->GetBody());
  QORListPtrQORCell between;
  between.Append(iEdges);
  split->SetSelectedCells(between, {});
  return ioSteps.Run(split, {ioSteps.given, both}, 65, 80);
}

/// All of the shell that stays beside the blend.
std::vector<QORPersistentBody*> CutShell(Steps& ioSteps, const QORListPtrQOREdge& iEdges,
                                         QORPersistentBody* const iParallels[2], bool iIsRing) {
  std::vector<QORPersistentBody*> parts;
  const auto error = QORTry([&] {
    if (iIsRing)
      parts = {CutOutRing(ioSteps, iEdges, iParallels)};
    else
      for (const int side : {0, 1}) parts.push_back(CutShell(ioSteps, iParallels[side], side));
  });
  if (error) QORFail(QORFilletEndsInside, ioSteps.factory, iEdges);
  return parts;
}

/// The names know the new faces as made from the chain, step by step. Callers want to hear from which faces they grew:
/// those beside them, and so for their free borders.
QORVUXJournalList* MakeJournal(const Steps& iSteps, QORPersistentBody* iResult) {
  auto* const journal = new QORVUXJournalList(iSteps.data.GetSoftwareConfiguration());
  QORListPtrQORPersistentBody inputs;
  inputs.Append(iSteps.given);
  iSteps.infra.FillVUXJournal(iResult, journal, inputs);
  QORListPtrQORCell created;
  QORTopJournalSpy(iSteps.data.GetSoftwareConfiguration()).GetCreatedCells(journal, 2, created);
  struct Report {
    QORCell* cell;
    QORListPtrQORGeometry origins;
  };
  std::vector<Report> reports;
  for (QORCell* face : created) {
    QORListPtrQORCell edges;
    QORListPtrQORGeometry origins;
    std::vector<QORCell*> made{face};
    face->GetCells(1, edges);
    for (QORCell* edge : edges) {
      QORFace* neighbour = face->CastToFace()->GetNeighbour(edge->CastToEdge(), iResult->GetBody());
      if (!neighbour)
        made.push_back(edge);
      else if (!created.Locate(neighbour))
        journal->FindFirsts(neighbour, origins);
    }
    origins.RemoveDuplicates();
    if (!origins.Size()) continue;  // surrounded by new faces: what the names tell stays
    for (QORCell* cell : made) reports.push_back({cell, origins});
  }
  for (const Report& report : reports) {
    QORListPtrQORVUXJournal entries;
    journal->SearchReportsAbout(report.cell, entries);
    for (QORVUXJournal* entry : entries) {
      journal->RemoveReport(entry);
      entry->Release();
    }
    journal->ReportCreation(report.origins, report.cell);
  }
  journal->Tass();
  return journal;
}

bool HoldsMatter(QORBody* iBody) {
  int vertices, edges, faces, volumes;
  iBody->GetNbCells(vertices, edges, faces, volumes);
  return volumes > 0;
}

}  // namespace

int QORFilletWithBlendImpl::RunPersistentOperator() {
  if (!(_radius >= GetFactory()->GetResolution())) Fail(QORFilletRadiusTooSmall, _edges);
  if (_radius > GetFactory()->GetModelSize()) Fail(QORFilletNoBlend, _edges);  // no parallel of an endless one ends
  Steps steps(*this);
  QORPersistentBody* const wire = MakeWire(steps, _edges);
  const double setback = FindSetback(steps, _edges, _radius);
  QORPersistentBody *parallels[2], *blend;
  LayOrName(steps, _edges, [&] {
    for (int side : {0, 1}) parallels[side] = LayParallel(steps, wire, setback, side);
    blend = MakeBlend(steps, parallels);
  });
  std::vector<QORPersistentBody*> parts = CutShell(steps, _edges, parallels, wire->GetBody()->GetDomain(1)->IsClosed());
  parts.insert(parts.begin() + 1, blend);
  QORPersistentBody* const result = Assemble(GetFactory(), steps, parts, 80, 100);
  SetPersistentBodyResultAndLastJournalResult(steps.Release(result), MakeJournal(steps, result));
  if (HoldsMatter(steps.shell) && !HoldsMatter(result->GetBody())) Warn(QORFilletSolidOpened, _edges);
  return 0;
}

// ------------------------------------------------------------------ recording

void QORFilletWithBlendImpl::RequireDefinitionOfInputAndOutputObjects() {
  if (IsFullyDefinedForInputAndOutputObjects()) return;
  QORPersistentExtTopOperator::RequireDefinitionOfInputAndOutputObjects();  // the body
  for (QOREdge* edge : _edges) AddInputObject(edge, QORTopOtherInput);
}

void QORFilletWithBlendImpl::Describe(QORRecordFields& ioFields) {
  short version = 1;
  ioFields("iVersion", version);
  ioFields.Cells("NbEdges", _edges);
  ioFields.Length("Radius", _radius);
  if (ioFields.IsReading())
    for (QOREdge* edge : _edges) QORVUXDebug::PutColor(edge, 9, 7, 15);
}

void QORFilletWithBlendImpl::Dump(QORVUXOutput& ioOut) {
  QORPersistentExtTopOperator::Dump(ioOut);
  ioOut << "---------------------------------------------\n"
        << "      FilletWithBlend \n"
        << "---------------------------------------------\n\n";
  if (QORBody* body = GetInputBody())
    ioOut << "Body " << body->GetPersistentTag() << "\n Radius=" << _radius << "\n Edges " << _edges << "\n";
}
