#include "QORTopAutoFilletOnPlies.h"

#include "AutoBase/Validation.h"
#include "Base/System.h"
#include "Base/Trace.h"
#include "QORTopAutoFilletOnPliesImpl.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

QORVUXImplementMetaClass(QORTopAutoFilletOnPlies, QORTopOperator);

QORTopAutoFilletOnPlies::QORTopAutoFilletOnPlies(QORGeoFactory* iFactory, const QORTopData& iData,
                                                 QORTopAutoFilletOnPliesImpl* iImplementation)
    : QORTopOperator(iFactory, iData, QORBodyFreezeOn, iImplementation), _implementation(iImplementation) {}

static QORTopAutoFilletOnPlies* Create(QORGeoFactory* iFactory, const QORTopData& iData,
                                       const PliesSettings& iSettings) {
  return new QORTopAutoFilletOnPlies(iFactory, iData, new QORTopAutoFilletOnPliesImpl(iFactory, iData, iSettings));
}

QORTopAutoFilletOnPlies* QORCreateTopAutoFilletOnPlies(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                                       const double iConvexRadius[2], const double iConcaveRadius[2],
                                                       const QORListPtrQORFace& iKeepFaces) {
  PliesSettings settings;
  settings.body = iBody;
  settings.convex = {QORVUXCheck(iConvexRadius)[0], iConvexRadius[1]};
  settings.concave = {QORVUXCheck(iConcaveRadius)[0], iConcaveRadius[1]};
  settings.keepFaces = iKeepFaces;
  return Create(QORVUXCheck(iFactory), iData, settings);
}

int QORTopAutoFilletOnPlies::RunOperator() { return _implementation->Run(); }

// ------------------------------------------------------------------ options

long QORTopAutoFilletOnPlies::SetSlopeEdges(const QORListPtrQOREdge& iEdges, const double iConvexRadius[2],
                                            const double iConcaveRadius[2]) {
  return _implementation->SetSlopeEdges(iEdges, {QORVUXCheck(iConvexRadius)[0], iConvexRadius[1]},
                                        {QORVUXCheck(iConcaveRadius)[0], iConcaveRadius[1]});
}

long QORTopAutoFilletOnPlies::SetVerticesForPatch(const QORListPtrQORVertex& iVertices) {
  return _implementation->SetVerticesForPatch(iVertices);
}

long QORTopAutoFilletOnPlies::SetPreviewOnly(unsigned char iOn) {
  _implementation->SetPreviewOnly(iOn);
  return S_OK;
}

long QORTopAutoFilletOnPlies::SetCreationWithNominalRadiusPreferred(unsigned char iOn) {
  _implementation->SetNominalPreferred(iOn);
  return S_OK;
}

void QORTopAutoFilletOnPlies::SetVUXOutput(QORVUXOutput* iOutput) { _implementation->SetTrace(iOutput); }

// ------------------------------------------------------------------ questions

long QORTopAutoFilletOnPlies::GetEdgesToFillet(QORListPtrQOREdge& oConvex, QORListPtrQOREdge& oConcave) {
  const auto error = QORTry([&] {
    const PliesSharpEdges edges = _implementation->FindEdgesToFillet();
    oConvex = edges.convex;
    oConcave = edges.concave;
  });
  return QORError::GetReturn(!error);
}

long QORTopAutoFilletOnPlies::GetAllComplexVertices(QORListPtrQORVertex& ioVertices) {
  return QORError::GetReturn(!QORTry([&] { ioVertices.Append(_implementation->FindVerticesForPatch()); }));
}

long QORTopAutoFilletOnPlies::GetFacesCreatedByRun(QORListPtrQORFace& ioNominal, QORListPtrQORFace& ioOtherRadius,
                                                   QORListPtrQORFace& ioNoFillet) {
  const PliesReport& report = _implementation->GetReport();
  ioNominal.Append(report.nominal);
  ioOtherRadius.Append(report.otherRadius);
  ioNoFillet.Append(report.noFillet);
  return S_OK;
}

long QORTopAutoFilletOnPlies::GetFacesCreatedByRun(QORListPtrQORFace& ioNominal, QORListPtrQORFace& ioOtherRadius,
                                                   QORListPtrQORFace& ioNoFillet, QORRawColldouble& ioRadii) {
  ioRadii.Append(_implementation->GetReport().otherRadii);
  return GetFacesCreatedByRun(ioNominal, ioOtherRadius, ioNoFillet);
}

long QORTopAutoFilletOnPlies::GetFailedVertexPatchVertices(QORListPtrQORVertex& ioVertices) {
  ioVertices.Append(_implementation->GetReport().failedPatches);
  return S_OK;
}

long QORTopAutoFilletOnPlies::GetWireBodiesOfEdgesToBeFilletedDuringRun(QORListPtrQORBody& ioBodies,
                                                                        QORRawCollint& ioResults) {
  ioBodies.Append(_implementation->GetReport().wires);
  ioResults.Append(_implementation->GetReport().successes);
  return S_OK;
}

int QORTopAutoFilletOnPlies::GetRemainingSharpEdgesCount() const { return _implementation->GetReport().sharpEdges; }

// ------------------------------------------------------------------ recording

void QORTopAutoFilletOnPlies::Describe(QORRecordFields& ioFields) { _implementation->Describe(ioFields); }

QORImplementRecord(QORTopAutoFilletOnPlies, TopAutoFilletOnPlies, .header = "", .version = 1) {
  PliesSettings settings;
  settings.body = iInputs.main.Size() ? iInputs.Body(1) : iInputs.Other(1);  // a preview does not follow its body
  return Create(iFactory, iData, settings);
}

// A result of another build may differ in its faces and still leave as many sharp edges, which is what users see.
unsigned char QORTopAutoFilletOnPlies::ValidateTopOutput(QORTopCheckJournal* iRecorded, QORVUXOutput& ioOut) {
  QORListPtrQOREdge convex, concave;
  if (GetEdgesToFillet(convex, concave) != S_OK || convex.Size() + concave.Size() == 0) return 0;
  if (QORTopOperator::ValidateTopOutput(iRecorded, ioOut)) return 1;
  return QORComparesSharpEdges() && QORHaveAsManySharpEdges(GetResult(), GetOutputBody(iRecorded), ioOut);
}
