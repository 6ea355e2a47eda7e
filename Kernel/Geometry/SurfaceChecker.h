#pragma once
#include "Geometry/GeometryOperator.h"

/// A defect of a surface, and where.
struct QORSurfaceFault {
  enum Kind {
    Fold = 1,      // the normal is reversed there
    Crossing = 2,  // it passes through itself
    NoNormal = 3,  // inside, not on a side that shrinks to a point
    Kink = 4       // a crease along a parameter line
  };
  Kind kind;
  QORSurParam place;
  bool operator==(const QORSurfaceFault&) const = default;
};
QORDeclareListVal(QORSurfaceFault);

class QORExport QORSurfaceChecker : public QORGeometryOperator {
 public:
  /// The faults are also written to the output, if there is one.
  QORSurfaceChecker(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration, QORSurface* iSurface,
                    const QORSurLimits* iLimits, QORVUXOutput* iOut);
  int GetNumberOfErrors() { return Ensure(), _faults.Size(); }
  QORListValQORSurfaceFault* GetErrors() { return Ensure(), new QORListValQORSurfaceFault(_faults); }  // caller deletes

 private:
  int Compute() override;
  void FindFolds();
  void FindPlacesWithoutNormal();
  void FindKinks();
  void FindCrossings();
  QORSurface* _surface;
  QORSurLimits _limits;
  QORVUXOutput* _out;
  QORListValQORSurfaceFault _faults;
};
QORExport QORSurfaceChecker* QORCreateSurfaceChecker(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration,
                                                     QORSurface* iSurface, const QORSurLimits* iLimits = 0,
                                                     QORVUXOutput* iOut = 0);
