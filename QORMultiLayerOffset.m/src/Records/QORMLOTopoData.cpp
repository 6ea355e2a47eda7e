/*
 * Holds the topology behind a multi layer offset: faces with their layers, polygons and polygon
 * points, with lookup, copying, comparison, dumping and recording. QORMLOTopoData owns them in
 * lists. Polygons and points get IDs that are their position plus one, and points are chained to
 * each other by raw pointers. The polygon methods walk along these chains, so corners and links
 * must be set before they are called. Copying redirects the pointers by ID, and Stream works on
 * such a copy; Unstream fills the lists first and derives the face map from them.
 */
#include <algorithm>
#include <cmath>

#include "Base/Error.h"
#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "MultiLayer/TopoData.h"
#include "Topology/Debug.h"
#include "Topology/Objects.h"
#include "Topology/RecordFields.h"
#include "Topology/ShapeUtilities.h"

// ------------------------------------------------------------------ polygons

namespace {

// Callers test a pointer and go on using it right after, which holds because this function does
// not return.
[[noreturn]] void Broken(const char* iSource, int iLine) {
  QORError::Throw(QORkyvCreateInvalidInternalDataError(iSource, iLine));
}

/// Calls iDo for each point of a polygon from its first corner, along one of its links, until it answers false.
template <class Do>
void WalkPolygon(const QORMLOPolygon& iPolygon, const QORMLOTopoData& iData,
                 QORMLOPolygonPoint* QORMLOPolygonPoint::*iNext, Do iDo) {
  // A polygon without corners, or whose first corner ID finds no point, counts as empty: iDo is
  // not called.
  QORMLOPolygonPoint* const first =
      iPolygon._cornerIDs.empty() ? nullptr : iData.GetPolygonPoint(iPolygon._cornerIDs[0]);
  QORMLOPolygonPoint* point = first;
  if (!first) return;
  // The links must form a ring that leads back to the first point. A null link is reported as
  // broken data, but a chain that bypasses the first point would not end. A ring of one point
  // calls iDo once.
  do {
    if (!iDo(*point)) return;
    point = point->*iNext;
    if (!point) Broken("QORMLOPolygon", __LINE__);
  } while (point != first);
}

}  // namespace

// The IDs follow the ring from the first corner on, and the first one is not repeated at the end.
std::vector<int> QORMLOPolygon::GetPolygonPointIDs(const QORMLOTopoData& iData) const {
  std::vector<int> ids;
  WalkPolygon(*this, iData, &QORMLOPolygonPoint::_pNextPolygonPoint, [&](QORMLOPolygonPoint& point) {
    ids.push_back(point._ID);
    return true;
  });
  return ids;
}

// Goes from corner to corner instead of from point to point. A corner whose neighbour link leads
// to itself has no other point beside it and is not shared; a null link is broken data. The IDs
// are appended to what ioIDs holds.
void QORMLOPolygon::GetSharedCornerIDs(const QORMLOTopoData& iData, std::vector<int>& ioIDs) const {
  WalkPolygon(*this, iData, &QORMLOPolygonPoint::_pNextCorner, [&](QORMLOPolygonPoint& corner) {
    if (!corner._pNextNeighborPolygonPoint) Broken("QORMLOPolygon", __LINE__);
    if (corner._pNextNeighborPolygonPoint != &corner) ioIDs.push_back(corner._ID);
    return true;
  });
}

bool QORMLOPolygon::HasOffsetPoint(const QORMLOTopoData& iData) const {
  bool isMoved = false;
  // The answer false ends the walk at the first offset point, with isMoved true. If the walk goes
  // all the way round, isMoved holds the false of the last point.
  WalkPolygon(*this, iData, &QORMLOPolygonPoint::_pNextPolygonPoint,
              [&](QORMLOPolygonPoint& point) { return !(isMoved = point.IsOffset()); });
  return isMoved;
}

void QORMLOPolygon::Dump(QORVUXOutput& ioOut) const {
  ioOut << "    Type :" << _type << "\n    TopoFace :" << _topoFace << "\n    NextPolygon :" << _nextPolygon
        << "\n    NextLayerPolygon :" << _nextLayerPolygon << "\n    Corner Point list\n";
  for (int id : _cornerIDs) ioOut << "        " << id << "\n";
  ioOut << "    Layer ID :" << _layerID << "\n";
}

// ------------------------------------------------------------------ faces

double QORMLOTopoFace::GetLayerOffset(int iLayerID) const {
  // An unknown layer gets a position past the end, and the smaller of both sizes also covers a
  // short offset list. Both cases give 0, so 0 does not tell an unknown layer from one without
  // offset.
  const auto found = std::find(_layerIDs.begin(), _layerIDs.end(), iLayerID);
  const size_t position = size_t(found - _layerIDs.begin());
  return position < std::min(_layerIDs.size(), _layerOffsets.size()) ? _layerOffsets[position] : 0;
}

// Adds up the offsets from the base layer to iLayerID without that of the base itself. _baseLayer
// is a position counted from 0. With offsets 1, 2, 3, 4 and _baseLayer 1, the layer at position 3
// gets 3 + 4 = 7, the one at position 0 gets 1 and the base gets 0.
double QORMLOTopoFace::ComputeOffsetFromBaseLayer(int iLayerID) const {
  const int position = int(std::find(_layerIDs.begin(), _layerIDs.end(), iLayerID) - _layerIDs.begin());
  // An unknown layer, or fewer offsets than layers, gives 0 before the loops index the offsets.
  if (position == int(_layerIDs.size()) || _layerOffsets.size() < _layerIDs.size()) return 0;
  double offset = 0;
  // At most one of the two loops runs: the first for layers after the base, the second for layers
  // before it.
  for (int i = _baseLayer + 1; i <= position; i++) offset += _layerOffsets[size_t(i)];
  for (int i = position; i < _baseLayer; i++) offset += _layerOffsets[size_t(i)];
  return offset;
}

void QORMLOTopoFace::Dump(QORVUXOutput& ioOut) const {
  if (_face) ioOut << "   Face tag : " << _face->GetPersistentTag() << "\n";
  ioOut << "   Layer ID list\n";
  for (int id : _layerIDs) ioOut << "     " << id << "\n";
  ioOut << "   Layer offset list\n";
  for (double offset : _layerOffsets) ioOut << "     " << offset << "\n";
  ioOut << "   Base polygon list\n";
  for (int id : _basePolygonIDs) ioOut << "     " << id << "\n";
  ioOut << "   Base Layer : " << _baseLayer << "\n";
}

// ------------------------------------------------------------------ all data

QORMLOTopoData::QORMLOTopoData(const QORMLOTopoData& iOther) : _mapLayerToTopoFace(iOther._mapLayerToTopoFace) {
  // The face map points into the list, so it is built anew from the copied faces; copying it would
  // leave it pointing into iOther.
  for (auto& face : iOther._topoFaceList) {
    _topoFaceList.push_back(std::make_unique<QORMLOTopoFace>(*face));
    _mapFaceToTopoFace[face->_face] = _topoFaceList.back().get();
  }
  for (auto& polygon : iOther._polygonList) _polygonList.push_back(std::make_unique<QORMLOPolygon>(*polygon));
  for (auto& point : iOther._polygonPointList)
    _polygonPointList.push_back(std::make_unique<QORMLOPolygonPoint>(*point));
  // The copied points still link to points and polygons of iOther. Now that the lists are
  // complete, these pointers are redirected by ID: a link to point 7 becomes entry 6 of this list.
  // This relies on IDs being positions plus one.
  for (auto& point : _polygonPointList) {
    if (point->_pPolygon) point->_pPolygon = GetPolygon(point->_pPolygon->_ID);
    // A further link member in QORMLOPolygonPoint has to be added here, or copies would keep
    // pointing into the original.
    for (auto link : {&QORMLOPolygonPoint::_pNextPolygonPoint, &QORMLOPolygonPoint::_pPrevPolygonPoint,
                      &QORMLOPolygonPoint::_pNextCorner, &QORMLOPolygonPoint::_pPrevCorner,
                      &QORMLOPolygonPoint::_pNextLinkedPolygonPoint, &QORMLOPolygonPoint::_pNextNeighborPolygonPoint,
                      &QORMLOPolygonPoint::_nextLayer, &QORMLOPolygonPoint::_pNextAdjacentBasePolygonPoint})
      if (QORMLOPolygonPoint*& linked = (*point).*link) linked = GetPolygonPoint(linked->_ID);
  }
  for (auto& [layer, zones] : iOther._mapLayerToTrZones)
    for (auto& zone : zones) _mapLayerToTrZones[layer].push_back(std::make_unique<QORMultiLayerTransitionZone>(*zone));
}

// The ID is the size after appending, so the first polygon gets 1 and GetPolygon can use it as an
// index. The polygon lies behind a unique_ptr, so the returned pointer stays valid while the list
// grows.
QORMLOPolygon* QORMLOTopoData::AddPolygon(std::unique_ptr<QORMLOPolygon> iPolygon) {
  _polygonList.push_back(std::move(iPolygon));
  _polygonList.back()->_ID = int(_polygonList.size());
  return _polygonList.back().get();
}

// Numbered as in AddPolygon; an ID that the point had before is overwritten.
QORMLOPolygonPoint* QORMLOTopoData::AddPolygonPoint(std::unique_ptr<QORMLOPolygonPoint> iPoint) {
  _polygonPointList.push_back(std::move(iPoint));
  _polygonPointList.back()->_ID = int(_polygonPointList.size());
  return _polygonPointList.back().get();
}

// IDs count from 1. Zero, negative numbers and IDs beyond the end give null, which callers have to
// test.
QORMLOPolygon* QORMLOTopoData::GetPolygon(int iID) const {
  return iID >= 1 && iID <= int(_polygonList.size()) ? _polygonList[size_t(iID) - 1].get() : nullptr;
}
QORMLOPolygonPoint* QORMLOTopoData::GetPolygonPoint(int iID) const {
  return iID >= 1 && iID <= int(_polygonPointList.size()) ? _polygonPointList[size_t(iID) - 1].get() : nullptr;
}

void QORMLOTopoData::GetCornerPolygonPoints(std::vector<QORMLOPolygonPoint*>& ioPoints) const {
  for (auto& point : _polygonPointList)
    if (point->_type == QORMLOPolygonPoint::Corner) ioPoints.push_back(point.get());
}

std::vector<int> QORMLOTopoData::GetLayerIDs() const {
  std::vector<int> ids;
  for (auto& [layer, faces] : _mapLayerToTopoFace) ids.push_back(layer);
  return ids;
}

// Returned by value; an unknown layer gives an empty list.
std::vector<long long> QORMLOTopoData::GetTopoFacesOfLayer(int iLayerID) const {
  const auto found = _mapLayerToTopoFace.find(iLayerID);
  return found == _mapLayerToTopoFace.end() ? std::vector<long long>() : found->second;
}

// Looked up by the address of the face, so an equal face that is another object is not found.
QORMLOTopoFace* QORMLOTopoData::GetTopoFace(const QORFace* iFace) const {
  const auto found = _mapFaceToTopoFace.find(iFace);
  return found == _mapFaceToTopoFace.end() ? nullptr : found->second;
}

// If the layer has no entry, ioZones stays as it was; otherwise its content is replaced. The zones
// still belong to this object, so the list must not outlive it.
void QORMLOTopoData::GetTransitionZones(int iLayerID, QORListPtrQORMultiLayerTransitionZone& ioZones) const {
  const auto found = _mapLayerToTrZones.find(iLayerID);
  if (found == _mapLayerToTrZones.end()) return;
  ioZones.RemoveAll();
  for (auto& zone : found->second) ioZones.Append(zone.get());
}

// Pairs the points of both data sets one to one by place. Different numbers of points end the
// comparison at once, with ioLost untouched. Points without a partner are reported by ID, which is
// i + 1; without ioLost the first of them settles the answer.
bool QORMLOTopoData::CompareWithReference(const QORMLOTopoData& iResult, double iTolerance,
                                          std::vector<int>* ioLost) const {
  if (_polygonPointList.size() != iResult._polygonPointList.size()) return false;
  const size_t count = _polygonPointList.size();
  std::vector<bool> isUsed(count);
  bool isSame = true;
  for (size_t i = 0; i < count; i++) {
    const QORMLOPolygonPoint& point = *_polygonPointList[i];
    // Cells of a record are others than those of the model: places alone tell.
    auto isPartner = [&](const QORMLOPolygonPoint& other) {
      return point._baseCoord.DistanceTo(other._baseCoord) <= iTolerance &&
             point._offsetCoord.DistanceTo(other._offsetCoord) <= iTolerance;
    };
    // The search starts at the same index and wraps around: with 4 points and i = 2 it tries 2, 3,
    // 0, 1. If tried reaches count, there is no partner left.
    size_t tried = 0;  // nearly always the one at the same place
    while (tried < count &&
           (isUsed[(i + tried) % count] || !isPartner(*iResult._polygonPointList[(i + tried) % count])))
      tried++;
    if (tried < count) {
      // A partner is used up once it is found, so two points at the same place need two partners.
      isUsed[(i + tried) % count] = true;
      continue;
    }
    isSame = false;
    if (!ioLost) break;
    ioLost->push_back(int(i) + 1);
  }
  return isSame;
}

QORBody* QORMLOTopoData::CreateInputVectorFieldBody(int iLayerID, const QORUnicodeString& iName,
                                                    QORGeoFactory* iFactory) const {
  QORListPtrQORBody ways;
  for (auto& point : _polygonPointList)
    if (point->_pPolygon && point->_pPolygon->_layerID == iLayerID)
      ways.Append(point->CreateOffsetVectorBody(iFactory));
  if (!ways.Size()) return nullptr;
  QORBody* const all = QORGMLumoShapeUtilities::CreateNewBodyByMergingBodyList(nullptr, ways);
  // The single vectors are the input of the merge, so they can be removed only after it.
  for (QORBody* way : ways) iFactory->Remove(way);
  QORPGMBodyPutName(all, iName + QORUnicodeString("_InputVectorField"));
  return all;
}

void QORMLOTopoData::Dump(QORVUXOutput& ioOut) const {
  ioOut << "====================\n|  QORMLOTopoData  |\n====================\n";
  // Entries are numbered from 1, which matches the IDs given by AddPolygon and AddPolygonPoint.
  auto each = [&](const char* title, const char* one, const char* rule, auto& list) {
    ioOut << "---- " << title << " (" << int(list.size()) << ") ----\n";
    for (size_t i = 0; i < list.size(); i++) {
      ioOut << rule << "---- " << one << " : " << int(i) + 1 << "\n";
      list[i]->Dump(ioOut);
      ioOut << rule;
    }
  };
  constexpr const char *kRule = "-----------------------\n", *kLongRule = "-----------------------------\n";
  each("TopoFace list", "Topo Face", kRule, _topoFaceList);
  each("Polygons list", "Polygon", kRule, _polygonList);
  each("Polygon points list", "Polygon point", kLongRule, _polygonPointList);
  ioOut << "---- Map Layer to TopoFace (" << int(_mapLayerToTopoFace.size()) << ") ----\n---- Map Face to TopoFace ("
        << int(_mapFaceToTopoFace.size()) << ") ----\n";
}

// ------------------------------------------------------------------ record

namespace {

/// One description of all fields, for writing and reading.
struct TopoRecord {
  QORVUXStream& stream;
  double size = 1;  // of the model, against that of the record
  // Must stay below size: members are initialized in the order of their declaration, and fields
  // takes size.
  QORRecordFields fields{stream, 1, false, nullptr, size};

  template <class Numbers>
  void Row(Numbers& ioNumbers) {
    fields.Each("", ioNumbers, [](QORRecordFields& ioNumber, auto& ioOne) { ioNumber("", ioOne); });
  }
  // The count comes first. On reading, resize leaves null entries, and these get an object before
  // they are described. On writing, the list keeps its size.
  template <class List, class Describe>
  void Each(List& ioList, Describe iDescribe) {
    int count = int(ioList.size());
    fields.IsReading() ? void(stream.ReadCount(count)) : stream.WriteLong(count);
    ioList.resize(size_t(count));
    for (auto& one : ioList) {
      if (!one) one = std::make_unique<typename List::value_type::element_type>();
      iDescribe(*one);
    }
  }
  template <class Triple>
  void Place(Triple& ioTriple) {
    fields.IsReading() ? void(stream.ReadPoint(ioTriple)) : stream.WritePoint(ioTriple);
  }
  // Brings a place from the size of the record to that of the model, about the origin: with size
  // 2, (1, 2, 3) becomes (2, 4, 6). Lengths get the size through fields, but ReadPoint is not told
  // of it. Directions such as _normal are not scaled.
  void Grow(QORMathPoint& ioPoint) const {
    if (fields.IsReading()) ioPoint = QORMathPoint() + size * (ioPoint - QORMathPoint());
  }
  void Describe(QORMLOTopoFace& ioFace) {
    short version = 1;
    fields("iVersion", version), Row(ioFace._layerIDs);
    fields.Each("", ioFace._layerOffsets, [](QORRecordFields& ioOffset, double& ioOne) { ioOffset.Length("", ioOne); });
    Row(ioFace._basePolygonIDs);
    fields("", ioFace._face), fields("", ioFace._baseLayer);
  }
  void Describe(QORMLOPolygon& ioPolygon) {
    short version = 2;
    // Recorded as an int, so the value goes through a local and back.
    int face = int(ioPolygon._topoFace);
    fields("iVersion", version), fields("", ioPolygon._type), fields("", face), fields("", ioPolygon._nextPolygon);
    fields("", ioPolygon._nextLayerPolygon), Row(ioPolygon._cornerIDs);
    fields("", ioPolygon._layerID);
    // On reading, version now holds that of the record. Version 1 ends before the ID, and asking
    // for it would consume data of the next polygon.
    if (version >= 2) fields("", ioPolygon._ID);
    ioPolygon._topoFace = face;
  }
  void Describe(QORMLOPolygonPoint& ioPoint) {
    short version = 4;
    int type = ioPoint._type;
    fields("iVersion", version), Place(ioPoint._baseCoord), Place(ioPoint._offsetCoord);
    Grow(ioPoint._baseCoord), Grow(ioPoint._offsetCoord);
    Place(ioPoint._normal), Place(ioPoint._tangent), Place(ioPoint._offsetNormal);
    // Edge and face come before the parameters because reading those needs the curve and the
    // surface. The use of _pFace below relies on Refuse not returning.
    fields("", ioPoint._pEdge), fields("", ioPoint._pFace);
    if (!ioPoint._pFace) stream.Refuse("a polygon point lies on no face");
    if (fields.IsReading()) {
      stream.ReadCrvParam(ioPoint._crvParam, ioPoint.GetPCurve());
      stream.ReadSurParam(ioPoint._surParam, ioPoint._pFace->GetSurface());
    } else {
      stream.WriteCrvParam(ioPoint._crvParam), stream.WriteSurParam(ioPoint._surParam);
    }
    // Older records have extra numbers here, nine before version 3 and one in version 3. They are
    // read and dropped so that the next fields line up. Writing uses version 4, so the loop does
    // not run then.
    for (int i = version < 3 ? 9 : version < 4 ? 1 : 0, tie; i > 0; i--) stream.ReadLong(tie);  // once there were more
    fields("", type), fields("", ioPoint._oriEdgeToLoop), fields("", ioPoint._oriPCurveToEdge);
    if (version >= 2) fields("", ioPoint._computingType);
    ioPoint._type = QORMLOPolygonPoint::Type(type);
  }
};

}  // namespace

void QORMLOTopoData::Stream(QORVUXStream& ioStream) const {
  // The descriptions take changeable references, so a copy is described and this object can stay
  // const.
  QORMLOTopoData copy(*this);
  TopoRecord record{ioStream};
  ioStream.WriteShort(2, "iVersion");
  auto describe = [&](auto& one) { record.Describe(one); };
  record.Each(copy._topoFaceList, describe), record.Each(copy._polygonList, describe);
  record.Each(copy._polygonPointList, describe);
  // The layer map follows as a count, then per layer its ID, the number of its faces and their
  // numbers. The numbers are narrowed to int, so they have to fit.
  ioStream.WriteLong(int(_mapLayerToTopoFace.size()));
  for (auto& [layer, faces] : _mapLayerToTopoFace) {
    ioStream.WriteLong(layer), ioStream.WriteLong(int(faces.size()));
    for (long long face : faces) ioStream.WriteLong(int(face));
  }
}

// Mirrors Stream step by step: version, three lists, layer map. Faces are appended to whatever the
// layer map holds, so the object should be empty beforehand. iModelSize scales places and lengths
// on the way in.
void QORMLOTopoData::Unstream(QORVUXStream& ioStream, double iModelSize) {
  TopoRecord record{ioStream, iModelSize};
  short version = 0;
  ioStream.ReadShort(version, "iVersion");
  if (version < 1 || version > 2) ioStream.Refuse("layers of this version cannot be read");
  auto describe = [&](auto& one) { record.Describe(one); };
  record.Each(_topoFaceList, describe), record.Each(_polygonList, describe), record.Each(_polygonPointList, describe);
  int layers = 0;
  ioStream.ReadCount(layers);
  for (int i = 0; i < layers; i++) {
    int layer = 0, count = 0, face = 0;
    ioStream.ReadLong(layer), ioStream.ReadCount(count);
    for (int k = 0; k < count; k++) ioStream.ReadLong(face), _mapLayerToTopoFace[layer].push_back(face);
  }
  if (version < 2) {  // pairs that nobody needs any more
    int pairs = 0, first = 0, second = 0;
    ioStream.ReadCount(pairs);
    for (int i = 0; i < pairs; i++) ioStream.ReadLong(first), ioStream.ReadLong(second);
  }
  // This map is not in the record. It points to the objects of _topoFaceList, so it is derived
  // once that list is read.
  for (auto& face : _topoFaceList)
    if (face->_face) _mapFaceToTopoFace[face->_face] = face.get();
}
