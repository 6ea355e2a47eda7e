#pragma once
#include "Base/CellLists.h"
#include "Persistence/PersistentOperator.h"
#include "Topology/RecordFields.h"

class QORDeformAndConnectImpl;
class QORListValQORMathPoint;
class QORMathOBB;

/// Bends some faces of a body, or all of it, so that a source comes to lie on its target, and joins them with the rest
/// again: the edges between stay where they are.
///
///   std::unique_ptr<QORDeformAndConnectOpe> bend(QORCreateDeformAndConnectOpe(factory, data, skin, faces, rim,
///   raisedRim)); bend->Run();
///
/// Source and target are wires, which correspond by length, or bodies with the same cells in the same order.
class QORExport QORDeformAndConnectOpe : public QORPersistentOperator {
  QORVUXDeclareMetaClass(QORDeformAndConnectOpe);
  QORDeclareRecord();

 public:
  QORDeformAndConnectOpe(QORGeoFactory* iFactory, const QORTopData& iData, QORDeformAndConnectImpl* iImplementation);

  void AppendBody(QORBody* iBody);                                 // stays where it is, too
  void SetPointsToDeform(const QORListValQORMathPoint& iPoints);   // added to those of earlier calls
  void GetDeformedPoints(QORListValQORMathPoint& ioPoints) const;  // where they have gone in the last run, appended

  // Accepted, without effect.
  void SetDeformationBox(const QORMathOBB*) {}

 private:
  QORDeformAndConnectImpl* _implementation;
};

/// Without faces the whole body is deformed.
QORExport QORDeformAndConnectOpe* QORCreateDeformAndConnectOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                               QORBody* iBody, QORBody* iSource, QORBody* iTarget);
QORExport QORDeformAndConnectOpe* QORCreateDeformAndConnectOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                               QORBody* iBody, const QORListPtrQORFace& iFaces,
                                                               QORBody* iSource, QORBody* iTarget);
