#pragma once
#include <memory>
#include <vector>

#include "Maths/Constants.h"
#include "Maths/PointVector.h"
#include "Topology/Operator.h"

/// Points and wires thrown onto a shell, a solid or a wire. Each image is a domain of its own, cut where it crosses the
/// support's edges, and its cells name what carries them. Without any foot there is no result.
class QORExport QORHybProject : public QORTopOperator {
  QORVUXDeclareMetaClass(QORHybProject);

 public:
  enum Feet { Every, Connected, Nearest };
  QORHybProject(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody, QORBody* iSupport,
                const QORMathDirection* iDirection, Feet iFeet = Every);
  void SetMaxDistanceValue(double iDistance) { _farthest = iDistance; }  // what lies farther is dropped, also of wires
  void SetExtrapolationMode(short iMode) { _extends = iMode == 1; }      // the support goes on past its borders
  double GetDomainDistance(int iDomain) const;  // the least distance of that domain of the result, from 1
  /// Parts that miss the support have no image, and no warning tells of them: this does.
  bool IsCompletelyLaidDown() const { return _whole; }
  int RunOperator() override;

  // Accepted, without effect.
  void SetJoinedMode(short) {}  // images that touch each other are one wire in either mode

 protected:
  QORBody *_body, *_support;
  std::unique_ptr<QORMathDirection> _direction;
  Feet _feet;
  double _farthest = QORMathInfinite;
  bool _extends = false, _whole = false;
  std::vector<double> _distances;
};
/// With a direction along the whole line, both ways; without one every foot square to the inside of a face or edge.
QORExport QORHybProject* QORCreateTopProject(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                             QORBody* iSupport, const QORMathDirection* iDirection = 0);

/// One connected image of each wire, on the nearest sheet and over the support's edges.
class QORExport QORTopSmartProject : public QORHybProject {
  QORVUXDeclareMetaClass(QORTopSmartProject);

 public:
  using QORHybProject::QORHybProject;
};
QORExport QORTopSmartProject* QORCreateTopSmartProject(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iWire,
                                                       QORBody* iSupport, const QORMathDirection* iDirection = 0);

/// The lay-down of a wire by its closest image.
QORExport QORHybProject* QORCreateTopPoseSur(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iWire,
                                             QORBody* iSupport);

/// The nearest places on a support, borders and ends included.
class QORExport QORTopProjection : public QORHybProject {
  QORVUXDeclareMetaClass(QORTopProjection);

 public:
  using QORHybProject::QORHybProject;
  void SetMaxDistance(double iDistance) { SetMaxDistanceValue(iDistance); }

  // Accepted, without effect.
  void SetNearestOnly(short) {}
};
QORExport QORTopProjection* QORCreateTopEuclideanProjection(QORGeoFactory* iFactory, const QORTopData& iData,
                                                            QORBody* iBody, QORBody* iSupport,
                                                            const QORMathDirection* iDirection = 0);
/// The same without borders and ends: only places square to the support.
QORExport QORTopProjection* QORCreateTopProjection(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                                   QORBody* iSupport);

enum QORLayDownDiagnostic {
  QORLayDownNothing = 301,    // nothing lies there: no result
  QORLayDownUnchanged = 302,  // all of it, and nothing had to be cut: the result IS the input
  QORLayDownDone = 303,       // all of it, in a new body
  QORLayDownPartial = 304     // only a part
};

/// Ties a wire or vertices that lie on a support to its cells.
class QORExport QORLayDownOperator : public QORTopOperator {
  QORVUXDeclareMetaClass(QORLayDownOperator);

 public:
  QORLayDownOperator(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody, QORBody* iSupport);
  void SetTolerance(double iTolerance) { _tolerance = iTolerance; }  // 0 = the resolution
  QORLayDownDiagnostic GetDiagnostic() const { return _diagnostic; }
  int GetAnalysis() const { return _diagnostic == QORLayDownPartial ? 404 : 0; }  // the rest leaves the support
  int RunOperator() override;

 private:
  QORBody *_body, *_support;
  double _tolerance = 0;
  QORLayDownDiagnostic _diagnostic = QORLayDownNothing;
};
QORExport QORLayDownOperator* QORCreateTopLayDown(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                                  QORBody* iSupport);
/// A negative tolerance stands for 0.5.
QORExport QORBody* LayDownForParallel(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iWire,
                                      QORBody* iSupport, double iTolerance, int = 0);
