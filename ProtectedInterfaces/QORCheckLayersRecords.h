#pragma once
// What a check of layers is given and what it finds.
#include <vector>

#include "Base/CellLists.h"
#include "Base/ObjectModel.h"
#include "Base/Text.h"
#include "Maths/PointVector.h"
#include "Topology/Body.h"
#include "Topology/JournalList.h"

class QORCheckLayersIntersectionsResult;
class QORLayerIntersectionResultData;
class QORLayerOffsetabilityResultImpl;
class QORRecordFields;
class QORVUXOutput;

// What callers of other libraries see.
using QORIPGMLayerIntersectionResultData = QORLayerIntersectionResultData;
using QORIPGMLayerIntersectionResult = QORCheckLayersIntersectionsResult;
using QORIPGMLayerOffsetabilityResult = QORLayerOffsetabilityResultImpl;
QORDeclareListPtr(QORIPGMLayerIntersectionResultData);
QORDeclareListPtr(QORIPGMLayerIntersectionResult);
QORDeclareListPtr(QORIPGMLayerOffsetabilityResult);
QORDeclareListPtr(QORMathPoint);

/// A new object that only this handle counts.
template <class T>
QORVar<T> QORMakeCounted() {
  T* const object = new T;
  QORVar<T> handle(object);
  object->Release();  // the first reference is that of who made it
  return handle;
}

/// How two faces of different layers meet.
enum LayersIntersectionType {
  UnknownIntersection = 0,
  FaceFaceCrossing = 1,
  FaceFaceTangentContact = 2,
  FaceEdgeContact = 3,
  EdgeEdgeContact = 4,
  VertexFaceContact = 5,
  OverlappingFaces = 6
};
QORExport const char* QORGetIntersectionTypeName(int iType);  // "Face-Face Crossing"; "Unknown" for what is none

// ------------------------------------------------------------------ what is checked

/// A layer.
struct QORExport QORLayerBodyData {
  QORBody* _LayerBody = nullptr;
  QORUnicodeString _LayerName;
  int _LayerID = -1;  // none was given

  bool IsEqual(const QORLayerBodyData& iOther) const;  // the identifier does not count
  void Dump(QORVUXOutput& ioOut) const;
  void Describe(QORRecordFields& ioFields);
};

struct QORExport QORLayerBodyIntersectionsData : QORLayerBodyData {};

struct QORExport QORLayerBodyOffsetabilityData : QORLayerBodyData {
  double _MaterialThickness = 1;

  bool IsEqual(const QORLayerBodyOffsetabilityData& iOther) const;
  void Dump(QORVUXOutput& ioOut) const;
  void Describe(QORRecordFields& ioFields);
};

/// A layer with what it was before an operation, and that operation's history.
struct QORExport QORLayerBodyCracksData : QORLayerBodyData {
  QORBody* _InputLayerBody = nullptr;
  QORVar<QORVUXJournalList> _Journal;

  bool IsEqual(const QORLayerBodyCracksData& iOther) const;
  void Dump(QORVUXOutput& ioOut) const;
  void Describe(QORRecordFields& ioFields);
};

// ------------------------------------------------------------------ what is found

/// One place where two faces meet. Its bodies show it and go with it.
class QORExport QORLayerIntersectionResultData : public QORBaseUnknown {
 public:
  ~QORLayerIntersectionResultData() override;
  long GetIntersectionBodies(QORBody*& oIntersecting, QORBody*& oIntersection) const;  // E_FAIL unless both are there
  long GetIntersectionType(int& oType) const { return oType = _IntersectionType, S_OK; }
  QORBody* GetIntersectingBody() const { return _IntersectingBody; }  // both faces
  QORBody* GetIntersectionBody() const { return _IntersectionBody; }  // where they meet
  void SetIntersectionType(int iType) { _IntersectionType = iType; }
  void SetIntersectingBody(QORBody* iBody) { _IntersectingBody = iBody; }  // taken over, like the next one
  void SetIntersectionBody(QORBody* iBody) { _IntersectionBody = iBody; }
  bool IsEqual(const QORLayerIntersectionResultData& iOther) const;  // the same faces, met alike
  using QORBaseUnknown::IsEqual;
  void Dump(QORVUXOutput& ioOut) const;
  void Describe(QORRecordFields& ioFields);

  QORFace *_Face1 = nullptr, *_Face2 = nullptr;  // in the order of the layers

 private:
  int _IntersectionType = UnknownIntersection;
  QORWatched<QORBody> _IntersectingBody, _IntersectionBody;
};

/// All places where two layers meet. The first is the one whose name sorts later.
class QORExport QORCheckLayersIntersectionsResult : public QORBaseUnknown {
 public:
  using Places = std::vector<QORVar<QORLayerIntersectionResultData>>;

  long GetLayerBodies(QORBody*& oFirst, QORBody*& oSecond) const;                        // E_FAIL unless both are there
  long GetLayerNames(QORUnicodeString& oFirst, QORUnicodeString& oSecond) const;         // E_FAIL when one is empty
  long GetLayerIds(int& oFirst, int& oSecond) const;                                     // -1: none was given
  long GetIntersectionData(QORListPtrQORIPGMLayerIntersectionResultData& ioData) const;  // E_FAIL when there is none
  QORUnicodeString GetLayerNameIdentity() const;  // "B <-> A", whichever comes first
  bool IsEqual(const QORCheckLayersIntersectionsResult& iOther) const;
  using QORBaseUnknown::IsEqual;
  void Dump(QORVUXOutput& ioOut) const;
  void Describe(QORRecordFields& ioFields);

  QORLayerBodyIntersectionsData _Layer1, _Layer2;
  Places _IntersectionData;
};

/// The faces of a layer that cannot move by half its thickness, with the places that forbid it.
class QORExport QORCheckLayersOffsetabilityResult {
 public:
  /// How far a surface can move on one side, and where that ends.
  struct Limit {
    QORFace* face;
    QORMathPoint point;
    double value;  // negative on the negative side
  };
  long SetPositiveMaxOffsetPoint(QORFace* iFace, const QORMathPoint* iPoint, double iValue);
  long SetNegativeMaxOffsetPoint(QORFace* iFace, const QORMathPoint* iPoint, double iValue);
  // E_FAIL when the face has none; the point is the caller's.
  long GetPositiveMaxOffsetPoint(QORFace* iFace, QORMathPoint*& oPoint, double& oValue) const;
  long GetNegativeMaxOffsetPoint(QORFace* iFace, QORMathPoint*& oPoint, double& oValue) const;
  bool IsEqual(const QORCheckLayersOffsetabilityResult& iOther) const;  // the same layer, as many faces
  void Dump(QORVUXOutput& ioOut) const;
  void Describe(QORRecordFields& ioFields);

  QORLayerBodyOffsetabilityData _Layer;
  QORListPtrQORFace _NonOffsetableFaces;
  bool _ThickPlusOffsetable = false;  // the whole layer could be moved to both sides; see QORCheckLayersOpe
  unsigned _ThickPlusErrorId = 0;     // why not
  QORUnicodeString _ThickPlusErrorMessage;

 private:
  std::vector<Limit> _limits[2];  // positive, negative
};

/// A tear in a layer, or a face that is gone.
struct QORExport QORCheckLayersCracksResult {
  enum Type { ClosedCrack = 1, OpenCrack = 2, MissingFace = 3 };
  QORCheckLayersCracksResult() {}

  bool IsEqual(const QORCheckLayersCracksResult& iOther) const;  // the same layer, of one type, as many edges
  void Dump(QORVUXOutput& ioOut) const;
  void Describe(QORRecordFields& ioFields);

  QORLayerBodyCracksData _Layer;
  int _CrackType = ClosedCrack;
  QORListPtrQOREdge _CrackEdges;    // of the layer; round the hole that a missing face has left
  QORFace* _MissingFace = nullptr;  // of the layer before
};

// ------------------------------------------------------------------ what remains when the bodies are gone

struct QORExport QORCheckLayersIntersectionsResultData_Lite {
  QORCheckLayersIntersectionsResultData_Lite() = default;
  explicit QORCheckLayersIntersectionsResultData_Lite(const QORLayerIntersectionResultData* iData);
  void Dump(QORVUXOutput& ioOut) const;
  unsigned _Face1Tag = 0, _Face2Tag = 0;
  int _IntersectionType = UnknownIntersection;
};

struct QORExport QORLayerBodyIntersectionsData_Lite {
  QORLayerBodyIntersectionsData_Lite() = default;
  explicit QORLayerBodyIntersectionsData_Lite(const QORLayerBodyIntersectionsData* iLayer);
  void Dump(QORVUXOutput& ioOut) const;
  unsigned _LayerBodyTag = 0;
  QORUnicodeString _LayerName;
};

struct QORExport QORCheckLayersIntersectionsResult_Lite {
  QORCheckLayersIntersectionsResult_Lite() = default;
  explicit QORCheckLayersIntersectionsResult_Lite(const QORCheckLayersIntersectionsResult* iResult);
  QORUnicodeString GetLayerNameIdentity() const;
  void Dump(QORVUXOutput& ioOut) const;
  QORLayerBodyIntersectionsData_Lite _Layer1, _Layer2;
  std::vector<QORCheckLayersIntersectionsResultData_Lite> _IntersectionData;
};

// ------------------------------------------------------------------ for callers of other libraries

/// What forbids a layer to move; lists of one length, null and 0 where a face has no limit on that side.
class QORExport QORLayerOffsetabilityResultImpl : public QORBaseUnknown {
 public:
  explicit QORLayerOffsetabilityResultImpl(const QORCheckLayersOffsetabilityResult& iResult);
  ~QORLayerOffsetabilityResultImpl() override;
  QORLayerOffsetabilityResultImpl(const QORLayerOffsetabilityResultImpl&) = delete;
  long GetLayerBody(QORBody*& oBody) const;          // E_FAIL when there is none
  long GetLayerName(QORUnicodeString& oName) const;  // the same
  /// From the first call on the points are the caller's.
  long GetNonOffsetableFaces(QORListPtrQORFace& oFaces, QORListPtrQORMathPoint& oPositivePoints,
                             QORRawColldouble& oPositiveValues, QORListPtrQORMathPoint& oNegativePoints,
                             QORRawColldouble& oNegativeValues);

 private:
  QORBody* _body;
  QORUnicodeString _name;
  QORListPtrQORFace _faces;
  QORListPtrQORMathPoint _points[2];
  QORRawColldouble _values[2];
  bool _areHandedOver = false;
};
