// Settings of the fillet on plies, questions before the run, and what a record holds.
#include "QORTopAutoFilletOnPliesImpl.h"

#include "Base/System.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "PliesRibbons.h"
#include "QORTopAutoFilletOnPlies.h"
#include "Topology/Objects.h"
#include "Topology/RecordFields.h"

QORTopAutoFilletOnPliesImpl::QORTopAutoFilletOnPliesImpl(QORGeoFactory* iFactory, const QORTopData& iData,
                                                         const PliesSettings& iSettings)
    : QORExtTopOperator(iFactory, iData), _settings(iSettings) {
  _settings.slopeConvex = _settings.convex;
  _settings.slopeConcave = _settings.concave;
}

QORTopAutoFilletOnPliesImpl::~QORTopAutoFilletOnPliesImpl() {
  for (QORBody* wire : _report.wires) GetFactory()->Remove(wire, 1);
}

long QORTopAutoFilletOnPliesImpl::SetSlopeEdges(const QORListPtrQOREdge& iEdges, const QORFOPRange& iConvex,
                                                const QORFOPRange& iConcave) {
  const double resolution = GetFactory()->GetResolution();
  const auto isAbove = [&](const QORFOPRange& range, const QORFOPRange& other) {
    return range.smallest < range.largest - resolution && other.largest + resolution < range.smallest;
  };
  if (!iEdges.Size() || !isAbove(iConvex, _settings.convex) || !isAbove(iConcave, _settings.concave)) return E_FAIL;
  _settings.slopeEdges = iEdges;
  _settings.slopeConvex = iConvex;
  _settings.slopeConcave = iConcave;
  return S_OK;
}

long QORTopAutoFilletOnPliesImpl::SetVerticesForPatch(const QORListPtrQORVertex& iVertices) {
  if (_hasRun) return E_FAIL;
  _settings.patchVertices.Append(iVertices);
  return S_OK;
}

PliesSharpEdges QORTopAutoFilletOnPliesImpl::FindEdgesToFillet() { return StartPlies(Place(), _settings).sharp; }

QORListPtrQORVertex QORTopAutoFilletOnPliesImpl::FindVerticesForPatch() {
  if (_hasRun) return {};
  const PliesPlace place = Place();
  QORFOPNet net;
  BuildRibbons(place, StartPlies(place, _settings), net);
  return FindSpecialVertices(place, net, _settings.convex.Middle());
}

// ------------------------------------------------------------------ recording

void QORTopAutoFilletOnPliesImpl::RequireDefinitionOfInputAndOutputObjects() {
  if (IsFullyDefinedForInputAndOutputObjects()) return;
  RemoveInputObjects();  // of a run before
  AddInputBody(_settings.body, _settings.previewOnly ? QORTopOtherInput : QORTopMainInput);
  for (QORFace* face : _settings.keepFaces) AddInputObject(face, QORTopOtherInput);
  for (QOREdge* edge : _settings.slopeEdges) AddInputObject(edge, QORTopOtherInput);
  for (QORVertex* vertex : _settings.patchVertices) AddInputObject(vertex, QORTopOtherInput);
  QORExtTopOperator::RequireDefinitionOfInputAndOutputObjects();
}

/// To replay old cases with a narrower range round the same middle.
static void Narrow(QORFOPRange& ioRange) {
  const double middle = ioRange.Middle();
  for (const auto& [variable, share] : {std::pair{"QORAutoFilletOnPliesRadiusRange3", .03},
                                        {"QORAutoFilletOnPliesRadiusRange5", .05},
                                        {"QORAutoFilletOnPliesRadiusRange13", .13}})
    if (const char* const text = QORGetEnv(variable); text && std::atoi(text))
      ioRange = {middle * (1 - share), middle * (1 + share)};
}

void QORTopAutoFilletOnPliesImpl::Describe(QORRecordFields& ioFields) {
  constexpr short newest = 5;
  short version = newest;
  const auto describe = [&](const char* smallest, const char* largest, QORFOPRange& range) {
    ioFields.Length(smallest, range.smallest);
    ioFields.Length(largest, range.largest);
  };
  ioFields("Version", version);
  if (version < 1 || version > newest) ioFields.Refuse("this version of the fillet's settings is not known here");
  ioFields.Cells("NbKeepFaces", _settings.keepFaces);
  if (version >= 2) ioFields.Cells("NbSlopeEdges", _settings.slopeEdges);
  describe("MinConvexRadius", "MaxConvexRadius", _settings.convex);
  describe("MinConvexRadius", "MaxConvexRadius", _settings.concave);
  if (version >= 2) {
    describe("MinConvexSlopeRadius", "MaxConvexSlopeRadius", _settings.slopeConvex);
    describe("MinConvexSlopeRadius", "MaxConvexSlopeRadius", _settings.slopeConcave);
  }
  if (version >= 3) ioFields("PreviewMode", _settings.previewOnly);
  if (version >= 4) ioFields("PreferNominalRadius", _settings.prefersNominal);
  if (version >= 5) ioFields.Cells("NbVerticesForPatch", _settings.patchVertices);
  if (!ioFields.IsReading()) return;
  Narrow(_settings.convex);
  Narrow(_settings.concave);
}

void QORTopAutoFilletOnPliesImpl::Dump(QORVUXOutput& ioOut) {
  QORExtTopOperator::Dump(ioOut);
  const auto tagOf = [](const QORGeometry* object) { return object ? object->GetPersistentTag() : 0; };
  const auto dump = [&](const char* text, const QORFOPRange& range) {
    ioOut << text << " Radius = [" << range.smallest << ", " << range.largest << "]";
  };
  ioOut << "AutoFilletOnPlies InputBody = " << tagOf(_settings.body);
  dump(" Convex", _settings.convex);
  dump(" Concave", _settings.concave);
  ioOut << " KeepFaces =";
  for (const QORFace* face : _settings.keepFaces) ioOut << " " << tagOf(face);
  ioOut << "\n";
  if (_settings.slopeEdges.Size()) {
    dump("Slope Convex", _settings.slopeConvex);
    dump(" Concave", _settings.slopeConcave);
    ioOut << " Edges =";
    for (const QOREdge* edge : _settings.slopeEdges) ioOut << " " << tagOf(edge);
  }
  if (_settings.previewOnly) ioOut << "Preview Mode for Complex vertices: TRUE\n";
  if (_settings.patchVertices.Size()) {
    ioOut << "Vertices for Patch: ";
    for (const QORVertex* vertex : _settings.patchVertices) ioOut << " " << tagOf(vertex);
    ioOut << "\n";
  }
  if (_settings.prefersNominal) ioOut << "Prefer calculation with nominal radius: TRUE\n";
}
