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
  if (QORVUXIsUnderQWT::IsUnderQWT()) return;
  if (IsPolygonPointTraceMode()) CreateDebugPolygonPointBodies();
  if (!IsDebugOutputOn()) return;
  for (const QORMLOLayerInfoForMLR& layer : layers) {
    QORUnicodeString name;
    layer.GetLayerName(name);
    _topoData->CreateInputVectorFieldBody(layer.GetLayerID(), name, GetFactory());
  }
}

// How the layer lies round a point, roughly: for each polygon that has one there a triangle between its sides, or two
// where these go nearly straight on.
std::vector<QORMLOFacet> QORMultiLayerTopoBuilderImpl::ComputePointFacets(const Point& iPoint) const {
  const double size = 20 * _modelSize;
  constexpr double kNearlyStraight = 120;  // degrees
  const QORMLOLayerInfoForMLR* const layer = FindLayer(iPoint.GetLayerID());
  const double half = layer ? 0.5 * layer->GetLayerThickness() : 0;
  std::vector<QORMLOFacet> facets;
  const Point* point = &iPoint;
  do {
    const QORMathPoint& top = point->_offsetCoord;
    auto towards = [&](QORMathVector way) {
      way.Normalize();
      return top + size * way;
    };
    const QORMathVector back = point->_pPrevPolygonPoint->_baseCoord - point->_baseCoord,
                        on = point->_pNextPolygonPoint->_baseCoord - point->_baseCoord;
    if (back.AngleTo(on) < kNearlyStraight) {
      facets.push_back({{top, towards(on), towards(back)}, half});
    } else {
      const QORMathPoint inwards = towards(point->_normal ^ point->_tangent);
      facets.push_back({{top, towards(on), inwards}, half}), facets.push_back({{top, inwards, towards(back)}, half});
    }
    point = point->_pNextLinkedPolygonPoint;
  } while (point && point != &iPoint);
  return facets;
}

void QORMultiLayerTopoBuilderImpl::CreateDebugPolygonPointBodies() const {
  QORGeoFactory* const factory = GetFactory();
  std::map<int, QORListPtrQORBody> points;  // by layer
  for (const auto& point : _topoData->_polygonPointList) {
    QORVertex* vertex = nullptr;
    points[point->GetLayerID()].Append(QORkyvBodyUtil::CreateVertexBody(factory, point->_offsetCoord, vertex));
    auto* const attribute = new QORMLOPolygonPointAttribute;
    attribute->SetPolygonPoint(unsigned(point->_ID), point->GetLayerID(), *point);
    attribute->SetFacets(ComputePointFacets(*point));
    vertex->PutAttribute(attribute);
  }
  for (auto& [id, bodies] : points) {
    QORUnicodeString name;
    if (const QORMLOLayerInfoForMLR* const layer = FindLayer(id)) layer->GetLayerName(name);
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
