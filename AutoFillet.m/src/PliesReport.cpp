// What the caller hears of a run: warnings, the new faces by their radius, the attempts; and what a record holds.
#include <cmath>
#include <map>

#include "Base/Stream.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Operators/Domains.h"
#include "PliesRecord.h"
#include "PliesTools.h"
#include "QORTopAutoFilletOnPliesImpl.h"
#include "Topology/FilletRecognition.h"
#include "Topology/Journal.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

// ------------------------------------------------------------------ warnings

void QORTopAutoFilletOnPliesImpl::Diagnose(const char* iKey, const QORListPtrQOREdge& iEdges,
                                           QORListPtrQORVUXDiagnosis& ioDiagnoses) const {
  // Without edges nothing is appended, so callers may pass an empty list and get no warning
  // without a place. Otherwise a single diagnosis carries one small wire body for each edge as its
  // location.
  if (!iEdges.Size()) return;
  QORListPtrQORBody places;
  for (QOREdge* edge : iEdges) places.Append(QORTopTools::CreateBodyMonoWireMonoEdge(GetFactory(), edge));
  ioDiagnoses.Append(new QORVUXDiagnosis(iKey, plies::catalogue));
  ioDiagnoses[ioDiagnoses.Size()]->SetLocation(places, QORListPtrQORBody());
}

// One for each reason, so that every edge is named once.
void QORTopAutoFilletOnPliesImpl::ExplainSharpEdges(const QORListPtrQOREdge& iEdges,
                                                    QORListPtrQORVUXDiagnosis& ioDiagnoses) const {
  // If two of three edges share a reason, the map has two entries and two diagnoses follow. They
  // come in the sorted order of the reason texts, not in that of the edges.
  std::map<std::string, QORListPtrQOREdge> edgesByReason;
  for (QOREdge* edge : iEdges) {
    // The first failure noted for the edge gives the reason; later entries for the same edge are
    // not looked at. An edge without an entry gets the text about running on, so none is left out.
    const auto failure = std::ranges::find(_failures, edge, &Failure::edge);
    edgesByReason[failure == _failures.end() ? "it runs on into an edge that cannot be rounded" : failure->reason]
        .Append(edge);
  }
  for (const auto& [reason, edges] : edgesByReason) Diagnose(reason.c_str(), edges, ioDiagnoses);
}

void QORTopAutoFilletOnPliesImpl::AppendWarningOnEdges(const char* iKey, const QORListPtrQOREdge& iEdges) {
  QORListPtrQORVUXDiagnosis diagnoses;
  Diagnose(iKey, iEdges, diagnoses);
  AppendWarnings(diagnoses);
}

// Takes over the diagnoses: each one is handed to AppendWarning and then released, so the caller
// must not use the pointers in its list afterwards.
void QORTopAutoFilletOnPliesImpl::AppendWarnings(const QORListPtrQORVUXDiagnosis& iDiagnoses) {
  for (QORVUXDiagnosis* diagnosis : iDiagnoses) {
    AppendWarning(diagnosis);
    diagnosis->Release();
  }
}

// An edge left sharp is reported twice, first in the general warning and then under its reason. An
// empty list adds no warning, so with both lists empty the call does nothing.
void QORTopAutoFilletOnPliesImpl::AddEndOfRunWarnings(const SharpEdges& iEdges) {
  AppendWarningOnEdges("TopOpInAutoFilletFewFilletsCouldNotBeCreated_6128", iEdges.all);
  AppendWarningOnEdges("TopOpInAutoFilletNonManifold_ERR_8061", iEdges.nonManifold);
  QORListPtrQORVUXDiagnosis reasons;
  ExplainSharpEdges(iEdges.all, reasons);
  AppendWarnings(reasons);
}

// The analysis is done afresh on the input, not taken from the run. If it meets an edge outside
// every shell, it throws its own non-manifold error and this one is not raised.
void QORTopAutoFilletOnPliesImpl::RaiseNoGeometry() const {
  SharpEdges edges;
  AnalyseSharpEdges(_input, edges);
  QORListPtrQORVUXDiagnosis reasons;
  ExplainSharpEdges(edges.all, reasons);
  auto* const error = new QORTopOpInError("TopOpIntRibbonNoGeometry", plies::catalogue);
  error->SetDiagnosisList(reasons);
  QORError::Throw(error);
}

// ------------------------------------------------------------------ what came out

void QORTopAutoFilletOnPliesImpl::RecordEdgesToFillet(const QORListPtrQORFOPRibbon& iRibbons) {
  QORListPtrQORCell edges;
  for (const QORFOPRibbon* ribbon : iRibbons) edges.AppendUnique(ribbon->GetEdges());
  QORBody* const body = GetFactory()->CreateBody();
  // The body is listed before the wires are built in it, so it stays in _wires even if the step
  // below throws.
  _wires.Append(body);
  QORListPtrQORDomain wires;
  const std::unique_ptr<QORTopCreateDomains> create(
      QORCreateTopCreateDomains(body, edges, QORRawCollint(), wires, QORTopData(Configuration())));
  create->Run();
}

void QORTopAutoFilletOnPliesImpl::ComputeStatistics(QORBody* iBody, QORVUXJournalList& iJournal) {
  QORListPtrQORCell created;
  QORTopJournalSpy(Configuration()).GetCreatedCells(&iJournal, 2, created);
  const double middles[] = {_convex.Middle(), _concave.Middle()};
  for (QORCell* cell : created) {
    QORFace* const face = cell->CastToFace();
    QORFilletForm form;
    // The journal can name faces that are not in the body; they enter no list but still count in
    // the total written below. A fillet whose radius is not constant enters no list either, so the
    // three sizes may add up to less than that total.
    if (!face->IsIn(iBody)) continue;
    if (!QORRecogniseFillet(face, iBody, form)) {
      _noFillet.Append(face);
    } else if (form.constant) {
      // Either middle will do, whether the fillet is convex or concave, and a difference equal to
      // the resolution still passes. With middles of 5 and 3, a radius of 3 is nominal, while 4
      // goes to the other radii.
      const auto isNominal = [&](double middle) { return std::fabs(middle - form.radius) <= Resolution(); };
      const bool nominal = std::ranges::any_of(middles, isNominal);
      (nominal ? _nominal : _otherRadius).Append(face);
      // Appended in step with _otherRadius, so the same position gives a face and its radius.
      if (!nominal) _otherRadii.Append(form.radius);
    }
  }
  QORVUXOutput::GetOut() << "Number of created faces at end of run: " << created.Size()
                         << "\nNumber of remaining sharp edges in result body: " << _remaining
                         << "\nNumber of faces with nominal radius: " << _nominal.Size()
                         << "\nNumber of faces with not nomial radius: " << _otherRadius.Size()
                         << "\nNumber of faces that are not fillet surfaces: " << _noFillet.Size() << "\n";
}

void QORTopAutoFilletOnPliesImpl::GetFacesCreatedByRun(QORListPtrQORFace& ioNominal, QORListPtrQORFace& ioOtherRadius,
                                                       QORListPtrQORFace& ioNoFillet, QORRawColldouble* ioRadii) const {
  ioNominal.Append(_nominal);
  ioOtherRadius.Append(_otherRadius);
  ioNoFillet.Append(_noFillet);
  // A null ioRadii ends the loop before its first pass, which makes the radii optional. Otherwise
  // they follow the order of the faces appended to ioOtherRadius.
  for (int i = 1; ioRadii && i <= _otherRadii.Size(); i++) ioRadii->Append(_otherRadii[i]);
}

void QORTopAutoFilletOnPliesImpl::GetWireBodies(QORListPtrQORBody& ioBodies, QORRawCollint& ioResults) const {
  ioBodies.Append(_wires);
  for (int i = 1; i <= _attempts.Size(); i++) ioResults.Append(_attempts[i]);
}

// ------------------------------------------------------------------ options

void QORTopAutoFilletOnPliesImpl::SetTrace(QORVUXOutput* iOutput) {
  // A null output is ignored, so it cannot be used to turn tracing off again. The debug switch is
  // set on the class QORFOPRibbon, not on this operator alone.
  if (!iOutput) return;
  _trace = iOutput;
  QORFOPRibbon::SetDebugSwitch(1);
}

long QORTopAutoFilletOnPliesImpl::SetSlopeEdges(const QORListPtrQOREdge& iEdges, const QORFOPRange& iConvex,
                                                const QORFOPRange& iConcave) {
  const double resolution = Resolution();
  // A range must be wider than the resolution and begin above the end of the other by more than
  // the resolution. Against 2 to 4, a range of 5 to 7 passes, 4 to 7 touches and fails, and 5 to 5
  // has no width and fails.
  const auto isAbove = [&](const QORFOPRange& range, const QORFOPRange& other) {
    return range.smallest < range.largest - resolution && other.largest + resolution < range.smallest;
  };
  // The checks come before the first assignment, so a refusal leaves earlier settings in place.
  // The comparison uses _convex and _concave as they stand now, so they have to be set first.
  if (!iEdges.Size() || !isAbove(iConvex, _convex) || !isAbove(iConcave, _concave)) return E_FAIL;
  _slopeEdges = iEdges;
  _slopeConvex = iConvex;
  _slopeConcave = iConcave;
  return S_OK;
}

long QORTopAutoFilletOnPliesImpl::SetVerticesForPatch(const QORListPtrQORVertex& iVertices) {
  if (_started) return E_FAIL;
  if (!iVertices.Size()) return S_OK;
  _patchVertices.Append(iVertices);
  // This flag, not the size of the list, decides whether the vertices are declared, recorded and
  // dumped. An empty list succeeds without setting it, and repeated calls add up.
  _patchVerticesGiven = true;
  return S_OK;
}

// ------------------------------------------------------------------ recording

const QORString* QORTopAutoFilletOnPliesImpl::GetOperatorId() {
  // Static, so the returned pointer stays valid after the call.
  static const QORString id("TopAutoFilletOnPlies");
  return &id;
}

void QORTopAutoFilletOnPliesImpl::RequireDefinitionOfInputAndOutputObjects() {
  // Keeps a repeated call from declaring the same objects twice.
  if (IsFullyDefinedForInputAndOutputObjects()) return;
  if (_input) AddInputBody(_input, _previewOnly ? QORTopOtherInput : QORTopMainInput);
  for (QORFace* face : _keepFaces) AddInputObject(face, QORTopOtherInput);
  for (QOREdge* edge : _slopeEdges) AddInputObject(edge, QORTopOtherInput);
  if (_patchVerticesGiven)
    for (QORVertex* vertex : _patchVertices) AddInputObject(vertex, QORTopOtherInput);
  QORExtTopOperator::RequireDefinitionOfInputAndOutputObjects();
}

void QORTopAutoFilletOnPliesImpl::WriteInput(QORVUXStream& ioStream) {
  QORExtTopOperator::WriteInput(ioStream);
  // The record takes the number of objects, not the objects, which
  // RequireDefinitionOfInputAndOutputObjects declares. Both must apply the same condition to the
  // patch vertices, or the recorded count would differ from what was declared.
  PliesRecord record;
  record.keepFaces = _keepFaces.Size();
  record.slopeEdges = _slopeEdges.Size();
  record.patchVertices = _patchVerticesGiven ? _patchVertices.Size() : 0;
  record.convex = _convex;
  record.concave = _concave;
  record.slopeConvex = _slopeConvex;
  record.slopeConcave = _slopeConcave;
  record.preview = _previewOnly;
  record.nominal = _nominalPreferred;
  record.Stream(ioStream, 1);
}

void QORTopAutoFilletOnPliesImpl::Dump(QORVUXOutput& ioOut) {
  QORExtTopOperator::Dump(ioOut);
  // A null object is written as tag 0, so the line for the input body can be written without one.
  const auto tagOf = [](const QORGeometry* object) { return object ? object->GetPersistentTag() : 0; };
  const auto dump = [&](const char* text, const QORFOPRange& range) {
    ioOut << text << " Radius = [" << range.smallest << ", " << range.largest << "]";
  };
  ioOut << "AutoFilletOnPlies InputBody = " << tagOf(_input);
  dump(" Convex", _convex);
  dump(" Concave", _concave);
  ioOut << " KeepFaces =";
  for (const QORFace* face : _keepFaces) ioOut << " " << tagOf(face);
  ioOut << "\n";
  // The slope ranges apply only to slope edges, so they are left out when there are none.
  if (_slopeEdges.Size()) {
    dump("Slope Convex", _slopeConvex);
    dump(" Concave", _slopeConcave);
    ioOut << " Edges =";
    for (const QOREdge* edge : _slopeEdges) ioOut << " " << tagOf(edge);
  }
  if (_previewOnly) ioOut << "Preview Mode for Complex vertices: TRUE\n";
  if (_patchVerticesGiven) {
    ioOut << "Vertices for Patch: ";
    for (const QORVertex* vertex : _patchVertices) ioOut << " " << tagOf(vertex);
    ioOut << "\n";
  }
  if (_nominalPreferred) ioOut << "Prefer calculation with nominal radius: TRUE\n";
}
