/*
 * Holds the check data of an oracle, validates bodies against curvature radii, and turns doubtful
 * places into warnings. ValidateBody runs the body checker first and measures on a mesh only what
 * the checker complains about. Faces of a body that misses the warning radius are gathered in the
 * context, can be handed from one context to another by TakeOverRecords, and are sent as one
 * warning by GenerateWarnings. The mesh evaluation must have run successfully before its radius
 * can be asked for.
 */
#include "AutoBase/Context.h"

#include <algorithm>
#include <limits>

#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Geometry/Measure.h"
#include "Geometry/Surfaces.h"
#include "Meshes/Tessellation.h"
#include "Operators/Check.h"
#include "Persistence/PersistentBody.h"
#include "QORAutoBaseMessages.h"
#include "Topology/Objects.h"
#include "Topology/Places.h"
#include "Topology/Queries.h"

QORVUXImplementMetaClass(QORAutoBaseOracle, QORTopOracle);
QORVUXImplementMetaClass(QORAutoOpConstructionContext, QORAutoBaseConstructionContext);

// ------------------------------------------------------------------ the oracle

QORAutoBaseOracle::~QORAutoBaseOracle() { SetCheckData(nullptr); }

void QORAutoBaseOracle::SetCheckData(QORQWTAutoBaseCheckData* iData) {
  // The new reference is taken before the old one is released; otherwise setting the object
  // already held could destroy it in between.
  if (iData) iData->AddRef();
  if (_checkData) _checkData->Release();
  _checkData = iData;
}

void QORAutoBaseOracle::OnProgress(int iState) {
  if (_checkData) _checkData->ReportNewProgressBarState(iState);
}

// ------------------------------------------------------------------ curvature of what is built

bool QORAutoOpConstructionContext::CheckBodyCurvature(QORBody* iBody, double iRadius) {
  QORGeoFactory* const factory = QORVUXCheck(GetThreadContext()->GetFactory());
  QORSoftwareConfiguration* const configuration = GetOracle()->GetSoftwareConfiguration();

  const std::unique_ptr<QORBodyChecker> checker(QORBodyChecker::Create(factory, QORTopData(configuration), iBody));
  // Without a checker there is no verdict, and the body is accepted.
  if (!checker) return true;
  QORRawCollint checks;
  checks.Append(2);
  checker->SetChecks(checks);
  QORBodyCheckerRules rules;
  // The present rules are read first so that setting them again changes the radius alone.
  checker->GetRules(rules);
  rules.radius = iRadius;
  checker->SetRules(rules);
  if (checker->Run()) Trace("rval");
  if (!checker->GetNumberOfProblems()) return true;

  // The checker is strict about faces that only touch the limit: the mesh has the last word.
  QOREvalBodyExtremeCurvature extremes(factory, configuration, iBody, iRadius / 150);
  double radius = 0;
  extremes.Run();
  // If the mesh yields no measure the body is accepted. A measured radius must exceed the limit;
  // one equal to it is refused.
  const bool accepted = !extremes.GetMinCurvatureRadius(radius) || radius > iRadius;
  QORVUXOutput& out = QORVUXOutput::GetOut();
  if (accepted)
    out << "CheckOK\n";
  else
    out << "Body " << iBody->GetPersistentTag() << " : check curvature KO with radius = " << iRadius << "\n";
  return accepted;
}

bool QORAutoOpConstructionContext::ValidateBody(QORPersistentBody* iBody, const char*) {
  const auto keeps = [&](double iRadius) {
    // A negative radius switches the test off, and then the body is not even fetched.
    return iRadius < 0 || CheckBodyCurvature(QORVUXCheck(iBody->GetBody(GetThreadContext())), iRadius);
  };
  // Missing the warning radius only records the faces; the result depends on the failure radius
  // alone.
  if (!keeps(_warningRadius)) iBody->GetAllCells(_warningCells, 2);
  return keeps(_failureRadius);
}

void QORAutoOpConstructionContext::TakeOverRecords(const QORAutoOpConstructionContext& iOther) {
  _warningCells.Append(iOther._warningCells);
}

void QORAutoOpConstructionContext::GenerateWarnings(QORPersistentBody* iResult) {
  if (!_warningCells.Size()) return;
  QORBody* const place = iResult->CreateExtractBody(GetThreadContext(), _warningCells);
  if (!place) return;
  // An extract without domains shows nothing, so it is removed from the factory and no warning is
  // sent.
  if (!place->GetNbDomains()) {
    GetThreadContext()->GetFactory()->Remove(place);
    return;
  }
  QORVUXDiagnosis* const warning = new QORVUXDiagnosis(QORAutoLowCurvature, "QORTopologicalOperators");
  QORShowPlaces(*warning, FreezeQORBody(place));
  GetOracle()->SendWarning(warning, 1);
  // Gives up the reference held since the creation, once the oracle has been handed the warning.
  warning->Release();
}

namespace {

/// A curvature, and where it was met.
struct Extreme {
  double curvature;
  const QORSurface* surface = nullptr;
  double u = 0, v = 0;

  void Tell(const char* iLabel) const {
    // Leaves out what is flat within tolerance, which also keeps the division below away from
    // zero.
    if (std::abs(curvature) <= QORGetDefaultTolerance().GetCurvature()) return;
    QORVUXOutput::GetOut() << iLabel << " met on surface " << surface->GetPersistentTag() << " on (U, V)=(" << u << ", "
                           << v << "), R = " << 1 / curvature << "\n";
  }
};

}  // namespace

// Returns 1 only when both extremes were found. The flag is cleared first, so a run that stops
// early does not leave the values of a former run readable.
int QOREvalBodyExtremeCurvature::Run() {
  _computed = false;
  if (!_factory || !_body) return 0;
  QORListPtrQORDomain shells;
  _body->GetDomains(shells, 2, 3);
  // The orientation of the faces is taken from one shell, so a body with none or several is not
  // evaluated.
  if (shells.Size() != 1) return 0;
  QORShell* const shell = QORVUXCheck(shells[1]->CastToShell());

  const QORVar<QORIPolyMesh> mesh(QORPolyMeshImpl::New());
  mesh->Release();  // the handle has its own reference
  QORTessPolyMeshVertexAttributeLayer places;
  const QORTessSettings settings(std::max(_step, QORResolution), QORMathInfinite, QORPI / 4, 0, 2, 3, "Halvo");
  const long status = QORTessPolyMeshTessellator().Compute(_body, settings, 6, mesh, &places, _configuration, "Halvo");
  if (status < 0 || status > 1) return 0;

  // Starting from the opposite infinities lets the first point measured replace both.
  Extreme least{QORMathInfinite}, largest{-QORMathInfinite};
  for (int v = 1; v <= mesh->GetMaxVertex(); v++) {
    const QORTessPolyMeshVertexAttribute* const place = places.Get(v);
    if (!place) continue;
    // A mesh vertex on an edge or corner has a place on each face there, and each surface may
    // curve differently, so each is measured.
    for (int i = 1; i <= place->GetNbFaces(); i++) {
      const QORTessPolyMeshVertexUV* const uv = place->GetFace(i);
      short ofFace = 0, inShell = 0;
      const QORSurface* const surface = uv->face->GetSurface(&ofFace);
      if (shell->GetOrientation(uv->face, inShell) < 0 || !surface) continue;
      const QORSurParam at(uv->u, uv->v, surface);
      QORMathVector normal;
      if (!surface->EvalNormal(at, normal)) continue;  // a pole: its neighbours tell
      double min, max;
      QORLocalAnalysis2D(surface, at).GetMinMaxCurvature(min, max);
      // Seen from the other side, curvatures change sign and the smaller becomes the larger: 1 and
      // 3 turn into -3 and -1. The exchange is needed because each new value comes from the other
      // old one.
      if (ofFace * inShell < 0) min = std::exchange(max, -min), min = -min;
      if (min > max) std::swap(min, max);
      if (min < least.curvature) least = {min, surface, uv->u, uv->v};
      if (max > largest.curvature) largest = {max, surface, uv->u, uv->v};
    }
  }
  if (!least.surface || !largest.surface) return 0;
  least.Tell("MinCurvatureRadius"), largest.Tell("MaxCurvatureRadius");
  _min = least.curvature, _max = largest.curvature;
  _computed = true;
  return 1;
}

bool QOREvalBodyExtremeCurvature::GetMinCurvatureRadius(double& oRadius) const {
  if (!_computed) return false;
  const QORTolerance& tolerance = QORGetDefaultTolerance();
  // The tightest bend counts, whichever way it turns: curvatures of -0.5 and 0.2 give a radius of
  // 2. A flat body gets the large value of the tolerance instead of a division by zero.
  const double most = std::max(std::abs(_min), std::abs(_max));
  oRadius = most > tolerance.GetCurvature() ? 1 / most : tolerance.GetLarge();
  return true;
}
