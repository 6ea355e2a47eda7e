#pragma once
#include <atomic>
#include <memory>
#include <vector>

#include "Geometry/Geometry.h"
#include "Geometry/Parameters.h"

class QOREdgeCurve;
class QORMathFunctionX;
class QORMathLine;
class QORPoint;
struct QORCurveData;
struct QORParamTable;

/// A curve. Parameters are lengths. Evaluations answer false where nothing is defined and then leave the output as it
/// was; they may run in parallel.
class QORExport QORCurve : public QORGeometry {
  QORVUXDeclareMetaClass(QORCurve);

 public:
  unsigned int GetType() const override { return _type; }  // line 0x3500003 …
  int IsATypeOf(unsigned int iType) const override { return iType == _type || iType == 0x3000002; }

  int GetLimits(QORCrvLimits& oLimits) const;  // 0
  int SetLimits(const QORCrvLimits& iLimits);  // 0; edges keep their ends
  QORCrvParam CreateParam(double iValue) const { return QORCrvParam(iValue, this); }
  bool IsClosed() const;
  int GetNumberOfKnots() const;  // within its limits, both ends included

  bool EvalPoint(const QORCrvParam& iParam, QORMathPoint& oPoint) const;
  bool EvalFirstDeriv(const QORCrvParam& iParam, QORMathVector& oVector) const;
  bool EvalTangent(const QORCrvParam& iParam, QORMathVector& oTangent) const;  // unit; false at a zero derivative
  bool Eval(const QORCrvParam& iParam, const QORCrvEvalCommand& iCommand, QORCrvEvalLocal& oLocal) const;
  /// At so many places, evenly spread from end to end.
  bool Eval(const QORCrvLimits& iLimits, int iNumber, const QORCrvEvalCommand& iCommand,
            QORCrvEvalResult& oResult) const;
  /// The nearest place on the curve; false when the point lies farther away than the resolution.
  bool GetParamOf(const QORMathPoint& iPoint, QORCrvParam& oParam) const;
  bool GetLine(const QORCrvLimits& iLimits, QORMathLine& oLine) const;  // false when the curve is not straight there

  /// The curve below wrappers, itself when there is none.
  virtual QORCurve* GetReferenceCurve() { return this; }
  /// The same place on another curve of the same edge; raises when the two share no edge.
  void TransferParam(const QORCrvParam& iParam, QORCurve* iTo, QORCrvParam& oParam, int = 1);

  ~QORCurve() override;

 protected:
  friend class QORGeoFactory;
  friend class QOROcctGeometry;
  friend class QOREdgeCurve;
  QORCurve(QORGeoFactory* iFactory, unsigned int iType);
  void Vanish(std::vector<QORGeometry*>& ioParts) override;
  /// Point and derivatives up to the order, in kernel parameters.
  virtual bool Evaluate(double iParam, int iOrder, QORMathPoint& oPoint, QORMathVector& oFirst,
                        QORMathVector& oSecond) const;

  std::unique_ptr<QORCurveData> _data;
  std::vector<QOREdgeCurve*> _edgeCurves;  // those that have it

 private:
  unsigned int _type;
};

QORDeclareListPtr(QORCurve);

/// A curve in the parameters of a surface. It evaluates in space.
class QORExport QORPCurve : public QORCurve {
  QORVUXDeclareMetaClass(QORPCurve);

 public:
  int IsATypeOf(unsigned int iType) const override { return iType == 0x3300003 || QORCurve::IsATypeOf(iType); }
  QORSurface* GetSurface() const { return _surface; }
  bool EvalUV(const QORCrvParam& iParam, QORSurParam& oParam) const;
  bool EvalUV(const QORCrvParam& iParam, const QORCrvEvalCommand& iCommand, double oPoint[2], double oFirst[2],
              double oSecond[2]) const;
  /// u and v as functions of the parameter; lock the curve while they are used.
  void GetFunctions(QORMathFunctionX*& oU, QORMathFunctionX*& oV) const;
  double GetDiagonal() const;  // of its box in (u, v)

  ~QORPCurve() override;

 private:
  friend class QORGeoFactory;
  friend class QOROcctGeometry;
  QORPCurve(QORGeoFactory* iFactory, unsigned int iType, QORSurface* iSurface);
  void Vanish(std::vector<QORGeometry*>& ioParts) override;
  bool Evaluate(double iParam, int iOrder, QORMathPoint& oPoint, QORMathVector& oFirst,
                QORMathVector& oSecond) const override;

  QORSurface* _surface;
  mutable std::unique_ptr<QORMathFunctionX> _functions[2];
};

QORDeclareListPtr(QORPCurve);

/// All curves of one edge: the curve in space and its images on the faces. One of them is the reference, whose
/// parameters are also those of the edge curve. May serve edges of several bodies.
class QORExport QOREdgeCurve : public QORCurve {
  QORVUXDeclareMetaClass(QOREdgeCurve);

 public:
  int IsATypeOf(unsigned int iType) const override { return iType == 0x3700003 || QORCurve::IsATypeOf(iType); }
  QORCurve* GetReferenceCurve() override;
  QORCurve* GetReferenceCurve(short& oOrientation);
  int GetNumberOfCurves() const;
  QORCurve* GetCurve(int iRank) const;                                            // null out of range
  QORPCurve* GetCurveOnSurface(QORSurface* iSurface, short& oOrientation) const;  // null when there is none
  short GetOrientation(const QORCurve* iCurve) const;  // ±1 against the edge curve, 0 = absent
  bool Contains(const QORCurve* iCurve) const { return GetOrientation(iCurve) != 0; }
  /// The point itself, or the part of a macro point, that lies on this curve or one of its members; else null.
  QORPoint* GetPointOn(QORPoint* iPoint) const;
  double GetTolerance() const { return _gap; }  // the recorded gap between its curves

  ~QOREdgeCurve() override;

 protected:
  friend class QORGeoFactory;
  friend class QOROcctGeometry;
  friend class QORCurve;
  QOREdgeCurve(QORGeoFactory* iFactory, unsigned int iType = 0x3700003);
  void Vanish(std::vector<QORGeometry*>& ioParts) override;
  bool Evaluate(double iParam, int iOrder, QORMathPoint& oPoint, QORMathVector& oFirst,
                QORMathVector& oSecond) const override;

 private:
  double ToEdge(const QORCurve* iCurve, double iParam) const;    // parameter of a member → that of the edge curve
  double FromEdge(const QORCurve* iCurve, double iParam) const;  // and back
  /// The reference first. Curves are added while others evaluate, so a member never moves once it is in the chain.
  struct Member {
    QORCurve* curve;
    short orientation;
    std::shared_ptr<const QORParamTable> table;  // of a curve that runs on parameters of its own, else null
    std::atomic<Member*> next{nullptr};
  };
  const Member* Find(const QORCurve* iCurve) const;
  void DeleteMembers();
  std::atomic<Member*> _members{nullptr};
  double _gap = 0;
};

QORDeclareListPtr(QOREdgeCurve);

/// An edge curve with one carrier.
class QORExport QORSimCurve : public QOREdgeCurve {
  QORVUXDeclareMetaClass(QORSimCurve);

 private:
  friend class QORGeoFactory;
  friend class QOROcctGeometry;
  friend class QORGeoFactoryProtected;
  explicit QORSimCurve(QORGeoFactory* iFactory) : QOREdgeCurve(iFactory, 0x3740004) {}
};

/// Walks over the curves of an edge curve.
class QORExport QOREdgeCurveIterator {
 public:
  explicit QOREdgeCurveIterator(const QOREdgeCurve* iCurve) : _curve(iCurve) {}
  void SetLeafScan(int iOff) { _leaves = !iOff; }
  QORCurve* Next();  // null at the end

 private:
  const QOREdgeCurve* _curve;
  int _rank = 0;
  bool _leaves = true;
};
