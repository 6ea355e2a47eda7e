/*
 * Prints a table of geometry, and writes it to a stream or reads it back as a count followed by
 * that many objects, an order both directions must share.
 */
#include "Topology/CellTables.h"

#include "Base/Error.h"
#include "Base/Stream.h"
#include "Base/Trace.h"
#include "Geometry/Geometry.h"

void QORGeomHashTableBase::Dump(QORVUXOutput& ioOut, const char* iTitle) const {
  ioOut << iTitle << ": " << Size() << "\n";
  for (int i = 1; i <= Size(); i++) ioOut << "  " << QORVUXName(static_cast<QORGeometry*>((*this)[i]), 0) << "\n";
}

void QORGeomHashTableBase::Stream(QORVUXStream& ioStream) const {
  ioStream.WriteLong(Size(), "Count");
  for (int i = 1; i <= Size(); i++) ioStream.WriteObject(static_cast<QORGeometry*>((*this)[i]), "Cell");
}

void QORGeomHashTableBase::UnStream(QORVUXStream& ioStream) {
  int count = 0;
  ioStream.ReadLong(count, "Count");
  // A damaged count must not keep us busy beyond what the stream can hold.
  if (count < 0 || count > ioStream.GetRemaining())
    QORError::Throw(new QORVUXInputError("A set of cells in the stream is damaged", "QORTopologicalOperators"));
  // An object that is null or cannot be read is skipped, so fewer cells than the count may arrive.
  // The table is not emptied first.
  for (; count > 0; count--) {
    QORGeometry* cell = nullptr;
    if (ioStream.ReadObject(cell, "Cell") && cell) Insert(cell);
  }
}
