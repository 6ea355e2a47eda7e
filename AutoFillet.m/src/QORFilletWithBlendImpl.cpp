#include "QORFilletWithBlendImpl.h"

#include <algorithm>
#include <cmath>
#include <memory>

#include "Base/Stream.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Operators/Assemble.h"
#include "Operators/Blend.h"
#include "Operators/Domains.h"
#include "Operators/Parallel.h"
#include "Operators/Split.h"
#include "Topology/Journal.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

namespace {

constexpr const char* catalogue = "QORTopologicalOperators";

// The side of the chain as the kernel's tools count it.
int SignOf(int iSide) { return iSide ? -1 : 1; }

}  // namespace

int QORFilletWithBlendImpl::RunPersistentOperator() {
  RemoveSteps();
  const bool done = CheckInput() && MakeWire() && MakeLaw() && MakeParallel(0) && MakeParallel(1) && MakeBlend() &&
                    SplitShell(0) && SplitShell(1) && Assemble();
  if (done) HandOver();
  RemoveSteps();
  return done ? 0 : 1;
}

// ------------------------------------------------------------------ the steps

bool QORFilletWithBlendImpl::CheckInput() {
  GetInputBodyWithCheck();
  return _radius > 0 || Refuse("TopOpInAutoFilletTooSmallInputRadius_6125", _edges);
}

bool QORFilletWithBlendImpl::MakeWire() {
  QORPersistentCellInfra& infra = GetPersistentCellInfra();
  QORBody* wire = GetFactory()->CreateBody();
  QORListPtrQORCell cells;
  cells.Append(_edges);
  cells.RemoveDuplicates();
  QORListPtrQORDomain domains;
  QORError* error = VUXTkCompatCtx::Run([&] {
    std::unique_ptr<QORTopCreateDomains> create(
        QORCreateTopCreateDomains(wire, cells, QORRawCollint(), domains, StepData()));
    infra.RunTopOperatorWithoutResult(create.get(), GetRunContext(), 1);
  });
  if (error || domains.Size() != 1) {
    GetFactory()->Remove(wire);
    if (!error) return Refuse("TopOpInNonConnexInputWire_ERR_8059", _edges);
    QORVUXOutput::GetOut() << "TopToolsCreateDomains Run throws error " << error->GetKey() << "\n";
    infra.SetLastError(error);
    return false;
  }
  _wire = infra.CreatePersistentBodyWithNoInfo(wire);
  return _wire;
}

// How far from the edges a ball of the radius touches the faces where they meet most sharply. One distance for the
// whole chain: the blend stays even where the angle changes.
bool QORFilletWithBlendImpl::MakeLaw() {
  double turn = 0;
  for (QOREdge* edge : _edges) {
    QORFace* faces[2];
    if (!GetSideFaces(edge, faces)) return false;
    turn = std::max(turn, QORPI - std::fabs(QORTopTools::AverageAngleComputation(edge, faces[0], faces[1])));
  }
  const double distance = std::max(GetFactory()->GetResolution(), std::tan(turn / 2) * _radius);
  std::unique_ptr<QORLawUtilities> laws(
      QORPGMCreateLawUtilities(GetFactory(), GetTopData().GetSoftwareConfiguration()));
  _setback = laws->CreateConstantLaw(distance, -QORMathInfinite, QORMathInfinite);
  return _setback;
}

bool QORFilletWithBlendImpl::MakeParallel(int iSide) {
  const QORTopData data = StepData();
  std::unique_ptr<QORDistanceTool> distance(
      QORCreateTopEuclidianDistanceTool(GetFactory(), data, short(SignOf(iSide)), _setback));
  std::unique_ptr<QORExtrapolParallelTool> tool(
      CreateExtrapolParallelTool(GetFactory(), data, distance.get(), GetInputBody(), 1));
  std::unique_ptr<QORTopParallel> parallel(QORCreateTopParallel(tool.get(), _wire->GetBody()));
  return Run(*parallel, {_wire}, 10 * iSide, 10 * iSide + 10, _parallels[iSide]);
}

bool QORFilletWithBlendImpl::MakeBlend() {
  QORBody* shell = GetInputBody();
  std::unique_ptr<QORTopBlend> blend(
      QORCreateTopBlend(GetFactory(), StepData(), _parallels[0]->GetBody(), _parallels[1]->GetBody(), shell, shell));
  blend->SetMode(1);
  for (int side : {0, 1}) {
    blend->SetBorderMode(side + 1, 1, 1);
    blend->SetSupportSide(side + 1, SignOf(side));
  }
  return Run(*blend, {_parallels[0], _parallels[1], GetInputPersistentBody()}, 20, 60, _blend);
}

// What lies left of the left parallel and right of the right one stays.
bool QORFilletWithBlendImpl::SplitShell(int iSide) {
  std::unique_ptr<QORHybSplit> split(QORCreateTopSplitShell(GetFactory(), StepData(), GetInputBody(),
                                                            _parallels[iSide]->GetBody(),
                                                            iSide ? QORHybKeepMinusMinus : QORHybKeepPlusPlus, 1));
  return Run(*split, {GetInputPersistentBody(), _parallels[iSide]}, 60 + 10 * iSide, 70 + 10 * iSide, _kept[iSide]);
}

bool QORFilletWithBlendImpl::Assemble() {
  QORListPtrQORBody parts;
  for (QORPersistentBody* part : {_kept[0], _blend, _kept[1]}) parts.Append(part->GetBody());
  std::unique_ptr<QORHybAssemble> assemble(QORCreateTopAssemble(GetFactory(), StepData(), parts));
  return Run(*assemble, {_kept[0], _blend, _kept[1]}, 80, 100, _result);
}

void QORFilletWithBlendImpl::HandOver() {
  auto* journal = new QORVUXJournalList(GetTopData().GetSoftwareConfiguration());
  FillJournal(*journal);
  SetPersistentBodyResultAndLastJournalResult(std::exchange(_result, nullptr), journal);
}

// ------------------------------------------------------------------ helpers

bool QORFilletWithBlendImpl::GetSideFaces(QOREdge* iEdge, QORFace* oFaces[2]) {
  QORBody* body = GetInputBody();
  QORShell* shell = QORTopTools::GetShell(body, iEdge);
  if (shell && QORTopTools::GetBnddFacesOnShell(iEdge, shell, body, oFaces, 2) == 2) return true;
  QORListPtrQOREdge place;
  place.Append(iEdge);
  return Refuse("TopOpInNonManifold", place);
}

bool QORFilletWithBlendImpl::Run(QORTopOperator& ioStep, std::initializer_list<QORPersistentBody*> iInputs,
                                 double iFrom, double iTo, QORPersistentBody*& oResult) {
  QORListPtrQORPersistentBody inputs;
  for (QORPersistentBody* input : iInputs) inputs.Append(input);
  QORkyvContext* context = GetRunContext();
  context->CreateAChildProgressBar(iFrom, iTo, &ioStep)->Release();
  return GetPersistentCellInfra().RunTopOperatorRethrowingError(&ioStep, inputs, oResult, context) == 0 && oResult;
}

bool QORFilletWithBlendImpl::Refuse(const char* iKey, const QORListPtrQOREdge& iPlace) {
  QORListPtrQORCell cells;
  cells.Append(iPlace);
  cells.RemoveNulls();
  GetPersistentCellInfra().SetLastError(iKey, cells, catalogue);
  return false;
}

// The names know the new faces as made from the chain, step by step. Callers want to hear from which faces they grew:
// those beside them, and so for their free borders.
void QORFilletWithBlendImpl::FillJournal(QORVUXJournalList& ioJournal) {
  QORListPtrQORPersistentBody inputs;
  GetInputPersistentBodies(inputs);
  GetPersistentCellInfra().FillVUXJournal(_result, &ioJournal, inputs);
  QORListPtrQORCell created;
  QORTopJournalSpy(GetTopData().GetSoftwareConfiguration()).GetCreatedCells(&ioJournal, 2, created);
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
      QORFace* neighbour = face->CastToFace()->GetNeighbour(edge->CastToEdge(), _result->GetBody());
      if (!neighbour)
        made.push_back(edge);
      else if (!created.Locate(neighbour))
        ioJournal.FindFirsts(neighbour, origins);
    }
    origins.RemoveDuplicates();
    if (!origins.Size()) continue;  // surrounded by new faces: what the names tell stays
    for (QORCell* cell : made) reports.push_back({cell, origins});
  }
  for (const Report& report : reports) {
    QORListPtrQORVUXJournal entries;
    ioJournal.SearchReportsAbout(report.cell, entries);
    for (QORVUXJournal* entry : entries) {
      ioJournal.RemoveReport(entry);
      entry->Release();
    }
    ioJournal.ReportCreation(report.origins, report.cell);
  }
  ioJournal.Tass();
}

void QORFilletWithBlendImpl::RemoveSteps() {
  QORPersistentCellInfra& infra = GetPersistentCellInfra();
  for (QORPersistentBody** body : {&_result, &_kept[1], &_kept[0], &_blend, &_parallels[1], &_parallels[0], &_wire})
    if (*body) infra.RemoveBody(*body);
  if (_setback) GetFactory()->Remove(std::exchange(_setback, nullptr));
}

// ------------------------------------------------------------------ recording

const QORString* QORFilletWithBlendImpl::GetOperatorId() {
  static const QORString id("FilletWithBlend");
  return &id;
}

void QORFilletWithBlendImpl::RequireDefinitionOfInputAndOutputObjects() {
  if (IsFullyDefinedForInputAndOutputObjects()) return;
  QORPersistentExtTopOperator::RequireDefinitionOfInputAndOutputObjects();  // the body
  for (QOREdge* edge : _edges) AddInputObject(edge, QORTopOtherInput);
}

void QORFilletWithBlendImpl::WriteInput(QORVUXStream& ioStream) {
  QORPersistentExtTopOperator::WriteInput(ioStream);
  long long position = 0;
  short mark = 0;
  ioStream.OpenWriteStreamHeader(1, "", position, mark);
  ioStream.WriteShort(1, "iVersion");
  ioStream.WriteLong(_edges.Size(), "NbEdges");
  ioStream.WriteDouble(_radius, "Radius");
  ioStream.CloseWriteStreamHeader(position, mark);
}

void QORFilletWithBlendImpl::Dump(QORVUXOutput& ioOut) {
  QORPersistentExtTopOperator::Dump(ioOut);
  ioOut << "---------------------------------------------\n"
        << "      FilletWithBlend \n"
        << "---------------------------------------------\n\n";
  if (QORBody* body = GetInputBody())
    ioOut << "Body " << body->GetPersistentTag() << "\n Radius=" << _radius << "\n Edges " << _edges << "\n";
}
