/*
 * Attaches debug data to faces, bodies and polygon points, for those who look into a case. An
 * attribute built on QORMLODebugAttr puts itself on its cell or body as it is constructed. The
 * input attribute holds copies of the layering of a face and of the layers, and goes to and from a
 * stream through one Describe; the output and isolation attributes report that they are not
 * streamable. The polygon point attribute takes over ids and coordinates from a point in
 * SetPolygonPoint, and its Dump prints from these without going back to the point.
 */
#include "Base/Error.h"
#include "Base/Trace.h"
#include "MultiLayer/DebugAttributes.h"
#include "MultiLayer/TopoData.h"
#include "Topology/Objects.h"
#include "Topology/RecordFields.h"

QORVUXImplementMetaClass(QORMLODebugAttr, QORVUXStreamAttribute);
QORVUXImplementMetaClass(QORMLOTopoBuilderInputDebugAttr, QORMLODebugAttr);
QORVUXImplementMetaClass(QORMLOTopoBuilderOutputDebugAttr, QORMLODebugAttr);
QORVUXImplementMetaClass(QORMLOIssueIsolationDebugAttr, QORMLODebugAttr);
// These three are registered as stream attributes, though two of them answer false in
// IsStreamable; the polygon point below is a plain attribute.
QORImplementAttribute(QORMLOTopoBuilderInputDebugAttr, QORVUXStreamAttribute);
QORImplementAttribute(QORMLOTopoBuilderOutputDebugAttr, QORVUXStreamAttribute);
QORImplementAttribute(QORMLOIssueIsolationDebugAttr, QORVUXStreamAttribute);
QORVUXImplementMetaClass(QORMLOPolygonPointAttribute, QORVUXAttribute);
QORImplementAttribute(QORMLOPolygonPointAttribute, QORVUXAttribute);

// Attaching happens here, so whoever creates such an attribute with new has no further step to
// take.
QORMLODebugAttr::QORMLODebugAttr(QORGeometry* iCellOrBody) { QORVUXCheck(iCellOrBody)->PutAttribute(this); }

// ------------------------------------------------------------------ what lies on a face

QORMLOTopoBuilderInputDebugAttr::QORMLOTopoBuilderInputDebugAttr(const QORMLOFaceLayeringInfo& iFace,
                                                                 const std::vector<QORMLOLayerInfoForMLR>& iLayers)
    : QORMLODebugAttr(iFace.GetFace()), _face(iFace), _layers(iLayers) {}

// The first layer with this id gives the name. If there is none, ioName keeps what the caller put
// in, so it should be preset.
void QORMLOTopoBuilderInputDebugAttr::GetLayerName(int iLayerID, QORUnicodeString& ioName) const {
  for (const QORMLOLayerInfoForMLR& layer : _layers)
    if (layer.GetLayerID() == iLayerID) return layer.GetLayerName(ioName);
}

void QORMLOTopoBuilderInputDebugAttr::Dump(QORVUXOutput& ioOut) const {
  if (_face.GetFace()) _face.Dump(ioOut);
}

// One description for both directions. In writing, hasFace tells whether the layering follows; in
// reading, the recorded flag replaces it before it is tested.
void QORMLOTopoBuilderInputDebugAttr::Describe(QORRecordFields& ioFields) {
  short version = 1;
  bool hasFace = _face.GetFace();
  ioFields("QORMLOTopoBuilderInputDebugAttr", version);
  // Has to come before the other fields, whose layout depends on the version.
  if (version != 1) ioFields.Refuse("its layering attribute is newer than this library");
  ioFields("", hasFace);
  if (hasFace) _face.Describe(ioFields);
  // The layers follow with or without a face, so a reader must expect them in both cases.
  ioFields.Each("", _layers, [](QORRecordFields& ioRecord, auto& ioLayer) { ioLayer.Describe(ioRecord); });
}

// Describe may change its object, which a const method cannot allow on itself, so a copy is
// described. It starts from the default constructor, not from the one that attaches to a face, and
// then takes over both members.
void QORMLOTopoBuilderInputDebugAttr::Stream(QORVUXStream& ioStream) const {
  QORRecordFields fields(ioStream);
  QORMLOTopoBuilderInputDebugAttr copy;
  copy._face = _face, copy._layers = _layers;
  copy.Describe(fields);
}
void QORMLOTopoBuilderInputDebugAttr::UnStream(QORVUXStream& ioStream) {
  QORRecordFields fields(ioStream);
  Describe(fields);
}
// The flag is optional: a null pointer is accepted and the answer stays true.
bool QORMLOTopoBuilderInputDebugAttr::IsStreamable(int* oFlag) const {
  if (oFlag) *oFlag = 0;
  return true;
}

// ------------------------------------------------------------------ the others

bool QORMLOTopoBuilderOutputDebugAttr::IsStreamable(int*) const { return false; }

QORMLOIssueIsolationDebugAttr::QORMLOIssueIsolationDebugAttr(QORBody* iBody, QORMultiLayerOffsetOpe* iOperator)
    : QORMLODebugAttr(iBody), _operator(iOperator) {}
// Adds to the faces gathered so far, so several calls build up one set. The table counts from 1,
// hence the loop up to and including Size.
void QORMLOIssueIsolationDebugAttr::AppendToExtractFaceHT(const QORFaceHashTable& iFaces) {
  for (int i = 1; i <= iFaces.Size(); i++) _faces.Insert(iFaces[i]);
}
void QORMLOIssueIsolationDebugAttr::Dump(QORVUXOutput& ioOut) const { ioOut << "QORMLOIssueIsolationDebugAttr\n"; }
bool QORMLOIssueIsolationDebugAttr::IsStreamable(int*) const { return false; }

// ------------------------------------------------------------------ a polygon point

void QORMLOPolygonPointAttribute::SetPolygonPoint(unsigned long iPointID, int iLayerID,
                                                  const QORMLOPolygonPoint& iPoint) {
  // All these ties must be set on the point, except the next neighbour, which is recorded as 0
  // when absent. An id of -1 becomes the largest unsigned long here, and the int cast in Dump
  // shows it as -1 again.
  auto idOf = [](const QORMLOPolygonPoint* iTie) { return (unsigned long)QORVUXCheck(iTie)->_ID; };
  _id = iPointID, _layer = iLayerID, _type = QORMLODebugPolygonPointType(iPoint._type);
  _polygon = (unsigned long)QORVUXCheck(iPoint._pPolygon)->_ID;
  _next = idOf(iPoint._pNextPolygonPoint), _previous = idOf(iPoint._pPrevPolygonPoint);
  _nextCorner = idOf(iPoint._pNextCorner), _previousCorner = idOf(iPoint._pPrevCorner);
  _nextLinked = idOf(iPoint._pNextLinkedPolygonPoint), _nextLayer = idOf(iPoint._nextLayer);
  _nextAdjacentBase = idOf(iPoint._pNextAdjacentBasePolygonPoint);
  _nextNeighbour = iPoint._pNextNeighborPolygonPoint ? idOf(iPoint._pNextNeighborPolygonPoint) : 0;
  _base = iPoint._baseCoord, _offset = iPoint._offsetCoord, _normal = iPoint._normal, _tangent = iPoint._tangent;
  // Edge and face are kept as pointers, unlike the ties, so Dump needs both to be still alive.
  _onEdge = iPoint._crvParam, _onFace = iPoint._surParam, _edge = iPoint._pEdge, _face = iPoint._pFace;
  _runsAlong = iPoint.GetOriPCurveToLoop();
}

void QORMLOPolygonPointAttribute::Dump(QORVUXOutput& ioOut) const {
  // The tags of both are printed below, so without either one nothing is printed at all.
  if (!_face || !_edge) return;
  // Picked by _type, with 0 for Corner, 1 for Mid and 2 for Limit: the texts must follow the order
  // of the enumeration.
  static const char* const types[] = {"Corner ", "Mid ", "Limit "};
  const char* const line = "====================\n";
  ioOut << line << "Polygon Point: " << int(_id) << "\n---- Type            : " << types[_type]
        << "\n---- Layer           : " << _layer << "\n---- next LinkedPoint: " << int(_nextLinked)
        << " (sameLayer/sameLocation/otherPolygon) \n---- next LayerPoint : " << int(_nextLayer)
        << " (otherLayer/sameLocation) \n---- prev Corner     : " << int(_previousCorner)
        << "\n---- next Corner     : " << int(_nextCorner) << "\n---- QORFace " << _face->GetPersistentTag()
        << "\n---- QOREdge " << _edge->GetPersistentTag() << "\n---- SurParam        : U " << _onFace.GetU() << " |V "
        << _onFace.GetV() << "\n"
        << line;
}
