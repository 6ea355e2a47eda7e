#include "QORTopAutoFilletOnPlies.h"

#include <array>

#include "Base/Stream.h"
#include "Base/System.h"
#include "Base/Trace.h"
#include "PliesRecord.h"
#include "PliesTools.h"
#include "QORHalvoOpStreamFactory.h"
#include "QORTopAutoFilletOnPliesImpl.h"
#include "RecordedRun.h"
#include "Topology/Objects.h"

QORVUXImplementMetaClass(QORTopAutoFilletOnPlies, QORTopOperator);

namespace {

/// S_OK when the call returns, E_FAIL when it raises an error.
template <class Call>
long Guarded(Call&& iCall) {
  QORError* const error = VUXTkCompatCtx::Run(iCall);
  if (error) error->Flush();
  return error ? E_FAIL : S_OK;
}

}  // namespace

QORTopAutoFilletOnPlies::QORTopAutoFilletOnPlies(QORGeoFactory* iFactory, const QORTopData& iData,
                                                 QORTopAutoFilletOnPliesImpl* iImplementation)
    : QORTopOperator(iFactory, iData, QORBodyFreezeOn, iImplementation), _implementation(iImplementation) {}

QORTopAutoFilletOnPlies* QORCreateTopAutoFilletOnPlies(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                                       const double iConvexRadius[2], const double iConcaveRadius[2],
                                                       const QORListPtrQORFace& iKeepFaces) {
  return new QORTopAutoFilletOnPlies(
      iFactory, iData,
      new QORTopAutoFilletOnPliesImpl(iFactory, iData, iBody, {iConvexRadius[0], iConvexRadius[1]},
                                      {iConcaveRadius[0], iConcaveRadius[1]}, iKeepFaces));
}

int QORTopAutoFilletOnPlies::RunOperator() { return _implementation->Run(); }

// ------------------------------------------------------------------ options

long QORTopAutoFilletOnPlies::SetSlopeEdges(const QORListPtrQOREdge& iEdges, const double iConvexRadius[2],
                                            const double iConcaveRadius[2]) {
  return _implementation->SetSlopeEdges(iEdges, {iConvexRadius[0], iConvexRadius[1]},
                                        {iConcaveRadius[0], iConcaveRadius[1]});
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
  return Guarded([&] { _implementation->GetEdgesToFillet(oConvex, oConcave); });
}

long QORTopAutoFilletOnPlies::GetAllComplexVertices(QORListPtrQORVertex& ioVertices) {
  return Guarded([&] { _implementation->GetAllComplexVertices(ioVertices); });
}

long QORTopAutoFilletOnPlies::GetFacesCreatedByRun(QORListPtrQORFace& ioNominal, QORListPtrQORFace& ioOtherRadius,
                                                   QORListPtrQORFace& ioNoFillet) {
  _implementation->GetFacesCreatedByRun(ioNominal, ioOtherRadius, ioNoFillet, nullptr);
  return S_OK;
}

long QORTopAutoFilletOnPlies::GetFacesCreatedByRun(QORListPtrQORFace& ioNominal, QORListPtrQORFace& ioOtherRadius,
                                                   QORListPtrQORFace& ioNoFillet, QORRawColldouble& ioRadii) {
  _implementation->GetFacesCreatedByRun(ioNominal, ioOtherRadius, ioNoFillet, &ioRadii);
  return S_OK;
}

long QORTopAutoFilletOnPlies::GetFailedVertexPatchVertices(QORListPtrQORVertex& ioVertices) {
  _implementation->GetFailedVertexPatchVertices(ioVertices);
  return S_OK;
}

long QORTopAutoFilletOnPlies::GetWireBodiesOfEdgesToBeFilletedDuringRun(QORListPtrQORBody& ioBodies,
                                                                        QORRawCollint& ioResults) {
  _implementation->GetWireBodies(ioBodies, ioResults);
  return S_OK;
}

int QORTopAutoFilletOnPlies::GetRemainingSharpEdgesCount() const {
  return _implementation->GetRemainingSharpEdgesCount();
}

// ------------------------------------------------------------------ recording

QORExtVUXReplay* QORTopAutoFilletOnPlies::IsRecordable(short& oLevel, short& oVersion) {
  oLevel = oVersion = 1;
  return new QORHalvoOpStreamFactory;
}

// A result of another build may differ in its faces and still leave as many sharp edges, which is what users see.
unsigned char QORTopAutoFilletOnPlies::ValidateTopOutput(QORTopCheckJournal* iRecorded, QORVUXOutput& ioOut) {
  QORListPtrQOREdge convex, concave;
  if (GetEdgesToFillet(convex, concave) != S_OK || convex.Size() + concave.Size() == 0) return 0;
  if (QORTopOperator::ValidateTopOutput(iRecorded, ioOut)) return 1;
  static const bool comparesCounts = QORMathDebug::stringGetEnv("QORAutoFilletRestrictedMapping");
  static const int tolerance = QORMathDebug::integerGetEnv("QORAutoFilletRestrictedMappingTolerance");
  if (!comparesCounts) return 0;

  QORVUXOutput& out = QORVUXOutput::GetOut();
  out << "\nQORTopAutoFilletOnPlies::ValidateTopOutput required: ";
  QORBody *const result = GetResult(), *const reference = GetOutputBody(iRecorded);
  if (!result || !reference) {
    out << "Result Body or Reference Body is NULL.\n";
    return 0;
  }
  const int count = plies::CountSharpEdges(result), expected = plies::CountSharpEdges(reference);
  const bool valid = std::abs(count - expected) <= tolerance;
  out << " FMA3_enable()=" << (FMA3_enable() ? "TRUE " : "FALSE ") << "\nNumber of sharp edges in result = " << count
      << ", Number of sharp edges in reference = " << expected << ", Deviation allowed = " << tolerance
      << " => Output Validated = " << (valid ? "OK\n" : "KO\n");
  return valid;
}

// To replay old cases with a narrower range round the same middle.
static void Narrow(QORFOPRange& ioRange) {
  static const std::pair<int, double> switches[] = {{plies::ReadSwitch("QORAutoFilletOnPliesRadiusRange3"), .03},
                                                    {plies::ReadSwitch("QORAutoFilletOnPliesRadiusRange5"), .05},
                                                    {plies::ReadSwitch("QORAutoFilletOnPliesRadiusRange13"), .13}};
  const double middle = ioRange.Middle();
  for (const auto& [isOn, share] : switches)
    if (isOn) ioRange = {middle * (1 - share), middle * (1 + share)};
}

extern "C" QORExport QORVUXOperator* QORLoadTopAutoFilletOnPlies(QORVUXStream& ioStream, short, short) {
  RecordedRun run(ioStream);
  PliesRecord record;
  if (!record.Stream(ioStream, run.ratio) || !run.factory) return nullptr;
  // A preview does not follow its body, so that this one stands among the other objects.
  QORBody* const body = record.preview         ? (run.others.Size() ? dynamic_cast<QORBody*>(run.others[1]) : nullptr)
                        : run.main.Size() == 1 ? dynamic_cast<QORBody*>(run.main[1])
                                               : nullptr;
  if (record.preview) run.Skip();
  QORListPtrQORFace keepFaces;
  QORListPtrQOREdge slopeEdges;
  QORListPtrQORVertex patchVertices;
  if (!body || !run.TakeCells(record.keepFaces, keepFaces) || !run.TakeCells(record.slopeEdges, slopeEdges) ||
      !run.TakeCells(record.patchVertices, patchVertices) ||
      run.others.Size() != record.preview + record.keepFaces + record.slopeEdges + record.patchVertices)
    return nullptr;
  Narrow(record.convex);
  Narrow(record.concave);
  const auto radii = [](const QORFOPRange& range) { return std::array<double, 2>{range.smallest, range.largest}; };
  QORTopAutoFilletOnPlies* const fillet = QORCreateTopAutoFilletOnPlies(
      run.factory, run.data, body, radii(record.convex).data(), radii(record.concave).data(), keepFaces);
  fillet->SetSlopeEdges(slopeEdges, radii(record.slopeConvex).data(), radii(record.slopeConcave).data());
  fillet->SetVerticesForPatch(patchVertices);
  fillet->SetPreviewOnly(record.preview);
  fillet->SetCreationWithNominalRadiusPreferred(record.nominal);
  return run.Complete(fillet);
}
