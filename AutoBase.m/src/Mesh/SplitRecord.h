#pragma once
// The triangles that a pass over a mesh wants to cut, and where.
#include <vector>

#include "AutoBase/Polyhedron.h"

class QORAutoBaseSplitRecord {
 public:
  struct SplitPoint {
    int from, to, between;  // a side of the triangle, and its new vertex
    int neighbour;  // entry of the triangle across; 0 none that is part of the frontier, -1 the border of the mesh
  };
  struct Entry {
    int triangle;
    std::vector<SplitPoint> points;
  };

  explicit QORAutoBaseSplitRecord(QORAutoBasePolyhedron& ioPolyhedron) : _polyhedron(ioPolyhedron) {}
  ~QORAutoBaseSplitRecord();  // the triangles lose their marks
  QORAutoBaseSplitRecord(const QORAutoBaseSplitRecord&) = delete;

  int Register(int iTriangle);  // its entry, from 1; a new one when it has none yet
  const std::vector<Entry>& GetEntries() const { return _entries; }
  Entry& operator[](int iEntry) { return _entries[size_t(iEntry) - 1]; }
  const Entry& operator[](int iEntry) const { return _entries[size_t(iEntry) - 1]; }
  bool IsSplit(int iEntry, int iFrom, int iTo) const;  // that side has its new vertex

 private:
  QORAutoBasePolyhedron& _polyhedron;
  std::vector<Entry> _entries;
};
