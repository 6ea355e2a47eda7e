#pragma once
#include "Base/CellLists.h"
#include "Base/Collection.h"
#include "Base/Export.h"

class QORVUXOutput;
class QORVUXStream;

/// Set of cells by identity; walks in order of insertion. Entries may be removed while Next walks.
class QORExport QORGeomHashTableBase : public QORKYVHashTableBase {
 public:
  using QORKYVHashTableBase::QORKYVHashTableBase;
  void Dump(QORVUXOutput& ioOut, const char* iTitle) const;  // title, count, then type and tag of each cell
  void Stream(QORVUXStream& ioStream) const;                 // the whole cells
  void UnStream(QORVUXStream& ioStream);                     // adds them
};

/// The typed form; Class is what it holds, List the list of the same class.
template <class Class, class List>
class QORCellTable : public QORGeomHashTableBase {
 public:
  using QORGeomHashTableBase::QORGeomHashTableBase;
  bool Insert(Class* iCell) { return QORGeomHashTableBase::Insert(iCell); }  // true when it was not there yet
  void Insert(const List& iCells) {
    for (int i = 1; i <= iCells.Size(); i++) Insert(iCells[i]);
  }
  void ConvertToList(List& ioCells) const {  // appends them
    for (int i = 1; i <= Size(); i++) ioCells.Append((*this)[i]);
  }
  Class* operator[](int iRank) const { return static_cast<Class*>(QORGeomHashTableBase::operator[](iRank)); }
  Class* Next(Class* iPrevious) const { return static_cast<Class*>(QORGeomHashTableBase::Next(iPrevious)); }
};

class QORExport QORCellHashTable : public QORCellTable<QORCell, QORListPtrQORCell> {
 public:
  using QORCellTable::QORCellTable;
};
class QORExport QORCellHashTableVUX : public QORCellHashTable {
 public:
  using QORCellHashTable::QORCellHashTable;
};
class QORExport QORFaceHashTable : public QORCellTable<QORFace, QORListPtrQORFace> {
 public:
  using QORCellTable::QORCellTable;
};
class QORExport QOREdgeHashTable : public QORCellTable<QOREdge, QORListPtrQOREdge> {
 public:
  using QORCellTable::QORCellTable;
};
class QORExport QORVertexHashTable : public QORCellTable<QORVertex, QORListPtrQORVertex> {
 public:
  using QORCellTable::QORCellTable;
};
