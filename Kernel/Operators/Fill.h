#pragma once
#include <optional>
#include <vector>

#include "Maths/PointVector.h"
#include "Topology/Operator.h"

/// A skin bounded exactly by closed wires, planar when they are.
///
///   QORPowerFill* fill = QORCreatePowerFill(factory, data, {wire});
///   fill->AppendInnerBoundary({hole}, {null}, {0});
class QORExport QORPowerFill : public QORTopOperator {
  QORVUXDeclareMetaClass(QORPowerFill);

 public:
  QORPowerFill(QORGeoFactory* iFactory, const QORTopData& iData, const QORListPtrQORBody& iWires);
  void AppendInnerBoundary(const QORListPtrQORBody& iWires, const QORListPtrQORBody&, const QORRawCollint&);
  void SetTolerance(double iTolerance) { _tolerance = iTolerance; }
  /// Only surfaces that are found at once: planes, spheres, cylinders, and patches between four wires.
  void SetQuick(bool iOn) { _quick = iOn; }
  void Prepare() {}
  int RunOperator() override;

  // Accepted, without effect.
  void SetMode(short) {}

 private:
  std::vector<QORBody*> _wires, _holes;
  double _tolerance;
  bool _quick = false;
};
QORExport QORPowerFill* QORCreatePowerFill(QORGeoFactory* iFactory, const QORTopData& iData,
                                           const QORListPtrQORBody& iWires);

class QORExport QORTopologicalFill : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopologicalFill);

 public:
  enum QORFillType { QORAutomaticFill = 3 };
  using QORTopOperator::QORTopOperator;
};

/// One face that spans wires given in cyclic order, tangent to the skins beyond them where that is asked for. Seen
/// against its normal it lies on the left of the first wire.
class QORExport QORTopologicalAutomaticFill : public QORTopologicalFill {
  QORVUXDeclareMetaClass(QORTopologicalAutomaticFill);

 public:
  QORTopologicalAutomaticFill(QORGeoFactory* iFactory, const QORTopData& iData, const QORListPtrQORBody& iBorders,
                              const QORListPtrQORBody& iSupports);
  void SetContinuity(int iBorder, int iOrder);        // 0 (preset) point, 1 tangent to its support
  double GetDeviation() const { return _deviation; }  // between the wires and the surface
  /// One that stays farther from the wires than the resolution is of no use: it is not worth the longest effort.
  void SetMustFit(bool iOn) { _mustFit = iOn; }
  int RunOperator() override;

  // Accepted, without effect.
  void SetAutomaticParameters() {}
  void SetInternalCheck(short) {}

 private:
  struct Side {
    QORBody *wire, *support;
    int order = 0;
  };
  std::vector<Side> _sides;
  bool _mustFit = false;
  double _deviation = 0;
};
QORExport QORTopologicalAutomaticFill* QORCreateTopologicalAutomaticFill(QORGeoFactory* iFactory,
                                                                         const QORTopData& iData,
                                                                         const QORListPtrQORBody& iBorders,
                                                                         const QORListPtrQORBody& iSupports,
                                                                         QORTopologicalFill::QORFillType iType);

/// A piece of a strip between two sections, which passes from the one to another in the place of the second. Its other
/// three edges stay, and the faces beyond them go on as smoothly as before.
class QORExport QORStripPassage : public QORTopOperator {
  QORVUXDeclareMetaClass(QORStripPassage);

 public:
  /// The section begins and ends where the end of the piece does.
  QORStripPassage(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iPiece, QOREdge* iEnd, QOREdge* iSection);
  int RunOperator() override;

 private:
  QORBody* _piece;
  QOREdge *_end, *_section;
};

/// Closes the openings of a skin to which given free edges belong: the surface round them goes on where it can, else a
/// flat or a tangent face spans them. The result is the whole skin with its fills joined in; an opening that cannot be
/// closed stays, which is no failure.
class QORExport QORAutoSkinFillerOpe : public QORTopOperator {
  QORVUXDeclareMetaClass(QORAutoSkinFillerOpe);

 public:
  QORAutoSkinFillerOpe(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iSkin);
  void SetBorderEdges(const QORListPtrQOREdge& iEdges);
  /// A chain that is only a part of its border is closed by a line or a smooth curve between its ends.
  void SetAllowOpenBoundary(short iOn) { _open = iOn; }
  void SetBoundaryClosureContinuity(short iOrder) { _closure = iOrder; }  // -1 automatic, 0 a line
  /// Only fills that are found at once, as above: other openings stay.
  void SetQuick(bool iOn) { _quick = iOn; }
  /// Closes only the opening that the first border edge belongs to, round a point where the faces beside it would meet:
  /// each goes on to there.
  void SetCentre(const QORMathPoint& iCentre) { _centre = iCentre; }
  const QORListPtrQOREdge& GetUnfilledBorderEdges() const { return _unfilled; }  // cells of the result
  int RunOperator() override;

  // Accepted, without effect.
  void SetAllowPiecewiseFill(short) {}  // one face for each opening serves as well

 private:
  QORBody* _skin;
  std::vector<QOREdge*> _edges;
  QORListPtrQOREdge _unfilled;
  std::optional<QORMathPoint> _centre;
  bool _open = false, _quick = false;
  short _closure = -1;
};
QORExport QORAutoSkinFillerOpe* QORCreateAutoSkinFillerOpe(QORGeoFactory* iFactory, const QORTopData& iData,
                                                           QORBody* iSkin);

/// A solid from a shell whose openings are flat; no result when others stay.
QORExport QORTopOperator* QORCreateCloseOperator(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iShell);
