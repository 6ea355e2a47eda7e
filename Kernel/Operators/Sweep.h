#pragma once
#include <vector>

#include "Geometry/Laws.h"
#include "Maths/LinePlaneFrame.h"
#include "Topology/Operator.h"

/// What a profile covers on its way in a direction, between two signed lengths.
QORExport QORTopOperator* QORCreateTopPrism(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iProfile,
                                            const QORMathDirection& iDirection, double iStart, double iEnd);
/// What it covers turning about the third direction of an axis system, between two signed angles in degrees.
QORExport QORTopOperator* QORCreateTopRevol(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iProfile,
                                            const QORMathAxis& iAxis, double iStart, double iEnd);

/// A band of straight segments along guides, at an angle to a skin that carries them. One domain for each guide.
///
/// Where the band would fold, the run ends in an error with the identifier 7027 that leaves the failing intervals.
/// Tried again with vertices on either side of them, it bridges these stretches.
class QORExport QORFrFTopologicalSegmentSweep : public QORTopOperator {
  QORVUXDeclareMetaClass(QORFrFTopologicalSegmentSweep);

 public:
  QORFrFTopologicalSegmentSweep(QORGeoFactory* iFactory, const QORTopData& iData, const QORListPtrQORBody& iGuides);

  void SetReference(QORBody* iSkin);
  // Laws run over the length of a guide, 0 … 1.
  void SetAngleLaw(QORLaw* iDegrees) { _angle = iDegrees; }  // from the left of the guide; +90 along the normal
  void SetLengthLaw(QORLaw* iForward) { SetLengthLaws(nullptr, iForward); }
  void SetLengthLaws(QORLaw* iBack, QORLaw* iForward) { _back = iBack, _forward = iForward; }

  /// Shares of the guide, in pairs.
  void GetFailingIntervals(QORRawColldouble& ioStarts, QORRawColldouble& ioEnds) const;
  void SetRetryVertices(const QORListPtrQORVertex& iStarts, const QORListPtrQORVertex& iEnds);
  void SetRetryVertices(const QORListPtrQORVertex& iStarts, const QORListPtrQORVertex& iEnds, const QORRawCollint&) {
    SetRetryVertices(iStarts, iEnds);
  }
  QORFrFTopologicalSegmentSweep* GetTopologicalSweepR12Adapter() { return this; }

  /// At a share of the first guide: its origin lies on the guide, its third direction along it.
  bool EvalFrame(double iShare, QORMathAxis& oFrame);
  int RunOperator() override;

  // Accepted, without effect.
  void SetCornerMode(short) {}  // corners are always mitred
  void SetSmoothMode(short) {}
  void SetLengthTolerance(const double*) {}
  void SetOption(int) {}
  void SetFillMode(int) {}
  void SetSetbackMode(int, double) {}
  void SetRetryMode(int, int = 0) {}
  void SetMode(int) {}

 private:
  std::vector<QORBody*> _guides;
  QORBody* _reference = nullptr;
  QORLaw *_angle = nullptr, *_back = nullptr, *_forward = nullptr;
  std::vector<std::pair<double, double>> _failing;
  std::vector<std::pair<QORVertex*, QORVertex*>> _retry;
};
QORExport QORFrFTopologicalSegmentSweep* QORCreateFrFTopologicalSegmentSweep(QORGeoFactory* iFactory,
                                                                             const QORTopData& iData,
                                                                             const QORListPtrQORBody& iGuides);
