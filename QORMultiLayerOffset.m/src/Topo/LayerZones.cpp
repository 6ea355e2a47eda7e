#include <algorithm>
#include <cmath>

#include "Harness/Queries.h"
#include "Layers/LayerMaker.h"
#include "MultiLayer/OffsetUtilities.h"
#include "MultiLayer/ProjectPilot.h"
#include "QORMultiLayerTopoBuilderImpl.h"
#include "QORTopTransitionZoneOpe.h"
#include "Topology/Queries.h"
#include "Topology/ShapeUtilities.h"

// The zones beside the edges where layers step or draw back.

using Impl = QORMultiLayerTopoBuilderImpl;
using Pilot = QORMLOProjectPilot;

namespace {

constexpr double kLeastStep = 0.1;  // less counts as the same height

/// Whether two faces go on in each other, bent by less than 45 degrees.
bool GoesOn(QOREdge* iEdge, const QORListPtrQORFace& iPair) {
  QORCrvLimits limits;
  QORCrvParam middle;
  iEdge->GetLimits(limits), middle.SetParam(0.5, limits);
  unsigned char isSo = 0;
  QORMultiLayerOffsetUtilities::EvalFaceFaceContinuityOnEdgeAtPoint(middle, iEdge, iPair[1], iPair[2], QORPI / 4,
                                                                    QORTopData(), isSo);
  return isSo;
}

}  // namespace

/// Where a layer goes on smoothly but changes its height by more than a tenth.
std::vector<Impl::MLOLayerStep> Impl::DetectLayerSteps(const layers::Laminate& iLaminate, int iLayerID) const {
  std::vector<MLOLayerStep> steps;
  auto heightOn = [&](QORFace* face) {
    const layers::Stack* const stack = iLaminate.StackOn(face);
    return stack && stack->Carries(iLayerID) ? stack->HeightOf(stack->Find(iLayerID)) : std::nan("");
  };
  for (QORCell* edge : layers::CellsOf(GetInputBody(), 1)) {
    const QORListPtrQORFace pair = layers::PairAt(GetInputBody(), edge);
    if (!pair.Size()) continue;
    const double heights[2] = {heightOn(pair[1]), heightOn(pair[2])};
    if (!(std::abs(heights[0] - heights[1]) > kLeastStep * _modelSize) || !GoesOn(edge->CastToEdge(), pair)) continue;
    const int low = std::abs(heights[0]) < std::abs(heights[1]) ? 1 : 2;
    steps.push_back({edge->CastToEdge(), pair[low], pair[3 - low], std::abs(heights[2 - low])});
  }
  return steps;
}

/// Where the layer on a face itself draws back before what lies across a sharp edge, but not all over the face: it is
/// pushed together beside the edge.
std::vector<Impl::MLOLayerStep> Impl::DetectCreaseSteps(int iLayerID) const {
  const double leastSquare = kLeastStep * kLeastStep * _modelSize * _modelSize;
  auto isMoved = [&](const Point* corner) {
    return corner->_baseCoord.SquareDistanceTo(corner->_offsetCoord) > leastSquare;
  };
  std::vector<MLOLayerStep> steps;
  for (auto& [tag, starts] : _edgeStarts) {
    if (starts.size() < 2) continue;
    const QORListPtrQORFace pair = layers::PairAt(GetInputBody(), starts[0]->_pEdge);
    if (!pair.Size() || GoesOn(starts[0]->_pEdge, pair)) continue;
    for (const Point* start : starts) {
      const Point* const end = start->_pNextCorner;
      if (start->GetLayerID() != iLayerID ||
          !((isMoved(start) && !isMoved(start->_pPrevCorner)) || (isMoved(end) && !isMoved(end->_pNextCorner))))
        continue;
      const double most = std::max(start->_baseCoord.SquareDistanceTo(start->_offsetCoord),
                                   end->_baseCoord.SquareDistanceTo(end->_offsetCoord));
      steps.push_back({start->_pEdge, start->_pFace, pair[start->_pFace == pair[1] ? 2 : 1], std::sqrt(most)});
      break;
    }
  }
  return steps;
}

/// A record for each chain of steps. A face on which the layer runs down from some edges of a chain and up to others
/// would get both in one zone: such edges go apart.
void Impl::BuildZoneRecords(int iLayerID, QORMLTransitionZoneType iType, std::vector<MLOLayerStep> iSteps) {
  auto meet = [](const MLOLayerStep& one, const MLOLayerStep& other) {
    QORListPtrQORVertex common;
    QORGMLumoShapeUtilities::GetCommonVertices(one.edge, other.edge, common);
    return common.Size() > 0;
  };
  auto fit = [](const MLOLayerStep& one, const MLOLayerStep& other) {
    return one.low != other.high && one.high != other.low;
  };
  while (!iSteps.empty()) {
    std::vector<MLOLayerStep> chain{iSteps.front()};
    iSteps.erase(iSteps.begin());
    for (size_t next = 0; next < iSteps.size();) {
      const MLOLayerStep step = iSteps[next];
      if (std::any_of(chain.begin(), chain.end(), [&](auto& one) { return meet(one, step); }) &&
          std::all_of(chain.begin(), chain.end(), [&](auto& one) { return fit(one, step); }))
        chain.push_back(step), iSteps.erase(iSteps.begin() + long(next)), next = 0;
      else
        next++;
    }
    _zoneRecords.push_back({iLayerID, iType, std::move(chain), nullptr});
  }
}

std::unique_ptr<QORTopTransitionZoneOpe> Impl::CreateZoneOperator(int iLayerID, layers::Scratch& ioScratch) const {
  QORListPtrQORCell carriers;
  for (long long face : _topoData->GetTopoFacesOfLayer(iLayerID))
    carriers.AppendUnique(_topoData->_topoFaceList[size_t(face) - 1]->_face);
  std::unique_ptr<QORTopTransitionZoneOpe> zones(QORCreateTopTransitionZoneOpe(
      GetFactory(), QORTopData(GetTopData().GetSoftwareConfiguration()), ioScratch.Extract(GetInputBody(), carriers)));
  QORUnicodeString name;
  if (const QORMLOLayerInfoForMLR* const info = FindLayer(iLayerID))
    info->GetLayerName(name), zones->SetLayerThickness(info->GetLayerThickness());
  zones->SetLayerName(name);
  if (_modelSize != 1) zones->SetVUXQWTScaleManager(new QORVUXQWTScaleManager);  // it has presets, too
  return zones;
}

/// One operator for each layer.
void Impl::CreateTransitionZones(size_t iFirst) {
  const double creaseLength = 8 * _modelSize;
  const bool dividesFaces = GetMLOProjectStatus(Pilot::POLYMORPH_DIVIDEFACES);
  for (size_t first = iFirst, end; first < _zoneRecords.size(); first = end) {
    const int layer = _zoneRecords[first].layer;
    layers::Scratch scratch(GetFactory());
    const std::unique_ptr<QORTopTransitionZoneOpe> zones = CreateZoneOperator(layer, scratch);
    std::vector<size_t> accepted;  // records by the number of their group
    for (end = first; end < _zoneRecords.size() && _zoneRecords[end].layer == layer; end++) {
      const QORMLTransitionZoneType type = _zoneRecords[end].type;
      QORListPtrQORFace low;
      QORListPtrQOREdge edges;
      double height = 0;
      for (const MLOLayerStep& step : _zoneRecords[end].steps)
        low.AppendUnique(step.low), edges.Append(step.edge), height = std::max(height, step.height);
      const double length = type == QORMLHorizontalZone ? creaseLength
                            : zoneLength >= 0           ? zoneLength
                                                        : QORMLOZoneLength(height, _modelSize);
      const long status = dividesFaces ? zones->AppendWithStepHeight(low, edges, height, type)
                                       : zones->Append(low, edges, length, type);
      if (status == S_OK) accepted.push_back(end);
    }
    if (QORTry([&] { zones->Run(); })) continue;  // the layer gets no zones
    QORListPtrQORMultiLayerTransitionZone found;
    zones->GetTransitionZones(found);
    for (QORMultiLayerTransitionZone* zone : found) {
      MLOZoneRecord& record = _zoneRecords[accepted[zone->GetInputDataNumber() - 1]];
      record.zone = std::make_unique<QORMultiLayerTransitionZone>(*zone);
      if (record.type == QORMLVerticalZone) MapLimitPointsToPolygonPoints(*zone);
    }
  }
}

/// Where a zone ends, all polygons along the edge get a point.
void Impl::MapLimitPointsToPolygonPoints(const QORMultiLayerTransitionZone& iZone) {
  for (int i = 1; i <= iZone.GetNbLimitPoints(); i++) {
    QORCrvParam place;
    QORListPtrQORFace around;
    QORMathPoint point;
    QOREdge* const edge = iZone.GetLimitPoint(i)->GetCutEdge(place, around);
    iZone.GetLimitPoint(i)->GetPoint(point);
    Points& starts = _edgeStarts[edge->GetPersistentTag()];
    constexpr double kNear = 0.5;  // a point of the polygon that lies so near stands for it
    bool isThere = starts.empty();
    for (Point* at = isThere ? nullptr : starts[0]; at && !isThere; at = at->_pNextPolygonPoint) {
      isThere = at->_baseCoord.DistanceTo(point) < kNear * _modelSize;
      if (isThere && at->_type == Point::Sibling) at->_type = Point::Limit;
      if (at == starts[0]->_pNextCorner) break;
    }
    if (!isThere) InsertEdgeSamples(starts, place, Point::Limit);
  }
}

bool Impl::AreZonesKept() {
  return GetMLOProjectLevel(Pilot::MLO_BORDERWAVES) > 0 || GetMLOProjectLevel(Pilot::POLYMORPH_DIVIDEFACES) >= 1;
}

void Impl::CreateCreaseZones() {
  const size_t first = _zoneRecords.size();
  for (const int layer : _topoData->GetLayerIDs())
    BuildZoneRecords(layer, QORMLHorizontalZone, DetectCreaseSteps(layer));
  CreateTransitionZones(first);
}

/// The points of the zones move as the layer does there.
void Impl::SetTransitionZoneOffsetVectors() {
  for (MLOZoneRecord& record : _zoneRecords) {
    if (!record.zone) continue;
    auto follow = [&](auto& zonePoint, const QORMathPoint& place) {
      constexpr double kNear = 0.5;
      const Point* nearest = nullptr;
      for (auto& point : _topoData->_polygonPointList)
        if (point->GetLayerID() == record.layer && point->_baseCoord.DistanceTo(place) < kNear * _modelSize &&
            (!nearest || point->_baseCoord.DistanceTo(place) < nearest->_baseCoord.DistanceTo(place)))
          nearest = point.get();
      if (nearest) zonePoint.SetDeformVector(nearest->_offsetCoord - nearest->_baseCoord);
    };
    for (int i = 1; i <= record.zone->GetNbLimitPoints() && record.type == QORMLVerticalZone; i++) {
      QORMathPoint place;
      record.zone->GetLimitPoint(i)->GetPoint(place);
      follow(*record.zone->GetLimitPoint(i), place);
    }
    for (int i = 1; i <= record.zone->GetNbInsideVertices(); i++) {
      QORMathPoint place;
      record.zone->GetInsideVertex(i)->GetVertex()->GetMathPoint(place);
      follow(*record.zone->GetInsideVertex(i), place);
    }
    _topoData->_mapLayerToTrZones[record.layer].push_back(std::move(record.zone));
  }
}
