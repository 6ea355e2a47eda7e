#include "Geometry/Points.h"

#include <algorithm>

#include "Base/Result.h"
#include "Geometry/Curves.h"
#include "Geometry/Factory.h"
#include "Geometry/Surfaces.h"

QORVUXImplementMetaClass(QORPoint, QORGeometry);
QORVUXImplementMetaClass(QORPointOnCurve, QORPoint);
QORVUXImplementMetaClass(QORPointOnEdgeCurve, QORPointOnCurve);
QORVUXImplementMetaClass(QORPointOnSurface, QORPoint);
QORVUXImplementMetaClass(QORMacroPoint, QORPoint);

QORPoint::QORPoint(QORGeoFactory* iFactory, const QORMathPoint& iPoint) : QORGeometry(iFactory), _point(iPoint) {}

long QORPoint::GetCoord(QORMathPoint& oPoint) const {
  if (!GetFactory()) return E_FAIL;
  oPoint = _point;
  return S_OK;
}

// On a curve.

QORPointOnCurve::QORPointOnCurve(QORGeoFactory* iFactory, QORCurve* iCurve, const QORCrvParam& iParam)
    : QORPoint(iFactory), _curve(iCurve), _param(iParam.GetParam(), iCurve, iParam.GetArc()) {
  Hold(_curve);
}

long QORPointOnCurve::GetCoord(QORMathPoint& oPoint) const {
  return _curve && _curve->EvalPoint(_param, oPoint) ? S_OK : E_FAIL;
}

void QORPointOnCurve::Vanish(std::vector<QORGeometry*>& ioParts) {
  ioParts.reserve(ioParts.size() + 1);
  Drop(_curve);
  ioParts.push_back(_curve);
  _curve = nullptr;
}

QORPointOnEdgeCurve::QORPointOnEdgeCurve(QORGeoFactory* iFactory, QOREdgeCurve* iCurve, const QORCrvParam& iParam)
    : QORPointOnCurve(iFactory, iCurve, iParam) {}

QOREdgeCurve* QORPointOnEdgeCurve::GetEdgeCurve() const { return static_cast<QOREdgeCurve*>(GetCurve()); }

// On a surface.

QORPointOnSurface::QORPointOnSurface(QORGeoFactory* iFactory, QORSurface* iSurface, const QORSurParam& iParam)
    : QORPoint(iFactory), _surface(iSurface), _param(iParam.GetU(), iParam.GetV(), iSurface) {
  Hold(_surface);
}

long QORPointOnSurface::GetCoord(QORMathPoint& oPoint) const {
  return _surface && _surface->EvalPoint(_param, oPoint) ? S_OK : E_FAIL;
}

void QORPointOnSurface::Vanish(std::vector<QORGeometry*>& ioParts) {
  ioParts.reserve(ioParts.size() + 1);
  Drop(_surface);
  ioParts.push_back(_surface);
  _surface = nullptr;
}

// Several points.

QORMacroPoint::QORMacroPoint(QORGeoFactory* iFactory) : QORPoint(iFactory) {}

/// Vertices get further points while others ask: both work under the lock of the factory.
std::vector<QORPoint*> QORMacroPoint::GetPoints() const {
  if (!GetFactory()) return {};
  const std::lock_guard lock(GetFactory()->GetMutex());
  return _points;
}

long QORMacroPoint::GetCoord(QORMathPoint& oPoint) const {
  const QORPoint* first = GetPoint(1);
  return first ? first->GetCoord(oPoint) : E_FAIL;
}

int QORMacroPoint::GetNumberOfPoints() const { return int(GetPoints().size()); }

QORPoint* QORMacroPoint::GetPoint(int iRank) const {
  if (!GetFactory()) return nullptr;
  const std::lock_guard lock(GetFactory()->GetMutex());
  return iRank >= 1 && iRank <= int(_points.size()) ? _points[iRank - 1] : nullptr;
}

void QORMacroPoint::AddPoint(QORPoint* iPoint) {
  if (!iPoint || iPoint == this || !GetFactory()) return;
  const std::lock_guard lock(GetFactory()->GetMutex());
  if (std::find(_points.begin(), _points.end(), iPoint) != _points.end()) return;
  Hold(iPoint);
  _points.push_back(iPoint);
}

void QORMacroPoint::RemovePoint(QORPoint* iPoint) {
  if (!GetFactory()) return;
  const std::lock_guard lock(GetFactory()->GetMutex());
  if (std::erase(_points, iPoint)) Drop(iPoint);
}

void QORMacroPoint::Vanish(std::vector<QORGeometry*>& ioParts) {
  ioParts.reserve(ioParts.size() + _points.size());
  for (QORPoint* point : _points) {
    Drop(point);
    ioParts.push_back(point);
  }
  _points.clear();
}

QORPoint* QORMacroPoint::GetPointOn(QORCurve* iCurve) const {
  for (QORPoint* point : GetPoints()) {
    auto* onCurve = dynamic_cast<QORPointOnCurve*>(point);
    if (!onCurve) continue;
    auto* edgeCurve = dynamic_cast<QOREdgeCurve*>(onCurve->GetCurve());
    if (onCurve->GetCurve() == iCurve || (edgeCurve && edgeCurve->Contains(iCurve))) return point;
  }
  return nullptr;
}

QORPoint* QORMacroPoint::GetPointOn(QORSurface* iSurface) const {
  for (QORPoint* point : GetPoints()) {
    if (auto* onSurface = dynamic_cast<QORPointOnSurface*>(point); onSurface && onSurface->GetSurface() == iSurface)
      return point;
    auto* onCurve = dynamic_cast<QORPointOnCurve*>(point);
    if (!onCurve) continue;
    if (auto* curve = dynamic_cast<QORPCurve*>(onCurve->GetCurve()); curve && curve->GetSurface() == iSurface)
      return point;
    short orientation;
    if (auto* curve = dynamic_cast<QOREdgeCurve*>(onCurve->GetCurve());
        curve && curve->GetCurveOnSurface(iSurface, orientation))
      return point;
  }
  return nullptr;
}
