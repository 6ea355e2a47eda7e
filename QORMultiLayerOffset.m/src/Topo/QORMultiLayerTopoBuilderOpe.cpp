/*
 * Gathers the description of a layered part and hands out the topology that belongs to it. Faces,
 * layers, connections and the zone length are stored in one implementation object, which the base
 * operator is given as well; GetTopoResult then wraps the topology data of that object in a new
 * result. The two factory functions pair an operator with its implementation, and the record entry
 * at the end creates an operator from recorded inputs.
 */
#include "QORMultiLayerTopoBuilderOpe.h"

#include <cmath>

#include "QORMultiLayerTopoBuilderImpl.h"

QORVUXImplementMetaClass(QORMultiLayerTopoBuilderOpe, QORPersistentOperator);

QORMultiLayerTopoBuilderOpe::QORMultiLayerTopoBuilderOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                         QORMultiLayerTopoBuilderImpl* iImplementation)
    : QORPersistentOperator(iFactory, iData, iImplementation), _implementation(iImplementation) {}

long QORMultiLayerTopoBuilderOpe::AppendFaceInfo(const QORMLOFaceLayeringInfo& iFace) {
  _implementation->faces.push_back(iFace);
  return S_OK;
}
long QORMultiLayerTopoBuilderOpe::AppendLayerInfo(const QORMLOLayerInfoForMLR& iLayer) {
  _implementation->layers.push_back(iLayer);
  return S_OK;
}
long QORMultiLayerTopoBuilderOpe::AppendLayerConnection(const QORMLOLayerConnection& iConnection) {
  _implementation->connections.push_back(iConnection);
  return S_OK;
}
// Negating the comparison also turns away NaN, for which iLength > 0 is false; infinity passes
// that test and is caught by isfinite. After E_FAIL the length set before stays in force.
long QORMultiLayerTopoBuilderOpe::SetZoneLength(double iLength) {
  if (!(iLength > 0) || !std::isfinite(iLength)) return E_FAIL;
  _implementation->zoneLength = iLength;
  return S_OK;
}
// Each call allocates another result object, and the operator keeps no pointer to it.
long QORMultiLayerTopoBuilderOpe::GetTopoResult(QORMultiLayerTopoResultImpl*& oResult) const {
  oResult = new QORMultiLayerTopoResultImpl(_implementation->GetTopoData());
  return S_OK;
}

QORMultiLayerTopoBuilderOpe* QORCreateMultiLayerTopoBuilderOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                               QORBody* iSkin) {
  return new QORMultiLayerTopoBuilderOpe(
      QORVUXCheck(iFactory), iData,
      new QORMultiLayerTopoBuilderImpl(iFactory, QORVUXCheck(iSkin), iData.GetSoftwareConfiguration()));
}
QORMultiLayerTopoBuilderOpe* QORCreateMultiLayerTopoBuilderOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                               QORPersistentCellInfra& iInfra,
                                                               QORPersistentBody* iSkin) {
  return new QORMultiLayerTopoBuilderOpe(
      QORVUXCheck(iFactory), iData,
      new QORMultiLayerTopoBuilderImpl(iFactory, QORVUXCheck(iSkin), iData.GetSoftwareConfiguration(), iInfra));
}

void QORMultiLayerTopoBuilderOpe::Describe(QORRecordFields& ioFields) { _implementation->Describe(ioFields); }

QORImplementRecord(QORMultiLayerTopoBuilderOpe, QORMultiLayerTopoBuilder, .header = "") {
  return QORCreateMultiLayerTopoBuilderOpe(iFactory, iData, iInputs.Other(1));
}
