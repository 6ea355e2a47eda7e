#pragma once
#include <memory>
#include <vector>

#include "Geometry/Geometry.h"
#include "Geometry/Parameters.h"
#include "Maths/LinePlaneFrame.h"

class QORMathFunctionXY;
class QORMathGridOfPoints;
class QORPCurve;
struct QORSurfaceData;

/// A surface. Parameters are lengths: mm on a plane, r·angle on round surfaces, mean speed 1 along the middle on any
/// other. Evaluations answer false where nothing is defined (the normal at a pole) and then leave the output as it was;
/// they may run in parallel.
class QORExport QORSurface : public QORGeometry {
  QORVUXDeclareMetaClass(QORSurface);

 public:
  unsigned int GetType() const override { return _type; }  // plane 0x6090004, cylinder 0x6051005 …
  int IsATypeOf(unsigned int iType) const override { return iType == _type || iType == 0x6000002; }

  int GetLimits(QORSurLimits& oLimits) const;  // 0
  int SetLimits(const QORSurLimits& iLimits);  // 0
  QORSurParam CreateParam(double iU, double iV) const { return QORSurParam(iU, iV, this); }
  void GetPeriod(double& oU, double& oV) const;  // 0 = not periodic

  bool EvalPoint(const QORSurParam& iParam, QORMathPoint& oPoint) const;
  bool EvalFirstDeriv(const QORSurParam& iParam, QORMathVector& oU, QORMathVector& oV) const;
  bool EvalSecondDeriv(const QORSurParam& iParam, QORMathVector& oUU, QORMathVector& oUV, QORMathVector& oVV) const;
  bool EvalNormal(const QORSurParam& iParam, QORMathVector& oNormal) const;  // unit Su × Sv
  /// The nearest place on the surface; false when the point lies farther away than the resolution.
  bool GetParamOf(const QORMathPoint& iPoint, QORSurParam& oParam) const;
  /// x, y and z as functions of (u, v); lock the surface while they are used.
  void GetFunctions(QORMathFunctionXY*& oX, QORMathFunctionXY*& oY, QORMathFunctionXY*& oZ) const;

  /// The surface below an offset or a procedure, itself when there is none.
  virtual QORSurface* GetReferenceSurface() { return this; }

  ~QORSurface() override;

 protected:
  friend class QORGeoFactory;
  friend class QOROcctGeometry;
  friend class QORPCurve;
  QORSurface(QORGeoFactory* iFactory, unsigned int iType);
  void Vanish(std::vector<QORGeometry*>& ioParts) override;

  std::unique_ptr<QORSurfaceData> _data;

 private:
  unsigned int _type;
  mutable std::unique_ptr<QORMathFunctionXY> _functions[3];
};

QORDeclareListPtr(QORSurface);

class QORExport QORPlane : public QORSurface {
  QORVUXDeclareMetaClass(QORPlane);

 public:
  void GetPlane(QORMathPlane& oPlane) const;
  void GetNormal(QORMathPoint& oOrigin, QORMathVector& oNormal) const;
  void GetTransformation1D(QORMathTransformation1D& oLengthToParameter) const {
    oLengthToParameter = QORMathTransformation1D();
  }

 private:
  friend class QOROcctGeometry;
  explicit QORPlane(QORGeoFactory* iFactory) : QORSurface(iFactory, 0x6090004) {}
};

/// What cylinders, cones, spheres and tori answer.
class QORExport QORRoundSurface : public QORSurface {
  QORVUXDeclareMetaClass(QORRoundSurface);

 public:
  void GetAxis(QORMathAxis& oAxis) const;  // K is the axis of revolution
  double GetRadius() const;                // cone: at the origin of the axis; torus: of the centre circle
  double GetAngle() const;                 // half angle of a cone, 0 on the others

 protected:
  using QORSurface::QORSurface;
};

class QORExport QORCylinder : public QORRoundSurface {
  QORVUXDeclareMetaClass(QORCylinder);
  friend class QOROcctGeometry;
  explicit QORCylinder(QORGeoFactory* iFactory) : QORRoundSurface(iFactory, 0x6051005) {}
};

class QORExport QORCone : public QORRoundSurface {
  QORVUXDeclareMetaClass(QORCone);
  friend class QOROcctGeometry;
  explicit QORCone(QORGeoFactory* iFactory) : QORRoundSurface(iFactory, 0x6053005) {}
};

class QORExport QORSphere : public QORRoundSurface {
  QORVUXDeclareMetaClass(QORSphere);
  friend class QOROcctGeometry;
  explicit QORSphere(QORGeoFactory* iFactory) : QORRoundSurface(iFactory, 0x6052005) {}
};

class QORExport QORTorus : public QORRoundSurface {
  QORVUXDeclareMetaClass(QORTorus);

 public:
  double GetMinorRadius() const;  // of the tube

 private:
  friend class QOROcctGeometry;
  explicit QORTorus(QORGeoFactory* iFactory) : QORRoundSurface(iFactory, 0x6054005) {}
};

/// A spline surface. A ruled one that can be unrolled has the type 0x60D0004 and answers to 0x6070004 as well.
class QORExport QORNupbsSurface : public QORSurface {
  QORVUXDeclareMetaClass(QORNupbsSurface);

 public:
  int IsATypeOf(unsigned int iType) const override { return iType == 0x6070004 || QORSurface::IsATypeOf(iType); }
  bool IsRational() const;
  void GetKnotVectors(const QORKnotVector*& oU, const QORKnotVector*& oV) const;  // the surface keeps them
  void GetControlPoint(int iU, int iV, QORMathPoint& oPoint) const;
  /// Changes the surface itself, and with it every face on it: their edges follow. Weights lie in the order of the
  /// grid, v first; without them, or when not rational, all are 1. Raises when knots and points do not fit, and then
  /// nothing has changed.
  void Redefine(const QORKnotVector& iU, const QORKnotVector& iV, short iRational, const QORMathGridOfPoints& iPoints,
                const double* iWeights = 0, int = 0);

  ~QORNupbsSurface() override;

 private:
  friend class QOROcctGeometry;
  using QORSurface::QORSurface;
  mutable std::unique_ptr<QORKnotVector> _knots[2];
};

/// A surface at a constant distance of another one.
class QORExport QOROffsetSurface : public QORSurface {
  QORVUXDeclareMetaClass(QOROffsetSurface);

 public:
  double GetOffset() const { return _offset; }  // along the normal of the reference surface
  QORSurface* GetReferenceSurface() override { return _base; }

 private:
  friend class QOROcctGeometry;
  QOROffsetSurface(QORGeoFactory* iFactory, QORSurface* iBase, double iOffset);
  void Vanish(std::vector<QORGeometry*>& ioParts) override;
  QORSurface* _base;
  double _offset;
};

/// The surface of a rounding, which touches two others along its contacts.
class QORExport QORFilletSurface : public QORSurface {
  QORVUXDeclareMetaClass(QORFilletSurface);

 public:
  bool HasRadius() const { return _radius > 0; }
  bool IsConstant() const { return _constant; }
  double GetRadius() const { return _radius; }  // in the middle
  double GetRadius(const QORSurParam& iParam) const;
  short GetSign() const { return _sign; }  // the side of the surface on which the centre of the section lies
  /// Contact 1 or 2: its curve if known, a place on it, and which parameter it keeps: 1 constant v, 2 constant u.
  bool GetContact(int iRank, QORPCurve*& oCurve, QORSurParam& oParam, int& oIso) const;
  /// The cylinder, torus, sphere or spline that carries it.
  QORSurface* GetReferenceSurface() override { return _carrier; }

 private:
  friend class QOROcctGeometry;
  QORFilletSurface(QORGeoFactory* iFactory, QORSurface* iCarrier);
  void Vanish(std::vector<QORGeometry*>& ioParts) override;
  QORSurface* _carrier;
  double _radius = 0;
  bool _constant = true;
  short _sign = 1;
  int _iso = 1;  // which parameter the contacts keep
  QORPCurve* _contacts[2] = {nullptr, nullptr};
  QORSurParam _places[2];
};
