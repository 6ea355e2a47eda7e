/*
 * Keeps the middle of one wall as a buildable object and gives it its place in the run. A zone
 * makes its own element, which owns it and answers for its weight and success rate. The pair arc
 * has to be set before CreateConstructor, which reads it to choose a mode, and before the build,
 * which fails without an arc that has a group of faces. The build hands that group to
 * RunMidSurfaceMinimal, which writes names and thicknesses back into the zone; then the
 * constructor stores the body and whether the wall is complete.
 */
#include "Zones/MinimalZoneUtil.h"

#include <algorithm>
#include <cmath>

#include "AutoMidSurface/Graph.h"
#include "Base/AtEnd.h"
#include "Base/Trace.h"
#include "Ground/Context.h"
#include "Ground/Run.h"
#include "Persistence/PersistentCellInfra.h"
#include "Topology/Attributes.h"
#include "Topology/ShapeUtilities.h"
#include "Walls/FacesGroup.h"

QORVUXImplementMetaClass(QORAutoMidSurfaceMinimalZone, QORAutoBaseBuildableObject);
QORVUXImplementMetaClass(QORAutoMidSurfaceMinimalZoneAlgoElt, QORkyvAutoMidSurfaceAlgoElt);
QORVUXImplementMetaClass(QORAutoMidSurfaceMinimalZoneConstructor, QORAutoBaseConstructor);

using Zone = QORAutoMidSurfaceMinimalZone;
using ZoneElement = QORAutoMidSurfaceMinimalZoneAlgoElt;

// ------------------------------------------------------------------ the zone

Zone::QORAutoMidSurfaceMinimalZone(QORTopOracle* iOracle, QORkyvAutoMidSurfaceContext* iContext)
    : QORAutoBaseBuildableObject(iOracle),
      _pContext(QORVUXCheck(iContext)),
      _pAlgoElt(new QORAutoMidSurfaceMinimalZoneAlgoElt(iContext, this)) {}

// A call sets at most one mode. The structure is also asked about when the hull level is on but
// the arc does not belong to a hull junction, as the else follows the whole condition.
void Zone::CreateConstructor() {
  if (_pContext->GetLevel(QORAutoMidSurfacePilot::HullPattern) && _pContext->IsUpArcOfHullContextJunction(_pairArc))
    _hullMode = true;
  else if (_pContext->GetLevel(QORAutoMidSurfacePilot::StructurePattern))
    _structureMode = _pContext->_StructureContext.IsSingleUpArcOfAbsorbedJunction(_pairArc);
  if (_pContext->_Debug.IsDebugOn() && (_hullMode || _structureMode))
    QORVUXOutput::GetOut() << (_hullMode ? " Mz : Hull Constructor \n" : " Mz : Structure Constructor \n");
  SetConstructor(new QORAutoMidSurfaceMinimalZoneConstructor(this));
}
int Zone::GetMinimalZoneNumber() const { return _pAlgoElt->GetNumber(); }
void Zone::SetPercReconnection(double iShare) { _pAlgoElt->SetReconnection(iShare); }

// A refused arc leaves the one set before in place. S_FALSE passes SUCCEEDED, so a caller has to
// compare with S_OK.
long Zone::SetPairArc(QORAutoMidSurfaceArc* iArc) {
  if (!iArc || iArc->GetFlag() != QORAutoMidSurfaceArc::Pair) return S_FALSE;
  return _pairArc = iArc, S_OK;
}

long Zone::GetResultBody(QORPersistentBody*& oBody) const {
  if (!_pResultPBody) return S_FALSE;
  return oBody = _pResultPBody, S_OK;
}

long Zone::SetAttrValues(const QORListPtrQORPersistentFace& iFaces, double iLeast, double iMost, double iMean,
                         double iOffset) {
  // The list of faces tells whether values were stored: the first call with faces wins, while one
  // with an empty list does not block a later one.
  if (_AttrData.faces.Size()) return S_FALSE;
  return _AttrData = {iFaces, iLeast, iMost, iMean, iOffset}, S_OK;
}

void Zone::GetFacesIn(QORPersistentBody* iMiddle, QORListPtrQORFace& ioFaces) const {
  _pContext->GetPersistentCellInfra().GetListOfPersistentFacesRepresentation(_AttrData.faces, iMiddle, ioFaces);
}

long Zone::GetAttributeData(QORListPtrQORPersistentFace& oFaces, double& oLeast, double& oMost, double& oMean,
                            double& oOffset) const {
  // Without stored faces the outputs stay untouched, so they must not be read after E_FAIL.
  if (!_AttrData.faces.Size()) return E_FAIL;
  oFaces = _AttrData.faces;
  oLeast = _AttrData.least, oMost = _AttrData.most, oMean = _AttrData.mean, oOffset = _AttrData.offset;
  return S_OK;
}

// ------------------------------------------------------------------ its place in the run

ZoneElement* ZoneElement::FindFromPairArc(QORkyvAutoMidSurfaceContext* iContext, const QORAutoMidSurfaceArc* iArc) {
  // The cast relies on the chain: the constructor of the element registers it under
  // MinimalZoneChain, so no other type may be built for an arc under that chain.
  return iContext && iArc ? static_cast<ZoneElement*>(iArc->FindBuiltFor(MinimalZoneChain)) : nullptr;
}
const QORkyvAutoMidSurfaceAlgoElt* ZoneElement::GetPurpose() const { return _pMinimalZone->GetPairArc(); }

Zone* QORAutoMidSurfaceArc::GetMinimalZoneBO() const {
  const ZoneElement* const element = ZoneElement::FindFromPairArc(_Context, this);
  return element ? element->_pMinimalZone.get() : nullptr;
}

double ZoneElement::ComputeAbsoluteWeight() {
  const QORAutoMidSurfaceArc* const arc = _pMinimalZone->GetPairArc();
  return arc && arc->GetFacesGroup() ? arc->GetFacesGroup()->ComputeAbsoluteWeight() : 0;
}

double ZoneElement::ComputeSuccessRate(QORPersistentBody* iResult) {
  const QORAutoMidSurfaceArc* const arc = _pMinimalZone->GetPairArc();
  // Comes first, so without a result the rate is 0 even if a share was set by SetPercReconnection.
  if (!iResult || !arc || !arc->GetFacesGroup()) return 0;
  // A share that was set goes before the ratio computed from the result.
  return _IsReconnected ? _PercReconnection : arc->GetFacesGroup()->ComputeReconnectionRatio(iResult);
}

void ZoneElement::Dump(QORVUXOutput& ioOut) const {
  const QORAutoMidSurfaceArc* const arc = _pMinimalZone->GetPairArc();
  ioOut << "  _pairArc : " << QORkyvObjName(arc);
  if (arc) ioOut << "  _pGroupFaces : " << QORkyvObjName(arc->GetFacesGroup());
  ioOut << "\n  _hullMode         : " << int(_pMinimalZone->GetHullMode())
        << "\n  _structureMode    : " << int(_pMinimalZone->GetStructureMode())
        << "\n\n  _IsReconnected    : " << int(_IsReconnected);
  // Rounds to hundredths of a percent: 0.98764 becomes 9876.4, with the half 9876.9, cut to 9876
  // and shown as 98.76%.
  if (_IsReconnected) ioOut << "  _PercReconnection : " << std::floor(_PercReconnection * 10000 + 0.5) / 100 << "%";
  const int status = _pMinimalZone->GetStatus();
  // The build status means something only after a run; until then the state of the object itself
  // is shown.
  const bool hasRun = status == QORAutoBaseBuildableObject::Built || status == QORAutoBaseBuildableObject::Failure;
  ioOut << "\n  _BuildStatus   : "
        << (hasRun ? QORAutoMidSurfaceDebug::BuildResultToString(_pMinimalZone->GetBuildStatus())
                   : QORAutoMidSurfaceDebug::BuildableObjectStatusToString(status))
        << "\n";
}

// ------------------------------------------------------------------ building it

void QORAutoMidSurfaceMinimalZoneConstructor::ConstructBuildableObject(QORAutoBaseConstructionContext*,
                                                                       QORPersistentCellsJournal*) {
  QORVUXOutput& out = QORVUXOutput::GetOut();
  // Declared before the first return, so that early failures print the END line too.
  const QORAtEnd end([&] { out << GetClassName() << "::ConstructBuildableObject--END\n"; });
  // Returns nothing, so a check can report and leave in one statement. The zone's result body and
  // build status stay as they were.
  const auto fail = [&](const char* iReason) {
    SetFailure();
    out << "Build KO : " << iReason << "\n";
  };
  const QORAutoMidSurfaceArc* const arc = _pMinimalZone->GetPairArc();
  QORkyvAutoMidSurfaceContext* const context = _pMinimalZone->GetContext();
  QORPersistentBody* middle = nullptr;
  if (!arc || !arc->GetFacesGroup()) return fail("invalid inputs");
  // Asked before the search begins; an interruption counts as a failure like any other.
  if (context->IsInterrupted(0, 44441801, "QORAutoMidSurfaceMinimalZoneConstructor"))
    return fail("interruption requested");
  const long built =
      QORAutoMidSurfaceMinimalZoneUtil(context, _pMinimalZone).RunMidSurfaceMinimal(arc->GetFacesGroup(), middle);
  // FAILED holds only for negative codes. S_FALSE, which is 1, gets through and makes the zone
  // Partial below; S_OK makes it Complete, and E_FAIL ends here.
  if (FAILED(built)) return fail("RunMidSurfaceMinimal KO");
  _pMinimalZone->SetResultPBody(middle);
  _pMinimalZone->SetBuildStatus(built == S_OK ? QORAutoMidSurfaceMinimalZone::Complete
                                              : QORAutoMidSurfaceMinimalZone::Partial);
  // Comes last, so that body and build status are in place once IsBuilt answers true.
  SetBuilt();
}
