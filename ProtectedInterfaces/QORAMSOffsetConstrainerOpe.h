#pragma once
// Where the free border of a skin keeps one distance from another body, edge by edge, measured along the skin's
// normals:
//
//   std::unique_ptr<QORAMSOffsetConstrainerOpe> constrainer(QORCreateAMSOffsetConstrainerOpe(factory, data, skin,
//   other)); constrainer->AppendFacesToConstrain(skin->GetFaces()); constrainer->SetConstrainBorders(1);
//   constrainer->Run();
//   constrainer->GetResultConstraints(wires, distances);    // a wire of one edge, and its distance
//
// The first and the last edge of a row of border edges are left alone.
#include "Topology/Operator.h"
#include "Topology/RecordFields.h"

class QORAMSOffsetConstrainerImpl;

class QORExport QORAMSOffsetConstrainerOpe : public QORDRepOperator {
  QORVUXDeclareMetaClass(QORAMSOffsetConstrainerOpe);
  QORDeclareRecord();

 public:
  QORAMSOffsetConstrainerOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                             QORAMSOffsetConstrainerImpl* iImplementation);
  void AppendFaceToConstrain(QORFace* iFace);
  void AppendFacesToConstrain(const QORListPtrQORFace& iFaces);
  /// Faces of the opposite body that count; preset: all.
  void AppendAllowedOppositeFace(QORFace* iFace);
  void AppendAllowedOppositeFaces(const QORListPtrQORFace& iFaces);
  void SetMaxDistance(double iDistance);  // what lies farther does not count
  void SetConstrainBorders(short iOn);    // preset 0: nothing is looked for
  void GetResultConstraints(QORListPtrQORBody& ioWires, QORRawColldouble& ioDistances) const;

  // Accepted, without effect.
  void SetVUXMode(short) {}

 private:
  QORAMSOffsetConstrainerImpl* _implementation;
};

/// The opposite body may be null: then the run fails.
QORExport QORAMSOffsetConstrainerOpe* QORCreateAMSOffsetConstrainerOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                       QORBody* iBody, QORBody* iOpposite);
