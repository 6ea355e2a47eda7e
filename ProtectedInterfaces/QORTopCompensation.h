#pragma once
#include "Base/Collection.h"
#include "Topology/Operator.h"

/// Shears a wire or a point on a flat shell along a bend line: each point slides along the line by its distance from it
/// times the sine of the angle there, to one side of the line forwards, to the other backwards.
class QORExport QORTopCompensation : public QORTopOperator {
  QORVUXDeclareMetaClass(QORTopCompensation);

 public:
  using QORTopOperator::QORTopOperator;

  virtual int GetCompensationType(int& oType) = 0;  // 0 none yet, 1 by angles
  /// Angles in radians, one for the whole line or one for each place along it, from 0 to 1. Two angles without places
  /// hold at its ends.
  virtual void SetCompensation(const QORRawColldouble& iAngles, const QORRawColldouble& iAbscissae) = 0;
  virtual void GetCompensation(QORRawColldouble& oAngles, QORRawColldouble& oAbscissae) = 0;
  virtual void SetBodyToCompensate(QORBody* iBody) = 0;
  virtual QORBody* GetBodyToCompensate(QORBody*& oBody) = 0;
  virtual void SetApplyMode(int iMode) = 0;  // 1 forth, 2 back
  virtual int GetApplyMode(int& oMode) = 0;
  virtual void SetBodyBTL(QORBody* iLine) = 0;
  virtual QORBody* GetBodyBTL(QORBody*& oLine) = 0;
  virtual void SetBodySupport(QORBody* iShell) = 0;
  virtual QORBody* GetBodySupport(QORBody*& oShell) = 0;
};
QORExport QORTopCompensation* QORCreateTopCompensation(QORGeoFactory* iFactory, const QORTopData& iData,
                                                       QORBody* iSupport, QORBody* iBendLine);
