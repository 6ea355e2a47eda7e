#include <BRep_Tool.hxx>
#include <TopoDS.hxx>
#include <TopoDS_Vertex.hxx>

#include "Geometry/Factory.h"
#include "Geometry/OcctGeometry.h"
#include "Model/Access.h"
#include "Topology/OcctBridge.h"

QORVUXImplementMetaClass(QORVertex, QORCell);

QORVertex::QORVertex(QORGeoFactory* iFactory) : QORCell(iFactory) {}

void QORVertex::Vanish(std::vector<QORGeometry*>& ioParts) {
  ioParts.reserve(ioParts.size() + 1);
  if (QORPoint* point = _point.exchange(nullptr)) {
    Drop(point);
    ioParts.push_back(point);
  }
  _ends.clear();
  QORCell::Vanish(ioParts);
}

QORGeometry* QORVertex::GetGeometry(int) { return GetPoint(); }

// The point of a vertex that the kernel made: one point for each edge that ends here. Edges of later bodies may share
// the vertex; theirs are added when the point is next asked for.
QORPoint* QORVertex::GetPoint() {
  QORGeoFactory* factory = GetFactory();
  if (!factory) return nullptr;
  std::lock_guard lock(factory->GetMutex());
  if (!_point) {
    QORMathPoint place;
    if (GetMathPoint(place)) return nullptr;
    QORPoint* point = _ends.empty() ? factory->CreatePoint(place) : factory->CreateMacroPoint();
    Hold(point);
    _endsInPoint = 0;
    _point = point;
  }
  if (auto* macro = dynamic_cast<QORMacroPoint*>(_point.load()))
    for (; _endsInPoint < _ends.size(); _endsInPoint++)
      if (QORPoint* point = GetPointOnEdge(_ends[_endsInPoint].edge, _ends[_endsInPoint].side)) macro->AddPoint(point);
  return _point;
}

void QORVertex::SetPoint(QORPoint* iPoint) {
  Changed();
  if (iPoint) Hold(iPoint);
  if (QORPoint* former = _point.exchange(iPoint)) Drop(former);
  _endsInPoint = _ends.size();  // the caller's point stays as it is
}

long QORVertex::GetMathPoint(QORMathPoint& oPoint) {
  TopoDS_Shape shape = QORTopoAccess::GetShape(this);
  if (!shape.IsNull()) return oPoint = QORFromOcct(BRep_Tool::Pnt(TopoDS::Vertex(shape))), 0;
  return _point ? _point.load()->GetCoord(oPoint) : long(E_FAIL);
}

QORPoint* QORVertex::GetPointOnEdge(QOREdge* iEdge, short iSide) {
  if (!iEdge || (iEdge->GetStartVertex() != this && iEdge->GetEndVertex() != this)) return nullptr;
  if (!iSide) iSide = iEdge->GetStartVertex() == this ? 1 : -1;
  std::lock_guard lock(GetFactory()->GetMutex());
  auto& point = iEdge->_endPoints[iSide < 0];
  if (!point) {
    QORCrvParam param;
    QOREdgeCurve* curve = iEdge->GetCurve();
    if (!curve || iEdge->GetParam(iSide, param)) return nullptr;
    QORPoint* made = GetFactory()->CreatePointOnEdgeCurve(curve, param);
    Hold(made);
    point = made;
  }
  return point;
}

void QORVertex::SetPointOnEdge(QOREdge* iEdge, short iSide, QORPoint* iPoint) {
  QORVUXCheck(iEdge)->SetVertex(this, iSide, iPoint);
}

long QORVertex::GetParamOnEdge(QOREdge* iEdge, QORCrvParam& oParam, short iSide) {
  if (!iEdge) return E_FAIL;
  if (!iSide) iSide = iEdge->GetStartVertex() == this ? 1 : -1;
  if ((iSide > 0 ? iEdge->GetStartVertex() : iEdge->GetEndVertex()) != this) return E_FAIL;
  return iEdge->GetParam(iSide, oParam);
}

// By the p-curves that end here; a vertex that lies inside the face is projected on its surface.
long QORVertex::GetParamOnFace(QORFace* iFace, QORSurParam& oParam) {
  if (!iFace) return E_FAIL;
  for (int l = 1; l <= iFace->GetNbDomains(); l++)
    for (int c = 1; c <= iFace->GetDomain(l)->GetNbCells(); c++) {
      short side = 1, orientation = 1;
      QOREdge* edge = iFace->GetDomain(l)->GetCell(c, &side)->CastToEdge();
      bool atStart = edge->GetStartVertex() == this;
      if (!atStart && edge->GetEndVertex() != this) continue;
      QORCrvParam start, end;
      QORPCurve* curve = edge->GetPCurve(iFace, side, &orientation, &start, &end);
      if (curve && curve->EvalUV(atStart ? start : end, oParam)) return 0;
    }
  QORMathPoint place;
  if (GetMathPoint(place) || !iFace->GetSurface()) return E_FAIL;
  return iFace->GetSurface()->GetParamOf(place, oParam) ? 0 : E_FAIL;
}

long QORVertex::GetContinuity(QOREdge* iFirst, QOREdge* iSecond, short& ioCode, double iAngTol, double* oAngle) {
  if (!iFirst || !iSecond) return E_FAIL;
  // Both tangents away from the vertex; of a closed edge met by itself one at each end.
  auto away = [this](QOREdge* iEdge, bool iAtEnd, QORMathVector& oTangent) {
    bool atStart = iEdge->GetStartVertex() == this && !(iAtEnd && iEdge->GetEndVertex() == this);
    QORCrvParam param;
    if (iEdge->GetParam(atStart ? 1 : -1, param) || iEdge->EvalTangent(param, oTangent)) return false;
    if (!atStart) oTangent = -oTangent;
    return true;
  };
  QORMathVector first, second;
  if (!away(iFirst, false, first) || !away(iSecond, iFirst == iSecond, second)) return E_FAIL;
  double angle = QORPI - first.GetAngleTo(second);
  ioCode = angle <= iAngTol ? 2 : 1;
  if (oAngle) *oAngle = angle;
  return 0;
}
