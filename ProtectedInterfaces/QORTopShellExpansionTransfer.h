#pragma once
#include "Operators/Flattening.h"

/// Carries wires and points between the plating of a ship and its expansion made earlier, there or back.
///
///   std::unique_ptr<QORTopShellExpansionTransfer> transfer(
///       QORCreateTopShellExpansionTransfer(factory, data, plating, drawing));
///   transfer->SetBodiesToTransfer(wires, 0);
///   transfer->Run();
///   transfer->GetBodiesTransferred(images, journal);
///
/// GetResult gives all images in one body. A drawing that was joined from several pieces is made again to find its
/// places: it needs the frame of its expansion, unless SetAttachMeshAttributes had that put on it.
class QORExport QORTopShellExpansionTransfer : public QORTopShellUnfoldTransfer {
  QORVUXDeclareMetaClass(QORTopShellExpansionTransfer);

 public:
  using QORTopShellUnfoldTransfer::QORTopShellUnfoldTransfer;

  virtual void SetReferenceOrigin(const QORMathPoint& iOrigin) = 0;
  virtual void SetReferenceVector(const QORMathVector& iAlong) = 0;
  virtual void SetSymmetryNormal(const QORMathVector& iNormal) = 0;
  /// 0: by the frame given here, whatever the drawing knows itself.
  virtual void SetShellExpansionMode(int iMode) = 0;
  /// Reverse: from the drawing to the plating.
  virtual void SetBodiesToTransfer(const QORListPtrQORBody& iBodies, unsigned char iReverse) = 0;
  /// One for each body, in their order; null where nothing came over.
  virtual void GetBodiesTransferred(QORListPtrQORBody& oImages, QORVUXJournalList* ioJournal) = 0;
};
QORExport QORTopShellExpansionTransfer* QORCreateTopShellExpansionTransfer(QORGeoFactory* iFactory,
                                                                           const QORTopData& iData, QORBody* iPlating,
                                                                           QORBody* iDrawing);
