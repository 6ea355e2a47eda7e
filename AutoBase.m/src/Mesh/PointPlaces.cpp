#include "AutoBase/PointPlaces.h"

#include <algorithm>
#include <memory>

#include "Geometry/Curves.h"
#include "Geometry/Surfaces.h"
#include "Topology/Objects.h"
#include "Topology/Queries.h"

using UVContext = QORAutoBaseUVContext;
using WContext = QORAutoBaseWContext;
using ContextSet = QORAutoBaseUVWContextSet;

// ------------------------------------------------------------------ on a face

UVContext* UVContext::Create(QORCldAttribute* iRecord, QORGeometry* iOwner) {
  double u = 0, v = 0;
  QORFace* const face = iRecord ? iRecord->GetFace(u, v) : nullptr;
  if (!face) return nullptr;
  short orientation = 0;
  if (auto* shell = dynamic_cast<QORShell*>(iOwner)) {
    if (shell->GetOrientation(face, orientation) < 0) return nullptr;
  } else if (auto* body = dynamic_cast<QORBody*>(iOwner)) {
    if (!QORTopTools::GetShell(body, face, &orientation)) return nullptr;
  } else {
    return nullptr;
  }
  return new UVContext(face, u, v, orientation);
}

QORSurface* UVContext::GetSurface() const { return _face->GetSurface(); }

long UVContext::GetMathPoint(QORMathPoint& oPoint) const {
  QORSurface* const surface = QORVUXCheck(GetSurface());
  surface->EvalPoint(QORSurParam(_u, _v, surface), oPoint);
  return S_OK;
}

long UVContext::GetNormal(QORMathVector& oNormal) const {
  const long status = _face->EvalNormal(QORSurParam(_u, _v, GetSurface()), oNormal);
  oNormal *= _orientation;
  return status;
}

long UVContext::GetSurfaceParam(QORSurParam& oParam, QORSurface*& oSurface, QORSurLimits& oLimits,
                                int& oOrientation) const {
  short ofFace = 0;
  oSurface = _face->GetSurface(&ofFace);
  if (!oSurface) return E_FAIL;
  oParam = QORSurParam(_u, _v, oSurface);
  oOrientation = ofFace * _orientation;
  return _face->GetLimits(oLimits);
}

// ------------------------------------------------------------------ on an edge

long WContext::GetCrvParam(QORCrvParam& oParam) const {
  oParam = QORCrvParam(_w, QORVUXCheck(_edge->GetCurve()));
  return S_OK;
}
long WContext::GetMathPoint(QORMathPoint& oPoint) const {
  QORCurve* const curve = QORVUXCheck(_edge->GetCurve());
  curve->EvalPoint(QORCrvParam(_w, curve), oPoint);
  return S_OK;
}

// ------------------------------------------------------------------ all places

const UVContext& ContextSet::GetUVContext(int iRank) const {
  if (iRank < 1 || iRank > GetNbUVContexts()) QORRaiseBadPosition(__LINE__);
  return _uv[size_t(iRank) - 1];
}
const WContext& ContextSet::GetWContext(int iRank) const {
  if (iRank < 1 || iRank > GetNbWContexts()) QORRaiseBadPosition(__LINE__);
  return _w[size_t(iRank) - 1];
}
void ContextSet::GetFaces(QORListPtrQORFace& oFaces) const {
  oFaces.RemoveAll();
  for (const UVContext& context : _uv) oFaces.Append(context.GetFace());
}
bool ContextSet::IsOn(const QORFace* iFace) const {
  return std::any_of(_uv.begin(), _uv.end(), [&](const UVContext& iOne) { return iOne.GetFace() == iFace; });
}

ContextSet* ContextSet::CreateFromUVContexts(const QORListPtrQORAutoBaseUVContext& iContexts) {
  if (!iContexts.Size()) return nullptr;
  auto set = std::make_unique<ContextSet>();
  for (const UVContext* context : iContexts) {
    set->_uv.push_back(*QORVUXCheck(context));
    delete context;
  }
  return set.release();
}

ContextSet* ContextSet::CreateOnBoundary(QORTopOracle*, QORCldAttribute* iChain, QORGeometry* iOwner) {
  auto set = std::make_unique<ContextSet>();
  for (QORCldAttribute* record = iChain; record; record = record->GetNext()) {
    double u, v, w;
    int ordinal;
    if (QORFace* const face = record->GetFace(u, v); face && !set->IsOn(face)) {
      const std::unique_ptr<UVContext> context(UVContext::Create(record, iOwner));
      if (context) set->_uv.push_back(*context);
    }
    if (QOREdge* const edge = record->GetEdge(w, ordinal)) {
      const auto known = [&](const WContext& iOne) { return iOne.GetEdge() == edge; };
      if (std::none_of(set->_w.begin(), set->_w.end(), known)) set->_w.emplace_back(edge, w);
    }
    if (QORCell* const cell = record->GetCell(); cell && !cell->GetDimension()) set->_vertex = cell->CastToVertex();
  }
  return set->_uv.empty() ? nullptr : set.release();
}

namespace {

/// At the pole of a surface one parameter has no effect: it takes the value that the other point has there.
void LeavePole(const UVContext& iPlace, const UVContext& iOther, double& ioU, double& ioV, double iNull) {
  QORSurface* const surface = iPlace.GetSurface();
  QORMathVector alongU, alongV;
  surface->EvalFirstDeriv(QORSurParam(ioU, ioV, surface), alongU, alongV);
  double u = ioU, v = ioV;
  if (alongU.SquareNorm() < iNull)
    u = iOther.GetU();
  else if (alongV.SquareNorm() < iNull)
    v = iOther.GetV();
  else
    return;
  QORMathPoint before, after;
  surface->EvalPoint(QORSurParam(ioU, ioV, surface), before);
  surface->EvalPoint(QORSurParam(u, v, surface), after);
  if (before.SquareDistanceTo(after) < iNull) ioU = u, ioV = v;
}

}  // namespace

ContextSet* ContextSet::CreateBarycenter(const ContextSet& iFirst, double iFirstWeight, const ContextSet& iSecond,
                                         double iSecondWeight, QORTopOracle* iOracle, double iSurfaceTolerance,
                                         QORFace* iFilter) {
  const double null = iOracle->Tolerance().GetSmallLength();
  if (iFirstWeight < null) return new ContextSet(iSecond);
  if (iSecondWeight < null) return new ContextSet(iFirst);
  auto set = std::make_unique<ContextSet>();

  // Along a common edge the point stays on it …
  if (!iFilter)
    for (const WContext& a : iFirst._w)
      for (const WContext& b : iSecond._w)
        if (a.GetEdge() == b.GetEdge()) {
          const double w = iFirstWeight * a.GetW() + iSecondWeight * b.GetW();
          const auto same = [&](const WContext& iOne) {
            return iOne.GetEdge() == a.GetEdge() && std::abs(iOne.GetW() - w) < null;
          };
          if (std::none_of(set->_w.begin(), set->_w.end(), same)) set->_w.emplace_back(a.GetEdge(), w);
        }
  if (set->_w.size() == 1) {
    QOREdge* const edge = set->_w[0].GetEdge();
    for (const UVContext& a : iFirst._uv) {
      QORFace* const face = a.GetFace();
      if (!iSecond.IsOn(face) || !edge->Bounds(face)) continue;
      QORPCurve* const onFace = QORVUXCheck(edge->GetPCurve(face));
      QORCrvParam along, param;
      set->_w[0].GetCrvParam(along);
      edge->ConvertParam(along, onFace, param);
      QORSurParam place;
      onFace->EvalUV(param, place);
      set->_uv.emplace_back(face, place.GetU(), place.GetV(), a.GetOrientation());
    }
    if (!set->_uv.empty()) return set.release();
  }
  set->_w.clear();

  // … else it lies between both on each common face.
  if (iSurfaceTolerance <= 0) return nullptr;
  for (const UVContext& a : iFirst._uv)
    for (const UVContext& b : iSecond._uv) {
      if (a.GetFace() != b.GetFace() || (iFilter && a.GetFace() != iFilter)) continue;
      double ua = a.GetU(), va = a.GetV(), ub = b.GetU(), vb = b.GetV();
      const double square = null * null;
      LeavePole(a, b, ua, va, square);
      LeavePole(b, a, ub, vb, square);
      set->_uv.emplace_back(a.GetFace(), iFirstWeight * ua + iSecondWeight * ub, iFirstWeight * va + iSecondWeight * vb,
                            a.GetOrientation());
    }
  return set->_uv.empty() ? nullptr : set.release();
}
