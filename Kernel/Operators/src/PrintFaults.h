#pragma once
#include "Operators/PrintSupport.h"
#include "PrintSupport/Site.h"

namespace printing {

/// Ends the run of an operator that has nothing to stand supports on, or nothing to hold up.
inline void FailOn(Site::Problem iProblem, const QORTopOperator& iOperator) {
  switch (iProblem) {
    case Site::None:
      return;
    case Site::NoPart:
      iOperator.Fail(QORPrintNoPart);
    case Site::BadAngle:
      iOperator.Fail(QORPrintBadAngle);
    case Site::PlateAslant:
      iOperator.Fail(QORPrintPlateAslant);
    case Site::UnderPlate:
      iOperator.Fail(QORPrintUnderPlate);
    case Site::NothingHangs:
      iOperator.Fail(QORPrintNothingHangs);
  }
}

/// The cells of the model among shapes.
inline QORAnyCells CellsAmong(const QORShapeRun& iRun, const QORShapes& iShapes) {
  std::vector<QORCell*> cells;
  for (const TopoDS_Shape& shape : iShapes)
    if (QORCell* const cell = iRun.GetCell(shape)) cells.push_back(cell);
  return cells;
}

}  // namespace printing
