#pragma once
#include "Base/Trace.h"
#include "Meshes/Mapping.h"

/// Whether two mappings take each vertex of the folded mesh to the same places; says where not.
bool IsSameMapping(const QORPolyMeshMappingFunction& iNew, const QORPolyMeshMappingFunction& iRecorded,
                   double iTolerance, QORVUXOutput& ioOut);
