#pragma once
// What describes a laminate: its layers, what lies on each face of the skin, and finished layers for those who check
// them. Each can be made from its interface, which callers of other libraries hand in.
//
//   offset->AppendLayerInfo(QORMLOLayerInfoForMLR(2, "Outer ply", 0.25, 0, 0));
//   offset->AppendFaceInfo(QORMLOFaceLayeringInfo(face, layers, offsets, 1, 0, 0));  // the first one lies on the face
#include "Base/CellLists.h"
#include "Base/Collection.h"
#include "Base/ObjectModel.h"
#include "Base/Text.h"

class QORIPGMMLOFaceLayeringInfo;
class QORIPGMMLOLayerConnection;
class QORIPGMMLOLayerInfo;
class QORIPGMMLOLayerInfoForMLR;
class QORMathOBBCloud;
class QORRecordFields;
class QORVUXOutput;
class QORVUXStream;

/// A layer of the laminate.
class QORExport QORMLOLayerInfoForMLR : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORMLOLayerInfoForMLR);
  QORVUXDeclarePool(QORMLOLayerInfoForMLR);

 public:
  QORMLOLayerInfoForMLR() = default;
  QORMLOLayerInfoForMLR(int iLayerID, QORUnicodeString iName, double iThickness, unsigned char iDoNotMesh,
                        unsigned char iIsIndependent);
  QORMLOLayerInfoForMLR(const QORIPGMMLOLayerInfoForMLR& iLayer);
  int GetLayerID() const { return _id; }  // from 1, one for each layer
  void GetLayerName(QORUnicodeString& oName) const { oName = _name; }
  double GetLayerThickness() const { return _thickness; }  // of its material: at a bend others end half of it away
  unsigned char DoNotMesh() const { return _doNotMesh; }   // 1: it gets no result
  unsigned char IsIndependent() const { return _isIndependent; }  // 1: its result is its part of the skin, unmoved

  void Dump(QORVUXOutput& ioOut) const;
  void Stream(QORVUXStream& ioStream) const;
  void Unstream(QORVUXStream& ioStream, QORGeoFactory& iFactory);
  void Describe(QORRecordFields& ioFields);

 private:
  int _id = 0;
  QORUnicodeString _name;
  double _thickness = 0;
  unsigned char _doNotMesh = 0, _isIndependent = 0;
};

/// What lies on a face: its layers in their order, along the oriented normal of the face, and how far each one is from
/// the one before it. Those before the base have negative offsets.
class QORExport QORMLOFaceLayeringInfo : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORMLOFaceLayeringInfo);
  QORVUXDeclarePool(QORMLOFaceLayeringInfo);

 public:
  QORMLOFaceLayeringInfo() = default;
  QORMLOFaceLayeringInfo(QORFace* iFace, const QORRawCollint& iLayerIDs, const QORRawColldouble& iOffsets,
                         int iBaseLayerID, unsigned char iIsBaseErased, unsigned char iIsBaseWithoutProperty);
  QORMLOFaceLayeringInfo(const QORIPGMMLOFaceLayeringInfo& iFace);
  QORFace* GetFace() const { return _face; }
  void GetLayerIDList(QORRawCollint& oLayerIDs) const { oLayerIDs = _layerIDs; }
  void GetLayerOffsetList(QORRawColldouble& oOffsets) const { oOffsets = _offsets; }
  int GetBaseLayerID() const { return _base; }  // position of the layer that lies on the face itself, from 1
  unsigned char IsBaseLayerErased() const { return _isBaseErased; }
  unsigned char IsBaseWithoutProperty() const { return _isBaseWithoutProperty; }  // the face itself is no layer
  bool IsEqual(const QORMLOFaceLayeringInfo& iOther) const;                       // the same lies on the same face

  void Dump(QORVUXOutput& ioOut) const;
  void Stream(QORVUXStream& ioStream) const;
  void Unstream(QORVUXStream& ioStream, QORGeoFactory& iFactory);
  void Describe(QORRecordFields& ioFields);

 private:
  QORFace* _face = nullptr;
  QORRawCollint _layerIDs;
  QORRawColldouble _offsets;
  int _base = 0;
  unsigned char _isBaseErased = 0, _isBaseWithoutProperty = 0;
};

/// Two layers of different faces that go on in each other: the source follows the target.
class QORExport QORMLOLayerConnection : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORMLOLayerConnection);
  QORVUXDeclarePool(QORMLOLayerConnection);

 public:
  QORMLOLayerConnection() = default;
  QORMLOLayerConnection(int iSourceLayerID, int iTargetLayerID) : _source(iSourceLayerID), _target(iTargetLayerID) {}
  QORMLOLayerConnection(const QORIPGMMLOLayerConnection& iConnection);
  int GetSourceLayerID() const { return _source; }
  int GetTargetLayerID() const { return _target; }

  void Dump(QORVUXOutput& ioOut) const;
  void Stream(QORVUXStream& ioStream) const;
  void Unstream(QORVUXStream& ioStream, QORGeoFactory& iFactory);
  void Describe(QORRecordFields& ioFields);

 private:
  int _source = 0, _target = 0;
};

/// A finished layer, for its checks and for who proposes how finely to sample.
class QORExport QORMLOLayerInfo : public QORVUXVirtual {
  QORVUXDeclareMetaClass(QORMLOLayerInfo);
  QORVUXDeclarePool(QORMLOLayerInfo);

 public:
  QORMLOLayerInfo() = default;
  QORMLOLayerInfo(QORBody* iBody, QORUnicodeString iName, double iMaterialThickness);
  QORMLOLayerInfo(const QORIPGMMLOLayerInfo& iLayer);
  QORBody* GetLayerBody() const { return _body; }
  QORUnicodeString GetLayerName() const { return _name; }
  double GetMaterialThickness() const { return _thickness; }
  double GetMaxOffsetValue() const { return _mostOffset; }
  void SetMaxOffsetValue(double iValue) { _mostOffset = iValue; }
  void AddToOBBCloud(QORMathOBBCloud& ioCloud) const;  // boxes of its faces

  void Dump(QORVUXOutput& ioOut) const;
  void Stream(QORVUXStream& ioStream) const;
  void Unstream(QORVUXStream& ioStream, QORGeoFactory& iFactory);
  void Describe(QORRecordFields& ioFields);

 private:
  QORBody* _body = nullptr;
  QORUnicodeString _name;
  double _thickness = 0, _mostOffset = 0;
};

// New records, the caller's; null without a face or body.
QORExport QORMLOLayerInfoForMLR* QORCreateMLOLayerInfoForMLR(int iLayerID, QORUnicodeString iName, double iThickness,
                                                             unsigned char iDoNotMesh, unsigned char iIsIndependent);
QORExport QORMLOFaceLayeringInfo* QORCreateMLOFaceLayeringInfo(QORFace* iFace, const QORRawCollint& iLayerIDs,
                                                               const QORRawColldouble& iOffsets, int iBaseLayerID,
                                                               unsigned char iIsBaseErased,
                                                               unsigned char iIsBaseWithoutProperty);
QORExport QORMLOLayerConnection* QORCreateMLOLayerConnection(int iSourceLayerID, int iTargetLayerID);
QORExport QORMLOLayerInfo* QORCreateMLOLayerInfo(QORBody* iBody, const QORUnicodeString& iName,
                                                 double iMaterialThickness);
