#pragma once
#include "SharpEdgeRounding.h"

/// Parts put together from others have seams within their faces, on which corners can fail that are plain without them.
/// The part without those that hang together with its edges; no body when there are none. Cells to keep keep theirs.
std::unique_ptr<Rounding> RemoveSeams(QORBody* iBody, const std::vector<SharpEdge>& iEdges,
                                      const QORListPtrQORCell& iKeep, QORSoftwareConfiguration* iConfiguration);
