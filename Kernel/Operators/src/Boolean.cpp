#include "ComputedOperator.h"
#include "Cut/SolidBoolean.h"
#include "Geometry/Factory.h"
#include "Operators/Assemble.h"

QORTopOperator* QORPGMCreateDynBoolean(QORGeoFactory* iFactory, const QORTopData& iData, int iType, QORBody* iBody1,
                                       QORBody* iBody2) {
  if (!iFactory || !iBody1 || !iBody2 || iType < 1 || iType > 3) return nullptr;
  constexpr BOPAlgo_Operation types[] = {BOPAlgo_FUSE, BOPAlgo_COMMON, BOPAlgo_CUT};
  return new QORComputedOperator(iFactory, iData, {iBody1, iBody2}, [=](QORShapeRun& run) {
    return cutting::Combine(types[iType - 1], run.GetShape(iBody1), run.GetShape(iBody2), iFactory->GetResolution(),
                            run.GetProgress());
  });
}
