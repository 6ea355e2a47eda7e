#pragma once
#include <memory>

#include "Base/Collection.h"
#include "Base/TopData.h"
#include "Maths/Functions.h"
#include "Maths/LinePlaneFrame.h"
#include "WireTrack.h"

class QORLaw;

/// Slides the points of a plane along a bend line, see QORTopCompensation.
class QORExport QORCompensationAngle : public QORVUXTransfo2D {
 public:
  using QORVUXTransfo2D::QORVUXTransfo2D;
  virtual int SetLaw(QORLaw* iLaw) = 0;
  virtual int GetLaw(QORLaw*& oLaw) = 0;
};

/// Null when the shell does not lie in one plane, or the lists make no law. The caller deletes it.
std::unique_ptr<QORCompensationAngle> CreateCompensationAngle(const QORTopData& iData, QORBody* iSupport,
                                                              QORBody* iBendLine, const QORRawColldouble& iAngles,
                                                              const QORRawColldouble& iAbscissae);

/// Angles along a line, by the share of its length; null when the lists do not fit.
QORLaw* CreateAngleLaw(QORGeoFactory* iFactory, const QORRawColldouble& iAngles, const QORRawColldouble& iAbscissae);
