#pragma once
// For the kernel's own sources: this header knows OCCT.
#include <BRepTools_History.hxx>
#include <TopoDS_Shape.hxx>

#include "Topology/Body.h"
#include "Topology/ShapeHistory.h"

/// The border between the kernel's bodies and OCCT's shapes. Orientations, seams and locations are converted here and
/// nowhere else.
class QORExport QOROcctBridge {
 public:
  /// A cell gives its own shape (FORWARD, no location); domains and bodies are assembled from the shapes of their
  /// cells.
  static TopoDS_Shape ToOcct(QORGeometry* iCellDomainOrBody);
  /// The cell that owns this shape, whatever its orientation and location, or null.
  static QORCell* FindCell(const TopoDS_Shape& iShape);

  /// Adds what the shape holds to an empty or growing body and completes it. Shapes of known cells give these cells
  /// back, the others become new cells: without location, closed faces split in two, orientations turned. The history
  /// tells what became of the cells of the shape on the way. 0, or negative when nothing could be added.
  static long FillBody(QORBody* ioBody, const TopoDS_Shape& iShape, QORShapeHistory* oHistory = 0);
  /// A new body of the shape; null when it holds nothing.
  static QORBody* CreateBody(QORGeoFactory* iFactory, const TopoDS_Shape& iShape, QORShapeHistory* oHistory = 0);

  /// Complete journal of a run from these inputs to the result.
  static long FillJournal(QORVUXJournalList* ioJournal, const QORListPtrQORBody& iInputs, QORBody* iResult,
                          const QORShapeHistory& iHistory);
  static long FillJournal(QORVUXJournalList* ioJournal, const QORListPtrQORBody& iInputs, QORBody* iResult,
                          const Handle(BRepTools_History) & iHistory);
};
