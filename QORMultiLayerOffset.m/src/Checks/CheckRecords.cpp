#include <algorithm>
#include <cmath>

#include "Base/Trace.h"
#include "Geometry/Factory.h"
#include "Maths/Boxes.h"
#include "QORCheckLayersRecords.h"
#include "Topology/Debug.h"
#include "Topology/Objects.h"
#include "Topology/RecordFields.h"

namespace {

unsigned TagOf(const QORGeometry* iObject) { return iObject ? iObject->GetPersistentTag() : 0; }

QORUnicodeString Identity(const QORUnicodeString& iOne, const QORUnicodeString& iOther) {
  const bool isLater = iOther < iOne;
  return (isLater ? iOne : iOther) + " <-> " + (isLater ? iOther : iOne);
}

template <class More>
void DescribeLayer(QORRecordFields& ioFields, QORLayerBodyData& ioLayer, More iDescribeMore) {
  ioFields.Block([&] {
    const short version = ioFields.Version("iVersion", 2);
    ioFields("LayerBody", ioLayer._LayerBody);
    ioFields("LayerName", ioLayer._LayerName);
    if (version >= 2) ioFields("LayerID", ioLayer._LayerID);
    iDescribeMore();
  });
}

// What became of each cell, without the numbers on the items: no check asks for them.
void DescribeJournal(QORRecordFields& ioFields, QORVar<QORVUXJournalList>& ioJournal) {
  struct Item {
    int type = QORVUXJournal::Keep;
    QORListPtrQORGeometry first, last;
  };
  std::vector<Item> items;
  if (!ioFields.IsReading() && ioJournal)
    for (QORVUXJournalItem* item : ioJournal->GetItems())
      items.push_back({item->GetType(), *item->GetFirstObjs(), *item->GetLastObjs()});
  ioFields.Each("Journal", items, [](QORRecordFields& ioItem, Item& ioOne) {
    ioItem("Type", ioOne.type);
    ioItem("First", ioOne.first);
    ioItem("Last", ioOne.last);
  });
  if (!ioFields.IsReading()) return;
  ioJournal = new QORVUXJournalList;
  for (const Item& item : items) ioJournal->Report(QORVUXJournal::Type(item.type), item.first, item.last);
}

// A body that shows something goes with what it shows.
void Remove(QORBody* iBody) {
  if (iBody && iBody->GetFactory()) iBody->GetFactory()->Remove(iBody);
}

// Of one size, in one place. What a record holds are copies, so neither addresses nor tags tell whether it is the same.
bool AreAlike(const QORMathBox& iOne, const QORMathBox& iOther, double iGap) {
  if (iOne.IsEmpty() || iOther.IsEmpty()) return iOne.IsEmpty() == iOther.IsEmpty();
  return iOne.GetLow().DistanceTo(iOther.GetLow()) <= iGap && iOne.GetHigh().DistanceTo(iOther.GetHigh()) <= iGap;
}

double Gap(QORBody* iBody) { return 2 * std::max(iBody->GetFactory()->GetResolution(), iBody->GetTolerance()); }

bool AreAlike(QORBody* iOne, QORBody* iOther) {
  if (!iOne || !iOther || iOne == iOther) return iOne == iOther;
  int one[4], other[4];
  iOne->GetNbCells(one[0], one[1], one[2], one[3]);
  iOther->GetNbCells(other[0], other[1], other[2], other[3]);
  if (!std::equal(one, one + 4, other)) return false;
  QORMathBox box, otherBox;
  iOne->GetBox(box), iOther->GetBox(otherBox);
  return AreAlike(box, otherBox, std::max(Gap(iOne), Gap(iOther)));
}

bool AreAlike(QORFace* iOne, QORFace* iOther) {
  if (!iOne || !iOther || iOne == iOther) return iOne == iOther;
  QORMathBox box, otherBox;
  iOne->GetBox(box), iOther->GetBox(otherBox);
  return AreAlike(box, otherBox, 2 * iOne->GetFactory()->GetResolution());
}

}  // namespace

const char* QORGetIntersectionTypeName(int iType) {
  static constexpr const char* kNames[] = {"Unknown",           "Face-Face Crossing", "Face-Face Tangent Contact",
                                           "Face-Edge Contact", "Edge-Edge Contact",  "Vertex-Face Contact",
                                           "Overlapping Faces"};
  return kNames[iType >= 0 && iType <= OverlappingFaces ? iType : 0];
}

// ------------------------------------------------------------------ what is checked

bool QORLayerBodyData::IsEqual(const QORLayerBodyData& iOther) const {
  return _LayerName == iOther._LayerName && AreAlike(_LayerBody, iOther._LayerBody);
}
void QORLayerBodyData::Dump(QORVUXOutput& ioOut) const {
  ioOut << "LayerBody[ " << TagOf(_LayerBody) << " ] LayerName = " << _LayerName;
  if (_LayerID != -1) ioOut << " ID = " << _LayerID;
  ioOut << "\n";
}
void QORLayerBodyData::Describe(QORRecordFields& ioFields) {
  DescribeLayer(ioFields, *this, [] {});
}

bool QORLayerBodyOffsetabilityData::IsEqual(const QORLayerBodyOffsetabilityData& iOther) const {
  return QORLayerBodyData::IsEqual(iOther) && _MaterialThickness == iOther._MaterialThickness;
}
void QORLayerBodyOffsetabilityData::Dump(QORVUXOutput& ioOut) const {
  QORLayerBodyData::Dump(ioOut);
  ioOut << " MaterialThickness = " << _MaterialThickness;
}
void QORLayerBodyOffsetabilityData::Describe(QORRecordFields& ioFields) {
  DescribeLayer(ioFields, *this, [&] { ioFields.Length("MaterialThickness", _MaterialThickness); });
}

bool QORLayerBodyCracksData::IsEqual(const QORLayerBodyCracksData& iOther) const {
  return QORLayerBodyData::IsEqual(iOther) && AreAlike(_InputLayerBody, iOther._InputLayerBody);
}
void QORLayerBodyCracksData::Dump(QORVUXOutput& ioOut) const {
  QORLayerBodyData::Dump(ioOut);
  ioOut << "InputLayerBody[ " << TagOf(_InputLayerBody) << " ]\n";
}
void QORLayerBodyCracksData::Describe(QORRecordFields& ioFields) {
  DescribeLayer(ioFields, *this, [&] {
    ioFields("InputLayerBody", _InputLayerBody);
    DescribeJournal(ioFields, _Journal);
  });
}

// ------------------------------------------------------------------ crossings

QORLayerIntersectionResultData::~QORLayerIntersectionResultData() {
  Remove(_IntersectingBody);
  Remove(_IntersectionBody);
}
long QORLayerIntersectionResultData::GetIntersectionBodies(QORBody*& oIntersecting, QORBody*& oIntersection) const {
  if (!_IntersectingBody || !_IntersectionBody) return E_FAIL;
  oIntersecting = _IntersectingBody, oIntersection = _IntersectionBody;
  return S_OK;
}
bool QORLayerIntersectionResultData::IsEqual(const QORLayerIntersectionResultData& iOther) const {
  return _IntersectionType == iOther._IntersectionType && AreAlike(_Face1, iOther._Face1) &&
         AreAlike(_Face2, iOther._Face2) && AreAlike(_IntersectionBody, iOther._IntersectionBody);
}
void QORLayerIntersectionResultData::Dump(QORVUXOutput& ioOut) const {
  ioOut << "F_" << TagOf(_Face1) << " intersects F_" << TagOf(_Face2) << " (type: " << _IntersectionType << ")\n";
}
void QORLayerIntersectionResultData::Describe(QORRecordFields& ioFields) {
  ioFields.Block([&] {
    bool hasBodies = _IntersectingBody && _IntersectionBody;
    ioFields.Version("iVersion", 1);
    ioFields("Face1", _Face1), ioFields("Face2", _Face2), ioFields("IntersectionType", _IntersectionType);
    ioFields("DebugBodiesExist", hasBodies);
    if (!hasBodies) return;
    QORBody *faces = _IntersectingBody, *place = _IntersectionBody;
    ioFields("IntersectingBody", faces), ioFields("IntersectionBody", place);
    _IntersectingBody = faces, _IntersectionBody = place;
  });
}

long QORCheckLayersIntersectionsResult::GetLayerBodies(QORBody*& oFirst, QORBody*& oSecond) const {
  if (!_Layer1._LayerBody || !_Layer2._LayerBody) return E_FAIL;
  oFirst = _Layer1._LayerBody, oSecond = _Layer2._LayerBody;
  return S_OK;
}
long QORCheckLayersIntersectionsResult::GetLayerNames(QORUnicodeString& oFirst, QORUnicodeString& oSecond) const {
  if (_Layer1._LayerName.IsEmpty() || _Layer2._LayerName.IsEmpty()) return E_FAIL;
  oFirst = _Layer1._LayerName, oSecond = _Layer2._LayerName;
  return S_OK;
}
long QORCheckLayersIntersectionsResult::GetLayerIds(int& oFirst, int& oSecond) const {
  oFirst = _Layer1._LayerID, oSecond = _Layer2._LayerID;
  return S_OK;
}
long QORCheckLayersIntersectionsResult::GetIntersectionData(
    QORListPtrQORIPGMLayerIntersectionResultData& ioData) const {
  for (QORLayerIntersectionResultData* data : _IntersectionData) ioData.Append(data);
  return _IntersectionData.empty() ? E_FAIL : S_OK;
}
QORUnicodeString QORCheckLayersIntersectionsResult::GetLayerNameIdentity() const {
  return Identity(_Layer1._LayerName, _Layer2._LayerName);
}
bool QORCheckLayersIntersectionsResult::IsEqual(const QORCheckLayersIntersectionsResult& iOther) const {
  return _Layer1.IsEqual(iOther._Layer1) && _Layer2.IsEqual(iOther._Layer2) &&
         _IntersectionData.size() == iOther._IntersectionData.size() &&
         std::is_permutation(_IntersectionData.begin(), _IntersectionData.end(), iOther._IntersectionData.begin(),
                             [](const auto& one, const auto& other) { return one->IsEqual(*other); });
}
void QORCheckLayersIntersectionsResult::Dump(QORVUXOutput& ioOut) const {
  ioOut << "Intersection between ";
  _Layer1.Dump(ioOut);
  ioOut << " and ";
  _Layer2.Dump(ioOut);
  ioOut << "\n  Intersection list:\n";
  for (const auto& data : _IntersectionData) ioOut << "    ", data->Dump(ioOut);
  ioOut << "\n";
}
void QORCheckLayersIntersectionsResult::Describe(QORRecordFields& ioFields) {
  ioFields.Block([&] {
    if (ioFields.Version("iVersion", 2) >= 2) {
      ioFields.Each("nbIntersections", _IntersectionData,
                    [](QORRecordFields& ioData, QORVar<QORLayerIntersectionResultData>& ioOne) {
                      if (!ioOne) ioOne = QORMakeCounted<QORLayerIntersectionResultData>();
                      ioOne->Describe(ioData);
                    });
    } else {  // one pair of faces, without its type
      auto data = QORMakeCounted<QORLayerIntersectionResultData>();
      ioFields("Face1", data->_Face1), ioFields("Face2", data->_Face2);
      _IntersectionData.push_back(data);
    }
    _Layer1.Describe(ioFields);
    _Layer2.Describe(ioFields);
  });
}

// ------------------------------------------------------------------ offsetability

namespace {

using Limits = std::vector<QORCheckLayersOffsetabilityResult::Limit>;

long SetLimit(Limits& ioLimits, QORFace* iFace, const QORMathPoint* iPoint, double iValue) {
  std::erase_if(ioLimits, [&](const auto& limit) { return limit.face == iFace; });
  if (!iPoint) return E_FAIL;
  ioLimits.push_back({iFace, *iPoint, iValue});
  return S_OK;
}

long GetLimit(const Limits& iLimits, QORFace* iFace, QORMathPoint*& oPoint, double& oValue) {
  oPoint = nullptr, oValue = 0;
  for (const auto& limit : iLimits)
    if (limit.face == iFace) return oPoint = new QORMathPoint(limit.point), oValue = limit.value, S_OK;
  return E_FAIL;
}

}  // namespace

long QORCheckLayersOffsetabilityResult::SetPositiveMaxOffsetPoint(QORFace* iFace, const QORMathPoint* iPoint,
                                                                  double iValue) {
  return SetLimit(_limits[0], iFace, iPoint, iValue);
}
long QORCheckLayersOffsetabilityResult::SetNegativeMaxOffsetPoint(QORFace* iFace, const QORMathPoint* iPoint,
                                                                  double iValue) {
  return SetLimit(_limits[1], iFace, iPoint, iValue);
}
long QORCheckLayersOffsetabilityResult::GetPositiveMaxOffsetPoint(QORFace* iFace, QORMathPoint*& oPoint,
                                                                  double& oValue) const {
  return GetLimit(_limits[0], iFace, oPoint, oValue);
}
long QORCheckLayersOffsetabilityResult::GetNegativeMaxOffsetPoint(QORFace* iFace, QORMathPoint*& oPoint,
                                                                  double& oValue) const {
  return GetLimit(_limits[1], iFace, oPoint, oValue);
}
bool QORCheckLayersOffsetabilityResult::IsEqual(const QORCheckLayersOffsetabilityResult& iOther) const {
  return _Layer.IsEqual(iOther._Layer) && _NonOffsetableFaces.Size() == iOther._NonOffsetableFaces.Size();
}
void QORCheckLayersOffsetabilityResult::Dump(QORVUXOutput& ioOut) const {
  _Layer.Dump(ioOut);
  QORkyvUtilDebug::DumpList(_NonOffsetableFaces, "NonOffsetableFaces", ioOut);
}
void QORCheckLayersOffsetabilityResult::Describe(QORRecordFields& ioFields) {
  ioFields.Block([&] {
    ioFields.Version("iVersion", 1);
    _Layer.Describe(ioFields);
    ioFields("", _NonOffsetableFaces);
  });
}

QORLayerOffsetabilityResultImpl::QORLayerOffsetabilityResultImpl(const QORCheckLayersOffsetabilityResult& iResult)
    : _body(iResult._Layer._LayerBody), _name(iResult._Layer._LayerName), _faces(iResult._NonOffsetableFaces) {
  for (QORFace* face : _faces)
    for (int side : {0, 1}) {
      QORMathPoint* point = nullptr;
      double value = 0;
      side ? iResult.GetNegativeMaxOffsetPoint(face, point, value)
           : iResult.GetPositiveMaxOffsetPoint(face, point, value);
      _points[side].Append(point);
      _values[side].Append(value);
    }
}
QORLayerOffsetabilityResultImpl::~QORLayerOffsetabilityResultImpl() {
  if (!_areHandedOver)
    for (const auto& points : _points)
      for (QORMathPoint* point : points) delete point;
}
long QORLayerOffsetabilityResultImpl::GetLayerBody(QORBody*& oBody) const {
  return _body ? (oBody = _body, S_OK) : E_FAIL;
}
long QORLayerOffsetabilityResultImpl::GetLayerName(QORUnicodeString& oName) const {
  return _name.IsEmpty() ? E_FAIL : (oName = _name, S_OK);
}
long QORLayerOffsetabilityResultImpl::GetNonOffsetableFaces(QORListPtrQORFace& oFaces,
                                                            QORListPtrQORMathPoint& oPositivePoints,
                                                            QORRawColldouble& oPositiveValues,
                                                            QORListPtrQORMathPoint& oNegativePoints,
                                                            QORRawColldouble& oNegativeValues) {
  oFaces = _faces;
  oPositivePoints = _points[0], oPositiveValues = _values[0];
  oNegativePoints = _points[1], oNegativeValues = _values[1];
  _areHandedOver = true;
  return S_OK;
}

// ------------------------------------------------------------------ cracks

bool QORCheckLayersCracksResult::IsEqual(const QORCheckLayersCracksResult& iOther) const {
  return _Layer.IsEqual(iOther._Layer) && _CrackType == iOther._CrackType &&
         _CrackEdges.Size() == iOther._CrackEdges.Size();
}
void QORCheckLayersCracksResult::Dump(QORVUXOutput& ioOut) const {
  ioOut << "Crack result : ";
  _Layer.Dump(ioOut);
  ioOut << "Number of edges : " << _CrackEdges.Size() << "\nCrack type : " << _CrackType << "\n";
}
void QORCheckLayersCracksResult::Describe(QORRecordFields& ioFields) {
  ioFields.Block([&] {
    ioFields.Version("iVersion", 1);
    _Layer.Describe(ioFields);
    ioFields("", _CrackType);
    ioFields("", _CrackEdges);
  });
}

// ------------------------------------------------------------------ what remains when the bodies are gone

QORCheckLayersIntersectionsResultData_Lite::QORCheckLayersIntersectionsResultData_Lite(
    const QORLayerIntersectionResultData* iData) {
  if (!iData) return;
  _Face1Tag = TagOf(iData->_Face1), _Face2Tag = TagOf(iData->_Face2);
  iData->GetIntersectionType(_IntersectionType);
}
void QORCheckLayersIntersectionsResultData_Lite::Dump(QORVUXOutput& ioOut) const {
  ioOut << "F_" << _Face1Tag << " intersects F_" << _Face2Tag << "\n";
}

QORLayerBodyIntersectionsData_Lite::QORLayerBodyIntersectionsData_Lite(const QORLayerBodyIntersectionsData* iLayer) {
  if (iLayer) _LayerBodyTag = TagOf(iLayer->_LayerBody), _LayerName = iLayer->_LayerName;
}
void QORLayerBodyIntersectionsData_Lite::Dump(QORVUXOutput& ioOut) const {
  ioOut << "LayerBody[ " << _LayerBodyTag << " ] LayerName = " << _LayerName;
}

QORCheckLayersIntersectionsResult_Lite::QORCheckLayersIntersectionsResult_Lite(
    const QORCheckLayersIntersectionsResult* iResult) {
  if (!iResult) return;
  _Layer1 = QORLayerBodyIntersectionsData_Lite(&iResult->_Layer1);
  _Layer2 = QORLayerBodyIntersectionsData_Lite(&iResult->_Layer2);
  for (QORLayerIntersectionResultData* data : iResult->_IntersectionData) _IntersectionData.emplace_back(data);
}
QORUnicodeString QORCheckLayersIntersectionsResult_Lite::GetLayerNameIdentity() const {
  return Identity(_Layer1._LayerName, _Layer2._LayerName);
}
void QORCheckLayersIntersectionsResult_Lite::Dump(QORVUXOutput& ioOut) const {
  ioOut << "Intersection between ";
  _Layer1.Dump(ioOut);
  ioOut << " and ";
  _Layer2.Dump(ioOut);
  ioOut << "\nIntersection list:\n";
  for (const auto& data : _IntersectionData) data.Dump(ioOut);
  ioOut << "\n";
}
