// What the tool gives the engine to build zones with.
#include <algorithm>

#include "AutoBase/Context.h"
#include "AutoBase/PolyPoint.h"
#include "Base/Trace.h"
#include "Lines/PolyPointData.h"
#include "QORAutoConstantFilletTool.h"
#include "Zones/BlendZones.h"
#include "Zones/DressmakerStrategist.h"
#include "Zones/LinearZones.h"
#include "Zones/ZoneGenerator.h"

QORAutoBuildableObjectsGenerator* QORAutoConstantFilletTool::CreateGenerator() {
  auto* const generator = new QORAutoFilletBuildableObjectsGenerator(GetOracle());
  generator->SetTool(this);
  generator->SetHardZoneSubdivisionSpec(GetHardZoneSubdivisionSpec());
  generator->SetUseBlendForLinearZones(_blends);
  generator->SetFitTrimRibbon(_fitsTrimRibbon);
  return generator;
}

QORAutoBasePolyLineExtractCouple* QORAutoConstantFilletTool::CreatePolyLineExtractCouple(
    QORAutoBasePolyPointCouple* iModel) {
  const int kind = QORVUXCheck(iModel)->GetOrientation();
  QORAutoBasePolyLineExtractCouple* couple = nullptr;
  if (_blends) {
    couple = new QORAutoFilletBlendPolyLineExtractCouple(GetOracle(), iModel->GetType());
  } else if (iModel->IsOfType(1)) {
    auto* const bitangent = new QORAutoFilletBitangentPolyLineExtractCouple(GetOracle());
    bitangent->SetRadius(QORAutoFilletPolyPointData::Of(iModel->GetPolyPoint(1)).GetContact().radius);
    couple = bitangent;
  } else if (iModel->IsOfType(2)) {
    const double own[]{iModel->GetFirstRadius(), iModel->GetSecondRadius()};
    const bool hasOwn = HasEdgeRadii() && own[0] > 0 && own[1] > 0;
    couple =
        new QORAutoFilletStepPolyLineExtractCouple(GetOracle(), hasOwn ? own[0] : _convex, hasOwn ? own[1] : _concave);
  } else if (iModel->IsOfType(3)) {
    if (!kind) Trace("#t : Wall without convexity");
    couple = new QORAutoFilletWallPolyLineExtractCouple(GetOracle(), kind > 0   ? _convex
                                                                     : kind < 0 ? _concave
                                                                                : std::max(_convex, _concave));
  } else {
    couple = new QORAutoBasePolyLineExtractCouple(GetOracle(), iModel->GetType());
  }
  couple->SetOrientation(kind);
  return couple;
}

void QORAutoConstantFilletTool::ConfigureDressmaker(QORAutoBaseDressmaker* ioDressmaker) {
  QORVUXCheck(ioDressmaker)->SetFacesToKeep(GetFaces());
  ioDressmaker->SetStrategist(new QORAutoFilletDressmakerStrategist(GetOracle(), _blends));
}

QORAutoOpConstructionContext* QORAutoConstantFilletTool::CreateConstructionContext(QORAutoBaseThreadContext* iContext) {
  QORAutoOpConstructionContext* const context = QORAutoTool::CreateConstructionContext(iContext);
  if (_fatal > 0) context->SetCurvatureCheckFailureRadius(_fatal);
  return context;
}
