#include "Operators/Projection.h"

#include <BRep_Tool.hxx>
#include <TopoDS.hxx>
#include <algorithm>

#include "ComputedOperator.h"
#include "Cut/SkinExtension.h"
#include "Geometry/OcctGeometry.h"
#include "Ground/ShapeItems.h"
#include "Walk/FootFinder.h"
#include "Walk/LayDown.h"
#include "Walk/ShapeProjection.h"

QORVUXImplementMetaClass(QORHybProject, QORTopOperator);
QORVUXImplementMetaClass(QORTopSmartProject, QORHybProject);
QORVUXImplementMetaClass(QORTopProjection, QORHybProject);
QORVUXImplementMetaClass(QORLayDownOperator, QORTopOperator);

namespace {

// The support grown so far that each vertex of the body has a foot on it; what cannot grow stays.
TopoDS_Shape Extended(const TopoDS_Shape& iSupport, const TopoDS_Shape& iBody, skins::GrownFaces& oFaces) {
  skins::FootFinder finder(iSupport);
  double farthest = 0;
  for (const auto& vertex : skins::CellsOf(iBody, TopAbs_VERTEX))
    if (auto foot = finder.Nearest(BRep_Tool::Pnt(TopoDS::Vertex(vertex))))
      farthest = std::max(farthest, foot->distance);
  return skins::GrownOverAllBorders(iSupport, 1.1 * farthest, oFaces);
}

void TellOfOriginals(const skins::GrownFaces& iFaces, skins::Projected& ioProjected) {
  for (auto& [cell, carrier] : ioProjected.lyingOn) carrier = iFaces.OriginalOf(carrier);
  for (auto& item : ioProjected.outcome.history.items)
    for (auto& origin : item.first) origin = iFaces.OriginalOf(origin);
}

}  // namespace

QORHybProject::QORHybProject(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody, QORBody* iSupport,
                             const QORMathDirection* iDirection, Feet iFeet)
    : QORTopOperator(iFactory, iData),
      _body(iBody),
      _support(iSupport),
      _direction(iDirection ? new QORMathDirection(*iDirection) : nullptr),
      _feet(iFeet) {
  AddInputBody(iBody, QORTopMainInput);
  AddInputBody(iSupport, QORTopOtherInput);
}

int QORHybProject::RunOperator() {
  skins::Projected projected;
  _whole = false;
  _distances.clear();
  int status = QORRunAlgorithm(
      *this,
      [&](QORShapeRun& run) {
        skins::ProjectionWay way;
        way.feet = skins::ProjectionWay::Feet(_feet);
        if (_direction) way.direction = gp_Dir(QORToOcct(QORMathVector(*_direction)));
        way.farthest = _farthest;
        TopoDS_Shape body = run.GetShape(_body), support = run.GetShape(_support);
        skins::GrownFaces faces;
        if (_extends) support = Extended(support, body, faces);
        projected = skins::ProjectOn(body, support, way);
        TellOfOriginals(faces, projected);
        return projected.outcome;
      },
      QORShapeRun::Sheltered, [&](QORShapeRun& run, QORBody*) { QORWriteLinks(run, projected.lyingOn); });
  _distances = projected.distances;
  _whole = projected.isWhole && GetResult();
  return status;
}

double QORHybProject::GetDomainDistance(int iDomain) const {
  return iDomain >= 1 && iDomain <= int(_distances.size()) ? _distances[iDomain - 1] : 0;
}

namespace {

template <class Operator>
Operator* Create(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody, QORBody* iSupport,
                 const QORMathDirection* iDirection, QORHybProject::Feet iFeet) {
  return iFactory && iBody && iSupport ? new Operator(iFactory, iData, iBody, iSupport, iDirection, iFeet) : nullptr;
}

}  // namespace

QORHybProject* QORCreateTopProject(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody, QORBody* iSupport,
                                   const QORMathDirection* iDirection) {
  return Create<QORHybProject>(iFactory, iData, iBody, iSupport, iDirection, QORHybProject::Every);
}

QORTopSmartProject* QORCreateTopSmartProject(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iWire,
                                             QORBody* iSupport, const QORMathDirection* iDirection) {
  return Create<QORTopSmartProject>(iFactory, iData, iWire, iSupport, iDirection, QORHybProject::Connected);
}

QORHybProject* QORCreateTopPoseSur(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iWire,
                                   QORBody* iSupport) {
  return Create<QORHybProject>(iFactory, iData, iWire, iSupport, nullptr, QORHybProject::Connected);
}

QORTopProjection* QORCreateTopEuclideanProjection(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                                  QORBody* iSupport, const QORMathDirection* iDirection) {
  return Create<QORTopProjection>(iFactory, iData, iBody, iSupport, iDirection, QORHybProject::Nearest);
}

QORTopProjection* QORCreateTopProjection(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                         QORBody* iSupport) {
  return Create<QORTopProjection>(iFactory, iData, iBody, iSupport, nullptr, QORHybProject::Connected);
}

// ---------------------------------------------------------------- lay-down

QORLayDownOperator::QORLayDownOperator(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                       QORBody* iSupport)
    : QORTopOperator(iFactory, iData), _body(iBody), _support(iSupport) {
  AddInputBody(iBody, QORTopMainInput);
  AddInputBody(iSupport, QORTopOtherInput);
}

int QORLayDownOperator::RunOperator() {
  skins::LaidDown laid;
  _diagnostic = QORLayDownNothing;
  double tolerance = _tolerance > 0 ? _tolerance : GetFactory()->GetResolution();
  int status = QORRunAlgorithm(
      *this,
      [&](QORShapeRun& run) {
        laid = skins::LayDownOn(run.GetShape(_body), run.GetShape(_support), tolerance);
        return laid.outcome;
      },
      QORShapeRun::Sheltered, [&](QORShapeRun& run, QORBody*) { QORWriteLinks(run, laid.lyingOn); });
  QORBody* result = GetResult();
  if (!result) return status;
  _diagnostic = !laid.isWhole ? QORLayDownPartial : laid.isUncut ? QORLayDownUnchanged : QORLayDownDone;
  if (_diagnostic != QORLayDownUnchanged) return status;
  GetFactory()->Remove(result, 1);
  SetResult(_body);
  return status;
}

QORLayDownOperator* QORCreateTopLayDown(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                        QORBody* iSupport) {
  return iFactory && iBody && iSupport ? new QORLayDownOperator(iFactory, iData, iBody, iSupport) : nullptr;
}

QORBody* LayDownForParallel(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iWire, QORBody* iSupport,
                            double iTolerance, int) {
  QORLayDownOperator* down = QORCreateTopLayDown(iFactory, iData, iWire, iSupport);
  if (down) down->SetTolerance(iTolerance < 0 ? .5 : iTolerance);
  return QORRunOnce(down);
}
