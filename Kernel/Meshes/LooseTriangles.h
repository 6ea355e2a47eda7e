#pragma once
#include <vector>

#include "Base/Export.h"
#include "Maths/PointVector.h"

class QORBody;
class QORFace;

/// Its right-hand normal points out of the matter.
struct QORLooseTriangle {
  QORMathPoint a, b, c;
  QORFace* face;
};

/// Triangles that cover the faces of a solid, about as near as the sag, for rays and samples. They do not fit together
/// and may be very thin; for that they take a small part of the time of a mesh, and no face can fail.
QORExport std::vector<QORLooseTriangle> QORCoverWithTriangles(QORBody* iSolid, double iSag);
