#pragma once
#include <string>

#include "Base/Export.h"
#include "Maths/PointVector.h"

class QORBody;

/// Writes a body twice, to look at it: path.brep with its exact shape, path.png with shaded faces and their edges, red
/// where only one face is. Faces have the colours that were put on them, or on the body, else one of their own each.
/// The vector points from the body to the viewer, z is up. False when a file could not be written.
QORExport bool QORBodyWritePicture(QORBody* iBody, const std::string& iPath,
                                   const QORMathVector& iToViewer = QORMathVector(1, -1, 1));
