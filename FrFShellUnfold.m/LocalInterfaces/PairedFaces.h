#pragma once
#include "Base/CellLists.h"
#include "Base/TopData.h"
#include "Meshes/Mapping.h"

class QORBody;
class QORGeoFactory;

/// For a flat shape that was drawn, copied or read, and knows nothing of the shell: the way from one to the other. Each
/// face is laid flat by itself and moved onto the one that answers to it, corner by corner. Of two ways that fit as
/// well, as on a rectangle, the one that meets the neighbours counts, then the one that moves it less. Faces that do
/// not answer to each other raise an error.
QORVar<QORPolyMeshMappingFunction> MapPairedFaces(QORGeoFactory* iFactory, const QORTopData& iData, QORBody* iFolded,
                                                  const QORListPtrQORFace& iFoldedFaces,
                                                  const QORListPtrQORFace& iFlatFaces);
