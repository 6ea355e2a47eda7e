#pragma once
#include <utility>
#include <vector>

#include "Geometry/Laws.h"
#include "Topology/Operator.h"

/// A shell between two wires of one domain each, open or closed; also between two borders of one body. Both wires stay
/// its borders, all of their length. Sides count from 1.
///
///   QORTopBlend* blend = QORCreateTopBlend(factory, data, wire1, wire2, skin1, skin2);
///   blend->SetMode(1);  // tangent to both skins
///   blend->Run();
class QORExport QORTopBlend : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopBlend);

 public:
  QORTopBlend(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iWire1, QORBody* iWire2,
              QORBody* iSupport1 = 0, QORBody* iSupport2 = 0);
  int RunOperator() override;

  // How each wire is left.
  void SetMode(int iMode) { _leans = iMode == 1; }  // 1: tangent to the supports; 0 (preset): as the continuities say
  void SetContinuity(int iSide, int iOrder) {
    SetContinuity(iSide, iOrder, iOrder);
  }                                                        // 0 point, 1 tangent, 2 curvature
  void SetContinuity(int iSide, int iLeast, int iWanted);  // the highest that works
  /// 1: the support stays on the left of its wire and the blend leaves to the right; -1 the reverse. Preset: off its
  /// border, inside it towards the other wire.
  void SetSupportSide(int iSide, int iValue) { Side(iSide).way = iValue; }
  void SetSupportOrientation(int iSide, int iValue) { Side(iSide).facing = iValue; }  // normal of the blend against its
  void SetTension(int iSide, QORLaw* iLaw) { Side(iSide).tension = iLaw; }  // factor on the tangents, over 0 … 1
  void SetTension(QORLaw* iLaw) { _sides[0].tension = _sides[1].tension = iLaw; }
  void SetBorderMode(int iSide, int iStart, int iEnd);  // 1: the lateral border leaves along the support's own border
  void SetLimitMode(int iSide, int iStart, int iEnd) { SetBorderMode(iSide, iStart, iEnd); }

  // Which places belong together. Preset: corner to corner, the rest by length.
  int GetOrientation(int iSide);  // the sense in which the wire is run; preset so that both run alike
  void SetOrientation(int iSide, int iSense) { Side(iSide).sense = iSense, _mayTurn = false; }
  /// 1: all corners must pair off, else a diagnosis 7023; 4: by planes square to the reference wire.
  void SetCouplingMode(int iMode) { _coupling = iMode; }
  void SetCouplingReference(QORBody* iWire) { _reference = iWire; }
  void SetCouplingCurves(const QORListPtrQORGeometry& iLines) { _lines = iLines; }  // each joins two paired points

  // Accepted, without effect.
  void SetToleranceMode(short, const double* = 0, int = 0, int = 0) {}
  void SetClosedMode(short) {}
  void SetSmoothMode(short) {}
  void SetSimplifyMode(short) {}
  void SetCheckMode(short) {}

 private:
  struct Given {
    QORBody *wire, *support;
    int least = 0, wanted = 0, way = 0, facing = 0, sense = 0;
    bool orderGiven = false, alongBorder[2] = {false, false};
    QORLaw* tension = nullptr;
  };
  Given& Side(int iSide) { return _sides[iSide == 2]; }
  void FindSenses();

  Given _sides[2];
  bool _leans = false, _mayTurn = false;  // the second: the sense of side 2 was found here
  int _coupling = 0;
  QORBody* _reference = nullptr;
  QORListPtrQORGeometry _lines;
};

/// Null without two wires.
QORExport QORTopBlend* QORCreateTopBlend(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iWire1,
                                         QORBody* iWire2, QORBody* iSupport1 = 0, QORBody* iSupport2 = 0);
inline QORTopBlend* QORPGMCreateTopBlend(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iWire1,
                                         QORBody* iWire2, QORBody* iSupport1 = 0, QORBody* iSupport2 = 0) {
  return QORCreateTopBlend(iFactory, iData, iWire1, iWire2, iSupport1, iSupport2);
}

/// Narrow blends, pointed at both ends, take the place of sharp edges. Their borders lie on the faces beside the edge:
/// these keep their surfaces, and all that is farther away stays as it is.
class QORExport QOREdgeLenses : public QORTopOperator {
  QORVUXDeclareMetaClass(QOREdgeLenses);

 public:
  QOREdgeLenses(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody);
  /// The blend is to be as wide in its middle as these places on the faces lie apart, or narrower where they are.
  void Append(QOREdge* iEdge, QORFace* const (&iFaces)[2], const QORMathPoint (&iPlaces)[2]);
  /// What the body has nearest to a point stays as it is; the second one tells about how near that is.
  void Keep(const QORMathPoint& iPoint, double iReach) { _kept.emplace_back(iPoint, iReach); }
  int RunOperator() override;                                      // no result when there is no room at any edge
  const QORListPtrQOREdge& GetLeftEdges() const { return _left; }  // with no room for a blend

 private:
  struct Lens {
    QOREdge* edge;
    QORFace* faces[2];
    QORMathPoint places[2];
  };
  QORBody* _body;
  std::vector<Lens> _lenses;
  std::vector<std::pair<QORMathPoint, double>> _kept;
  QORListPtrQOREdge _left;
};
