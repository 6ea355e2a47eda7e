/*
 * Makes edges from curves and vertices, a body with a single wire from a curve, and the loop
 * around a rectangle of parameters on a face. The wire and the sides of the loop both go through
 * CreateEdge, which returns an edge only if it converts to an OCCT shape. A static initializer at
 * the end enters the makers of bodies, wires and borders in QORObjectMakers, through which they
 * are reached.
 */
#include "Geometry/Factory.h"
#include "Model/Access.h"
#include "Topology/OcctBridge.h"

// Bodies and parts of them made from geometry.

QOREdge* CreateEdge(QORBody* iBody, QOREdgeCurve* iCurve, short iOrientation, QORPoint* iStartOnCurve,
                    QORVertex* iStart, QORPoint* iEndOnCurve, QORVertex* iEnd, QORFace* iFace) {
  if (!iBody || !iCurve || !iStart || !iEnd) return nullptr;
  QOREdge* edge = iBody->CreateEdge();
  edge->SetCurve(iCurve, iOrientation);
  edge->SetVertex(iStart, 1, iStartOnCurve);
  edge->SetVertex(iEnd, -1, iEndOnCurve);
  short onSurface = 1;
  if (iFace)
    if (QORPCurve* curve = iCurve->GetCurveOnSurface(iFace->GetSurface(), onSurface))
      edge->SetPCurve(iFace, 1, curve, onSurface);
  // The conversion serves as the test: an edge that yields no shape is removed from the factory
  // again, and the caller gets null.
  if (!QOROcctBridge::ToOcct(edge).IsNull()) return edge;
  iBody->GetFactory()->Remove(edge, 0);
  return nullptr;
}

namespace {

QORBody* CreateWireBody(QORGeoFactory* iFactory, QORCurve* iCurve) {
  QORCrvLimits limits;
  if (!iCurve || iCurve->GetLimits(limits)) return nullptr;
  QORBody* body = QORTopoAccess::NewBody(iFactory);
  auto* carrier = dynamic_cast<QOREdgeCurve*>(iCurve);
  if (!carrier) carrier = iFactory->CreateEdgeCurve(iCurve, limits.GetLow(), limits.GetHigh());
  QORPoint* start = iFactory->CreatePointOnEdgeCurve(carrier, carrier->CreateParam(limits.GetLow().GetParam()));
  QORPoint* end = iFactory->CreatePointOnEdgeCurve(carrier, carrier->CreateParam(limits.GetHigh().GetParam()));
  QORVertex* first = body->CreateVertex(start);
  // A closed curve gets one vertex for both ends, so that its edge starts and ends in the same
  // cell.
  QORVertex* last = iCurve->IsClosed() ? first : body->CreateVertex(end);
  QOREdge* edge = CreateEdge(body, carrier, 1, start, first, end, last);
  if (!edge) {
    iFactory->Remove(body, 1);
    return nullptr;
  }
  QORDomain* wire = body->CreateDomain(1);
  wire->AddCell(edge);
  body->AddDomain(wire);
  body->Complete();
  return body;
}

/// The four sides of a rectangle of parameters, run with its inside on the left. Sides that lie on each other, on a
/// closed surface, are one edge that is passed both ways; one that shrinks to a pole is none.
class FaceBorders {
 public:
  // For low (0, 0) and high (4, 2) the corners are (0, 0), (4, 0), (4, 2), (0, 2); side i runs
  // from corner i to the next, the last one back to corner 0. The corners are made with _surface,
  // which must therefore stay declared before them.
  FaceBorders(QORFace* ioFace, const QORSurParam& iLow, const QORSurParam& iHigh)
      : _face(ioFace),
        _surface(ioFace->GetSurface()),
        _factory(ioFace->GetFactory()),
        _corners{iLow, _surface->CreateParam(iHigh.GetU(), iLow.GetV()), iHigh,
                 _surface->CreateParam(iLow.GetU(), iHigh.GetV())} {}

  QORLoop* Create() {
    QORBody* maker = QORTopoAccess::NewBody(_factory);
    for (int i = 0; i < 4; i++) _vertices[i] = Vertex(i, maker);
    QORDomain* loop = QORTopoAccess::NewDomain(_factory, 1, 2);
    for (int i = 0; i < 4; i++) {
      int next = (i + 1) % 4;
      // Sides 2 and 3 can fall on the opposite side, 0 or 1, made before them. On a full cylinder
      // side 3 has the same middle as side 1, so that edge enters the loop again with -1. Its
      // second parameter line goes from next to i, against the loop, to run the same way as the
      // edge.
      if (i > 1 && _sides[i - 2] && Same(Middle(i), Middle(i - 2))) {
        loop->AddCell(_sides[i - 2], -1);
        _sides[i - 2]->SetPCurve(_face, -1, _factory->CreatePLine(_surface, _corners[next], _corners[i]), 1);
      } else if (!Same(Middle(i), Place(_corners[i])) || !Same(Middle(i), Place(_corners[next]))) {
        _sides[i] = Side(i, next, maker);
        if (!_sides[i]) return nullptr;
        loop->AddCell(_sides[i], 1);
      }
    }
    _factory->Remove(maker, 0);
    return loop->CastToLoop();
  }

 private:
  QORMathPoint Place(const QORSurParam& iParam) const {
    QORMathPoint place;
    _surface->EvalPoint(iParam, place);
    return place;
  }
  QORMathPoint Middle(int iSide) const {
    const QORSurParam &from = _corners[iSide], &to = _corners[(iSide + 1) % 4];
    return Place(_surface->CreateParam((from.GetU() + to.GetU()) / 2, (from.GetV() + to.GetV()) / 2));
  }
  bool Same(const QORMathPoint& iOne, const QORMathPoint& iOther) const {
    return iOne.DistanceTo(iOther) < _factory->GetResolution();
  }
  QORVertex* Vertex(int iCorner, QORBody* ioMaker) const {
    // Corners that coincide share the vertex of the earliest, as on a full cylinder, where corner
    // 1 takes vertex 0 and corner 3 takes vertex 2. This reads the vertices of lower corners, so
    // they must be made in rising order.
    for (int other = 0; other < iCorner; other++)
      if (Same(Place(_corners[iCorner]), Place(_corners[other]))) return _vertices[other];
    return ioMaker->CreateVertex(_factory->CreatePointOnSurface(_surface, _corners[iCorner]));
  }
  QOREdge* Side(int iFrom, int iTo, QORBody* ioMaker) const {
    QORPCurve* curve = _factory->CreatePLine(_surface, _corners[iFrom], _corners[iTo]);
    QORCrvLimits limits;
    curve->GetLimits(limits);
    QOREdgeCurve* carrier = _factory->CreateEdgeCurve(curve, limits.GetLow(), limits.GetHigh());
    return CreateEdge(ioMaker, carrier, 1, _factory->CreatePointOnCurve(curve, limits.GetLow()), _vertices[iFrom],
                      _factory->CreatePointOnCurve(curve, limits.GetHigh()), _vertices[iTo], _face);
  }

  QORFace* _face;
  QORSurface* _surface;
  QORGeoFactory* _factory;
  const QORSurParam _corners[4];
  QORVertex* _vertices[4] = {};
  QOREdge* _sides[4] = {};
};

QORLoop* CreateFaceBorders(QORFace* iFace, const QORSurParam& iLow, const QORSurParam& iHigh) {
  return iFace && iFace->GetSurface() ? FaceBorders(iFace, iLow, iHigh).Create() : nullptr;
}

const bool registered = [] {
  QORObjectMakers& makers = QORObjectMakers::Get();
  makers.createBody = QORTopoAccess::NewBody;
  makers.createWireBody = CreateWireBody;
  makers.createFaceBorders = CreateFaceBorders;
  return true;
}();

}  // namespace
