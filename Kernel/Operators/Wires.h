#pragma once
#include <memory>
#include <vector>

#include "Maths/PointVector.h"
#include "Operators/EdgesConnection.h"
#include "Topology/Operator.h"

/// A point on a wire at a length from one of its vertices, or at a share of the whole length; positive with the travel
/// direction, round and round on a closed wire. Beyond an end it lies on the tangent.
class QORExport QORBodyFromLengthOnWire : public QORTopOperator {
  QORVUXDeclareMetaClass(QORBodyFromLengthOnWire);

 public:
  QORBodyFromLengthOnWire(QORWire* iWire, QORVertex* iStart, double iLength, int iType, int = 0);  // type 1: a share
  void SetLayDown(QORBody* iWire, short iOn);  // 1: the vertex names the edge that carries it
  QORVertex* GetVertex() const { return _vertex; }
  int RunOperator() override;

 private:
  QORWire* _wire;
  QORVertex* _start;
  double _length;
  bool _isShare, _lays = false;
  QORVertex* _vertex = nullptr;
};
/// The same from a point lying on the wire; null beyond an end.
QORExport QORBody* QORCreateTopPointOnWire(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iWire,
                                           double iLength, QORBody* iOrigin, int = 0);

/// A wire that goes on beyond its ends. A line or an arc stays one edge.
class QORExport QORTopExtrapolWireOpe : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopExtrapolWireOpe);

 public:
  QORTopExtrapolWireOpe(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iWire, QORBody* iSupport);
  void SetMode(int iMode) { _mode = iMode; }  // 1 (preset) tangent; 2 over the support, without one as it curves
  void SetExtrapolation(QORVertex* iEnd, double iLength);
  void SetExtrapolation(QORVertex* iEnd, QORBody* iLimit);  // up to the limit
  int RunOperator() override;

 private:
  struct End {
    QORVertex* vertex;
    double length;
    QORBody* limit;
  };
  QORBody *_wire, *_support;
  int _mode = 1;
  std::vector<End> _ends;
};
QORExport QORTopExtrapolWireOpe* QORCreateTopExtrapolWireOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                             QORBody* iWire, QORBody* iSupport = 0);

/// The wires on some faces of a shell or solid where the outward normal makes an angle, in radians, with a direction, as
/// lines of tangency do at a right angle. Null without faces.
QORExport QORTopOperator* QORCreateTopReflectLine(QORGeoFactory* iFactory, const QORTopData& iData,
                                                  const QORListPtrQORFace& iFaces, const QORMathDirection& iDirection,
                                                  double iAngle);

/// A wire that lies on a shell, led straight on over it: by a length at the given ends, else at both to the border.
class QORExport QORExtrapolOpWireOnShell : public QORTopOperator {
  QORVUXDeclareMetaClass(QORExtrapolOpWireOnShell);

 public:
  QORExtrapolOpWireOnShell(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iWire, QORBody* iShell);
  void Append(QORVertex* iEnd, double iLength);
  int RunOperator() override;

 private:
  struct End {
    QORVertex* vertex;
    double length;
  };
  QORBody *_wire, *_shell;
  std::vector<End> _ends;
};
QORExport QORExtrapolOpWireOnShell* QORCreateExtrapolOpWireOnShell(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                   QORBody* iWire, QORBody* iShell);
/// Straight over a shell from a point on it in a direction, to the border.
QORExport QORTopOperator* QORCreateExtrapDirOnShell(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iPoint,
                                                    const QORMathVector& iDirection, QORBody* iShell);

/// One smooth edge from a point on a wire to a point on another (or the same).
class QORExport QORTopologicalBlendCurve : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopologicalBlendCurve);

 public:
  QORTopologicalBlendCurve(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iWire1, QORBody* iWire2,
                           QORBody* iPoint1, QORBody* iPoint2);
  void SetContinuity(int iSide, int iOrder) { _sides[iSide == 2].order = iOrder; }  // 0 point, 1 tangent, 2 curvature
  /// +1: it leaves the wire in its travel direction; -1 against it. Preset: off an end, else towards the other point.
  void SetSense(int iSide, int iSense) { _sides[iSide == 2].sense = iSense; }
  void GetSense(int iSide, int& oSense);
  int RunOperator() override;

 private:
  struct Side {
    QORBody *wire, *point;
    int order = 2, sense = 0;
  };
  void FindSenses();
  Side _sides[2];
};
QORExport QORTopologicalBlendCurve* QORCreateTopologicalBlendCurve(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                   QORBody* iWire1, QORBody* iWire2, QORBody* iPoint1,
                                                                   QORBody* iPoint2);
