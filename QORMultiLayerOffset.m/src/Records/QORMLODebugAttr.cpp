#include "Base/Error.h"
#include "Base/Trace.h"
#include "MultiLayer/DebugAttributes.h"
#include "Topology/Objects.h"
#include "Topology/RecordFields.h"

QORVUXImplementMetaClass(QORMLODebugAttr, QORVUXStreamAttribute);
QORVUXImplementMetaClass(QORMLOTopoBuilderInputDebugAttr, QORMLODebugAttr);
QORVUXImplementMetaClass(QORMLOTopoBuilderOutputDebugAttr, QORMLODebugAttr);
QORVUXImplementMetaClass(QORMLOIssueIsolationDebugAttr, QORMLODebugAttr);
QORImplementAttribute(QORMLOTopoBuilderInputDebugAttr, QORVUXStreamAttribute);
QORImplementAttribute(QORMLOTopoBuilderOutputDebugAttr, QORVUXStreamAttribute);
QORImplementAttribute(QORMLOIssueIsolationDebugAttr, QORVUXStreamAttribute);

QORMLODebugAttr::QORMLODebugAttr(QORGeometry* iCellOrBody) { QORVUXCheck(iCellOrBody)->PutAttribute(this); }

// ------------------------------------------------------------------ what lies on a face

QORMLOTopoBuilderInputDebugAttr::QORMLOTopoBuilderInputDebugAttr(const QORMLOFaceLayeringInfo& iFace,
                                                                 const std::vector<QORMLOLayerInfoForMLR>& iLayers)
    : QORMLODebugAttr(iFace.GetFace()), _face(iFace), _layers(iLayers) {}

void QORMLOTopoBuilderInputDebugAttr::GetLayerName(int iLayerID, QORUnicodeString& ioName) const {
  for (const QORMLOLayerInfoForMLR& layer : _layers)
    if (layer.GetLayerID() == iLayerID) return layer.GetLayerName(ioName);
}

void QORMLOTopoBuilderInputDebugAttr::Dump(QORVUXOutput& ioOut) const {
  if (_face.GetFace()) _face.Dump(ioOut);
}

void QORMLOTopoBuilderInputDebugAttr::Describe(QORRecordFields& ioFields) {
  short version = 1;
  bool hasFace = _face.GetFace();
  ioFields("QORMLOTopoBuilderInputDebugAttr", version);
  if (version != 1) ioFields.Refuse("its layering attribute is newer than this library");
  ioFields("", hasFace);
  if (hasFace) _face.Describe(ioFields);
  ioFields.Each("", _layers, [](QORRecordFields& ioRecord, auto& ioLayer) { ioLayer.Describe(ioRecord); });
}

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
bool QORMLOTopoBuilderInputDebugAttr::IsStreamable(int* oFlag) const {
  if (oFlag) *oFlag = 0;
  return true;
}

// ------------------------------------------------------------------ the others

bool QORMLOTopoBuilderOutputDebugAttr::IsStreamable(int*) const { return false; }

QORMLOIssueIsolationDebugAttr::QORMLOIssueIsolationDebugAttr(QORBody* iBody, QORMultiLayerOffsetOpe* iOperator)
    : QORMLODebugAttr(iBody), _operator(iOperator) {}
void QORMLOIssueIsolationDebugAttr::AppendToExtractFaceHT(const QORFaceHashTable& iFaces) {
  for (int i = 1; i <= iFaces.Size(); i++) _faces.Insert(iFaces[i]);
}
void QORMLOIssueIsolationDebugAttr::Dump(QORVUXOutput& ioOut) const { ioOut << "QORMLOIssueIsolationDebugAttr\n"; }
bool QORMLOIssueIsolationDebugAttr::IsStreamable(int*) const { return false; }
