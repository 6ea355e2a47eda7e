#pragma once
#include <memory>
#include <vector>

#include "Geometry/Curves.h"
#include "Maths/PointSets.h"

class QORSoftwareConfiguration;

/// Polylines along curves.
class QORExport QORCurveTessellator {
 public:
  /// Chords keep the sag, and tangents turn by no more than the angle from one point to the next.
  QORCurveTessellator(double iSag, double iAngle) : _sag(iSag), _angle(iAngle) {}
  virtual ~QORCurveTessellator() = default;
  void SetStep(double iLength) { _step = iLength; }  // longer pieces are cut into equal ones
  void AddCurve(QORCurve* iCurve, const QORCrvLimits& iLimits = {});
  int Run();  // 0
  /// Points and their parameters, from end to end in the order of the curve; the tessellator keeps them. Null for a
  /// curve that was not added.
  void GetCurve(QORCurve* iCurve, QORMathSetOfPointsND*& oPoints, QORMathSetOfPointsND*& oParams) const;

 private:
  struct Item {
    QORCurve* curve;
    QORCrvLimits limits;
    std::unique_ptr<QORMathSetOfPointsND> points, params;
  };
  void Tessellate(Item& ioItem) const;
  double _sag, _angle, _step = QORMathInfinite;
  std::vector<Item> _items;
};

class QORExport QORIVUXCurveTessellator : public QORCurveTessellator {
 public:
  using QORCurveTessellator::QORCurveTessellator;
  void Release() { delete this; }
};
QORExport QORIVUXCurveTessellator* QORVUXCreateCurveTessellator(QORSoftwareConfiguration* iConfiguration, double iSag,
                                                                double iAngle);
