#pragma once
#include "Topology/Operator.h"

/// Lays the plating of a ship flat, measured along its girths: a place comes to lie at its station along the ship and
/// at its length along the section line there. Where the plating folds back or closes across the ship it is cut, 1
/// before and 1 behind that station, and the flat pieces follow one another.
///
/// The drawing lies in the plane z = 0. Stations count from half the length of the plating behind the origin of the
/// model: plating from x = 0 to 30000 is drawn from 15000 to 45000. Girths count from the reference axis, on y.
///
///   std::unique_ptr<QORTopShellExpansion> expansion(QORCreateTopShellExpansion(factory, data, plating));
///   expansion->SetReferenceVector({1, 0, 0});  // along the ship
///   expansion->SetSymmetryNormal({0, 1, 0});
///   expansion->Run();
class QORExport QORTopShellExpansion : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopShellExpansion);

 public:
  using QORTopOperator::GetResult;
  using QORTopOperator::QORTopOperator;

  virtual void SetReferenceOrigin(const QORMathPoint& iOrigin) = 0;
  virtual void SetReferenceVector(const QORMathVector& iAlong) = 0;
  virtual void SetSymmetryNormal(const QORMathVector& iNormal) = 0;
  /// The drawing then names its plating and frame, and holds the mesh in both shapes: a QORShellUnfoldAttribute.
  virtual void SetAttachMeshAttributes() = 0;
  virtual void SetTransferTolerance(double iTolerance) = 0;
  /// Wires and points on the plating that the run carries over to the flat shape. Each has one image, in the same
  /// order, with a part for every piece that it reaches; null where nothing came over.
  virtual void SetBodiesToTransfer(const QORListPtrQORBody& iBodies, QORVUXJournalList* ioJournal) = 0;
  virtual QORBody* GetResult(QORListPtrQORBody& ioTransferred) = 0;
  virtual void GetBodiesTransferred(QORListPtrQORBody& ioTransferred) = 0;
  /// After the run; reverse: from the flat shape back to the plating. 0 = done.
  virtual int RunTransfer(const QORListPtrQORBody& iBodies, QORListPtrQORBody& oImages, QORVUXJournalList* ioJournal,
                          unsigned char iReverse) = 0;
  virtual void RunTransfer(QORBody* iBody, QORBody*& oImage, QORVUXJournalList* ioJournal, unsigned char iReverse) = 0;
  /// 2: stations run along the reference vector itself; preset: along the main axis of the model that is nearest to it.
  virtual void SetShellExpansionMode(int iMode) = 0;
  virtual void SetSecondReference(QORBody* iBody, const QORMathVector& iFirst, const QORMathVector& iSecond) = 0;
};
QORExport QORTopShellExpansion* QORCreateTopShellExpansion(QORGeoFactory* iFactory, const QORTopData& iData,
                                                           QORBody* iPlating);
