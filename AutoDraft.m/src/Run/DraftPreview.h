#pragma once
#include "Base/CellLists.h"
#include "Maths/PointVector.h"
#include "QORAutoBaseScan.h"

class QORBody;

/// Kinds of the lines that a preview shows.
enum DraftLine {
  NeutralLine = 1,  // the sharp edges from which inclined faces start
  ReflectLine = 2,  // where they leave round faces that are inclined enough beyond
  LandingLine = 3   // where they end
};

/// The lines round the inclined faces of a drafted part, one row for each that goes on without a break. Faces start at
/// their upper ends, seen along the direction. The scans are those of the kinds above, in their order.
void ScanDraft(QORBody* iDrafted, const QORListPtrQORFace& iInclined, const QORMathDirection& iTowardsNeutral,
               const QORListPtrQORAutoBaseScan& iScans);
