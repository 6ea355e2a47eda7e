#include "Operators/Mold.h"

#include "ComputedOperator.h"
#include "Mold/MoldPlan.h"

QORVUXImplementMetaClass(QORMoldWalls, QORTopOperator);

QORMoldWalls::QORMoldWalls(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid,
                           const QORListPtrQORFace& iWalls, const QORMathDirection& iPulling, double iDegrees,
                           bool iAdds)
    : QORTopOperator(iFactory, iData),
      _solid(iSolid),
      _walls(iWalls),
      _pulling(iPulling),
      _degrees(iDegrees),
      _adds(iAdds) {
  AddInputBody(iSolid, QORTopMainInput);
  for (QORFace* face : _walls) AddInputObject(face, QORTopOtherInput);
}

int QORMoldWalls::RunOperator() {
  const molding::Pull pull{gp_Dir(_pulling.GetX(), _pulling.GetY(), _pulling.GetZ()), _degrees * QORDegreeToRadian,
                           _adds};
  return QORRunAlgorithm(*this, [&](QORShapeRun& run) {
    _left.clear();
    QORShapeOutcome outcome =
        molding::Inclined(run.GetShape(_solid), run.GetShapes(_walls), pull, 1e3 * _patience, [&] {
          run.Poll();
          return run.GetProgress();
        });
    for (const QORShapeFault& fault : outcome.faults)
      for (const TopoDS_Shape& wall : fault.cells)
        if (QORCell* const cell = run.GetCell(wall)) _left.push_back({cell->CastToFace(), fault.reason});
    outcome.faults.clear();
    return outcome;
  });
}
