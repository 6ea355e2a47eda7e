#include "Operators/SkinInsert.h"

#include "ComputedOperator.h"
#include "Geometry/Factory.h"
#include "Join/SkinInsert.h"

QORTopOperator* QORCreateSkinInsert(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSolid,
                                    QORBody* iSkins) {
  return new QORComputedOperator(iFactory, iData, {iSolid, iSkins}, [=](QORShapeRun& run) {
    return cutting::InsertSkin(run.GetShape(iSolid), run.GetShape(iSkins), iFactory->GetResolution());
  });
}
