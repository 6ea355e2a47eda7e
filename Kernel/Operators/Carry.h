#pragma once
// What lies on a shell, carried over to where a mapping takes it: to a flat shape and back.
#include "Topology/Operator.h"

class QORPolyMeshMappingFunction;

/// Wires and points lying on the source within the tolerance, at their places on the other side. Where the mapping
/// takes the two sides of a cut apart, a wire falls into pieces. With a target the result lies exactly on it, else only
/// as near as the meshes of the mapping. What does not lie on the source has no image: without any there is no result.
QORExport QORTopOperator* QORCreateTopCarriedBody(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iBody,
                                                  QORBody* iSource, QORPolyMeshMappingFunction* iMapping,
                                                  double iTolerance, QORBody* iTarget = 0);
