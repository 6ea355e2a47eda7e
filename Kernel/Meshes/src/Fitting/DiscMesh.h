#pragma once
#include "Meshes/PolyMesh.h"

/// A mesh made simple enough to lie flat: without holes, and cut open where it has handles.
struct QORDisc {
  QORVar<QORIPolyMesh> mesh;  // null when there is no way
  int firstFilling = 0;       // number of the first triangle that closes a hole
  bool isCut = false;
};

/// The longest border stays the border.
QORDisc QORMakeDisc(const QORIPolyMesh& iMesh);

/// Cuts the disc from its border to the place that its flat image shows smallest, such as the tip of a long finger.
/// False when nothing is shown much smaller than the rest.
bool QOROpenFurther(QORDisc& ioDisc, const QORIPolyMesh& iFlat);
