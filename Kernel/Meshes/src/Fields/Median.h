#pragma once
#include "Fields/NarrowGrid.h"

class QORVUXProgressBar;

/// Appends the skin in the middle between both offsets of a mesh. Borders closer together than about one and a half
/// times the distance are bridged; elsewhere it ends at the border of the mesh.
QORNarrowGrid::Result QORMakeMedian(const QORIPolyMesh& iMesh, double iDistance, double iCell, QORIPolyMesh& ioSkin,
                                    QORVUXProgressBar* iProgress);
