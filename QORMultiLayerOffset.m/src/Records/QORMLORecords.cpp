/*
 * Records that carry layers, the layering of faces, connections and finished layers as streamable
 * objects. A record is made from plain values or copied out of its QORIPGM counterpart. One
 * Describe method per record lists its fields, and the Write and Read helpers run it for Stream
 * and Unstream, so the order of calls in Describe is the order of the data in the stream. The
 * QORCreate functions at the end make records with new and keep no hold on them.
 */
#include "QORMLORecords.h"

#include "Base/Trace.h"
#include "Maths/Boxes.h"
#include "QORIPGMLayerRecords.h"
#include "Topology/Objects.h"
#include "Topology/RecordFields.h"
#include "Topology/ShapeUtilities.h"

QORVUXImplementMetaClass(QORMLOLayerInfoForMLR, QORVUXVirtual);
QORVUXImplementMetaClass(QORMLOFaceLayeringInfo, QORVUXVirtual);
QORVUXImplementMetaClass(QORMLOLayerConnection, QORVUXVirtual);
QORVUXImplementMetaClass(QORMLOLayerInfo, QORVUXVirtual);

namespace {

short version = 1;  // of all records

// The field is described as a bool, so a flag of 4 goes out as true and comes back as 1. The
// assignment back serves reading; on writing it lands in the copy that Write makes.
void DescribeFlag(QORRecordFields& ioFields, unsigned char& ioFlag) {
  bool isOn = ioFlag;
  ioFields("", isOn);
  ioFlag = isOn;
}

// The values pass through a std::vector, and the array is rebuilt from it with the length that
// Each left. This happens in both directions; on writing the array gets its own values back.
template <class Array, class Describe>
void DescribeArray(QORRecordFields& ioFields, Array& ioArray, Describe iDescribe) {
  std::vector values(ioArray.begin(), ioArray.end());
  ioFields.Each("", values, iDescribe);
  ioArray = Array(values.data(), int(values.size()));
}

// Describe takes its fields by changeable reference and cannot run on a const record. A temporary
// copy is described instead, so iRecord stays as it is.
template <class Record>
void Write(const Record& iRecord, QORVUXStream& ioStream) {
  QORRecordFields fields(ioStream);
  Record(iRecord).Describe(fields);
}

template <class Record>
void Read(Record& ioRecord, QORVUXStream& ioStream) {
  QORRecordFields fields(ioStream);
  ioRecord.Describe(fields);
}

}  // namespace

// ------------------------------------------------------------------ a layer

QORMLOLayerInfoForMLR::QORMLOLayerInfoForMLR(int iLayerID, QORUnicodeString iName, double iThickness,
                                             unsigned char iDoNotMesh, unsigned char iIsIndependent)
    : _id(iLayerID),
      _name(std::move(iName)),
      _thickness(iThickness),
      _doNotMesh(iDoNotMesh),
      _isIndependent(iIsIndependent) {}

QORMLOLayerInfoForMLR::QORMLOLayerInfoForMLR(const QORIPGMMLOLayerInfoForMLR& iLayer)
    : _id(iLayer.GetLayerID()),
      _thickness(iLayer.GetLayerThickness()),
      _doNotMesh(iLayer.DoNotMesh()),
      _isIndependent(iLayer.IsIndependent()) {
  // GetLayerName hands the name over through its parameter, so _name starts out empty and is
  // filled here instead of in the initializer list.
  iLayer.GetLayerName(_name);
}

// The sequence of calls is the format: moving, adding or dropping one makes existing records
// unreadable. The thickness goes through Length because it is a measure, unlike the ID.
void QORMLOLayerInfoForMLR::Describe(QORRecordFields& ioFields) {
  // Reading overwrites this value, so a local is passed instead of the version that the records
  // share.
  short written = version;
  ioFields("iVersion", written), ioFields("", _id), ioFields("LayerName", _name);
  ioFields.Length("", _thickness);
  DescribeFlag(ioFields, _doNotMesh), DescribeFlag(ioFields, _isIndependent);
}

void QORMLOLayerInfoForMLR::Dump(QORVUXOutput& ioOut) const {
  ioOut << "QORMLOLayerInfoForMLR\n -- Layer ID : " << _id << "\n -- Layer name : " << _name
        << "\n -- Layer thickness : " << _thickness << "\n";
  // A flag gives a line when it is set; a missing line means that it is off.
  if (_doNotMesh) ioOut << " -- Do not mesh\n";
  if (_isIndependent) ioOut << " -- Is independent\n";
}

void QORMLOLayerInfoForMLR::Stream(QORVUXStream& ioStream) const { Write(*this, ioStream); }
// The factory stays unused because Read fills this object in place.
void QORMLOLayerInfoForMLR::Unstream(QORVUXStream& ioStream, QORGeoFactory&) { Read(*this, ioStream); }

// ------------------------------------------------------------------ a face

QORMLOFaceLayeringInfo::QORMLOFaceLayeringInfo(QORFace* iFace, const QORRawCollint& iLayerIDs,
                                               const QORRawColldouble& iOffsets, int iBaseLayerID,
                                               unsigned char iIsBaseErased, unsigned char iIsBaseWithoutProperty)
    : _face(iFace),
      _layerIDs(iLayerIDs),
      _offsets(iOffsets),
      _base(iBaseLayerID),
      _isBaseErased(iIsBaseErased),
      _isBaseWithoutProperty(iIsBaseWithoutProperty) {}

// Faces are compared by address, not by shape, and no tolerance is applied to the offsets.
bool QORMLOFaceLayeringInfo::IsEqual(const QORMLOFaceLayeringInfo& iOther) const {
  return _face == iOther._face && _layerIDs == iOther._layerIDs && _offsets == iOther._offsets &&
         _base == iOther._base && _isBaseErased == iOther._isBaseErased &&
         _isBaseWithoutProperty == iOther._isBaseWithoutProperty;
}

void QORMLOFaceLayeringInfo::Describe(QORRecordFields& ioFields) {
  short written = version;
  ioFields("iVersion", written), ioFields("", _face);
  // IDs and offsets are two arrays, one after the other. An offset belongs to the layer ID at the
  // same position, so both must keep their order.
  DescribeArray(ioFields, _layerIDs, [](QORRecordFields& ioField, int& ioID) { ioField("", ioID); });
  DescribeArray(ioFields, _offsets, [](QORRecordFields& ioField, double& ioOffset) { ioField.Length("", ioOffset); });
  ioFields("", _base);
  DescribeFlag(ioFields, _isBaseErased), DescribeFlag(ioFields, _isBaseWithoutProperty);
}

void QORMLOFaceLayeringInfo::Dump(QORVUXOutput& ioOut) const {
  ioOut << "QORMLOFaceLayeringInfo\n";
  if (_face) ioOut << " -- Face tag : " << _face->GetPersistentTag() << "\n";
  // The number of layers is taken from the offsets, not from the layer IDs.
  ioOut << " -- Number of layers : " << _offsets.Size() << "\n -- BaseLayerID : " << _base << "\n";
  if (_isBaseErased) ioOut << " -- Base layer erased: \n";
  if (_isBaseWithoutProperty) ioOut << " -- Base without property: \n";
}

void QORMLOFaceLayeringInfo::Stream(QORVUXStream& ioStream) const { Write(*this, ioStream); }
void QORMLOFaceLayeringInfo::Unstream(QORVUXStream& ioStream, QORGeoFactory&) { Read(*this, ioStream); }

QORMLOFaceLayeringInfo::QORMLOFaceLayeringInfo(const QORIPGMMLOFaceLayeringInfo& iFace)
    : _face(iFace.GetFace()),
      _base(iFace.GetBaseLayerID()),
      _isBaseErased(iFace.IsBaseLayerErased()),
      _isBaseWithoutProperty(iFace.IsBaseWithoutProperty()) {
  // Both lists come through output parameters, so they are fetched once the members exist.
  iFace.GetLayerIDList(_layerIDs);
  iFace.GetLayerOffsetList(_offsets);
}

// ------------------------------------------------------------------ a connection

QORMLOLayerConnection::QORMLOLayerConnection(const QORIPGMMLOLayerConnection& iConnection)
    : QORMLOLayerConnection(iConnection.GetSourceLayerID(), iConnection.GetTargetLayerID()) {}

// Both ends are plain layer IDs, so a connection can be read before the layers it names.
void QORMLOLayerConnection::Describe(QORRecordFields& ioFields) {
  short written = version;
  ioFields("iVersion", written), ioFields("", _source), ioFields("", _target);
}

void QORMLOLayerConnection::Dump(QORVUXOutput& ioOut) const {
  ioOut << "QORMLOLayerConnection\n -- Source Layer ID : " << _source << "\n -- Target Layer ID : " << _target << "\n";
}

void QORMLOLayerConnection::Stream(QORVUXStream& ioStream) const { Write(*this, ioStream); }
void QORMLOLayerConnection::Unstream(QORVUXStream& ioStream, QORGeoFactory&) { Read(*this, ioStream); }

// ------------------------------------------------------------------ a finished layer

QORMLOLayerInfo::QORMLOLayerInfo(QORBody* iBody, QORUnicodeString iName, double iMaterialThickness)
    : _body(iBody), _name(std::move(iName)), _thickness(iMaterialThickness) {}

QORMLOLayerInfo::QORMLOLayerInfo(const QORIPGMMLOLayerInfo& iLayer)
    : QORMLOLayerInfo(iLayer.GetLayerBody(), iLayer.GetLayerName(), iLayer.GetMaterialThickness()) {
  // A delegating constructor cannot initialize further members, so the greatest offset is set in
  // the body. Records made from plain values keep the default of _mostOffset.
  _mostOffset = iLayer.GetMaxOffsetValue();
}

// Cells of dimension 2 are the faces. The unique_ptr deletes the table that GetCellTable hands
// out. Without a body, or without a table, the cloud is left as it is.
void QORMLOLayerInfo::AddToOBBCloud(QORMathOBBCloud& ioCloud) const {
  const std::unique_ptr<QORCellHashTable> faces(_body ? _body->GetCellTable(2) : nullptr);
  if (faces) QORGMLumoShapeUtilities::ComputeOBBCloudFromCellHT(*faces, ioCloud);
}

void QORMLOLayerInfo::Describe(QORRecordFields& ioFields) {
  short written = version;
  ioFields("iVersion", written), ioFields("", _body), ioFields("LayerName", _name);
  ioFields.Length("", _thickness), ioFields.Length("", _mostOffset);
}

void QORMLOLayerInfo::Dump(QORVUXOutput& ioOut) const {
  ioOut << "QORMLOLayerInfo\n";
  if (_body) ioOut << "LayerBody : " << _body->GetPersistentTag() << "\n";
  ioOut << "LayerName : " << _name << "\nMaterialThickness : " << _thickness << "\nMaxOffsetValue : " << _mostOffset
        << "\n";
}

void QORMLOLayerInfo::Stream(QORVUXStream& ioStream) const { Write(*this, ioStream); }
void QORMLOLayerInfo::Unstream(QORVUXStream& ioStream, QORGeoFactory&) { Read(*this, ioStream); }

// ------------------------------------------------------------------ making them

QORMLOLayerInfoForMLR* QORCreateMLOLayerInfoForMLR(int iLayerID, QORUnicodeString iName, double iThickness,
                                                   unsigned char iDoNotMesh, unsigned char iIsIndependent) {
  return new QORMLOLayerInfoForMLR(iLayerID, std::move(iName), iThickness, iDoNotMesh, iIsIndependent);
}

QORMLOFaceLayeringInfo* QORCreateMLOFaceLayeringInfo(QORFace* iFace, const QORRawCollint& iLayerIDs,
                                                     const QORRawColldouble& iOffsets, int iBaseLayerID,
                                                     unsigned char iIsBaseErased,
                                                     unsigned char iIsBaseWithoutProperty) {
  // Callers have to expect null when there is no face. The functions for layers and connections
  // have no such case.
  if (!iFace) return nullptr;
  return new QORMLOFaceLayeringInfo(iFace, iLayerIDs, iOffsets, iBaseLayerID, iIsBaseErased, iIsBaseWithoutProperty);
}

QORMLOLayerConnection* QORCreateMLOLayerConnection(int iSourceLayerID, int iTargetLayerID) {
  return new QORMLOLayerConnection(iSourceLayerID, iTargetLayerID);
}

QORMLOLayerInfo* QORCreateMLOLayerInfo(QORBody* iBody, const QORUnicodeString& iName, double iMaterialThickness) {
  // As with faces, a missing body gives null instead of a record without geometry.
  return iBody ? new QORMLOLayerInfo(iBody, iName, iMaterialThickness) : nullptr;
}
