#pragma once
#include "MultiLayer/TransitionZone.h"
#include "Persistence/PersistentOperator.h"
#include "QORMultiLayerOffsetMessages.h"
#include "Topology/RecordFields.h"

class QORTopTransitionZoneImpl;

/// The zones in which one layer runs down beside its ends: for each group of edges where it ends, the strip of the
/// layer within a length of them, measured over its faces. It stops at sharp edges, and at rounds whose radius is less
/// than three quarters of the length.
///
///   std::unique_ptr<QORTopTransitionZoneOpe> zones(QORCreateTopTransitionZoneOpe(factory, data, layer));
///   zones->Append(faces, edges, 20, QORMLVerticalZone);  // the faces along the edges, on the side of the zone
///   zones->Run();
///   QORListPtrQORMultiLayerTransitionZone found;
///   zones->GetTransitionZones(found);
class QORExport QORTopTransitionZoneOpe : public QORPersistentOperator {
  QORVUXDeclareMetaClass(QORTopTransitionZoneOpe);
  QORDeclareRecord();

 public:
  QORTopTransitionZoneOpe(QORGeoFactory* iFactory, const QORTopData& iData, QORTopTransitionZoneImpl* iImplementation);

  // Groups. E_FAIL, and nothing is added, for a length that is not positive, for a height below 0 and for a group that
  // is there already.
  long Append(const QORListPtrQORFace& iFaces, const QORListPtrQOREdge& iEdges, double iLength,
              QORMLTransitionZoneType iType);
  long AppendWithStepHeight(const QORListPtrQORFace& iFaces, const QORListPtrQOREdge& iEdges, double iStepHeight,
                            QORMLTransitionZoneType iType);

  void SetAllowPartialResult(unsigned char iOn);  // preset; 0: data of older levels fail as soon as one group does
  void SetLayerName(const QORUnicodeString& iName);
  void SetLayerThickness(double iThickness);
  void SetTolerance(double iTolerance);  // at most 0.05; raises an error above

  /// They stay the operator's: copy those that must outlive it.
  void GetTransitionZones(QORListPtrQORMultiLayerTransitionZone& ioZones) const;

  void DumpOutput(QORVUXOutput& ioOut) override;
  void DumpOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) override;
  int CheckOutput(QORVUXOutput& ioOut) override;
  void WriteOutput(QORVUXStream& ioStream) override;
  unsigned char ValidateOutput(QORVUXStream& ioStream, QORVUXOutput& ioOut, int iVersion) override;

  // Accepted, without effect.
  void SetOperatorStepNumber(int, int) {}

 private:
  QORTopTransitionZoneImpl* _implementation;
};

QORExport QORTopTransitionZoneOpe* QORCreateTopTransitionZoneOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                 QORBody* iLayer);
