#pragma once
#include "Topology/Places.h"
#include "Topology/ShapeHistory.h"

/// The same for shapes, of which some may be no cells yet.
QORBody* QORCreatePlace(QORGeoFactory* iFactory, const QORShapes& iShapes);
/// A message at such a place, which goes with it.
QORVUXDiagnosis* QORCreateDiagnosis(const char* iKey, QORBody* iPlace);
