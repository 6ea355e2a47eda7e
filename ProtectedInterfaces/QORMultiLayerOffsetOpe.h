#pragma once
#include "Persistence/PersistentOperator.h"
#include "QORMLORecords.h"
#include "QORMultiLayerOffsetMessages.h"
#include "Topology/RecordFields.h"

class QORMultiLayerOffsetImpl;

/// The layers of a laminate: each is the part of the skin that carries it, moved by the height of the plies beneath.
/// Where one of these ends, the layer runs down over a zone beside it; where stacks meet at a bend, layers end at those
/// that were told before them.
///
///   std::unique_ptr<QORMultiLayerOffsetOpe> offset(QORCreateMultiLayerOffsetOpe(factory, data, skin));
///   for (auto& layer : layers) offset->AppendLayerInfo(layer);
///   for (auto& face : faces) offset->AppendFaceInfo(face);
///   offset->Run();
///   offset->GetResultByLayerID(2, body, journal, error, warning);
///
/// A layer for which there is no room has no body, but an error at the faces in question; the others are made all the
/// same. GetResult gives all layers in one body. Messages: QORMultiLayerOffsetMessages.h.
class QORExport QORMultiLayerOffsetOpe : public QORPersistentMultiResult {
  QORVUXDeclareMetaClass(QORMultiLayerOffsetOpe);
  QORDeclareRecord();

 public:
  QORMultiLayerOffsetOpe(QORGeoFactory* iFactory, const QORTopData& iData, QORMultiLayerOffsetImpl* iImplementation);

  // Records are copied; 0 in any case. Faults come out in the run.
  long AppendFaceInfo(const QORMLOFaceLayeringInfo& iFace);
  long AppendLayerInfo(const QORMLOLayerInfoForMLR& iLayer);
  long AppendLayerConnection(const QORMLOLayerConnection& iConnection);
  /// How far a layer runs down beside the end of a ply; preset: 20. E_FAIL for one that is not above 0.
  long SetZoneLength(double iLength);

  /// E_FAIL when the layer has no result. The body stays the factory's; all else is the caller's, the error once only.
  long GetResultByLayerID(int iLayerID, QORBody*& oBody, QORVUXJournalList*& oJournal, QORError*& oError,
                          QORTopOpInError*& oWarning);

  void DumpOutput(QORVUXOutput& ioOut) override;
  void DumpOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) override;  // how good recorded layers were

 private:
  QORMultiLayerOffsetImpl* _implementation;
};

QORExport QORMultiLayerOffsetOpe* QORCreateMultiLayerOffsetOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                               QORBody* iSkin);
QORExport QORMultiLayerOffsetOpe* QORCreateMultiLayerOffsetOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                               QORPersistentCellInfra& iInfra,
                                                               QORPersistentBody* iSkin);
