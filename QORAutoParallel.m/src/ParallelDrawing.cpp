/*
 * Turns a plan of signed distances into wires that run beside a guide on a support. LaidGuide
 * first brings the guide onto the support; GenerateResultBodies then makes the wires in one row,
 * or one by one for a Euclidian distance tool, and drops or projects those of a row that are not
 * laid. QORAutoParFallbackBuilder tries other kinds where a body is missing. Results keep the
 * caller's rank as their index until MergeResults leaves a single one. Bodies live in the factory
 * and are removed by hand, whereas each result owns its journal.
 */
#include <cmath>

#include "Base/Error.h"
#include "Geometry/Factory.h"
#include "Operators/Primitives.h"
#include "Operators/Projection.h"
#include "ParallelSteps.h"
#include "Topology/Body.h"
#include "Topology/Domains.h"
#include "Topology/Objects.h"
#include "Topology/Places.h"
#include "Topology/ShapeUtilities.h"

namespace {

QORBody* BodyOf(QORGeoFactory* iFactory, QORDomain* iDomain, short iLocation) {
  QORBody* const body = iFactory->CreateBody();
  body->AddDomain(iDomain, iLocation);
  body->Complete();
  return body;
}

QORBody* FirstWireOf(QORGeoFactory* iFactory, QORBody* iBody) {
  short location = 3;
  QORDomain* const first = iBody->GetDomain(1, &location);
  return BodyOf(iFactory, first, location);
}

// True when the support contains each edge of the guide; the guide then needs no laying.
bool IsMadeOf(QORBody* iGuide, QORBody* iSupport) {
  QORListPtrQORCell edges;
  iGuide->GetCells(1, edges);
  for (QORCell* edge : edges)
    if (!iSupport->Contains(edge)) return false;
  return true;
}

// A fortieth of the mean length of an edge: edges of 100 and 300 give 400 / (40 * 2) = 5, so that
// CutsTheMiddle counts gaps from 15 on.
double LengthOfSample(QORBody* iGuide) {
  QORListPtrQORCell edges;
  iGuide->GetCells(1, edges);
  double length = 0;
  for (QORCell* edge : edges) length += edge->CastToEdge()->GetLength();
  return length / (40 * edges.Size());
}

}  // namespace

// ---------------------------------------------------------------- the guide

LaidGuide::LaidGuide(const ParallelPlace& iPlace)
    : _given(iPlace.guide), _steps(iPlace.data.GetSoftwareConfiguration()) {
  if (_given->GetNbDomains() == 0) {
    _given = nullptr;
    return;
  }
  // Only the first wire is followed. Cells that it does not contain are reported as deleted, so
  // that the journal accounts for the whole guide.
  if (_given->GetNbDomains() > 1) {
    _made.push_back(FirstWireOf(iPlace.factory, _given));
    QORListPtrQORCell cells;
    _given->GetCells(-1, cells);
    for (QORCell* cell : cells) {
      QORListPtrQORGeometry left;
      left.Append(cell);
      if (!_made.back()->Contains(cell)) _steps.Report(QORVUXJournal::Deletion, left, {});
    }
  }
  QORBody* const wire = Get();
  if (IsMadeOf(wire, iPlace.support)) return;
  QORSoftwareConfiguration* const configuration = iPlace.data.GetSoftwareConfiguration();
  // Laying down gets a journal of its own: were it to write into _steps, an attempt that is given
  // up would leave its entries beside those of the projection.
  QORVUXJournalList layingSteps(configuration);
  const std::unique_ptr<QORLayDownOperator> laying(
      QORCreateTopLayDown(iPlace.factory, QORTopData(configuration, &layingSteps), wire, iPlace.support));
  laying->Run();
  QORBody* laid = laying->GetResult();
  if (laying->GetDiagnostic() == QORLayDownUnchanged) return;
  if (laying->GetDiagnostic() == QORLayDownDone) {
    layingSteps.Duplicate(&_steps);
  } else {  // it runs a little beside the support
    if (laid) iPlace.factory->Remove(laid);
    const std::unique_ptr<QORHybProject> throwing(
        QORCreateTopSmartProject(iPlace.factory, QORTopData(configuration, &_steps), wire, iPlace.support));
    // The projection reaches no farther than this, so parts of the wire may get lost; IsWhole
    // passes that on.
    throwing->SetMaxDistanceValue(0.5);
    throwing->Run();
    laid = throwing->GetResult();
    _whole = throwing->IsCompletelyLaidDown();
  }
  if (laid)
    _made.push_back(laid);
  else
    _given = nullptr;
}

LaidGuide::~LaidGuide() {
  // Last made, first removed: the laid wire goes before the wire that it was made from.
  for (auto body = _made.rbegin(); body != _made.rend(); ++body) (*body)->GetFactory()->Remove(*body);
}

std::unique_ptr<QORVUXJournalList> LaidGuide::NewJournal(QORSoftwareConfiguration* iConfiguration) const {
  auto journal = std::make_unique<QORVUXJournalList>(iConfiguration);
  // A copy, since several results may each continue the same beginning in their own way.
  _steps.Duplicate(journal.get());
  return journal;
}

ParallelResult MakeGuideResult(const ParallelPlace& iPlace, const LaidGuide& iGuide) {
  ParallelResult result;
  // A new body even for a guide of one wire: the result must outlive LaidGuide, which removes what
  // it made, and must not be the caller's own body.
  result.body = FirstWireOf(iPlace.factory, iGuide.Get());
  result.journal = iGuide.NewJournal(iPlace.data.GetSoftwareConfiguration());
  QORListPtrQORBody inputs;
  // The run is reported against the guide that was given, not the laid wire; the steps between
  // them are in the journal already.
  inputs.Append(iPlace.guide);
  result.journal->ReportRun(inputs, result.body);
  return result;
}

// ---------------------------------------------------------------- the parallels

namespace {

void DropBody(const ParallelPlace& iPlace, ParallelResult& ioResult) {
  if (ioResult.body) iPlace.factory->Remove(ioResult.body);
  ioResult.body = nullptr;
}

/// A wire in space gives way to its image on the support.
void ProjectOnSupport(const ParallelPlace& iPlace, ParallelResult& ioWire) {
  QORBody* const wire = ioWire.body;
  const std::unique_ptr<QORTopSmartProject> throwing(QORCreateTopSmartProject(
      iPlace.factory, QORTopData(iPlace.data.GetSoftwareConfiguration(), ioWire.journal.get()), wire, iPlace.support));
  // An error during the run counts as no image. The journal of the wire is continued, so it leads
  // from the guide to the image.
  ioWire.body = QORTry([&] { throwing->Run(); }) ? nullptr : throwing->GetResult();
  // A part that was lost on the way would leave a gap that nobody sees.
  if (ioWire.body && ioWire.body->GetNbDomains() != wire->GetNbDomains()) DropBody(iPlace, ioWire);
  // The wire goes last, because the projection reads it and its domains are counted above. The
  // mark below is set even when no image is left; a replacement made by another kind comes without
  // it.
  iPlace.factory->Remove(wire);
  ioWire.isProjected = true;
}

/// Samples along the guide decide: a hole that only a few of them miss may be crossed.
bool CutsTheMiddle(const QORTopParallelRow::Gap& iGap, double iSample) { return iGap.length >= 3 * iSample; }

/// On each side of an open guide: the number of the first parallel that a hole cuts in its middle, and the hole.
struct IncompletePortion {
  int from[2] = {0, 0};  // 0 = none
  QORListPtrQOREdge holes[2];
};

IncompletePortion LocateIncompletePortion(const QORTopParallelRow& iRow, const std::vector<int>& iNumbers,
                                          QORBody* iGuide) {
  IncompletePortion found;
  // Around a closed guide no parallel is left out for a hole: both numbers stay 0.
  if (iGuide->GetDomain(1)->IsClosed()) return found;
  const double sample = LengthOfSample(iGuide);
  for (int i = 0; i < int(iNumbers.size()); i++) {
    const QORTopParallelRow::Gap& gap = iRow.GetGapAtHole(i + 1);
    const int side = iNumbers[size_t(i)] < 0, number = std::abs(iNumbers[size_t(i)]);
    // Keeps the lowest number on each side, in whatever order the lines come. With numbers -1, 1,
    // 2, 3 and wide gaps at 3 and 2, from[0] becomes 3, then 2, and from[1] stays 0.
    if (!CutsTheMiddle(gap, sample) || (found.from[side] && found.from[side] <= number)) continue;
    found.from[side] = number;
    found.holes[side] = gap.edges;
  }
  return found;
}

}  // namespace

void GenerateResultBodies(const ParallelPlace& iPlace, const LaidGuide& iGuide, const ParallelPlan& iPlan,
                          ParallelForm iForm, std::vector<ParallelResult>& ioResults, QORTopOperator& ioCaller) {
  std::vector<QORTopParallelRow::Line> lines;
  std::vector<int> ranks;
  for (int i = 0; i < int(iPlan.distances.size()); i++) {
    // The row gets fewer lines than the plan has places, so ranks leads from a position in the row
    // back to the caller's rank.
    if (iPlan.isGuide[i] || !std::isfinite(iPlan.distances[i])) continue;
    ranks.push_back(i);
    // The plan counts distances positive on the side of the tool. The factor undoes that: 5
    // becomes -5 when the side is -1.
    lines.push_back({iPlan.distances[i] * iPlace.distance->GetSide(), iPlan.numbers[i]});
  }
  if (lines.empty()) return;
  if (iPlace.distance->GetType() == QORDistanceTool::QOREuclidian) {
    // These are made singly from the guide in iPlace, not from the laid one; neither the form nor
    // holes are considered.
    QORAutoParEuclidianFallback throughSpace(iPlace);
    throughSpace.SetEndsAtBorders();
    for (int rank : ranks) ioResults[rank] = throughSpace.Compute(iPlan.distances[rank], &ioCaller);
    return;
  }
  const std::unique_ptr<QORTopParallelRow> row(
      QORCreateTopParallelRow(iPlace.factory, iPlace.data, iPlace.support, iGuide.Get(), lines));
  // Wires that are to be projected anyway are first made in space, too.
  row->SetInSpace(iForm == ParallelForm::InSpace || iForm == ParallelForm::Projected);
  row->Run();
  QORPassOnWarnings(*row, ioCaller);

  std::vector<int> numbers;
  for (int rank : ranks) numbers.push_back(iPlan.numbers[rank]);
  const IncompletePortion incomplete = LocateIncompletePortion(*row, numbers, iGuide.Get());
  row->BeginningResult();
  // The row hands its results over in the order of the lines. Each journal must begin with the
  // steps of the guide before GetResult adds to it. If the row ends early, the remaining results
  // stay without a body.
  for (size_t i = 0; i < ranks.size() && row->NextResult(); i++) {
    ParallelResult& result = ioResults[ranks[i]];
    result.journal = iGuide.NewJournal(iPlace.data.GetSoftwareConfiguration());
    result.body = row->GetResult(result.journal.get());
  }
  for (size_t i = 0; i < ranks.size(); i++) {
    ParallelResult& result = ioResults[ranks[i]];
    const int side = numbers[i] < 0;
    // With the first cut at 2, the parallels 2, 3 and beyond on that side are dropped, though the
    // row has made them; 1 and the other side stay.
    if (incomplete.from[side] && std::abs(numbers[i]) >= incomplete.from[side]) {
      DropBody(iPlace, result);
      result.hole = incomplete.holes[side];
      continue;
    }
    if (!result.body) continue;
    // A wire that the row could not lay is kept as it is for InSpace, dropped for OnFacesOrNone
    // and projected otherwise. Projected throws laid ones as well.
    const bool mustThrow = iForm == ParallelForm::Projected || !row->IsLaid(int(i) + 1);
    if (iForm == ParallelForm::InSpace || !mustThrow) continue;
    if (iForm == ParallelForm::OnFacesOrNone)
      DropBody(iPlace, result);
    else
      ProjectOnSupport(iPlace, result);
  }
}

// ---------------------------------------------------------------- other forms

void MakePoints(const ParallelPlace& iPlace, std::vector<ParallelResult>& ioResults) {
  constexpr int kPoints = 10;  // on each edge
  for (ParallelResult& result : ioResults) {
    if (!result.body) continue;
    QORListPtrQORCell edges;
    result.body->GetCells(1, edges);
    QORListPtrQORBody points;
    for (QORCell* cell : edges) {
      QORCrvLimits limits;
      cell->CastToEdge()->GetLimits(limits);
      const double low = limits.GetLow().GetParam(), high = limits.GetHigh().GetParam();
      // Both ends are included: ten equal steps of the parameter, not of the length, give up to
      // eleven points. Where two edges meet, each contributes its own.
      for (int i = 0; i <= kPoints; i++) {
        QORMathPoint point;
        QORCurve* const curve = cell->CastToEdge()->GetCurve();
        if (curve->EvalPoint(curve->CreateParam(low + (high - low) * i / kPoints), point))
          points.Append(QORCreateVertex(iPlace.factory, iPlace.data, point));
      }
    }
    QORGMLumoShapeUtilities::CreateNewBodyByMergingBodyList(iPlace.data.GetSoftwareConfiguration(), points);
    for (QORBody* point : points) iPlace.factory->Remove(point, 0);
    DropBody(iPlace, result);
  }
}

std::vector<ParallelResult> MergeResults(const ParallelPlace& iPlace, std::vector<ParallelResult> iResults) {
  std::vector<ParallelResult> merged(1);
  merged[0].journal = std::make_unique<QORVUXJournalList>(iPlace.data.GetSoftwareConfiguration());
  QORListPtrQORBody bodies;
  for (const ParallelResult& result : iResults) {
    // Results without a body may have no journal either, so they must be skipped before it is
    // used. Holes and the marks of projection are not carried over: read them before merging.
    if (!result.body) continue;
    bodies.Append(result.body);
    result.journal->Duplicate(merged[0].journal.get());
  }
  merged[0].body =
      QORGMLumoShapeUtilities::CreateNewBodyByMergingBodyList(iPlace.data.GetSoftwareConfiguration(), bodies);
  for (QORBody* body : bodies) iPlace.factory->Remove(body, 0);
  return merged;
}

// ---------------------------------------------------------------- other kinds

QORDistanceTool* QORAutoParEuclidianFallback::CreateDistanceTool(const ParallelPlace& iPlace, short iSide,
                                                                 QORLaw* iLaw) const {
  return QORCreateTopEuclidianDistanceTool(iPlace.factory, iPlace.data, iSide, iLaw);
}
QORDistanceTool* QORAutoParGeodesicFallback::CreateDistanceTool(const ParallelPlace& iPlace, short iSide,
                                                                QORLaw* iLaw) const {
  return QORCreateTopGeodesicDistanceTool(iPlace.factory, iPlace.data, iSide, iLaw);
}

ParallelResult QORAutoParFallbackParallel::Compute(double iDistance, QORTopOperator* ioToTell) const {
  // The law holds only the size of the distance, and the side its sign: -8 with a tool on side -1
  // gives a law of 8 on side 1.
  QORLaw* const law = _place.factory->CreateConstantLaw(std::abs(iDistance));
  const short side = short(_place.distance->GetSide() * iDistance > 0 ? 1 : -1);
  const std::unique_ptr<QORDistanceTool> distance(CreateDistanceTool(_place, side, law));
  // A negative deviation stands for none given and leaves the tool at its own.
  if (_spec.GetDeviation() >= 0) distance->SetDeviation(_spec.GetDeviation());
  distance->SetSmoothing(_spec.GetSmoothing());
  ParallelResult result;
  QORSoftwareConfiguration* const configuration = _place.data.GetSoftwareConfiguration();
  result.journal = std::make_unique<QORVUXJournalList>(configuration);
  const std::unique_ptr<QORExtrapolParallelTool> tool(
      CreateExtrapolParallelTool(_place.factory, QORTopData(configuration, result.journal.get()), distance.get(),
                                 _place.support, !_endsAtBorders));
  const std::unique_ptr<QORTopParallel> parallel(QORCreateTopParallel(tool.get(), _place.guide));
  parallel->SetEndsAtBorders(_endsAtBorders);
  const std::unique_ptr<QORError> error = QORTry([&] { parallel->Run(); });
  if (!error) result.body = parallel->GetResult();
  // The law is needed until the parallel has run. QORTry catches the error, so this line is also
  // reached after a failure.
  _place.factory->Remove(law);
  if (const auto* const located = dynamic_cast<const QORTopOpInError*>(error.get()); located && ioToTell) {
    QORListPtrQORVUXDiagnosis reasons;
    located->GetDiagnosisList(reasons);
    for (QORVUXDiagnosis* reason : reasons) ioToTell->AppendWarning(reason), reason->Release();
  }
  return result;
}

void QORAutoParFallbackBuilder::CreateFallbacks(const ParallelPlace& iPlace,
                                                const QORListPtrQORAutoParallelFallback& iSpecs) {
  // The order of the list is the order of preference. Null entries and other types are passed
  // over. The specs are copied, but iPlace is kept by reference and must outlive the builder.
  for (const QORAutoParallelFallback* spec : iSpecs) {
    if (spec && spec->GetType() == 0) _kinds.push_back(std::make_unique<QORAutoParEuclidianFallback>(iPlace, *spec));
    if (spec && spec->GetType() == 1) _kinds.push_back(std::make_unique<QORAutoParGeodesicFallback>(iPlace, *spec));
  }
}

void QORAutoParFallbackBuilder::Run(const ParallelPlan& iPlan, std::vector<ParallelResult>& ioResults) const {
  for (size_t i = 0; i < ioResults.size(); i++)
    for (size_t k = 0; k < _kinds.size() && !ioResults[i].body; k++) {
      ParallelResult other = _kinds[k]->Compute(iPlan.distances[i]);
      // Only a success replaces the result; after a failure the old one keeps its journal and
      // hole, and the next kind is tried. No operator is passed to Compute, so failures here give
      // no warnings.
      if (other.body) ioResults[i] = std::move(other);
    }
}
