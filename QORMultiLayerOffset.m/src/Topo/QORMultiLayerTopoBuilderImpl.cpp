#include "QORMultiLayerTopoBuilderImpl.h"

#include <algorithm>
#include <cmath>

#include "Base/Trace.h"
#include "Geometry/CurveTessellator.h"
#include "Geometry/Factory.h"
#include "Harness/Queries.h"
#include "Layers/LayerMaker.h"
#include "MultiLayer/OffsetUtilities.h"
#include "MultiLayer/ProjectPilot.h"
#include "QORMultiLayerOffsetMessages.h"
#include "Topology/Debug.h"
#include "Topology/Places.h"
#include "Topology/Queries.h"
#include "Topology/RecordFields.h"
#include "Topology/ShapeUtilities.h"

using Impl = QORMultiLayerTopoBuilderImpl;
using layers::CellsOf;

Impl::~QORMultiLayerTopoBuilderImpl() = default;

// ------------------------------------------------------------------ the run

int Impl::RunPersistentOperator() {
  _topoData = std::make_unique<QORMLOTopoData>();
  _edgeStarts.clear(), _vertexPoints.clear(), _samples.clear(), _zoneRecords.clear(), _layerWarnings.clear();
  _modelSize = layers::GetModelSize(GetTopOperator());
  const std::vector<QORMLOFaceLayeringInfo> stacks = FindSoundStacks();
  const layers::Laminate laminate(GetInputBodyWithCheck(), FillLayerTable(stacks), stacks, connections, _modelSize,
                                  zoneLength);
  const std::function<void()> steps[] = {
      [&] { CreateTopoFaces(stacks); },
      [&] { CreatePolygons(), LinkPolygonPointsAtVertices(); },
      [&] { DiscretizeEdges(); },
      [&] {
        for (const int layer : _topoData->GetLayerIDs())
          BuildZoneRecords(layer, QORMLVerticalZone, DetectLayerSteps(laminate, layer));
      },
      [&] { CreateTransitionZones(0); },
      [&] { CreateLayerPolygons(); },
      [&] { LinkEdgeNeighborPoints(), LinkVertexPoints(); },
      [&] { ComputeOffsetPositions(laminate), ComputeSideOffsetPositions(); },
  };
  double done = 0;
  bool goesOn = true;
  for (size_t i = 0; i < std::size(steps) && goesOn; i++) {
    steps[i]();
    goesOn = GetRunContext()->SetProgress(done += 100. / std::size(steps), 100);
  }
  if (AreZonesKept()) {
    if (goesOn) CreateCreaseZones();
    SetTransitionZoneOffsetVectors();
  }
  TellWarnings();
  return goesOn ? 0 : 1;
}

void Impl::RequireDefinitionOfInputAndOutputObjects() { AddInputBody(GetInputBodyWithCheck(), QORTopOtherInput); }

// ------------------------------------------------------------------ what it was given

// Faces whose layers and offsets do not fit together get no polygons; a warning names them. Of several records of one
// face the first one counts.
std::vector<QORMLOFaceLayeringInfo> Impl::FindSoundStacks() {
  std::vector<QORMLOFaceLayeringInfo> sound;
  QORListPtrQORCell unfit;
  for (const QORMLOFaceLayeringInfo& face : faces) {
    QORRawCollint ids;
    QORRawColldouble offsets;
    face.GetLayerIDList(ids), face.GetLayerOffsetList(offsets);
    if (!face.GetFace() || !face.GetFace()->IsIn(GetInputBodyWithCheck()) || !offsets.Size()) continue;
    const auto former =
        std::find_if(sound.begin(), sound.end(), [&](const auto& one) { return one.GetFace() == face.GetFace(); });
    if (former != sound.end() && former->IsEqual(face)) continue;
    const int base = face.GetBaseLayerID();
    if (former == sound.end() && offsets.Size() >= ids.Size() &&
        std::all_of(ids.begin(), ids.end(), [](int id) { return id >= 1; }) &&
        std::all_of(offsets.begin(), offsets.end(), [](double offset) { return std::isfinite(offset); }) &&
        (face.IsBaseWithoutProperty() || (base >= 1 && base <= ids.Size())))
      sound.push_back(face);
    else
      unfit.AppendUnique(face.GetFace());
  }
  if (unfit.Size()) Warn(QORMLOUnfitRecords, unfit);
  return sound;
}

// Of layers with one number the first one counts. One that only faces speak of has no name and no thickness.
std::vector<QORMLOLayerInfoForMLR> Impl::FillLayerTable(const std::vector<QORMLOFaceLayeringInfo>& iStacks) const {
  std::vector<QORMLOLayerInfoForMLR> known;
  auto add = [&](const QORMLOLayerInfoForMLR& layer) {
    const int id = layer.GetLayerID();
    if (id >= 1 && std::none_of(known.begin(), known.end(), [id](auto& one) { return one.GetLayerID() == id; }))
      known.push_back(layer);
  };
  for (const QORMLOLayerInfoForMLR& layer : layers) add(layer);
  for (const QORMLOFaceLayeringInfo& stack : iStacks) {
    QORRawCollint ids;
    stack.GetLayerIDList(ids);
    for (const int id : ids) add({id, "", 0, 0, 0});
  }
  return known;
}

// ------------------------------------------------------------------ faces

namespace {

constexpr int kPseudoLayer = 1000000;  // the face itself, where it is no layer

// Of a layer that a face names twice the one nearer to the base stays. Where the base itself goes, its twin before it
// takes its place.
void RemoveDuplicateLayers(QORMLOTopoFace& ioFace) {
  std::vector<int>& ids = ioFace._layerIDs;
  for (int i = 0; i < int(ids.size()); i++)
    for (int j = i + 1; j < int(ids.size()); j++) {
      if (ids[size_t(i)] != ids[size_t(j)]) continue;
      const int gone = j - i > 1 && std::abs(ioFace._baseLayer - j) < std::abs(ioFace._baseLayer - i) ? i : j;
      ids.erase(ids.begin() + gone), ioFace._layerOffsets.erase(ioFace._layerOffsets.begin() + gone);
      if (ioFace._baseLayer >= gone) ioFace._baseLayer--;
      i = -1;
      break;
    }
}

}  // namespace

// Its layers in their order along the normal of the skin.
std::unique_ptr<QORMLOTopoFace> Impl::CreateTopoFace(const QORMLOFaceLayeringInfo& iStack) {
  QORRawCollint ids;
  QORRawColldouble offsets;
  iStack.GetLayerIDList(ids), iStack.GetLayerOffsetList(offsets);
  auto face = std::make_unique<QORMLOTopoFace>();
  face->_face = iStack.GetFace(), face->_baseLayer = iStack.GetBaseLayerID() - 1;
  face->_layerIDs.assign(ids.begin(), ids.end()),
      face->_layerOffsets.assign(offsets.begin(), offsets.begin() + ids.Size());
  if (QORkyvOrientationUtil::ComputeOrientationFaceVsShell(iStack.GetFace(), GetInputBody()) < 0) {
    for (double& offset : face->_layerOffsets) offset = -offset;
  } else {
    std::reverse(face->_layerIDs.begin(), face->_layerIDs.end());
    std::reverse(face->_layerOffsets.begin(), face->_layerOffsets.end());
    face->_baseLayer = ids.Size() - 1 - face->_baseLayer;
  }
  if (!iStack.IsBaseWithoutProperty()) RemoveDuplicateLayers(*face);
  return face;
}

void Impl::CreateTopoFaces(const std::vector<QORMLOFaceLayeringInfo>& iStacks) {
  for (const QORMLOFaceLayeringInfo& info : iStacks) {
    std::unique_ptr<QORMLOTopoFace> face = CreateTopoFace(info);
    for (int id : face->_layerIDs)
      _topoData->_mapLayerToTopoFace[id].push_back(int(_topoData->_topoFaceList.size()) + 1);
    if (info.IsBaseWithoutProperty()) {
      const bool isFirst = face->_baseLayer < 0;
      face->_baseLayer = isFirst ? 0 : int(face->_layerIDs.size());
      face->_layerIDs.insert(face->_layerIDs.begin() + face->_baseLayer, kPseudoLayer);
      face->_layerOffsets.insert(face->_layerOffsets.begin() + face->_baseLayer, 0);
    }
    _topoData->_mapFaceToTopoFace.try_emplace(face->_face, face.get());
    _topoData->_topoFaceList.push_back(std::move(face));
  }
}

// ------------------------------------------------------------------ polygons on the skin

namespace {

template <class Point>
void TieRing(const std::vector<Point*>& iPoints, Point* Point::*iLink) {
  for (size_t i = 0; i < iPoints.size(); i++) (*iPoints[i]).*iLink = iPoints[(i + 1) % iPoints.size()];
}

/// Place and frame of a point whose edge parameter is known.
void Locate(QORMLOPolygonPoint& ioPoint, const QORCrvParam& iOnEdge) {
  ioPoint._pEdge->GetCurve()->EvalPoint(iOnEdge, ioPoint._baseCoord);
  ioPoint._offsetCoord = ioPoint._baseCoord;
  ioPoint._pEdge->EvalTangent(iOnEdge, ioPoint._tangent);
  if (!ioPoint._oriEdgeToLoop) ioPoint._tangent = -ioPoint._tangent;
  QORPCurve* const curve = ioPoint.GetPCurve();
  if (!curve) return;
  ioPoint._pEdge->ConvertParam(iOnEdge, curve, ioPoint._crvParam);
  curve->EvalUV(ioPoint._crvParam, ioPoint._surParam);
  curve->GetSurface()->EvalNormal(ioPoint._surParam, ioPoint._normal);
}

}  // namespace

Impl::Point* Impl::CreateCorner(QORMLOTopoFace& iFace, QORMLOPolygon& ioPolygon, QOREdge* iEdge, short iSide) {
  Point* const corner = _topoData->AddPolygonPoint(std::make_unique<Point>());
  corner->_computingType = 1, corner->_pEdge = iEdge, corner->_pFace = iFace._face, corner->_pPolygon = &ioPolygon;
  corner->_oriEdgeToLoop = iSide > 0, corner->_nextLayer = corner;
  short orientation = 1;
  iEdge->GetPCurve(iFace._face, 0, &orientation);
  corner->_oriPCurveToEdge = orientation > 0;
  QORCrvLimits limits;
  iEdge->GetLimits(limits);
  Locate(*corner, iSide > 0 ? limits.GetLow() : limits.GetHigh());
  ioPolygon._cornerIDs.push_back(corner->_ID);
  _edgeStarts[iEdge->GetPersistentTag()].push_back(corner);
  _vertexPoints[corner->GetStartVertex()->GetPersistentTag()].push_back(corner);
  return corner;
}

void Impl::CreatePolygons() {
  for (size_t i = 0; i < _topoData->_topoFaceList.size(); i++) {
    QORMLOTopoFace& face = *_topoData->_topoFaceList[i];
    for (int k = 1; k <= face._face->GetNbDomains(); k++) {
      QORMLOPolygon* const polygon = _topoData->AddPolygon(std::make_unique<QORMLOPolygon>());
      polygon->_topoFace = (long long)(i) + 1, polygon->_layerID = face._layerIDs[size_t(face._baseLayer)];
      polygon->_nextLayerPolygon = polygon->_ID;
      face._basePolygonIDs.push_back(polygon->_ID);
      QORDomain* const loop = face._face->GetDomain(k);
      Points corners;
      for (int e = 1; e <= loop->GetNbCells(); e++) {
        short side = 1;
        QORCell* const edge = loop->GetCell(e, &side);
        corners.push_back(CreateCorner(face, *polygon, edge->CastToEdge(), side));
      }
      TieRing(corners, &Point::_pNextPolygonPoint), TieRing(corners, &Point::_pNextCorner);
      std::reverse(corners.begin(), corners.end());
      TieRing(corners, &Point::_pPrevPolygonPoint), TieRing(corners, &Point::_pPrevCorner);
    }
    const std::vector<int>& loops = face._basePolygonIDs;
    for (size_t k = 0; k < loops.size(); k++)
      _topoData->GetPolygon(loops[k])->_nextPolygon = loops[(k + 1) % loops.size()];
  }
}

void Impl::LinkPolygonPointsAtVertices() {
  for (auto& [vertex, points] : _vertexPoints) TieRing(points, &Point::_pNextAdjacentBasePolygonPoint);
}

namespace {

/// How far apart points lie along an edge whose ends are this far from each other.
double StepOf(double iLength) {
  constexpr double kMost = 5;
  const double step = iLength >= 1      ? 0.25 * iLength + 0.01
                      : iLength >= 0.75 ? iLength / 3 + 0.001
                      : iLength >= 0.5  ? 0.5 * iLength + 0.001
                                        : 1;
  return std::min(kMost, step);
}

}  // namespace

void Impl::DiscretizeEdges() {
  for (auto& [tag, starts] : _edgeStarts) {
    QOREdge* const edge = starts[0]->_pEdge;
    const double scale = GetFactory()->GetTolerance()->GetScale() * _modelSize;
    const double length = starts[0]->_baseCoord.DistanceTo(starts[0]->_pNextCorner->_baseCoord);
    QORCurveTessellator tessellator(0.01 * scale, QORPI / 4);
    tessellator.SetStep(scale * StepOf(length / _modelSize));
    QORCrvLimits limits;
    edge->GetLimits(limits);
    tessellator.AddCurve(edge->GetCurve(), limits), tessellator.Run();
    QORMathSetOfPointsND *points = nullptr, *places = nullptr;
    tessellator.GetCurve(edge->GetCurve(), points, places);
    for (int i = 1; places && i + 1 < places->GetNumberOfPoints(); i++) {
      double place;
      places->GetPoint(i, &place);
      InsertEdgeSamples(starts, edge->GetCurve()->CreateParam(place), Point::Sibling);
    }
  }
}

/// Into all polygons that run along the edge, at its place among the others there.
void Impl::InsertEdgeSamples(Points& ioStarts, const QORCrvParam& iPlace, Point::Type iType) {
  Points placed;
  for (Point* start : ioStarts) {
    Point* const sample = _topoData->AddPolygonPoint(start->CreateSiblingPoint());
    sample->_type = iType, sample->_computingType = iType == Point::Limit ? 1 : 2, sample->_nextLayer = sample;
    Locate(*sample, iPlace);
    const double along = (start->GetOriPCurveToLoop() ? 1 : -1);
    Point* before = start;
    while (before->_pNextPolygonPoint->_type != Point::Corner &&
           along * (before->_pNextPolygonPoint->_crvParam.GetParam() - sample->_crvParam.GetParam()) < 0)
      before = before->_pNextPolygonPoint;
    Point* const after = before->_pNextPolygonPoint;
    sample->_pPrevPolygonPoint = before, sample->_pNextPolygonPoint = after;
    before->_pNextPolygonPoint = sample, after->_pPrevPolygonPoint = sample;
    sample->_pPrevCorner = start, sample->_pNextCorner = start->_pNextCorner;
    placed.push_back(sample);
  }
  TieRing(placed, &Point::_pNextAdjacentBasePolygonPoint);
  _samples.push_back(placed);
}

// ------------------------------------------------------------------ polygons of the layers

/// Each further layer of a face gets its own copy of the polygons: those below the base first, the nearest before the
/// others.
void Impl::CreateLayerPolygons() {
  for (auto& face : _topoData->_topoFaceList) {
    std::vector<int> order;  // places in the list of layers
    for (int i = face->_baseLayer - 1; i >= 0; i--) order.push_back(i);
    for (int i = face->_baseLayer + 1; i < int(face->_layerIDs.size()); i++) order.push_back(i);
    std::vector<QORMLOPolygon*> last;  // of each loop, in the layer before
    std::map<Point*, Point*> lastPoint;
    for (int id : face->_basePolygonIDs) last.push_back(_topoData->GetPolygon(id));
    const std::vector<QORMLOPolygon*> base = last;
    for (int position : order) {
      std::vector<QORMLOPolygon*> copies;
      for (size_t k = 0; k < base.size(); k++) {
        auto made = std::make_unique<QORMLOPolygon>(*base[k]);
        made->_type = position < face->_baseLayer ? 1 : 2, made->_layerID = face->_layerIDs[size_t(position)];
        made->_cornerIDs.clear();
        QORMLOPolygon* const copy = _topoData->AddPolygon(std::move(made));
        Points points, corners;
        for (int id : base[k]->GetPolygonPointIDs(*_topoData)) {
          Point* const from = _topoData->GetPolygonPoint(id);
          Point* const point = _topoData->AddPolygonPoint(from->Clone());
          point->_pPolygon = copy;
          points.push_back(point);
          if (point->_type == Point::Corner) corners.push_back(point), copy->_cornerIDs.push_back(point->_ID);
          Point*& before = lastPoint.try_emplace(from, from).first->second;
          before->_nextLayer = point, point->_nextLayer = from, before = point;
        }
        TieRing(points, &Point::_pNextPolygonPoint), TieRing(corners, &Point::_pNextCorner);
        for (Point* point : points) point->_pNextPolygonPoint->_pPrevPolygonPoint = point;
        for (size_t i = 0, corner = corners.size() - 1; i < points.size(); i++) {
          if (points[i]->_type == Point::Corner) {
            points[i]->_pPrevCorner = corners[corner], corner = (corner + 1) % corners.size();
          } else {
            points[i]->_pPrevCorner = corners[corner];
            points[i]->_pNextCorner = corners[(corner + 1) % corners.size()];
          }
        }
        last[k]->_nextLayerPolygon = copy->_ID, copy->_nextLayerPolygon = base[k]->_ID, last[k] = copy;
        copies.push_back(copy);
      }
      for (size_t k = 0; k < copies.size(); k++) copies[k]->_nextPolygon = copies[(k + 1) % copies.size()]->_ID;
    }
  }
}

Impl::Points Impl::GetPointsOfAllLayers(const Points& iBase) const {
  Points all;
  for (Point* point : iBase) all.push_back(point), point->GetOtherLayerPoints(all);
  return all;
}

void Impl::LinkEdgeNeighborPoints() {
  for (auto& [edge, starts] : _edgeStarts) LinkGroup(GetPointsOfAllLayers(starts), &Point::_pNextNeighborPolygonPoint);
}

void Impl::LinkVertexPoints() {
  for (auto& [vertex, points] : _vertexPoints)
    LinkGroup(GetPointsOfAllLayers(points), &Point::_pNextLinkedPolygonPoint);
  for (const Points& sample : _samples) LinkGroup(GetPointsOfAllLayers(sample), &Point::_pNextLinkedPolygonPoint);
}

/// Rings of points that belong to one layer, or to layers that go on in each other.
void Impl::LinkGroup(const Points& iPoints, Point* Point::*iLink) {
  std::vector<bool> isPlaced(iPoints.size());
  for (size_t i = 0; i < iPoints.size(); i++) {
    if (isPlaced[i]) continue;
    Points ring{iPoints[i]};
    for (bool grows = true; std::exchange(grows, false);)
      for (size_t k = i + 1; k < iPoints.size(); k++)
        if (!isPlaced[k] && std::any_of(ring.begin(), ring.end(),
                                        [&](Point* member) { return CanJoinPoints(*member, *iPoints[k], iPoints); }))
          ring.push_back(iPoints[k]), isPlaced[k] = grows = true;
    TieRing(ring, iLink);
  }
}

const QORMLOLayerInfoForMLR* Impl::FindLayer(int iID) const {
  for (const QORMLOLayerInfoForMLR& layer : layers)
    if (layer.GetLayerID() == iID) return &layer;
  return nullptr;
}

int Impl::FindLayerConnection(int iOne, int iOther) const {
  for (size_t i = 0; i < connections.size(); i++) {
    const int source = connections[i].GetSourceLayerID(), target = connections[i].GetTargetLayerID();
    if ((source == iOne && target == iOther) || (source == iOther && target == iOne)) return int(i);
  }
  return -1;
}

bool Impl::AreConnectedLayerPoints(Point& iOne, Point& iOther) {
  const int connection = FindLayerConnection(iOne.GetLayerID(), iOther.GetLayerID());
  if (connection < 0) return false;
  // Layers that lie on each other somewhere here cannot be one.
  auto carries = [&](const Point& point, int layer) {
    const std::vector<int>& ids = _topoData->GetTopoFace(point._pFace)->_layerIDs;
    return std::find(ids.begin(), ids.end(), layer) != ids.end();
  };
  if (iOne._pFace == iOther._pFace) AddLayerWarning(QORMLOConnectionInStack, connection, iOne);
  return !carries(iOne, iOther.GetLayerID()) && !carries(iOther, iOne.GetLayerID());
}

bool Impl::CanJoinPoints(Point& iOne, Point& iOther, const Points& iWitnesses) {
  const int one = iOne.GetLayerID(), other = iOther.GetLayerID();
  if (one == other) return true;
  if (AreConnectedLayerPoints(iOne, iOther)) return true;
  for (Point* witness : iWitnesses) {
    const int third = witness->GetLayerID();
    if (third == one || third == other || FindLayerConnection(one, third) < 0 ||
        FindLayerConnection(other, third) < 0 || !AreConnectedLayerPoints(iOne, *witness) ||
        !AreConnectedLayerPoints(iOther, *witness))
      continue;
    AddLayerWarning(QORMLOConnectionOverThird, FindLayerConnection(other, third), iOne);
    return true;
  }
  return false;
}

void Impl::AddLayerWarning(const char* iKey, int iConnection, Point& iPoint) {
  if (iPoint._pEdge) _layerWarnings[{iKey, iConnection}].AppendUnique(iPoint._pEdge);
}

void Impl::TellWarnings() {
  for (auto& [warning, edges] : _layerWarnings) Warn(warning.first, edges);
}

// ------------------------------------------------------------------ record and dump

void Impl::Describe(QORRecordFields& ioFields) {
  auto describe = [](QORRecordFields& ioRecord, auto& ioOne) { ioOne.Describe(ioRecord); };
  constexpr short kWithZoneLength = 3;
  ioFields.Version("iVersion", ioFields.IsReading() || zoneLength >= 0 ? kWithZoneLength : 2);
  ioFields.Each("", faces, describe), ioFields.Each("", layers, describe);
  if (ioFields.GetVersion() >= 2) ioFields.Each("", connections, describe);
  if (ioFields.GetVersion() >= kWithZoneLength) ioFields.Length("ZoneLength", zoneLength);
  // Who looks into a case by hand sees what lies on each face.
  if (ioFields.IsReading() && !QORVUXIsUnderQWT::IsUnderQWT())
    QORMultiLayerOffsetUtilities::CreateFaceLayeringDebugAttributes(layers, faces);
}

void Impl::WriteOutput(QORVUXStream& ioStream) {
  QORRecordFields fields(ioStream);
  fields.Block([&] { fields.Version("iVersion", 2), _topoData->Stream(ioStream); });
}

const QORMLOTopoData& Impl::ReadOutput(QORVUXStream& ioStream) {
  if (!_referenceTopoData) {
    auto recorded = std::make_unique<QORMLOTopoData>();
    QORRecordFields fields(ioStream);
    fields.Block([&] {
      fields.Version("iVersion", 2);
      recorded->Unstream(ioStream, layers::GetModelSize(GetTopOperator()));
    });
    _referenceTopoData = std::move(recorded);
  }
  return *_referenceTopoData;
}

void Impl::DumpOutput(QORVUXOutput& ioOut) { _topoData->Dump(ioOut); }
void Impl::DumpOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) {
  if (iVersion >= 1) ReadOutput(ioStream).Dump(ioOut);
}

unsigned char Impl::ValidateOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int) {
  std::vector<int> lost;
  if (ReadOutput(ioStream).CompareWithReference(*_topoData, GetFactory()->GetResolution() * _modelSize, &lost))
    return 1;
  ioOut << "The points of the layers lie elsewhere than in the record.\n";
  if (!lost.empty() && !QORVUXIsUnderQWT::IsUnderQWT()) ShowLayerOf(lost[0]);
  return 0;
}

// To look at: the ways of all points of its layer, as recorded and as they are now. The record does not tell to which
// polygons its points belong, but those with the same numbers here do.
void Impl::ShowLayerOf(int iPoint) const {
  const QORMLOTopoData recorded(*_referenceTopoData);  // the next run replaces these polygons
  for (size_t i = 0; i < _topoData->_polygonPointList.size(); i++)
    recorded._polygonPointList[i]->_pPolygon = _topoData->_polygonPointList[i]->_pPolygon;
  const int layer = _topoData->GetPolygonPoint(iPoint)->GetLayerID();
  recorded.CreateInputVectorFieldBody(layer, "KOLayer_Reference", GetFactory());
  _topoData->CreateInputVectorFieldBody(layer, "KOLayer_Result", GetFactory());
}

void Impl::Dump(QORVUXOutput& ioOut) {
  constexpr const char *kRule = "*===============================================*\n",
                       *kLine = "-------------------------------------------------\n";
  ioOut << kRule << "            QORMultiLayerTopoBuilderImpl         \n" << kRule;
  ioOut << kLine << "            Face Layering Info                   \n" << kLine;
  int stacked = 0;
  for (const QORMLOFaceLayeringInfo& face : faces) {
    QORRawCollint ids;
    face.GetLayerIDList(ids);
    face.Dump(ioOut), stacked += ids.Size() > 1;
  }
  const int count = int(faces.size());
  ioOut << kLine << " Nb stacking faces : " << stacked << " / Nb faces : " << count << " ("
        << (count ? 100 * stacked / count : 0) << "%)\n";
  ioOut << kLine << kLine << "                  Layer Info                     \n" << kLine;
  for (const QORMLOLayerInfoForMLR& layer : layers) layer.Dump(ioOut);
  ioOut << kLine << "               Layer Connection                  \n" << kLine;
  for (const QORMLOLayerConnection& connection : connections) connection.Dump(ioOut);
}
