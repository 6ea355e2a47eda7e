#include <map>
#include <mutex>

#include "Geometry/Factory.h"
#include "Harness/Queries.h"
#include "MultiLayer/DebugAttributes.h"
#include "MultiLayer/ProjectPilot.h"
#include "Persistence/PersistentBodyTools.h"
#include "QORMultiLayerTopoBuilderImpl.h"
#include "Topology/Debug.h"
#include "Topology/ShapeUtilities.h"

void QORMultiLayerTopoBuilderImpl::JustAfterRunPersistentOperator() {
  if (IsPolygonPointTraceMode() && !QORVUXIsUnderQWT::IsUnderQWT()) CreateDebugPolygonPointBodies();
}

void QORMultiLayerTopoBuilderImpl::CreateDebugPolygonPointBodies() const {
  QORGeoFactory* const factory = GetFactory();
  std::map<int, QORListPtrQORBody> points;  // by layer
  for (const auto& point : _topoData->_polygonPointList) {
    QORVertex* vertex = nullptr;
    points[point->GetLayerID()].Append(QORkyvBodyUtil::CreateVertexBody(factory, point->_offsetCoord, vertex));
    auto* const attribute = new QORMLOPolygonPointAttribute;
    attribute->SetPolygonPoint(unsigned(point->_ID), point->GetLayerID(), *point);
    vertex->PutAttribute(attribute);
  }
  for (auto& [id, bodies] : points) {
    QORUnicodeString name;
    for (const QORMLOLayerInfoForMLR& layer : layers)
      if (layer.GetLayerID() == id) layer.GetLayerName(name);
    QORBody* const whole =
        QORGMLumoShapeUtilities::CreateNewBodyByMergingBodyList(GetTopData().GetSoftwareConfiguration(), bodies);
    QORPGMBodyPutName(whole, name + QORUnicodeString("_DebugPolygonPoints"));
    for (QORBody* body : bodies) factory->Remove(body);
  }
}

namespace {

constexpr unsigned kBodyType = 0x8000004;

std::mutex mutex;
std::map<int, unsigned>& Tags() {
  static auto* const tags = new std::map<int, unsigned>;
  return *tags;
}

}  // namespace

void InitPolygonPointNVUXDebug(QORGeoFactory* iFactory) {
  if (!iFactory) return;
  const std::scoped_lock lock(mutex);
  for (QORGeometry* next = nullptr; (next = iFactory->Next(next, kBodyType));) {
    QORListPtrQORCell vertices;
    static_cast<QORBody*>(next)->GetCells(0, vertices);
    for (QORCell* vertex : vertices)
      if (auto* const found =
              dynamic_cast<QORMLOPolygonPointAttribute*>(vertex->GetAttribute(&QORMLOPolygonPointAttribute::_UAID)))
        Tags().try_emplace(int(found->GetPointID()), vertex->GetPersistentTag());
  }
}

unsigned GetVertexTagFromPpID(int iPointID) {
  const std::scoped_lock lock(mutex);
  const auto found = Tags().find(iPointID);
  return found == Tags().end() ? 0 : found->second;
}

unsigned char IsPolygonPointTraceMode() { return GetMLOProjectStatus(QORMLOProjectPilot::TOPOBUILDER_DEBUGPANEL); }
