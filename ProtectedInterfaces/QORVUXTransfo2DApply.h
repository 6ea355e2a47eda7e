#pragma once
// Slides points and wires within the plane of a flat shell, by a transformation of the plane: that of a bent sheet, or
// one of your own.
#include "Base/Collection.h"
#include "Base/TopData.h"
#include "Maths/Functions.h"

class QORBody;
class QORGeoFactory;
class QORLaw;
class QORTopOperator;

class QORExport QORVUXTransfo2DApply {
 public:
  virtual ~QORVUXTransfo2DApply() = default;
  virtual void SetBody(QORBody* iBody) = 0;  // one point or one wire
  virtual QORBody* GetBody(QORBody*& oBody) = 0;
  virtual void SetApplyMode(int iMode) = 0;  // 1: there, 2: back
  virtual int GetApplyMode(int& oMode) = 0;
  virtual void SetTopData(const QORTopData& iData) = 0;  // its journal is told of the image
  virtual void GetTopData(QORTopData& oData) = 0;
  virtual int Run() = 0;
  /// Null when nothing of the body has an image. Its edges carry the points that they were made through.
  virtual QORBody* GetResult() = 0;
  virtual void WarnOfChanges(QORTopOperator& ioOperator) const = 0;  // what the image lacks of the wire
};
/// The transformation must outlast it.
QORExport QORVUXTransfo2DApply* QORCreateVUXTransfo2DApply(QORGeoFactory* iFactory, const QORTopData& iData,
                                                           QORVUXTransfo2D* iTransformation);

/// Slides the points of a plane along a bend line, by their distance from it times the sine of an angle.
class QORExport QORCompensationAngle : public QORVUXTransfo2D {
 public:
  using QORVUXTransfo2D::QORVUXTransfo2D;
  virtual int SetLaw(QORLaw* iLaw) = 0;  // the angle, by the share of the line's length; the law stays the caller's
  virtual int GetLaw(QORLaw*& oLaw) = 0;
};
QORExport QORCompensationAngle* QORCreateCompensationAngle(const QORTopData& iData, const QORMathPlane& iPlane,
                                                           QORBody* iSupport, QORBody* iBendLine, QORLaw* iLaw);

/// Makes one from angles and the shares of the line at which they hold. Run is negative when the shell does not lie in
/// one plane, or the lists make no law. GetResult hands the angle over.
class QORExport QORCompensationAngleDefine : public QORVUXTransfo2DDefine {
 public:
  QORCompensationAngle* GetResult() override = 0;
};
QORExport QORCompensationAngleDefine* QORCreateCompensationAngleDefine(QORGeoFactory* iFactory, const QORTopData& iData,
                                                                       QORBody* iSupport, QORBody* iBendLine,
                                                                       const QORRawColldouble& iAngles,
                                                                       const QORRawColldouble& iAbscissae);
