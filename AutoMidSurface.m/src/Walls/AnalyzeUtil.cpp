/*
 * Measures how two faces lie towards each other, turns the findings into a pairing, and answers
 * smaller questions about fillets, planar faces and coinciding planes. ComputePairingType runs the
 * analysis and fills a Facing, from which CreatePairing builds the pairing without measuring
 * again. Both must therefore get the faces in the same order, as side and ratios refer to the
 * first and second face. No state is kept here between calls.
 */
#include "Walls/AnalyzeUtil.h"

#include <algorithm>
#include <memory>

#include "Geometry/Surfaces.h"
#include "Ground/Context.h"
#include "Ground/Run.h"
#include "Operators/WallAnalysis.h"
#include "Topology/FilletRecognition.h"
#include "Walls/Pairing.h"

using AnalyzeUtil = QORAutoMidSurfaceAnalyzeUtil;
using Analyzer = QORFacePairingAnalyzerOpe;
using Pairing = QORAutoMidSurfacePairing;

namespace {

/// Null when it cannot be asked.
std::unique_ptr<Analyzer> AnalyzeFacePair(QORkyvAutoMidSurfaceContext* iContext, QORBody* iBody, QORFace* iFace1,
                                          QORFace* iFace2) {
  // The tolerance is added only to a real maximum: 5 with a tolerance of 0.001 gives 5.001,
  // whereas 0 stays 0 and does not become a tiny limit of 0.001.
  const double most = iContext->GetOperator() ? iContext->GetOperator()->GetMaxThickness() : 0;
  std::unique_ptr<Analyzer> analyzer(
      QORCreateFacePairingAnalyzerOpe(iContext->GetFactory(), QORTopData(iContext->GetSoftwareConfiguration()), iBody,
                                      iFace1, iFace2, most > 0 ? most + iContext->GetLengthTolerance() : 0));
  // A true result of QORTry means that the run failed; the half-finished analyzer is then released
  // and its values are never read.
  if (!analyzer || QORTry([&] { analyzer->Run(); })) return nullptr;
  return analyzer;
}

/// Of a sheet that is not quite as thick all over, as where it was bent or its file rounds. What was moulded may taper.
Pairing::Type TypeOfUneven(QORkyvAutoMidSurfaceContext* iContext, QORBody* iBody, QORFace* iFace1, QORFace* iFace2) {
  // In these two cases the second analysis is not run at all, and the pair stays Variable.
  if (iContext->_CastedParts || iContext->GetLevel(QORAutoMidSurfacePilot::UseFacePairingAnalyzerOpe))
    return Pairing::Variable;
  const std::unique_ptr<QORWallFacesAnalyzer> wall(QORCreateWallFacesAnalyzer(
      iContext->GetFactory(), iContext->GetSoftwareConfiguration(), iFace1, iFace2, 1, 1, 1, iBody));
  if (!wall || wall->Run()) return Pairing::Variable;
  // An analysis that cannot be made or fails also leaves Variable, so the pair is kept with the
  // least specific type instead of being lost. Fillet is tested before Quasi and wins when both
  // hold.
  return wall->IsFilletOffset() ? Pairing::Fillet : wall->IsQuasiOffset() ? Pairing::Quasi : Pairing::Variable;
}

// Judges by the type of the reference surface alone, without any measuring. A null face or a face
// without surface is not flat.
bool IsFlat(QORFace* iFace) {
  QORSurface* const surface = iFace ? iFace->GetSurface() : nullptr;
  return surface && dynamic_cast<QORPlane*>(surface->GetReferenceSurface());
}

}  // namespace

// ------------------------------------------------------------------ two faces

long AnalyzeUtil::ComputePairingType(Context* iContext, QORFace* iFace1, QORFace* iFace2, QORBody* iBody,
                                     Facing& oFacing) {
  // Reset before the checks, so that a Facing used again holds no values of an earlier pair when
  // this returns early.
  oFacing = Facing();
  if (!iContext || !iFace1 || !iFace2) return E_POINTER;
  const auto analyzer = AnalyzeFacePair(iContext, iBody, iFace1, iFace2);
  if (!analyzer) return E_FAIL;
  int type, reference;
  analyzer->GetRecognizedPairingType(type, oFacing.mode);
  analyzer->GetMinMaxDistance(oFacing.least, oFacing.most), analyzer->GetAverageDistance(oFacing.mean);
  analyzer->GetOffsetReference(reference);
  analyzer->GetSideFacingRatios(oFacing.ratios[0], oFacing.ratios[1]);
  analyzer->GetTrustLevel(oFacing.trust), analyzer->GetIsFillet(oFacing.isFillet);
  analyzer->GetMirrorPlane(oFacing.plane);
  oFacing.side = reference == 0 ? Pairing::Side1 : reference == 1 ? Pairing::Side2 : Pairing::NoSide;
  // Only a Variable result leads to the further analysis in TypeOfUneven, which may refine it to
  // Fillet or Quasi. Types not listed here become NoPairing.
  oFacing.type = type == Analyzer::Exact      ? Pairing::Exact
                 : type == Analyzer::Mirror   ? Pairing::Mirror
                 : type == Analyzer::Variable ? TypeOfUneven(iContext, iBody, iFace1, iFace2)
                                              : Pairing::NoPairing;
  // The test relies on NoPairing being zero. After this E_FAIL the measured distances and ratios
  // are still filled in, but there is no type to build a pairing from.
  return oFacing.type ? S_OK : E_FAIL;
}

// An exact pair has one distance, so the mean and the mode are enough for it; the other types take
// the whole range. NoPairing gives null, which callers have to expect.
Pairing* AnalyzeUtil::CreatePairing(Context* iContext, QORFace* iFace1, QORFace* iFace2, const Facing& iFacing) {
  const double least = iFacing.least, most = iFacing.most, mean = iFacing.mean;
  Pairing* const pairing =
      iFacing.type == Pairing::Exact ? Pairing::CreateExact(iContext, iFace1, iFace2, mean, iFacing.mode)
      : iFacing.type == Pairing::Mirror
          ? Pairing::CreateMirror(iContext, iFace1, iFace2, least, most, mean, iFacing.plane)
      : iFacing.type == Pairing::Fillet ? Pairing::CreateFillet(iContext, iFace1, iFace2, least, most, mean)
      : iFacing.type == Pairing::Quasi  ? Pairing::CreateQuasi(iContext, iFace1, iFace2, least, most, mean)
      : iFacing.type == Pairing::Variable
          ? Pairing::CreateVariable(iContext, iFace1, iFace2, least, most, mean, iFacing.isFillet)
          : nullptr;
  if (!pairing) return nullptr;
  pairing->_TrustLevel = short(iFacing.trust);
  pairing->_SidePreference = pairing->_InitialSidePreference = iFacing.side;
  pairing->_Side1FacingRatio = iFacing.ratios[0], pairing->_Side2FacingRatio = iFacing.ratios[1];
  pairing->_MaxFacingRatio = std::max(iFacing.ratios[0], iFacing.ratios[1]);
  return pairing;
}

// S_FALSE covers both a pair of another type and an analysis that failed. As SUCCEEDED accepts
// S_FALSE, compare the result with S_OK.
long AnalyzeUtil::IsExactPair(Context* iContext, QORFace* iFace1, QORFace* iFace2, QORBody* iBody) {
  if (!iContext || !iFace1 || !iFace2) return E_FAIL;
  Facing facing;
  return ComputePairingType(iContext, iFace1, iFace2, iBody, facing) == S_OK && facing.type == Pairing::Exact ? S_OK
                                                                                                              : S_FALSE;
}

// ------------------------------------------------------------------ kinds of faces

int AnalyzeUtil::IsFillet(Context* iContext, QORBody* iBody, QORFace* iFace, double& oRadiusA, double& oRadiusB,
                          int* oConvexity, QORListPtrQORFace* ioSupports) {
  // The outputs are set before anything can go wrong. A missing context is an internal error and
  // throws, while a missing body or face just gives 0.
  oRadiusA = oRadiusB = 0;
  if (oConvexity) *oConvexity = 0;
  if (!iContext) QORError::Throw(QORkyvCreateInvalidInternalDataError(__FILE__, __LINE__));
  if (!iBody || !iFace) return 0;
  QORListPtrQORFace supports[2];
  double radius = 0;
  QORFaceAnalyzer analyzer(iFace, iBody);
  // A failing call and a thrown error both end here as no fillet. The radii are cleared once more,
  // because the analyzer may have written them before it gave up.
  if (QORTry([&] {
        if (FAILED(analyzer.GetFillet(radius, oRadiusA, oRadiusB, supports[0], supports[1]))) radius = 0;
      }) ||
      !radius)
    return oRadiusA = oRadiusB = 0, 0;
  // With both end radii at 0, the single radius holds for both: a radius of 3 gives 3 and 3. End
  // radii of 2 and 4 are left as they are.
  if (!oRadiusA && !oRadiusB) oRadiusA = oRadiusB = radius;
  if (oConvexity) {
    QORListPtrQORFace fillet;
    fillet.Append(iFace);
    *oConvexity = QORGMLumoFilletUtilities::GetFilletBoneConvexity(iContext->GetSoftwareConfiguration(), fillet,
                                                                   supports[0], supports[1], radius, iBody);
  }
  // ioSupports must point to two lists, one for each side. They are appended to, so what the
  // caller had in them stays.
  for (const int i : {0, 1})
    if (ioSupports) ioSupports[i].Append(supports[i]);
  return 1;
}

// Here the type of the surface decides, so 1 is returned even if the analysis finds no fillet. In
// that case oRadius is left untouched and oConvexity stays 0. When 0 is returned, oHasRadius and
// oRadius are not written.
int AnalyzeUtil::IsFillet(Context* iContext, QORPersistentBody* iBody, QORFace* iFace, int& oConvexity,
                          short& oHasRadius, double& oRadius, QORListPtrQORFace* ioSupports) {
  oConvexity = 0;
  if (!iContext || !iBody || !iBody->GetBody() || !iFace) return 0;
  auto* const surface = dynamic_cast<QORFilletSurface*>(iFace->GetSurface());
  if (!surface) return 0;
  oHasRadius = surface->HasRadius();
  double atStart, atEnd;
  if (IsFillet(iContext, iBody->GetBody(), iFace, atStart, atEnd, &oConvexity, ioSupports))
    oRadius = surface->GetRadius();
  return 1;
}

int AnalyzeUtil::IsPlanarFace(Context* iContext, QORBody* iBody, QORFace* iFace) {
  if (!iContext || !iBody || !iFace) return 0;
  if (IsFlat(iFace)) return 1;
  bool flat = false;
  // QORTry has to stand on the left, since it is the call that sets flat before it is read. An
  // error counts as not planar.
  return !QORTry([&] { flat = QORFaceAnalyzer(iFace, iBody).IsPlane() == S_OK; }) && flat;
}

// Stricter than IsPlanarFace, as no analyzer is asked: a face that is flat only by measurement
// fails here. An empty list gives 1.
int AnalyzeUtil::AreFacesPlanar(const QORListPtrQORFace& iFaces) {
  return std::all_of(iFaces.begin(), iFaces.end(), IsFlat);
}

// ------------------------------------------------------------------ planes

int AnalyzeUtil::ComparePlanes(Context* iContext, const QORMathPlane& iOne, const QORMathPlane& iOther) {
  // Gives 1 for the same plane, 2 for nearly the same and 0 for different ones. With a tolerance
  // of 0.001, parallel planes 0.0005 apart give 1 and those 0.05 apart give 2, as near is 0.1.
  if (!iContext) return 0;
  const double resolution = iContext->GetLengthTolerance(), near = 100 * resolution;
  const QORMathVector between = iOther.GetOrigin() - iOne.GetOrigin();
  const double distance = iOther.DistanceTo(iOne.GetOrigin());
  if (!iOne.GetNormal().IsParallel(iOther.GetNormal(), iContext->GetAngularTolerance())) return 0;
  if (distance < resolution) return 1;
  if (distance < near || between.Norm() < near) return 2;
  // Planes further apart still give 2 if the line between their origins is almost perpendicular to
  // the normal. An offset of 0.5 over 1000 tilts it by 0.0005 radians, over 10 by 0.05; an angular
  // tolerance of 0.001 accepts the first only. The result thus depends on where the origins lie.
  return std::abs(iOne.GetNormal().GetAngleTo(between) - QORPI / 2) <= iContext->GetAngularTolerance() ? 2 : 0;
}
