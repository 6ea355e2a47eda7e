#pragma once
#include "Base/CellLists.h"
#include "Maths/LinePlaneFrame.h"

class QORBody;

/// What a caller asks of the automatic draft.
struct DraftSettings {
  QORBody *body = nullptr, *parting = nullptr;
  double angle = 0;       // in degrees
  QORMathVector pulling;  // as it was given
  bool adds = true;       // matter, instead of removing it
  bool bothSides = false, previewOnly = false;
  QORListPtrQORFace keepFaces;
  bool hasUnevenParting = false;      // walls end on it at several heights; known once it has cut the part
  QORMathTransformation fromUpright;  // back to where the part stands, if it was turned for the draft
  bool keepsBorders = false;          // walls that end at several heights hang from there, however long that takes
};
