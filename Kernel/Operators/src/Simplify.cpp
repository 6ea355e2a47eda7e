#include "Operators/Simplify.h"

#include "ComputedOperator.h"
#include "Geometry/Factory.h"
#include "Ground/ShapeGroups.h"
#include "Join/ShapeJoin.h"
#include "Join/ShapeSimplify.h"

QORVUXImplementMetaClass(QORTopSimplify, QORTopOperator);
QORVUXImplementMetaClass(QORTopCleanCrvOperator, QORTopOperator);
QORVUXImplementMetaClass(QORRemoveEdgePlusOpe, QORTopOperator);

QORTopSimplify::QORTopSimplify(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody)
    : QORTopOperator(iFactory, iData), _body(iBody) {
  AddInputBody(iBody, QORTopMainInput);
}

int QORTopSimplify::RunOperator() {
  return QORRunAlgorithm(
      *this,
      [this](QORShapeRun& run) {
        const TopoDS_Shape body = run.GetShape(_body);
        const double resolution = GetFactory()->GetResolution();
        QORShapes only = run.GetShapes(_only);
        if (_withRemoteEdges) only = cutting::WithRemoteEdges(body, only, resolution);
        return cutting::SimplifySoundly(body, {only, run.GetShapes(_protected), resolution});
      },
      QORShapeRun::Bare);
}

QORTopSimplify* QORCreateTopSimplify(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody) {
  return iFactory && iBody ? new QORTopSimplify(iFactory, iData, iBody) : nullptr;
}

// ---------------------------------------------------------------- wires

QORTopCleanCrvOperator::QORTopCleanCrvOperator(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iWire)
    : QORTopOperator(iFactory, iData), _wire(iWire), _angle(QORSmoothAngle) {
  AddInputBody(iWire, QORTopMainInput);
}

void QORTopCleanCrvOperator::SetMode(int, double iAngle) {
  if (iAngle > 0) _angle = iAngle;
}

void QORTopCleanCrvOperator::SetTolerances(double iGap, double iDeviation, double) {
  _gap = iGap;
  _tolerance = iDeviation;
}

int QORTopCleanCrvOperator::RunOperator() {
  return QORRunAlgorithm(
      *this,
      [this](QORShapeRun& run) -> QORShapeOutcome {
        double resolution = GetFactory()->GetResolution();
        cutting::JoinedShapes joined = cutting::Join({run.GetShape(_wire)}, {_gap > 0 ? _gap : resolution});
        QORShapeOutcome clean = cutting::CleanWire(joined.shape, _tolerance > 0 ? _tolerance : resolution, _angle);
        return {clean.shape, QORChained(joined.history, clean.history), {}};
      },
      QORShapeRun::Bare);
}

QORTopCleanCrvOperator* QORCreateTopCleanCrvOperator(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iWire) {
  return iFactory && iWire ? new QORTopCleanCrvOperator(iFactory, iData, iWire) : nullptr;
}

// ---------------------------------------------------------------- edges of a skin

QORRemoveEdgePlusOpe::QORRemoveEdgePlusOpe(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody)
    : QORTopOperator(iFactory, iData), _body(iBody) {
  AddInputBody(iBody, QORTopMainInput);
}

int QORRemoveEdgePlusOpe::RunOperator() {
  return QORRunAlgorithm(*this, [this](QORShapeRun& run) -> QORShapeOutcome {
    _left.RemoveAll();
    QORListPtrQOREdge edges;
    for (QOREdge* edge : _edges) {
      bool border = QORVUXCheck(edge)->GetNbBoundedCells(_body) == 1;
      (border && _keepBorder ? _left : edges).Append(edge);
    }
    QORShapes left;
    TopoDS_Shape skin = run.GetShape(_body);
    QORShapeOutcome outcome = cutting::WithoutEdges(skin, run.GetShapes(edges), left);
    for (const TopoDS_Shape& edge : left)
      if (QORCell* cell = run.GetCell(edge)) _left.AppendUnique(cell->CastToEdge());
    if (_partial == 0 && !left.empty()) return {skin, {}, {}};
    return outcome;
  });
}

QORRemoveEdgePlusOpe* QORCreateRemoveEdgePlusOpe(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody) {
  return iFactory && iBody ? new QORRemoveEdgePlusOpe(iFactory, iData, iBody) : nullptr;
}
