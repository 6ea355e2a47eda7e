// What the tool gives the engine to build zones with.
#include "AutoBase/ExtractCouple.h"
#include "AutoBase/Generator.h"
#include "AutoBase/PolyPoint.h"
#include "QORAutoConstantFilletTool.h"

QORAutoBuildableObjectsGenerator* QORAutoConstantFilletTool::CreateGenerator() { return nullptr; }

QORAutoBasePolyLineExtractCouple* QORAutoConstantFilletTool::CreatePolyLineExtractCouple(
    QORAutoBasePolyPointCouple* iModel) {
  return new QORAutoBasePolyLineExtractCouple(GetOracle(), QORVUXCheck(iModel)->GetType());
}

void QORAutoConstantFilletTool::ConfigureDressmaker(QORAutoBaseDressmaker*) {}
