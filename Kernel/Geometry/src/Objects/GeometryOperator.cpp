#include "Geometry/GeometryOperator.h"

QORGeometryOperator::QORGeometryOperator(QORGeoFactory* iFactory, QORSoftwareConfiguration* iConfiguration)
    : QORVUXOperator(iFactory, new QORExtGeoOperator(iFactory, iConfiguration)) {}

int QORGeometryOperator::RunOperator() {
  _done = false;
  const int status = Compute();
  _done = true;
  return status;
}

double QORGeometryOperator::GetResolution() const {
  return GetFactory() ? GetFactory()->GetResolution() : QORGetDefaultTolerance().GetResolution();
}
